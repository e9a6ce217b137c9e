#include "ink/book/ink_nodes.h"

#include <span>
#include <string>
#include <utility>

#include "cloud/cloud_names.h"
#include "ink/book/ink_entry.h"
#include "ink/book/inkdefinition.h"
#include "ink/book/tint_text.h"
#include "ink/tink.h"
#include "library/tlibrary.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "process/tprocfac.h"

using JsonHelpers::FindConstJsonRefInJson;
using nlohmann::json;
using Tint = TRealInk::Tint;

namespace TQor::Cloud {

namespace {

// ---- how one member is read on either side; null leaves it out ----

std::string Text(const json& from, const std::string& name) { return JsonGetOptionalString(from, name, {}); }

// A missing member becomes T(), which is 0, false, an empty text or an empty array but not null,
// so a member read this way is written even then.
template <class T>
json Read(const json& from, const std::string& name) {
  return JsonGetOptional(from, name, T());
}
json LeaveOut(const json&, const std::string&) { return nullptr; }
// The text needs a comparison of its own, because empty() of nlohmann::json is true for null, {}
// and [] but false for "".
json ReadUnlessEmpty(const json& from, const std::string& name) {
  const json& value = FindConstJsonRefInJson(from, name);
  return value.empty() || value == "" ? json() : value;
}

json NameCondition(const json& book, const std::string& key) { return NameOrUnknown(Text(book, key)); }
json ReadCondition(const json& node, const std::string& property) {
  return EmptyIfUnknown(Text(node, property));
}
// A book leaves an unknown condition out, while ReadCondition gives an ink an empty text for it.
json ReadConditionUnlessEmpty(const json& node, const std::string& property) {
  const std::string condition = EmptyIfUnknown(Text(node, property));
  return condition.empty() ? json() : json(condition);
}

// One key of the document feeds two properties: this takes the first half of the split, and
// NameOfProfile the second.
json KindOfProfile(const json& ink, const std::string& key) {
  return SplitEntranceProfile(Text(ink, key)).first;
}
json NameOfProfile(const json& ink, const std::string& key) {
  return SplitEntranceProfile(Text(ink, key)).second;
}
// Joins both halves again, so it reads "profileName" beside the property it is asked for.
json ReadProfile(const json& node, const std::string& property) {
  return JoinEntranceProfile(Text(node, property), Text(node, "profileName"));
}

constexpr const char* kName = "caseSensitiveName";

// Without a GUI name of its own a book repeats its name, so the key is there in either case.
json ReadGuiNameOfBook(const json& node, const std::string& property) {
  const std::string name = Text(node, property);
  return name.empty() ? Text(node, kName) : name;
}
// The opposite of the book: a GUI name that equals the name is left out, so "Cyan" for both comes
// back as inkName alone.
json ReadGuiNameOfInk(const json& node, const std::string& property) {
  const std::string name = Text(node, property);
  return name.empty() || name == Text(node, kName) ? json() : json(name);
}

using Reader = json (*)(const json& from, const std::string& name);
struct Member {
  const char *property, *key;
  Reader toProperty, toDocument;
  ::Cloud::PropertyType type = ::Cloud::PropertyType::Json;  // by which a search gives it back
};

using Integers = std::vector<int>;
using Numbers = std::vector<double>;

constexpr Member kBookMembers[] = {
    {kName, "bookName", Read<std::string>, Read<std::string>},
    {"descriptiveName", "guiName", Read<std::string>, ReadGuiNameOfBook},
    {"measurementCondition", "measurementCondition", NameCondition, ReadConditionUnlessEmpty},
    {"versionNumber", "versionNumber", Read<int>, Read<int>},
    {"applicationWriteProtected", "writeProtected", Read<bool>, Read<bool>},
    {"abbreviations", "abbreviations", Read<bool>, Read<bool>},
    {"dimensions", "dimensions", Read<Integers>, Read<Integers>},
};
constexpr auto kText = ::Cloud::PropertyType::Text;
// Two rows share the key "entranceProfile". On the way back ReadProfile in the first writes it
// whole, and LeaveOut in the second keeps half of it from replacing that. A new row also reaches
// ListInkProperties, GetInkFields and AsInRepository, which walk this table.
constexpr Member kInkMembers[] = {
    {kName, "inkName", Read<std::string>, Read<std::string>, kText},
    {"descriptiveName", "guiName", Read<std::string>, ReadGuiNameOfInk, kText},
    {"measurementCondition", "mc", NameCondition, ReadCondition, kText},
    {"entranceProfile", "entranceProfile", KindOfProfile, ReadProfile},
    {"profileName", "entranceProfile", NameOfProfile, LeaveOut},
    {"edited", "edited", Read<bool>, Read<bool>},
    {"inkDefinition", "inkDefinition", Read<std::string>, Read<std::string>, kText},
    {"opacity", "opacity", Read<double>, Read<double>},
    {"abbreviation", "abbr", Read<std::string>, ReadUnlessEmpty, kText},
    {"position", "position", Read<Integers>, Read<Integers>},
    {"solidValues", "solidValues", Read<Numbers>, Read<Numbers>},
    {InkBook::kPrintedColour, InkBook::kPrintedColour, ReadUnlessEmpty, ReadUnlessEmpty},
    {"standardization", "standardization", ReadUnlessEmpty, ReadUnlessEmpty, ::Cloud::PropertyType::Nested},
};
// For programs that show inks without converting them.
constexpr const char *kSolidSRgb = "solidSRgb", *kSolidLab = "solidLabD50";

Properties ToProperties(std::span<const Member> members, const json& document) {
  Properties properties;
  for (const Member& member : members)
    if (json value = member.toProperty(document, member.key); !value.is_null())
      properties.push_back({member.property, std::move(value)});
  return properties;
}

json ToDocument(std::span<const Member> members, const json& properties) {
  json document = json::object();
  for (const Member& member : members)
    if (json value = member.toDocument(properties, member.property); !value.is_null())
      document[member.key] = std::move(value);
  return document;
}

// ---- tints: objects here, and text in the documents of a book ----

constexpr const char *kTints = "tintsAndOverprintData", *kPercentage = "tintPercentage";
// White has to stay first: TintsToRecords takes kGrounds[0] for inks that have tints on white
// alone.
constexpr std::pair<const char*, Spectrum Tint::*> kGrounds[] = {
    {"tintsOnWhite", &Tint::onWhite}, {"tintsOnGray", &Tint::onGrey}, {"tintsOnBlack", &Tint::onBlack}};

// Works on an entry and on its properties alike, because "inkDefinition" is the name on both
// sides.
InkDefinition GetDefinition(const json& ink) {
  return JsonGetOptionalInkDefinition(ink, "inkDefinition", InkDefinition::None);
}

// The definition in the ink's entry decides how the tints are read. A definition other than these
// two gives an empty array, for which InkJsonToProperties adds no property.
json TintsToRecords(const json& ink, const json& tints) {
  json records = json::array();
  const InkDefinition definition = GetDefinition(ink);
  if (definition == InkDefinition::SolidAndTints)
    for (const auto& [percentage, onWhite] : InkBook::TintsOnWhiteFromJson(tints))
      records.push_back({{kPercentage, percentage}, {kGrounds[0].first, onWhite}});
  if (definition == InkDefinition::SolidTintsAndOverprints)
    for (const Tint& tint : InkBook::TintsFromJson(tints)) {
      json& record = records.emplace_back(json{{kPercentage, InkBook::GetPercentage(tint)}});
      for (const auto& [name, spectrum] : kGrounds) record[name] = tint.*spectrum;
    }
  return records;
}

}  // namespace

// Both members are empty when the ink has no Lab value, and sRgb alone when the conversion fails.
SolidValues GetSolidValues(const TInk& ink) {
  const auto lab = ink.GetLabValue(nullptr, nullptr, TInk::RelativeTo::light);
  if (!lab) return {};
  SolidValues solid{.sRgb = std::vector<double>(3), .labD50 = {lab->begin(), lab->end()}};
  double quality;
  const TProc::FromLabOptions options{.intent = RenderingIntent::Relative, .resolution = Resolution{2}};
  const auto screen = ink.GetLibrary()->GetProcFac()->MakeProc("srgb.icc");
  // FromLab writes into the three numbers of sRgb, so the count of inks is checked before it is
  // called.
  const bool isShown =
      screen && screen->GetNrInks() == 3 && screen->FromLab(*lab, solid.sRgb, {&quality, 1}, options) == 0;
  if (!isShown) solid.sRgb.clear();  // the library has no screen to show it on
  return solid;
}

Properties InkBookJsonToProperties(const json& book) { return ToProperties(kBookMembers, book); }

Properties InkJsonToProperties(const json& ink, const json& tints, const SolidValues& solid) {
  Properties properties = ToProperties(kInkMembers, ink);
  if (json records = TintsToRecords(ink, tints); !records.empty())
    properties.push_back({kTints, std::move(records)});
  // Both or neither: a Lab value without its screen colour is not sent.
  if (!solid.sRgb.empty() && !solid.labD50.empty()) {
    properties.push_back({kSolidSRgb, solid.sRgb});
    properties.push_back({kSolidLab, solid.labD50});
  }
  return properties;
}

// Tints and solid colours have no row in kInkMembers and are named by hand. A property that
// InkJsonToProperties adds outside the table has to be named here too, or an ink that replaces
// another could keep the old value.
std::vector<std::string> ListInkProperties() {
  std::vector<std::string> names{kTints, kSolidSRgb, kSolidLab};
  for (const Member& member : kInkMembers) names.emplace_back(member.property);
  return names;
}

// Leaves out the two solid colours, as no function here makes a document of them.
std::vector<::Cloud::Field> GetInkFields() {
  std::vector<::Cloud::Field> fields{{::Cloud::PropertyType::Json, kTints}};
  for (const Member& member : kInkMembers) fields.emplace_back(member.type, member.property);
  return fields;
}

// Sends the entry through the table and back without storing it. Keys that have no row are lost,
// and the readers bring the rest into one form.
json AsInRepository(const json& ink) {
  json found;
  for (auto& [name, value, type] : ToProperties(kInkMembers, ink)) found[name] = std::move(value);
  return PropertiesToInkJson(found);
}

json PropertiesToInkBookJson(const json& properties) { return ToDocument(kBookMembers, properties); }
json PropertiesToInkJson(const json& properties) { return ToDocument(kInkMembers, properties); }

std::vector<Tint> PropertiesToTints(const json& properties) {
  std::vector<Tint> tints;
  for (const json& record : FindConstJsonRefInJson(properties, kTints)) {
    // The record counts in percent, and the tint as a fraction the other way round: 30 becomes 1 -
    // 30 / 100 = 0.7, and a missing percentage becomes 1.
    Tint& tint =
        tints.emplace_back(Tint{1 - JsonGetOptionalNumber(record, kPercentage, 0) / 100, {}, {}, {}});
    for (const auto& [name, spectrum] : kGrounds) tint.*spectrum = JsonGetOptionalSpectrum(record, name, {});
  }
  return tints;
}

json PropertiesToTintJson(const json& properties) {
  // Tells an ink without the property, which gets null, from one whose list is there but empty.
  if (FindConstJsonRefInJson(properties, kTints).is_null()) return nullptr;
  const std::vector<Tint> tints = PropertiesToTints(properties);
  return GetDefinition(properties) == InkDefinition::SolidAndTints ? InkBook::TintsOnWhiteToJson(tints)
                                                                   : InkBook::TintsToJson(tints);
}

}  // namespace TQor::Cloud
