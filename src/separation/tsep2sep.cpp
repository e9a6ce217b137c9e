#include "separation/tsep2sep.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "platform/numeric/cluster_group.h"
#include "platform/numeric/finite.h"
#include "platform/parallel/parallel_for.h"
#include "separation/ink_refinement.h"
#include "separation/txyz2devmethod.h"

namespace {

using Vector = Eigen::Vector3d;
using InkVector = Eigen::Vector4d;
using Slopes = Eigen::Matrix<double, 3, InkGrid::kInks>;
using Plane = std::array<double, 4>;
constexpr Plane kNoPlane{};
constexpr double kAnywhere = std::numeric_limits<double>::infinity();

double Distance(ColorIn a, ColorIn b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }

InkGrid::Inks Between(const InkGrid::Inks& a, const InkGrid::Inks& b, double way) {
  InkGrid::Inks inks;
  for (int i = 0; i < InkGrid::kInks; ++i) inks[i] = std::lerp(a[i], b[i], way);
  return inks;
}

// A search ends close to where an ink is missing or solid. Pure colours stay pure, and nothing jumps.
double WithoutTrace(double value) {
  constexpr double kTrace = 0.001;
  const double fromEnd = std::min(value, 1 - value);
  const double kept = std::clamp(2 * (fromEnd - kTrace), 0.0, fromEnd);
  return value < 0.5 ? kept : 1 - kept;
}

// On which the answer for a colour beyond the inks has to lie. A lightness that no ink has becomes the
// nearest.
Plane PlaneFor(ColorIn lab, int backProjection, double darkest, double lightest) {
  constexpr double kInside = 1e-3;
  switch (backProjection) {
    case kKeepHue:
      if (lab[1] == 0 && lab[2] == 0) return {0, 1, 0, 0};
      return {0, -lab[2], lab[1], 0};
    case kKeepLightness:
      return {1, 0, 0, -std::max(std::min(lab[0], lightest - kInside), darkest + kInside)};
    default:
      return kNoPlane;
  }
}

// Nothing unless the slice has a colour nearer than `limit`, which becomes how near it is.
std::optional<InkGrid::Inks> Project(const InkGrid::Slice& slice, ColorIn lab, const Plane& plane,
                                     double& limit) {
  std::array<double, InkGrid::kInks - 1> others;
  const auto distance = slice.colours->InterpolateWithin(lab, plane, limit, others);
  if (!distance) return std::nullopt;
  limit = -*distance;
  InkGrid::Inks inks;
  for (int i = 0, other = 0; i < InkGrid::kInks; ++i)
    inks[i] = i == slice.ink ? slice.value : others[other++];
  return inks;
}

// How the inks can change together while the colour stays. Zero when inks are alike.
InkVector LineOf(const Slopes& slopes) {
  constexpr double kAlike = 1e-9;
  const auto volume = [&](int a, int b, int c) {
    return slopes.col(a).dot(slopes.col(b).cross(slopes.col(c)));
  };
  const InkVector line(volume(1, 2, 3), -volume(0, 2, 3), volume(0, 1, 3), -volume(0, 1, 2));
  const double length = line.norm();
  return length > kAlike ? InkVector(line / length) : InkVector(InkVector::Zero());
}

// Follows the line to where one ink is as wanted, or as near to it as the limits of all inks allow. A line
// that misses them is followed to where it comes close.
InkVector Follow(const InkVector& line, const InkVector& start, int ink, double wanted, const InkVector& low,
                 const InkVector& high) {
  constexpr double kStays = 1e-9;
  double from = -kAnywhere, to = kAnywhere;
  for (int i = 0; i < InkGrid::kInks; ++i) {
    if (std::abs(line[i]) < kStays) continue;
    const auto [first, last] = std::minmax({(low[i] - start[i]) / line[i], (high[i] - start[i]) / line[i]});
    from = std::max(from, first);
    to = std::min(to, last);
  }
  double way = std::abs(line[ink]) < kStays ? 0 : (wanted - start[ink]) / line[ink];
  way = from > to ? (from + to) / 2 : std::clamp(way, from, to);
  return (start + way * line).cwiseMax(low).cwiseMin(high);
}

}  // namespace

