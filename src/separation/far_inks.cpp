#include "separation/far_inks.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "separation/txyz2devmethod.h"

namespace {

// By how much more than the nearest colour another one may miss, to take part. The further a colour is beyond
// the inks, the less it matters which way it goes, and the further apart the ways are.
double FindRoom(double missed) {
  constexpr double kOfDistance = 0.5;
  return kOfDistance * std::max(0.0, missed - FarInks::kFar);
}

}  // namespace

FarInks::FarInks(const InkObjective& objective, const InkLattice& lattice, const InkReach& reach)
    : objective_(objective), reach_(reach), sets_(lattice.GetBounds()) {}

std::optional<InkObjective::Found> FarInks::Find(const Wish& wish, const Search& search) const {
  const bool keepsHue = wish.backProjection == kKeepHue;
  double asNear = std::numeric_limits<double>::infinity();
  const double chroma = wish.lab.tail<2>().norm();
  const Eigen::Matrix3d view = ViewOf(wish.lab, wish.backProjection);
  const auto miss = [&](const Colour& printed) {
    // The opposite hue lies on the same line, and is worse than none.
    const double opposite =
        chroma > 0 ? std::max(0.0, -printed.tail<2>().dot(wish.lab.tail<2>()) / chroma) : 0;
    return std::hypot((view * (wish.lab - printed)).norm(), (view.row(2).norm() - 1) * opposite);
  };
  std::vector<Answer> answers;
  for (const auto& [known, aim, distance] : reach_.AimAtSets(wish.mostInk, wish.lab, wish.backProjection)) {
    if (distance > asNear + InkReach::kRounding) break;
    const auto found = search(aim.lab, sets_[known], wish.nearest);
    Colour printed;
    if (!std::isfinite(found.cost) || !objective_.Print(found.depths, printed)) continue;
    const double missed = miss(printed);
    answers.push_back({found.depths, missed});
    if (!keepsHue) asNear = std::min(asNear, missed + FindRoom(missed));
  }
  if (answers.empty()) return std::nullopt;
  const double least = std::ranges::min_element(answers, {}, &Answer::missed)->missed;
  // In hue a difference counts much more.
  constexpr double kOfHue = 0.2;
  const double room = keepsHue ? kOfHue * FindRoom(wish.missed) : FindRoom(least);
  const Depths mixture = Mix(answers, least, room);
  Colour printed;
  if (!objective_.Print(mixture, printed)) return std::nullopt;
  return InkObjective::Found{.depths = mixture, .cost = 0, .missed = (wish.lab - printed).norm()};
}

FarInks::Depths FarInks::Mix(const std::vector<Answer>& answers, double least, double room) const {
  constexpr double kLeastRoom = 1e-6;
  double weights = 0;
  Depths amounts = Depths::Zero(answers.front().depths.size());
  for (const auto& [depths, missed] : answers) {
    const double share = std::max(0.0, 1 - (missed - least) / std::max(room, kLeastRoom)),
                 weight = share * share;
    weights += weight;
    for (int ink = 0; ink < amounts.size(); ++ink)
      amounts[ink] += weight * objective_.AmountOf(ink, depths[ink]);
  }
  for (int ink = 0; ink < amounts.size(); ++ink)
    amounts[ink] = objective_.DepthOf(ink, amounts[ink] / weights);
  return amounts;
}
