/*
 * Keeps the JSON ink books of a library in a map by lower-case name, in step with two registry
 * files, one for each area. Create reads both registries and lists their entries; later lookups
 * begin in the map. Changes of a registry go through ChangeRegistry, which reads the file again
 * under a file lock before it writes, so that entries of other programs survive. A registry that
 * is missing or damaged is made up from its backup and the files of the books. registries_
 * remembers the file states last seen: when the disk differs, somebody else has written, and
 * ReloadRegistry brings the map up to date.
 */
#include "ink/book/tinkbookjsonfactory.h"

#include <algorithm>
#include <array>
#include <nlohmann/json.hpp>
#include <set>

#include "cloud/cloud_state.h"
#include "ink/book/lost_books.h"
#include "ink/database/looseinks.h"
#include "ink/database/tinkdatabase.h"
#include "library/json_files.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"

using Json = nlohmann::json;
using TQor::InkBookType;

namespace {

constexpr const char* kBooks = "inkBooks";
// These are also the indices into RegistryStates, so GetRegistryStates must fill its array in this
// order.
constexpr int kWritable = 0, kReadOnly = 1;
constexpr int kFirstVersion = 17000;

fs::path RegistryFile(const TLibrary& library, int area, JsonFileKind kind = JsonFileKind::Current) {
  return library.GetPath("idb", "inkbooks", JsonFileKindExtension(kind), AreaFolderName(area));
}

// Null when it is missing or damaged.
std::shared_ptr<Json> ReadRegistryFile(const fs::path& file) {
  auto registry = LoadJsonFile(file);
  if (!registry || !registry->is_object()) return nullptr;
  const Json& books = JsonHelpers::FindConstJsonRefInJson(*registry, kBooks);
  return books.is_object() || books.is_null() ? registry : nullptr;
}

// What one reading of a registry file gave, and how far it can be relied on. The state is that of
// the file itself, even when the content was made up from elsewhere.
struct Registry {
  // With every book whose files are there. Of one that is damaged or missing that of its backup. Null without
  // any.
  std::shared_ptr<Json> content;
  enum class State { sound, missing, damaged } state = State::sound;
  // Set when the file itself could not be read and its backup could; it stays false beside a sound
  // file, whatever backup there is.
  bool hasBackup = false;
  std::vector<std::string> lost{};  // books that only their files tell of

  bool IsDamaged() const { return state == State::damaged; }
};

// Reads the file first and falls back to the backup and the books' own files. The content can be
// null only when the state is missing, so whoever has ruled that out may use it unchecked.
Registry ReadRegistry(const TLibrary& library, int area) {
  using enum Registry::State;
  const fs::path file = RegistryFile(library, area);
  Registry registry{ReadRegistryFile(file)};
  if (!registry.content) registry.state = IsExistingNonDirectory(file) ? damaged : missing;
  // What comes with the library is whole, or was never there.
  if (area == kReadOnly && !registry.IsDamaged()) return registry;

  const auto readBackup = [&] { return ReadRegistryFile(RegistryFile(library, area, JsonFileKind::Backup)); };
  // Handed over as a function, so that reading a sound registry does not cost a reading of the
  // backup here.
  const auto readFormerList = [&] {
    const auto backup = readBackup();
    return backup ? JsonHelpers::FindConstJsonRefInJson(*backup, kBooks) : Json();
  };
  if (registry.state != sound) {
    registry.content = readBackup();
    registry.hasBackup = registry.content != nullptr;
    // Without a backup an empty document takes its place, so that the books found by their files
    // have somewhere to go.
    if (!registry.hasBackup) registry.content = std::make_shared<Json>();
    (*registry.content)[kBooks] = nullptr;  // some may be gone since
  }
  // The list goes in by reference, after the former one was dropped if the file was not sound. The
  // entries of the backup are still within reach through readFormerList.
  registry.lost =
      FindLostBooks(library, area, (*registry.content)[kBooks],
                    registry.state == sound ? LockedBooks::leftOut : LockedBooks::added, readFormerList);
  // Nothing at all was found: a new library looks like this. Null tells it from a registry that
  // was lost while books are still there.
  if (registry.state == missing && !registry.hasBackup && registry.lost.empty()) registry.content = nullptr;
  return registry;
}

// Says nothing for a sound registry that lacks no book, nor for a missing one without lost books.
// Damage goes before the lost names, which are then not listed.
void TellDamage(const TLibrary& library, int area, const Registry& registry) {
  const std::string list = "The list of ink books " + Ostrel::ToUTF8String(RegistryFile(library, area));
  std::string lost;
  for (const std::string& book : registry.lost) lost += (lost.empty() ? "\"" : ", \"") + book + '"';
  if (registry.IsDamaged())
    error_mess_fl(list +
                  (registry.hasBackup ? " is damaged. Its backup serves, which may lack the last change."
                                      : " is damaged and has no backup. It is not written over.") +
                  " Books are found by their files.");
  else if (!lost.empty())
    error_mess_fl(list + (registry.state == Registry::State::missing ? " is missing" : " lacks books") +
                  ". These are found by their files: " + lost + ".");
}

// Whether the name of a book can be that of its files, too, and of its parts in an archive.
bool NamesFiles(const std::string& book) {
  constexpr std::size_t kLongestName = 255, kExtension = 5;
  const fs::path path = fs::path(book).lexically_normal();
  // The path is normalised first, so that "a/../../b" becomes "../b" and is refused for leaving
  // the folder. The length counts after encoding, which can make a name longer: 250 bytes and 5
  // for the extension just fit into 255.
  return !book.empty() && !EqualsCi(book, TLooseInks::kBook) && !path.has_root_path() &&
         *path.begin() != ".." && TQor_EncodeIllegalCharacters(book).size() + kExtension <= kLongestName;
}

std::string NameIn(const Json& bookDocument) {
  return TQor::JsonGetOptionalString(bookDocument, "bookName", {});
}

// An entry is known by the name that it tells: others may have put it under another one.
Json::iterator FindEntry(Json& books, std::string_view name) {
  return std::ranges::find_if(books, [name](const Json& entry) { return EqualsCi(NameIn(entry), name); });
}

}  // namespace

