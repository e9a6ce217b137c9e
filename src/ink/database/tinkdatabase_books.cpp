/*
 * Finds, lists, creates, saves and removes ink books from three sources: the JSON factory, the
 * older books, and the standard books made in memory. FindBook settles which source wins for a
 * name, and the listing and the search by display name check their finds against it. Ask puts a
 * question to a book under the loading lock. Change waits for the files without that lock and
 * takes it anew for each attempt. Methods take the lock while their callers hold it, so it must
 * allow nesting within a thread.
 */
#include <algorithm>
#include <nlohmann/json.hpp>
#include <sstream>

#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/older_books.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/standardinks.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/reasons.h"

using TQor::InkBookType;

namespace {

// The loose inks have no TInkBook behind them, so methods test for this name before they look for
// a book.
bool IsLooseBook(std::string_view name) { return EqualsCi(name, TLooseInks::kBook); }

}  // namespace

// ---- all books ----

std::shared_ptr<TInkBookJsonFactory> TInkDatabase::GetJsonBookFactory() const {
  // The caller gets a pointer of its own, so its factory lives on even if Reload puts another in
  // place meanwhile.
  const std::scoped_lock lock(jsonBooksMutex_);
  return jsonBooks_;
}

// Another program may have made a JSON book of one that is gone, which then takes its place at once.
std::unique_ptr<OlderBooks> TInkDatabase::MakeOlderBooks() const {
  // The callback asks for the factory when it runs, not now, so it reaches the current one after a
  // Reload, too. It runs inside OlderBooks::ListStored, which means that a mere look-up of an
  // older book can add a JSON book to the factory.
  return std::make_unique<OlderBooks>(
      GetLibrary(), [this](const std::string& book) { GetJsonBookFactory()->ListIfStored(book); });
}

int TInkDatabase::Reload() {
  const auto lock = Lock();
  // Made before anything is dropped: if this throws, the database is as it was.
  auto books = TInkBookJsonFactory::Create(GetLibrary());
  CloseStandardBooks();
  olderBooks_ = MakeOlderBooks();
  hasOlderStandardBook_ = HasOlderStandardBook();
  {
    const std::scoped_lock pointer(jsonBooksMutex_);
    // The former factory moves into the local variable. It is released at the end of the method,
    // after the mutex of the pointer is free again but still under the loading lock.
    jsonBooks_.swap(books);
  }
  GetLibrary()->RaiseChangeNumber();
  return 0;
}

bool TInkDatabase::AnyBookIsChangedFromOutside() const {
  const auto lock = Lock();
  return GetJsonBookFactory()->AnyBookIsChangedFromOutside() || olderBooks_->AnyBookIsChangedFromOutside();
}

int TInkDatabase::Synchronize() {
  const auto lock = Lock();
  GetJsonBookFactory()->ReloadRegistry();
  olderBooks_->Synchronize();
  // HasStandardInksOnly reads this flag without the lock, so it has to be renewed whenever the
  // older books are read again.
  hasOlderStandardBook_ = HasOlderStandardBook();
  return 0;
}

void TInkDatabase::CloseAllBooks() {
  const auto lock = Lock();
  // No book leaves a list here, and the older books are not touched.
  GetJsonBookFactory()->ResetEditRights();
}

std::vector<std::string> TInkDatabase::GetBooks(InkBookType type) const {
  const auto lock = Lock();
  std::vector<std::string> names;
  for (const auto& book : ListBooks(type)) names.push_back(book->GetBookName());
  return names;
}

// ---- finding a book ----

