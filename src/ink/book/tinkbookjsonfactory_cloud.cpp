/*
 * Publishes a local ink book to a repository, and later the changes of a shared copy. Both methods
 * hold the files of the book throughout, but take the loading lock of the library only to collect
 * what is sent and to store what came back. The requests run between these steps without that
 * lock, so the book is looked up by name each time and its type is checked again.
 */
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
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::InkBook::TEvent;
using CloudMetaData = TInkBookJson::CloudMetaData;

namespace {

constexpr const char *kMissing = "There is no such ink book", *kLocked = "Error attempting to lock book";

// Takes null as well, so the result of FindBook can be passed on unchecked.
bool IsCopy(const std::shared_ptr<TInkBookJson>& book) {
  return book && book->GetInkBookType() == InkBookType::Cloud;
}

}  // namespace

// Null means that there is nothing to hold or that the files could not be had in time. Callers
// check for a missing book and a wrong type first, so that null then tells of the lock.
std::shared_ptr<FileLock> TInkBookJsonFactory::HoldFiles(std::string_view name) const {
  std::shared_ptr<FileLock> files;
  // True ends the attempts, even without files when waiting would not help; false asks for another
  // one. The loading lock is taken anew in each attempt, so that others get their turn in between.
  const auto hold = [&] {
    const auto lock = GetLibrary()->LockLoading();
    const auto book = FindBook(name);
    const InkBookType type = book ? book->GetInkBookType() : InkBookType::None;
    // Who may change a shared book is for the repository to say.
    const bool isOwn = type == InkBookType::Local && !book->IsWriteProtected();
    if (!isOwn && type != InkBookType::Cloud) return true;
    // A book that is only in memory is flushed first. If that fails, there is no further attempt.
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
  // Filled under the loading lock and sent after it is released, so it lives outside the block.
  std::unique_ptr<TQor::TInkBookUploadData> data;
  {
    const auto lock = GetLibrary()->LockLoading();
    const auto book = FindBook(key.name);
    if (!book) return {LocalObjectNotFound, kMissing};
    if (book->GetInkBookType() != InkBookType::Local)
      return {AlreadyCloudObject, "The ink book is, or was, a copy of a shared one"};
    if (!files) return {NotLockable, kLocked};
    data = book->GetUploadData();
    if (!data) return {Error, "The ink book cannot be read"};
  }

  using TQor::CloudMetaDataObjectKind;
  TQor::CloudState& state = GetLibrary()->GetCloudStates().Get(key.name, 0, CloudMetaDataObjectKind::InkBook);
  const TInkBookCloudAPI client(*GetLibrary());
  // Read before publishing, to tell afterwards whether the node is one that an earlier attempt had
  // begun.
  const auto begun = state.GetStarted();
  const auto published = client.PublishInkBookData(key, *data, state, progress);
  if (published.result != Success) return {published.result, published.message};
  CloudMetaData record = published.metaData;
  // What an earlier attempt has published is the book as it was then.
  if (begun && begun->nodeId == record->nodeId) {
    // The local book may have changed since that attempt. The published state is fetched, and both
    // data and record come from it, so that the copy matches what the repository holds.
    const auto [result, message, fetched] = client.DownloadInkBook(key, progress);
    if (!fetched) return {RepositoryFailed, message};
    *data = {fetched->book, fetched->inks, fetched->tints, {}};
    record = fetched->metaData;
  }

  const auto lock = GetLibrary()->LockLoading();
  const auto book = FindBook(key.name);
  const bool isSame = book && book->GetInkBookType() == InkBookType::Local;
  if (!isSame || !book->BeginSharing(*data, record)) return {LocalUpdateFailed, "The published ink book cannot be saved as a copy"};
  // Cleared only once the copy is saved. After a failure the mark stays, and the next call can
  // recognise the node.
  state.SetStarted(nullptr);
  return {Success, {}};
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
    if (!book) return {LocalObjectNotFound, kMissing};
    if (!IsCopy(book)) return {NotCloudObject, "The ink book is no copy of a shared one"};
    if (!files) return {Error, kLocked};
    // Events in memory are flushed first, since those sent below are read from the stored ones.
    if (!book->GetEvents().empty() && !book->Flush()) return {Error, "Error saving the unsaved events"};
    // Only now: another program may have published them.
    record = book->GetCloudMetaData();
    if (!record) return {Error, "Error loading cloud meta data"};
    key = {book->GetBookName(), ColorObjectType::InkBook, record->accountInfo};
    events = book->GetStoredEvents();
  }

  // Counts the stored events that the next call of keep replaces. With 5 events of which 3 are
  // left unpublished, the first call replaces 5 by 3, and the next one starts from 3.
  std::size_t stored = events.size();
  const auto keep = [&](const std::vector<TEvent>& unpublished, const CloudMetaData& metaData) {
    const auto lock = GetLibrary()->LockLoading();
    const auto book = FindBook(name);
    // If the book was closed or is no copy any more, nothing is replaced and false goes back to
    // the publisher.
    const bool isKept = IsCopy(book) && book->ReplaceStoredEvents(stored, unpublished, metaData);
    stored = unpublished.size();
    return isKept;
  };
  const auto half = TQor::Cloud::PartOf(progress, 0, 50);
  return TInkBookCloudAPI(*GetLibrary()).PublishInkBookEvents(key, events, record, keep, half);
}
