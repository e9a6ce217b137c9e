#include "separation/tsep2sep.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "platform/numeric/cluster_group.h"
#include "platform/parallel/parallel_for.h"
#include "separation/txyz2devmethod.h"

namespace {

using Vector = Eigen::Vector3d;
using InkVector = Eigen::Vector4d;

double Distance(ColorIn a, ColorIn b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }

std::array<double, 4> PlaneThrough(ColorIn lab, TSep2Sep::BackProjection mode) {
  switch (mode) {
    case TSep2Sep::BackProjection::KeepHue:
      if (lab[1] == 0 && lab[2] == 0) return {0, 1, 0, 0};
      return {0, -lab[2], lab[1], 0};
    case TSep2Sep::BackProjection::KeepLightness:
      return {1, 0, 0, -lab[0]};
    case TSep2Sep::BackProjection::Nearest:
      break;
  }
  return {};
}

}  // namespace

TSep2Sep::TSep2Sep(const TXYZ2DevMethod& process, int black, std::unique_ptr<const InkGrid> grid)
    : process_(process), black_(black), grid_(std::move(grid)) {
  const int last = grid_->GetLevels() - 1;
  for (int level = 0; level <= last; ++level)
    blackLevels_.push_back({black, static_cast<double>(level) / last, nullptr});
  for (int ink = 0; ink < InkGrid::kInks; ++ink)
    for (const double end : {0, 1})
      if (ink != black) ends_.push_back({ink, end, nullptr});
  std::vector<Slice*> slices;
  for (auto* list : {&blackLevels_, &ends_})
    for (Slice& slice : *list) slices.push_back(&slice);
  TQor::ParallelFor(
      [&](int first, int end) {
        for (int i = first; i < end; ++i)
          slices[i]->colours =
              grid_->Slice(slices[i]->ink, static_cast<int>(std::lround(slices[i]->value * last)));
        return 0;
      },
      static_cast<int>(slices.size()), 1);
}

TSep2Sep::~TSep2Sep() = default;

std::unique_ptr<const TSep2Sep> TSep2Sep::Make(const TXYZ2DevMethod& process, int blackChannel,
                                               int gridLevels) {
  auto grid = InkGrid::Make(process, std::max(gridLevels, 2));
  if (!grid) return nullptr;
  return std::unique_ptr<const TSep2Sep>(new TSep2Sep(process, blackChannel, std::move(grid)));
}

// The inks with the least and the most black that print a colour, or the nearest one.
struct TSep2Sep::Ends {
  double distance;
  Inks least, most;
};

std::optional<double> TSep2Sep::Project(const Slice& slice, ColorIn lab, const std::array<double, 4>& plane,
                                        Inks& inks) const {
  std::array<double, InkGrid::kInks - 1> others;
  const auto distance = slice.colours->InterpolatePar(lab, plane, others);
  if (!distance) return std::nullopt;
  for (int i = 0, other = 0; i < InkGrid::kInks; ++i)
    inks[i] = i == slice.ink ? slice.value : others[other++];
  return -*distance;
}

// When the inks that print a colour are changed so that it stays the same, one of them comes to its end first
// on either side.
std::optional<TSep2Sep::Ends> TSep2Sep::FindEnds(ColorIn lab, const std::array<double, 4>& plane) const {
  std::optional<Ends> ends;
  const auto look = [&](const Slice& slice) {
    Inks inks;
    const auto distance = Project(slice, lab, plane, inks);
    if (!distance) return;
    if (!ends || *distance < ends->distance) {
      ends = {*distance, inks, inks};
    } else if (*distance == 0) {
      if (inks[black_] > ends->least[black_]) ends->least = inks;
      if (inks[black_] < ends->most[black_]) ends->most = inks;
    }
  };
  look(blackLevels_.back());
  look(blackLevels_.front());
  for (const Slice& slice : ends_) look(slice);
  return ends;
}

TSep2Sep::Inks TSep2Sep::AtBlack(double value, ColorIn lab, const std::array<double, 4>& plane) const {
  const int last = static_cast<int>(blackLevels_.size()) - 1;
  const int level = std::clamp(static_cast<int>(value * last), 0, last - 1);
  Inks low{}, high{};
  Project(blackLevels_[level], lab, plane, low);
  Project(blackLevels_[level + 1], lab, plane, high);
  for (int i = 0; i < InkGrid::kInks; ++i) low[i] = std::lerp(low[i], high[i], value * last - level);
  return low;
}

std::optional<double> TSep2Sep::Convert(ColorIn lab, const Black& black, BackProjection mode,
                                        std::span<double> device) const {
  const auto plane = PlaneThrough(lab, mode);
  const auto ends = FindEnds(lab, plane);
  if (!ends) return std::nullopt;
  const double least = ends->least[black_], most = ends->most[black_];
  const double nearest = std::clamp(std::clamp(black.wanted, most, least), black.low, black.high);
  Inks inks;
  Colour target{lab[0], lab[1], lab[2]};
  if (nearest < most || nearest > least) {
    inks = AtBlack(nearest, lab, plane);
    target = grid_->At(inks).lab;
  } else {
    const double way = least > most ? (nearest - most) / (least - most) : 0;
    for (int i = 0; i < InkGrid::kInks; ++i) inks[i] = std::lerp(ends->most[i], ends->least[i], way);
    if (ends->distance > 0) target = grid_->At(inks).lab;
  }
  const auto printed = Refine(target, black, inks);
  if (!printed) return std::nullopt;
  std::ranges::copy(inks, device.begin());
  return Distance(*printed, lab);
}

bool TSep2Sep::IsInGamut(ColorIn lab) const {
  const auto holds = [&](const Slice& slice) { return slice.colours->IsInside(lab); };
  return holds(blackLevels_.back()) || holds(blackLevels_.front()) || std::ranges::any_of(ends_, holds);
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
  constexpr double kExact = 0.01;
  Approach(target, black, inks);
  for (int look = 1;; ++look) {
    Colour printed;
    if (!process_.ToLab(inks, printed)) return std::nullopt;
    if (look == kMostLooks || Distance(printed, target) < kExact) return printed;
    // What the grid tells wrongly here it tells wrongly nearby.
    Colour corrected = grid_->At(inks).lab;
    for (int i = 0; i < 3; ++i) corrected[i] += target[i] - printed[i];
    Approach(corrected, black, inks);
  }
}
