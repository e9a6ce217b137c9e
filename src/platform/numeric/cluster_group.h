#pragma once

#include <memory>
#include <optional>
#include <span>

#include "platform/numeric/cluster_model.h"

// Finds device values for Lab colours from samples of the way back: which parameters give a colour, or the
// nearest one that can be reached. A regular grid whose points come in order, one parameter after the other
// running through its levels, is found by itself and answers many times faster than other samples.
class TClusterGroup {
 public:
  // An empty group over 1 to 32 parameters, else null. Of the numbers only the three steps matter, see
  // IsInside; the ranges and the count limit nothing.
  static std::unique_ptr<TClusterGroup> Create(int parameters, double lLow, double lHigh, double lStep,
                                               double aLow, double aHigh, double aStep, double bLow,
                                               double bHigh, double bStep, int count);

  // False only for values that are not finite. Lab outside the ranges and repeated points are fine.
  bool AddPoint(std::span<const double> parameters, std::span<const double, 3> lab);

  // Once, after the last point. From here on every call is const and thread-safe.
  void UpdateForAddedPoints();

  // Inside, or outside by no more than the largest step.
  bool IsInside(std::span<const double, 3> lab) const;

  // The parameters of the nearest reachable colour, each within the samples' values. Returns 0 inside and
  // minus the Lab difference outside; nothing before UpdateForAddedPoints, without points or for a colour
  // that is not finite.
  std::optional<double> InterpolateNParPenal(std::span<const double, 3> lab,
                                             std::span<double> parameters) const;

  // The same on the plane A * L + B * a + C * b + D = 0 through the colour; (0, 0, 0, 0), or a plane that
  // misses the samples, counts as none.
  std::optional<double> InterpolatePar(std::span<const double, 3> lab, std::span<const double, 4> plane,
                                       std::span<double> parameters) const;

  // The same, but nothing when the plane misses the samples, or the colour found is not nearer than `limit`.
  // A small limit makes the search fast.
  std::optional<double> InterpolateWithin(std::span<const double, 3> lab, std::span<const double, 4> plane,
                                          double limit, std::span<double> parameters) const;

  // The triangles around all colours of a grid, by the numbers of its points.
  std::span<const std::array<std::uint32_t, 3>> GetSurface() const {
    return model_ ? model_->GetSurface() : std::span<const std::array<std::uint32_t, 3>>();
  }

 private:
  TClusterGroup(int parameters, double largestStep) : largestStep_(largestStep) {
    samples_.parameters = parameters;
  }

  ClusterModel::Samples samples_;  // until they have become the model
  double largestStep_;
  std::unique_ptr<const ClusterModel> model_;
};
