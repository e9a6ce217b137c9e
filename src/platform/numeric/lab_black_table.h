#pragma once

#include <array>
#include <cstddef>
#include <cstdlib>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <stop_token>

// A table from Lab and an amount of black to amounts of ink. Its entries are calculated when a colour first
// needs them: most never are.
class LabBlackTable {
 public:
  // One colour; false when it fails. Each thread makes one of its own.
  using Print = std::function<bool(const std::array<double, 3>& lab, double black, std::span<float> inks)>;
  using MakePrint = std::function<Print()>;

  LabBlackTable(std::size_t inks, MakePrint makePrint);

  // From planes of L, a, b and black, of which 1 is solid, to all inks of one colour after the other. Any
  // number of threads may do so at once. False when an entry fails or the work is to end.
  bool Interpolate(std::array<const float*, 4> planes, std::size_t count, float* out,
                   const std::stop_token& end) const;

 private:
  class Calculation;
  struct Free {
    void operator()(float* values) const { std::free(values); }
  };

  const std::size_t inks_, stride_;
  const MakePrint makePrint_;
  // One more than the amounts: 0 tells that an entry is missing, and memory is taken only around the others.
  const std::unique_ptr<float[], Free> values_;
  // Who calculates an entry has the lock of its part. So many that threads seldom wait for each other.
  mutable std::array<std::mutex, 256> parts_;
};
