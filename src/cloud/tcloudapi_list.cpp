/*
 * Lists the objects of one type page by page and turns each search hit into a description of the
 * class that fits the type. A table pairs every supported type with the fields to ask for and the
 * function that reads them, so the query and the reading stay in step. ListAllColorObjects first
 * gets the user's accounts, then searches, and joins both by account number. The readers only take
 * values from the JSON of a hit and send no requests.
 */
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
  // A reference without a path is left out, so there may be fewer names than references.
  for (const json& reference : FindConstJsonRefInJson(hit, key))
    if (const std::string path = TextOf(reference, "path"); !path.empty())
      names.push_back(::Cloud::Path::NameIn(path));
  return names;
}

std::vector<InkInfo> InksOf(const json& object) {
  std::vector<InkInfo> inks;
  // Unlike in ReferencesOf no entry is skipped, so the number and order of the inks are those of
  // the list.
  for (const json& ink : FindConstJsonRefInJson(object, "inkList"))
    inks.emplace_back(TextOf(ink, "colorBook"), TextOf(ink, "colorName"));
  return inks;
}

InkSet InkSetOf(const json& object) { return InkSetFromName(TextOf(object, "inkSet")); }

// What is asked for of a type beside that of all, and the description that is made of it.
struct Kind {
  ColorObjectType type;
  // These come on top of the fields that ListAllColorObjects wants for each type; empty when the
  // type has nothing more.
  std::vector<Field> fields;
  // Makes the object too, since only this function knows which class derived from TColorObjectInfo
  // it has to be.
  Info (*read)(const json& hit);
};

void ReadInto(const json& hit, Cloud::TInkBookInfo& book) {
  book.measurementCondition = Cloud::EmptyIfUnknown(TextOf(hit, "measurementCondition"));
  book.dimensions = JsonGetOptionalIntArray(hit, "dimensions", {});
  book.abbreviations = JsonGetOptionalBool(hit, "abbreviations", false);
}

void ReadInto(const json& hit, Cloud::TProfileInfo& profile) {
  profile.format = TextOf(hit, "format");
  profile.measurementCondition = Cloud::EmptyIfUnknown(TextOf(hit, "measurementCondition"));
  // A missing number gives 0 as well, so 0 does not prove that there are no inks.
  profile.numberOfInks = JsonGetOptionalInt(hit, "numberOfInks", 0);
  profile.inks = InksOf(hit);
  profile.profileType = TextOf(hit, "profileType");
  profile.inkSet = InkSetOf(hit);
  profile.isSpectral = JsonGetOptionalBool(hit, "isSpectral", false);
  profile.illuminant = Cloud::CanonicalIlluminantName(TextOf(hit, "illuminant"));
}

void ReadInto(const json& hit, Cloud::TColorStrategyInfo& strategy) {
  strategy.strategyType = ColTransfTypeFromName(TextOf(hit, "strategyType"));
  strategy.inkSet = InkSetOf(hit);
  strategy.inks = InksOf(hit);
  // The profiles are objects within the hit and use the same keys as the hit itself: "inkSet" is
  // read three times here, each time from another object.
  const json& input = FindConstJsonRefInJson(hit, "inputProfile");
  strategy.inputProfileName = TextOf(input, "name");
  strategy.inputProfileInkSet = InkSetOf(input);
  strategy.inputProfileInks = InksOf(input);
  const json& output = FindConstJsonRefInJson(hit, "outputProfile");
  strategy.outputProfileName = TextOf(output, "name");
  strategy.outputProfileInkSet = InkSetOf(output);
  strategy.outputProfileInks = InksOf(output);
  strategy.versionNumber = JsonGetOptionalInt(hit, "versionNumber", 0);
}

void ReadInto(const json& hit, Cloud::TDotGainCurveInfo& curve) {
  curve.referenceCurveName = TextOf(hit, "referenceCurveName");
}

void ReadInto(const json& hit, Cloud::TCurveStrategyInfo& strategy) {
  strategy.calvoraCurveSets = TextsOf(hit, "calvoraCurveSetList");
  strategy.dotGainCurves = TextsOf(hit, "dotGainCurveList");
}

void ReadInto(const json& hit, Cloud::TCalvoraCurveSetInfo& set) {
  set.desiredPrintingCondition = TextOf(hit, "desiredPrintingCondition");
  set.referenceCurves = TextsOf(hit, "referenceCurveList");
  set.referencedReferenceCurves = ReferencesOf(hit, "referencedReferenceCurves");
  set.referencedProfiles = ReferencesOf(hit, "referencedProfiles");
}

void ReadInto(const json& hit, Cloud::TScreenInfo& screen) { screen.mnemonics = TextOf(hit, "mnemonics"); }

// A class derived directly from TColorObjectInfo without an overload of its own ends here too. A
// new one therefore compiles, but its own members stay unread until it gets an overload.
void ReadInto(const json&, TColorObjectInfo&) {}  // others have nothing more

