#pragma once

#include <any>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <stop_token>
#include <unordered_map>

#include "platform/numeric/sparse_points.h"
#include "platform/parallel/forks.h"

// A table from Lab and an amount of black to amounts of ink. Its entries are calculated when a colour first
// needs them: most never are.
//
// Neighbouring colours can be printed by quite different inks, whose mixture prints another colour. Then only
// some entries have the inks of their colour alone. Between two of them lies one that begins with the mixture
// of both, and between these the others: inks pass steadily from entry to entry.
class LabBlackTable {
 public:
  // Finds the inks of one colour. They may be a mixture already, which changes as little as it can until it
  // prints the colour. False when that fails. Each thread makes one of its own. What it keeps of a Lab comes
  // back to it with other amounts of black.
  enum class Known { nothing, mixture };
  using Print = std::function<bool(const std::array<double, 3>& lab, double black, std::any& ofLab,
                                   Known known, std::span<float> inks)>;
  using MakePrint = std::function<Print()>;

  // Every which entry on each input has inks of its own: 1 for all, or 2, 4 and so on.
  LabBlackTable(std::size_t inks, int own, MakePrint makePrint);

  // From planes of L, a, b and black, of which 1 is solid, to all inks of one colour after the other. Any
  // number of threads may do so at once. False when an entry fails or the work is to end.
  bool Interpolate(std::array<const float*, 4> planes, std::size_t count, float* out,
                   const std::stop_token& end) const;

 private:
  class Calculation;

  const std::size_t inks_;
  const int own_;
  const MakePrint makePrint_;
  mutable SparsePoints entries_;
  // Who calculates an entry has the lock of its Lab's part. So many that threads seldom wait for each other.
  struct Part {
    std::mutex mutex;
    std::unordered_map<std::uint32_t, std::any> ofLabs;
  };
  TQor::OfEachProcess<std::array<Part, 256>> parts_;
};
