/*
 * Carries out the cloud side of ink books, which only JSON books have. Questions about local
 * changes and edit rights go to the book itself through AskJsonBook, while downloading, publishing
 * and removing are handed to the JSON book factory, whose result comes back as it is. Before
 * changes are fetched or a book is published, WhyNotShared turns a missing book or one of another
 * format into an error of the result type at hand, so that the factory isn't called for it.
 */
#include "ink/book/tinkbookjson.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"

// Books that are shared through a repository. Only JSON books are.

using TQor::InkBookType;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;

// Either list is enough: a cloud book with no events but one stored event has changes. A book of
// another type yields false, whatever events it holds.
bool TInkDatabase::CachedCloudBookHasLocalChanges(std::string_view name) const {
  return AskJsonBook(name, false, [](TInkBookJson& book) {
    return book.GetInkBookType() == InkBookType::Cloud &&
           !(book.GetEvents().empty() && book.GetStoredEvents().empty());
  });
}

bool TInkDatabase::CachedCloudInkHasLocalChanges(std::string_view name, std::string_view ink) const {
  // The book is asked first, since events for an ink don't count unless the book is of the cloud
  // type.
  return CachedCloudBookHasLocalChanges(name) &&
         AskJsonBook(name, false, [&](TInkBookJson& book) { return book.HasEventsForInk(ink); });
}

// The result is what the setter reports, not the rights that were set.
bool TInkDatabase::CachedCloudBookSetHasEditRights(std::string_view name, bool rights) {
  return AskJsonBook(name, false, [&](TInkBookJson& book) { return book.SetHasEditRights(rights); });
}

template <class Result>
std::optional<Result> TInkDatabase::WhyNotShared(std::string_view name) const {
  // Nothing means that the caller may go on. The type is looked up only after the format test has
  // failed, and then tells a name without a book from a book of another format.
  if (BookUsesNewFileFormat(name)) return std::nullopt;
  return GetTypeOfBook(name) == InkBookType::None ? Result::LocalObjectNotFound : Result::NotJsonInkBook;
}

bool TInkDatabase::BookIsUpToDateWithCloud(std::string_view name) const {
  // The format test comes first, so a missing book counts as not up to date and the factory isn't
  // asked.
  return BookUsesNewFileFormat(name) && GetJsonBookFactory()->IsUpToDateWithCloud(name);
}

std::pair<DownloadResult, std::string> TInkDatabase::DownloadBookFromCloud(std::string_view name,
                                                                           const Cloud::BasicUbaInfo& account,
                                                                           const CancelFunction& progress) {
  // Here the name must be free, unlike in the calls below: a local book of any type stops the
  // download.
  if (GetTypeOfBook(name) != InkBookType::None)
    return {DownloadResult::LocalObjectExists, "Local color object already exists"};
  return GetJsonBookFactory()->DownloadBookFromCloud(
      {std::string(name), TQor::Cloud::ColorObjectType::InkBook, account}, progress);
}

std::pair<DownloadResult, std::string> TInkDatabase::DownloadChangedCloudContent(
    std::string_view name, const TQor::Cloud::TDownloadOptions& options, const CancelFunction& progress) {
  // WhyNotShared knows two reasons only, so whatever isn't NotJsonInkBook is a book that wasn't
  // found.
  if (const auto why = WhyNotShared<DownloadResult>(name))
    return {*why, *why == DownloadResult::NotJsonInkBook ? "Update error - Not json ink book"
                                                         : "Update error - Local color object not found"};
  return GetJsonBookFactory()->DownloadChangedCloudContent(name, options, progress);
}

std::pair<PublishResult, std::string> TInkDatabase::PublishBookToCloud(
    const TQor::Cloud::TColorObjectTypeNameAndUBA& key, const CancelFunction& progress) {
  if (const auto why = WhyNotShared<PublishResult>(key.name)) return {*why, {}};
  return GetJsonBookFactory()->PublishBookToCloud(key, progress);
}

std::pair<PublishChangesResult, std::string> TInkDatabase::PublishCloudInkBookChanges(
    std::string_view name, const CancelFunction& progress) {
  if (const auto why = WhyNotShared<PublishChangesResult>(name)) return {*why, {}};
  return GetJsonBookFactory()->PublishCloudInkBookChanges(name, progress);
}

TQor::Cloud::DeleteResult TInkDatabase::RemoveCloudBook(const TQor::Cloud::TColorObjectTypeNameAndUBA& key,
                                                        const std::string& nodeId,
                                                        TQor::Cloud::RemoveMode mode) {
  return GetJsonBookFactory()->RemoveCloudBook(key, nodeId, mode);
}