std::shared_ptr<TInkBookJsonFactory> TInkBookJsonFactory::Create(std::shared_ptr<TLibrary> library) {
  // The constructor is private, which rules out make_shared. The books are listed out here because
  // MakeBook calls shared_from_this, which needs a factory that a shared_ptr already owns.
  const std::shared_ptr<TInkBookJsonFactory> factory(new TInkBookJsonFactory(std::move(library)));
  const TLibrary& tree = *factory->GetLibrary();
  // Presses and strategies ask by which names they find inks before anybody reads the book.
  InkBookFiles::FinishAll(factory->GetLibrary());
  // Taken before the files are read: a write that comes in between then shows up as a change
  // later, instead of being missed.
  factory->registries_ = factory->GetRegistryStates();
  // The read area goes first, and a name that is already listed is skipped. That is how its books
  // hide those of the write area; within one registry the first of two equal names wins.
  for (const int area : {kReadOnly, kWritable}) {
    const Registry registry = ReadRegistry(tree, area);
    TellDamage(tree, area, registry);
    if (!registry.content || !registry.content->contains(kBooks)) continue;
    if (area == kReadOnly) factory->registryLoaded_ = true;
    for (const Json& entry : registry.content->at(kBooks))
      if (!factory->FindBook(NameIn(entry))) factory->ListStored(entry, area);
  }
  return factory;
}

// Callers may hold books longer than the factory lives, so these are detached from it first.
TInkBookJsonFactory::~TInkBookJsonFactory() {
  for (const auto& [name, book] : books_) book->Detach();
}

std::vector<std::shared_ptr<TInkBookJson>> TInkBookJsonFactory::GetBooks() const {
  std::vector<std::shared_ptr<TInkBookJson>> books;
  for (const auto& [name, book] : books_) books.push_back(book);
  return books;
}

// The shared pointer is copied while the mutex is held, so the book stays alive for the caller
// even if another thread unlists it right afterwards.
std::shared_ptr<TInkBookJson> TInkBookJsonFactory::FindBook(std::string_view name) const {
  const std::string key = JsonHelpers::ToLower(name);
  const std::scoped_lock lock(booksMutex_);
  const auto found = books_.find(key);
  return found == books_.end() ? nullptr : found->second;
}

// A listed book answers for itself. For an unlisted name the registry is read only if a file state
// has changed since the last look, which keeps the usual case cheap.
bool TInkBookJsonFactory::HasStored(std::string_view name) const {
  if (const auto book = FindBook(name)) return book->IsStored();
  return GetRegistryStates() != registries_ && ReadBookDocument(name, kWritable);
}

std::string TInkBookJsonFactory::TellTaken(std::string_view name) {
  return "Temporary book name already exists! The library has an ink book \"" + std::string(name) +
         "\": import this one under another name, or remove that one first.";
}

