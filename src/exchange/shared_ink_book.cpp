#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/download_data.h"
#include "exchange/referenced_object_sub_types.h"
#include "exchange/shared_object.h"
#include "ink/book/tinkbookcloudapi.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/standardinks.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/json_getters.h"

using nlohmann::json;

namespace TQor::Cloud {

namespace {

// A repository has a node for each ink, so books have requests of their own, and know by single inks what was
// changed. Only JSON books are shared.
class SharedInkBook final : public SharedObject {
 public:
  SharedInkBook(const std::shared_ptr<TInkBookJsonFactory>& books, std::string_view name,
                std::shared_ptr<TInkBookJson> book)
      : SharedObject(
            books->GetLibrary(), ColorObjectType::InkBook, name,
            book ? book->GetBookName() : books->GetLibrary()->GetInkDatabase()->ResolveBookName(name)),
        inks_(GetLibrary()->GetInkDatabase()),
        books_(books),
        book_(std::move(book)) {}

  bool HasLocalChanges() const override {
    const auto lock = inks_->Lock();
    return GetCopy() && !(book_->GetEvents().empty() && book_->GetStoredEvents().empty());
  }
  std::int64_t GetDate() const override { return inks_->GetLastChangeOfBook(GetName()); }
  void Describe(ReferencedObjectInfo& info) const override {
    const auto lock = inks_->Lock();
    const auto book = inks_->GetBook(GetName());
    info.subType = book ? SubTypeOf(*book) : ReferencedObjectSubType::None;
    if (!book || book->GetInkBookType() != InkBookType::Cloud) return;
    info.extraMetaData[ReferencedObjectExtraMetaDataKey::NumberOfInksInReferencedCloudObject] =
        book->GetNumberOfInks();
    SharedObject::Describe(info);
  }
  Origin GetOrigin() const override {
    const auto lock = inks_->Lock();
    const std::shared_ptr<TInkBook> book = book_ ? book_ : inks_->GetBook(GetName());
    if (!book) return {};
    const InkBookType type = book->GetInkBookType();
    return {
        .isCopy = type == InkBookType::Cloud || type == InkBookType::ColourLibrary,
        .hasLocalChanges = HasLocalChanges(),
        .wasCopy = type == InkBookType::UsedToBeCloud,
        .isShipped = book->IsInReadArea(),
        .isProtected = book->IsWriteProtected() || IsStandardInkBook(GetName())};  // every library has those
  }
  std::vector<ObjectUser> GetUsers() const override {
    InkReferences found;
    inks_->GetBookReferences(GetName(), found);
    auto users = UsersOf(ReferencedObjectType::Strategy, found.strategies);
    std::ranges::move(UsersOf(ReferencedObjectType::OutputProfile, found.processes),
                      std::back_inserter(users));
    return users;
  }
  bool Write(std::ostream& out, const std::vector<std::string>& inks) const override {
    return inks_->ExportBookToStream(GetName(), out, {}, inks);
  }

 private:
  std::unique_ptr<SharedObject> FindNamed(std::string_view name) const override {
    return MakeSharedInkBook(books_, name);
  }
  CloudState& GetState() const override {
    return GetLibrary()->GetCloudStates().Get(GetName(), 0, CloudMetaDataObjectKind::InkBook);
  }
  Record GetRecordOfCopy() const override {
    const auto lock = inks_->Lock();
    return book_ ? book_->GetCloudMetaData() : nullptr;
  }
  bool IsOfOldFormat() const override { return !book_; }

  Outcome<PublishResult> Send(const Account& account, const Progress& progress) const override {
    return books_->PublishBookToCloud(GetKey(account), progress);
  }
  Outcome<PublishChangesResult> SendChanges(const Progress& progress) const override {
    return books_->PublishCloudInkBookChanges(GetName(), progress);
  }
  // All that was changed of a copy and is not published yet.
  std::optional<std::string> Read() const override {
    const auto lock = inks_->Lock();
    if (!book_) return std::nullopt;
    json changes;
    for (const auto* events : {&book_->GetStoredEvents(), &book_->GetEvents()})
      for (const InkBook::TEvent& event : *events) changes.push_back(event.ToJson());
    return changes.dump();
  }
  std::vector<::Cloud::Property> GetProperties(const VersionRecord*) const override { return {}; }

