/*
 * Turns measured dot gain, or a calibration name, into a function from percent to percent, and
 * derives inverses, byte tables and densities. For measured data the DotGain constructor does the
 * work once: it averages repeated steps, smooths them, sets the ends, removes falls and joins the
 * points by segments. Its At then only looks up a segment, with special cases for the ends and the
 * highlights. Nothing changes after construction, so copies of a curve share one object among
 * threads.
 */
#include "platform/curves/tonecurve.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <ranges>

#include "platform/curves/calibration/calvora_curve.h"

namespace {

// Inputs closer together are one measured step.
constexpr double kSameInput = 0.001;

struct Point {
  double x, y;
};
using Points = std::vector<Point>;

// Anything that is no number counts as `low`.
double Limit(double value, double low, double high) { return value > low ? std::min(value, high) : low; }

// Brings both numbers of a pair to percent within 0 to 100; any type but 0 is read as a density.
// Inputs within 0.001 of an end are moved onto it, so 99.9995 becomes 100 and FixEnds finds a
// measured end instead of adding its own.
Point MeasuredPoint(const DotGainData& data, const std::array<double, 2>& pair) {
  const auto percent = [&](double value, int type) {
    return Limit(type ? PercentFromDensity(value, data.maxDensity) : value, 0, 100);
  };
  const double x = percent(pair[0], data.leftMeasuredType);
  const double y = percent(pair[1], data.rightMeasuredType);
  if (x < kSameInput) return {0, y};
  if (100 - x < kSameInput) return {100, y};
  return {x, y};
}

// One point for each measured step, in rising order, with the mean of its outputs.
Points MeasuredPoints(const DotGainData& data) {
  Points measured;
  for (const auto& pair : data.pairs) measured.push_back(MeasuredPoint(data, pair));
  std::ranges::sort(measured, {}, &Point::x);

  Points points;
  for (auto first = measured.begin(); first != measured.end();) {
    // The distance is taken from the first input of the step, not from the previous one, so a long
    // chain of close inputs cannot melt into one: of 10, 10.0006 and 10.0012 the third starts a
    // new step. Points thus keep different inputs, which Segment::Chord needs for its division.
    const auto isNext = [&](const Point& point) { return point.x - first->x >= kSameInput; };
    const auto end = std::find_if(first, measured.end(), isNext);
    double sum = 0;
    for (const auto& point : std::ranges::subrange(first, end)) sum += point.y;
    points.push_back({first->x, sum / static_cast<double>(end - first)});
    first = end;
  }
  return points;
}

// Means of points that lie close together, each with their number.
struct Group {
  double x, y, count;
};
std::vector<Group> Grouped(const Points& points, double width) {
  std::vector<Group> groups;
  for (auto first = points.begin(); first != points.end();) {
    Group group{0, 0, 0};
    const double end = first->x + width;
    // The test for an empty group takes the first point in any case; without it a width lost in
    // rounding would loop forever.
    for (; first != points.end() && (group.count == 0 || first->x < end); ++first) {
      group.x += first->x;
      group.y += first->y;
      ++group.count;
    }
    groups.push_back({group.x / group.count, group.y / group.count, group.count});
  }
  return groups;
}

// Moves each output to the least-squares line through its neighbourhood, whose weights fall to 0 at `reach`.
// Straight courses and lone points stay.
Points Smoothed(const Points& points, double reach) {
  // So that a point never has more neighbours than a few hundred. Steps of a 256th, or wider, stay alone.
  constexpr double kGroupsPerReach = 260;
  const auto groups = Grouped(points, reach / kGroupsPerReach);
  Points smoothed = points;
  // Sums are taken from the groups, which hold the outputs as they were, so a point moved earlier
  // does not influence later ones.
  for (auto& [x, y] : smoothed) {
    const auto begin = std::ranges::upper_bound(groups, x - reach, {}, &Group::x);
    double w = 0, wx = 0, wy = 0, wxx = 0, wxy = 0;
    for (auto near = begin; near != groups.end() && near->x < x + reach; ++near) {
      // Distances count from the point itself, so the height of the fitted line at 0 is the
      // correction to y. With reach 10 and points (45, 40), (50, 56), (55, 60), the middle one has
      // weights 0.5, 1, 0.5, hence wy = -6, wxx = 25, wx = 0 and a determinant of 50: it moves by
      // 25 * -6 / 50 = -3 to 53.
      const double dx = near->x - x, dy = near->y - y;
      const double weight = near->count * (1 - std::abs(dx) / reach);
      w += weight;
      wx += weight * dx;
      wy += weight * dy;
      wxx += weight * dx * dx;
      wxy += weight * dx * dy;
    }
    const double determinant = w * wxx - wx * wx;
    // One group alone gives no line, only what rounding leaves.
    if (determinant > 1e-9 * w * wxx) y = Limit(y + (wxx * wy - wx * wxy) / determinant, 0, 100);
  }
  return smoothed;
}

// Afterwards there are at least two points, the first at input 0 and the last at 100, as Connect
// and Body need. Without measurements this leaves the identity. An end that was not measured is
// added even when keep0 or keep100 is off; these flags override one that was.
void FixEnds(Points& points, const DotGainData& data) {
  if (points.empty() || points.front().x > 0) points.insert(points.begin(), {0, 0});
  if (points.back().x < 100) points.push_back({100, 100});
  if (data.keep0) points.front().y = 0;
  if (data.keep100) points.back().y = 100;
}

// Replaces outputs that fall by their mean until none falls.
void MakeRising(Points& points) {
  struct Pool {
    double sum;
    std::size_t count;
    double Mean() const { return sum / static_cast<double>(count); }
  };
  std::vector<Pool> pools;
  for (const auto& point : points) {
    Pool pool{point.y, 1};
    // A new output joins every pool before it with a higher mean: 10, 30, 20, 22 first pools 30
    // and 20 to 25, then takes in 22, and gives 10, 24, 24, 24. Ends fixed at 0 and 100 are never
    // above or below their neighbours, so they keep their values.
    for (; !pools.empty() && pools.back().Mean() > pool.Mean(); pools.pop_back()) {
      pool.sum += pools.back().sum;
      pool.count += pools.back().count;
    }
    pools.push_back(pool);
  }
  auto point = points.begin();
  for (const auto& pool : pools)
    for (std::size_t i = 0; i < pool.count; ++i) (point++)->y = pool.Mean();
}

// The course between two points, with the slopes it has there. Between rising points it rises and never
// overshoots.
struct Segment {
  Point start, end;
  double startSlope, endSlope;