// The overload of ReadInto is chosen at compile time by Described. The caller gets a pointer to
// the base, but the object keeps its full class.
template <class Described>
Info Read(const json& hit) {
  auto object = std::make_shared<Described>();
  ReadInto(hit, *object);
  return object;
}

const std::vector<Kind>& GetKinds() {
  using enum ColorObjectType;
  using enum PropertyType;
  // Made at the first call and never destroyed, so it can still be used while the program's other
  // statics are torn down. What a ReadInto takes from a hit has to be named here too. The inner
  // calls of Fields hand their list to the outer one, which is how one list mixes property types.
  static const auto& kinds = *new std::vector<Kind>{
      {InkBook, Fields(Text, {"measurementCondition"}, Fields(Json, {"dimensions", "abbreviations"})),
       Read<Cloud::TInkBookInfo>},
      {Profile,
       Fields(
           Text, {"measurementCondition", "inkSet", "illuminant", "format", "profileType"},
           Fields(Nested, {"inkList"}, Fields(Boolean, {"isSpectral"}, Fields(Integer, {"numberOfInks"})))),
       Read<Cloud::TProfileInfo>},
      {Strategy,
       Fields(Text, {"strategyType", "inkSet"},
              Fields(Integer, {"versionNumber"}, Fields(Json, {"inkList", "inputProfile", "outputProfile"}))),
       Read<Cloud::TColorStrategyInfo>},
      {InkLimitation, {}, Read<TColorObjectInfo>},
      {DotGainCurve, Fields(Text, {"referenceCurveName"}), Read<Cloud::TDotGainCurveInfo>},
      {ReferenceCurve, {}, Read<Cloud::TReferenceCurveInfo>},
      {CurveStrategy, Fields(Json, {"dotGainCurveList", "calvoraCurveSetList"}),
       Read<Cloud::TCurveStrategyInfo>},
      {CalvoraCurveSet,
       Fields(Text, {"desiredPrintingCondition"},
              Fields(Json, {"referenceCurveList", "referencedReferenceCurves", "referencedProfiles"})),
       Read<Cloud::TCalvoraCurveSetInfo>},
      {Screen, Fields(Text, {"mnemonics"}), Read<Cloud::TScreenInfo>}};
  return kinds;
}

}  // namespace

std::pair<std::vector<TCloudAPI::Listed>, int> TCloudAPI::ListAllColorObjects(const std::string& accountId,
                                                                              ColorObjectType type) const {
  const auto [accounts, status] = GetListOfOrganizations(connection_->GetIamAPI(), false);
  if (status != 200) return {{}, status};
  const auto kind = std::ranges::find(GetKinds(), type, &Kind::type);
  // A type that the table lacks counts as success with nothing found, and no search is sent.
  if (kind == GetKinds().end()) return {{}, 200};

  const ::Cloud::Query query = Cloud::IsOfType(type) && Field(PropertyType::Text, "ownedBy") == "User";
  // The account number is asked for because the loop below finds the account of a hit by it.
  const std::vector<Field> fields =
      Cloud::DescriptionFields(Fields(PropertyType::Attribute, {"modificationDate"},
                                      Fields(PropertyType::Plain, {"repo-accountNumber"}, kind->fields)));

  std::vector<Listed> objects;
  std::string last;
  constexpr int kPage = 1000;
  for (bool isDone = false; !isDone;) {
    const auto page = connection_->GetSearchAPI().QueryAndSelect(accountId, query, fields, kPage, last,
                                                                 Cloud::BriefFields());
    // A page that fails discards those before it: callers get the whole list or none.
    if (page.status() != 200) return {{}, page.status()};
    const auto& hits = page.result().hits;
    // A page that is not full is the last. With 2300 hits the pages hold 1000, 1000 and 300; with
    // exactly 2000 a third, empty page ends the loop.
    isDone = hits.size() < kPage;
    for (const json& hit : hits) {
      // The next page goes on after this node. It is noted before a hit can be skipped, else a
      // full page of skipped hits would be asked for again and again.
      last = TextOf(hit, "nodeId");
      const auto account = std::ranges::find_if(accounts, [&](const ::Cloud::UbaInfo& known) {
        return EqualsCi(known.accountId, TextOf(hit, "repo-accountNumber"));
      });
      // A hit from an account that is not among the user's is dropped without a trace in the
      // status.
      if (account == accounts.end()) continue;
      Info object = kind->read(hit);
      object->type = type;
      Cloud::ReadDescription(hit, *object);
      object->accountInfo = *account;
      // The state is read from the hit and not from the object, which has been moved from by then.
      // It is 0 when the hit has none.
      objects.push_back({std::move(object), JsonGetOptionalUnsigned(hit, "state", 0)});
    }
  }
  return {std::move(objects), 200};
}

}  // namespace TQor
