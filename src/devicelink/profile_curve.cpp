/*
 * Reads a curve both ways, from place to value and back.
 */
#include "devicelink/profile_curve.h"

#include <algorithm>
#include <cmath>

double At(const ProfileCurve& curve, double place) {
  const double position = std::clamp(place, 0.0, 1.0) * (curve.size() - 1);
  // Stops at 254, so that place 1 reads the last two points with a share of 1.
  const std::size_t below = std::min<std::size_t>(position, curve.size() - 2);
  return std::lerp(curve[below], curve[below + 1], position - below);
}

double PlaceOf(const ProfileCurve& curve, double value) {
  const auto* const next = std::lower_bound(curve.begin() + 1, curve.end() - 1, value);
  const double before = next[-1], step = *next - before;
  // Flat stretches give their first place.
  const double share = step > 0 ? std::clamp((value - before) / step, 0.0, 1.0) : 0;
  return (next - 1 - curve.begin() + share) / (curve.size() - 1);
}
