#include "colourdb/sfm_mon.h"

#include <algorithm>
#include <cmath>

#include "platform/numeric/matrix.h"

namespace {

constexpr double kMost = 255;

void Multiply(const std::array<double, 9>& matrix, ColorIn from, ColorOut to) {
  for (int row = 0; row < 3; ++row)
    to[row] = matrix[3 * row] * from[0] + matrix[3 * row + 1] * from[1] + matrix[3 * row + 2] * from[2];
}

struct Chromaticity {
  double x, y;
};

SFM_MON MakeMonitor(const std::array<double, 3>& white, const std::array<Chromaticity, 3>& primaries,
                    double gamma) {
  SFM_MON monitor{{}, {}, {}, {}, gamma};
  for (int i = 0; i < 3; ++i) {
    const auto [x, y] = primaries[i];
    monitor.toXYZ[i] = x / y;
    monitor.toXYZ[3 + i] = 1;
    monitor.toXYZ[6 + i] = (1 - x - y) / y;
  }
  const Mat inverse = mat_new(monitor.toXYZ.data(), 3).inverse();
  std::copy_n(inverse.data(), 9, monitor.toLuminances.begin());
  Multiply(monitor.toLuminances, white, monitor.full);
  constexpr double kContrast = 1000;
  for (int i = 0; i < 3; ++i) monitor.black[i] = monitor.full[i] / kContrast;
  return monitor;
}

}  // namespace

const SFM_MON& GetWideGamutMonitor() {
  static const SFM_MON monitor =
      MakeMonitor({96.389, 100, 82.409}, {{{0.72, 0.28}, {0.15, 0.8}, {0.13, 0.06}}}, 2.2);
  return monitor;
}

void sfm_mon_XYZ_from_dev(const SFM_MON& monitor, ColorIn device, ColorOut xyz) {
  std::array<double, 3> luminances;
  for (int i = 0; i < 3; ++i)
    luminances[i] =
        std::pow(device[i] / kMost, monitor.gamma) * (monitor.full[i] - monitor.black[i]) + monitor.black[i];
  Multiply(monitor.toXYZ, luminances, xyz);
}

void sfm_mon_dev_from_XYZ(const SFM_MON& monitor, ColorIn xyz, ColorOut device) {
  std::array<double, 3> luminances;
  Multiply(monitor.toLuminances, xyz, luminances);
  for (int i = 0; i < 3; ++i) {
    const double share = (luminances[i] - monitor.black[i]) / (monitor.full[i] - monitor.black[i]);
    device[i] = kMost * std::pow(std::clamp(share, 0.0, 1.0), 1 / monitor.gamma);
  }
}
