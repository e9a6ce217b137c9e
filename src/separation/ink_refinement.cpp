#include "separation/ink_refinement.h"

#include <Eigen/Dense>
#include <cmath>
#include <limits>
#include <utility>

namespace {

// Lightness, a, b and what is wanted of the last value; by value, where there are fewer of them the rest is
// 0.
using Vector = Eigen::Vector4d;
using Matrix = Eigen::Matrix4d;

// The minimum of step * squares * step / 2 - uphill * step, with each part of the step from low to high.
Vector StepWithin(const Matrix& squares, const Vector& uphill, const Vector& low, const Vector& high) {
  constexpr int kMostRounds = 40;
  constexpr double kSmallest = 1e-6;
  const Vector free = squares.llt().solve(uphill);
  Vector step = free.cwiseMax(low).cwiseMin(high);
  if (step == free) return step;
  for (int round = 0; round < kMostRounds; ++round) {
    double change = 0;
    for (int i = 0; i < step.size(); ++i) {
      const double rest = uphill[i] - squares.row(i).dot(step) + squares(i, i) * step[i];
      const double next = std::clamp(rest / squares(i, i), low[i], high[i]);
      change = std::max(change, std::abs(next - step[i]));
      step[i] = next;
    }
    if (change < kSmallest) break;
  }
  return step;
}

// The step that best makes up for `missing`, if every value stays between 0 and 1, or its limit. It depends
// steadily on all its arguments, so that neighbouring colours get neighbouring inks.
Vector BestStep(const Matrix& slopes, const Vector& missing, const Vector& values, int last,
                const ValueLimits& limits) {
  constexpr double kDamping = 0.05;  // keeps inks in place that hardly change the colour
  const Matrix squares = slopes.transpose() * slopes + kDamping * Matrix::Identity();
  const Vector uphill = slopes.transpose() * missing;
  const Vector low = -values;
  Vector high = Vector::Ones() - values;
  high[last] = limits.last - values[last];
  const Vector step = StepWithin(squares, uphill, low, high);
  const double room = limits.sum - values.sum();
  if (!(step.sum() > room)) return step;

  // Each ink has its price, so that those go which the colour needs least.
  constexpr int kHalvings = 40;
  constexpr double kFull = 1e-4;
  double cheap = 0, dear = (uphill - squares * low).maxCoeff();
  Vector fitting = low;
  for (int i = 0; i < kHalvings && room - fitting.sum() > kFull; ++i) {
    const double price = (cheap + dear) / 2;
    const Vector paid = StepWithin(squares, uphill - Vector::Constant(price), low, high);
    const bool fits = paid.sum() <= room;
    (fits ? dear : cheap) = price;
    if (fits) fitting = paid;
  }
  return fitting;
}

}  // namespace

double RefineInks(const PrintedLabs& print, ColorIn lab, std::span<double> values,
                  std::optional<double> wantedOfLast, const ValueLimits& limits) {
  constexpr double kBeside = 0.05;  // more than the steps in which some processes print
  constexpr double kClose = 0.02, kLeastGain = 0.9, kNoStep = 1e-12;
  constexpr double kWeightOfWanted = 5;  // Lab differences for a whole ink
  constexpr int kMostSteps = 6;
  const std::size_t count = values.size();
  const double wanted = wantedOfLast.value_or(0), weight = wantedOfLast ? kWeightOfWanted : 0;
  const Vector target(lab[0], lab[1], lab[2], weight * wanted);
  const auto result = [&](const double* printed, double last) {
    return Vector(printed[0], printed[1], printed[2], weight * last);
  };

  // The colour now, and with a little more or less of each ink.
  std::array<double, 20> tried;
  std::array<double, 15> labs;
  Vector now = Vector::Zero(), beside = Vector::Zero();
  for (std::size_t i = 0; i <= count; ++i) std::ranges::copy(values, &tried[i * count]);
  for (std::size_t i = 0; i < count; ++i) {
    now[i] = values[i];
    beside[i] = values[i] < 0.5 ? kBeside : -kBeside;
    tried[(i + 1) * count + i] += beside[i];
  }
  if (!print(std::span(tried).first((count + 1) * count), std::span(labs).first((count + 1) * 3)))
    return std::numeric_limits<double>::infinity();
  Vector printed = result(labs.data(), values.back());
  Matrix slopes = Matrix::Zero();
  for (std::size_t i = 0; i < count; ++i)
    slopes.col(i) = (result(&labs[3 * (i + 1)], tried[(i + 2) * count - 1]) - printed) / beside[i];

  double remaining = (target - printed).norm();
  for (int i = 0; i < kMostSteps && remaining > kClose; ++i) {
    const Vector step = BestStep(slopes, target - printed, now, static_cast<int>(count) - 1, limits);
    const double length = step.squaredNorm();
    if (!(length > kNoStep)) break;
    const Vector next = (now + step).cwiseMax(0).cwiseMin(1);
    if (!print(std::span(next.data(), count), std::span(labs).first<3>())) break;
    const Vector found = result(labs.data(), next[count - 1]);
    // What the step has shown of the slopes.
    slopes += (found - printed - slopes * step) * step.transpose() / length;
    const double left = (target - found).norm();
    if (!(left < remaining)) continue;  // the next step knows better
    const bool isDone = left > kLeastGain * remaining;
    now = next;
    printed = found;
    remaining = left;
    if (isDone) break;
  }
  std::ranges::copy(std::span(now.data(), count), values.begin());
  return (target - printed).head<3>().norm();
}

double RefineInksFromAfar(const PrintedLabs& print, ColorIn lab, std::span<double> values,
                          std::optional<double> wantedOfLast, const ValueLimits& limits) {
  constexpr int kMostLooks = 6;
  constexpr double kMet = 0.05, kLeastGain = 0.98;
  double remaining = std::numeric_limits<double>::infinity();
  for (int look = 0; look < kMostLooks; ++look) {
    const double before = std::exchange(remaining, RefineInks(print, lab, values, wantedOfLast, limits));
    if (remaining < kMet || !(remaining < kLeastGain * before)) break;
  }
  return remaining;
}