std::string TInkBookJsonFactory::WhyTaken(std::string_view name) const {
  const bool isTaken =
      FindBook(name) || GetLibrary()->GetInkDatabase()->HasOlderBook(name) || HasStored(name);
  return isTaken ? TellTaken(name) : "";
}

// Null for a description whose name cannot name files or that cannot be stored, so callers must
// check. The book is not listed yet; that is up to List.
std::shared_ptr<TInkBookJson> TInkBookJsonFactory::MakeBook(const Json& bookDocument, int area,
                                                            TInkBookJson::Origin origin) {
  if (!NamesFiles(NameIn(bookDocument)) || !CanBeStored(bookDocument)) return nullptr;
  return std::make_shared<TInkBookJson>(shared_from_this(), bookDocument, area, origin);
}

// Checks type, name and dimensions before it builds a document, and lists the book without writing
// anything. Each refusal is reported and gives null.
std::shared_ptr<TInkBookJson> TInkBookJsonFactory::CreateBook(std::string_view name,
                                                              TBookDimensions dimensions, InkBookType type,
                                                              std::string_view guiName,
                                                              std::string_view measurementCondition) {
  constexpr std::array kTypes{InkBookType::PositionFile, InkBookType::Local, InkBookType::ColourLibrary,
                              InkBookType::UsedToBeCloud};
  const auto refuse = [name](std::string_view why) {
    error_mess_fl("There can be no new ink book \"" + std::string(name) + "\": " + std::string(why));
    return nullptr;
  };
  if (std::ranges::count(kTypes, type) == 0) return refuse("books of that type come from elsewhere.");
  if (FindBook(name)) return refuse("the library has one.");
  // The smallest of the three decides: 2 pages, 0 columns and 5 rows give 0, and are refused.
  if (std::min({dimensions.pages, dimensions.columns, dimensions.rows}) < 1)
    return refuse("it needs a page, a column and a row at least.");
  // A new book of a position file is kept as a local one. This comes after the check of the types,
  // which admits both.
  if (type == InkBookType::PositionFile) type = InkBookType::Local;
  const bool wasShared = type == InkBookType::UsedToBeCloud;
  const Json document{{"bookName", name},
                      {"guiName", guiName.empty() ? name : guiName},
                      {"dimensions", {dimensions.pages, dimensions.columns, dimensions.rows}},
                      {"versionNumber", wasShared ? TInkBookJson::kFirstSharedVersion : kFirstVersion},
                      {"measurementCondition", measurementCondition},
                      {"writeProtected", wasShared},
                      {"origin", static_cast<unsigned>(type)}};
  const auto book = MakeBook(document, kWritable, TInkBookJson::Origin::created);
  if (!book) return refuse("the name cannot be that of its files.");
  List(book);
  return book;
}

// Replaces the open book by a fresh one made from its registry entry. The old one is detached, so
// that a caller who still holds it is no longer tied to the list.
void TInkBookJsonFactory::CloseBook(std::string_view name) {
  const auto book = FindBook(name);
  if (!book) return;
  book->Detach();
  Unlist(name);
  if (const auto stored = ReadBookDocument(name, book->GetArea())) ListStored(*stored, book->GetArea());
}

// The entry in the registry goes before the files. If the registry cannot be changed, the book
// stays listed and its files stay whole; if only the files resist, the book is gone from the list
// and the outcome tells of the rest.
ChangeOutcome TInkBookJsonFactory::RemoveBook(std::string_view name) {
  const auto book = FindBook(name);
  if (!book) return ChangeOutcome::Refused("There is no ink book \"" + std::string(name) + "\".");
  if (book->IsInReadArea()) return book->Refuse("came with the library, and cannot be removed");
  // Name and files are copied now, as they are needed after the book has been detached and
  // unlisted.
  const std::string bookName = book->GetBookName();
  const InkBookFiles files = book->GetFiles();
  const bool isStored = book->IsStored();
  // Whoever changes it would store it again. A damaged book can be removed, too.
  const auto lock = !isStored ? nullptr : book->lock_ ? book->lock_ : files.Lock();
  if (isStored && !lock) return book->RefuseLocked();
  const auto removeEntry = [&](Json& books) {
    const auto entry = FindEntry(books, bookName);
    if (entry != books.end()) books.erase(entry);
  };
  if (isStored)
    if (ChangeOutcome removed = ChangeRegistry(kWritable, removeEntry); !removed) return removed;
  book->Detach();
  Unlist(bookName);
  if (!isStored) return {};
  book->GetCloudState().SetRecord(nullptr);
  return files.RemoveAll() ? ChangeOutcome()
                           : book->Refuse("is removed, but some of its files are still there");
}