std::vector<std::shared_ptr<TInkBook>> TInkDatabase::ListBooks(InkBookType type) const {
  std::vector<std::shared_ptr<TInkBook>> books;
  const auto list = [&](const std::shared_ptr<TInkBook>& book) {
    // FindBook must lead back to this very object. Of two books with one name in both formats, the
    // list thus shows the one that a look-up gives.
    if (FindBook(book->GetBookName()) == book) books.push_back(book);  // or another one hides it
  };
  const auto olderBooks = olderBooks_->GetBooks();  // first: some may have become JSON books
  std::ranges::for_each(GetJsonBookFactory()->GetBooks(), list);
  std::ranges::for_each(olderBooks, list);
  // An older book with damaged files still keeps the standard book of its name out of the list, as
  // it does in FindBook.
  for (const std::string_view name : kStandardInkBooks)
    if (!GetJsonBookFactory()->FindBook(name) && !olderBooks_->Contains(name))
      books.push_back(GetStandardBook(name));
  // PositionFile filters nothing, just like None.
  if (type != InkBookType::None && type != InkBookType::PositionFile)
    std::erase_if(books, [type](const auto& book) { return book->GetInkBookType() != type; });
  std::ranges::sort(books, LessCi(), &TInkBook::GetBookName);
  return books;
}

bool TInkDatabase::HasOlderStandardBook() const {
  return std::ranges::any_of(kStandardInkBooks,
                             [this](std::string_view name) { return olderBooks_->Contains(name); });
}

bool TInkDatabase::HasStandardInksOnly(std::string_view name) const {
  // Needs no loading lock: the flag is atomic, and the factory is reached through its own mutex.
  return IsStandardInkBook(name) && !hasOlderStandardBook_ && !GetJsonBookFactory()->FindBook(name);
}

std::shared_ptr<TInkBookJson> TInkDatabase::GetStandardBook(std::string_view name) const {
  // The name must be one of the two standard ones, since anything but the first lands in the
  // second place. The book is kept, so that later look-ups give the same object, on which the
  // comparison in ListBooks relies.
  std::shared_ptr<TInkBookJson>& book = standardBooks_[EqualsCi(name, kStandardInkBooks[0]) ? 0 : 1];
  if (book) return book;
  std::vector<InkHandle> inks;
  // The inks are picked by the book that each names. Four inks for "process" give the dimensions
  // 1, 4, 1 below, and five for "ClassicColors" give 1, 5, 1.
  std::ranges::copy_if(standardInks_, std::back_inserter(inks),
                       [&](const InkHandle& ink) { return EqualsCi(ink->GetBookName(), name); });
  // The factory doesn't know of it before somebody saves it.
  book = std::make_shared<TInkBookJson>(GetJsonBookFactory(),
                                        nlohmann::json{{"bookName", inks.front()->GetBookName()},
                                                       {"versionNumber", 17000},
                                                       {"dimensions", {1, inks.size(), 1}},
                                                       {"writeProtected", false}},
                                        0, TInkBookJson::Origin::created);
  for (const InkHandle& ink : inks) book->AddInk(*ink, {}, ink->GetName());
  // Comes after the inks, because a protected book takes no changes.
  book->SetWriteProtected(true);
  return book;
}

bool TInkDatabase::ReplaceStandardInks(TInkBookJson& by) {
  const auto lock = Lock();
  const auto books = GetJsonBookFactory();
  std::stringstream copy;
  // The trip through a stream gives a separate copy, so the standard book in memory stays as it
  // is. Each step runs only if the one before succeeded, and storing comes last: a failure earlier
  // on costs no more than the copy.
  const auto own = GetStandardBook(by.GetBookName())->ToBinaryStream(copy)
                       ? books->MakeFromBinaryStream({}, {}, copy)
                       : nullptr;
  return own && Tell(own->SetWriteProtected(false)) && own->TakeInksOf(by) &&
         Tell(books->Store(own, Existing::keep));
}

void TInkDatabase::CloseStandardBooks() {
  // The place is emptied before the book is detached. The next GetStandardBook then makes a new
  // one.
  for (auto& book : standardBooks_)
    if (book) std::exchange(book, nullptr)->Detach();
}

std::shared_ptr<TInkBookJson> TInkDatabase::FindJsonBook(std::string_view name) const {
  // An older book fails the cast and so counts as unknown here.
  return std::dynamic_pointer_cast<TInkBookJson>(FindBook(name));
}

