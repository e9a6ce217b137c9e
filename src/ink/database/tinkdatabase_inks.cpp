/*
 * Finds inks by the names that users, jobs and files give them, and changes them inside their
 * books. Most lookups go through NewInkByInfo, which tries the loose inks, then the standard inks,
 * then the book. Changes of a known ink go through ChangeInk, which finds it and hands it to a
 * callback that may refuse; removing and renaming first ask CheckNeeds who depends on it. The
 * translations between GUI names and internal names mostly hand back the text they were given when
 * nothing matches.
 */
#include <algorithm>

#include "ink/book/conversion_tables.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/standardinks.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/names.h"
#include "platform/text/words.h"

using TQor::InkInfo;
using TQor::InkSetInk;

namespace {

// What people call two books of outside services.
constexpr std::pair<std::string_view, std::string_view> kBookTitles[] = {{"Pantone", "pms1000c"},
                                                                         {"GoeGuide", "goec"}};

// The name is tried as given before its legal form, because a book can hold names that were never
// made legal, see MakeInkName. Null for an empty or unknown name.
InkHandle FindInk(TInkBook& book, std::string_view name) {
  if (name.empty()) return nullptr;
  const InkHandle ink = book.GetInk(name);
  return ink ? ink : book.GetInk(MakeLegalInkName(name));
}

// Walks through the inks in the order of the book, and the first match wins. An empty name has to
// be turned away, as it would match any ink whose GUI name is empty.
InkHandle FindInkByGuiName(TInkBook& book, std::string_view guiName) {
  if (guiName.empty()) return nullptr;
  const auto inks = book.GetInks();
  const auto hasName = [&](const InkHandle& ink) {
    return EqualsCi(book.GetInkGuiName(ink->GetName()), guiName);
  };
  const auto found = std::ranges::find_if(inks, hasName);
  return found == inks.end() ? nullptr : *found;
}

}  // namespace

// ---- inks ----

InkHandle TInkDatabase::NewInkByInfo(const InkInfo& ink) const {
  // Loose inks are kept in looseInks_, so their book name is caught before any book is asked.
  if (EqualsCi(ink.GetBookName(), TLooseInks::kBook)) return looseInks_.Find(ink.GetInkName());
  // Both conditions are needed: in a book that also has other inks, even a standard ink is taken
  // from the book. The enumerator serves as index, so standardInks_ must keep the order of
  // InkSetInk.
  if (const InkSetInk standard = FindStandardInk(ink);
      standard != InkSetInk::None && HasStandardInksOnly(ink.GetBookName()))
    return standardInks_[static_cast<std::size_t>(standard)];
  return Ask(ink.GetBookName(), InkHandle(), [&](TInkBook& book) { return FindInk(book, ink.GetInkName()); });
}

InkHandle TInkDatabase::NewInkByName(std::string_view book, std::string_view ink) const {
  return NewInkByInfo({std::string(book), std::string(ink)});
}

// A job may ask for an ink under a name that only the description of a loose ink still records as
// called. Those are searched from the back, so the last one in the list wins when several were
// called the same.
InkHandle TInkDatabase::FindInkOfJobs(const InkInfo& ink) const {
  if (InkHandle found = NewInkByInfo(ink)) return found;
  const auto inks = looseInks_.GetInks();
  const auto called = std::find_if(inks.rbegin(), inks.rend(), [&](const InkHandle& loose) {
    return loose->GetDescription().called == ink;
  });
  return called == inks.rend() ? nullptr : *called;
}

std::vector<InkHandle> TInkDatabase::GetInks(std::string_view book) const {
  if (EqualsCi(book, TLooseInks::kBook)) return looseInks_.GetInks();
  return Ask(book, std::vector<InkHandle>(), &TInkBook::GetInks);
}

std::string TInkDatabase::MakeInkName(std::string_view wanted) {
  // When lognam yields a value, the wanted name stays as it is, legal or not.
  return lognam("TARNIS_NO_INK_ENCODING").empty() ? MakeLegalInkName(wanted) : std::string(wanted);
}