TSep2Sep::TSep2Sep(const TXYZ2DevMethod& process, int black, std::unique_ptr<const InkGrid> grid)
    : process_(process), black_(black), grid_(std::move(grid)) {
  struct Place {
    int ink, level;
  };
  std::vector<Place> places;
  const int levels = grid_->GetLevels();
  for (int level = 0; level < levels; ++level) places.push_back({black, level});
  for (int ink = 0; ink < InkGrid::kInks; ++ink)
    for (const int level : {0, levels - 1})
      if (ink != black) places.push_back({ink, level});

  slices_.resize(places.size());
  const auto make = [&](int first, int end) {
    for (int i = first; i < end; ++i) slices_[i] = grid_->MakeSlice(places[i].ink, places[i].level);
    return 0;
  };
  TQor::ParallelFor(make, static_cast<int>(places.size()), 1);
  blackLevels_ = std::span(slices_).first(levels);
  rim_ = {&blackLevels_.back(), &blackLevels_.front()};
  for (const Slice& slice : std::span(slices_).subspan(levels)) rim_.push_back(&slice);
  surface_ = grid_->MakeSurface(rim_);
  corners_ = grid_->LabsOf(surface_);
  darkest_ = std::ranges::min_element(blackLevels_, {}, &Slice::darkest)->darkest;
  lightest_ = std::ranges::max_element(blackLevels_, {}, &Slice::lightest)->lightest;
}

TSep2Sep::~TSep2Sep() = default;

std::unique_ptr<const TSep2Sep> TSep2Sep::Make(const TXYZ2DevMethod& process, int blackChannel,
                                               int gridLevels) {
  // With fewer levels, colours at the rim of the gamut count as outside. More of them find nothing better,
  // since the process itself has the last word.
  constexpr int kFewest = 9, kMost = 17;
  auto grid = InkGrid::Make(process, std::clamp(gridLevels, kFewest, kMost));
  if (!grid) return nullptr;
  return std::unique_ptr<const TSep2Sep>(new TSep2Sep(process, blackChannel, std::move(grid)));
}

std::optional<double> TSep2Sep::Convert(ColorIn lab, const Black& black, int backProjection,
                                        std::span<double> device) const {
  constexpr double kMet = 0.1, kStep = 1;
  if (!AllFinite(lab)) return std::nullopt;
  KnownEnds* const known = KnownEnds::inUse_;
  const bool isKept = known && (known->found_.empty() || std::ranges::equal(known->lab_, lab));
  const auto ends =
      isKept ? FindAllEnds(lab, backProjection, *known) : FindEnds(lab, black.wanted, backProjection);
  if (!ends) return std::nullopt;
  bool isReached = ends->isReached;
  const double least = ends->least[black_], most = ends->most[black_];
  const double value = std::clamp(std::clamp(black.wanted, most, least), black.low, black.high);
  Black request = black;
  Inks inks;
  if (value > least || value < most) {
    inks = BeyondEnd(value > least ? ends->least : ends->most, value, lab, backProjection);
    request.wanted = value;
    isReached = false;
  } else {
    inks = Between(ends->most, ends->least, least > most ? (value - most) / (least - most) : 0);
  }
  const Colour target = isReached ? Colour{lab[0], lab[1], lab[2]} : grid_->At(inks).lab;
  const Inks start = inks;
  auto printed = Refine(target, request, inks);
  if (!printed) return std::nullopt;
  const double missed = Distance(*printed, target);
  if (missed <= (isReached ? kMet : kStep)) {
    std::ranges::transform(inks, device.begin(), WithoutTrace);
    return Distance(*printed, lab);
  }
  const Inks found = std::exchange(inks, start);
  if (RefineCarefully(target, {value, black.low, black.high}, inks) > missed) inks = found;
  std::ranges::transform(inks, device.begin(), WithoutTrace);
  if (!process_.ToLab(device, *printed)) return std::nullopt;
  // Some processes print in steps.
  const double distance = Distance(*printed, lab);
  return isReached && distance < kStep ? 0 : distance;
}

bool TSep2Sep::IsInGamut(ColorIn lab) const {
  return std::ranges::any_of(rim_, [&](const Slice* slice) { return slice->colours->IsInside(lab); });
}