std::shared_ptr<TInkBook> TInkDatabase::FindBookItself(std::string_view name) const {
  const auto book = FindBook(name);
  // FindBook may have come by way of the display name. Closing and removing need the book that
  // really bears this name.
  return book && EqualsCi(book->GetBookName(), name) ? book : nullptr;
}

std::shared_ptr<TInkBook> TInkDatabase::FindBook(std::string_view name) const {
  if (name.empty()) return nullptr;
  const auto books = GetJsonBookFactory();
  // The JSON factory goes first only when its registry is loaded. Otherwise the older books are
  // asked before it.
  if (books->IsRegistryLoaded())
    if (auto jsonBook = books->FindBook(name)) return jsonBook;
  // A damaged older book ends the search with null. It doesn't give way to a standard book or to a
  // display name.
  if (olderBooks_->Contains(name)) return olderBooks_->FindBook(name);
  // Not a mere repetition: the registry may not have been loaded above, and Contains may have just
  // told the factory of a JSON book in place of an older one that is gone.
  if (auto jsonBook = books->FindBook(name)) return jsonBook;
  return IsStandardInkBook(name) ? GetStandardBook(name) : FindBookByGuiName(name);
}

std::shared_ptr<TInkBook> TInkDatabase::FindBookByGuiName(std::string_view guiName) const {
  std::shared_ptr<TInkBook> first;
  const auto compare = [&](const std::shared_ptr<TInkBook>& book) {
    const std::string name = book->GetBookName();
    // What an import keeps for a moment has the display name of the book that it may become.
    if (!name.starts_with("_tmp_") && EqualsCi(book->GetGuiName(), guiName) &&
        (!first || strcmp_ci(name, first->GetBookName()) < 0) && FindBook(name) == book)
      first = book;
  };
  std::ranges::for_each(GetJsonBookFactory()->GetBooks(), compare);
  std::ranges::for_each(olderBooks_->GetBooks(), compare);
  return first;
}

bool TInkDatabase::IsTaken(std::string_view name) const {
  // WhyTaken answers with a reason, and an empty one means that the name is free. The standard
  // names are taken even while no file has them.
  return IsStandardInkBook(name) || !GetJsonBookFactory()->WhyTaken(name).empty();
}

bool TInkDatabase::IsTakenMeanwhile(std::string_view name) const {
  const auto jsonBook = GetJsonBookFactory()->FindBook(name);
  // A JSON book that is not saved yet collides with an older one of its name; the lines below test
  // the opposite case.
  if (jsonBook && !jsonBook->IsStored()) return olderBooks_->Contains(name);
  const auto olderBook = olderBooks_->FindBook(name);
  return olderBook && !olderBook->IsStored() && GetJsonBookFactory()->HasStored(name);
}

bool TInkDatabase::HasOlderBook(std::string_view name) const {
  const auto lock = Lock();
  return olderBooks_->Contains(name);
}

std::optional<std::string> TInkDatabase::ResolveBookName(std::string_view name) const {
  if (IsLooseBook(name)) return std::string(TLooseInks::kBook);
  const auto lock = Lock();
  if (const auto book = FindBook(name)) return book->GetBookName();
  // FindBook gave nothing, yet the name is known: its files are damaged. The name then comes back
  // in the spelling of the question.
  const bool isReadable = IsStandardInkBook(name) || olderBooks_->Contains(name);
  return isReadable ? std::optional<std::string>(name) : std::nullopt;
}

bool TInkDatabase::HasBook(std::string_view name) const {
  if (ResolveBookName(name)) return true;
  error_mess_fl(ThereIsNo("ink book", name, GetBooks()));
  return false;
}

std::shared_ptr<TInkBook> TInkDatabase::GetBook(std::string_view name, OpenBook purpose) const {
  if (IsLooseBook(name)) return nullptr;
  // Stands before the lock, because Change may wait for another program, and other threads should
  // go on meanwhile. Change itself calls GetBook for reading only, so the two don't call each
  // other without end.
  if (purpose == OpenBook::toEdit && !Change(name, &TInkBook::PrepareForEdit)) return nullptr;
  const auto lock = Lock();
  const auto book = FindBook(name);
  // HasBook tells of an unknown name itself. If it says yes, the book exists but could not be
  // opened, which gets this message instead.
  if (!book && HasBook(name)) error_mess_fl("TInkDatabase::GetBook : Can not load book " + std::string(name));
  return book;
}