bool TInkDatabase::AddInk(std::string_view book, TBookPosition position, const TInk& ink,
                          std::string_view name, Existing existing) {
  return Change(book, [&](TInkBook& found) {
    return found.AddInk(ink, position, name, {.replace = existing == Existing::replace});
  });
}

// The callback gets the ink that FindInk found and should use its GetName(), since the name passed
// in may have matched only in its legal form. The handle keeps the ink alive until the callback
// returns, even if the book drops it meanwhile.
bool TInkDatabase::ChangeInk(std::string_view book, std::string_view ink,
                             const std::function<ChangeOutcome(TInkBook&, const TInk&)>& change) {
  return Change(book, [&](TInkBook& found) {
    const InkHandle known = FindInk(found, ink);
    return known ? change(found, *known)
                 : ChangeOutcome::Refused("Can not find ink \"" + std::string(ink) + "\" in the book \"" +
                                          found.GetBookName() + "\".");
  });
}

// Presses that are made of inks follow them. Others find theirs by name whenever a job begins.
ChangeOutcome TInkDatabase::CheckNeeds(const InkInfo& ink) const {
  const auto refuse = [&](const std::string& why) {
    return ChangeOutcome::Refused("The ink \"" + ink.GetInkName() + "\" of the book \"" + ink.GetBookName() +
                                  "\" must stay, under this name: " + why);
  };
  // A standard ink is refused by its name and book alone, before anything looks for actual users.
  if (FindStandardInk(ink) != InkSetInk::None) return refuse("presses and sets of inks look for it there.");
  if (const auto strategies = ListStrategiesOnSubstrate(*GetLibrary(), ink); !strategies.empty())
    return refuse("the strategy \"" + strategies.front() + "\" prints on it.");
  const auto processes = GetLibrary()->GetProcFac();
  if (!processes) return {};
  // Only presses of the database that aren't defined by inks block the change. A listed name that
  // leads to no process is passed over.
  for (const std::string& name : processes->GetProcFromInk(ink.GetBookName(), ink.GetInkName()))
    if (const auto press = processes->FindProc(name);
        press && press->IsDatabaseProc() && !press->IsInkDefined())
      return refuse("the process \"" + name + "\" prints with it.");
  return {};
}

// CheckNeeds goes first because it only asks, whereas KeepInksOfPresses has presses saved. That
// must happen while the ink is still in the book, and if it fails, the ink stays.
bool TInkDatabase::RemoveInk(std::string_view book, std::string_view ink) {
  return ChangeInk(book, ink, [&](TInkBook& found, const TInk& known) {
    if (ChangeOutcome isFree = CheckNeeds(known.GetInkInfo()); !isFree) return isFree;
    if (!KeepInksOfPresses(*GetLibrary(), known.GetInkInfo()))
      return ChangeOutcome::Refused("A press needs the ink \"" + known.GetName() +
                                    "\", and cannot be saved.");
    return found.RemoveInk(known.GetName());
  });
}

bool TInkDatabase::RenameInk(std::string_view book, std::string_view ink, std::string_view newName) {
  return ChangeInk(book, ink, [&](TInkBook& found, const TInk& known) {
    if (ChangeOutcome isFree = CheckNeeds(known.GetInkInfo()); !isFree) return isFree;
    // Such a strategy can't be written with the new name, so renaming would cut it off from its
    // ink.
    if (const auto fixed = ListStrategiesThatKeepName(*GetLibrary(), known.GetInkInfo()); !fixed.empty())
      return ChangeOutcome::Refused("The ink \"" + known.GetName() + "\" keeps its name: the strategy \"" +
                                    fixed.front() +
                                    "\" tells by it how it is printed, and can only be read.");
    return found.RenameInk(known.GetName(), newName);
  });
}

