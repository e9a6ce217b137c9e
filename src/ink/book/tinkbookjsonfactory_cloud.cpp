#include <algorithm>
#include <boost/algorithm/string/join.hpp>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "ink/book/tinkbookcloudapi.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"

// Books of a repository of shared colours. Hosts go on while it is asked, so a book is looked up again
// afterwards.

using TQor::InkBookType;
using TQor::TInkBookCloudAPI;
using TQor::Cloud::ColorObjectType;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::InkBook::TEvent;
using CloudMetaData = TInkBookJson::CloudMetaData;

namespace {

const std::string kChangesError = "Download changes error - ";

bool IsCopy(const std::shared_ptr<TInkBookJson>& book) {
  return book && book->GetInkBookType() == InkBookType::Cloud;
}

TInkBookJsonFactory::Key KeyOf(const TInkBookJson& book, const CloudMetaData& record) {
  return {book.GetBookName(), ColorObjectType::InkBook, record->accountInfo};
}

bool IsUpToDate(const TInkBookCloudAPI& client, const TInkBookJsonFactory::Key& key,
                const CloudMetaData& record) {
  const auto book = client.FindBook(key);
  return book.result == DownloadResult::Success && record->lastUploaded >= book.Date();
}

// Empty when nothing has failed.
std::string WhyNotUpdated(const UpdatedStrategy& updated) {
  if (updated.substrateFailed) return "Failed to set overrule substrate color of linked strategy: ";
  if (updated.linkFailed) return "Failed to recalculate device link of linked strategy: ";
  return updated.savingFailed ? "Failed to save linked strategy: " : "";
}

std::pair<PublishResult, std::string> WhyNotPublished(const TInkBookCloudAPI::TPublished& published) {
  constexpr int kStopped = 400, kNotAuthorized = 401;
  const auto& [status, message, record] = published;
  if (status == kNotAuthorized) return {PublishResult::NotAuthorized, message};
  if (status == kStopped && message.empty()) return {PublishResult::Cancelled, {}};
  return {PublishResult::RepositoryFailed, message + " (HTTP status code: " + std::to_string(status) + ")"};
}

}  // namespace

std::shared_ptr<FileLock> TInkBookJsonFactory::HoldFiles(std::string_view name) const {
  std::shared_ptr<FileLock> files;
  const auto hold = [&] {
    const auto lock = GetLibrary()->LockLoading();
    const auto book = FindBook(name);
    const InkBookType type = book ? book->GetInkBookType() : InkBookType::None;
    if ((type != InkBookType::Local && type != InkBookType::Cloud) || book->IsWriteProtected()) return true;
    if (!book->IsStored() && !book->Flush()) return true;
    files = book->HoldFiles();
    return files != nullptr;
  };
  ThreadHelpers::TryWithTimeout(hold, kPatience);
  return files;
}

// ---- from the repository ----

namespace {

// All that was changed of a copy and is not published yet.
nlohmann::json ChangesOf(TInkBookJson* book) {
  nlohmann::json changes;
  if (!book) return changes;
  for (const auto* events : {&book->GetStoredEvents(), &book->GetEvents()})
    for (const TEvent& event : *events) changes.push_back(event.ToJson());
  return changes;
}

}  // namespace

std::pair<DownloadResult, std::string> TInkBookJsonFactory::Download(const Key& key,
                                                                     const CloudMetaData& local,
                                                                     const CancelFunction& progress) {
  using enum DownloadResult;
  const auto getChanges = [&] {
    const auto lock = GetLibrary()->LockLoading();
    return ChangesOf(FindBook(key.name).get());
  };
  const auto before = getChanges();
  const auto [result, message, data] = TInkBookCloudAPI(*GetLibrary()).DownloadInkBook(key, progress);
  if (result != Success) return {result, message};
  if (TQor::JsonGetOptionalInt(data->book, "versionNumber", 0) > TInkBookJson::kNewestVersion)
    return {NewerFormat, "The cloud color object's version is higher than the current zelqor version"};
  if (local && !EqualsCi(local->nodeId, data->metaData->nodeId))
    return {CloudIdMismatch, "Update error - Cloud ID mismatch"};
  // The question before may have failed.
  if (local && data->metaData->lastUploaded <= local->lastUploaded)
    return {UpToDate, kChangesError + "Is up to date"};

  GetLibrary()->GetInkDatabase()->WaitForFiles(key.name);
  const auto lock = GetLibrary()->LockLoading();
  const auto book = MakeDownloaded(*data);
  if (!book) return {LocalStoreFailed, "Could not construct color object from cloud data"};
  // What was edited while it came was not meant to go.
  if (getChanges() != before || !Store(book, local ? Existing::replace : Existing::keep))
    return {LocalStoreFailed, "Could not save the downloaded ink book"};
  return {};
}