bool TInkDatabase::Tell(const ChangeOutcome& outcome) {
  if (!outcome) error_mess_fl(outcome.WhyNot());
  return bool(outcome);
}

// Runs the attempt when no other program holds the files, and again if it fails while they are
// held. The caller must not hold the loading lock, or other threads would be kept out for the
// whole wait.
bool TInkDatabase::TryWhenFree(std::string_view name, const std::function<bool()>& attempt) const {
  bool isDone = false;
  const auto tryOnce = [&] {
    if (BookIsLockedFromOutside(name)) return false;
    isDone = attempt();
    // True ends the trying. An attempt that failed with free files would fail again, so it isn't
    // repeated; the result is still false, since that comes from isDone.
    return isDone || !BookIsLockedFromOutside(name);
  };
  ThreadHelpers::TryWithTimeout(tryOnce, kPatience);
  return isDone;
}

bool TInkDatabase::WaitForFiles(std::string_view name) const {
  // An unknown book is not locked, so this gives true for it at once.
  return TryWhenFree(name, [] { return true; });
}

bool TInkDatabase::Change(std::string_view name,
                          const std::function<ChangeOutcome(TInkBook&)>& change) const {
  // Stays empty if no attempt reached a book: it is unknown, or its files were never free.
  std::optional<ChangeOutcome> outcome;
  const auto attempt = [&] {
    const auto lock = Lock();
    const auto book = GetBook(name);
    // Refusals are only kept here. An attempt may run several times, and the user should hear of
    // the last outcome alone.
    if (book) outcome = change(*book);
    return book && *outcome;
  };
  if (TryWhenFree(name, attempt)) return true;
  // The files were held all the time, so the book is asked for the reason. For an unknown book
  // GetBook has already given a message, and nothing is added.
  if (!outcome && BookIsLockedFromOutside(name))
    outcome = Ask(name, ChangeOutcome(), [](TInkBook& book) { return book.RefuseLocked(); });
  if (outcome) Tell(*outcome);
  return false;
}

// ---- one book ----

InkBookType TInkDatabase::GetTypeOfBook(std::string_view name) const {
  // Both answers need neither the loading lock nor a book made of the standard inks.
  if (IsLooseBook(name) || HasStandardInksOnly(name)) return InkBookType::Local;
  const auto lock = Lock();
  if (const auto book = FindBook(name)) return book->GetInkBookType();
  if (!olderBooks_->Contains(name)) return InkBookType::None;
  // Its files are damaged, but their names tell.
  const InkBookType type = GetTypeOfStoredBook(*GetJsonBookFactory(), name);
  return type == InkBookType::PositionFile ? InkBookType::Local : type;
}

int TInkDatabase::GetNumberOfInksInBook(std::string_view name) const {
  if (IsLooseBook(name)) return static_cast<int>(looseInks_.GetInks().size());
  return Ask(name, 0, &TInkBook::GetNumberOfInks);
}

bool TInkDatabase::SetBookWriteProtected(std::string_view name, bool isProtected) {
  return Change(name, [&](TInkBook& book) { return book.SetWriteProtected(isProtected); });
}

bool TInkDatabase::BookIsWriteProtected(std::string_view name) const {
  return Ask(name, false, &TInkBook::IsWriteProtected);
}

bool TInkDatabase::BookUsesNewFileFormat(std::string_view name) const {
  // True for a standard book as well, since it is made as a JSON book.
  return AskJsonBook(name, [](TInkBook&) { return true; });
}

bool TInkDatabase::BookIsLockedFromOutside(std::string_view name) const {
  return Ask(name, false, &TInkBook::IsLockedFromOutside);
}

std::int64_t TInkDatabase::GetLastChangeOfBook(std::string_view name) const {
  return Ask(name, std::int64_t{-1}, &TInkBook::GetLastModificationDate);
}

