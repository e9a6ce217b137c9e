/*
 * Builds the tree from the top by halving the entries in place, and lists its nodes depth first,
 * so that a search can skip a part by its `next`. The items are copied only afterwards, in the
 * order that the halving has left, which is what the `first` of a group counts in.
 */
#include "platform/numeric/box_tree.h"

BoxTree::BoxTree(std::span<const std::uint32_t> items, std::span<const Box> boxes) {
  if (items.empty()) return;
  std::vector<Entry> entries;
  entries.reserve(items.size());
  for (const auto& [low, high] : boxes)
    entries.push_back(
        {{low[0] + high[0], low[1] + high[1], low[2] + high[2]}, static_cast<std::uint32_t>(entries.size())});
  nodes_.reserve(2 * (items.size() / kGroup + 1));
  Build(entries, 0, boxes);
  items_.reserve(items.size());
  for (const Entry& entry : entries) items_.push_back(items[entry.number]);
}

// Halves along the axis on which the centres spread most. All groups but the last are full.
Box BoxTree::Build(std::span<Entry> entries, std::uint32_t first, std::span<const Box> boxes) {
  const std::size_t at = nodes_.size();
  nodes_.push_back({{}, 0, kInner});
  Box box = boxes[entries[0].number];
  if (entries.size() <= kGroup) {
    for (const Entry& entry : entries) box.Add(boxes[entry.number]);
    nodes_[at].first = first;
  } else {
    Box centres{entries[0].centre, entries[0].centre};
    for (const Entry& entry : entries) centres.Add({entry.centre, entry.centre});
    const auto spread = [&](int axis) { return centres.high[axis] - centres.low[axis]; };
    const int widest = std::max({0, 1, 2}, [&](int a, int b) { return spread(a) < spread(b); });
    // Rounded up to whole groups, so that only the last one can stay short: 40 entries give (20 +
    // 15) / 16 * 16 = 32, and 8 are left for the second half.
    const std::size_t half = (entries.size() / 2 + kGroup - 1) / kGroup * kGroup;
    std::nth_element(entries.begin(), entries.begin() + half, entries.end(),
                     [=](const Entry& a, const Entry& b) { return a.centre[widest] < b.centre[widest]; });
    box = Build(entries.first(half), first, boxes);
    box.Add(Build(entries.subspan(half), first + half, boxes));
  }
  nodes_[at].box = box;
  // The halves have added all their nodes by now, so this is the first one after the part.
  nodes_[at].next = nodes_.size();
  return box;
}
