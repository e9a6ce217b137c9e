/*
 * Turns measured ramps of single inks into tone curves, and judges whether a press still needs new
 * ones. FindInkRamps and MakeRampChart translate between charts and ramps. MatchRamp and
 * EqualizeRamp both cut the ramp at the end of the ink: the first looks up where it comes nearest
 * to wanted colours, the second spaces its colours evenly. Both read the result out at fixed
 * inputs by ReadCurve. CheckRamp compares the solid, the hue and then the tones with their
 * tolerances.
 */
#include "refinement/linearisation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "cgats/ramps.h"
#include "inklimit/ink_end.h"
#include "platform/colour/labspace.h"
#include "platform/colour/tcgats.h"
#include "platform/curves/end_with_solid.h"
#include "platform/curves/tonecurve.h"
#include "platform/numeric/geometry.h"

using TQor::InkSetInk;
using Status = TQor::TLinearizationChannelStatus;

namespace {

// Step 0 is the paper and the last one the solid.
constexpr std::size_t kSteps = std::tuple_size_v<InkRamp>;

// Where between two colours the one nearest to another lies, from 0 to 1.
double SegmentParameter(const LabColour& colour, const LabColour& start, const LabColour& end) {
  // The projection onto the line from start to end, as a share of its length. Colours beyond an
  // end get that end, and two equal ends give 0 instead of a division by zero.
  double along = 0, length = 0;
  for (std::size_t i = 0; i < colour.size(); ++i) {
    along += (colour[i] - start[i]) * (end[i] - start[i]);
    length += (end[i] - start[i]) * (end[i] - start[i]);
  }
  return length > 0 ? std::clamp(along / length, 0.0, 1.0) : 0;
}

LabColour Between(const LabColour& start, const LabColour& end, double part) {
  return {std::lerp(start[0], end[0], part), std::lerp(start[1], end[1], part),
          std::lerp(start[2], end[2], part)};
}

// The steps of the ramp as far as more ink is still worth it, the paper included. The span points
// into `ramp`, which has to outlive it.
std::span<const LabColour> UpToEnd(const InkRamp& ramp) {
  std::vector<Tone> tones;
  for (std::size_t step = 1; step < kSteps; ++step)
    tones.push_back({PercentOfStep(step), Distance(ramp[0], ramp[step])});
  // The division counts in steps, and an end between two steps includes the upper one: 3.4 steps
  // give 1 + 4 = 5 colours.
  const double steps = FindInkEnd(tones, kWorthOfSolid).amount / PercentOfStep(1);
  return std::span(ramp).first(1 + static_cast<std::size_t>(std::ceil(steps)));
}

// The percentage at which the ramp comes nearest to a colour.
double FindNearest(std::span<const LabColour> ramp, const LabColour& colour) {
  // The search goes along the segments between the steps, so the result may lie between two of
  // them. Of equally near places the one with the least ink wins.
  double nearest = 0, least = Distance(ramp[0], colour);
  for (std::size_t step = 1; step < ramp.size(); ++step) {
    const double part = SegmentParameter(colour, ramp[step - 1], ramp[step]);
    const double distance = Distance(Between(ramp[step - 1], ramp[step], part), colour);
    if (distance >= least) continue;
    least = distance;
    nearest = std::lerp(PercentOfStep(step - 1), PercentOfStep(step), part);
  }
  return nearest;
}

// A ramp differs smoothly from the wanted one, whatever the course of both. So the difference of each step
// becomes that of a straight line through its neighbourhood.
std::vector<LabColour> WithoutNoise(std::span<const LabColour> measured, std::span<const LabColour> wanted) {
  constexpr int kReach = 8;  // steps
  const int steps = static_cast<int>(measured.size());
  std::vector<LabColour> ramp(steps);
  for (int step = 0; step < steps; ++step) {
    double weights = 0, distances = 0, squares = 0;
    LabColour sum{}, slope{};
    // The weight falls from 8 at the step itself to 1 at seven steps away and would be 0 at eight,
    // so it makes no difference that the upper bound leaves that one out.
    for (int near = std::max(0, step - kReach); near < std::min(steps, step + kReach); ++near) {
      const int distance = near - step;
      const double weight = kReach - std::abs(distance);
      weights += weight;
      distances += weight * distance;
      squares += weight * distance * distance;
      for (std::size_t i = 0; i < sum.size(); ++i) {
        // `wanted` is twice as fine as the ramp: step 10 belongs to its value 20. It has to reach
        // at least twice as far as the last measured step.
        const double difference = measured[near][i] - wanted[2 * near][i];
        sum[i] += weight * difference;
        slope[i] += weight * distance * difference;
      }
    }
    // The height of the weighted least-squares line at the step itself. Where the neighbourhood is
    // symmetric, `distances` is 0 and this is the weighted mean; near the ends the slope makes up
    // for the missing side. The line takes at least two steps.
    for (std::size_t i = 0; i < sum.size(); ++i)
      ramp[step][i] = wanted[2 * step][i] +
                      (squares * sum[i] - distances * slope[i]) / (weights * squares - distances * distances);
  }
  return ramp;
}

// So far of it as `end`, with the digits that files keep.
std::vector<double> ReadCurve(const ToneCurve& curve, double end = 100) {
  constexpr double kDigits = 1e6;
  std::vector<double> values;
  // The part of the curve up to `end` is stretched over all inputs, so the last value is what the
  // curve gives at `end`.
  for (std::size_t i = 0; i < kCurveValues; ++i)
    values.push_back(std::round(curve(InputOf(i, kCurveValues) * end / 100) * kDigits) / kDigits);
  return values;
}

}  // namespace

