/*
 * Converts between XYZ and the device values of a screen, by way of the luminances of its three
 * primaries. MakeMonitor must complete a description first, as the conversions rely on its
 * matrices and its black and full luminances. The way back clips each primary by itself in
 * ClipToMonitor, or moves colours beyond the screen to its boundary in sfm_mon_dev_from_XYZ.
 */
#include "colourdb/sfm_mon.h"

#include <algorithm>
#include <cmath>

#include "platform/numeric/matrix.h"
#include "platform/text/messages.h"

namespace {

constexpr double kMost = 255;

using Luminances = std::array<double, 3>;

void Multiply(const std::array<double, 9>& matrix, ColorIn from, ColorOut to) {
  for (int row = 0; row < 3; ++row)
    to[row] = matrix[3 * row] * from[0] + matrix[3 * row + 1] * from[1] + matrix[3 * row + 2] * from[2];
}

// From 0 for black to 1 for the full light; beyond them for what the primary cannot do.
double ShareOf(const SFM_MON& monitor, const Luminances& luminances, int primary) {
  // MakeMonitor keeps full above 0 and black at a thousandth of it, so the divisor is positive.
  return (luminances[primary] - monitor.black[primary]) / (monitor.full[primary] - monitor.black[primary]);
}

void ToDevice(const SFM_MON& monitor, const Luminances& luminances, ColorOut device) {
  for (int i = 0; i < 3; ++i)
    device[i] =
        kMost * std::pow(std::clamp(ShareOf(monitor, luminances, i), 0.0, 1.0), 1 / monitor.gammas[i]);
}

bool IsShown(const SFM_MON& monitor, const Luminances& luminances) {
  // Lets a colour on the very edge, such as the white, count as shown despite rounding in the
  // matrices; ToDevice clamps the rest.
  constexpr double kRounding = 1e-9;
  for (int i = 0; i < 3; ++i)
    if (const double share = ShareOf(monitor, luminances, i); share < -kRounding || share > 1 + kRounding)
      return false;
  return true;
}

}  // namespace

const SFM_MON& GetWideGamutMonitor() {
  // Never destroyed, so it stays usable while other statics are torn down. The result is
  // dereferenced unchecked: these constants must be ones that MakeMonitor accepts.
  static const auto& monitor =
      *new SFM_MON(*MakeMonitor({.name = "widegamut",
                                 .white = {0.96389, 1, 0.82409},
                                 .primaries = {{{0.72, 0.28}, {0.15, 0.8}, {0.13, 0.06}}},
                                 .gammas = {2.2, 2.2, 2.2},
                                 .drive = 0.7}));
  return monitor;
}

std::optional<SFM_MON> MakeMonitor(SFM_MON monitor) {
  for (int i = 0; i < 3; ++i) {
    // Each primary fills a column with its XYZ at a Y of 1, so luminances are shares of Y: 0.72
    // and 0.28 give about 2.571, 1 and 0.
    const auto [x, y] = monitor.primaries[i];
    monitor.toXYZ[i] = x / y;
    monitor.toXYZ[3 + i] = 1;
    monitor.toXYZ[6 + i] = (1 - x - y) / y;
  }
  const auto inverse = mat_invert(mat_new(monitor.toXYZ.data(), 3));
  if (inverse) {
    std::copy_n(inverse->data(), 9, monitor.toLuminances.begin());
    const std::array<double, 3> white{100 * monitor.white[0], 100, 100 * monitor.white[2]};
    Multiply(monitor.toLuminances, white, monitor.full);
  }
  constexpr double kContrast = 1000;
  for (int i = 0; i < 3; ++i) {
    monitor.black[i] = monitor.full[i] / kContrast;
    // Written as !(x > 0) so that NaN is refused too. A full luminance of 0 or less means that the
    // white lies outside the triangle of the primaries or on its edge.
    if (!inverse || !(monitor.full[i] > 0) || !std::isfinite(monitor.full[i]) || !(monitor.gammas[i] > 0)) {
      error_mess_fl("sfm_mon_select : Invalid monitor phosphors");
      return std::nullopt;
    }
  }
  return monitor;
}

void sfm_mon_XYZ_from_dev(const SFM_MON& monitor, ColorIn device, ColorOut xyz) {
  Luminances luminances;
  // Device 0 gives black and 255 full. Negative values count as 0, since pow would make NaN of
  // them with a fractional gamma.
  for (int i = 0; i < 3; ++i)
    luminances[i] =
        std::pow(std::max(device[i], 0.0) / kMost, monitor.gammas[i]) * (monitor.full[i] - monitor.black[i]) +
        monitor.black[i];
  Multiply(monitor.toXYZ, luminances, xyz);
}

void ClipToMonitor(const SFM_MON& monitor, ColorIn xyz, ColorOut device) {
  Luminances luminances;
  Multiply(monitor.toLuminances, xyz, luminances);
  ToDevice(monitor, luminances, device);
}

bool sfm_mon_dev_from_XYZ(const SFM_MON& monitor, ColorIn xyz, ColorOut device) {
  Luminances luminances;
  Multiply(monitor.toLuminances, xyz, luminances);
  if (IsShown(monitor, luminances)) {
    ToDevice(monitor, luminances, device);
    return true;
  }
  constexpr double kNear = 20, kFar = 50;
  const NearestOnMonitor asLight = sfm_mon_proj_upon_gamut_bound_cl(monitor, xyz);
  ToDevice(monitor, asLight.luminances, device);
  if (asLight.distance <= kNear) return false;
  std::array<double, 3> ofHue;
  ToDevice(monitor, sfm_mon_proj_upon_gamut_bound(monitor, xyz).luminances, ofHue);
  // At a distance of 35 both projections count half; from 50 on only the one of the same hue does.
  // Starting at 0 for kNear avoids a jump there.
  const double share = std::min((asLight.distance - kNear) / (kFar - kNear), 1.0);
  for (int i = 0; i < 3; ++i) device[i] = std::lerp(device[i], ofHue[i], share);
  return false;
}
