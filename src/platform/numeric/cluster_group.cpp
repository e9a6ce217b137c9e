/*
 * Gathers samples of parameters with their Lab colours, then answers from a model built out of
 * them. AddPoint fills the sample lists, UpdateForAddedPoints turns them into a lattice or else a
 * cloud, and queries only read that model. The interpolating methods all end in InterpolateWithin,
 * which turns the model's distance into a penalty.
 */
#include "platform/numeric/cluster_group.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/numeric/finite.h"

namespace {

// Nothing for what is not finite, or so far off that squares of distances would not be.
std::optional<ClusterModel::Colour> ToColour(std::span<const double, 3> lab) {
  constexpr double kFarthest = 1e9;
  // NaN fails this comparison too, so it needs no test of its own.
  if (!std::ranges::all_of(lab, [](double value) { return std::abs(value) < kFarthest; }))
    return std::nullopt;
  return ClusterModel::Colour{float(lab[0]), float(lab[1]), float(lab[2])};
}

}  // namespace

std::unique_ptr<TClusterGroup> TClusterGroup::Create(int parameters, double, double, double lStep, double,
                                                     double, double aStep, double, double, double bStep,
                                                     int) {
  constexpr int kMostParameters = 32;
  if (parameters < 1 || parameters > kMostParameters) return nullptr;
  // Steps of 5, 2 and 3 let IsInside accept colours up to 5 away.
  return std::unique_ptr<TClusterGroup>(new TClusterGroup(parameters, std::max({lStep, aStep, bStep})));
}

bool TClusterGroup::AddPoint(std::span<const double> parameters, std::span<const double, 3> lab) {
  const auto values = parameters.first(samples_.parameters);
  const auto colour = ToColour(lab);
  // Both are checked before either list grows, so point n keeps its colour at 3 * n and its values
  // at n * parameters.
  if (!colour || !AllFinite(values)) return false;
  samples_.values.insert(samples_.values.end(), values.begin(), values.end());
  samples_.lab.insert(samples_.lab.end(), colour->begin(), colour->end());
  return true;
}

void TClusterGroup::UpdateForAddedPoints() {
  if (samples_.values.empty()) return;
  model_ = MakeClusterLattice(samples_);
  // The lattice only reads the samples, so they are still whole here when it declines them.
  if (!model_) model_ = MakeClusterCloud(std::move(samples_));
  // The parameter count stays, as AddPoint needs it.
  samples_ = {samples_.parameters, {}, {}};
}

bool TClusterGroup::IsInside(std::span<const double, 3> lab) const {
  const auto colour = ToColour(lab);
  return model_ && colour && model_->IsWithin(*colour, largestStep_);
}

std::optional<double> TClusterGroup::InterpolateNParPenal(std::span<const double, 3> lab,
                                                          std::span<double> parameters) const {
  return InterpolatePar(lab, std::array{0.0, 0.0, 0.0, 0.0}, parameters);
}

std::optional<double> TClusterGroup::InterpolatePar(std::span<const double, 3> lab,
                                                    std::span<const double, 4> plane,
                                                    std::span<double> parameters) const {
  constexpr double kAnywhere = std::numeric_limits<double>::infinity();
  const auto onPlane = InterpolateWithin(lab, plane, kAnywhere, parameters);
  // Tests for a result, not its value: a 0 found on the plane counts.
  return onPlane ? onPlane : InterpolateWithin(lab, std::array{0.0, 0.0, 0.0, 0.0}, kAnywhere, parameters);
}

std::optional<double> TClusterGroup::InterpolateWithin(std::span<const double, 3> lab,
                                                       std::span<const double, 4> plane, double limit,
                                                       std::span<double> parameters) const {
  const auto colour = ToColour(lab);
  if (!model_ || !colour) return std::nullopt;
  const ClusterModel::Plane through{plane[0], plane[1], plane[2], plane[3]};
  // D alone makes no plane: (0, 0, 0, 5) counts as none.
  const bool any = plane[0] != 0 || plane[1] != 0 || plane[2] != 0;
  const auto distance = model_->Nearest(*colour, any ? &through : nullptr, limit, parameters);
  if (!distance) return std::nullopt;
  // Subtracting from 0 avoids the -0.0 that negating a distance of 0 would give; 2.5 becomes -2.5.
  return 0 - *distance;
}
