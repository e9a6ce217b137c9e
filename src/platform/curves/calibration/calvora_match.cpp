/*
 * Finds curve parameters by trying them out: each candidate is built into a whole curve, measured
 * against the points and kept if its error is smaller. The start set, made valid first, lends
 * every candidate its minimum, maximum, keep0 and keep100. Points are filtered and sorted into
 * highlights, middle and shadows, which decides between a search of letters and numbers alone and
 * one that fits the middle first and then the ends around it. Searches compare errors under the
 * exponent of the mode; the winner is measured again with exponent 2, so that the error handed out
 * is a root mean square.
 */
#include "platform/curves/calibration/calvora_match.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "platform/curves/calibration/calvora_curve.h"
#include "platform/files/paths.h"
#include "platform/text/numbers.h"

namespace {

// An end segment of the curve reaches inwards at least to 0.24 or 0.76, where its search for a
// junction begins. Points between these two therefore say most about letter and number.
constexpr double kHighlightEnd = 0.24, kMiddle = 0.5, kShadowStart = 0.76;
constexpr double kTolerance = 0.0001;  // of inputs, and what a candidate must be better by
constexpr double kInterpolated = 0.5;  // the weight of points that nobody measured

// Points in rising order. Of two with the same input the first one counts.
class PointMap {
 public:
  auto begin() const { return points_.begin(); }
  auto end() const { return points_.end(); }
  bool empty() const { return points_.empty(); }
  std::size_t size() const { return points_.size(); }

  // The search begins one tolerance to the left, so a near duplicate on either side is found and
  // the new point dropped. With 0.5 stored, 0.50005 is dropped and 0.5002 goes in.
  void Insert(const CalibrationPoint& point) {
    const auto next = std::ranges::lower_bound(points_, point.x - kTolerance, {}, &CalibrationPoint::x);
    if (next == points_.end() || next->x > point.x + kTolerance) points_.insert(next, point);
  }
  // Points already here win over those of the other map, so the order of merging decides which of
  // two near duplicates counts.
  void Insert(const PointMap& others) {
    for (const auto& point : others) Insert(point);
  }

