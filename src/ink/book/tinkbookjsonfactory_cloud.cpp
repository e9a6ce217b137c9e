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

bool IsCopy(const std::shared_ptr<TInkBookJson>& book) {
  return book && book->GetInkBookType() == InkBookType::Cloud;
}

TInkBookJsonFactory::Key KeyOf(const TInkBookJson& book, const CloudMetaData& record) {
  return {book.GetBookName(), ColorObjectType::InkBook, record->accountInfo};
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
    // Who may change a shared book is for the repository to say.
    const bool isOwn = type == InkBookType::Local && !book->IsWriteProtected();
    if (!isOwn && type != InkBookType::Cloud) return true;
    if (!book->IsStored() && !book->Flush()) return true;
    files = book->HoldFiles();
    return files != nullptr;
  };
  ThreadHelpers::TryWithTimeout(hold, kPatience);
  return files;
}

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