std::optional<std::vector<InkRamp>> FindInkRamps(const TCgats& measured, int inks) {
  // The chart has to hold every step of each ink; one missing step gives nothing for all inks.
  const auto found = ReadRamps(measured, inks, PercentOfStep(1));
  if (!found) return std::nullopt;
  std::vector<InkRamp> ramps(inks);
  for (int ink = 0; ink < inks; ++ink) {
    const auto& patches = found->inks[ink];
    // All ramps share one paper, which ReadRamps keeps apart from the patches; that's why patch 0
    // is step 1.
    ramps[ink][0] = found->paper;
    for (std::size_t step = 1; step < kSteps; ++step) {
      // Amounts are compared exactly, and the size first, since it guards the access. A patch
      // between two steps shifts the following ones and also ends the search.
      if (step > patches.size() || patches[step - 1].amount != PercentOfStep(step)) return std::nullopt;
      ramps[ink][step] = patches[step - 1].lab;
    }
  }
  return ramps;
}

TCgats MakeRampChart(std::span<const InkRamp> ramps) {
  TCgats::Lists lists;
  for (std::size_t ink = 0; ink < ramps.size(); ++ink)
    for (std::size_t step = 0; step < kSteps; ++step) {
      // A new row starts with zeros, so only this ink is printed. The paper appears once for each
      // ink.
      lists.device.emplace_back(ramps.size())[ink] = PercentOfStep(step);
      lists.lab.emplace_back(ramps[ink][step].begin(), ramps[ink][step].end());
    }
  return TCgats(lists);
}

std::vector<double> MeasureToneCurve(const InkRamp& ramp) {
  std::vector<double> curve;
  for (const LabColour& step : ramp) curve.push_back(Distance(ramp[0], step));
  // The farthest step becomes 100, which needn't be the solid: distances of 0, 30, 60 and 50 give
  // 0, 50, 100 and 83.3. If no step differs from the paper, the curve is 0 throughout.
  const double farthest = std::ranges::max(curve);
  for (double& value : curve) value = farthest > 0 ? value / farthest * 100 : 0;
  return curve;
}

std::vector<double> MakeEvenCurve(double end) { return ReadCurve(MakeToneCurve({}), end); }

std::vector<double> MatchRamp(const InkRamp& measured, std::span<const LabColour> wanted,
                              double solidTolerance) {
  // Noise is taken out after the cut, so steps beyond the end of the ink don't bend the last ones.
  const std::vector<LabColour> ramp = WithoutNoise(UpToEnd(measured), wanted);
  DotGainData data{.keep100 = 0};
  // For each wanted tone, the ink that comes nearest to its colour on this ramp.
  for (std::size_t i = 0; i < wanted.size(); ++i)
    data.pairs.push_back({InputOf(i, wanted.size()), FindNearest(ramp, wanted[i])});
  std::vector<double> curve = ReadCurve(MakeToneCurve(data));
  // The last colour here is that of the end of the ink, not of the full solid, so the curve gets
  // the percentage of that step.
  if (Distance(ramp.back(), wanted.back()) < solidTolerance)
    EndWithSolid(curve, PercentOfStep(ramp.size() - 1));
  return curve;
}

std::vector<double> EqualizeRamp(const InkRamp& measured, double belowSolid) {
  const auto ramp = UpToEnd(measured);
  std::vector<double> lengths{0};
  // The way through the colours, step by step, rather than the distance from the paper; it can't
  // shrink where a ramp turns back.
  for (std::size_t step = 1; step < ramp.size(); ++step)
    lengths.push_back(lengths.back() + Distance(ramp[step - 1], ramp[step]));
  DotGainData data{.keep100 = 0};
  // Equal parts of the input shall cover equal parts of the way: a step reached after 30 of 50
  // gets the input 60. A ramp without any length adds no pairs, which avoids dividing by zero.
  for (std::size_t step = 0; step < ramp.size() && lengths.back() > 0; ++step)
    data.pairs.push_back({lengths[step] / lengths.back() * 100, PercentOfStep(step)});
  const ToneCurve curve = MakeToneCurve(data);
  // The curve is read only up to the input that gives this much less than full ink, so a
  // `belowSolid` of 5 aims at 95 percent for the end.
  return ReadCurve(curve, belowSolid > 0 ? InverseOf(curve, 100 - belowSolid) : 100);
}