std::optional<TSep2Sep::Ends> TSep2Sep::FindEnds(ColorIn lab, double wanted, int backProjection) const {
  // Colours beyond the inks come one after the other: on the way to the nearest of a hue, and from point to
  // point of a table. What is known of the last one says that others around it are beyond them, too, and how
  // near the inks come at least. That changes no answer.
  thread_local Beyond last;
  constexpr double kRounding = 0.01;
  const bool isKnown = last.inks == number_;
  if (!isKnown || Distance(last.lab, lab) >= last.distance - kRounding)
    if (const auto ends = FindEndsOfReached(lab, wanted)) return ends;
  // Above a hollow of the surface the nearest colour jumps from side to side. That of the hull around it
  // moves as steadily as the colour, and lies so near that hardly anything is left to jump.
  Colour aim{lab[0], lab[1], lab[2]};
  if (backProjection == kToNearest)
    Vector::Map(aim.data()) = Mixture::Nearest(corners_, Vector::Map(lab.data())).Of(corners_);
  const auto found =
      FindNearest(aim, backProjection, isKnown ? Distance(last.nearest, aim) + kRounding : kAnywhere);
  if (!found) return std::nullopt;
  if (backProjection == kToNearest)
    last = {number_, {lab[0], lab[1], lab[2]}, Distance(lab, aim), found->lab};
  const Inks nearest = grid_->InksOf(*found);
  return Ends{nearest, nearest, false};
}

std::optional<TSep2Sep::Ends> TSep2Sep::FindAllEnds(ColorIn lab, int backProjection, KnownEnds& known) const {
  for (const auto& found : known.found_)
    if (found.inks == this && found.backProjection == backProjection) return found.ends;
  const auto ends = FindEnds(lab, kAnywhere, backProjection);
  if (!ends) return std::nullopt;
  std::ranges::copy(lab, known.lab_.begin());
  known.found_.push_back({this, backProjection, *ends});
  return ends;
}

// When the inks that print a colour are changed so that it stays the same, sooner or later one of them comes
// to its end, on either side. Ends beyond the black wanted are as good as the last ones. Nothing for colours
// beyond the inks.
std::optional<TSep2Sep::Ends> TSep2Sep::FindEndsOfReached(ColorIn lab, double wanted) const {
  constexpr double kTouches = 0.001;
  // What touches none of them is told sooner by the surface than by one after the other.
  std::optional<Inks> ofFirst;
  const auto holds = [&](const Slice* slice) {
    double nowhere = 0;
    ofFirst = Project(*slice, lab, kNoPlane, nowhere);
    return ofFirst.has_value();
  };
  const auto first = std::ranges::find_if(rim_, holds);
  if (first == rim_.end() && !FindNearest(lab, kToNearest, kTouches)) return std::nullopt;
  std::optional<Ends> ends;
  for (auto slice = rim_.begin(); slice != rim_.end(); ++slice) {
    double limit = kTouches;
    const auto inks = slice == first ? ofFirst : Project(**slice, lab, kNoPlane, limit);
    if (!inks) continue;
    if (!ends) ends = {*inks, *inks, true};
    if ((*inks)[black_] > ends->least[black_]) ends->least = *inks;
    if ((*inks)[black_] < ends->most[black_]) ends->most = *inks;
    if (wanted >= ends->most[black_] && wanted <= ends->least[black_]) break;
  }
  return ends;
}

// On the surface of all that the inks print. Nothing when the nearest of all is not nearer than `limit`.
std::optional<LabSurface::Found> TSep2Sep::FindNearest(ColorIn lab, int backProjection, double limit) const {
  const std::array<float, 3> colour{static_cast<float>(lab[0]), static_cast<float>(lab[1]),
                                    static_cast<float>(lab[2])};
  const Plane plane = PlaneFor(lab, backProjection, darkest_, lightest_);
  LabSurface::Found found{std::numeric_limits<float>::infinity()};
  if (plane != kNoPlane && surface_.FindNearest(colour, &plane, found)) return found;
  found.squareDistance = static_cast<float>(limit * limit);
  return surface_.FindNearest(colour, nullptr, found) ? std::optional(found) : std::nullopt;
}

// For an amount of black with which the colour cannot be had; `end` is the last one with which it can, or
// with which its nearest can.
TSep2Sep::Inks TSep2Sep::BeyondEnd(const Inks& end, double black, ColorIn lab, int backProjection) const {
  const int last = grid_->GetLevels() - 1;
  const int level = std::clamp(static_cast<int>(black * last), 0, last - 1);
  const auto at = [&](const Slice& slice) {
    const bool isEndNearer = (end[black_] - black) * (end[black_] - slice.value) <= 0;
    return isEndNearer ? end : NearestAt(slice, lab, backProjection);
  };
  const Inks low = at(blackLevels_[level]), high = at(blackLevels_[level + 1]);
  const double span = high[black_] - low[black_];
  return Between(low, high, span > 0 ? (black - low[black_]) / span : 0);
}

