#include "separation/gamut_map.h"

#include <Eigen/Core>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>
#include <utility>

#include "library/tlibrary.h"
#include "platform/numeric/lab_surface.h"
#include "separation/modified_lab.h"
#include "separation/txyz2devmethod.h"

// Of what is missed on dark paper less than half is seen.
TGamutMapFocus::TGamutMapFocus(const TLibrary& library, const TXYZ2DevMethod& method)
    : method_(method),
      modified_(ModifiedLab::Of(library)),
      labSpace_(method.GetLabSpace()),
      remains_(method.IsOnDarkPaper() ? 0.2 : 0.12),
      tolerance_(method.IsOnDarkPaper() ? 0.15 : 0.05) {
  white_ = ToModLHC(std::array{100.0, 0.0, 0.0}).L;
  black_ = ToModLHC(method.GetBlackPoint(labSpace_)).L;
  if (!(white_ > black_)) return;

  for (const auto& lhc : method.GetHueBoundary(labSpace_)) {
    std::array<double, 3> lab;
    TLabSpace::LHCToLab(lhc, lab);
    ring_.push_back(ToModLHC(lab));
  }
  if (ring_.empty()) return;
  lowestSlope_ = std::numeric_limits<double>::infinity();
  for (const LHC& cusp : ring_)
    if (cusp.C > 0) lowestSlope_ = std::min(lowestSlope_, (cusp.L - black_) / cusp.C);

  std::ranges::stable_sort(ring_, {}, &LHC::H);
  constexpr double kTurn = 2 * std::numbers::pi;
  const LHC first = ring_.front(), last = ring_.back();
  ring_.insert(ring_.begin(), {last.L, last.H - kTurn, last.C});
  ring_.push_back({first.L, first.H + kTurn, first.C});

  // From one mixture of two inks to the next it is less than half that gap. Wider ones lie between inks that
  // were never printed together; and others, with an ink missing between them, print next to greys.
  constexpr double kWidestGap = kTurn / 12, kLeastChroma = 30;
  hasAllHues_ = std::ranges::adjacent_find(ring_, [](const LHC& one, const LHC& next) {
                  return next.H - one.H > kWidestGap || next.C < kLeastChroma;
                }) == ring_.end();
}

TGamutMapFocus::LHC TGamutMapFocus::ToModLHC(ColorIn lab) const {
  std::array<double, 3> colour;
  modified_->LabToModLab(lab, colour);
  TLabSpace::LabToLHC(colour, colour);
  return {colour[0], colour[1], colour[2]};
}

void TGamutMapFocus::ToXYZ(const LHC& colour, ColorOut xyz) const {
  std::array<double, 3> lab{colour.L, colour.H, colour.C};
  TLabSpace::LHCToLab(lab, lab);
  modified_->ModLabToLab(lab, lab);
  labSpace_.LabToXYZ(lab, xyz);
}

std::array<double, 3> TGamutMapFocus::ToLab(const LHC& colour) const {
  std::array<double, 3> lab;
  ToXYZ(colour, lab);
  labSpace_.XYZToLab(lab, lab);
  return lab;
}

TGamutMapFocus::LHC TGamutMapFocus::CuspAtHue(double hue) const {
  const auto after = std::ranges::upper_bound(ring_.begin() + 1, ring_.end() - 1, hue, {}, &LHC::H);
  const LHC &a = *(after - 1), &b = *after;
  const double t = (hue - a.H) / (b.H - a.H);
  return {std::lerp(a.L, b.L, t), hue, std::lerp(a.C, b.C, t)};
}

// Colours darker than any ink of their chroma start lighter, or they would all become black.
TGamutMapFocus::LHC TGamutMapFocus::StartPoint(const LHC& colour) const {
  constexpr double kOfSlope = 0.5, kKept = 0.2;
  const double darkest = black_ + kOfSlope * lowestSlope_ * colour.C;
  return {darkest > colour.L ? std::lerp(darkest, colour.L, kKept) : colour.L, colour.H, colour.C};
}

// How flat the gamut is above a hue, from 0 to 1: as over yellow, where the way to the axis would lose most
// of the chroma for a little more lightness. From twice the chroma of the purest colour it would lose as much
// over steeper sides, as those of cyan on brown board.
double TGamutMapFocus::FlatnessOver(const LHC& cusp, double chroma) const {
  constexpr double kFlat = 0.25, kSteep = 0.7, kSteepFromAfar = 1.1;
  const double slope = (white_ - cusp.L) / cusp.C;
  const double far = chroma > cusp.C ? std::min(chroma / cusp.C - 1, 1.0) : 0;
  const double steep = std::lerp(kSteep, kSteepFromAfar, far * far * (3 - 2 * far));
  return std::clamp((steep - slope) / (steep - kFlat), 0.0, 1.0);
}

