#include "inklimit/total_ink.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>

#include "inklimit/fitted_curve.h"
#include "inklimit/single_inks.h"

namespace {

constexpr double kSolid = 255, kPercent = 2.55;
enum Ink { kCyan, kMagenta, kYellow, kBlack };
// The version from which extra inks count as they print, and black isn't cut twice.
constexpr int kNewRules = 6;

// Where black begins to take the place of grey, while the total is low.
constexpr double kBlackStart = 102;
// From this black on colours are dark enough to need no rule of their own.
constexpr double kEnoughBlack = 76.5;

// How much of cyan, magenta and yellow goes for each level of black.
double GreyReplacedBy(double black) {
  static const auto& levels = *new auto([] {
    constexpr std::array kBlackOfGrey{0.0, 0.15, 0.28, 0.4, 0.5, 0.65, 0.75, 0.85, 0.95, 0.99, 1.0};
    std::vector<CurvePoint> points;
    for (std::size_t i = 0; i < kBlackOfGrey.size(); ++i)
      points.push_back({kBlackOfGrey[i], static_cast<double>(i) / 10});
    return *FitAndSampleCurve(points, 256, kSolid);
  }());
  return levels[static_cast<std::size_t>(std::clamp(black, 0.0, kSolid))];
}

struct Spread {
  double mean, deviation;
};
Spread SpreadOf(std::span<const double, 4> inks) {
  const double mean = (inks[kCyan] + inks[kMagenta] + inks[kYellow]) / 3;
  return {mean, std::hypot(mean - inks[kCyan], mean - inks[kMagenta], mean - inks[kYellow])};
}

double Sum(std::span<const double> inks) { return std::accumulate(inks.begin(), inks.end(), 0.0); }

double FadeWithBlack(double black) { return std::max(0.0, 1 - black / kEnoughBlack); }

}  // namespace

TotalInk::TotalInk(const InkLimitValues& values, const SingleInks& singleInks)
    : singleInks_(singleInks),
      version_(values.version),
      total_(values.total * kPercent),
      secondaries_(values.secondaries / 200),
      mostBlack_(values.singleLimits[kBlack] * kSolid) {
  if (values.reach && values.singleLimits.size() == 4) surface_.emplace(*values.reach);
}

void TotalInk::ApplyTotalInkLimit(std::span<double> inks) const {
  if (surface_) surface_->ReduceToMeasuredSurface(inks);
  for (double& ink : inks) ink *= kSolid;
  const Inks first = inks.first<4>();
  const double black = first[kBlack];
  if (inks.size() == 4) {
    constexpr double kHighTotal = 725.75;
    const double start = total_ > kHighTotal ? kSolid - black : (1 - black / kSolid) * kBlackStart;
    ReduceToTable(first, {.total = total_, .blackStart = start, .extraBlack = ExtraBlackFor(first)});
  } else {
    const double total = std::floor(LeaveRoom(inks.subspan(4)));
    const double start = BlackStartBesideExtraInks(total, std::round(black));
    ReduceToTable(first, {.total = total, .blackStart = start, .extraBlack = 0});
  }
  for (double& ink : inks) ink /= kSolid;
}

// Dark greys lose so much ink to a low total that they need more black to stay dark.
double TotalInk::ExtraBlackFor(Inks inks) const {
  constexpr double kMost = 102, kFrom = 663, kUntil = 765, kGrey = 15, kColour = 50, kDark = kSolid / 2;
  const auto [mean, deviation] = SpreadOf(inks);
  const double lowTotal = std::clamp((kUntil - total_) / (kUntil - kFrom), 0.0, 1.0);
  const double colour = std::clamp((deviation - kGrey) / (kColour - kGrey), 0.0, 1.0);
  const double grey = 0.5 + 0.5 * std::cos(std::numbers::pi * colour);
  const double dark = std::max(0.0, (mean - kDark) / kDark);
  return kMost * lowTotal * grey * dark * FadeWithBlack(inks[kBlack]);
}