// Reads from disk at every call, so it sees what others wrote. The registry belongs to this call
// alone, which is why the entry can be moved out of it.
std::optional<Json> TInkBookJsonFactory::ReadBookDocument(std::string_view name, int area) const {
  const auto registry = ReadRegistry(*GetLibrary(), area).content;
  if (!registry) return std::nullopt;
  Json& books = (*registry)[kBooks];
  const auto entry = FindEntry(books, name);
  return entry == books.end() ? std::nullopt : std::optional(std::move(*entry));
}

bool TInkBookJsonFactory::IsListedInFile(std::string_view name, int area) const {
  const Registry registry = ReadRegistry(*GetLibrary(), area);
  if (registry.IsDamaged()) return true;  // nothing is written over it
  // The list may hold lost books by now, so those must be ruled out before it is searched.
  if (registry.state == Registry::State::missing || std::ranges::count(registry.lost, name) > 0) return false;
  Json& books = (*registry.content)[kBooks];
  return FindEntry(books, name) != books.end();
}

ChangeOutcome TInkBookJsonFactory::WriteBookDocument(const Json& bookDocument, int area) {
  const std::string name = NameIn(bookDocument);
  const auto putEntry = [&](Json& books) {
    if (const auto entry = FindEntry(books, name); entry != books.end()) {
      *entry = bookDocument;
      return;
    }
    // An entry keeps its key when it is replaced. A new "Paint" goes under "paint"; if an entry
    // there tells another name, it goes under "paint_", then "paint__", so that no other book is
    // overwritten.
    std::string key = JsonHelpers::ToLower(name);
    while (!NameIn(books[key]).empty()) key += '_';  // another book stands there
    books[key] = bookDocument;
  };
  ChangeOutcome written = ChangeRegistry(area, putEntry);
  // Listed only after the write has succeeded, and only if the name is free in the map: an open
  // book stays the one that callers hold.
  if (written && !FindBook(name)) ListStored(bookDocument, area);
  return written;
}

void TInkBookJsonFactory::ListIfStored(std::string_view name) {
  if (FindBook(name)) return;
  InkBookFiles::FinishAll(GetLibrary());
  if (const auto stored = ReadBookDocument(name, kWritable)) ListStored(*stored, kWritable);
}

void TInkBookJsonFactory::TouchRegistry(int area) {
  // Touching goes through the lock as well, so that the new file time is recorded in registries_
  // and does not look like a change from outside.
  WithRegistryLocked([&] { return TouchFile(RegistryFile(*GetLibrary(), area)); });
}

TInkBookJsonFactory::RegistryStates TInkBookJsonFactory::GetRegistryStates() const {
  return {GetFileState(RegistryFile(*GetLibrary(), kWritable)),
          GetFileState(RegistryFile(*GetLibrary(), kReadOnly))};
}

// Left out are books whose inks were not read yet, and those that hold a lock, since reading them
// again would drop their own changes.
std::vector<std::shared_ptr<TInkBookJson>> TInkBookJsonFactory::GetOutdatedBooks() const {
  auto books = GetBooks();
  // The others are read when somebody asks for their inks.
  std::erase_if(books,
                [](const auto& book) { return !book->inks_ || book->lock_ || !book->IsModifiedOnDisk(); });
  return books;
}

bool TInkBookJsonFactory::AnyBookIsChangedFromOutside() const {
  return GetRegistryStates() != registries_ || !GetOutdatedBooks().empty();
}

void TInkBookJsonFactory::ReloadRegistry() {
  // People copy files of books without the registry.
  for (const auto& book : GetOutdatedBooks()) book->RefreshFromDisk();
  // The read area goes first here, too, so that a name new in both areas is listed from there.
  for (const int area : {kReadOnly, kWritable}) ReloadRegistry(area);
}