std::vector<std::string> TInkDatabase::GetBooksOfPress(std::string_view press) const {
  const auto isOfPress = [press](const InkHandle& ink) {
    const ColourHandle& given = ink->GetGivenColour();
    return given && EqualsCi(given->GetProcess(), press);
  };
  std::vector<std::string> books;
  // Without amounts no ink can belong to the press, which spares opening all the books.
  if (!AreAmounts(press)) return books;
  const auto lock = Lock();
  for (const auto& book : ListBooks())
    if (std::ranges::any_of(book->GetInks(), isOfPress)) books.push_back(book->GetBookName());
  return books;
}

bool TInkDatabase::KeepColoursOfPress(std::string_view press) {
  const auto books = GetBooksOfPress(press);
  // The lock is not held from one book to the next, as each Change may wait for files. The first
  // refusal ends the loop, and the books before it stay changed.
  return std::ranges::all_of(books, [&](const std::string& book) {
    return Change(book, [](TInkBook& found) { return found.KeepPrintedColours(); });
  });
}

bool TInkDatabase::GetBookReferences(std::string_view name, TQor::InkReferences& users) const {
  users = {};
  // Processes are asked without the lock, since that may take long.
  auto lock = Lock();
  const auto book = FindBook(name);
  // The shared pointer keeps the book alive once the lock is released.
  lock.unlock();
  return book && book->IsReferenced(users);
}

// ---- making, saving and removing books ----

bool TInkDatabase::CreateBook(std::string_view name, TBookDimensions dimensions, InkBookType type,
                              std::string_view measurementCondition, std::string_view guiName,
                              BookFormat format) {
  // Held over both the test of the name and the making, so that no other thread takes the name in
  // between.
  const auto lock = Lock();
  const auto create = [&]() -> std::shared_ptr<TInkBook> {
    if (format == BookFormat::json)
      return GetJsonBookFactory()->CreateBook(name, dimensions, type, guiName, measurementCondition);
    return olderBooks_->CreateBook({.name = std::string(name),
                                    .guiName = std::string(guiName),
                                    .type = type,
                                    .dimensions = dimensions,
                                    .measurementCondition = std::string(measurementCondition)});
  };
  if (IsTaken(name)) {
    error_mess_fl("There is an ink book \"" + std::string(name) +
                  "\" already: remove it or choose another name.");
    return false;
  }
  return create() != nullptr;
}

bool TInkDatabase::SaveBook(std::string_view name) {
  auto lock = Lock();
  const auto book = GetBook(name);
  if (book && IsTakenMeanwhile(book->GetBookName()))
    return Tell(
        ChangeOutcome::Refused("Another program has stored an ink book \"" + std::string(name) + "\"."));
  // A missing book needs no message here, because GetBook has given one.
  if (!book || !Tell(book->Flush())) return false;
  // Presses and strategies follow the names in the stored book, so their files come after the
  // flush, and they are written without this hold on the lock.
  lock.unlock();
  SaveNewInkNames(book->GetBookName());
  return true;
}

bool TInkDatabase::SaveBookAs(std::string_view name, std::string_view newName, std::string_view newGuiName,
                              Existing existing) {
  // The wait comes before the lock, and its result is used only after the refusals that have to do
  // with names.
  const bool canBeStored = WaitForFiles(newName);
  const auto lock = Lock();
  const auto book = GetBook(name);
  if (!book) return false;
  // A book takes the place of its own kind only.
  const auto former = FindBookItself(newName);
  const auto isJson = [](const auto& any) { return std::dynamic_pointer_cast<TInkBookJson>(any) != nullptr; };
  // With Existing::replace a JSON book may replace a JSON book, and an older one an older one. A
  // JSON copy over an older book is refused, as is any copy over a known name with Existing::keep.
  const bool isFree =
      !IsTaken(newName) || (existing == Existing::replace && former && isJson(former) == isJson(book));
  if (newName.empty() || newGuiName.empty())
    return Tell(ChangeOutcome::Refused("The copy of an ink book needs a name, and one for people."));
  if (!isFree) return Tell(ChangeOutcome::Refused(TInkBookJsonFactory::TellTaken(newName)));
  if (!canBeStored) return Tell(former->RefuseLocked());
  if (!Tell(book->SaveAs(newName, newGuiName))) return false;
  // A copy in the older format has new files, which are listed now, and an open book that it
  // replaced reads them.
  olderBooks_->Synchronize();
  return true;
}

