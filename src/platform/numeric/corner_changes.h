#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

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

  // Whether corners are far apart. Values are read in fours, and what stands behind the last one counts, too:
  // zeros, or neighbours of the corner.
  template <class Value, std::size_t corners>
  bool Concern(Value* const (&values)[corners]) const {
    float apart[4] = {};
    for (std::size_t j = 0; j < inks_; j += 4)
      for (std::size_t k = 1; k < corners; ++k)
        for (int c = 0; c < 4; ++c) {
          const float distance = values[k][j + c] - values[0][j + c];
          apart[c] += distance * distance;
        }
    return apart[0] > kFarApart || apart[1] > kFarApart || apart[2] > kFarApart || apart[3] > kFarApart;
  }

  // What the corners with these numbers become, one after the other. There is room to read the last in fours.
  // False where they stay.
  bool Find(std::span<const std::uint64_t> numbers, const float* const* corners,
            std::vector<float>& changed) const;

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
