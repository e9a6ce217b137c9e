/*
 * Converts inks to the JSON entries of a book and back. The tints go into a second value beside
 * the entry, so that an ink can be made from its solid while its tints wait unread until they are
 * wanted. The definition in the entry decides which way an ink takes: measured ones need a full
 * spectrum and get their type from the kind of book, all others become a plain colour with an
 * optional printed look. Helpers for that look, the standardization and the position keep both
 * directions to the same keys.
 */
#include "ink/book/ink_entry.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "ink/book/inkdefinition.h"
#include "ink/book/round_to_step.h"
#include "ink/book/tint_text.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "process/tprocfac.h"

using nlohmann::json;

namespace TQor::InkBook {

namespace {

constexpr const char *kMaster = "master", *kDependent = "dependent";
// Key and member side by side, so that reading and writing go through the same pairs.
constexpr std::pair<const char*, ColourHandle PrintedColour::*> kPrintedColours[] = {
    {"solid", &PrintedColour::solid}, {"paper", &PrintedColour::paper}};

InkDefinition GetDefinition(const TInk& ink) {
  // Asked first: an ink that answers yes to both questions would otherwise be stored as one with
  // overprints.
  if (ink.IsSolidAndTintsInk()) return InkDefinition::SolidAndTints;
  return ink.IsRealInk() ? InkDefinition::SolidTintsAndOverprints : InkDefinition::Solid;
}

// None when the entry has no definition; MakeInk then treats the ink as a plain solid.
InkDefinition GetDefinition(const json& entry) {
  return JsonGetOptionalInkDefinition(entry, "inkDefinition", InkDefinition::None);
}

TInk::Type GetMeasuredType(InkBookType book, InkDefinition definition) {
  if (book == InkBookType::ColourLibrary) return TInk::Type::Glentor;
  return definition == InkDefinition::SolidAndTints ? TInk::Type::LwInk : TInk::Type::Raster;
}

// Nothing when it is damaged or missing, as in entries of earlier programs.
std::optional<PrintedColour> ReadPrintedColour(const std::shared_ptr<TLibrary>& library, const json& entry) {
  const json& stored = JsonHelpers::FindConstJsonRefInJson(entry, kPrintedColour);
  const std::string process = JsonGetOptionalString(stored, "process", {});
  // Amounts of a press do not tell how a print looks, so they cannot serve as the printed colour.
  if (process.empty() || AreAmounts(process)) return std::nullopt;
  PrintedColour printed;
  for (const auto& [key, colour] : kPrintedColours) {
    printed.*colour = cdbi_color_new(library, JsonGetOptionalArray(stored, key, {}), process);
    // Solid and paper belong together: if one cannot be made, the other is dropped as well.
    if (!(printed.*colour)) return std::nullopt;
  }
  return printed;
}

// Of a process that the library may lack.
ColourHandle ReadGivenColour(const std::shared_ptr<TLibrary>& library, const json& entry,
                             const std::vector<double>& values) {
  const std::string process = JsonGetOptionalString(entry, "entranceProfile", {});
  ColourHandle colour = cdbi_color_new(library, values, process);
  // A colour is kept by hand only when it has values and the library does not know the process.
  // MakeInkEntry can then write process and values again instead of losing them. If the process is
  // known but the values do not suit it, the result stays null.
  const bool isMissing = !colour && !values.empty() && !library->GetProcFac()->FindProc(process);
  return isMissing ? std::make_shared<TCOLOR>(library, "", process, values) : colour;
}

// Null when they are no tints.
std::shared_ptr<const TRealInk> ReadTints(InkDefinition definition, double opacity, const json& tintEntry) {
  // With overprints, the tints on all grounds are in the entry. With solid and tints, only those
  // on white are stored, and the opacity serves to build the rest.
  if (definition != InkDefinition::SolidAndTints) return TRealInk::Make(TintsFromJson(tintEntry));
  return TRealInk::Make(BuildInkColoursFromMeasurements(TintsOnWhiteFromJson(tintEntry), opacity));
}

}  // namespace

// Stores the name and position given by the caller, not the name in the description. An ink
// without a given colour gets an empty process and no values.
json MakeInkEntry(const TInk& ink, std::string_view name, TBookPosition position, InkBookType book) {
  const TInk::Description& description = ink.GetDescription();
  std::vector<double> values;
  std::string process;
  if (const ColourHandle& solid = ink.GetGivenColour()) {
    process = solid->GetProcess();
    std::ranges::transform(solid->GetStoredValues(), std::back_inserter(values),
                           cdb_color_is_spec(solid) ? RoundReflectance : RoundToStep);
  }
  json entry{{"inkName", name},
             {"position", PositionToJson(position)},
             {"inkDefinition", InkDefinitionToJson(GetDefinition(ink))},
             {"entranceProfile", process},
             {"solidValues", values},
             {"opacity", RoundToStep(ink.GetOpacity())},
             {"mc", description.measurementCondition},
             {"edited", description.isModified}};
  if (json printed = PrintedColourToJson(ink); !printed.is_null()) entry[kPrintedColour] = std::move(printed);
  if (!description.abbreviation.empty()) entry["abbr"] = description.abbreviation;
  // That an ink is a master is written only into cloud books. A dependent ink keeps its
  // standardization in any book, provided that StandardizationToJson finds it complete.
  if (!description.standard.isMaster || book == InkBookType::Cloud)
    if (json standard = StandardizationToJson(description.standard); !standard.is_null())
      entry["standardization"] = std::move(standard);
  return entry;
}

json MakeTintEntry(const TInk& ink) {
  const auto measured = ink.GetRealInk();
  if (!measured) return nullptr;
  return ink.IsSolidAndTintsInk() ? TintsOnWhiteToJson(measured->GetTints())
                                  : TintsToJson(measured->GetTints());
}

json PrintedColourToJson(const TInk& ink) {
  const PrintedColour* const printed = ink.GetPrintedColour();
  if (!printed) return nullptr;
  // The process is stored once, taken from the solid; ReadPrintedColour uses it for the paper,
  // too.
  json stored{{"process", printed->solid->GetProcess()}};
  for (const auto& [key, colour] : kPrintedColours) stored[key] = (printed->*colour)->GetStoredValues();
  return stored;
}

// Keeps the printed colour only while it fits the solid of the entry, so that none is left from a
// solid that was changed since. For a solid in amounts there is nothing to compare, and it stays.
void DropFormerPrintedColour(json& entry) {
  constexpr double kSame = 1e-3;  // as far as books round
  const json& printed = JsonHelpers::FindConstJsonRefInJson(entry, kPrintedColour);
  const std::string process = JsonGetOptionalString(entry, "entranceProfile", {});
  if (printed.is_null() || AreAmounts(process)) return;
  // Needs the same process, the same number of values and differences below 0.001. A printed
  // 52.1234 fits a solid of 52.123; beside 52.13 it is dropped.
  const bool isOwn =
      EqualsCi(JsonGetOptionalString(printed, "process", {}), process) &&
      std::ranges::equal(JsonGetOptionalArray(printed, "solid", {}),
                         JsonGetOptionalArray(entry, "solidValues", {}),
                         [](double own, double given) { return std::abs(own - given) < kSame; });
  if (!isOwn) entry.erase(kPrintedColour);
}

// Null when there is nothing to store, which callers must check before they add the key. A
// dependent ink counts only with both its master and its printing parameters; being a master goes
// before either.
json StandardizationToJson(const InkStandard& standard) {
  if (standard.isMaster) return {{"standardsType", kMaster}};
  if (standard.master.IsEmpty() || standard.printingParameters.empty()) return nullptr;
  return {{"standardsType", kDependent},
          {"masterStandard",
           {{"bookName", standard.master.GetBookName()},
            {"inkName", standard.master.GetInkName()},
            {"cloudAccount", standard.cloudAccount}}},
          {"printingParameters", standard.printingParameters}};
}

InkStandard StandardizationFromJson(const json& stored) {
  InkStandard standard;
  const std::string type = JsonGetOptionalString(stored, "standardsType", {});
  standard.isMaster = type == kMaster;
  const json& master = JsonHelpers::FindConstJsonRefInJson(stored, "masterStandard");
  const json& parameters = JsonHelpers::FindConstJsonRefInJson(stored, "printingParameters");
  // For a master the flag alone is enough. A dependent ink that lacks its master or parameters is
  // read as one without any standard.
  if (type != kDependent || !master.is_object() || !parameters.is_object()) return standard;
  standard.master.Set(JsonGetOptionalString(master, "bookName", {}),
                      JsonGetOptionalString(master, "inkName", {}));
  standard.cloudAccount = JsonGetOptionalString(master, "cloudAccount", {});
  for (const auto& [name, value] : parameters.items())
    if (value.is_string()) standard.printingParameters.emplace(name, value.get<std::string>());
  return standard;
}

// Null when the name is missing or a measured ink has too few values for a spectrum. A plain ink
// is made even without a usable solid.
InkHandle MakeInk(const std::shared_ptr<TLibrary>& library, std::string_view bookName, InkBookType book,
                  const json& entry, json tintEntry) {
  TInk::Description description{
      .name = JsonGetOptionalString(entry, "inkName", {}),
      .book = std::string(bookName),
      .abbreviation = JsonGetOptionalString(entry, "abbr", {}),
      .measurementCondition = JsonGetOptionalString(entry, "mc", {}),
      .isModified = JsonGetOptionalBool(entry, "edited", false),
      .standard = StandardizationFromJson(JsonHelpers::FindConstJsonRefInJson(entry, "standardization"))};
  if (description.name.empty()) return nullptr;

  const std::vector<double> values = JsonGetOptionalArray(entry, "solidValues", {});
  const InkDefinition definition = GetDefinition(entry);
  const double opacity = JsonGetOptionalNumber(entry, "opacity", 0);
  if (definition == InkDefinition::SolidTintsAndOverprints || definition == InkDefinition::SolidAndTints) {
    Spectrum solid;
    // Values beyond the length of a spectrum are ignored.
    if (values.size() < solid.size()) return nullptr;
    std::copy_n(values.begin(), solid.size(), solid.begin());
    description.type = GetMeasuredType(book, definition);
    // They are numbers only when somebody wants them: most inks of a book are looked at for their solids.
    return std::make_shared<TInk>(library, std::move(description), solid,
                                  [definition, opacity, tints = std::move(tintEntry)] {
                                    // The function owns the tint entry and copies of the other
                                    // two, as it may run long after this call. Tints that are
                                    // damaged therefore do not keep the ink from being made.
                                    return ReadTints(definition, opacity, tints);
                                  });
  }
  // Only plain inks get their opacity in the description; for measured ones it went to ReadTints
  // above.
  description.opacity = opacity;
  return std::make_shared<TInk>(library, std::move(description), ReadGivenColour(library, entry, values),
                                nullptr, ReadPrintedColour(library, entry));
}

json PositionToJson(TBookPosition position) { return {position.page, position.column, position.row}; }

// Reads page, column and row in the order in which PositionToJson writes them. Fewer than three
// numbers give the default position, and further ones are ignored.
TBookPosition PositionFromJson(const json& entry) {
  const std::vector<int> position = JsonGetOptionalIntArray(entry, "position", {});
  return position.size() < 3 ? TBookPosition() : TBookPosition{position[0], position[1], position[2]};
}

}  // namespace TQor::InkBook
