#include "ink/book/ink_entry.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "ink/book/inkdefinition.h"
#include "ink/book/round_to_step.h"
#include "ink/book/tint_text.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

using nlohmann::json;

namespace TQor::InkBook {

namespace {

constexpr const char *kMaster = "master", *kDependent = "dependent";

InkDefinition GetDefinition(const TInk& ink) {
  if (ink.IsSolidAndTintsInk()) return InkDefinition::SolidAndTints;
  return ink.IsRealInk() ? InkDefinition::SolidTintsAndOverprints : InkDefinition::Solid;
}

InkDefinition GetDefinition(const json& entry) {
  return JsonGetOptionalInkDefinition(entry, "inkDefinition", InkDefinition::None);
}

TInk::Type GetMeasuredType(InkBookType book, InkDefinition definition) {
  if (book == InkBookType::ColourLibrary) return TInk::Type::Glentor;
  return definition == InkDefinition::SolidAndTints ? TInk::Type::LwInk : TInk::Type::Raster;
}

// Null when they are no tints.
std::shared_ptr<const TRealInk> ReadTints(InkDefinition definition, double opacity, const json& tintEntry) {
  if (definition != InkDefinition::SolidAndTints) return TRealInk::Make(TintsFromJson(tintEntry));
  return TRealInk::Make(BuildInkColoursFromMeasurements(TintsOnWhiteFromJson(tintEntry), opacity));
}

}  // namespace

json MakeInkEntry(const TInk& ink, std::string_view name, TBookPosition position, InkBookType book) {
  const TInk::Description& description = ink.GetDescription();
  std::vector<double> values;
  std::string process;
  if (const ColourHandle solid = ink.GetInkOnWhite()) {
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
  if (!description.abbreviation.empty()) entry["abbr"] = description.abbreviation;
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
  if (type != kDependent || !master.is_object() || !parameters.is_object()) return standard;
  standard.master.Set(JsonGetOptionalString(master, "bookName", {}),
                      JsonGetOptionalString(master, "inkName", {}));
  standard.cloudAccount = JsonGetOptionalString(master, "cloudAccount", {});
  for (const auto& [name, value] : parameters.items())
    if (value.is_string()) standard.printingParameters.emplace(name, value.get<std::string>());
  return standard;
}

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
    if (values.size() < solid.size()) return nullptr;
    std::copy_n(values.begin(), solid.size(), solid.begin());
    description.type = GetMeasuredType(book, definition);
    // They are numbers only when somebody wants them: most inks of a book are looked at for their solids.
    return std::make_shared<TInk>(library, std::move(description), solid,
                                  [definition, opacity, tints = std::move(tintEntry)] {
                                    return ReadTints(definition, opacity, tints);
                                  });
  }
  description.opacity = opacity;
  return std::make_shared<TInk>(
      library, std::move(description),
      cdbi_color_new(library, values, JsonGetOptionalString(entry, "entranceProfile", {})));
}

json PositionToJson(TBookPosition position) { return {position.page, position.column, position.row}; }

TBookPosition PositionFromJson(const json& entry) {
  const std::vector<int> position = JsonGetOptionalIntArray(entry, "position", {});
  return position.size() < 3 ? TBookPosition() : TBookPosition{position[0], position[1], position[2]};
}

}  // namespace TQor::InkBook
