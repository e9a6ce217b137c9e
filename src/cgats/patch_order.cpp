#include "cgats/patch_order.h"

#include <algorithm>
#include <numeric>

#include "platform/colour/tcgats.h"

PatchOrder::PatchOrder(const TCgats& table) : table_(&table), rows_(table.GetNrSamples()) {
  std::iota(rows_.begin(), rows_.end(), 0);
  std::ranges::sort(rows_, [&](int a, int b) {
    const auto first = table.GetCoordinates(a), second = table.GetCoordinates(b);
    const auto [atFirst, atSecond] = std::ranges::mismatch(first, second);
    return atFirst == first.end() ? a < b : *atFirst < *atSecond;
  });
}

std::vector<int> PatchOrder::GetFirstRows() const {
  std::vector<int> first;
  for (std::size_t i = 0; i < rows_.size(); ++i)
    if (i == 0 || !std::ranges::equal(table_->GetCoordinates(rows_[i]), table_->GetCoordinates(rows_[i - 1])))
      first.push_back(rows_[i]);
  std::ranges::sort(first);
  return first;
}

std::span<const int> PatchOrder::Find(std::span<const double> patch) const {
  const auto values = [this](int row) { return table_->GetCoordinates(row); };
  const auto found = std::ranges::equal_range(rows_, patch, std::ranges::lexicographical_compare, values);
  return {found.begin(), found.end()};
}

int PatchOrder::FindNear(std::span<const double> patch, double tolerance) const {
  int nearest = -1;
  // Among rows that agree in the inks before this one they are in the order of its values.
  const auto search = [&](const auto& searchNext, std::span<const int> rows, std::size_t ink) -> void {
    if (rows.empty()) return;
    if (ink == patch.size()) {
      if (nearest < 0 || rows[0] < nearest) nearest = rows[0];
      return;
    }
    const auto value = [&](int row) { return table_->GetCoordinates(row)[ink]; };
    const auto isBelow = [&](int row) { return value(row) <= patch[ink] - tolerance; };
    auto begin = std::ranges::partition_point(rows, isBelow);
    while (begin != rows.end() && value(*begin) < patch[ink] + tolerance) {
      const auto end = std::ranges::upper_bound(begin, rows.end(), value(*begin), {}, value);
      searchNext(searchNext, {begin, end}, ink + 1);
      begin = end;
    }
  };
  search(search, rows_, 0);
  return nearest;
}