  double Chord() const { return (end.y - start.y) / (end.x - start.x); }

  double At(double x) const {
    const double chord = Chord();
    if (startSlope == chord && endSlope == chord) return Straight(x, chord);
    // A flat piece ends here, as the quotient below could become 0 / 0.
    if (!(chord > 0)) return start.y;
    const double t = (x - start.x) / (end.x - start.x), u = t * (1 - t);
    // The share of the rise done at t: 0 at the start, 1 at the end, with the given slopes there.
    // From (0, 0) to (10, 20) with slopes 4 and 1, x = 5 gives 1.5 / 2.25, so 13.33 where a
    // straight line has 10.
    const double part = (chord * t * t + startSlope * u) / (chord + (startSlope + endSlope - 2 * chord) * u);
    return Limit(start.y + (end.y - start.y) * part, start.y, end.y);
  }

 private:
  // The diagonal gives back its input to the last bit: tables made from it are truncated to bytes.
  double Straight(double x, double chord) const {
    if (start.x == start.y && end.x == end.y) return x;
    return Limit(start.y + (x - start.x) * chord, start.y, end.y);
  }
};

enum class Course { straight, rounded };

std::vector<Segment> Connect(const Points& points, Course course) {
  std::vector<Segment> segments;
  for (std::size_t i = 1; i < points.size(); ++i) {
    Segment segment{points[i - 1], points[i], 0, 0};
    // Slopes equal to the chord make At take its straight branch. In a rounded course the two
    // outermost slopes stay like this.
    segment.startSlope = segment.endSlope = segment.Chord();
    segments.push_back(segment);
  }
  if (course == Course::straight) return segments;

  for (std::size_t i = 1; i < segments.size(); ++i) {
    auto &left = segments[i - 1], &right = segments[i];
    const double across = Segment{left.start, right.end, 0, 0}.Chord();
    // Chords 1 and 3 over equal widths have 2 across both, so the joint gets slope 1 * 3 / 2 =
    // 1.5. A flat neighbour makes it 0, which keeps the course from overshooting there.
    const double slope = across > 0 ? left.Chord() * right.Chord() / across : 0;
    left.endSlope = right.startSlope = slope;
  }
  return segments;
}

class DotGain {
 public:
  explicit DotGain(const DotGainData& data)
      : minValue_(data.minValue),
        maxValue_(data.maxValue),
        zeroUpTo_(data.keep0 ? data.keep0Range : -1),
        keep100_(data.keep100 != 0) {
    Points points = MeasuredPoints(data);
    if (data.smoothingFactor > 0) points = Smoothed(points, data.smoothingFactor);
    FixEnds(points, data);
    MakeRising(points);
    // Segments need points that no longer fall, and AddBump reads the finished segments through
    // Body, so these steps keep their order.
    segments_ = Connect(points, data.optimize ? Course::rounded : Course::straight);
    if (data.bumpLeft) AddBump(data);
  }

  double At(double input) const {
    const double x = Limit(input, 0, 100);
    // The fixed ends come before the limits: with minValue 3 input 0 still gives 0, and with
    // maxValue 95 input 100 still gives 100. Solid is asked first, so it prints even when
    // keep0Range reaches 100.
    if (keep100_ && x == 100) return 100;
    if (x <= zeroUpTo_) return 0;
    return x < bump_.end.x ? bump_.At(x) : Body(x);
  }

