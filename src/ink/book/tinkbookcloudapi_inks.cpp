/*
 * Searches ink nodes in the cloud and turns the hits into plain values: the inks that depend on
 * given master standards, the colour data of a single ink, and the published inks of one book. A
 * hit is read by the names of the fields its query selected, so a field that is read here has to
 * be in that selection as well. A search that does not succeed is reported in the returned value,
 * as a status or as a code with a message. The methods share nothing but the client.
 */
#include <algorithm>
#include <future>
#include <set>

#include "cloud/cloud_names.h"
#include "ink/book/ink_entry.h"
#include "ink/book/inkdefinition.h"
#include "ink/book/tinkbookcloudapi.h"
#include "platform/cloud/connection.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

using ::Cloud::Field;
using ::Cloud::PropertyType;
using ::Cloud::Query;
using JsonHelpers::FindConstJsonRefInJson;
using nlohmann::json;

namespace TQor {

using Cloud::Fields;
using Cloud::IsPublished;
using Cloud::TextOf;

namespace {

// The second is also returned without any request, when there are no masters or no parameters to
// ask for.
constexpr int kDone = 200, kNothingAsked = 400;

Field Attribute(const char* name) { return {PropertyType::Attribute, name}; }

constexpr const char *kMasterInk = "standardization.masterStandard.inkName",
                     *kMasterBook = "standardization.masterStandard.bookName",
                     *kMasterAccount = "standardization.masterStandard.cloudAccount";

// One master matches by ink, book and account together, and the masters are alternatives.
// GetDependentStandards turns away an empty list beforehand, so at least one condition is always
// joined here.
Query DependsOn(const std::vector<CloudInkInfo>& masters) {
  Query any = Query::sEmpty;
  for (const auto& [ink, account] : masters)
    any = any || (Field(PropertyType::Nested, kMasterInk) == ink.GetInkName() &&
                  Field(PropertyType::Nested, kMasterBook) == ink.GetBookName() &&
                  Field(PropertyType::Nested, kMasterAccount) == account);
  return any;
}

}  // namespace

// Takes two searches, because an ink node knows its book only by the id of its parent: the first
// finds the inks, the second the names of their books. The result lists the dependents under the
// master they name.
std::pair<TInkBookCloudAPI::DependentStandards, int> TInkBookCloudAPI::GetDependentStandards(
    const std::string& accountId, const std::vector<CloudInkInfo>& masters,
    const Cloud::PrintingParameters& parameters) const {
  if (masters.empty() || parameters.empty()) return {{}, kNothingAsked};
  const auto search = client_.GetConnection().GetSearchAPI();
  const auto inks =
      search
          .QueryAndSelect(
              accountId,
              Attribute("nodeType") == "Color:Ink" && IsPublished() && DependsOn(masters) &&
                  Cloud::PrintingParametersQuery(parameters),
              Fields(PropertyType::Nested,
                     {kMasterInk, kMasterBook, kMasterAccount, "standardization.printingParameters"},
                     {{PropertyType::Text, "caseSensitiveName"},
                      Attribute("parentNodeId"),
                      {PropertyType::Plain, "repo-accountNumber"}}))
          .get();
  // No hits is a success with an empty result, and it ends here because there would be no parent
  // to search for.
  if (inks.status() != kDone || inks.result().hits.empty()) return {{}, inks.status()};

  Query anyParent = Query::sEmpty;
  std::set<std::string> parents;
  // Inserting into the set tells whether the parent is new, so three inks from two books add two
  // conditions, not three.
  for (const json& ink : inks.result().hits)
    if (parents.insert(TextOf(ink, "parentNodeId")).second)
      anyParent = anyParent || Attribute("nodeId") == TextOf(ink, "parentNodeId");
  const auto books =
      search
          .QueryAndSelect(accountId, Attribute("nodeType") == "Color:InkBook" && IsPublished() && anyParent,
                          {Attribute("nodeId"), {PropertyType::Text, "caseSensitiveName"}})
          .get();
  if (books.status() != kDone) return {{}, books.status()};
  std::map<std::string, std::string> bookNames;
  for (const json& book : books.result().hits)
    bookNames.emplace(TextOf(book, "nodeId"), TextOf(book, "caseSensitiveName"));

  DependentStandards standards;
  for (const json& node : inks.result().hits) {
    const json& standardization = FindConstJsonRefInJson(node, "standardization");
    const json& master = FindConstJsonRefInJson(standardization, "masterStandard");
    // A parent that the second search did not return, such as an unpublished book, gets an empty
    // name here, and the check below then drops its inks.
    const CloudInkInfo dependent{{bookNames[TextOf(node, "parentNodeId")], TextOf(node, "caseSensitiveName")},
                                 TextOf(node, "repo-accountNumber")},
        masterInk{{TextOf(master, "bookName"), TextOf(master, "inkName")}, TextOf(master, "cloudAccount")};
    const bool isWhole = !dependent.ink.GetInkName().empty() && !dependent.ink.GetBookName().empty();
    // Each hit is compared again with the masters and the parameters, so that only exact matches
    // are listed, whatever the search let through.
    if (isWhole && std::ranges::count(masters, masterInk) != 0 &&
        Cloud::AllPrintingParametersMatch(parameters,
                                          FindConstJsonRefInJson(standardization, "printingParameters")))
      standards[masterInk].push_back(dependent);
  }
  return {std::move(standards), kDone};
}

// Runs GetDependentStandards for each organization at the same time and joins the answers in the
// order of the accounts.
std::pair<TInkBookCloudAPI::DependentStandards, int> TInkBookCloudAPI::GetDependentStandardsPerOrganization(
    const std::vector<CloudInkInfo>& masters, const Cloud::PrintingParameters& parameters) const {
  const auto [accounts, status] = ::Cloud::GetListOfOrganizations(client_.GetConnection().GetIamAPI(), true);
  // Only 401 and 404 reach the caller as they are; a 500, for example, becomes 400.
  if (status != kDone) return {{}, status == 401 || status == 404 ? status : 400};
  using Answer = std::pair<DependentStandards, int>;
  std::vector<std::future<Answer>> answers;
  // The tasks refer to the arguments of this method, but have a copy of the account id. Futures of
  // std::async wait for their task when destroyed, so also an early return below leaves no task
  // running with dangling references.
  for (const ::Cloud::UbaInfo& account : accounts)
    answers.push_back(std::async(std::launch::async, [&, id = account.accountId] {
      return GetDependentStandards(id, masters, parameters);
    }));
  Answer all{{}, kDone};
  for (auto& answer : answers) {
    const auto [standards, answerStatus] = answer.get();
    // The first failing account, in their order, ends the collection. What the accounts before it
    // gave is returned along with its status.
    if (answerStatus != kDone) return {std::move(all.first), answerStatus};
    for (const auto& [master, dependents] : standards) {
      // Several organizations may have inks that depend on the same master, so their lists are
      // appended rather than replaced.
      auto& known = all.first[master];
      known.insert(known.end(), dependents.begin(), dependents.end());
    }
  }
  return all;
}

// Both ids have to fit: an ink that exists in another book is reported as not found.
TInkBookCloudAPI::InkColorData TInkBookCloudAPI::GetInkColorData(const std::string& accountId,
                                                                 const std::string& bookId,
                                                                 const std::string& inkId) const {
  enum { searchFailed = 1, notFound = 3, unknownDefinition = 4 };
  const auto response =
      client_.GetConnection()
          .GetSearchAPI()
          .QueryAndSelect(
              accountId, Attribute("nodeId") == inkId && Attribute("parentNodeId") == bookId,
              Fields(PropertyType::Text, {"caseSensitiveName", "measurementCondition", "inkDefinition"},
                     Fields(PropertyType::Json, {"entranceProfile", "profileName", "solidValues",
                                                 "solidLabD50", "tintsAndOverprintData"})))
          .get();
  if (response.status() != kDone) return {searchFailed, response.message()};
  if (response.result().hits.empty()) return {notFound, "The ink was not found."};
  const json& node = response.result().hits.front();

  InkColorData data{.name = TextOf(node, "caseSensitiveName"),
                    .measurementCondition = Cloud::EmptyIfUnknown(TextOf(node, "measurementCondition")),
                    .solidLab = JsonGetOptionalTriple(node, "solidLabD50", {}),
                    .definition = JsonGetOptionalInkDefinition(node, "inkDefinition", InkDefinition::None)};
  // Only the kind "spec" has its solid values read as a spectrum; for others the spectrum is left
  // unset, and the Lab value read above has to do.
  if (TextOf(node, "entranceProfile") == "spec")
    data.solidSpectrum = JsonGetOptionalSpectrum(node, "solidValues", {});
  // An unknown definition sets the code and message, yet name, condition and solid colour remain
  // filled in. A plain solid has no tints to read, so only the other definitions get them.
  if (data.definition == InkDefinition::None) {
    data.code = unknownDefinition;
    data.message = "Undefined Ink Definition";
  } else if (data.definition != InkDefinition::Solid) {
    data.tints = Cloud::PropertiesToTints(node);
  }
  return data;
}

namespace {

// Gives one of three kinds. A "profile" named "srgb.icc" is "rgb", while a "profile" of another
// name is "lab", as is each kind that is neither "spec" nor "profile".
std::string ColorKindOf(const json& node) {
  const std::string kind = TextOf(node, "entranceProfile"), profile = TextOf(node, "profileName");
  if (kind == "spec") return kind;
  return kind == "profile" && (profile == "calibrator" || profile == "srgb.icc") ? "rgb" : "lab";
}

TInkBookCloudAPI::InkOfBook InkFrom(const json& node) {
  const std::string name = TextOf(node, "caseSensitiveName"), guiName = TextOf(node, "descriptiveName");
  const auto time = [&node](const char* key) { return Cloud::ParseIsoDateTime(TextOf(node, key)); };
  const std::int64_t date = time("contentCreationInfo.lastModifiedDate");
  // An ink without a descriptive name shows its own name. A content date of 0 counts as missing,
  // and the modification date of the node stands in for it.
  return {.name = name,
          .guiName = guiName.empty() ? name : guiName,
          .solidSRgb = JsonGetOptionalArray(node, "solidSRgb", {}),
          .solidLabD50 = JsonGetOptionalArray(node, "solidLabD50", {}),
          .colorKind = ColorKindOf(node),
          .standard = InkBook::StandardizationFromJson(FindConstJsonRefInJson(node, "standardization")),
          .date = date != 0 ? date : time("modificationDate"),
          .measurementCondition = Cloud::EmptyIfUnknown(TextOf(node, "measurementCondition")),
          .inkDefinition = TextOf(node, "inkDefinition")};
}

}  // namespace

// Reads the published inks page by page and keys them by node id. If a page fails, the inks of
// earlier pages are dropped, so a caller never takes part of a book for the whole.
TInkBookCloudAPI::InksOfBook TInkBookCloudAPI::GetInksOfBook(const std::string& accountId,
                                                             const std::string& bookId) const {
  constexpr std::size_t kPage = 100;
  const auto fields = Fields(
      PropertyType::Text,
      {"caseSensitiveName", "descriptiveName", "measurementCondition", "inkDefinition",
       "contentCreationInfo.lastModifiedDate"},
      Fields(
          PropertyType::Json, {"entranceProfile", "profileName", "solidSRgb", "solidLabD50"},
          {Attribute("nodeId"), Attribute("modificationDate"), {PropertyType::Nested, "standardization"}}));
  const Query query =
      Attribute("nodeType") == "Color:Ink" && Attribute("parentNodeId") == bookId && IsPublished();
  const auto search = client_.GetConnection().GetSearchAPI();
  InksOfBook found;
  std::string last;
  // A page that is not full is the last. With 250 inks the pages have 100, 100 and 50 hits; with
  // 200 a third, empty one ends the loop. Starting at a full page lets the first request go out.
  for (std::size_t hits = kPage; hits == kPage;) {
    const auto response = search.QueryAndSelect(accountId, query, fields, kPage, last).get();
    if (response.status() != kDone) return {{}, response.message(), response.status()};
    hits = response.result().hits.size();
    for (const json& node : response.result().hits) {
      // Where the next page begins, so the id of the last hit has to remain here after the loop.
      last = TextOf(node, "nodeId");
      found.inks.emplace(last, InkFrom(node));
    }
  }
  return found;
}

}  // namespace TQor
