#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <span>
#include <stop_token>
#include <vector>

#include "platform/numeric/large_table.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/made_once.h"

// The colours that process inks and spot inks print. What process inks become under some of the spot inks is
// kept, since products of several sets of spot inks are made of it.
class PrintedInks {
 public:
  // Any number of colours, each by the device values of its inks, process inks first. False when one fails or
  // the work is to end.
  using DeviceToLab =
      std::function<bool(std::span<const double> device, std::span<float> labs, const std::stop_token& end)>;

  PrintedInks(int processInks, int spotInks, DeviceToLab toLab);

 private:
  friend class InkProducts;

  const int processInks_, spotInks_;
  const DeviceToLab toLab_;
  // Roots of all process colours, by the device values of the spot inks.
  using Ground = MadeOnce<std::vector<float>>;
  mutable std::map<std::vector<double>, Ground> grounds_;
  // Those that tell what the lowest of some spot inks does beneath the others.
  struct Changes {
    std::vector<float> onPaper{}, onColours{};
  };
  mutable std::map<std::uint32_t, MadeOnce<Changes>> changes_;
  // What few products at a time have ready for all process colours: the latest ones that needed it.
  using Table = std::shared_ptr<const std::int16_t[]>;
  void Keep(Table table) const;
  mutable std::vector<Table> tables_;
  mutable std::minstd_rand anyTable_;   // to give up
  mutable TQor::MutexOverForks mutex_;  // of who looks for any of these
};

// The Labs of process inks under spot inks. What spot inks do to light is nearly the same whatever lies
// beneath: the square root of each value of XYZ is a sum of products, one factor for the process inks and one
// for the spot inks. So two small tables know what one over all inks would need a hundred times their room
// for: one for all process inks, one for all spot inks. That matters for noise over six and more inks, which
// takes a thousand times as long without, and for photographs under many spot inks.
class InkProducts {
 public:
  static constexpr int kMostProcessInks = 4, kMostSpotInks = 6;

  // Under some of the spot inks, the first one in the lowest bit: so they don't depend on the others. Null
  // when a colour fails, when the work is to end, and for inks whose colours are no such sums. The printed
  // inks outlive their products.
  static std::unique_ptr<const InkProducts> Make(const PrintedInks& inks, std::uint32_t spots,
                                                 const std::stop_token& end = {});

  // Of neighbouring pixels, from a plane for each ink, 0 for no ink and 255 for solid, to planes of L, a and
  // b.
  void Interpolate(const std::uint8_t* const* inks, std::size_t count, std::array<float*, 3> lab) const;

 private:
  InkProducts(const PrintedInks& inks, int spotInks)
      : inks_(inks), processInks_(inks.processInks_), spotInks_(spotInks) {}

  friend struct InkProductsKernel;
  class Fit;

  bool IsRight(const Fit& fit) const;
  // The factors of all process colours, for so many pixels more; null while there were too few of them.
  PrintedInks::Table GetTable(std::size_t pixels) const;
  PrintedInks::Table MakeTable() const;

  static constexpr int kFactors = 16;
  // It lets shares of the whole come back as they are.
  static constexpr double kWhole = 1 << 14;
  // For X, Y, Z and nothing, first one half of them and then the other: where vectors hold four channels,
  // each meets its own factors of process inks.
  static constexpr int kHalf = kFactors / 2, kChannels = 4;
  struct alignas(64) SpotFactors {
    std::int16_t values[2][kChannels][kHalf];
  };
  // Grids have so many cells on each ink; the more spot inks, the fewer.
  static constexpr int kProcessCells = 16, kSpotCells = 24;
  static constexpr int CountCells(int spotInks) { return kSpotCells / std::max(1, spotInks - 1); }

  const PrintedInks& inks_;
  const int processInks_, spotInks_;
  // Factors of process colours are sums of a constant and of shares of X, Y and Z, as roots, on each ground.
  // The last ink moves fastest.
  std::vector<float> shares_{};
  std::vector<const float*> grounds_{};
  mutable std::weak_ptr<const std::int16_t[]> table_{};
  TQor::OfEachProcess<std::size_t> pixelsWithout_{};
  mutable TQor::MutexOverForks mutex_{};  // of these two

  std::vector<SpotFactors> spots_;
  float scale_ = 1;  // of the sums
};
