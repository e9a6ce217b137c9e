/*
 * Plugs ink books into the general sharing steps of SharedKind. Sending is handed to the book
 * factory, so a book doesn't pass through the collecting and noting that the base class does for
 * other kinds. Downloading does run through the base class: Fetch packs the JSON of a book into
 * the properties of the download data, the base checks name and version, and Store unpacks the
 * same properties into a book. Whether a copy has changes is told by its events. Lookups in the
 * factory happen under the lock of the ink database, which together with the factory is the shared
 * state here.
 */
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/download_data.h"
#include "exchange/shared_kinds.h"
#include "ink/book/tinkbookcloudapi.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/fold.h"

using nlohmann::json;

namespace TQor::Cloud {

namespace {

// A repository has a node for each ink, so books have requests of their own, and know by single inks what was
// changed. Only JSON books are shared.
class SharedInkBooks final : public SharedKind {
 public:
  // The books pointer must not be null, as the base class is initialised through it. It is moved
  // last, once the base and inks_ no longer need it.
  explicit SharedInkBooks(std::shared_ptr<TInkBookJsonFactory> books)
      : SharedKind(*books->GetLibrary(), ColorObjectType::InkBook),
        inks_(GetLibrary().GetInkDatabase()),
        books_(std::move(books)) {}

 private:
  // Also one that another program has made since.
  std::shared_ptr<TInkBookJson> FindBook(std::string_view name) const {
    const auto lock = inks_->Lock();
    // A book that is already known is returned without looking for outside changes, so the cost of
    // synchronizing falls on missing names alone.
    if (!books_->FindBook(name) && inks_->AnyBookIsChangedFromOutside()) inks_->Synchronize();
    return books_->FindBook(name);
  }
  std::optional<Local> Find(std::string_view name) const override {
    // FindBook takes this lock once more, so the code relies on one thread being able to nest it.
    const auto lock = inks_->Lock();
    const auto book = FindBook(name);
    if (book)
      return Local{.name = book->GetBookName(),
                   .state = book->GetCloudState(),
                   .copy = book->GetCloudMetaData(),
                   .wasCopy = book->GetInkBookType() == InkBookType::UsedToBeCloud};
    // A name unknown to the factory may still be resolved by the database. Such a book has no copy
    // and is marked as of old format, which makes Publish and PublishChanges refuse it.
    const auto older = inks_->ResolveBookName(name);
    if (!older) return std::nullopt;
    return Local{.name = *older,
                 .state = GetLibrary().GetCloudStates().Get(*older, 0, CloudMetaDataObjectKind::InkBook),
                 .isOfOldFormat = true};
  }
  // Publish has made its checks and holds the publishing lock by the time this runs, but Take and
  // Keep of the base class are left out.
  Outcome<PublishResult> Send(const Key& key, const Local&, const Progress& progress) const override {
    return books_->PublishBookToCloud(key, progress);
  }
  Outcome<PublishChangesResult> SendChanges(const Local& local, const Progress& progress) const override {
    return books_->PublishCloudInkBookChanges(local.name, progress);
  }
  // Without a copy the answer is false, whatever events the book has. For a copy, one event in
  // either list is enough.
  bool HasChanges(const Local& local) const override {
    const auto lock = inks_->Lock();
    const auto book = local.copy ? books_->FindBook(local.name) : nullptr;
    return book && !(book->GetEvents().empty() && book->GetStoredEvents().empty());
  }
  // All that was changed of a copy and is not published yet.
  std::optional<std::string> Read(const std::string& name) const override {
    // The digest of this text shows TakeOver whether the book was changed during a download.
    // Stored events [a] with current [b] give [a,b], the same as stored [a,b] with no current
    // ones, so storing events doesn't look like a change. A book without events gives the text
    // null, which differs from the missing value for an unknown book.
    const auto lock = inks_->Lock();
    const auto book = books_->FindBook(name);
    if (!book) return std::nullopt;
    json changes;
    for (const auto* events : {&book->GetStoredEvents(), &book->GetEvents()})
      for (const InkBook::TEvent& event : *events) changes.push_back(event.ToJson());
    return changes.dump();
  }
  std::vector<::Cloud::Property> Describe(const std::string&, const VersionRecord*) const override {
    return {};
  }

