#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/numeric/corners.h"

// What colours are mixed from where the corners around them have quite different amounts of ink: then a
// mixture can print another colour than any of them. Who fills a table tells what is added halfway between
// two corners, which fades out towards both, so that neighbouring cells agree. It may change corners, too, for
// the colours between them alone. Each such place is looked at once, when a colour first lies there.
class CornerChanges {
 public:
  static constexpr std::size_t kMostCorners = ColourBlock::kMostInputs + 1;
  // Between corners that differ by no more of any ink nothing is added.
  static constexpr float kJump = 48;

  // The amounts of all inks of one corner after the other, and those that are added between two corners: for
  // each corner with all before it. Any number of threads ask at once.
  using Change = std::function<void(std::span<float> corners, std::span<float> added)>;
  static constexpr std::size_t CountPairs(std::size_t corners) { return corners * (corners - 1) / 2; }

  CornerChanges(std::size_t inks, Change change) : inks_(inks), change_(std::move(change)) {}

  // Whether some corners may be so far apart. What they hold takes a multiple of four.
  template <std::size_t room, class Value>
  bool Concern(Value* const (&corners)[room], std::size_t count = room) const {
    float apart[4] = {};
    for (std::size_t j = 0; j < inks_; j += 4)
      for (std::size_t k = 1; k < count; ++k)
        for (int c = 0; c < 4; ++c) {
          const float distance = corners[k][j + c] - corners[0][j + c];
          apart[c] += distance * distance;
        }
    return std::ranges::any_of(apart, [](float inks) { return inks > kFarApart; });
  }
  // Of the squares of how far the corners lie from the first one, of every fourth ink together: with less no
  // two of them are that far apart.
  static constexpr float kFarApart = kJump * kJump / 2;

  // The colour between corners with these numbers. Of what they hold only the inks are read. False where
  // their own mixture is right.
  bool Mix(std::span<const std::uint64_t> numbers, const float* const* corners, const float* shares,
           float* colour) const;

 private:
  using Place = std::array<std::uint64_t, kMostCorners>;
  struct Hash {
    std::size_t operator()(const Place& place) const {
      std::uint64_t hash = 0;
      for (const std::uint64_t number : place) hash = (hash ^ number) * 0x9E3779B97F4A7C15;
      return hash ^ hash >> 32;
    }
  };
  // The inks of all corners, and what is added between them. Nothing for corners whose own mixture is right.
  using Changed = std::shared_ptr<const std::vector<float>>;
  struct Part {
    std::mutex mutex;
    std::unordered_map<Place, Changed, Hash> known;
  };
  Changed Find(std::span<const std::uint64_t> numbers, const float* const* corners) const;

  const std::size_t inks_;
  const Change change_;
  // So many that threads seldom wait for each other.
  mutable std::array<Part, 64> parts_;
};