// With a high total black takes only the place of what would be too much. Extra inks leave less of it, and
// then black has to begin earlier. It does so little by little.
double TotalInk::BlackStartBesideExtraInks(double total, double black) const {
  constexpr double kHighTotal = 713, kEnough = 816, kBlend = 103;
  const double most = std::floor(std::min(total_, kEnough));
  const double room = total >= most ? 1 : std::max(0.0, (total - kSolid) / (most - kSolid));
  const double early = (1 - black / kSolid) * kBlackStart * room;
  const double late = total_ > kHighTotal ? std::clamp(1 - (most - total) / kBlend, 0.0, 1.0) : 0;
  return std::lerp(early, kSolid - black, late);
}

double TotalInk::Printed(std::size_t ink, double amount) const {
  const double share = amount / kSolid;
  // Former versions mixed up ink and paper here. What was stored with them still converts so.
  const double printed =
      version_ >= kNewRules ? singleInks_.Printed(ink, share) : 1 - singleInks_.Printed(ink, 1 - share);
  return kSolid * printed;
}

// What extra inks leave of the total for the first four. When that is too little, they give some back.
double TotalInk::LeaveRoom(std::span<double> extraInks) const {
  constexpr double kNoInk = 0.001, kLeastRoom = 280.5;
  if (std::ranges::max(extraInks) <= kNoInk) return total_;
  double printed = 0;
  for (std::size_t i = 0; i < extraInks.size(); ++i) printed += Printed(4 + i, extraInks[i]);
  const double least = std::min(kLeastRoom, total_);
  if (total_ - printed >= least) return total_ - printed;
  for (double& ink : extraInks) ink *= (total_ - least) / printed;
  return least;
}

void TotalInk::ReduceToTable(Inks inks, const Rule& rule) const {
  const auto colours = inks.first<3>();
  const double grey = std::round(std::ranges::min(colours));
  if (grey > rule.blackStart) {
    constexpr double kFadeIn = 25;  // levels of grey; at once, black would jump
    const double tooMuch = std::max(0.0, 3 * kSolid + mostBlack_ - rule.total);
    const double black = std::floor((grey - rule.blackStart) * tooMuch / (3 * kSolid) + 0.5);
    const double extraBlack = rule.extraBlack * std::min(1.0, (grey - rule.blackStart) / kFadeIn);
    for (double& colour : colours) colour = std::max(0.0, colour - GreyReplacedBy(black));
    inks[kBlack] =
        std::clamp(inks[kBlack] + black + extraBlack, 0.0, version_ >= kNewRules ? kSolid : mostBlack_);
  }
  const double sum = Sum(inks), sumOfColours = sum - inks[kBlack];
  if (sum > rule.total && sumOfColours > 0) {
    const double scale = std::max(0.0, rule.total - inks[kBlack]) / sumOfColours;
    for (double& colour : colours) colour *= scale;
  }
  ShapeSecondaries(inks);
}

// Two colours without the third are limited by themselves.
void TotalInk::ShapeSecondaries(Inks inks) const {
  if (secondaries_ >= 1) return;
  constexpr double kFarthest = 2601;
  struct Sector {
    Ink first, second, missing;
  };
  constexpr std::array<Sector, 3> kSectors{
      {{kCyan, kMagenta, kYellow}, {kYellow, kCyan, kMagenta}, {kYellow, kMagenta, kCyan}}};
  for (const auto& [first, second, missing] : kSectors) {
    double &a = inks[first], &b = inks[second];
    const double c = inks[missing];
    if (a <= c || b <= c) continue;
    const std::array turned{(a - c) * std::numbers::sqrt2 / 2, b * std::numbers::sqrt2 / 2,
                            (a + c) * std::numbers::sqrt2 / 2};
    const double mean = Sum(turned) / 3;
    double distance = 0;
    for (const double value : turned) distance += (value - mean) * (value - mean);
    const double share = std::max(0.0, 1 - distance / kFarthest) * FadeWithBlack(inks[kBlack]);
    const double less = mean * (1 - secondaries_) * share;
    a = std::max(0.0, a - less);
    b = std::max(0.0, b - less);
    return;
  }
}
