#include "devicelink/table/mixed_points.h"

#include <algorithm>
#include <limits>

namespace {

// By how much a mixture may miss the colour between without harm.
constexpr double kMixes = 1;

}  // namespace

MixedPoints::MixedPoints(LinkPress& press, std::span<std::uint8_t> points, Pairs pairs, int jump)
    : press_(press),
      points_(points),
      pairs_(pairs),
      jump_(jump),
      isSettled_(points.size() / press.Inks()),
      colours_(isSettled_.size()) {}

const MixedPoints::Lab* MixedPoints::FindColour(int point) {
  auto& colour = colours_[point];
  if (!colour && !press_.Print(At(points_, point).data(), colour.emplace())) return nullptr;
  return &*colour;
}

bool MixedPoints::KeepColours(std::span<const int> starts) {
  // A plate that jumps shows more in print than a colour that misses by less within a fraction of a cell.
  // Beside points that keep their inks, plates jump anyway.
  constexpr double kALot = 8, kALotBesideSettled = 5;
  const double most = std::ranges::count(isSettled_, true) > 0 ? kALotBesideSettled : kALot;
  auto least = FindMostOff(points_, std::numeric_limits<double>::infinity());
  if (!least || *least <= most) return least.has_value();
  for (int point = 0; point < std::ssize(colours_); ++point)
    if (!FindColour(point)) return false;
  const std::vector<std::uint8_t> mixed(points_.begin(), points_.end());
  for (const int start : starts) {
    std::vector<std::uint8_t> same = mixed;
    const auto ofPoints = UseInksOf(start, same, *least);
    if (!ofPoints) return false;
    if (*ofPoints >= *least) continue;
    const auto ofMixtures = FindMostOff(same, *least);
    if (!ofMixtures) return false;
    if (*ofMixtures >= *least) continue;
    least = std::max(*ofPoints, *ofMixtures);
    std::ranges::copy(same, points_.begin());
    if (*least < kMixes) break;
  }
  return true;
}

std::optional<double> MixedPoints::FindMostOff(Inks points, double enough) {
  double most = 0;
  for (const auto& [first, second] : pairs_) {
    const std::uint8_t *const a = At(points, first).data(), *const b = At(points, second).data();
    if (!press_.Differ(a, b, jump_)) continue;
    const Lab *const ofFirst = FindColour(first), *const ofSecond = FindColour(second);
    Lab mixture;
    if (!ofFirst || !ofSecond || !press_.PrintMixture(a, b, mixture)) return std::nullopt;
    most = std::max(most, Distance(mixture, Middle(*ofFirst, *ofSecond)));
    if (most >= enough) break;
  }
  return most;
}

std::optional<double> MixedPoints::UseInksOf(int start, Inks points, double enough) {
  const Inks ofStart = At(points, start);
  const std::vector<std::uint8_t> inks(ofStart.begin(), ofStart.end());
  // The farthest colours are the first to be missed.
  std::vector<std::pair<double, int>> order;
  for (int point = 0; point < std::ssize(colours_); ++point)
    if (!isSettled_[point]) order.emplace_back(-Distance(*colours_[point], *colours_[start]), point);
  std::ranges::sort(order);
  double most = 0;
  for (const auto& [distance, number] : order) {
    std::uint8_t* const point = At(points, number).data();
    if (!press_.Differ(point, inks.data(), jump_)) continue;
    // What can be mixed with these inks stays, as neighbours have it.
    Lab printed;
    if (!press_.PrintMixture(point, inks.data(), printed)) return std::nullopt;
    if (Distance(printed, Middle(*colours_[number], *colours_[start])) < kMixes) continue;
    if (!press_.UseInks(inks, *colours_[number], point) || !press_.Print(point, printed)) return std::nullopt;
    most = std::max(most, Distance(printed, *colours_[number]));
    if (most >= enough) break;
  }
  return most;
}