 private:
  std::vector<CalibrationPoint> points_;
};

// The inputs of a and b must differ, or this divides by zero. An x outside them is extrapolated.
double OnLine(const CalibrationPoint& a, const CalibrationPoint& b, double x) {
  return a.y + (x - a.x) * (b.y - a.y) / (b.x - a.x);
}

// Squares are the rule, and std::pow would take most of the time of a match.
double Power(double base, double exponent) { return exponent == 2 ? base * base : std::pow(base, exponent); }

// The power mean of the weighted deviations between two inputs. Without a point there it is the deviation
// halfway between the nearest points outside.
double CurveError(const PointMap& points, const CCalvoraCurve& curve, double exponent,
                  ValueRange<double> inputs, double keep0) {
  double sum = 0;
  int count = 0;
  // The weight is applied before the power: with exponent 2 a weight of 2 counts fourfold.
  const auto add = [&](const CalibrationPoint& point) {
    sum += Power(std::abs(point.y - curve.GetY(point.x)) * point.weight, exponent);
    ++count;
  };
  // Until a point is found outside the range, the curve's own ends stand in as its neighbours. The
  // loop relies on rising order: the first point beyond the range is the nearest one, and the last
  // below it likewise.
  CalibrationPoint below{keep0, curve.GetY(keep0)}, above{1, curve.GetY(1)};
  for (const auto& point : points) {
    if (point.x > inputs.high) {
      above = point;
      break;
    }
    if (point.x < inputs.low)
      below = point;
    else
      add(point);
  }
  // Neighbours (0.2, 0.18) and (0.8, 0.75) give the one point (0.5, 0.465) with weight 1. It also
  // keeps the count below from being zero.
  if (count == 0) add({(below.x + above.x) / 2, (below.y + above.y) / 2});
  // Deviations of 0.01 and 0.03 with exponent 2 give the root of 0.0005, about 0.022. Higher
  // exponents let the largest deviation dominate.
  return std::pow(std::abs(sum / count), 1 / exponent);
}

// The candidate with the least error. A later one must be clearly better.
template <class Attempt>
std::optional<CalibrationMatch> BestOf(ValueRange<char> letters, ValueRange<int> numbers,
                                       const Attempt& attempt) {
  std::optional<CalibrationMatch> best;
  for (char letter = letters.low; letter <= letters.high; ++letter)
    for (int number = numbers.low; number <= numbers.high; ++number) {
      const std::optional<CalibrationMatch> match = attempt(letter, number);
      // Near ties stay with the earlier letter and the lower number. The comparison is with the
      // stored best, so small gains add up: after 0.0200, 0.01995 is passed over but 0.01985 is
      // taken.
      if (match && (!best || match->error < best->error - kTolerance)) best = match;
    }
  return best;
}

template <class T>
ValueRange<T> Near(T centre, double reach, ValueRange<T> limits) {
  // The centre must lie within the limits and the reach must not be negative, or the range comes
  // out empty. 'B' with reach 3 gives 'A' to 'E'.
  return {static_cast<T>(std::max<double>(limits.low, centre - reach)),
          static_cast<T>(std::min<double>(limits.high, centre + reach))};
}

constexpr ValueRange<double> kEverywhere{0, 1};
constexpr auto kLetters = CCalibrationCurveParams::GetLetterRange();
constexpr auto kNumbers = CCalibrationCurveParams::GetNumberRange();

// The start set, or as much of it as makes a valid one.
CCalibrationCurveParams ValidStart(const CCalibrationCurveParams& start) {
  CCalibrationCurveParams valid = start;
  const auto isValid = [&valid](char letter, int number, double minimum, double maximum,
                                const FlexibleValues& flexible) {
    return valid.Validate(letter, number, minimum, maximum) == 0 && valid.SetFlexible(flexible) == 0;
  };
  const double minimum = start.GetMinimum(), maximum = start.GetMaximum();
  const FlexibleValues flexible = start.IsFlexible() ? start.GetFlexible() : FlexibleValues{};
  // Gives up step by step what is refused: first letter and number, then minimum and maximum, at
  // last the flexible values. The first success ends the chain and leaves its values in the set. A
  // linear start goes straight to the plain E50.
  const bool found =
      !start.IsLinear() && (isValid(start.GetLetter(), start.GetNumber(), minimum, maximum, flexible) ||
                            isValid('E', 50, minimum, maximum, flexible) || isValid('E', 50, 0, 1, flexible));
  if (!found) isValid('E', 50, 0, 1, {});
  return valid;
}

class CCalvoraMatch {
 public:
  explicit CCalvoraMatch(const CCalibrationCurveParams& start)
      : start_(ValidStart(start)), flexible_(start_.GetFlexible()) {}

  std::optional<CalibrationMatch> Match(std::span<const CalibrationPoint> points, double mode,
                                        ValueRange<double> inputs) const;

 private:
  struct Regions;
  struct ShapeSearch {
    bool highlight, shadow;
    bool fine = false;  // over all codes of the highlights
  };

  std::optional<CalibrationMatch> SimpleMatch(const PointMap& measured, double exponent) const;
  std::optional<CalibrationMatch> FullMatch(Regions& regions, double mode) const;
  std::optional<CalibrationMatch> FitShapes(const PointMap& points, const CCalibrationCurveParams& candidate,
                                            ShapeSearch search, double exponent) const;
  std::optional<CalibrationMatch> Evaluate(const PointMap& points, const CCalibrationCurveParams& candidate,
                                           double exponent, ValueRange<double> inputs) const;
  CCalibrationCurveParams Candidate(char letter, int number, const FlexibleValues& flexible) const;

  CalibrationPoint Start() const { return {flexible_.keep0, start_.GetMinimum(), 1}; }
  // Just before the solid, when that prints fully in any case.
  CalibrationPoint End() const {
    return {flexible_.keep100 < 1 ? 1 : 1 - kTolerance, start_.GetMaximum(), 1};
  }
  void AddEnds(PointMap& points) const;