namespace {

// The conversion puts hue before chroma. Hue is an angle in radians, as GetHueDifference relies
// on.
struct Shade {
  explicit Shade(const LabColour& lab) {
    std::array<double, 3> lhc;
    TLabSpace::LabToLHC(lab, lhc);
    lightness = lhc[0], hue = lhc[1], chroma = lhc[2];
  }
  double lightness, hue, chroma;
};

// By how much a solid is too weak, as it shows in the ink: dark ones get lighter, yellow gets duller. Others
// differ in both.
double GetSolidDifference(InkSetInk ink, const LabColour& measured, const LabColour& wanted) {
  using enum InkSetInk;
  const Shade is(measured), shouldBe(wanted);
  const double lighter = is.lightness - shouldBe.lightness, duller = shouldBe.chroma - is.chroma;
  if (ink == Yellow) return duller;
  // A single difference keeps its sign, so a black darker than wanted stays below any positive
  // tolerance. Two are joined by their length: 3 lighter and 4 duller make 5.
  return ink == Black || ink == Blue || ink == Violet ? lighter : std::hypot(lighter, duller);
}

// Over the darker half of the ramp.
double GetHueDifference(const InkRamp& measured, const InkRamp& wanted) {
  constexpr std::size_t kFirst = 25;
  double sum = 0;
  for (std::size_t step = kFirst; step < kSteps; ++step) {
    const Shade is(measured[step]), shouldBe(wanted[step]);
    // The remainder takes the short way round the circle: hues of 0.1 and 6.2 differ by about
    // 0.18, not 6.1. Times the chroma this is roughly a distance in colour, so hue counts little
    // in near greys.
    sum += std::abs(std::remainder(is.hue - shouldBe.hue, 2 * std::numbers::pi)) * is.chroma;
  }
  return sum / (kSteps - 1 - kFirst);
}

// Whether values are near enough to each other, in the mean and each.
class Deviations {
 public:
  // Deviations are taken as sizes without a sign, and the mean needs at least one.
  void Add(double deviation) {
    sum_ += deviation;
    largest_ = std::max(largest_, deviation);
    ++count_;
  }
  double GetMean() const { return sum_ / count_; }
  double GetLargest() const { return largest_; }

 private:
  double sum_ = 0, largest_ = 0;
  int count_ = 0;
};

bool HasChanged(const InkRamp& measured, const InkRamp& previous, TQor::DifferenceFunction difference) {
  // The mean finds a small shift of the whole ramp, such as 0.6 at all steps; the largest finds a
  // single step that is off by more than 3.
  constexpr double kMean = 0.5, kLargest = 3;
  Deviations deviations;
  for (std::size_t step = 0; step < kSteps; ++step)
    deviations.Add(
        std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(previous[step], measured[step], difference)));
  return deviations.GetMean() > kMean || deviations.GetLargest() > kLargest;
}

bool ChangesInk(std::span<const double> curve) {
  constexpr double kMean = 1, kLargest = 3, kEnd = 1;  // percent of ink
  Deviations deviations;
  for (std::size_t i = 0; i < curve.size(); ++i)
    deviations.Add(std::abs(curve[i] - InputOf(i, curve.size())));
  // The end has a limit of its own, stricter than that of other values: a curve that ends at 98.5
  // counts as a change even if all else is straight.
  return std::abs(100 - curve.back()) >= kEnd || deviations.GetMean() >= kMean ||
         deviations.GetLargest() >= kLargest;
}

}  // namespace

Status CheckRamp(const InkRamp& measured, const RampCheck& check) {
  // The first failure decides, so hue and curve aren't looked at once the solid is out of
  // tolerance.
  if (GetSolidDifference(check.ink, measured.back(), check.wanted.back()) > check.solidTolerance)
    return Status::SolidOutOfTolerance;
  if (GetHueDifference(measured, check.wanted) > check.hueTolerance) return Status::HueOutOfTolerance;
  // With a previous ramp only the drift since then matters; `curve` is read only without one, and
  // then asks whether it would alter the inks noticeably.
  const bool needsCurve =
      check.previous ? HasChanged(measured, *check.previous, check.difference) : ChangesInk(check.curve);
  return needsCurve ? Status::NeedsRelinearization : Status::InTolerance;
}