// The lightness at which the line from a colour to its focus meets the neutral axis: at most half the way
// from the purest colour's to that of white or black. Colours lighter than the paper would lose even more
// lightness there: the nearer they are to having the bare paper as the nearest colour of their hue, the
// nearer to its lightness is the end.
double TGamutMapFocus::EndOnAxis(const LHC& start) const {
  constexpr double kLeast = 5, kFarAbove = 5, kFarBelow = 2.5;
  const LHC cusp = CuspAtHue(start.H);
  const double focus = white_ - black_ < 2 * kLeast ? (white_ + black_) / 2
                                                    : std::clamp(cusp.L, black_ + kLeast, white_ - kLeast);
  const double above = start.L - focus, half = std::abs((above >= 0 ? white_ : black_) - focus);
  const double behind = (above >= 0 ? kFarAbove : kFarBelow) * half * half;  // times the cusp's chroma
  const double onAxis = above * behind / (behind + start.C * cusp.C);
  const double end = focus + std::clamp(onAxis, -half / 2, half / 2);
  if (start.L <= white_) return end;
  const double lighter = (start.L - white_) * std::max(white_ - cusp.L, 0.0), purer = start.C * cusp.C;
  return lighter < purer ? std::lerp(end, white_, lighter / purer) : white_;
}

namespace {

// Small amounts of ink that come with a colour from far outside are noise to the eye.
void CleanUpInks(std::span<double> device, double depth) {
  constexpr double kFrom = 20, kFull = 50;           // of the depth
  constexpr double kNoInk = 0.2, kMuchInk = 0.5;     // of the largest amount
  constexpr double kNone = 0.02, kUnchanged = 0.05;  // what becomes no ink, and what stays
  const double most = 1 - std::ranges::min(device);
  const double strength = std::clamp((depth - kFrom) / (kFull - kFrom), 0.0, 1.0) *
                          std::clamp((most - kNoInk) / (kMuchInk - kNoInk), 0.0, 1.0);
  const double low = kNone * strength, high = kUnchanged * strength;
  for (double& value : device) {
    const double ink = 1 - value;
    if (ink < low) {
      value = 1;
    } else if (ink < high) {
      value = 1 - ink * (ink - low) / (high - low);
    }
  }
}

// The part of a way, from 0 to 1, that is enough to come to the edge from there.
double FindLongest(double length, double difference) {
  constexpr double kLongest = 3;  // times the difference
  return std::min(1.0, kLongest * difference / length);
}

}  // namespace

// Goes from a colour that misses the gamut by `difference` to its edge; the way ends inside, after `length`.
// `look` answers the difference at a part of the way, from 0 to 1, and what it looked at last is the result.
// False when it answers nothing. `lookAhead` tells for the colour that was looked at last, outside, where the
// way comes to the edge if that goes on as flat as it is next to this colour.
//
// Methods miss some colours among their own by a little, too: a small difference isn't worth a long way.
template <class Look, class LookAhead>
bool TGamutMapFocus::GoToEdge(double length, double difference, const Look& look,
                              const LookAhead& lookAhead) const {
  // As far as the gamut is convex, looking ahead doesn't lead too far. Where it does, the edge is near there,
  // or small differences count as none.
  constexpr int kMostSteps = 100;
  double outside = 0, inside = FindLongest(length, difference), excess = difference - remains_,
         straight = lookAhead(0);
  bool isInside = false;  // as far as is known of the end
  int tooFar = 0;         // steps, one after the other
  for (int i = 0; i < kMostSteps && (inside - outside) * length > tolerance_; ++i) {
    const bool isOnWay = straight > outside && straight < inside, isEnd = !isOnWay && !isInside;
    double next = inside;
    if (tooFar > 1) {
      next = (outside + inside) / 2;
    } else if (isOnWay && tooFar == 0) {
      next = straight;
    } else if (!isEnd) {
      next = std::lerp(outside, inside, excess / (excess + remains_));
    }
    const std::optional<double> found = look(next);
    if (!found) return false;
    const double left = *found - remains_;
    if (std::abs(left) <= tolerance_ && !isEnd) return true;
    if (left <= tolerance_) {
      tooFar += !isEnd;
      isInside = true;
      inside = next;
    } else if (isEnd) {
      break;
    } else {
      outside = next;
      excess = left;
      straight = lookAhead(next);
      tooFar = 0;
    }
  }
  return true;
}

// Where the side is that flat, a colour gives up as much lightness as it misses, again and again.
template <class Reach>
bool TGamutMapFocus::GiveUpLightness(LHC& colour, double& missed, const Reach& reach) const {
  constexpr int kMostSteps = 4;
  const LHC cusp = CuspAtHue(colour.H);
  const double flatness = FlatnessOver(cusp, colour.C);
  double share = flatness;
  for (int step = 0; step < kMostSteps && missed > remains_; ++step, share *= flatness) {
    const double less = share * std::clamp(colour.L - cusp.L, 0.0, missed);
    if (less < tolerance_) break;
    colour.L -= less;
    const std::optional<double> left = reach(colour);
    if (!left) return false;
    missed = *left;
  }
  return true;
}