std::pair<DownloadResult, std::string> TInkBookJsonFactory::DownloadBookFromCloud(
    const Key& key, const CancelFunction& progress) {
  if (FindBook(key.name)) return {DownloadResult::LocalObjectExists, "Local color object already exists"};
  return Download(key, {}, progress);
}

std::pair<DownloadResult, std::string> TInkBookJsonFactory::DownloadChangedCloudContent(
    std::string_view name, const TQor::Cloud::TDownloadOptions& options, const CancelFunction& progress) {
  using enum DownloadResult;
  Key key;
  CloudMetaData record;
  {
    const auto lock = GetLibrary()->LockLoading();
    const auto book = FindBook(name);
    if (!IsCopy(book)) return {NotCloudObject, kChangesError + "Not a cloud color object"};
    const bool hasChanges = !book->GetEvents().empty() || !book->GetStoredEvents().empty();
    if (hasChanges && book->IsWriteProtected())
      return {ReadOnlyWithLocalChanges, kChangesError + "Read only color object with local changes"};
    record = book->GetCloudMetaData();
    if (record) key = KeyOf(*book, record);
  }
  if (!record || IsUpToDate(TInkBookCloudAPI(*GetLibrary()), key, record))
    return {UpToDate, kChangesError + "Is up to date"};

  TQor::InkReferences users;
  if (options.updateLinkedStrategies) GetLibrary()->GetInkDatabase()->GetBookReferences(name, users);
  const int parts = static_cast<int>(users.strategies.size()) + 1;
  if (auto failure = Download(key, record, TQor::Cloud::PartOf(progress, 0, 100 / parts));
      failure.first != Success)
    return failure;
  std::vector<std::string> failures;
  for (int part = 1; part < parts; ++part) {
    if (TQor::Cloud::IsStopped(progress, part * 100 / parts)) return {Cancelled, "Request cancelled by user"};
    const std::string& strategy = users.strategies[part - 1];
    const std::string why = WhyNotUpdated(UpdateStrategy(
        *GetLibrary(), strategy, {.substrateBook = key.name, .updatesItems = options.updateAdvancedItems}));
    if (!why.empty()) failures.emplace_back(kChangesError + why).append(strategy);
  }
  TQor::Cloud::IsStopped(progress, 100);
  if (failures.empty()) return {};
  return {LinkedObjectsNotUpdated, boost::algorithm::join(failures, "\n")};
}

bool TInkBookJsonFactory::IsUpToDateWithCloud(std::string_view name) const {
  Key key;
  CloudMetaData record;
  {
    const auto lock = GetLibrary()->LockLoading();
    const auto book = FindBook(name);
    record = book ? book->GetCloudMetaData() : nullptr;
    if (record) key = KeyOf(*book, record);
  }
  return !record || IsUpToDate(TInkBookCloudAPI(*GetLibrary()), key, record);
}

// ---- to the repository ----

