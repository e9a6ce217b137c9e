#pragma once

#include <cstddef>
#include <optional>
#include <utility>
#include <vector>

// A curve of straight pieces between its points.
class lin_interp_double {
 public:
  // Keeps the points by rising x; of several with the same x the first stays.
  void insert(double x, double y);

  // The end values beyond the ends, nothing without points.
  std::optional<double> inter(double x) const;

  std::size_t num() const { return points_.size(); }
  std::pair<double, double> getp(std::size_t i) const { return points_[i]; }

  // x over y. Points that run against the way from the first to the last y are left out. A level piece gives
  // its middle, but at either end of the curve the end itself: paper stays paper, and solid stays solid.
  lin_interp_double invert() const;

 private:
  std::vector<std::pair<double, double>> points_;
};
