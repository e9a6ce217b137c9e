/*
 * Computes the squared distance from the origin to each triangle of a group, either to the whole
 * triangle or to the part that lies on a plane. Lanes of a vector can't branch apart, so both
 * functions work out every case for every triangle and pick by masks; lanes that aren't picked may
 * hold NaN or infinity. Highway compiles these functions for several instruction sets, and the
 * members at the end call the version that fits the processor.
 */
#include "platform/numeric/triangle_group.h"

#include <limits>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "platform/numeric/triangle_group_simd.cpp"
#include "hwy/foreach_target.h"
// After foreach_target.h, which includes this file once for every instruction set.
#include "hwy/highway.h"

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

using Tag = hn::CappedTag<float, TriangleGroup::kSize>;
using V = hn::Vec<Tag>;

struct Point {
  V x, y, z;
};

HWY_INLINE Point Load(const float (&corner)[3][TriangleGroup::kSize], size_t i) {
  // Load needs aligned addresses: corners is aligned to 64 bytes, and each axis fills 64.
  return {hn::Load(Tag(), corner[0] + i), hn::Load(Tag(), corner[1] + i), hn::Load(Tag(), corner[2] + i)};
}

HWY_INLINE Point Minus(const Point& a, const Point& b) {
  return {hn::Sub(a.x, b.x), hn::Sub(a.y, b.y), hn::Sub(a.z, b.z)};
}

HWY_INLINE V Dot(const Point& a, const Point& b) {
  return hn::MulAdd(a.x, b.x, hn::MulAdd(a.y, b.y, hn::Mul(a.z, b.z)));
}

// start + t * way
HWY_INLINE Point Along(const Point& start, V t, const Point& way) {
  return {hn::MulAdd(t, way.x, start.x), hn::MulAdd(t, way.y, start.y), hn::MulAdd(t, way.z, start.z)};
}

// part / whole, between 0 and 1 even if whole is 0.
HWY_INLINE V Share(V part, V whole) {
  const Tag d;
  // Keeps 0 / 0 from giving NaN: an edge without length gets share 0, so its start is the nearest
  // point.
  const V some = hn::Set(d, std::numeric_limits<float>::min());
  return hn::Min(hn::Max(hn::Div(part, hn::Max(whole, some)), hn::Zero(d)), hn::Set(d, 1));
}

HWY_INLINE V SquareToLine(const Point& start, const Point& way) {
  // From start 1, -1, 0 along 0, 4, 0, t is 4 / 16, the nearest point 1, 0, 0 and the square 1.
  const V t = Share(hn::Neg(Dot(start, way)), Dot(way, way));
  const Point nearest = Along(start, t, way);
  return Dot(nearest, nearest);
}

// Of the nearest points of the plane and of the three edges.
void FindDistances(TriangleGroup& group) {
  constexpr float kFlat = 1e-5f;  // below this the area is mostly rounding
  const Tag d;
  // The number of lanes is a power of two and at most kSize, so the steps end exactly there,
  // without a remainder.
  for (size_t i = 0; i < TriangleGroup::kSize; i += hn::Lanes(d)) {
    const Point a = Load(group.corners[0], i), b = Load(group.corners[1], i), c = Load(group.corners[2], i);
    const Point ab = Minus(b, a), ac = Minus(c, a);
    const V abab = Dot(ab, ab), abac = Dot(ab, ac), acac = Dot(ac, ac), aab = Dot(a, ab), aac = Dot(a, ac);
    const V area = hn::Sub(hn::Mul(abab, acac), hn::Mul(abac, abac));
    // The plane's nearest point is a + s * ab + t * ac, perpendicular to both edges; Cramer's rule
    // gives s = onB / area and t = onC / area. For a = -1, -1, 2, ab = 4, 0, 0 and ac = 0, 4, 0,
    // area is 256, onB and onC are 64, and the point is 0, 0, 2.
    const V onB = hn::Sub(hn::Mul(abac, aac), hn::Mul(acac, aab));
    const V onC = hn::Sub(hn::Mul(abac, aab), hn::Mul(abab, aac));
    const V onA = hn::Sub(area, hn::Add(onB, onC));
    // area is abab * acac times the squared sine of the angle at a, so this limit doesn't depend
    // on the triangle's size.
    const V flat = hn::Mul(hn::Set(d, kFlat), hn::Mul(abab, acac));
    const auto within = hn::And(hn::Gt(hn::Min(onA, hn::Min(onB, onC)), hn::Zero(d)), hn::Gt(area, flat));
    const Point foot = Along(Along(a, hn::Div(onB, area), ab), hn::Div(onC, area), ac);
    const V edges = hn::Min(SquareToLine(a, ab), hn::Min(SquareToLine(a, ac), SquareToLine(b, Minus(c, b))));
    hn::Store(hn::IfThenElse(within, Dot(foot, foot), edges), d, group.squares + i);
  }
}

