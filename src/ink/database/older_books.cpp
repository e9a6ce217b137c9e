/*
 * Keeps the list of a library's older ink books and opens each book on demand. Look-ups first call
 * ListStored, which compares the state of both book folders with what it saw last and reads them
 * again only after a change. books_ then gains the books that have files and loses those that have
 * none, and whenGone_ hears of each loss. An entry holds the opened book, or the fact that opening
 * it failed, so that later look-ups needn't touch its files again.
 */
#include "ink/database/older_books.h"

#include <algorithm>
#include <chrono>
#include <set>

#include "colourdb/cdb_files.h"
#include "ink/book/position_file.h"
#include "library/tlibrary.h"
#include "platform/text/names.h"

namespace {

// Of a book, from that of its positions; empty for any other file.
std::string BookOf(const fs::path& file) {
  constexpr std::string_view kEnd = "_pos";
  const fs::path stem = file.stem();
  std::string_view name = stem.native();
  if (!name.ends_with(kEnd)) return {};
  name.remove_suffix(kEnd.size());
  // The first prefix that fits decides, even when the name then fails the comparison below.
  for (const auto& [start, type] : kPositionPrefixes) {
    if (!StartsWithCi(name, start)) continue;
    name.remove_prefix(start.size());
    std::string book = TQor_DecodeIllegalCharacters(name);
    // It is found by its name.
    return EqualsCi(TQor_EncodeIllegalCharacters(book), name) ? book : std::string();
  }
  return {};
}

bool IsRecent(const std::optional<FileState>& folder) {
  if (!folder) return false;
  constexpr std::chrono::milliseconds kSafe(50);
  const auto changed = std::chrono::seconds(folder->seconds) + std::chrono::nanoseconds(folder->nanoseconds);
  // Changed 20 ms ago is recent, 80 ms ago is not. A time in the future gives a negative
  // difference and counts as recent, too.
  return std::chrono::system_clock::now().time_since_epoch() - changed < kSafe;
}

}  // namespace

OlderBooks::OlderBooks(std::shared_ptr<TLibrary> library,
                       std::function<void(const std::string& book)> whenGone)
    : TQorObj(std::move(library)),
      whenGone_(std::move(whenGone)),
      folders_{GetLibrary()->GetPath("idb", {}, {}, "w"), GetLibrary()->GetPath("idb", {}, {}, "r")} {
  // Presses and strategies ask by which names they find inks before anybody reads the book.
  CDB_DATA::Files::FinishAll(*GetLibrary(), "idb");
}

OlderBooks::~OlderBooks() {
  // Others may still hold a book by its shared pointer, so letting go of ours alone would not end
  // its life.
  for (const auto& [name, entry] : books_)
    if (entry.book) entry.book->Detach();
}

void OlderBooks::ListStored() {
  std::array<std::optional<FileState>, 2> states;
  std::ranges::transform(folders_, states.begin(), GetFileState);
  if (states == states_) return;
  states_ = states;
  // The next change may bear the same time.
  if (std::ranges::any_of(states, IsRecent)) states_ = {};

  // A book that is in both folders, or has several files of positions, counts once in any letter
  // case.
  std::set<std::string, LessCi> stored;
  for (const fs::path& folder : folders_)
    for (const fs::path& file : ListFiles(folder, "res")) stored.insert(BookOf(file));
  stored.erase("");
  std::vector<std::string> gone;
  // A book that is being edited stays even without files, or its unsaved changes would be lost.
  std::erase_if(books_, [&](const auto& known) {
    const auto& [name, entry] = known;
    if (stored.contains(name) || (entry.book && entry.book->IsBeingEdited())) return false;
    if (entry.book) entry.book->Detach();
    gone.push_back(name);
    return true;
  });
  // Called when the erasing is over, so that the callback never meets books_ in the middle of a
  // change.
  std::ranges::for_each(gone, whenGone_);
  // Somebody may have repaired a damaged one.
  for (const std::string& name : stored) books_[name].isDamaged = false;
}

bool OlderBooks::Contains(std::string_view name) {
  ListStored();
  return books_.contains(name);
}

std::shared_ptr<TInkBookRdb> OlderBooks::Open(const std::string& name, Entry& entry) {
  // A failed opening is remembered and not tried again until ListStored reads changed folders.
  if (!entry.book && !entry.isDamaged) {
    entry.book = TInkBookRdb::Open(GetLibrary(), name);
    entry.isDamaged = !entry.book;
  }
  return entry.book;
}

std::shared_ptr<TInkBookRdb> OlderBooks::FindBook(std::string_view name) {
  ListStored();
  const auto found = books_.find(name);
  // Opens by the spelling of the stored name, not by that of the question.
  return found == books_.end() ? nullptr : Open(found->first, found->second);
}

std::vector<std::shared_ptr<TInkBookRdb>> OlderBooks::GetBooks() {
  ListStored();
  std::vector<std::shared_ptr<TInkBookRdb>> books;
  for (auto& [name, entry] : books_)
    if (auto book = Open(name, entry)) books.push_back(std::move(book));
  return books;
}

std::shared_ptr<TInkBookRdb> OlderBooks::CreateBook(const TInkBookRdb::Description& description) {
  // The name of a damaged book counts as known, too, so a new book cannot take over its files.
  auto book = Contains(description.name) ? nullptr : TInkBookRdb::Create(GetLibrary(), description);
  if (!book) return nullptr;
  books_[description.name].book = book;
  GetLibrary()->RaiseChangeNumber();
  return book;
}

void OlderBooks::CloseBook(std::string_view name) {
  const auto found = books_.find(name);
  if (found == books_.end() || !found->second.book) return;
  const auto book = std::exchange(found->second.book, nullptr);
  // The entry of a stored book stays without its book, so the next FindBook reads the files again.
  if (!book->IsStored()) books_.erase(found);
  book->Detach();
  GetLibrary()->RaiseChangeNumber();
}

ChangeOutcome OlderBooks::RemoveBook(std::string_view name) {
  const auto book = FindBook(name);
  if (book && book->IsInReadArea())
    return ChangeOutcome::Refused("The ink book \"" + std::string(name) + "\" came with the library.");
  // Asked before CloseBook lets go of the book. A damaged one is null here but has files to
  // destroy; one that was never stored is gone once it is closed.
  const bool isStored = !book || book->IsStored();
  CloseBook(name);
  return isStored ? TInkBookRdb::Destroy(GetLibrary(), name) : ChangeOutcome();
}

bool OlderBooks::AnyBookIsChangedFromOutside() const {
  return std::ranges::any_of(books_, [](const auto& known) {
    const auto& book = known.second.book;
    // Books that are not open need no check: they are read from their files when somebody wants
    // them.
    return book && !book->IsBeingEdited() && book->IsModifiedOnDisk();
  });
}

void OlderBooks::Synchronize() {
  ListStored();
  for (auto& [name, entry] : books_)
    if (entry.book) entry.book->ReloadFromDisk();
}
