/*
 * Answers questions about the inks of a book from its table, asking LoadInks first; when that
 * fails, the answer is the same as for a book without inks. It also words the refusals of changes,
 * and keeps a record of renamed inks from which the presses and strategies that name them can
 * follow.
 */
#include "ink/book/ink_table_book.h"

#include <algorithm>

#include "ink/presses_of_inks.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"

using JsonHelpers::ToLower;

ChangeOutcome InkTableBook::Refuse(std::string_view what) const {
  return ChangeOutcome::Refused("The ink book \"" + GetBookName() + "\" " + std::string(what) +
                                (what.ends_with('.') ? "" : "."));
}

ChangeOutcome InkTableBook::RefuseUnknownInk(std::string_view name) const {
  return Refuse("has no ink \"" + std::string(name) + "\"");
}

ChangeOutcome InkTableBook::RefuseTakenName(std::string_view name) const {
  return Refuse("has an ink or abbreviation \"" + std::string(name) + "\" already");
}

// No position is refused here, whereas CheckPlace takes it for any free one. With the empty key,
// whichever ink holds the place stands in the way.
ChangeOutcome InkTableBook::CheckMove(TBookPosition to) const {
  return to ? CheckPlace(to, {}) : Refuse("has no such place for an ink");
}

// Looks in the table without loading it, so the inks have to be loaded before.
ChangeOutcome InkTableBook::CheckPlace(TBookPosition position, std::string_view key) const {
  if (!position) return {};
  const auto [page, column, row] = position;
  const std::string place = "place for page " + std::to_string(page) + ", row " + std::to_string(row) +
                            ", column " + std::to_string(column);
  if (!IsValidPosition(position)) return Refuse("has no " + place);
  const std::string_view holder = table_.GetKeyAt(position);
  // An ink may stay at its own place.
  if (holder.empty() || holder == key) return {};
  return Refuse("has the ink \"" + table_.GetInk(holder)->GetName() + "\" at the " + place);
}

int InkTableBook::GetNumberOfInks() { return LoadInks() ? static_cast<int>(table_.GetCount()) : 0; }

std::vector<InkHandle> InkTableBook::GetInks() {
  return LoadInks() ? table_.GetInks() : std::vector<InkHandle>();
}

InkHandle InkTableBook::GetInk(std::string_view nameOrAbbreviation) {
  return LoadInks() ? table_.GetInk(table_.FindKey(nameOrAbbreviation)) : nullptr;
}

InkHandle InkTableBook::FindInk(TBookPosition position) {
  return LoadInks() ? table_.GetInk(table_.GetKeyAt(position)) : nullptr;
}

// Looks for names only, while GetInk accepts abbreviations too.
TBookPosition InkTableBook::GetPositionOfInk(std::string_view name) {
  return LoadInks() ? table_.GetPosition(ToLower(name)) : TBookPosition();
}

TBookPosition InkTableBook::GetFreePosition(TBookPosition start, WhenFull whenFull) {
  if (!LoadInks()) return {};
  const TBookPosition free = table_.FindFree(start);
  // Full means that nothing is free from the start on, even if there are gaps before it.
  if (free || whenFull == WhenFull::fail) return free;
  // Read before AddPage, as pages count from 0: in a book with pages 0 and 1 the new one is 2.
  const TBookPosition newPage{GetDimensions().pages, 0, 0};
  return AddPage() ? table_.FindFree(newPage) : free;
}

TBookPosition InkTableBook::GetFreePositionAtEnd() {
  return LoadInks() ? table_.FindFreeAtEnd() : TBookPosition();
}

void InkTableBook::FindClosestInks(const TInk& reference, TQor::DifferenceFunction difference, int most,
                                   Closest& closest, const Progress& progress) {
  if (LoadInks()) table_.FindClosest(reference, difference, most, closest, progress);
}

// ---- new names ----

void InkTableBook::SetNewNames(NewInkNames names, FetchedUsers fetched) {
  newNames_ = std::move(names);
  fetchedUsers_ = fetched;
}

// Leads from the name in the stored book to the present one. Renaming A to B and then B to C
// leaves A to C, and renaming C to A after that leaves nothing.
void InkTableBook::NoteNewName(const std::string& former, const std::string& name) {
  // An ink that had the name is gone.
  std::erase_if(newNames_, [&](const auto& renamed) {
    return EqualsCi(renamed.second, name) && !EqualsCi(renamed.second, former);
  });
  const auto earlier =
      std::ranges::find_if(newNames_, [&](const auto& renamed) { return EqualsCi(renamed.second, former); });
  // try_emplace keeps a pair that is there: if A became B and a new ink A is renamed to D, A still
  // leads to B. The comparison with the stored name is exact, so a mere change of letter case
  // stays on record.
  if (earlier == newNames_.end())
    newNames_.try_emplace(former, name);
  else if (earlier->first == name)
    newNames_.erase(earlier);
  else
    earlier->second = name;
}

std::optional<JointFiles::Change> InkTableBook::RecordNewNames() const {
  if (newNames_.empty()) return std::nullopt;
  const TLibrary& library = *GetLibrary();
  const std::string book = GetBookName();
  // Presses and strategies are both chosen by fetchedUsers_, and of the strategies only those
  // listed as following are changed.
  std::vector<fs::path> files = ListPressesOfRenamedInks(library, book, newNames_, fetchedUsers_);
  for (const std::string& name :
       ListStrategiesOfRenamedInks(library, book, newNames_, fetchedUsers_).following)
    files.push_back(library.GetPath("coltrfrm", name, "ctr", "w", FileName::encoded));
  return RecordNewInkNames(library, book, newNames_, files);
}