  TDownloaded Fetch(const Account& account, const Record& copy, const Progress& progress) const override {
    using enum DownloadResult;
    const auto key = GetKey(account);
    const TInkBookCloudAPI client(*GetLibrary());
    const auto present = client.FindBook(key);
    // Else a copy could be replaced by what it was changed from.
    if (present.result != Success) return {present.result, present.message, {}};
    if (copy && copy->IsUpToDateWith(present.Id(), present.Date()))
      return {UpToDate, "Download changes error - Is up to date", {}};
    const auto [result, message, book] = client.DownloadInkBook(key, progress);
    if (result != Success) return {result, message, {}};
    const auto data = std::make_shared<TColorObjectDownloadData>();
    data->metaData = book->metaData;
    data->contentStreams[GetContentName()];
    data->properties = {{"caseSensitiveName", book->book["bookName"]},
                        {"versionNumber", JsonGetOptionalInt(book->book, "versionNumber", 0)}};
    data->properties["book"] = std::move(book->book);
    data->properties["inks"] = std::move(book->inks);
    data->properties["tints"] = std::move(book->tints);
    inks_->WaitForFiles(GetName());
    return {Success, {}, data};
  }
  int GetNewestVersion() const override { return TInkBookJson::kNewestVersion; }
  Outcome<DownloadResult> Store(TColorObjectDownloadData& data) const override {
    using enum DownloadResult;
    auto& documents = data.properties;
    TInkBookDownloadData whole{documents["book"], documents["inks"], documents["tints"], data.metaData};
    const auto book = books_->MakeDownloaded(whole);
    if (!book) return {LocalStoreFailed, "Could not construct color object from cloud data"};
    if (const std::string ink = FindLostInk(*book); !ink.empty())
      return {LocalObjectExists, "The shared ink book has no ink " + ink + ", which the local one has"};
    if (!books_->Store(book, Exists() ? TInkBook::Existing::replace : TInkBook::Existing::keep))
      return {LocalStoreFailed, "Could not save the downloaded ink book"};
    return {Success, {}};
  }
  // Strategies may print with the inks that came with them.
  std::string FindLostInk(TInkBookJson& arrived) const {
    const auto lock = inks_->Lock();
    if (!book_ || book_->GetInkBookType() != InkBookType::UsedToBeCloud) return {};
    for (const InkHandle& ink : book_->GetInks())
      if (!arrived.GetInk(ink->GetName())) return ink->GetName();
    return {};
  }
  bool SetCopy(const Record& record) const override {
    if (record) return SharedObject::SetCopy(record);
    inks_->WaitForFiles(GetName());
    const auto lock = inks_->Lock();
    const auto book = books_->FindBook(GetName());
    return book && book->ConvertToLocalBook();
  }
  bool RemoveLocal() override { return inks_->DestroyBook(GetName(), TInkDatabase::InUse::keep); }
  // The substrate of a strategy may be an ink of the book.
  StrategyUpdate GetUpdate(const TDownloadOptions& options) const override {
    return {.substrateBook = GetName(), .updatesItems = options.updateAdvancedItems};
  }

  const std::shared_ptr<TInkDatabase> inks_;
  const std::shared_ptr<TInkBookJsonFactory> books_;
  const std::shared_ptr<TInkBookJson> book_;  // null for one of the older format
};

}  // namespace

std::unique_ptr<SharedObject> MakeSharedInkBook(std::shared_ptr<TInkBookJsonFactory> books,
                                                std::string_view name) {
  const auto lock = books->GetLibrary()->GetInkDatabase()->Lock();
  return std::make_unique<SharedInkBook>(books, name, books->FindBook(name));
}

}  // namespace TQor::Cloud
