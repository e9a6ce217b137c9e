#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <span>
#include <utility>
#include <vector>

struct Box {
  std::array<float, 3> low, high;

  // Of three numbers each.
  static Box Around(std::span<const float* const> points) {
    constexpr float kAnywhere = std::numeric_limits<float>::infinity();
    Box box{{kAnywhere, kAnywhere, kAnywhere}, {-kAnywhere, -kAnywhere, -kAnywhere}};
    for (const float* const at : points) box.Add({{at[0], at[1], at[2]}, {at[0], at[1], at[2]}});
    return box;
  }

  void Add(const Box& other) {
    for (int i = 0; i < 3; ++i) {
      low[i] = std::min(low[i], other.low[i]);
      high[i] = std::max(high[i], other.high[i]);
    }
  }

  // Without a branch for each side: which one the point is beyond can't be foretold.
  bool Holds(const std::array<float, 3>& p) const {
    bool holds = true;
    for (int i = 0; i < 3; ++i) holds &= low[i] <= p[i], holds &= p[i] <= high[i];
    return holds;
  }

  float SquareDistance(const std::array<float, 3>& p) const {
    // All axes at once. The first number of `high` stands behind those of `low`, and the other way round.
    static_assert(sizeof(Box) == 6 * sizeof(float));
    using Quad = float __attribute__((vector_size(16)));
    Quad lows, highs;
    const auto* const bytes = reinterpret_cast<const std::byte*>(this);
    std::memcpy(&lows, bytes, sizeof lows);
    std::memcpy(&highs, bytes + sizeof(Box) - sizeof highs, sizeof highs);
    const Quad point{p[0], p[1], p[2], 0}, after{0, p[0], p[1], p[2]};
    const Quad below = lows - point, above = after - highs, aboveFromFirst{above[1], above[2], above[3], 0};
    Quad beside = below > aboveFromFirst ? below : aboveFromFirst;
    beside = beside > 0 ? beside : Quad{};
    beside *= beside;
    return beside[0] + beside[1] + beside[2];
  }
};

// Finds items by the boxes around them, in groups of neighbours.
class BoxTree {
 public:
  static constexpr std::uint32_t kGroup = 16;

  BoxTree() = default;
  BoxTree(std::span<const std::uint32_t> items, std::span<const Box> boxes);

  // In the order of the groups. All but the last are full.
  std::span<const std::uint32_t> GetItems() const { return items_; }

  // Calls visit(group) for every group whose common box holds the point, until it answers true.
  template <class Visit>
  void Around(const std::array<float, 3>& point, Visit visit) const {
    for (std::uint32_t at = 0; at < nodes_.size();) {
      const Node& node = nodes_[at];
      if (!node.box.Holds(point)) {
        at = node.next;
        continue;
      }
      if (node.first != kInner && visit(GroupOf(node))) return;
      ++at;
    }
  }

  // Calls visit(group) for groups whose boxes `matters` accepts, near boxes first. `squareReach` ends the
  // search and may shrink on the way.
  template <class Matters, class Visit>
  void Nearest(const std::array<float, 3>& point, const float& squareReach, Matters matters,
               Visit visit) const {
    struct Waiting {
      float square;
      std::uint32_t node;
    };
    Waiting waiting[64];
    int count = 0;
    const auto wait = [&](const Waiting& part) {
      if (part.square < squareReach && matters(nodes_[part.node].box)) waiting[count++] = part;
    };
    if (!nodes_.empty()) wait({nodes_[0].box.SquareDistance(point), 0});
    while (count) {
      const auto [square, at] = waiting[--count];
      if (square >= squareReach) continue;
      if (nodes_[at].first != kInner) {
        visit(GroupOf(nodes_[at]));
        continue;
      }
      const std::uint32_t first = at + 1, second = nodes_[first].next;
      Waiting near{nodes_[first].box.SquareDistance(point), first};
      Waiting far{nodes_[second].box.SquareDistance(point), second};
      if (far.square < near.square) std::swap(near, far);
      wait(far);
      wait(near);
    }
  }

 private:
  static constexpr std::uint32_t kInner = ~0u;

  // A part stands before its two halves, and `next` after all of it. The smallest parts are groups of items.
  struct Node {
    Box box;
    std::uint32_t next, first;
  };
  struct Entry {
    std::array<float, 3> centre;
    std::uint32_t number;
  };

  Box Build(std::span<Entry> entries, std::uint32_t first, std::span<const Box> boxes);
  std::span<const std::uint32_t> GroupOf(const Node& node) const {
    return std::span(items_).subspan(node.first, std::min<std::size_t>(kGroup, items_.size() - node.first));
  }

  std::vector<Node> nodes_;
  std::vector<std::uint32_t> items_;
};
