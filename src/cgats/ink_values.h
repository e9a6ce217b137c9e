#pragma once

#include <vector>

// Percentages that differ by no more are the same: files round them, and some programs measure them.
inline constexpr double kInkTolerance = 0.09;

inline bool IsNone(double percent) { return percent <= kInkTolerance; }
inline bool IsSolid(double percent) { return percent >= 100 - kInkTolerance; }

// The different percentages among many, rising.
class InkValues {
 public:
  explicit InkValues(std::vector<double> all);

  int Count() const { return static_cast<int>(values_.size()); }
  double operator[](int i) const { return values_[i]; }

  // -1 for a value that isn't among them.
  int Find(double value) const;

 private:
  std::vector<double> values_;
};