bool TInkDatabase::CloseBook(std::string_view name) {
  const auto lock = Lock();
  // For a display name HasBook says yes but FindBookItself gives null, so nothing is closed.
  const auto book = HasBook(name) ? FindBookItself(name) : nullptr;
  if (!book) return false;
  // A standard book is kept here and not in a list, so its place has to be emptied, or FindBook
  // would go on giving the detached book.
  for (auto& standard : standardBooks_)
    if (standard == book) standard.reset();
  if (std::dynamic_pointer_cast<TInkBookRdb>(book))
    olderBooks_->CloseBook(name);
  else
    GetJsonBookFactory()->CloseBook(name);
  book->Detach();  // a standard book is not listed
  return true;
}

bool TInkDatabase::DestroyBook(std::string_view name, InUse inUse) {
  // Nobody can use what was never stored.
  TQor::InkReferences users;
  // Asked before the lock is taken, since the question to processes may last long. Whether the
  // book is stored comes first, as it is the quicker test.
  if (inUse == InUse::keep && Ask(name, false, &TInkBook::IsStored) && GetBookReferences(name, users)) {
    error_mess_fl("The ink book \"" + std::string(name) + "\" is in use by the " +
                  (users.strategies.empty() ? "process \"" + users.processes.front()
                                            : "strategy \"" + users.strategies.front()) +
                  "\".");
    return false;
  }
  const bool isFree = WaitForFiles(name);
  const auto lock = Lock();
  const auto book = FindBookItself(name);
  if (!isFree && book) return Tell(book->RefuseLocked());
  // Must come before the removal: presses made of these inks take over their last colours while
  // the book can still be read.
  if (book) KeepInksOfPresses(*GetLibrary(), {book->GetBookName(), ""});
  if (std::dynamic_pointer_cast<TInkBookJson>(book)) return Tell(GetJsonBookFactory()->RemoveBook(name));
  // The book is null when its files are damaged, but its name is still listed, so it can be
  // removed.
  return olderBooks_->Contains(name) && Tell(olderBooks_->RemoveBook(name));  // if only what is damaged
}

int TInkDatabase::RemoveBook(std::string_view name, InUse inUse) {
  if (!HasBook(name)) return -1;
  const auto mustStay = [](TInkBook& book) {
    // The protection of a shared book guards its content, not the copy here.
    const InkBookType type = book.GetInkBookType();
    const bool isOwn = type == InkBookType::Local || type == InkBookType::ColourLibrary;
    // Books of the read area stay in any case. Beyond that, a protected Local book stays, while a
    // protected Cloud book may go.
    return book.IsInReadArea() || (isOwn && book.IsWriteProtected());
  };
  if (!Ask(name, false, mustStay)) return DestroyBook(name, inUse) ? 0 : -1;
  error_mess_fl("TInkDatabase::RemoveBook : Book " + std::string(name) + " is read-only");
  return -1;
}
bool TInkDatabase::CachedCloudBookHasLocalChanges(std::string_view name) const {
  return AskJsonBook(name, [](TInkBookJson& book) {
    // Either list of events is enough: one that is not saved yet, or one that is stored with the
    // book, counts as a local change.
    return book.GetInkBookType() == InkBookType::Cloud &&
           !(book.GetEvents().empty() && book.GetStoredEvents().empty());
  });
}

bool TInkDatabase::CachedCloudInkHasLocalChanges(std::string_view name, std::string_view ink) const {
  // The first question limits this to Cloud books, so events for an ink in any other book don't
  // count.
  return CachedCloudBookHasLocalChanges(name) &&
         AskJsonBook(name, [&](TInkBookJson& book) { return book.HasEventsForInk(ink); });
}
