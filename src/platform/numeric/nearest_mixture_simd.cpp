/*
 * Finds the row of a point matrix with the largest scalar product with a direction, which
 * Mixture::Nearest uses to choose its next corner. The kernel is built for each enabled
 * instruction set, and the member function picks one at run time. Each lane keeps its own best
 * distance and row; at the end the lanes are compared, then the rows that fill no whole vector.
 */
#include <limits>

#include "platform/numeric/nearest_mixture.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/nearest_mixture_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

// Of several that lie as far the first one, whatever the vectors hold.
Mixture::Farthest FindFarthest(const double* points, std::size_t count, const double* way) {
  const hn::ScalableTag<double> d;
  // Eigen stores this matrix column by column: with 5 rows, y starts at element 5 and z at element
  // 10.
  const double *const x = points, *const y = x + count, *const z = y + count;
  const auto wayX = hn::Set(d, way[0]), wayY = hn::Set(d, way[1]), wayZ = hn::Set(d, way[2]);
  const auto step = hn::Set(d, static_cast<double>(hn::Lanes(d)));
  // Row numbers are kept as doubles so that the mask of a comparison selects them, too.
  auto distances = hn::Set(d, -std::numeric_limits<double>::infinity()), numbers = hn::Zero(d),
       number = hn::Iota(d, 0);
  std::size_t i = 0;
  for (; i + hn::Lanes(d) <= count; i += hn::Lanes(d)) {
    const auto distance =
        hn::Add(hn::Mul(hn::LoadU(d, x + i), wayX),
                hn::Add(hn::Mul(hn::LoadU(d, y + i), wayY), hn::Mul(hn::LoadU(d, z + i), wayZ)));
    const auto isFarther = hn::Gt(distance, distances);
    distances = hn::IfThenElse(isFarther, distance, distances);
    numbers = hn::IfThenElse(isFarther, number, numbers);
    number = hn::Add(number, step);
  }
  HWY_ALIGN double ofLanes[hn::MaxLanes(d)], numbersOfLanes[hn::MaxLanes(d)];
  hn::Store(distances, d, ofLanes);
  hn::Store(numbers, d, numbersOfLanes);
  Mixture::Farthest farthest{0, -std::numeric_limits<double>::infinity()};
  const auto compare = [&](Eigen::Index point, double distance) {
    // Lanes don't follow the order of rows: lane 1 may hold row 5 and lane 2 row 2, equally far,
    // and row 2 has to win.
    if (distance > farthest.distance || (distance == farthest.distance && point < farthest.point))
      farthest = {point, distance};
  };
  for (std::size_t lane = 0; lane < hn::Lanes(d); ++lane)
    compare(static_cast<Eigen::Index>(numbersOfLanes[lane]), ofLanes[lane]);
  // Added in the same order as in the vectors, since another rounding could decide a tie
  // differently.
  for (; i < count; ++i)
    compare(static_cast<Eigen::Index>(i), x[i] * way[0] + (y[i] * way[1] + z[i] * way[2]));
  return farthest;
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {
HWY_EXPORT(FindFarthest);
}

Mixture::Farthest Mixture::FindFarthest(const Points& points, const Eigen::Vector3d& way) {
  return HWY_DYNAMIC_DISPATCH(FindFarthest)(points.data(), static_cast<std::size_t>(points.rows()),
                                            way.data());
}
#endif