  // Must stay declared before flexible_, which is initialised from it.
  CCalibrationCurveParams start_;
  FlexibleValues flexible_;
};

// The points by the part of the curve that they say something about.
struct CCalvoraMatch::Regions {
  // lastMiddle copies firstMiddle and so has to be declared after it. Both begin halfway between
  // the ends, so a single middle point at 0.6 moves lastMiddle there while firstMiddle stays at
  // the halfway point.
  Regions(const CalibrationPoint& start, const CalibrationPoint& end)
      : lastHighlight(start),
        firstMiddle{(start.x + end.x) / 2, (start.y + end.y) / 2},
        lastMiddle(firstMiddle),
        firstShadow(end) {}

  void Insert(const CalibrationPoint& point);
  void FillMiddle();

  PointMap highlight, middle, shadow;
  // Where the parts meet; as long as no point has come, the ends and the middle of the whole curve.
  CalibrationPoint lastHighlight, firstMiddle, lastMiddle, firstShadow;
};

void CCalvoraMatch::Regions::Insert(const CalibrationPoint& point) {
  const auto raise = [&point](CalibrationPoint& last) {
    if (point.x - last.x > kTolerance) last = point;
  };
  const auto lower = [&point](CalibrationPoint& first) {
    if (first.x - point.x > kTolerance) first = point;
  };
  // Such a point enters all three parts and moves their borders too: one at 0.9 can make
  // lastHighlight 0.9.
  const bool everywhere = point.weight > 1;
  const bool isHighlight = point.x <= kHighlightEnd, isShadow = point.x >= kShadowStart;
  if (everywhere || isHighlight) {
    highlight.Insert(point);
    raise(lastHighlight);
  }
  if (everywhere || isShadow) {
    shadow.Insert(point);
    lower(firstShadow);
  }
  if (everywhere || (!isHighlight && !isShadow)) {
    middle.Insert(point);
    lower(firstMiddle);
    raise(lastMiddle);
  }
}

// With too few points the middle gets some on the straight lines between its neighbours.
void CCalvoraMatch::Regions::FillMiddle() {
  constexpr std::size_t kEnough = 3;
  const auto interpolate = [this](const CalibrationPoint& a, const CalibrationPoint& b, double x) {
    // Computed before the insertion, because a and b may refer to points inside the middle, which
    // an insertion can move.
    const CalibrationPoint point{x, OnLine(a, b, x), kInterpolated};
    middle.Insert(point);
    return point;
  };
  // With highlights up to (0.1, 0.08) and the halfway point (0.5, 0.5), the point at 0.24 gets
  // 0.227. The borders move to the new points, so that the one at 0.5 is then drawn between them.
  if (middle.size() < kEnough) {
    if (firstMiddle.x != lastHighlight.x)
      firstMiddle = interpolate(lastHighlight, firstMiddle, kHighlightEnd);
    if (lastMiddle.x != firstShadow.x) lastMiddle = interpolate(lastMiddle, firstShadow, kShadowStart);
    if (middle.size() < kEnough && lastMiddle.x != firstMiddle.x)
      interpolate(lastMiddle, firstMiddle, kMiddle);
  }
  // Even with enough points, the middle gets a value at 0.5 when it has points on both sides;
  // Insert drops it if one is there already.
  const auto above = std::ranges::upper_bound(middle, kMiddle, {}, &CalibrationPoint::x);
  if (above != middle.begin() && above != middle.end()) interpolate(*above, *std::prev(above), kMiddle);
}

std::optional<CalibrationMatch> CCalvoraMatch::Match(std::span<const CalibrationPoint> points, double mode,
                                                     ValueRange<double> inputs) const {
  constexpr double kLastSimpleMode = 10;
  if (points.empty()) return std::nullopt;
  PointMap measured;
  Regions regions(Start(), End());
  for (auto [x, y, weight] : points) {
    // At or below keep0 and from 1 on the output doesn't depend on letter, number or shapes.
    // Written as a negation, the test also leaves out inputs that are not numbers.
    if (!(x > flexible_.keep0 && x < 1 && inputs.Holds(x))) continue;
    const CalibrationPoint point{x, y, std::max(weight, 1.0)};
    measured.Insert(point);
    regions.Insert(point);
  }
  // A point above weight 1 is in all three parts and counts three times, so one alone can open the
  // way to the full match, while two ordinary points cannot.
  const std::size_t count = regions.highlight.size() + regions.middle.size() + regions.shadow.size();
  const bool hasEnds = !regions.highlight.empty() || !regions.shadow.empty();
  return mode > kLastSimpleMode && count > 2 && hasEnds ? FullMatch(regions, mode)
                                                        : SimpleMatch(measured, mode);
}

std::optional<CalibrationMatch> CCalvoraMatch::SimpleMatch(const PointMap& measured, double exponent) const {
  if (measured.empty()) return CalibrationMatch{start_, 0};
  PointMap points = measured;
  AddEnds(points);
  // One point cannot tell letters apart, so the letter of the start stays and only the number is
  // searched.
  const ValueRange<char> own{start_.GetLetter(), start_.GetLetter()};
  const FlexibleValues withoutShapes{.keep0 = flexible_.keep0, .keep100 = flexible_.keep100};
  const auto best = BestOf(measured.size() == 1 ? own : kLetters, kNumbers, [&](char letter, int number) {
    return Evaluate(points, Candidate(letter, number, withoutShapes), exponent, kEverywhere);
  });
  return Evaluate(points, best ? best->params : start_, 2, kEverywhere);
}

std::optional<CalibrationMatch> CCalvoraMatch::FullMatch(Regions& regions, double mode) const {
  // Mode 32 gives exponent 2 and reach 2, so up to five letters by five numbers; mode 12 gives
  // reach 0, the best pair alone. A limit that cannot be read as a number counts as 0.
  const double exponent = std::fmod(mode, 10);
  const std::string limit = lognam("CVCALC_FITPOWERMODE_MAX");
  std::string_view digits = limit;
  const int furthest = limit.empty() ? 5 : ScanNumber<int>(digits).value_or(0);
  const double reach = std::max(0.0, std::min<double>(std::trunc(mode / 10) - 1, furthest));

  regions.FillMiddle();
  const auto byMiddle = BestOf(kLetters, kNumbers, [&](char letter, int number) {
    return Evaluate(regions.middle, Candidate(letter, number, flexible_), exponent,
                    {kHighlightEnd, kShadowStart});
  });
  CCalibrationCurveParams best = byMiddle ? byMiddle->params : start_;

  // The middle goes in first, so its points, interpolated ones included, stay when another part
  // has the same input.
  PointMap points = regions.middle;
  points.Insert(regions.highlight);
  points.Insert(regions.shadow);
  AddEnds(points);
  // An end without points keeps the shape code of the start in this search.
  const ShapeSearch measuredEnds{!regions.highlight.empty(), !regions.shadow.empty()};
  const auto shaped =
      BestOf(Near(best.GetLetter(), reach, kLetters), Near(best.GetNumber(), reach, kNumbers),
             [&](char letter, int number) {
               return FitShapes(points, Candidate(letter, number, flexible_), measuredEnds, exponent);
             });
  if (shaped) best = shaped->params;
  if (start_.IsShapeOn(CurveEnd::highlight))
    if (const auto fine = FitShapes(points, best, {true, true, true}, exponent)) best = fine->params;
  if (start_.IsShapeOn(CurveEnd::shadow)) {
    const auto shadow = FitShapes(points, best, {false, true}, exponent);
    // Both errors come from the same points and exponent over the whole curve, so they can be
    // compared.
    if (shadow && shaped && shadow->error <= shaped->error) best = shadow->params;
  }
  return Evaluate(points, best, 2, kEverywhere);
}

std::optional<CalibrationMatch> CCalvoraMatch::FitShapes(const PointMap& points,
                                                         const CCalibrationCurveParams& candidate,
                                                         ShapeSearch search, double exponent) const {
  // Candidate() leaves a refusal in the set; stopping here saves trying every code in vain.
  if (candidate.GetError() != 0) return std::nullopt;
  FlexibleValues flexible = candidate.GetFlexible();
  const auto find = [&](int FlexibleValues::*shape, ValueRange<int> codes, ValueRange<double> inputs) {
    std::optional<double> least;
    // Copied at each call, so the search of the shadows starts from the highlight code just found.
    FlexibleValues tried = flexible;
    for (int code = codes.low; code <= codes.high; ++code) {
      tried.*shape = code;
      const auto match =
          Evaluate(points, Candidate(candidate.GetLetter(), candidate.GetNumber(), tried), exponent, inputs);
      // Equal errors keep the lower code. If no code gives a curve, the candidate's own code
      // stays.
      if (!match || (least && match->error >= *least)) continue;
      least = match->error;
      flexible.*shape = code;
    }
  };
  // Coarse code 47 reaches 4/9 of the way inwards with steepness 0.75; fine code 14476 stands for
  // 44/99 and 76/99. A fine search builds 10000 curves, a coarse one 100.
  constexpr ValueRange<int> kCoarse{0, 99}, kFine{10000, 19999};
  // With these codes the highlights end by 0.49 and the shadows begin no earlier than 0.51. Each
  // end can thus be judged on its own half, and the codes are tried one end after the other
  // instead of in all pairs.
  if (search.highlight)
    find(&FlexibleValues::highlight, search.fine ? kFine : kCoarse, {0, search.shadow ? kMiddle : 1});
  if (search.shadow) find(&FlexibleValues::shadow, kCoarse, {search.highlight ? kMiddle : 0, 1});
  return Evaluate(points, Candidate(candidate.GetLetter(), candidate.GetNumber(), flexible), exponent,
                  kEverywhere);
}

// Nothing for parameters without a curve.
std::optional<CalibrationMatch> CCalvoraMatch::Evaluate(const PointMap& points,
                                                        const CCalibrationCurveParams& candidate,
                                                        double exponent, ValueRange<double> inputs) const {
  CCalvoraCurve curve;
  if (curve.Init(candidate) != 0) return std::nullopt;
  const double error = CurveError(points, curve, exponent, inputs, flexible_.keep0);
  // Also false for an error that is not a number, which would otherwise upset the comparisons of
  // the searches.
  return error >= 0 ? std::optional(CalibrationMatch{candidate, error}) : std::nullopt;
}

CCalibrationCurveParams CCalvoraMatch::Candidate(char letter, int number,
                                                 const FlexibleValues& flexible) const {
  // Results are not checked here: a refused set carries its error along, and Evaluate then gives
  // nothing for it.
  CCalibrationCurveParams candidate = start_;
  candidate.Validate(letter, number, start_.GetMinimum(), start_.GetMaximum());
  candidate.SetFlexible(flexible);
  return candidate;
}

void CCalvoraMatch::AddEnds(PointMap& points) const {
  // The order matters, since the first of two near inputs counts: with keep0 at 0, (0, 0)
  // displaces Start(), and End() displaces (1, 1). Measured points already there displace them
  // all.
  for (const CalibrationPoint& point : {CalibrationPoint{0, 0}, Start(), End(), CalibrationPoint{1, 1}})
    points.Insert(point);
}

}  // namespace

std::optional<CalibrationMatch> MatchCalibrationCurve(std::span<const CalibrationPoint> points,
                                                      const CCalibrationCurveParams& start, double mode) {
  // Wider than the inputs Match accepts anyway, so this range leaves out nothing more.
  return MatchCalibrationCurveInRange(points, start, mode, {-0.01, 1.01});
}

std::optional<CalibrationMatch> MatchCalibrationCurveInRange(std::span<const CalibrationPoint> points,
                                                             const CCalibrationCurveParams& start,
                                                             double mode, ValueRange<double> inputs) {
  return CCalvoraMatch(start).Match(points, mode, inputs);
}
