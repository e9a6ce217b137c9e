/*
 * Prints a grid of ink amounts, stores each with its Lab colour in clusters, and answers requests
 * by interpolating between these samples. The clusters become a member only after every point was
 * added, so a failure on the way leaves null, and then both the conversion and the gamut test
 * answer false.
 */
#include "separation/cluster_inversion.h"

#include <algorithm>
#include <cmath>

#include "platform/parallel/parallel_for.h"

namespace {

std::vector<double> EvenLevels(int count) {
  // At least two levels keep the divisor above zero; three give 0, 0.5 and 1.
  std::vector<double> levels(std::max(count, 2));
  for (std::size_t i = 0; i < levels.size(); ++i) levels[i] = double(i) / double(levels.size() - 1);
  return levels;
}

// Of all points of a grid, the first channel running fastest and the last ones at 1.0. Empty when the process
// fails.
struct Samples {
  std::vector<double> devices, xyz;
};

Samples Print(const TXYZ2DevMethod& method, std::span<const double> levels, int dimensions) {
  constexpr int kRowsWorthSharing = 4;
  const std::size_t channels = method.GetNrChannels();
  int rows = 1;
  for (int i = 1; i < dimensions; ++i) rows *= static_cast<int>(levels.size());

  Samples samples;
  samples.devices.assign(rows * levels.size() * channels, 1.0);
  samples.xyz.resize(rows * levels.size() * 3);
  for (std::size_t point = 0; point < rows * levels.size(); ++point) {
    // The point's number is read as digits to the base of the level count: with three levels and
    // two channels, point 5 takes levels 2 and 1.
    std::size_t rest = point;
    for (int i = 0; i < dimensions; ++i, rest /= levels.size())
      samples.devices[point * channels + i] = levels[rest % levels.size()];
  }
  // A row is one run of the first channel. Each call writes only the slice of its own rows, so
  // they can run side by side.
  const auto print = [&](int first, int end) {
    const std::size_t start = first * levels.size(), count = (end - first) * levels.size();
    const auto devices = std::span(samples.devices).subspan(start * channels, count * channels);
    return method.ToXYZ(devices, std::span(samples.xyz).subspan(start * 3, count * 3)) ? 0 : -1;
  };
  if (TQor::ParallelFor(print, rows, kRowsWorthSharing) != 0) return {};
  return samples;
}

}  // namespace

TXYZ2DevClgMethod::TXYZ2DevClgMethod(TXYZ2DevSetup setup, int gridLevels, int dimensions,
                                     std::vector<double> levels)
    : TXYZ2DevMethod(std::move(setup)), dimensions_(std::min(dimensions, GetNrChannels())) {
  constexpr double kStep = 0.25;  // how far beyond the samples a colour still counts as inside
  if (!IsUsable()) return;
  auto clusters = TClusterGroup::Create(dimensions_, 0, 100, kStep, -500, 500, kStep, -200, 200, kStep, 6000);
  if (!clusters) return;
  if (levels.empty()) levels = EvenLevels(gridLevels);

  auto [devices, colours] = Print(*this, levels, dimensions_);
  if (colours.empty()) return;
  // Converts in place: from here on the colours are Lab.
  GetLabSpace().XYZToLab(colours, colours);
  const std::size_t channels = GetNrChannels();
  for (std::size_t i = 0; i < colours.size() / 3; ++i) {
    // Only the sampled channels are stored, since the others are 1.0 in every sample.
    const ColorIn lab(&colours[3 * i], 3);
    if (!clusters->AddPoint(std::span(devices).subspan(i * channels, dimensions_), lab)) return;
  }
  clusters->UpdateForAddedPoints();
  clusters_ = std::move(clusters);
}

bool TXYZ2DevClgMethod::Convert(const TMap& options, ColorIn xyz, std::span<double> device,
                                double& distance) const {
  std::ranges::fill(device, 1.0);
  if (!clusters_) return false;
  if (IsWhite(xyz)) {
    distance = 0;
    return true;
  }
  std::array<double, 3> lab;
  GetLabSpace().XYZToLab(xyz, lab);
  const auto [L, a, b] = lab;
  std::optional<double> found;
  switch (options.backProjection) {
    // These are the coefficients of a plane through the neutral axis and the colour: for a 30 and
    // b 40, -40 * 30 + 30 * 40 is 0. The one for lightness below holds where L equals the colour's
    // own.
    case kKeepHue:
      found = clusters_->InterpolatePar(lab, std::array{0.0, -b, a, 0.0}, device);
      break;
    case kToNearest:
      found = clusters_->InterpolateNParPenal(lab, device);
      break;
    case kKeepLightness:
      found = clusters_->InterpolatePar(lab, std::array{1.0, 0.0, 0.0, -L}, device);
      break;
    default:
      // The device keeps the 1.0 from above. Lab 60, 0, 30 gives -50.
      found = -std::hypot(L - 100, a, b);  // asked for no search: the paper is the answer
  }
  if (!found || !std::isfinite(*found)) return false;
  distance = *found;
  for (double& value : device) value = std::clamp(value, 0.0, 1.0);
  return true;
}

bool TXYZ2DevClgMethod::IsInGamut(const TMap&, ColorIn xyz) const {
  std::array<double, 3> lab;
  GetLabSpace().XYZToLab(xyz, lab);
  return clusters_ && clusters_->IsInside(lab);
}
