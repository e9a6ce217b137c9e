#include <algorithm>
#include <nlohmann/json.hpp>

#include "cloud/cloud_names.h"
#include "cloud/queries.h"
#include "cloud/tcloudapi.h"
#include "inkset/inksettable.h"
#include "platform/cloud/connection.h"
#include "platform/cloud/values.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

// Listing all objects of one type, with what tells them apart.

using ::Cloud::Field;
using ::Cloud::PropertyType;
using JsonHelpers::FindConstJsonRefInJson;
using nlohmann::json;

namespace TQor {

using Cloud::ColorObjectType;
using Cloud::Fields;
using Cloud::TColorObjectInfo;
using Cloud::TextOf;

namespace {

using Info = std::shared_ptr<TColorObjectInfo>;
using Texts = std::vector<std::string>;

Texts TextsOf(const json& hit, const char* key) { return JsonGetOptionalStringArray(hit, key, {}); }

// The names of objects that others refer to; they are in lower case.
Texts ReferencesOf(const json& hit, const char* key) {
  Texts names;
  for (const json& reference : FindConstJsonRefInJson(hit, key))
    if (const std::string path = TextOf(reference, "path"); !path.empty())
      names.push_back(::Cloud::Path::NameIn(path));
  return names;
}

std::vector<InkInfo> InksOf(const json& object) {
  std::vector<InkInfo> inks;
  for (const json& ink : FindConstJsonRefInJson(object, "inkList"))
    inks.emplace_back(TextOf(ink, "colorBook"), TextOf(ink, "colorName"));
  return inks;
}

InkSet InkSetOf(const json& object) { return InkSetFromName(TextOf(object, "inkSet")); }

// What is asked for of a type beside that of all, and the description that is made of it.
struct Kind {
  ColorObjectType type;
  std::vector<Field> fields;
  Info (*read)(const json& hit);
};

Info ReadBook(const json& hit) {
  auto book = std::make_shared<Cloud::TInkBookInfo>();
  book->measurementCondition = Cloud::EmptyIfUnknown(TextOf(hit, "measurementCondition"));
  book->dimensions = JsonGetOptionalIntArray(hit, "dimensions", {});
  book->abbreviations = JsonGetOptionalBool(hit, "abbreviations", false);
  return book;
}

Info ReadProfile(const json& hit) {
  auto profile = std::make_shared<Cloud::TProfileInfo>();
  profile->format = TextOf(hit, "format");
  profile->measurementCondition = Cloud::EmptyIfUnknown(TextOf(hit, "measurementCondition"));
  profile->numberOfInks = JsonGetOptionalInt(hit, "numberOfInks", 0);
  profile->inks = InksOf(hit);
  profile->profileType = TextOf(hit, "profileType");
  profile->inkSet = InkSetOf(hit);
  profile->isSpectral = JsonGetOptionalBool(hit, "isSpectral", false);
  profile->illuminant = Cloud::CanonicalIlluminantName(TextOf(hit, "illuminant"));
  return profile;
}

Info ReadStrategy(const json& hit) {
  auto strategy = std::make_shared<Cloud::TColorStrategyInfo>();
  strategy->strategyType = ColTransfTypeFromName(TextOf(hit, "strategyType"));
  strategy->inkSet = InkSetOf(hit);
  strategy->inks = InksOf(hit);
  const json& input = FindConstJsonRefInJson(hit, "inputProfile");
  strategy->inputProfileName = TextOf(input, "name");
  strategy->inputProfileInkSet = InkSetOf(input);
  strategy->inputProfileInks = InksOf(input);
  const json& output = FindConstJsonRefInJson(hit, "outputProfile");
  strategy->outputProfileName = TextOf(output, "name");
  strategy->outputProfileInkSet = InkSetOf(output);
  strategy->outputProfileInks = InksOf(output);
  strategy->versionNumber = JsonGetOptionalInt(hit, "versionNumber", 0);
  return strategy;
}

Info ReadDotGainCurve(const json& hit) {
  auto curve = std::make_shared<Cloud::TDotGainCurveInfo>();
  curve->referenceCurveName = TextOf(hit, "referenceCurveName");
  return curve;
}

Info ReadCurveStrategy(const json& hit) {
  auto strategy = std::make_shared<Cloud::TCurveStrategyInfo>();
  strategy->calvoraCurveSets = TextsOf(hit, "calvoraCurveSetList");
  strategy->dotGainCurves = TextsOf(hit, "dotGainCurveList");
  return strategy;
}

Info ReadCurveSet(const json& hit) {
  auto set = std::make_shared<Cloud::TCalvoraCurveSetInfo>();
  set->desiredPrintingCondition = TextOf(hit, "desiredPrintingCondition");
  set->referenceCurves = TextsOf(hit, "referenceCurveList");
  set->referencedReferenceCurves = ReferencesOf(hit, "referencedReferenceCurves");
  set->referencedProfiles = ReferencesOf(hit, "referencedProfiles");
  return set;
}

Info ReadScreen(const json& hit) {
  auto screen = std::make_shared<Cloud::TScreenInfo>();
  screen->mnemonics = TextOf(hit, "mnemonics");
  return screen;
}

template <class Plain>
Info ReadPlain(const json&) {
  return std::make_shared<Plain>();
}

const std::vector<Kind>& GetKinds() {
  using enum ColorObjectType;
  using enum PropertyType;
  static const std::vector<Kind> kinds{
      {InkBook, Fields(Text, {"measurementCondition"}, Fields(Json, {"dimensions", "abbreviations"})),
       ReadBook},
      {Profile,
       Fields(
           Text, {"measurementCondition", "inkSet", "illuminant", "format", "profileType"},
           Fields(Nested, {"inkList"}, Fields(Boolean, {"isSpectral"}, Fields(Integer, {"numberOfInks"})))),
       ReadProfile},
      {Strategy,
       Fields(Text, {"strategyType", "inkSet"},
              Fields(Integer, {"versionNumber"}, Fields(Json, {"inkList", "inputProfile", "outputProfile"}))),
       ReadStrategy},
      {InkLimitation, {}, ReadPlain<TColorObjectInfo>},
      {DotGainCurve, Fields(Text, {"referenceCurveName"}), ReadDotGainCurve},
      {ReferenceCurve, {}, ReadPlain<Cloud::TReferenceCurveInfo>},
      {CurveStrategy, Fields(Json, {"dotGainCurveList", "calvoraCurveSetList"}), ReadCurveStrategy},
      {CalvoraCurveSet,
       Fields(Text, {"desiredPrintingCondition"},
              Fields(Json, {"referenceCurveList", "referencedReferenceCurves", "referencedProfiles"})),
       ReadCurveSet},
      {Screen, Fields(Text, {"mnemonics"}), ReadScreen}};
  return kinds;
}

}  // namespace

std::pair<std::vector<Info>, int> TCloudAPI::ListAllColorObjects(const std::string& accountId,
                                                                 ColorObjectType type,
                                                                 bool everybodys) const {
  constexpr std::size_t kPage = 1000;
  const auto [accounts, status] = GetListOfOrganizations(connection_->GetIamAPI(), everybodys);
  if (status != 200) return {{}, status};
  const auto kind = std::ranges::find(GetKinds(), type, &Kind::type);
  if (kind == GetKinds().end()) return {{}, 200};

  ::Cloud::Query query = Cloud::IsOfType(type);
  if (!everybodys) query = query && Field(PropertyType::Text, "ownedBy") == "User";
  const std::vector<Field> fields =
      Cloud::DescriptionFields(Fields(PropertyType::Attribute, {"modificationDate"},
                                      Fields(PropertyType::Plain, {"repo-accountNumber"}, kind->fields)));

  std::vector<Info> objects;
  std::string last;
  for (std::size_t found = kPage; found == kPage;) {
    const auto page = connection_->GetSearchAPI().QueryAndSelect(accountId, query, fields, kPage, last).get();
    if (page.status() != 200) return {{}, page.status()};
    const auto& hits = page.result().hits;
    found = hits.size();
    for (const json& hit : hits) {
      last = TextOf(hit, "nodeId");
      const auto account = std::ranges::find_if(accounts, [&](const ::Cloud::UbaInfo& known) {
        return EqualsCi(known.accountId, TextOf(hit, "repo-accountNumber"));
      });
      if (account == accounts.end()) continue;
      Info object = kind->read(hit);
      object->type = type;
      Cloud::ReadDescription(hit, *object);
      object->accountInfo = *account;
      objects.push_back(std::move(object));
    }
  }
  return {std::move(objects), 200};
}

}  // namespace TQor
