#pragma once

#include <array>
#include <atomic>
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
    void operator()(bool* flags) const { std::free(flags); }
  };
  bool IsThere(std::size_t entry) const {
    return std::atomic_ref(isThere_[entry]).load(std::memory_order_acquire);
  }
  float* Get(std::size_t entry) const { return &values_[entry * stride_]; }

  const std::size_t inks_, stride_;
  const MakePrint makePrint_;
  // Memory is taken only around entries that are there.
  const std::unique_ptr<float[]> values_;
  const std::unique_ptr<bool[], Free> isThere_;
  // Who calculates an entry has the lock of its part. So many that threads seldom wait for each other.
  mutable std::array<std::mutex, 256> parts_;
};
