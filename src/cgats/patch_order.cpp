#include "cgats/patch_order.h"

#include <algorithm>
#include <numeric>
#include <random>

#include "platform/colour/tcgats.h"

// By one ink after the other. Grids have few different values of each, so that rows are compared less often
// than by all inks at once.
PatchOrder::PatchOrder(const TCgats& table) : table_(&table), rows_(table.GetNrSamples()) {
  struct Part {
    std::vector<int>::iterator begin, end;
    std::size_t ink;  // rows agree in those before
  };
  std::iota(rows_.begin(), rows_.end(), 0);
  std::minstd_rand random;
  std::vector<Part> parts{{rows_.begin(), rows_.end(), 0}};
  while (!parts.empty()) {
    const auto [begin, end, ink] = parts.back();
    parts.pop_back();
    if (end - begin < 2) continue;
    if (ink == table.GetCoordinates(*begin).size()) {
      std::sort(begin, end);
      continue;
    }
    const auto value = [&](int row) { return table.GetCoordinates(row)[ink]; };
    const double some = value(begin[random() % (end - begin)]);
    const auto equal = std::partition(begin, end, [&](int row) { return value(row) < some; });
    const auto above = std::partition(equal, end, [&](int row) { return value(row) == some; });
    parts.insert(parts.end(), {{begin, equal, ink}, {equal, above, ink + 1}, {above, end, ink}});
  }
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
  // Where a row differs first, 0 for nowhere: below or above the patch.
  const auto compare = [&](int row) {
    const auto values = table_->GetCoordinates(row);
    for (std::size_t ink = 0; ink < patch.size(); ++ink)
      if (values[ink] != patch[ink]) return values[ink] < patch[ink] ? -1 : 1;
    return 0;
  };
  const auto begin = std::ranges::partition_point(rows_, [&](int row) { return compare(row) < 0; });
  return {begin, std::find_if(begin, rows_.end(), [&](int row) { return compare(row) != 0; })};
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
