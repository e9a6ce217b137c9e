#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "platform/numeric/large_table.h"
#include "platform/parallel/forks.h"

// The points of a table over up to eight inputs, of which most are never needed: each is made when a colour
// first lies beside it. Any number of threads convert and make points at once.
//
// Values run from 0 to nearly 256, in steps of a 128th.
class SparsePoints {
 public:
  static constexpr int kMostInputs = 8;
  static constexpr std::size_t kMostValues = 64;
  // Where a colour lies on an input: the number of its cell, and below that how far into it.
  using Place = std::uint16_t;
  static constexpr int kPartBits = 7, kParts = 1 << kPartBits;

  // Colours on their way, at least one and at most so many.
  static constexpr std::size_t kColours = 256;
  struct Colours {
    std::size_t count = 0;
    alignas(64) Place places[kMostInputs][kColours];
    alignas(64) std::uint32_t points[kMostInputs + 1][kColours];
    alignas(64) std::uint32_t shares[kMostInputs + 1][kColours];  // twice, in 32768ths; the whole is 32767
    alignas(64) std::uint64_t values[kMostValues / 4][kColours];
    std::uint8_t areMissing[kColours];  // points of it
  };

  // So many points on each input; the last one moves fastest.
  static bool CanHold(std::span<const int> points, std::size_t values);
  // Pages have room for many neighbours. Once they take `mostMemory`, further points are kept one by one, and
  // found more slowly.
  SparsePoints(std::span<const int> points, std::size_t values, PagesOfTable pages,
               std::size_t mostMemory = SIZE_MAX);
  ~SparsePoints();

  // Finds the values of colours whose places are set. `make` sets points that are missing. False when it
  // fails.
  using Make = std::function<bool(std::uint32_t point)>;
  bool Interpolate(Colours& colours, const Make& make);
  // Of one colour after the other.
  void TakePixels(const Colours& colours, float* out) const;
  // The first three, counted from these.
  void TakePlanes(const Colours& colours, std::array<float*, 3> planes, std::array<float, 3> lowest) const;

  // From floats of a plane to places: those at `start` have the first point, and each cell is so wide.
  static void FindPlaces(const float* plane, std::size_t count, float start, float width, int points,
                         Place* places);

  std::uint32_t GetStep(int input) const { return steps_[input]; }
  int GetIndex(std::uint32_t point, int input) const {
    return static_cast<int>(point / steps_[input] % points_[input]);
  }
  // False when it is missing.
  bool Find(std::uint32_t point, std::span<float> values) const;
  void Set(std::uint32_t point, std::span<const float> values);

  // That points take, in bytes.
  std::size_t GetMemory() const;
  void Forget();

 private:
  friend struct SparsePointsKernel;
  static constexpr std::size_t kPage = 4096;
  static constexpr float kScale = 128;

  // 0 where it is missing.
  std::uint64_t FindFour(std::size_t number) const;

  std::vector<int> points_;
  std::vector<std::uint32_t> steps_;
  std::size_t values_, foursPerPoint_, size_;
  // Four values of 16 bits each. Those of a point that is there are above 0.
  LargeTable<std::uint64_t> fours_;
  LargeTable<std::uint8_t> usedPages_;
  std::atomic<std::size_t> pages_ = 0;
  const std::size_t mostPages_;
  struct Strays;
  TQor::OfEachProcess<Strays> strays_;
};
