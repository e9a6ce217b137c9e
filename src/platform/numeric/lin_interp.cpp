/*
 * Keeps a curve as points sorted by x without duplicates. insert ensures that order, and inter
 * relies on it for its binary search and its division. invert reads the points in the same order
 * and builds a new curve through insert.
 */
#include "platform/numeric/lin_interp.h"

#include <algorithm>
#include <cmath>

void lin_interp_double::insert(double x, double y) {
  const auto place = std::ranges::lower_bound(points_, x, {}, &std::pair<double, double>::first);
  if (place == points_.end() || place->first != x) points_.insert(place, {x, y});
}

std::optional<double> lin_interp_double::inter(double x) const {
  if (points_.empty()) return std::nullopt;
  const auto next = std::ranges::lower_bound(points_, x, {}, &std::pair<double, double>::first);
  if (next == points_.begin()) return next->second;
  if (next == points_.end()) return points_.back().second;
  const auto [x0, y0] = next[-1];
  return std::lerp(y0, next->second, (x - x0) / (next->first - x0));
}

lin_interp_double lin_interp_double::invert() const {
  struct Level {
    double y, firstX, lastX;
  };
  std::vector<Level> levels;
  const bool falls = !points_.empty() && points_.back().second < points_.front().second;
  for (const auto& [x, y] : points_) {
    if (levels.empty() || (falls ? y < levels.back().y : y > levels.back().y)) {
      levels.push_back({y, x, x});
    } else if (y == levels.back().y) {
      levels.back().lastX = x;
    }
  }
  lin_interp_double inverse;
  if (levels.empty()) return inverse;
  // Points (0, 0), (10, 0), (50, 40), (90, 100) and (100, 100) give x 0 at y 0, 50 at 40 and 100
  // at 100, where middles would give 5 and 95 at the ends.
  levels.front().lastX = levels.front().firstX;
  if (levels.size() > 1) levels.back().firstX = levels.back().lastX;
  for (const auto& [y, firstX, lastX] : levels) inverse.insert(y, (firstX + lastX) / 2);
  return inverse;
}
