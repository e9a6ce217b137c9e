#include <algorithm>
#include <cmath>
#include <optional>

#include "colourdb/sfm_mon.h"
#include "platform/numeric/minimise.h"

// What a screen shows is a box in the luminances of its primaries. Its six faces each have one of them at the
// least or the full light. On a face, colours of one hue lie on a line, and so do those of one lightness.

namespace {

using Luminances = std::array<double, 3>;

class Luv {
 public:
  explicit Luv(const SFM_MON& monitor) : monitor_(monitor) {
    white_ = ToXYZ(monitor.full);
    whitePoint_ = ChromaticityOf(white_);
  }

  std::array<double, 3> ToXYZ(const Luminances& luminances) const {
    std::array<double, 3> xyz;
    for (int row = 0; row < 3; ++row)
      xyz[row] = monitor_.toXYZ[3 * row] * luminances[0] + monitor_.toXYZ[3 * row + 1] * luminances[1] +
                 monitor_.toXYZ[3 * row + 2] * luminances[2];
    return xyz;
  }

  std::array<double, 3> Of(std::array<double, 3> xyz) const {
    constexpr double kDark = 0.008861, kSlope = 903.3;
    for (double& value : xyz) value = std::max(value, 0.0);
    const double bright = xyz[1] / white_[1];
    const double lightness = bright < kDark ? kSlope * bright : 116 * std::cbrt(bright) - 16;
    const auto [u, v] = ChromaticityOf(xyz);
    return {lightness, 13 * lightness * (u - whitePoint_.u), 13 * lightness * (v - whitePoint_.v)};
  }

  struct Chromaticity {
    double u, v;  // u' and v' of CIE 1976
  };
  const Chromaticity& WhitePoint() const { return whitePoint_; }

 private:
  static Chromaticity ChromaticityOf(const std::array<double, 3>& xyz) {
    const double sum = xyz[0] + 15 * xyz[1] + 3 * xyz[2];
    return sum > 0 ? Chromaticity{4 * xyz[0] / sum, 9 * xyz[1] / sum} : Chromaticity{0, 0};
  }

  const SFM_MON& monitor_;
  std::array<double, 3> white_;
  Chromaticity whitePoint_;
};

// Finds the colour of the screen that is nearest to one beyond it, from line to line.
class Search {
 public:
  Search(const SFM_MON& monitor, ColorIn xyz)
      : space_(monitor), wanted_(space_.Of({xyz[0], xyz[1], xyz[2]})) {}

  const Luv& Space() const { return space_; }
  const std::array<double, 3>& Wanted() const { return wanted_; }
  const std::optional<NearestOnMonitor>& Nearest() const { return nearest_; }

  void TryPoint(const Luminances& luminances) {
    const double distance = DistanceTo(luminances);
    if (!nearest_ || distance < nearest_->distance) nearest_ = {luminances, distance};
  }
  void TryLine(const Luminances& from, const Luminances& to) {
    const auto at = [&](double t) {
      return Luminances{std::lerp(from[0], to[0], t), std::lerp(from[1], to[1], t),
                        std::lerp(from[2], to[2], t)};
    };
    TryPoint(at(dhsm_solve([&](double t) { return DistanceTo(at(t)); }, 0, 1).t));
  }

 private:
  double DistanceTo(const Luminances& luminances) const {
    const auto luv = space_.Of(space_.ToXYZ(luminances));
    return std::hypot(luv[0] - wanted_[0], luv[1] - wanted_[1], luv[2] - wanted_[2]);
  }

  const Luv space_;
  const std::array<double, 3> wanted_;
  std::optional<NearestOnMonitor> nearest_;
};

// The colours with the hue of this Luv lie where these factors of the luminances sum up to 0.
Luminances PlaneOfHue(const SFM_MON& monitor, const Luv& space, const std::array<double, 3>& luv) {
  double u = luv[1], v = luv[2];
  if (std::abs(u) + std::abs(v) < 1e-20) u = v = 1;  // a grey has any
  const double e = v * space.WhitePoint().u - u * space.WhitePoint().v;
  Luminances plane;
  for (int i = 0; i < 3; ++i)
    plane[i] = monitor.toXYZ[i] * (4 * v - e) + monitor.toXYZ[3 + i] * (-9 * u - 15 * e) +
               monitor.toXYZ[6 + i] * (-3 * e);
  return plane;
}

bool AreNear(const Luminances& a, const Luminances& b, double difference) {
  return std::ranges::equal(a, b, [=](double x, double y) { return std::abs(x - y) <= difference; });
}

}  // namespace

NearestOnMonitor sfm_mon_proj_upon_gamut_bound(const SFM_MON& monitor, ColorIn xyz) {
  constexpr double kRounding = 1e-6;
  Search search(monitor, xyz);
  const Luminances plane = PlaneOfHue(monitor, search.Space(), search.Wanted());
  const std::array ends{&monitor.black, &monitor.full};
  search.TryPoint(monitor.full);  // white has every hue
  for (int held = 0; held < 3; ++held)
    for (const Luminances* const at : ends) {
      // The plane crosses two edges of the face, or three where it meets a corner.
      std::optional<Luminances> start;
      for (int edge = 0; edge < 4; ++edge) {
        const int other = (held + 1 + edge / 2) % 3, free = 3 - held - other;
        Luminances point;
        point[held] = (*at)[held];
        point[other] = (*ends[edge % 2])[other];
        point[free] = -(plane[held] * point[held] + plane[other] * point[other]) / plane[free];
        if (!(point[free] > monitor.black[free] - kRounding && point[free] < monitor.full[free] + kRounding))
          continue;
        if (!start) {
          start = point;
        } else if (!AreNear(*start, point, kRounding)) {
          search.TryLine(*start, point);
          break;
        }
      }
    }
  return *search.Nearest();
}

NearestOnMonitor sfm_mon_proj_upon_gamut_bound_cl(const SFM_MON& monitor, ColorIn xyz) {
  constexpr double kRounding = 0.001;
  Search search(monitor, xyz);
  const Luminances &black = monitor.black, &full = monitor.full;
  for (const Luminances* const at : {&black, &full})
    for (int held = 0; held < 3; ++held) {
      const int first = held == 0 ? 1 : 0, second = 3 - held - first;
      const double rest = xyz[1] - (*at)[held];  // what the two others have to shine together
      const double low = std::max(black[first], rest - full[second]);
      const double high = std::min(full[first], rest - black[second]);
      if (high + kRounding <= low) continue;
      const auto point = [&](double luminance) {
        Luminances luminances;
        luminances[held] = (*at)[held];
        luminances[first] = luminance;
        luminances[second] = rest - luminance;
        return luminances;
      };
      search.TryLine(point(low), point(high));
    }
  // Darker than black or brighter than white.
  if (!search.Nearest()) search.TryPoint(xyz[1] > black[0] + black[1] + black[2] ? full : black);
  return *search.Nearest();
}
