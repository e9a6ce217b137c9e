#include "ink/book/ink_table_book.h"

#include "platform/text/fold.h"

using JsonHelpers::ToLower;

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
