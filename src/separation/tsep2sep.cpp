#include "separation/tsep2sep.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/numeric/cluster_group.h"
#include "platform/parallel/parallel_for.h"
#include "separation/txyz2devmethod.h"

namespace {

using Vector = Eigen::Vector3d;
using InkVector = Eigen::Vector4d;
using Plane = std::array<double, 4>;
constexpr Plane kNoPlane{};

double Distance(ColorIn a, ColorIn b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }

InkGrid::Inks Between(const InkGrid::Inks& a, const InkGrid::Inks& b, double way) {
  InkGrid::Inks inks;
  for (int i = 0; i < InkGrid::kInks; ++i) inks[i] = std::lerp(a[i], b[i], way);
  return inks;
}

// On which the answer for a colour beyond the inks has to lie. A lightness that no ink has becomes the
// nearest.
Plane PlaneFor(ColorIn lab, TSep2Sep::BackProjection mode, double darkest, double lightest) {
  constexpr double kInside = 1e-3;
  switch (mode) {
    case TSep2Sep::BackProjection::KeepHue:
      if (lab[1] == 0 && lab[2] == 0) return {0, 1, 0, 0};
      return {0, -lab[2], lab[1], 0};
    case TSep2Sep::BackProjection::KeepLightness:
      return {1, 0, 0, -std::max(std::min(lab[0], lightest - kInside), darkest + kInside)};
    case TSep2Sep::BackProjection::Nearest:
      break;
  }
  return kNoPlane;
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

}  // namespace

TSep2Sep::TSep2Sep(const TXYZ2DevMethod& process, int black, std::unique_ptr<const InkGrid> grid)
    : process_(process), black_(black), grid_(std::move(grid)) {
  const int levels = grid_->GetLevels();
  blackLevels_.resize(levels);
  otherEnds_.resize(2 * (InkGrid::kInks - 1));
  TQor::ParallelFor(
      [&](int first, int end) {
        for (int i = first; i < end; ++i) {
          if (i < levels) {
            blackLevels_[i] = grid_->MakeSlice(black, i);
          } else {
            const int other = (i - levels) / 2;
            otherEnds_[i - levels] =
                grid_->MakeSlice(other < black ? other : other + 1, i % 2 ? levels - 1 : 0);
          }
        }
        return 0;
      },
      levels + static_cast<int>(otherEnds_.size()), 1);

  rim_ = {&blackLevels_.back(), &blackLevels_.front()};
  for (const Slice& slice : otherEnds_) rim_.push_back(&slice);
  darkest_ = std::ranges::min_element(blackLevels_, {}, &Slice::darkest)->darkest;
  lightest_ = std::ranges::max_element(blackLevels_, {}, &Slice::lightest)->lightest;
}

TSep2Sep::~TSep2Sep() = default;

std::unique_ptr<const TSep2Sep> TSep2Sep::Make(const TXYZ2DevMethod& process, int blackChannel,
                                               int gridLevels) {
  auto grid = InkGrid::Make(process, std::max(gridLevels, 2));
  if (!grid) return nullptr;
  return std::unique_ptr<const TSep2Sep>(new TSep2Sep(process, blackChannel, std::move(grid)));
}

std::optional<double> TSep2Sep::Convert(ColorIn lab, const Black& black, BackProjection mode,
                                        std::span<double> device) const {
  const Request request{{lab[0], lab[1], lab[2]}, mode};
  auto ends = FindEnds(request.lab, black.wanted);
  bool isReached = ends.has_value();
  if (!ends) {
    const auto nearest = FindNearest(request);
    if (!nearest) return std::nullopt;
    ends = {*nearest, *nearest};
  }

  const double least = ends->least[black_], most = ends->most[black_];
  const double value = std::clamp(std::clamp(black.wanted, most, least), black.low, black.high);
  Inks inks;
  if (value > least || value < most) {
    inks = BeyondEnd(request, value > least ? ends->least : ends->most, value);
    isReached = false;
  } else {
    inks = Between(ends->most, ends->least, least > most ? (value - most) / (least - most) : 0);
  }
  const auto printed = Refine(isReached ? request.lab : grid_->At(inks).lab, black, inks);
  if (!printed) return std::nullopt;
  std::ranges::copy(inks, device.begin());
  return Distance(*printed, lab);
}

bool TSep2Sep::IsInGamut(ColorIn lab) const {
  return std::ranges::any_of(rim_, [&](const Slice* slice) { return slice->colours->IsInside(lab); });
}

// When the inks that print a colour are changed so that it stays the same, sooner or later one of them comes
// to its end, on either side. Nothing for colours beyond the inks.
std::optional<TSep2Sep::Ends> TSep2Sep::FindEnds(const Colour& lab, double wanted) const {
  constexpr double kTouches = 0.001;
  std::optional<Ends> ends;
  for (const Slice* slice : rim_) {
    double limit = kTouches;
    const auto inks = Project(*slice, lab, kNoPlane, limit);
    if (!inks) continue;
    if (!ends) ends = {*inks, *inks};
    if ((*inks)[black_] > ends->least[black_]) ends->least = *inks;
    if ((*inks)[black_] < ends->most[black_]) ends->most = *inks;
    if (wanted >= ends->most[black_] && wanted <= ends->least[black_]) break;
  }
  return ends;
}

std::optional<TSep2Sep::Inks> TSep2Sep::FindNearest(const Request& request) const {
  std::optional<Inks> nearest;
  double limit = std::numeric_limits<double>::infinity();
  const auto search = [&](const Plane& plane) {
    for (const Slice* slice : rim_)
      if (const auto inks = Project(*slice, request.lab, plane, limit)) nearest = inks;
  };
  search(PlaneFor(request.lab, request.mode, darkest_, lightest_));
  if (!nearest) search(kNoPlane);
  return nearest;
}

// For an amount of black with which the colour cannot be had; `end` is the last one with which it can.
TSep2Sep::Inks TSep2Sep::BeyondEnd(const Request& request, const Inks& end, double black) const {
  const int last = grid_->GetLevels() - 1;
  const int level = std::clamp(static_cast<int>(black * last), 0, last - 1);
  const auto at = [&](int place) {
    const Slice& slice = blackLevels_[place];
    // The end lies between the level and the black, or beyond both.
    if ((end[black_] - black) * (end[black_] - slice.value) <= 0) return end;
    double limit = std::numeric_limits<double>::infinity();
    auto inks = Project(slice, request.lab,
                        PlaneFor(request.lab, request.mode, slice.darkest, slice.lightest), limit);
    if (!inks) inks = Project(slice, request.lab, kNoPlane, limit);
    return inks.value_or(end);
  };
  const Inks low = at(level), high = at(level + 1);
  const double span = high[black_] - low[black_];
  return Between(low, high, span > 0 ? (black - low[black_]) / span : 0);
}

// Changes the inks until the grid has them print the target. Four inks make three numbers, so there is a line
// of answers; of these it takes the one with the black wanted, or the nearest on it.
void TSep2Sep::Approach(const Colour& target, const Black& black, Inks& inks) const {
  constexpr int kMostSteps = 10;
  constexpr double kDone = 1e-4, kDamping = 1e-2;
  auto now = InkVector::Map(inks.data());
  InkVector low = InkVector::Zero(), high = InkVector::Ones();
  low[black_] = black.low;
  high[black_] = black.high;
  for (int step = 0; step < kMostSteps; ++step) {
    const auto print = grid_->At(inks);
    const Eigen::Matrix<double, 3, 4> slopes = Eigen::Matrix<double, 3, 4>::Map(print.slopes[0].data());
    const Vector rest = Vector::Map(target.data()) - Vector::Map(print.lab.data());
    const Eigen::Matrix3d squares = slopes * slopes.transpose() + kDamping * Eigen::Matrix3d::Identity();
    const InkVector next = now + slopes.transpose() * squares.ldlt().solve(rest);

    // Along this the colour stays.
    const auto det = [&](int a, int b, int c) {
      return slopes.col(a).dot(slopes.col(b).cross(slopes.col(c)));
    };
    InkVector line(det(1, 2, 3), -det(0, 2, 3), det(0, 1, 3), -det(0, 1, 2));
    double from = -1e9, to = 1e9, way = 0;
    if (const double length = line.norm(); length > 1e-9) {
      line /= length;
      for (int i = 0; i < 4; ++i) {
        if (std::abs(line[i]) < 1e-9) continue;
        const auto [first, last] = std::minmax({(low[i] - next[i]) / line[i], (high[i] - next[i]) / line[i]});
        from = std::max(from, first);
        to = std::min(to, last);
      }
      way = std::abs(line[black_]) < 1e-9 ? 0 : (black.wanted - next[black_]) / line[black_];
      way = from > to ? (from + to) / 2 : std::clamp(way, from, to);
    }
    const InkVector before = now;
    now = (next + way * line).cwiseMax(low).cwiseMin(high);
    if ((now - before).cwiseAbs().maxCoeff() < kDone) break;
  }
}

// Answers what the process prints in the end.
std::optional<TSep2Sep::Colour> TSep2Sep::Refine(const Colour& target, const Black& black, Inks& inks) const {
  constexpr int kMostLooks = 5;
  constexpr double kNear = 0.05;
  Approach(target, black, inks);
  for (int look = 1;; ++look) {
    Colour printed;
    if (!process_.ToLab(inks, printed)) return std::nullopt;
    // What the grid tells wrongly here it tells wrongly nearby.
    const Colour before = grid_->At(inks).lab;
    Colour corrected;
    for (int i = 0; i < 3; ++i) corrected[i] = before[i] + target[i] - printed[i];
    Approach(corrected, black, inks);
    if (look < kMostLooks && Distance(printed, target) > kNear) continue;
    const Colour after = grid_->At(inks).lab;
    for (int i = 0; i < 3; ++i) printed[i] += after[i] - before[i];
    return printed;
  }
}