// Where a way comes near to the plane that touches the gamut at what is printed for a colour on it.
template <class At>
double TGamutMapFocus::MeetPlane(ColorIn touched, double way, const At& at) const {
  constexpr int kSteps = 4;
  constexpr double kBeside = 0.02, kNever = 1;
  const auto from = [&](double place) -> Eigen::Vector3d {
    const auto lab = ToLab(at(place));
    return Eigen::Vector3d::Map(lab.data()) - Eigen::Vector3d::Map(touched.data());
  };
  const Eigen::Vector3d across = from(way).normalized();
  const auto apart = [&](double place) { return from(place).dot(across) - remains_; };
  double before = way, last = way + kBeside, apartBefore = apart(before);
  for (int step = 0; step < kSteps; ++step) {
    const double now = apart(last), fall = (apartBefore - now) / (last - before);
    if (!(fall > 0)) return kNever;
    before = std::exchange(last, last + now / fall);
    apartBefore = now;
    if (!(last > way && last < kNever) || std::abs(last - before) < kBeside * kBeside) break;
  }
  return last;
}

// The end of a way, as samples tell it. They are as wrong there as at the colour from which it comes, for
// which `printed` is the nearest one.
template <class At>
std::optional<double> TGamutMapFocus::FindEdge(double longest, ColorIn printed, const At& at) const {
  constexpr int kParts = 4;  // it is bent in Lab
  const LabSurface* const surface = method_.GetSurface();
  if (!surface) return std::nullopt;
  std::array<double, 3> wrong{};
  const auto find = [&](double way) {
    const auto lab = ToLab(at(way));
    LabSurface::Colour colour;
    for (int axis = 0; axis < 3; ++axis) colour[axis] = static_cast<float>(lab[axis] - wrong[axis]);
    return colour;
  };
  LabSurface::Found nearest{std::numeric_limits<float>::infinity()};
  if (!surface->FindNearest(find(0), nullptr, nearest)) return std::nullopt;
  for (int axis = 0; axis < 3; ++axis) wrong[axis] = printed[axis] - nearest.lab[axis];
  auto from = find(0);
  for (int part = 0; part < kParts; ++part) {
    const auto to = find(longest * (part + 1) / kParts);
    if (const auto place = surface->FindFirst(from, to)) return longest * (part + *place) / kParts;
    from = to;
  }
  return longest < 1 ? std::optional(longest) : std::nullopt;
}

bool TGamutMapFocus::MapColour(const TMap& options, ColorIn xyz, std::span<double> device,
                               double& distance) const {
  if (distance >= -remains_) return true;
  if (ring_.empty()) return false;

  TMap nearest = options;
  nearest.backProjection = kToNearest;
  nearest.gamutMapping = TQor::GamutMapping::Default;
  std::vector<double> found(device.begin(), device.end());
  // Answers by how much the inks miss it.
  const auto reach = [&](const LHC& colour) -> std::optional<double> {
    std::array<double, 3> target;
    ToXYZ(colour, target);
    double remains;
    return method_.Convert(nearest, target, found, remains) ? std::optional(-remains) : std::nullopt;
  };

  std::array<double, 3> lab;
  labSpace_.XYZToLab(xyz, lab);
  const LHC colour = ToModLHC(lab);
  LHC start = StartPoint(colour);
  const double lightness = start.L;
  std::optional<double> missed = start.L == colour.L ? -distance : reach(start);
  if (!missed || !GiveUpLightness(start, *missed, reach)) return false;
  if (missed > remains_) {
    // A little steeper, the way meets a flat side sooner.
    constexpr double kSteeper = 3;
    const double end = EndOnAxis(start) - std::min(lightness - start.L, kSteeper);
    const auto at = [&](double way) {
      return LHC{std::lerp(start.L, end, way), start.H, start.C * (1 - way)};
    };
    const double length = std::hypot(start.L - end, start.C);
    std::array<double, 3> touched;
    const auto isTouched = [&] { return method_.ToLab(found, touched); };
    const auto lookAhead = [&](double way) { return isTouched() ? MeetPlane(touched, way, at) : 1; };
    const auto look = [&](double way) { return missed = reach(at(way)); };
    const double longest = FindLongest(length, *missed);
    if (const auto edge = isTouched() ? FindEdge(longest, touched, at) : std::nullopt) {
      if (!look(*edge)) return false;
    } else if (!GoToEdge(length, *missed, look, lookAhead)) {
      return false;
    }
  }

  CleanUpInks(found, -distance);
  std::ranges::copy(found, device.begin());
  distance = -*missed;
  return true;
}
