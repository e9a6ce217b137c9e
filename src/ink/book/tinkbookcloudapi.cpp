/*
 * Fetches a whole ink book from the cloud and puts its inks and tints together as the JSON
 * documents of a book. DownloadInkBook gets the node of the book first, then ReadInks adds the ink
 * nodes below it, page by page, to the same download data. As the two are separate requests, the
 * book is compared with the cloud once more at the end, and everything is fetched again if it has
 * changed meanwhile. Progress runs from 0 to 40 for the book and from 40 to 100 for its inks.
 */
#include "ink/book/tinkbookcloudapi.h"

#include <algorithm>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/download_data.h"
#include "platform/cloud/connection.h"
#include "platform/text/fold.h"

using ::Cloud::Field;
using ::Cloud::PropertyType;
using JsonHelpers::ToLower;
using nlohmann::json;

namespace TQor {

using Cloud::DownloadResult;
using Cloud::Fields;
using Cloud::TextOf;

namespace {

constexpr std::size_t kInksPerRequest = 100;
constexpr const char* kModified = "modificationDate";

}  // namespace

Cloud::TDownloaded TInkBookCloudAPI::ReadInks(const Key& key, Cloud::TColorObjectDownloadData& data,
                                              const Cloud::Progress& progress) const {
  static const auto& fields =
      *new std::vector<Field>(Fields(PropertyType::Attribute, {"nodeId", kModified}, Cloud::GetInkFields()));
  const auto query = Field(PropertyType::Attribute, "nodeType") == "Color:Ink" &&
                     Field(PropertyType::Attribute, "parentNodeId") == data.metaData->nodeId;
  const auto search = client_.GetConnection().GetSearchAPI();

  json& documents = data.properties[kBookDocuments];
  json &inks = documents["inks"]["inks"], &tints = documents["tints"]["tintAndOverprintData"];
  const auto* const modified = data.properties[kModified].get_ptr<const std::string*>();
  // Starts with the date of the book, or 0 if it has none, and grows to that of the newest ink
  // read below.
  std::int64_t latest = modified ? Cloud::ParseIsoDateTime(*modified) : 0;
  std::string last;
  // The count of pages is unknown before the first answer, so 1 lets that request go out, and each
  // answer then sets it from the total.
  for (int page = 0, pages = 1; page < pages; ++page) {
    const auto response =
        search.QueryAndSelect(key.accountInfo.accountId, query, fields, kInksPerRequest, last);
    if (response.status() != 200)
      return {DownloadResult::RequestFailed,
              "Http error searching inks with status code " + std::to_string(response.status()) + ": " +
                  response.message(),
              {}};
    const auto& [hits, total] = response.result();
    for (const json& node : hits) {
      json ink = Cloud::PropertiesToInkJson(node);
      // Ink and tint entries share the name in lower case as their key, which ties them together.
      const std::string name = ToLower(TextOf(ink, "inkName"));
      inks[name] = std::move(ink);
      if (json entry = Cloud::PropertiesToTintJson(node); !entry.is_null()) tints[name] = std::move(entry);
      latest = std::max(latest, Cloud::ParseIsoDateTime(TextOf(node, kModified)));
      // The next request continues behind this node, so it has to be the last hit of the page.
      last = TextOf(node, "nodeId");
    }
    // Rounded up: 250 inks give (250 + 99) / 100 = 3 pages, and the first of them reports 33
    // percent. A book without inks still counts as one page, which keeps the division below from
    // dividing by zero.
    pages = std::max<int>(1, (total + kInksPerRequest - 1) / kInksPerRequest);
    if (Cloud::IsStopped(progress, 100 * (page + 1) / pages))
      return {DownloadResult::Cancelled, Cloud::kCancelled, {}};
  }
  if (data.metaData->lastUploaded == 0) {
    // The record is shared and constant, so a changed copy takes its place.
    auto record = std::make_shared<TCloudColorObjectMetaData>(*data.metaData);
    record->lastUploaded = record->localModificationDate = latest;
    data.metaData = std::move(record);
  }
  return {};
}

Cloud::TDownloaded TInkBookCloudAPI::DownloadInkBook(const Key& key, const Cloud::Progress& progress,
                                                     const Record& local) const {
  using enum DownloadResult;
  static const auto& more =
      *new std::vector<::Cloud::Property>{{"measurementCondition", {}, PropertyType::Text},
                                          {"abbreviations", {}, PropertyType::Json},
                                          {"dimensions", {}, PropertyType::Json},
                                          {kModified, {}, PropertyType::Attribute}};
  // Each round downloads the book afresh, so no ink of an earlier round is mixed into a later one.
  for (;;) {
    auto book = client_.DownloadColorObject(key, more, Cloud::PartOf(progress, 0, 40), local);
    if (book.result != Success) return book;
    auto& properties = book.data->properties;
    // The node tells its name twice.
    json& name = properties["caseSensitiveName"];
    // A stored name that differs from the key only in letter case is kept.
    if (!EqualsCi(name.get<std::string>(), key.name)) name = key.name;
    json& description = properties[kBookDocuments]["book"] = Cloud::PropertiesToInkBookJson(properties);
    description["origin"] = static_cast<int>(InkBookType::Cloud);
    description["writeProtected"] = true;
    if (auto failure = ReadInks(key, *book.data, Cloud::PartOf(progress, 40, 100)); failure.result != Success)
      return failure;
    // Whoever published meanwhile left inks of before and of after.
    if (client_.IsColorObjectUpToDate(key, book.data->metaData)) return book;
  }
}

}  // namespace TQor