  TDownloaded Fetch(const Key& key, const CloudState::Record& local,
                    const Progress& progress) const override {
    using enum DownloadResult;
    const TInkBookCloudAPI client(GetLibrary());
    const auto present = client.FindBook(key);
    // Else a copy could be replaced by what it was changed from.
    if (present.result != Success) return {present.result, present.message, {}};
    if (local && local->IsUpToDateWith(present.Id(), present.Date()))
      return {UpToDate, "Download changes error - Is up to date", {}};
    const auto [result, message, book] = client.DownloadInkBook(key, progress);
    if (result != Success) return {result, message, {}};
    const auto data = std::make_shared<TColorObjectDownloadData>();
    data->metaData = book->metaData;
    // TakeOver refuses data without a stream of this name, so an empty one is put in although the
    // book travels in the properties.
    data->contentStreams[GetContentName()];
    // These two are copied before book->book is moved away below. TakeOver compares them with the
    // key and the newest version.
    data->properties = {{"caseSensitiveName", book->book["bookName"]},
                        {"versionNumber", book->book["versionNumber"]}};
    data->properties["book"] = std::move(book->book);
    data->properties["inks"] = std::move(book->inks);
    data->properties["tints"] = std::move(book->tints);
    inks_->WaitForFiles(key.name);
    return {Success, {}, data};
  }
  int GetNewestVersion() const override { return TInkBookJson::kNewestVersion; }
  Outcome<DownloadResult> Store(const std::string&, TColorObjectDownloadData& data,
                                bool isNew) const override {
    using enum DownloadResult;
    auto& documents = data.properties;
    TInkBookDownloadData whole{documents["book"], documents["inks"], documents["tints"], data.metaData};
    const auto book = books_->MakeDownloaded(whole);
    if (!book) return {LocalStoreFailed, "Could not construct color object from cloud data"};
    // The check comes before books_->Store, so a refusal doesn't replace the former book.
    if (const std::string ink = FindLostInk(*book); !ink.empty())
      return {LocalObjectExists, "The shared ink book has no ink " + ink + ", which the local one has"};
    if (!books_->Store(book, isNew ? TInkBook::Existing::keep : TInkBook::Existing::replace))
      return {LocalStoreFailed, "Could not save the downloaded ink book"};
    return {Success, {}};
  }
  // Strategies may print with the inks that came with them.
  std::string FindLostInk(TInkBookJson& arrived) const {
    const auto lock = inks_->Lock();
    const auto former = books_->FindBook(arrived.GetBookName());
    if (!former || former->GetInkBookType() != InkBookType::UsedToBeCloud) return {};
    // If the former copy has inks A and B and the arriving book has only A, the answer is B. An
    // empty answer means that nothing is lost.
    for (const InkHandle& ink : former->GetInks())
      if (!arrived.GetInk(ink->GetName())) return ink->GetName();
    return {};
  }
  bool SetCopy(const Local& local, const CloudState::Record& record) const override {
    if (record) return SharedKind::SetCopy(local, record);
    // Without a record the book itself has to be converted. The wait comes before the lock, so the
    // database isn't held for as long as it lasts.
    inks_->WaitForFiles(local.name);
    const auto lock = inks_->Lock();
    const auto book = books_->FindBook(local.name);
    return book && book->ConvertToLocalBook();
  }
  bool RemoveLocal(const std::string& name) const override {
    return inks_->DestroyBook(name, TInkDatabase::InUse::keep);
  }

  // The substrate of a strategy may be an ink of the book.
  StrategyUpdate GetUpdate(const std::string& name, const TDownloadOptions& options) const override {
    return {.substrateBook = name, .updatesItems = options.updateAdvancedItems};
  }
  ProcReferences FindUsers(const std::string& name) const override {
    InkReferences users;
    inks_->GetBookReferences(name, users);
    return {.strategies = std::move(users.strategies)};
  }

  const std::shared_ptr<TInkDatabase> inks_;
  const std::shared_ptr<TInkBookJsonFactory> books_;
};

}  // namespace

std::unique_ptr<const SharedKind> MakeSharedInkBooks(std::shared_ptr<TInkBookJsonFactory> books) {
  return std::make_unique<SharedInkBooks>(std::move(books));
}

}  // namespace TQor::Cloud