 private:
  double Body(double x) const {
    // The search skips the first segment, so there is always one before its result; input 100
    // falls to the last.
    const auto next = std::ranges::upper_bound(segments_.begin() + 1, segments_.end(), x, {},
                                               [](const Segment& segment) { return segment.start.x; });
    return Limit(std::prev(next)->At(x), minValue_, maxValue_);
  }

  void AddBump(const DotGainData& data) {
    const double start = std::max(zeroUpTo_, 0.0), end = data.leftBumpRange;
    if (start >= end) return;
    // The bump meets the body at the same height and with about its slope, taken over the next
    // percent: for a range of 10, Body(11) - Body(10).
    const double joint = Body(end), slope = Body(std::min(end + 1, 100.0)) - joint;
    bump_ = {{start, minValue_}, {end, joint}, data.leftDerivativeValue, slope};
  }

  std::vector<Segment> segments_;
  Segment bump_{};  // ends at 0 when there is none
  double minValue_, maxValue_;
  double zeroUpTo_;  // below 0: no input is held at 0
  bool keep100_;
};

ToneCurve MakeCalibrationCurve(const std::string& name) {
  CCalibrationCurveParams params;
  const auto curve = std::make_shared<CCalvoraCurve>();
  if (params.Parse(name) != 0 || curve->Init(params) != 0) return {};
  // A default DotGainData has no calibration name, so this gives the exact identity and does not
  // come back here.
  if (params.IsLinear()) return MakeToneCurve({});
  return [curve](double input) { return Limit(100 * curve->GetY(Limit(input, 0, 100) / 100), 0, 100); };
}

}  // namespace

int ParseCalibrationName(std::string_view text, std::string& calibration) {
  const auto start = text.find('<');
  if (start == text.npos) return kNoCalibrationName;
  CCalibrationCurveParams params;
  if (const int error = params.Parse(text.substr(start))) return error;
  if (const int error = CCalvoraCurve().Init(params)) return error;
  // Written only on success; after an error the caller's text is as it was.
  calibration = params.GetText();
  return 0;
}

bool IsCalibrationName(std::string_view text) {
  std::string calibration;
  return ParseCalibrationName(text, calibration) != kNoCalibrationName;
}

ToneCurve MakeToneCurve(const DotGainData& data) {
  if (!data.calibration.empty()) return MakeCalibrationCurve(data.calibration);
  // The function holds a shared pointer, so copying a ToneCurve does not copy the segments.
  return [curve = std::make_shared<const DotGain>(data)](double input) { return curve->At(input); };
}

double InverseOf(const ToneCurve& curve, double output) {
  if (output >= 100) return 100;
  if (curve(0) >= output) return 0;
  // Throughout, `below` falls short of the output, and `reaches` attains it or is still 100. On a
  // plateau of 30 from input 20 to 40, asking for 30 closes in on 20. After 64 halvings the
  // interval is finer than a double can tell. The curve must not be empty.
  double below = 0, reaches = 100;
  for (int halvings = 0; halvings < 64; ++halvings) {
    const double middle = (below + reaches) / 2;
    (curve(middle) >= output ? reaches : below) = middle;
  }
  return reaches;
}

// In this order of operations: bytes come back from a truncated table only then.
double InputOf(std::size_t i, std::size_t n) {
  // A table of one entry, or none, has no step to divide by.
  return n > 1 ? static_cast<double>(i) * 100.0 / static_cast<double>(n - 1) : 0;
}

ByteTable MakeByteTable(const ToneCurve& curve) {
  // What only rounding keeps below a level has reached it.
  constexpr double kRounding = 1e-9;
  constexpr int kSolid = 255;
  ByteTable table;
  for (int code = 0; code <= kSolid; ++code) {
    // For the identity, code 128 may come out a hair under 128 and would be cut to 127 without
    // kRounding. A curve that halves its input turns 255 into 127.5, stored as 127.
    const double input = code * 100.0 / kSolid, printed = kSolid * (curve ? curve(input) : input) / 100;
    table[code] = static_cast<std::uint8_t>(Limit(printed + kRounding, 0, kSolid));
  }
  return table;
}

double PercentFromDensity(double density, double solid) {
  // The Murray-Davies formula: density 0.3 with solid 1.5 gives 100 * 0.499 / 0.968, about 51.5
  // percent. A solid of 0 would divide by 0.
  return 100 * (1 - std::pow(10, -density)) / (1 - std::pow(10, -solid));
}

double DensityFromPercent(double percent, double solid) {
  // The clamp keeps the logarithm's argument at 10^-solid or more, so it stays above 0 and 100
  // percent gives the solid density back.
  return -std::log10(1 - std::clamp(percent, 0.0, 100.0) / 100 * (1 - std::pow(10, -solid)));
}
