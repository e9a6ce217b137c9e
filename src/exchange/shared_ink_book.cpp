/*
 * Presents an ink book of a library as a shared object and carries its changes to and from a
 * repository ink by ink. Publishing a local book sends a node per ink and then turns the book into
 * a copy; later changes travel as stored events, after which the presses made of its inks are
 * published too. A download replaces the local book and tells which strategies and presses are
 * touched by renamed or missing inks. Two locks matter: the one of the ink database, held briefly
 * around access to books, and the one on the files, held for a whole publication.
 */
#include <boost/algorithm/string/join.hpp>
#include <nlohmann/json.hpp>
#include <set>

#include "cloud/cloud_metadata.h"
#include "cloud/download_data.h"
#include "exchange/referenced_object.h"
#include "exchange/shared_object.h"
#include "ink/book/event_requests.h"
#include "ink/book/tinkbookcloudapi.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "ink/presses_of_inks.h"
#include "inkset/standardinks.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf_fac.h"

using nlohmann::json;

namespace TQor::Cloud {

namespace {

constexpr const char* kLocked = "Error attempting to lock book";

// A repository has a node for each ink, so books know by single inks what was changed, and send that with
// requests of their own. Only JSON books are shared.
class SharedInkBook final : public SharedObject {
 public:
  // Without a JSON book the ink database resolves the name, so that books of the older format are
  // found, too.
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
    // Events that are still unsaved and stored ones that are not yet published both count: a
    // single one of either kind makes the book changed.
    return GetCopy() && !(book_->GetEvents().empty() && book_->GetStoredEvents().empty());
  }
  std::int64_t GetDate() const override { return inks_->GetLastChangeOfBook(GetName()); }
  void Describe(ReferencedObjectInfo& info) const override {
    const auto lock = inks_->Lock();
    const auto book = inks_->GetBook(GetName());
    info.guiName = inks_->GetGUINameOfBook(GetName());
    info.subType = book ? SubTypeOf(*book) : ReferencedObjectSubType::None;
    // The name and the variant are given for any book, but the number of inks and the details of
    // the base class only for a copy of a shared one.
    if (!book || book->GetInkBookType() != InkBookType::Cloud) return;
    info.extraMetaData[ReferencedObjectExtraMetaDataKey::NumberOfInksInReferencedCloudObject] =
        book->GetNumberOfInks();
    SharedObject::Describe(info);
  }
  Origin GetOrigin() const override {
    // HasLocalChanges takes the same lock again below, so the lock of the ink database has to
    // allow nesting within a thread.
    const auto lock = inks_->Lock();
    // Falls back on the ink database, since book_ is null for a book of the older format.
    const std::shared_ptr<TInkBook> book = book_ ? book_ : inks_->GetBook(GetName());
    if (!book) return {};
    const InkBookType type = book->GetInkBookType();
    return {.isCopy = type == InkBookType::Cloud || type == InkBookType::ColourLibrary,
            .hasLocalChanges = HasLocalChanges(),
            .wasCopy = type == InkBookType::UsedToBeCloud,
            .isShipped = book->IsInReadArea(),
            .isProtected = book->IsWriteProtected() && !inks_->HasStandardInksOnly(GetName()),
            .isInEveryLibrary = IsStandardInkBook(GetName())};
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
  bool IsShipped() const override {
    const auto lock = inks_->Lock();
    return book_ && book_->IsInReadArea();
  }
  bool IsOfOldFormat() const override { return !book_; }

  // ---- publishing it whole ----
  std::optional<std::string> Read() const override {
    const auto lock = inks_->Lock();
    // A missing book gives a null document, which ends in no bytes at all rather than in the
    // encoding of null. The documents are encoded under the lock, so no edit can fall between
    // them.
    const json documents = book_ ? book_->GetDocuments() : json();
    if (documents.is_null()) return std::nullopt;
    std::string bytes;
    json::to_cbor(documents, bytes);
    return bytes;
  }
  std::string GetContentName() const override { return {}; }
  std::vector<::Cloud::Property> GetProperties(const VersionRecord*) const override {
    const auto lock = inks_->Lock();
    return InkBookJsonToProperties(book_->GetBookDocument());
  }
  std::vector<std::pair<std::string, ::Cloud::Node>> GetChildren() const override {
    const auto lock = inks_->Lock();
    std::vector<std::pair<std::string, ::Cloud::Node>> nodes;
    // Of the changes counted from an empty start, those that add an ink become nodes, and others
    // are passed over. A node goes by the name in lower case: "Warm Red" becomes "warm red".
    for (const InkBook::TEvent& change : book_->GetChangesSince({}))
      if (change.type == InkBook::kAddInk)
        nodes.emplace_back(JsonHelpers::ToLower(change.data["inkName"].get<std::string>()),
                           InkBook::GetCloudNode(change));
    return nodes;
  }
  Outcome<PublishResult> Send(const Account& account, const Progress& progress) const override {
    using enum PublishResult;
    // Learns what another program has made of the book.
    const auto files = LockFiles();
    // Comes before the test of the lock, so a book that cannot be published for its type gets that
    // reason even when its files are locked as well.
    if (!FindBook(InkBookType::Local))
      return {AlreadyCloudObject, "The ink book is, or was, a copy of a shared one"};
    if (!files) return {NotLockable, kLocked};
    return SharedObject::Send(account, progress);
  }
  // Where the book is not what was published, now or by an earlier attempt, the repository tells which inks
  // are to follow.
  bool Keep(const Sending& sent, const Record& published) const override {
    if (SharedObject::Keep(sent, published)) return true;
    // Fetched before the lock is taken, so edits in this program do not wait for the network.
    const auto there = Fetch(published->accountInfo, nullptr, {});
    const auto lock = inks_->Lock();
    const bool isKept =
        there.data && BeginSharing(there.data->properties[kBookDocuments], there.data->metaData);
    // The state is touched only when the book has begun to share; after a failure it stays as it
    // was.
    if (isKept) GetState().SetStarted(nullptr);
    return isKept;
  }
  bool BeginSharing(const json& published, const Record& record,
                    InkBookType type = InkBookType::Local) const {
    // Looks the book up again instead of using book_, since the files may have been read anew
    // meanwhile. A book of another type than expected is left alone.
    const auto book = FindBook(type);
    if (!book || !book->BeginSharing(published, record)) return false;
    // Follows a successful start only, when the book may have taken over names from the
    // repository.
    inks_->SaveNewInkNames(GetName());
    return true;
  }
  // As it is now; null when it is of another type.
  std::shared_ptr<TInkBookJson> FindBook(InkBookType type) const {
    const auto lock = inks_->Lock();
    const auto book = books_->FindBook(GetName());
    return book && book->GetInkBookType() == type ? book : nullptr;
  }

  // ---- publishing what was changed: single inks ----
  // Edits of this program go on.
  std::shared_ptr<void> LockFiles() const override {
    std::shared_ptr<FileLock> files;
    // Returns true to end the tries and false to be called again. A missing, protected or
    // unsaveable book ends them at once with files still null; only files that another one holds
    // are worth waiting for. Each try takes the lock of the database anew, so it is free between
    // tries.
    const auto hold = [&] {
      const auto lock = inks_->Lock();
      const auto book = books_->FindBook(GetName());
      // Who may change a shared book is for the repository to say.
      if (!book || (book->GetInkBookType() != InkBookType::Cloud && book->IsWriteProtected())) return true;
      // A book that has not been stored is written first, so that there are files to hold.
      if (!book->IsStored() && !book->Flush()) return true;
      files = book->HoldFiles();
      return files != nullptr;
    };
    ThreadHelpers::TryWithTimeout(hold, kPatience);
    return files;
  }
  Outcome<PublishChangesResult> SendChanges(const Progress& progress) const override {
    auto sent = SendInks(progress);
    // Presses are sent only after the inks have arrived. Their failures do not change the result:
    // it stays Success, and the message names the presses that were not updated.
    if (sent.first == PublishChangesResult::Success) sent.second = SendPresses();
    return sent;
  }
  // Shared presses that are made of these inks print otherwise now, also where nobody has the book. Names
  // those that the repository keeps as they were.
  std::string SendPresses() const {
    std::vector<std::string> failures;
    InkReferences found;
    inks_->GetBookReferences(GetName(), found);
    for (const std::string& name : found.processes) {
      // Passes over presses that are not copies, that this user may not edit, or whose inks have
      // not changed, so no request is made for them.
      const auto press = GetLibrary()->GetProcFac()->FindProc(name);
      if (!press || !press->IsCloudCache() || !press->GetCloudState().MayEdit() || !HasNewInks(*press))
        continue;
      const auto [result, reason] = MakeSharedProfile(GetLibrary(), name)->PublishChanges({});
      if (result != PublishChangesResult::Success) failures.push_back((name + ": ").append(reason));
    }
    return boost::algorithm::join(failures, "\n");
  }
  Outcome<PublishChangesResult> SendInks(const Progress& progress) const {
    using enum PublishChangesResult;
    GetState().GetRecordForRequests();  // completes the record while nobody waits for a lock
    // Held until this method returns, so that no other program changes the stored events while
    // they are being published.
    const auto files = LockFiles();
    if (!files) return {Error, kLocked};
    // Filled under the lock and used after it, so that the requests run without blocking the ink
    // database.
    Record record;
    std::vector<InkBook::TEvent> events;
    {
      const auto lock = inks_->Lock();
      const auto book = FindBook(InkBookType::Cloud);
      // Saving comes before the events are read: what was still unsaved would otherwise be missing
      // from the stored ones and stay unpublished.
      if (!book || !book->Flush()) return {Error, "Error saving the unsaved events"};
      // Only now: another program may have published them.
      record = book->GetCloudMetaData();
      if (!record) return {Error, "Error loading cloud meta data"};
      events = book->GetStoredEvents();
    }
    inks_->SaveNewInkNames(GetName());
    // Tells the book how many of its stored events the next replacement stands for. With 5 events
    // at first and 2 still unpublished, keep replaces 5 by those 2 and then remembers 2 for the
    // following call. Counting from a fixed 5 would cover events that were not part of this
    // publication.
    std::size_t stored = events.size();
    const auto keep = [&](const std::vector<InkBook::TEvent>& unpublished, const Record& metaData) {
      const auto lock = inks_->Lock();
      // Looked up at each call, since the book may have been removed or converted while a request
      // was running; then nothing is kept.
      const auto book = FindBook(InkBookType::Cloud);
      const bool isKept = book && book->ReplaceStoredEvents(stored, unpublished, metaData);
      stored = unpublished.size();
      return isKept;
    };
    return TInkBookCloudAPI(*GetLibrary())
        .PublishInkBookEvents(GetKey(record->accountInfo), events, record, keep, PartOf(progress, 0, 50));
  }

  TDownloaded Fetch(const Account& account, const Record& copy, const Progress& progress) const override {
    auto fetched = TInkBookCloudAPI(*GetLibrary()).DownloadInkBook(GetKey(account), progress, copy);
    // Waits only when something has arrived, so a failed download returns at once.
    if (fetched.data) inks_->WaitForFiles(GetName());
    return fetched;
  }
  bool IsSameAs(const TColorObjectDownloadData& shared) const override {
    // Made without a record, because this book serves for comparison and is not stored. It is
    // built before the lock is taken.
    const auto arrived = books_->MakeDownloaded(shared.properties.at(kBookDocuments), nullptr);
    const auto lock = inks_->Lock();
    // Compares in one direction: each local ink must be in the shared book with the same content
    // and the same displayed name. Inks that only the shared book has do not count as a
    // difference.
    return arrived && std::ranges::all_of(book_->GetInks(), [&](const InkHandle& ink) {
             const InkHandle there = arrived->GetInk(ink->GetName());
             return there && HashOf(*there) == HashOf(*ink) &&
                    arrived->GetInkGuiName(ink->GetName()) == book_->GetInkGuiName(ink->GetName());
           });
  }
  int GetNewestVersion() const override { return TInkBookJson::kNewestVersion; }
  Outcome<DownloadResult> Store(TColorObjectDownloadData& data) const override {
    using enum DownloadResult;
    // Moves the documents out of the data, so they cannot be read from there afterwards.
    const auto book = books_->MakeDownloaded(std::move(data.properties[kBookDocuments]), data.metaData);
    if (!book) return {LocalStoreFailed, "Could not construct color object from cloud data"};
    // Lost and renamed inks are worked out before the local book is replaced, because both need
    // its former inks. Without a local book, nothing counts as renamed.
    const auto lost = FindLostInks(*book);
    const NewInkNames renamed = book_ ? book->FindNewNames(*book_) : NewInkNames();
    book->SetNewNames(renamed, FetchedUsers::stay);
    std::string told = TellFormerNames(renamed);
    // Replacing is allowed only when the object is known to exist here. Otherwise a book that has
    // turned up under the name meanwhile is to be kept.
    const auto stored =
        books_->Store(book, Exists() ? TInkBook::Existing::replace : TInkBook::Existing::keep);
    if (!stored) return {LocalStoreFailed, "Could not save the downloaded ink book. " + stored.WhyNot()};
    inks_->SaveNewInkNames(GetName());
    const std::string needed = TellLostInks(lost, renamed);
    // Success can carry a text, too: notes on renamed and on lost inks, with a line break between
    // them only when there are both.
    return {Success, told + (told.empty() || needed.empty() ? "" : "\n") + needed};
  }
  // Which strategies follow, and which don't. An ink that took the place and the colour of another one looks
  // renamed, too.
  std::string TellFormerNames(const NewInkNames& renamed) const {
    // Uses the same choice for fetched users as SetNewNames in Store, so that the text agrees with
    // what happens to the strategies.
    const auto [following, staying] =
        ListStrategiesOfRenamedInks(*GetLibrary(), GetName(), renamed, FetchedUsers::stay);
    if (following.empty() && staying.empty()) return {};
    std::vector<std::string> names;
    for (const auto& [former, name] : renamed)
      names.push_back(std::string(former).append(" is called ").append(name));
    const auto list = [](const char* text, const std::vector<std::string>& strategies) {
      return strategies.empty() ? "" : text + boost::algorithm::join(strategies, ", ");
    };
    // When "Red" became "Warm Red" and strategy A follows, this reads: In the shared ink book Red
    // is called Warm Red, followed by A. An empty list adds nothing.
    return "In the shared ink book " + boost::algorithm::join(names, ", ") +
           list(", followed by ", following) + list(", and the former names stand in ", staying);
  }
  // Inks that the local book or a press has and the shared book does not.
  using InkNames = std::set<std::string, LessCi>;
  InkNames FindLostInks(TInkBookJson& arrived) const {
    const auto processes = GetLibrary()->GetProcFac();
    InkNames lost;
    InkReferences found;
    inks_->GetBookReferences(GetName(), found);
    // Collects candidates first, from presses and then from the local book. The set ignores letter
    // case, so "Cyan" in a press and "cyan" in the book count once.
    for (const std::string& process : found.processes)
      for (const InkInfo& ink : processes->GetProcInfo(process))
        if (EqualsCi(ink.GetBookName(), GetName())) lost.insert(ink.GetInkName());
    {
      const auto lock = inks_->Lock();
      if (book_)
        for (const InkHandle& ink : book_->GetInks()) lost.insert(ink->GetName());
      // What the arrived book has is struck out again, which leaves the inks that are really
      // missing.
      std::erase_if(lost, [&](const std::string& ink) { return arrived.GetInk(ink) != nullptr; });
    }
    return lost;
  }
  // What needs one of these. Of renamed ones, strategies are told before.
  std::string TellLostInks(const InkNames& lost, const NewInkNames& renamed) const {
    const auto processes = GetLibrary()->GetProcFac();
    std::vector<std::string> told;
    for (const std::string& ink : lost) {
      const InkInfo info(GetName(), ink);
      auto users = processes->ScanProcesses({.type = "print", .inks = {info}});
      // Strategies with a renamed ink are left out, since TellFormerNames reports them; presses
      // are listed in either case.
      if (!renamed.contains(ink))
        std::ranges::move(GetLibrary()->GetColTransfFac()->ListForInk(info, WithProcessInks::no),
                          std::back_inserter(users));
      // A missing ink that nobody uses is not mentioned.
      if (!users.empty())
        told.push_back("The shared ink book has no ink " + ink + ", which is needed by " +
                       boost::algorithm::join(users, ", "));
    }
    return boost::algorithm::join(told, "\n");
  }
  // Strategies may print with the inks that came with them, and others with those that were made here.
  std::string WhyKept(const TColorObjectDownloadData& shared) const override {
    // Concerns a local book that is about to meet a shared one of the same name. A book that is a
    // copy already has no inks of its own to protect here.
    if (!book_ || GetCopy()) return {};
    const auto arrived = books_->MakeDownloaded(shared.properties.at(kBookDocuments), nullptr);
    const auto lock = inks_->Lock();
    std::vector<std::string> own;
    for (const InkHandle& ink : book_->GetInks())
      if (arrived && !arrived->GetInk(ink->GetName())) own.push_back(ink->GetName());
    // Also the way out when the shared book could not be constructed, since no ink is collected
    // then.
    if (own.empty()) return {};
    return "The shared ink book has no ink " + boost::algorithm::join(own, ", ") +
           ", which the local one has: copy it to a book of your own, and remove it from " + GetName();
  }
  bool SetCopy(const Record& record) const override {
    // A record that already has local changes is refused. Otherwise the documents of the book
    // itself serve as the published state, from which later changes are counted.
    if (record) return !record->HasLocalChanges() && BeginSharing(book_->GetDocuments(), record);
    // A null record turns the copy back into a local book. The wait comes before the lock, so
    // others can use the ink database meanwhile.
    inks_->WaitForFiles(GetName());
    const auto lock = inks_->Lock();
    const auto book = books_->FindBook(GetName());
    return book && book->ConvertToLocalBook();
  }
  bool SetChangedCopy(const TColorObjectDownloadData& shared) const override {
    // The book is a copy already, so the type has to be given: the default would look for a local
    // one and fail.
    return BeginSharing(shared.properties.at(kBookDocuments), shared.metaData, InkBookType::Cloud);
  }
  bool RemoveLocal() override { return inks_->DestroyBook(GetName(), TInkDatabase::InUse::keep); }
  // The substrate of a strategy may be an ink of the book.
  StrategyUpdate GetUpdate(const TDownloadOptions& options) const override {
    return {.substrateBook = GetName(), .updatesItems = options.updateAdvancedItems};
  }

  const std::shared_ptr<TInkDatabase> inks_;
  const std::shared_ptr<TInkBookJsonFactory> books_;
  // The book as it was found when this object was made. Steps that follow a lock on the files ask
  // FindBook for the present one.
  const std::shared_ptr<TInkBookJson> book_;  // null for one of the older format
};

}  // namespace

std::unique_ptr<SharedObject> MakeSharedInkBook(std::shared_ptr<TInkBookJsonFactory> books,
                                                std::string_view name) {
  // Covers both the search and the constructor, so the name is read from the book that was found
  // before anyone can change it.
  const auto lock = books->GetLibrary()->GetInkDatabase()->Lock();
  return std::make_unique<SharedInkBook>(books, name, books->FindBook(name));
}

}  // namespace TQor::Cloud