void TInkDatabase::SaveNewInkNames(const std::string& name) {
  const TLibrary& library = *GetLibrary();
  const auto files = ListFilesWithFormerNames(library, name);
  // Strategies take locks of their own, which others hold who wait for that of the books.
  SaveNewInkNamesOfPresses(library, files);
  SaveNewInkNamesOfStrategies(library, files);
  // The lock of the books is taken only now that presses and strategies are done. Taken earlier,
  // it could leave two threads waiting for each other.
  const auto lock = Lock();
  const auto book = ListInkNameRecords(library).empty() ? nullptr : FindBookItself(name);
  // The files stay held until the end of the method, while the records are dropped. Without a book
  // or a hold on its files the records remain, and a later call can work through them again.
  const auto held = book ? book->HoldFiles() : nullptr;
  if (held) ForgetFilesWithNewNames(library, name);
}

bool TInkDatabase::MoveInk(std::string_view book, std::string_view ink, TBookPosition to) {
  return ChangeInk(book, ink, [&](TInkBook& found, const TInk& known) {
    // The position is looked up inside the change, so it belongs to the book as it is at that
    // moment.
    return found.MoveInk(found.GetPositionOfInk(known.GetName()), to);
  });
}

// The member pointer chooses which text is set, so that both setters below share the lookup and
// the refusal for books that aren't JSON books.
bool TInkDatabase::SetInkText(std::string_view book, std::string_view ink, std::string_view text,
                              ChangeOutcome (TInkBookJson::*set)(std::string_view, std::string_view)) {
  return ChangeInk(book, ink, [&](TInkBook& found, const TInk& known) {
    auto* const json = dynamic_cast<TInkBookJson*>(&found);
    return json ? (json->*set)(known.GetName(), text)
                : ChangeOutcome::Refused("The ink book " + found.GetBookName() +
                                         " is of the older kind. Migrate it first");
  });
}

bool TInkDatabase::SetInkGuiName(std::string_view book, std::string_view ink, std::string_view guiName) {
  return SetInkText(book, ink, guiName, &TInkBookJson::SetInkGuiName);
}

bool TInkDatabase::SetInkMeasurementCondition(std::string_view book, std::string_view ink,
                                              std::string_view condition) {
  return SetInkText(book, ink, condition, &TInkBookJson::SetInkMeasurementCondition);
}

TInkBook::Closest TInkDatabase::FindClosestInks(std::string_view book, const TInk& reference,
                                                TQor::DifferenceFunction difference, int most,
                                                const TInkBook::Progress& progress) const {
  // The lock is held for the whole search, including calls of progress. An unknown book leaves the
  // result empty.
  const auto lock = Lock();
  TInkBook::Closest closest;
  if (const auto found = GetBook(book))
    found->FindClosestInks(reference, difference, most, closest, progress);
  return closest;
}

// ---- names ----

std::string TInkDatabase::GetCompleteInkName(std::string_view book, std::string_view ink) const {
  const InkHandle found = NewInkByName(book, ink);
  // An unknown ink comes back as it was given, so the result doesn't tell whether the ink exists.
  return found ? found->GetName() : std::string(ink);
}

std::string TInkDatabase::GetBookGuiName(std::string_view book) const {
  if (EqualsCi(book, TLooseInks::kBook)) return std::string(TLooseInks::kBook);
  return Ask(book, std::string(), &TInkBook::GetGuiName);
}

// Unlike GetBookGuiName, which may return an empty text, this falls back to the name of the book.
std::string TInkDatabase::GetGUINameOfBook(std::string_view book) const {
  const std::string guiName = GetBookGuiName(book);
  return guiName.empty() ? std::string(book) : guiName;
}

// Falls back in two steps: a known ink without a GUI name yields its stored name, an unknown one
// the text passed in.
std::string TInkDatabase::GetGUINameOfInk(std::string_view book, std::string_view ink) const {
  return Ask(book, std::string(ink), [&](TInkBook& found) {
    const InkHandle known = FindInk(found, ink);
    if (!known) return std::string(ink);
    const std::string guiName = found.GetInkGuiName(known->GetName());
    return guiName.empty() ? known->GetName() : guiName;
  });
}

