#pragma once

#include <any>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

#include "platform/numeric/corners.h"
#include "platform/numeric/large_table.h"
#include "platform/numeric/points_between.h"

// A table from Lab and an amount of black to amounts of ink. Its entries are calculated when a colour first
// needs them: most never are.
class LabBlackTable {
 public:
  // One colour; false when it fails. Each thread makes one of its own. What it keeps of a Lab comes back to
  // it with other amounts of black.
  using Print = std::function<bool(const std::array<double, 3>& lab, double black, std::any& ofLab,
                                   std::span<float> inks)>;
  using MakePrint = std::function<Print()>;

  LabBlackTable(std::size_t inks, MakePrint makePrint, PointsBetween::Correct correct = {});
  ~LabBlackTable();

  // From planes of L, a, b and black, of which 1 is solid, to all inks of one colour after the other. Any
  // number of threads may do so at once. False when an entry fails or the work is to end.
  bool Interpolate(std::array<const float*, 4> planes, std::size_t count, float* out,
                   const std::stop_token& end) const;

 private:
  class Calculation;

  bool MixBetween(const ColourBlock& block, std::size_t colour, Calculation& calculation,
                  PointsBetween::Recent& recent, float* inks) const;
  std::uint32_t FindRow(std::size_t lab) const;
  std::uint32_t AddRow(std::size_t lab) const;
  float* GetValues(std::uint32_t row, std::size_t entry) const;

  const std::size_t inks_, stride_;
  const MakePrint makePrint_;
  std::optional<PointsBetween> between_{};
  // Each Lab gets a row when a colour first needs it. Others have row 0, where all is missing.
  const LargeTable<std::uint32_t> rows_;
  // Of all amounts of black in a row. One more than the amounts of ink: 0 tells that an entry is missing.
  const LargeTable<float> values_;
  const LargeTable<std::any> ofLabs_;
  mutable std::atomic<std::uint32_t> rowsUsed_ = 0;
  // Who calculates an entry has the lock of its Lab's part. So many that threads seldom wait for each other.
  mutable std::array<std::mutex, 256> parts_;
};
