#include "ink/book/tinkbookcloudapi.h"

#include <algorithm>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/cloud_state.h"
#include "cloud/move_to_place.h"
#include "cloud/request_runner.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

using ::Cloud::Field;
using ::Cloud::PropertyType;
using ::Cloud::Request;
using JsonHelpers::ToLower;
using nlohmann::json;

namespace TQor {

using Cloud::DownloadResult;
using Cloud::Fields;

namespace {

constexpr std::size_t kInksPerRequest = 100;
constexpr const char* kCancelled = "Request cancelled by user";

std::string Text(const json& node, const char* property) { return JsonGetOptionalString(node, property, {}); }
std::int64_t Time(const json& node, const char* property) {
  return Cloud::ParseIsoDateTime(Text(node, property));
}

std::string HttpError(const char* what, const auto& response) {
  return "Http error searching " + std::string(what) + " with status code " +
         std::to_string(response.status()) + ": " + response.message();
}

}  // namespace

// ---- downloading ----

std::uint32_t TInkBookCloudAPI::FoundBook::State() const { return JsonGetOptionalUnsigned(node, "state", 0); }
std::string TInkBookCloudAPI::FoundBook::Id() const { return Text(node, "nodeId"); }
std::int64_t TInkBookCloudAPI::FoundBook::Date() const {
  return Time(node, "contentCreationInfo.lastModifiedDate");
}

TInkBookCloudAPI::FoundBook TInkBookCloudAPI::FindBook(const Key& key) const {
  static const std::vector<Field> fields = Cloud::DescriptionFields(
      Fields(PropertyType::Text, {"measurementCondition"},
             Fields(PropertyType::Attribute, {"modificationDate", "state"},
                    Fields(PropertyType::Json, {"versionNumber", "abbreviations", "dimensions"}))));
  const auto query = Cloud::IsOfType(Cloud::ColorObjectType::InkBook) &&
                     Field(PropertyType::Attribute, "name") == ToLower(key.name);
  const auto response =
      client_.GetConnection().GetSearchAPI().QueryAndSelect(key.accountInfo.accountId, query, fields).get();
  if (response.status() != 200) return {DownloadResult::RequestFailed, HttpError("ink book", response)};
  const auto& hits = response.result().hits;
  if (hits.empty()) return {DownloadResult::NotFound, "Cloud color object doesn't exist"};
  if (hits.size() > 1) return {DownloadResult::Ambiguous, "More than one cloud color object exists"};
  return {.node = hits.front()};
}

TInkBookCloudAPI::TDownloaded TInkBookCloudAPI::ReadInks(const Key& key, const FoundBook& book,
                                                         const ::Cloud::UbaInfo& account,
                                                         const Cloud::Progress& progress) const {
  static const std::vector<Field> fields = Fields(
      PropertyType::Text,
      {"caseSensitiveName", "descriptiveName", "measurementCondition", "inkDefinition", "abbreviation"},
      Fields(PropertyType::Json,
             {"entranceProfile", "profileName", "position", "edited", "opacity", "solidValues",
              "tintsAndOverprintData"},
             {Field(PropertyType::Nested, "standardization"), Field(PropertyType::Attribute, "nodeId"),
              Field(PropertyType::Attribute, "modificationDate")}));
  const auto query = Field(PropertyType::Attribute, "nodeType") == "Color:Ink" &&
                     Field(PropertyType::Attribute, "parentNodeId") == book.Id();
  const auto search = client_.GetConnection().GetSearchAPI();

  auto data = std::make_shared<TInkBookDownloadData>();
  data->book = Cloud::PropertiesToInkBookJson(book.node);
  data->book["origin"] = static_cast<int>(InkBookType::Cloud);
  data->book["writeProtected"] = true;
  // The node tells its name twice.
  if (!EqualsCi(Text(data->book, "bookName"), key.name)) data->book["bookName"] = key.name;
  json &inks = data->inks["inks"], &tints = data->tints["tintAndOverprintData"];
  std::int64_t latest = Time(book.node, "modificationDate");
  std::string last;
  for (int page = 0, pages = 1; page < pages; ++page) {
    const auto response =
        search.QueryAndSelect(key.accountInfo.accountId, query, fields, kInksPerRequest, last).get();
    if (response.status() != 200) return {DownloadResult::RequestFailed, HttpError("inks", response)};
    const auto& [hits, total] = response.result();
    for (const json& node : hits) {
      json ink = Cloud::PropertiesToInkJson(node);
      const std::string name = ToLower(Text(ink, "inkName"));
      inks[name] = std::move(ink);
      if (json entry = Cloud::PropertiesToTintJson(node); !entry.is_null()) tints[name] = std::move(entry);
      latest = std::max(latest, Time(node, "modificationDate"));
      last = Text(node, "nodeId");
    }
    pages = std::max<int>(1, (total + kInksPerRequest - 1) / kInksPerRequest);
    if (Cloud::IsStopped(progress, 40 + 60 * (page + 1) / pages))
      return {DownloadResult::Cancelled, kCancelled};
  }

  const std::int64_t time = book.Date() != 0 ? book.Date() : latest;
  data->metaData = std::make_shared<const TCloudColorObjectMetaData>(
      TCloudColorObjectMetaData{.nodeId = book.Id(),
                                .objectStateNr = book.State(),
                                .lastUploaded = time,
                                .localModificationDate = time,
                                .accountInfo = account,
                                .creator = Cloud::CreatorOf(book.node)});
  return {.data = std::move(data)};
}

TInkBookCloudAPI::TDownloaded TInkBookCloudAPI::DownloadInkBook(const Key& key,
                                                                const Cloud::Progress& progress) const {
  for (FoundBook book = FindBook(key);;) {
    if (book.result != DownloadResult::Success) return {book.result, book.message};
    const auto account = client_.GetUbaInfoForAccount(key.accountInfo.accountId);
    if (account.IsIncomplete()) return {DownloadResult::RequestFailed, "The cloud account cannot be read"};
    for (const int percent : {20, 40})
      if (Cloud::IsStopped(progress, percent)) return {DownloadResult::Cancelled, kCancelled};
    TDownloaded downloaded = ReadInks(key, book, account, progress);
    if (downloaded.result != DownloadResult::Success) return downloaded;
    // Whoever published meanwhile left inks of before and of after.
    FoundBook now = FindBook(key);
    if (now.node != book.node) {
      book = std::move(now);
      continue;
    }
    if (Cloud::IsStopped(progress, 100)) return {DownloadResult::Cancelled, kCancelled};
    return downloaded;
  }
}

// ---- publishing a whole book ----

namespace {

struct NewBook {
  Request add;
  std::vector<Request> addInks;  // in order
  Cloud::MoveToPlace move;
  Request remove;  // for a book whose identifier is unknown
};

NewBook PrepareNewBook(const ::Cloud::RepoAPI& repository, const std::string& name,
                       const TInkBookUploadData& data, std::int64_t now) {
  const auto temporary = Cloud::GetTemporaryPath(name);
  NewBook book{.add = repository.AddNode(temporary, Cloud::MakeInkBookNode(data.book, now)),
               .addInks = {},
               .move = Cloud::MakeMoveToPlace(repository, temporary, name, Cloud::ColorObjectType::InkBook),
               .remove = repository.DeleteNode(temporary)};

  std::map<std::string, Cloud::SolidValues> solids;
  for (const InkHandle& ink : data.colours) solids[ToLower(ink->GetName())] = Cloud::GetSolidValues(*ink);
  std::vector<std::pair<std::string, ::Cloud::Node>> inks;
  const auto addInks = [&] {
    if (!inks.empty()) book.addInks.push_back(repository.AddNodes(temporary, inks));
    inks.clear();
  };
  const json& tints = JsonHelpers::FindConstJsonRefInJson(data.tints, "tintAndOverprintData");
  for (const auto& [key, ink] : JsonHelpers::FindConstJsonRefInJson(data.inks, "inks").items()) {
    const auto properties =
        Cloud::InkJsonToProperties(ink, JsonHelpers::FindConstJsonRefInJson(tints, key), solids[key]);
    inks.emplace_back(key, Cloud::MakeInkNode(properties, now));
    if (inks.size() == kInksPerRequest) addInks();
  }
  addInks();
  return book;
}

}  // namespace

TInkBookCloudAPI::TPublished TInkBookCloudAPI::PublishInkBookData(const std::string& name,
                                                                  const ::Cloud::BasicUbaInfo& account,
                                                                  const TInkBookUploadData& data,
                                                                  const KeepRecord& keep,
                                                                  const Cloud::Progress& progress) const {
  if (account.IsIncomplete()) return {400, "No cloud account specified"};
  const auto repository = client_.GetConnection().GetRepoAPI(account.repositoryId);
  const std::int64_t now = GetTimeOfChange(0);
  const NewBook book = PrepareNewBook(repository, name, data, now);
  ::Cloud::UbaInfo owner = client_.GetUbaInfoForAccount(account.accountId);
  static_cast<::Cloud::BasicUbaInfo&>(owner) = account;
  const auto user = client_.GetConnection().GetVanuCloudUserAPI().GetUserInfo();
  TCloudColorObjectMetaData record{.nodeId = {},
                                   .lastUploaded = now,
                                   .localModificationDate = now,
                                   .accountInfo = std::move(owner),
                                   .creator = {user.name, user.email}};
  // The rest of it may be unknown just now.
  static_cast<::Cloud::BasicUbaInfo&>(record.accountInfo) = account;

  const int steps = static_cast<int>(book.addInks.size()) + 5;
  int step = 0;
  Cloud::RequestResult sent;
  const auto send = [&](const Request& request, const std::string& context,
                        const std::vector<Request>& more = {}) {
    sent = Cloud::RunRepoFunction(request, context, more, ++step * 100 / steps, progress);
    return sent.status == 200;
  };
  const auto addInks = [&] {
    for (std::size_t batch = 0; batch < book.addInks.size(); ++batch)
      if (!send(book.addInks[batch], "Error adding the inks batch " + std::to_string(batch))) return false;
    return true;
  };
  const auto keepRecord = [&] {
    record.nodeId = Text(book.add->GetResponse().get().result(), "id");
    if (keep(std::make_shared<const TCloudColorObjectMetaData>(record))) return true;
    sent = {500, "Error storing the cloud meta data"};
    return false;
  };
  const bool isPublished = send(book.add, "Error adding the ink books node") && addInks() && keepRecord() &&
                           send(book.move.run, "Error moving temporary ink book node", book.move.steps);
  if (!isPublished) {
    // The answer of the request itself: it may have been carried out when somebody cancelled.
    const auto added = book.add->GetResponse().get();
    Cloud::RunRepoFunction(
        added.status() == 200 ? repository.DeleteNodeById(Text(added.result(), "id")) : book.remove, {});
    return {sent.status, sent.message};
  }
  record.objectStateNr = JsonGetOptionalUnsigned(book.move.look->GetResponse().get().result(), "state", 0);
  return {.metaData = std::make_shared<const TCloudColorObjectMetaData>(std::move(record))};
}

}  // namespace TQor