std::string TInkDatabase::GUINameToInternalNameOfBook(std::string_view guiName,
                                                      TQor::InkBookType type) const {
  const auto lock = Lock();
  const auto books = ListBooks(type);
  // The GUI names of all books are compared before any internal name. If one book shows the name
  // "A" and another is called "A" internally, the first one is found.
  for (const auto& book : books)
    if (EqualsCi(book->GetGuiName(), guiName)) return book->GetBookName();
  for (const auto& book : books)
    if (EqualsCi(book->GetBookName(), guiName)) return book->GetBookName();
  // Titles come last, so that a listed book of that name goes first. The name is returned without
  // checking that its book is there.
  for (const auto& [title, book] : kBookTitles)
    if (EqualsCi(title, guiName)) return std::string(book);
  return std::string(guiName);
}

std::string TInkDatabase::GUINameToInternalNameOfInk(std::string_view book, std::string_view guiName) const {
  return Ask(book, std::string(guiName), [&](TInkBook& found) {
    InkHandle ink = FindInkByGuiName(found, guiName);
    if (!ink) ink = FindInk(found, guiName);
    return ink ? ink->GetName() : std::string(guiName);
  });
}

InkInfo TInkDatabase::PSNameToInk(std::string_view separation) const {
  const std::string name = normstr(separation);
  const auto lock = Lock();
  auto books = ListBooks();
  // The inks of jobs are meant before any spot colour, and extra inks after all of them.
  const auto rank = [](const std::shared_ptr<TInkBook>& book) {
    return EqualsCi(book->GetBookName(), "process")         ? 0
           : EqualsCi(book->GetBookName(), "ClassicColors") ? 2
                                                            : 1;
  };
  // The stable sort keeps the order of ListBooks within a rank. Books listed as "X",
  // "ClassicColors", "process", "Y" have the ranks 1, 2, 0, 1 and are searched as "process", "X",
  // "Y", "ClassicColors".
  std::ranges::stable_sort(books, {}, rank);
  // Both kinds of name are tried in one book before the next one, so a GUI name in an earlier book
  // beats an exact name in a later one. An empty InkInfo means that no book has the ink.
  for (const auto& book : books) {
    InkHandle ink = FindInk(*book, name);
    if (!ink) ink = FindInkByGuiName(*book, name);
    if (ink) return {book->GetBookName(), ink->GetName()};
  }
  return {};
}

std::pair<InkHandle, std::string> TInkDatabase::SearchForInk(std::string_view first, std::string_view ink,
                                                             std::span<const std::string> books) const {
  // The preferred book goes first, then the others in the order given. The book name is read from
  // the ink found, not from the argument, which may be spelled differently.
  if (InkHandle found = NewInkByName(first, ink)) return {found, found->GetBookName()};
  for (const std::string& book : books)
    if (InkHandle found = NewInkByName(book, ink)) return {found, found->GetBookName()};
  return {};
}

// ---- conversion tables ----

std::vector<TInkDatabase::ConversionTable> TInkDatabase::GetConversionTables(std::string_view book,
                                                                             TQor::InkSet inkSet) const {
  return Ask(book, std::vector<ConversionTable>(), [&](TInkBook& found) {
    std::vector<ConversionTable> tables;
    for (auto& [name, guiName] : found.GetConversionTables().GetTables(inkSet))
      tables.push_back({name, guiName});
    return tables;
  });
}

std::optional<std::vector<double>> TInkDatabase::GetConversionTableValues(std::string_view table,
                                                                          std::string_view book,
                                                                          std::string_view ink) const {
  return Ask(book, std::optional<std::vector<double>>(), [&](TInkBook& found) {
    // The name is completed first, because the tables are searched by the stored name of the ink.
    // This looks the ink up through the database again while the book is still being asked.
    const auto* const values = found.GetConversionTables().FindValues(table, GetCompleteInkName(book, ink));
    // The values are copied, so that the caller holds no pointer into the tables of the book.
    return values ? std::optional(*values) : std::nullopt;
  });
}
