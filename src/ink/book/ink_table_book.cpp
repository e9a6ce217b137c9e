#include "ink/book/ink_table_book.h"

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

ChangeOutcome InkTableBook::CheckMove(TBookPosition to) const {
  return to ? CheckPlace(to, {}) : Refuse("has no such place for an ink");
}

ChangeOutcome InkTableBook::CheckPlace(TBookPosition position, std::string_view key) const {
  if (!position) return {};
  const auto [page, column, row] = position;
  const std::string place = "place for page " + std::to_string(page) + ", row " + std::to_string(row) +
                            ", column " + std::to_string(column);
  if (!IsValidPosition(position)) return Refuse("has no " + place);
  const std::string_view holder = table_.GetKeyAt(position);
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

TBookPosition InkTableBook::GetPositionOfInk(std::string_view name) {
  return LoadInks() ? table_.GetPosition(ToLower(name)) : TBookPosition();
}

TBookPosition InkTableBook::GetFreePosition(TBookPosition start, WhenFull whenFull) {
  if (!LoadInks()) return {};
  const TBookPosition free = table_.FindFree(start);
  if (free || whenFull == WhenFull::fail) return free;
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