// The plane cuts the two edges from the corner that it parts from the others.
void FindDistancesOnPlane(TriangleGroup& group, const float (&normal)[3], float height) {
  const Tag d;
  const Point up{hn::Set(d, normal[0]), hn::Set(d, normal[1]), hn::Set(d, normal[2])};
  const V offset = hn::Set(d, height), zero = hn::Zero(d);
  const auto choose = [](auto first, const Point& a, const Point& b) HWY_ATTR {
    return Point{hn::IfThenElse(first, a.x, b.x), hn::IfThenElse(first, a.y, b.y),
                 hn::IfThenElse(first, a.z, b.z)};
  };
  for (size_t i = 0; i < TriangleGroup::kSize; i += hn::Lanes(d)) {
    const Point a = Load(group.corners[0], i), b = Load(group.corners[1], i), c = Load(group.corners[2], i);
    const V atA = hn::Add(Dot(up, a), offset), atB = hn::Add(Dot(up, b), offset),
            atC = hn::Add(Dot(up, c), offset);
    // Only signs and ratios of these heights count, so the normal needn't have length 1. A corner
    // exactly on the plane counts as above it.
    const auto aUp = hn::Ge(atA, zero), bUp = hn::Ge(atB, zero), cUp = hn::Ge(atC, zero);
    const auto bAlone = hn::And(hn::Xor(aUp, bUp), hn::Xor(bUp, cUp));
    const auto cAlone = hn::And(hn::Xor(aUp, cUp), hn::Xor(bUp, cUp));
    const auto misses = hn::Not(hn::Or(hn::Xor(aUp, bUp), hn::Xor(aUp, cUp)));

    const Point alone = choose(bAlone, b, choose(cAlone, c, a));
    const Point second = choose(bAlone, a, b), third = choose(cAlone, a, c);
    const V atAlone = hn::IfThenElse(bAlone, atB, hn::IfThenElse(cAlone, atC, atA));
    const V atSecond = hn::IfThenElse(bAlone, atA, atB), atThird = hn::IfThenElse(cAlone, atA, atC);
    // The signs differ unless the plane misses, so the divisor isn't 0 in lanes that are kept:
    // heights 3 and -1 put the cut at 3 / 4 of the way.
    const V toSecond = hn::Div(atAlone, hn::Sub(atAlone, atSecond));
    const V toThird = hn::Div(atAlone, hn::Sub(atAlone, atThird));
    const Point start = Along(alone, toSecond, Minus(second, alone));
    const Point end = Along(alone, toThird, Minus(third, alone));
    const V far = hn::Set(d, std::numeric_limits<float>::infinity());
    hn::Store(hn::IfThenElse(misses, far, SquareToLine(start, Minus(end, start))), d, group.squares + i);
  }
}

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
HWY_EXPORT(FindDistances);
HWY_EXPORT(FindDistancesOnPlane);

void TriangleGroup::FindDistances() { HWY_DYNAMIC_DISPATCH(FindDistances)(*this); }

void TriangleGroup::FindDistancesOnPlane(const float (&normal)[3], float height) {
  HWY_DYNAMIC_DISPATCH(FindDistancesOnPlane)(*this, normal, height);
}
#endif
