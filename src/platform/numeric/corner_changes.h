#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/numeric/corners.h"

// What colours are mixed from where the corners around them have quite different amounts of ink: then a
// mixture can print another colour than any of them. Who fills a table may change such corners, for the
// colours between them alone. Each such place is looked at once, when a colour first lies there.
class CornerChanges {
 public:
  static constexpr std::size_t kMostCorners = 5;
  // Of the squares of how far the corners lie from the first one, of every fourth ink together. With less
  // they hardly ever print another colour together.
  static constexpr float kFarApart = 100 * 100;
  // The amounts of all inks of one corner after the other, which stay where they may be mixed. Any number of
  // threads ask at once.
  using Change = std::function<void(std::span<float> corners)>;

  CornerChanges(std::size_t inks, Change change) : inks_(inks), change_(std::move(change)) {}

  // What each corner takes: its inks, and zeros up to a multiple of four.
  std::size_t GetRoom() const { return InFours(inks_); }

  // Whether corners, of such room, are far apart.
  template <class Value, std::size_t corners>
  bool Concern(Value* const (&values)[corners]) const {
    float apart[4] = {};
    for (std::size_t j = 0; j < GetRoom(); j += 4)
      for (std::size_t k = 1; k < corners; ++k)
        for (int c = 0; c < 4; ++c) {
          const float distance = values[k][j + c] - values[0][j + c];
          apart[c] += distance * distance;
        }
    return std::ranges::any_of(apart, [](float inks) { return inks > kFarApart; });
  }

  // What the corners with these numbers become, one after the other in such room. Of what they are only the
  // inks are read. Nothing where they stay.
  std::vector<float> Find(std::span<const std::uint64_t> numbers, const float* const* corners) const;

 private:
  using Place = std::array<std::uint64_t, kMostCorners>;
  struct Hash {
    std::size_t operator()(const Place& place) const {
      std::uint64_t hash = 0;
      for (const std::uint64_t number : place) hash = (hash ^ number) * 0x9E3779B97F4A7C15;
      return hash ^ hash >> 32;
    }
  };
  struct Part {
    std::mutex mutex;
    std::unordered_map<Place, std::vector<float>, Hash> known;  // nothing for corners that stay
  };

  const std::size_t inks_;
  const Change change_;
  // So many that threads seldom wait for each other.
  mutable std::array<Part, 64> parts_;
};
