#pragma once

#include <functional>
#include <memory>
#include <nlohmann/json.hpp>
#include <string>
#include <utility>
#include <vector>

#include "cloud/queries.h"
#include "cloud/tcloudapi.h"
#include "ink/book/events.h"
#include "ink/book/ink_nodes.h"
#include "ink/tink.h"

// Only source files include this: the documents of a book are JSON.
namespace TQor {

inline constexpr const char* kBookDocuments = "documents";  // see TInkBookJson::GetDocuments

// A client for ink books, whose inks are nodes of their own. As TCloudAPI, it is made for one operation, and
// no lock is held around it.
class TInkBookCloudAPI {
 public:
  using Key = TCloudAPI::Key;
  using Record = std::shared_ptr<const TCloudColorObjectMetaData>;

  explicit TInkBookCloudAPI(const TLibrary& library) : client_(library) {}
  explicit TInkBookCloudAPI(TCloudAPI client) : client_(std::move(client)) {}

  // ---- whole books: tinkbookcloudapi.cpp ----
  // As TCloudAPI::DownloadColorObject, with the documents of the book as the property kBookDocuments.
  Cloud::TDownloaded DownloadInkBook(const Key& key, const Cloud::Progress& progress,
                                     const Record& local = {}) const;

  // ---- changes of a book: tinkbookcloudapi_events.cpp ----
  // Stores what is left to do when the program ends now: these events, and the record of the copy. Called
  // before the first request and after each step. False ends the publication.
  using KeepChanges = std::function<bool(std::vector<InkBook::TEvent> unpublished, const Record& metaData)>;
  // `local` is the record of the copy that was changed. An event that fails leaves the later ones of its ink
  // for another time, too.
  std::pair<Cloud::PublishChangesResult, std::string> PublishInkBookEvents(
      const Key& key, const std::vector<InkBook::TEvent>& events, const Record& local,
      const KeepChanges& keep, const Cloud::Progress& progress) const;

 private:
  class EventPublication;
  Cloud::TDownloaded ReadInks(const Key& key, Cloud::TColorObjectDownloadData& data,
                              const Cloud::Progress& progress) const;

  TCloudAPI client_;
};

}  // namespace TQor