std::pair<PublishResult, std::string> TInkBookJsonFactory::PublishBookToCloud(
    const Key& key, const CancelFunction& progress) {
  using enum PublishResult;
  const auto files = HoldFiles(key.name);
  std::unique_ptr<TQor::TInkBookUploadData> data;
  CloudMetaData begun;
  {
    const auto lock = GetLibrary()->LockLoading();
    const auto book = FindBook(key.name);
    if (!book) return {LocalObjectNotFound, {}};
    if (book->GetInkBookType() != InkBookType::Local) return {AlreadyCloudObject, {}};
    if (!files) return {NotLockable, {}};
    data = book->GetUploadData();
    if (!data) return {Error, {}};
    begun = book->GetCloudState().GetRecord();
  }

  const TInkBookCloudAPI client(*GetLibrary());
  const auto present = client.FindBook(key);
  CloudMetaData record;
  if (present.result == DownloadResult::Success) {
    // A program may have been cut off when others could see the book already.
    const bool isOwn = begun && begun->nodeId == present.Id() && begun->lastUploaded == present.Date();
    if (!isOwn) return {CloudObjectExists, {}};
    const auto fetched = client.DownloadInkBook(key, progress).data;
    if (!fetched) return {RepositoryFailed, {}};
    *data = {fetched->book, fetched->inks, fetched->tints, {}};
    record = fetched->metaData;
  } else {
    const auto keep = [&](const CloudMetaData& metaData) {
      const auto lock = GetLibrary()->LockLoading();
      const auto book = FindBook(key.name);
      return book && book->GetCloudState().SetRecord(metaData);
    };
    const auto published = client.PublishInkBookData(key.name, key.accountInfo, *data, keep, progress);
    if (!published.metaData) return WhyNotPublished(published);
    record = published.metaData;
  }

  const auto lock = GetLibrary()->LockLoading();
  const auto book = FindBook(key.name);
  const bool isSame = book && book->GetInkBookType() == InkBookType::Local;
  return {isSame && book->BeginSharing(*data, record) ? Success : LocalUpdateFailed, {}};
}

std::pair<PublishChangesResult, std::string> TInkBookJsonFactory::PublishCloudInkBookChanges(
    std::string_view name, const CancelFunction& progress) {
  using enum PublishChangesResult;
  // Completes the record while nobody waits for a lock.
  GetLibrary()->GetCloudStates().Get(name, 0, TQor::CloudMetaDataObjectKind::InkBook).GetRecordForRequests();
  const auto files = HoldFiles(name);
  Key key;
  CloudMetaData record;
  std::vector<TEvent> events;
  {
    const auto lock = GetLibrary()->LockLoading();
    const auto book = FindBook(name);
    if (!book) return {LocalObjectNotFound, {}};
    if (!IsCopy(book)) return {NotCloudObject, {}};
    if (!files) return {Error, "Error attempting to lock book"};
    if (!book->GetEvents().empty() && !book->Flush()) return {Error, "Error saving the unsaved events"};
    // Only now: another program may have published them.
    record = book->GetCloudMetaData();
    if (!record) return {Error, "Error loading cloud meta data"};
    key = KeyOf(*book, record);
    events = book->GetStoredEvents();
  }

  std::size_t stored = events.size();
  const auto keep = [&](const std::vector<TEvent>& unpublished, const CloudMetaData& metaData) {
    const auto lock = GetLibrary()->LockLoading();
    const auto book = FindBook(name);
    const bool isKept = IsCopy(book) && book->ReplaceStoredEvents(stored, unpublished, metaData);
    stored = unpublished.size();
    return isKept;
  };
  const auto half = TQor::Cloud::PartOf(progress, 0, 50);
  return TInkBookCloudAPI(*GetLibrary()).PublishInkBookEvents(key, events, record, keep, half);
}

// ---- away from it ----

TQor::Cloud::DeleteResult TInkBookJsonFactory::RemoveCloudBook(const Key& key, const std::string& nodeId,
                                                               TQor::Cloud::RemoveMode mode) {
  using enum TQor::Cloud::DeleteResult;
  using enum TQor::Cloud::RemoveMode;
  const auto deleted = TQor::TCloudAPI(*GetLibrary()).DeleteColorObject(key, nodeId);
  if (deleted != Success) return deleted;

  TQor::InkReferences users;
  const bool isUsed = GetLibrary()->GetInkDatabase()->GetBookReferences(key.name, users);
  GetLibrary()->GetInkDatabase()->WaitForFiles(key.name);
  const auto lock = GetLibrary()->LockLoading();
  const auto book = FindBook(key.name);
  const CloudMetaData record = book ? book->GetCloudState().GetRecord() : nullptr;
  if (!TQor::IsCopyOf(record, key, nodeId)) return Success;
  if (mode == RemoveLocalCopy && !isUsed) return RemoveBook(key.name) ? Success : LocalRemoveFailed;
  if (!book->ConvertToLocalBook()) return LocalKeepFailed;
  return mode == KeepLocalCopy ? Success : LocalRemoveFailed;
}