TSep2Sep::Inks TSep2Sep::NearestAt(const Slice& blackLevel, ColorIn lab, int backProjection) const {
  double limit = kAnywhere;
  const Plane plane = PlaneFor(lab, backProjection, blackLevel.darkest, blackLevel.lightest);
  if (const auto inks = Project(blackLevel, lab, plane, limit)) return *inks;
  return Project(blackLevel, lab, kNoPlane, limit).value();
}

// Changes the inks until the process prints the target, and answers what it prints in the end. Near the
// target the grid tells what the last change does; elsewhere only the process knows.
std::optional<TSep2Sep::Colour> TSep2Sep::Refine(const Colour& target, const Black& black, Inks& inks) const {
  constexpr int kMostLooks = 5;
  constexpr double kNear = 0.02, kLeastGain = 0.9;
  double remaining = kAnywhere;
  Approach(target, black, inks);
  for (int look = 1;; ++look) {
    Colour printed;
    if (!process_.ToLab(inks, printed)) return std::nullopt;
    const double distance = Distance(printed, target);
    if (!std::isfinite(distance)) return std::nullopt;
    // Inks at their ends come no nearer.
    if (distance > kNear && distance > kLeastGain * remaining) return printed;
    remaining = distance;

    // What the grid tells wrongly here it tells wrongly nearby.
    const Colour before = grid_->At(inks).lab;
    Colour corrected;
    for (int i = 0; i < 3; ++i) corrected[i] = before[i] + target[i] - printed[i];
    Approach(corrected, black, inks);
    if (distance > kNear && look < kMostLooks) continue;
    if (distance > kNear) return process_.ToLab(inks, printed) ? std::optional(printed) : std::nullopt;
    const Colour after = grid_->At(inks).lab;
    for (int i = 0; i < 3; ++i) printed[i] += after[i] - before[i];
    return printed;
  }
}

// Where inks are at their ends and the process is far from even, the search above can lose a colour that the
// inks reach. This one takes small steps, and longer. Answers the difference that remains.
double TSep2Sep::RefineCarefully(const Colour& target, const Black& black, Inks& inks) const {
  const auto print = [this](std::span<const double> values, std::span<double> labs) {
    std::vector<double> devices(values.begin(), values.end());
    for (std::size_t i = 0; i < devices.size(); i += InkGrid::kInks)
      std::swap(devices[i + black_], devices[i + InkGrid::kInks - 1]);
    return process_.ToLab(devices, labs);
  };
  std::swap(inks[black_], inks.back());
  const double remains = RefineInks(print, target, inks, black.wanted);
  std::swap(inks[black_], inks.back());
  inks[black_] = std::clamp(inks[black_], black.low, black.high);
  return remains;
}

// Changes the inks until the grid has them print the target. Four inks make three numbers, so there is a line
// of answers; of these it takes the one with the black wanted, or the nearest to it.
void TSep2Sep::Approach(const Colour& target, const Black& black, Inks& inks) const {
  constexpr int kMostSteps = 10;
  constexpr double kDone = 1e-4;
  constexpr double kDamping = 0.01;  // far below the slope of any ink, squared; for inks that are alike
  InkVector low = InkVector::Zero(), high = InkVector::Ones();
  low[black_] = black.low;
  high[black_] = black.high;
  auto now = InkVector::Map(inks.data());
  for (int step = 0; step < kMostSteps; ++step) {
    const auto print = grid_->At(inks);
    const Slopes slopes = Slopes::Map(print.slopes[0].data());
    const Vector rest = Vector::Map(target.data()) - Vector::Map(print.lab.data());
    const Eigen::Matrix3d squares = slopes * slopes.transpose() + kDamping * Eigen::Matrix3d::Identity();
    const InkVector shortest = now + slopes.transpose() * squares.ldlt().solve(rest);
    const InkVector next = Follow(LineOf(slopes), shortest, black_, black.wanted, low, high);
    const double change = (next - now).cwiseAbs().maxCoeff();
    now = next;
    if (change < kDone) break;
  }
}
