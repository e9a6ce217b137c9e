#include "separation/ink_refinement.h"

#include <Eigen/Dense>
#include <cmath>
#include <limits>

namespace {

using Vector = Eigen::Vector3d;
using Matrix = Eigen::Matrix3d;

// The step that best makes up for `missing`, if every value stays between 0 and 1. It depends steadily on all
// its arguments, so that neighbouring colours get neighbouring inks.
Vector BestStep(const Matrix& slopes, const Vector& missing, const Vector& values) {
  constexpr double kDamping = 0.05;  // keeps inks in place that hardly change the colour
  constexpr int kMostRounds = 40;
  constexpr double kSmallest = 1e-6;
  const Matrix squares = slopes.transpose() * slopes + kDamping * Matrix::Identity();
  const Vector uphill = slopes.transpose() * missing;
  const Vector low = -values, high = Vector::Ones() - values;
  const Vector free = squares.ldlt().solve(uphill);
  Vector step = free.cwiseMax(low).cwiseMin(high);
  if (step == free) return step;
  for (int round = 0; round < kMostRounds; ++round) {
    double change = 0;
    for (int i = 0; i < 3; ++i) {
      const double rest = uphill[i] - squares.row(i).dot(step) + squares(i, i) * step[i];
      const double next = std::clamp(rest / squares(i, i), low[i], high[i]);
      change = std::max(change, std::abs(next - step[i]));
      step[i] = next;
    }
    if (change < kSmallest) break;
  }
  return step;
}

}  // namespace

double RefineInks(const TXYZ2DevMethod& method, ColorIn lab, std::span<double> device) {
  constexpr double kBeside = 0.01, kClose = 0.02, kLeastGain = 0.9, kNoStep = 1e-12;
  constexpr int kMostSteps = 6;
  const Vector target(lab[0], lab[1], lab[2]);
  const std::size_t count = device.size();

  // The colour now, and with a little more or less of each ink.
  std::array<double, 12> devices, labs;
  Vector values = Vector::Zero(), beside = Vector::Zero();
  for (std::size_t i = 0; i <= count; ++i) std::ranges::copy(device, &devices[i * count]);
  for (std::size_t i = 0; i < count; ++i) {
    values[i] = device[i];
    beside[i] = values[i] < 0.5 ? kBeside : -kBeside;
    devices[(i + 1) * count + i] += beside[i];
  }
  if (!method.ToLab(std::span(devices).first((count + 1) * count), std::span(labs).first((count + 1) * 3)))
    return std::numeric_limits<double>::infinity();
  Vector printed = Vector::Map(labs.data());
  Matrix slopes = Matrix::Zero();
  for (std::size_t i = 0; i < count; ++i)
    slopes.col(i) = (Vector::Map(&labs[3 * (i + 1)]) - printed) / beside[i];

  double remaining = (target - printed).norm();
  for (int i = 0; i < kMostSteps && remaining > kClose; ++i) {
    const Vector step = BestStep(slopes, target - printed, values);
    const double length = step.squaredNorm();
    if (!(length > kNoStep)) break;
    const Vector next = (values + step).cwiseMax(0).cwiseMin(1);
    if (!method.ToLab(std::span(next.data(), count), std::span(labs).first<3>())) break;
    const Vector found = Vector::Map(labs.data());
    // What the step has shown of the slopes.
    slopes += (found - printed - slopes * step) * step.transpose() / length;
    const double left = (target - found).norm();
    if (!(left < remaining)) break;
    const bool isDone = left > kLeastGain * remaining;
    values = next;
    printed = found;
    remaining = left;
    if (isDone) break;
  }
  std::ranges::copy(std::span(values.data(), count), device.begin());
  return remaining;
}
