#include "ink/book/tinkbookcloudapi.h"

#include <algorithm>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/cloud_state.h"
#include "platform/cloud/connection.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

using ::Cloud::Field;
using ::Cloud::PropertyType;
using JsonHelpers::ToLower;
using nlohmann::json;

namespace TQor {

using Cloud::DownloadResult;
using Cloud::Fields;
using Cloud::kCancelled;
using Cloud::TextOf;

namespace {

constexpr std::size_t kInksPerRequest = 100;

std::int64_t Time(const json& node, const char* property) {
  return Cloud::ParseIsoDateTime(TextOf(node, property));
}

std::string HttpError(const char* what, const auto& response) {
  return "Http error searching " + std::string(what) + " with status code " +
         std::to_string(response.status()) + ": " + response.message();
}

}  // namespace

// ---- downloading ----

std::uint32_t TInkBookCloudAPI::FoundBook::State() const { return JsonGetOptionalUnsigned(node, "state", 0); }
std::string TInkBookCloudAPI::FoundBook::Id() const { return TextOf(node, "nodeId"); }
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
  if (!EqualsCi(TextOf(data->book, "bookName"), key.name)) data->book["bookName"] = key.name;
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
      const std::string name = ToLower(TextOf(ink, "inkName"));
      inks[name] = std::move(ink);
      if (json entry = Cloud::PropertiesToTintJson(node); !entry.is_null()) tints[name] = std::move(entry);
      latest = std::max(latest, Time(node, "modificationDate"));
      last = TextOf(node, "nodeId");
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

Cloud::TPublished<Cloud::PublishResult> TInkBookCloudAPI::PublishInkBookData(
    const Key& key, const TInkBookUploadData& data, CloudState& state,
    const Cloud::Progress& progress) const {
  const std::int64_t now = GetTimeOfChange(0);
  std::map<std::string, Cloud::SolidValues> solids;
  for (const InkHandle& ink : data.colours) solids[ToLower(ink->GetName())] = Cloud::GetSolidValues(*ink);
  Cloud::TObjectContent content{.properties = Cloud::InkBookJsonToProperties(data.book), .state = &state};
  const json& tints = JsonHelpers::FindConstJsonRefInJson(data.tints, "tintAndOverprintData");
  for (const auto& [name, ink] : JsonHelpers::FindConstJsonRefInJson(data.inks, "inks").items()) {
    const auto properties =
        Cloud::InkJsonToProperties(ink, JsonHelpers::FindConstJsonRefInJson(tints, name), solids[name]);
    content.children.emplace_back(name, Cloud::MakeNode(properties, "Color:Ink", now));
  }
  return client_.PublishColorObjectDataWithContentStreams(key, content, progress);
}

}  // namespace TQor