void TInkBookJsonFactory::ReloadRegistry(int area) {
  const auto state = GetFileState(RegistryFile(*GetLibrary(), area));
  if (state == registries_[area]) return;
  const Registry registry = ReadRegistry(*GetLibrary(), area);
  TellDamage(*GetLibrary(), area, registry);
  // The registry has gone and no book was found. The open books stay, and the old state is kept,
  // so the next call looks again.
  if (!registry.IsDamaged() && !registry.content) return;
  // Remembered for a damaged file, too: it is reported once, and again only after the file has
  // changed.
  registries_[area] = state;
  if (registry.IsDamaged()) return;  // what is open is more recent than the backup
  if (area == kReadOnly) registryLoaded_ = registry.content->contains(kBooks);

  std::set<std::string, LessCi> names;
  for (const Json& entry : (*registry.content)[kBooks]) {
    const std::string name = NameIn(entry);
    names.insert(name);
    const auto book = FindBook(name);
    if (!book)
      ListStored(entry, area);
    else if (std::ranges::count(registry.lost, name) > 0)
      continue;  // what is open tells more than its files
    else if (book->GetArea() == area && (book->IsModifiedOnDisk() || book->GetBookDocument() != entry))
      book->SetBookDocument(entry);
  }
  // GetBooks returns a copy of the list, so Unlist can take books out of the map during the loop.
  // Books that were never stored are passed over, as no registry could name them.
  for (const auto& book : GetBooks()) {
    const std::string name = book->GetBookName();
    if (book->GetArea() != area || !book->IsStored() || names.contains(name)) continue;
    if (book->lock_) {
      // Nobody has removed it, so the registry was replaced: it comes back with the changes.
      book->changed_.book = true;
    } else {
      book->Detach();
      Unlist(name);
    }
  }
}

void TInkBookJsonFactory::ResetEditRights() {
  for (const auto& [name, book] : books_) book->GetCloudState().SetEditRights(false);
}

void TInkBookJsonFactory::List(const std::shared_ptr<TInkBookJson>& book) {
  auto listed = book;
  const std::string key = JsonHelpers::ToLower(book->GetBookName());
  {
    const std::scoped_lock lock(booksMutex_);
    // The swap leaves a replaced book in the local pointer. If that was the last reference, the
    // book is destroyed after the mutex is released and not under it.
    books_[key].swap(listed);
  }
  GetLibrary()->RaiseChangeNumber();
}

void TInkBookJsonFactory::ListStored(const Json& bookDocument, int area) {
  if (const auto book = MakeBook(bookDocument, area, TInkBookJson::Origin::stored)) List(book);
}

void TInkBookJsonFactory::Unlist(std::string_view name) {
  const std::string key = JsonHelpers::ToLower(name);
  decltype(books_)::node_type unlisted;  // goes after the lock
  {
    const std::scoped_lock lock(booksMutex_);
    unlisted = books_.extract(key);
  }
  GetLibrary()->RaiseChangeNumber();
}

// The change is applied to what is on disk now, not to the map. Its function may get a null list
// when there was no registry.
ChangeOutcome TInkBookJsonFactory::ChangeRegistry(int area, const std::function<void(Json& books)>& change) {
  return WithRegistryLocked([&] {
    const fs::path file = RegistryFile(*GetLibrary(), area);
    const Registry registry = ReadRegistry(*GetLibrary(), area);
    // A damaged file without a backup may still hold entries that nobody else knows, so the change
    // is refused instead of written over it.
    if (registry.IsDamaged() && !registry.hasBackup) {
      TellDamage(*GetLibrary(), area, registry);
      return false;
    }
    Json content = registry.content ? std::move(*registry.content) : Json();
    change(content[kBooks]);
    // The backup stays the sound one.
    if (registry.state != Registry::State::sound) return SaveJsonFile(file, content, JsonLayout::indented);
    const fs::path temporary = RegistryFile(*GetLibrary(), area, JsonFileKind::Temporary);
    // The new content is written beside the registry first. If that fails, the commit is not tried
    // and the registry stays as it was.
    return SaveJsonFile(temporary, content, JsonLayout::indented) &&
           CommitJsonFile(temporary, file, RegistryFile(*GetLibrary(), area, JsonFileKind::Backup));
  });
}

ChangeOutcome TInkBookJsonFactory::WithRegistryLocked(const std::function<bool()>& change) {
  GetLibrary()->MakeProduct("idb", TLibrary::Areas::onlyWritable);
  // The lock file is that of the write area, whichever area is changed: one lock guards both
  // registries.
  const fs::path file = RegistryFile(*GetLibrary(), kWritable, JsonFileKind::Lock);
  const auto refuse = [&](const std::string& reason) {
    return ChangeOutcome::Refused("The list of ink books in " + Ostrel::ToUTF8String(file.parent_path()) +
                                  " cannot be changed. " + reason);
  };
  const auto lock = flock_get(file, kPatience);
  if (!lock) return refuse(WhyNotLocked(file));
  // Compared under the lock and before the change. If another program has written since the last
  // look, the old states are kept, and ReloadRegistry still finds its changes; otherwise the own
  // write is recorded as known.
  const bool isUpToDate = GetRegistryStates() == registries_;
  if (!change()) return refuse("It is damaged, or cannot be written.");
  if (isUpToDate) registries_ = GetRegistryStates();
  return {};
}
