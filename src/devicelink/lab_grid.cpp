#include "devicelink/lab_grid.h"

#include <algorithm>
#include <cmath>

namespace {

// What the ends of an axis stand for in the format. L ends a trace above 100, so that 100 is a value of the
// curve, the last but one.
struct Range {
  double low, high;

  double ValueOf(double share) const { return std::lerp(low, high, share); }
  double ShareOf(double value) const { return (value - low) / (high - low); }
};
constexpr Range kLightness{0, 100 * 255 / 254.0}, kChroma{-128, 127.99609375};
constexpr std::array kRanges{kLightness, kChroma, kChroma};

double ShareAt(std::size_t i) { return static_cast<double>(i) / (std::tuple_size_v<ProfileCurve> - 1); }

// The last point is at 100: between points programs would print ink on bare paper. Inks change faster in dark
// colours.
ProfileCurve MakeLightnessAxis() {
  constexpr double kWhite = 100, kEven = 70;  // more would be more even
  ProfileCurve axis;
  for (std::size_t i = 0; i < axis.size(); ++i)
    axis[i] = std::log1p(kLightness.ValueOf(ShareAt(i)) / kEven) / std::log1p(kWhite / kEven);
  std::fill(axis.end() - 2, axis.end(), 1);
  return axis;
}

// One point is at 0, so that greys stay grey. Dark colours, in which inks change fastest, lie close to it:
// there the points stand closest. Beyond what is printed there are fewer.
ProfileCurve MakeChromaAxis(int grid, double lowest, double highest) {
  constexpr double kDense = 30;    // up to this chroma
  constexpr double kBeyond = 0.6;  // of the points that would stand there
  const auto countTo = [&](double value) {
    const double all = std::asinh(std::abs(value) / kDense);
    const double printed = std::asinh(std::max(value < 0 ? -lowest : highest, 0.0) / kDense);
    return all <= printed ? all : std::lerp(printed, all, kBeyond);
  };
  const double below = countTo(kChroma.low), above = countTo(kChroma.high);
  const int steps = grid - 1;
  const double neutral = std::clamp(std::round(steps * below / (below + above)), 1.0, steps - 1.0) / steps;
  ProfileCurve axis;
  for (std::size_t i = 0; i < axis.size(); ++i) {
    const double value = kChroma.ValueOf(ShareAt(i));
    axis[i] =
        value < 0 ? neutral * (1 - countTo(value) / below) : std::lerp(neutral, 1.0, countTo(value) / above);
  }
  // Straight through 0, which lies between two values.
  const double place = kChroma.ShareOf(0) * (axis.size() - 1);
  const auto before = static_cast<std::size_t>(place);
  axis[before + 1] = axis[before] + (neutral - axis[before]) / (place - before);
  return axis;
}

}  // namespace

LabGrid::LabGrid(int grid, std::span<const double> printed) : grid_(grid), axes_{MakeLightnessAxis()} {
  for (const std::size_t axis : {1, 2}) {
    double lowest = 0, highest = 0;
    for (std::size_t i = axis; i < printed.size(); i += 3) {
      lowest = std::min(lowest, printed[i]);
      highest = std::max(highest, printed[i]);
    }
    axes_.push_back(MakeChromaAxis(grid, lowest, highest));
  }
  for (std::size_t axis = 0; axis < axes_.size(); ++axis)
    for (int step = 0; step < grid; ++step)
      values_[axis].push_back(
          kRanges[axis].ValueOf(PlaceOf(axes_[axis], static_cast<double>(step) / (grid - 1))));
}

std::array<double, 3> LabGrid::At(int point) const {
  return {values_[0][point % grid_], values_[1][point / grid_ % grid_], values_[2][point / grid_ / grid_]};
}

bool LabGrid::IsGrey(int point) const {
  constexpr double kRounding = 1e-6;
  const auto [lightness, a, b] = At(point);
  return std::hypot(a, b) < kRounding;
}

LabGrid::Mixture LabGrid::FindMixture(ColorIn lab) const {
  Mixture mixture;
  mixture.fill({0, 1});
  for (int axis = 0, stride = 1; axis < 3; ++axis, stride *= grid_) {
    const double place = ::At(axes_[axis], kRanges[axis].ShareOf(lab[axis])) * (grid_ - 1);
    const int below = std::min(static_cast<int>(place), grid_ - 2);
    for (std::size_t i = 0; i < mixture.size(); ++i) {
      const bool isAbove = i >> axis & 1;
      mixture[i].point += (below + isAbove) * stride;
      mixture[i].share *= isAbove ? place - below : 1 - (place - below);
    }
  }
  return mixture;
}
