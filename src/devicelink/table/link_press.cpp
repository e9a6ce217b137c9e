#include "devicelink/table/link_press.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

double Distance(const LinkPress::Lab& a, const LinkPress::Lab& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

LinkPress::Lab Middle(const LinkPress::Lab& a, const LinkPress::Lab& b) {
  return {std::midpoint(a[0], b[0]), std::midpoint(a[1], b[1]), std::midpoint(a[2], b[2])};
}

LinkPress::LinkPress(const LinkPipeline& pipeline)
    : processes_(pipeline.GetProcesses()),
      destination_(*processes_.GetPar().destination),
      findInks_(pipeline.MakeSample()),
      findColour_(pipeline.MakeColourSample()),
      device_(destination_.GetNrInks()) {}

bool LinkPress::FindInks(std::span<const double> source, std::uint8_t* inks) {
  if (findInks_(source, device_, nullptr) == -1) return false;
  destination_.DeviceToBytes(device_, 0, 255, std::span(inks, Inks()));
  return true;
}

bool LinkPress::PrintMixture(const std::uint8_t* a, const std::uint8_t* b, Lab& lab) {
  for (std::size_t ink = 0; ink < Inks(); ++ink) device_[ink] = 1 - (a[ink] + b[ink]) / 510.0;
  return processes_.PrintedToLab(device_, lab);
}

bool LinkPress::Differ(const std::uint8_t* a, const std::uint8_t* b, int most) const {
  for (std::size_t ink = 0; ink < Inks(); ++ink)
    if (std::abs(a[ink] - b[ink]) > most) return true;
  return false;
}

bool LinkPress::ChangeInks(const Lab& lab, std::uint8_t* point) {
  for (std::size_t ink = 0; ink < Inks(); ++ink) device_[ink] = 1 - point[ink] / 255.0;
  if (!processes_.ChangeInks(lab, device_)) return false;
  for (std::size_t ink = 0; ink < Inks(); ++ink)
    point[ink] = static_cast<std::uint8_t>(std::lround(255 * (1 - device_[ink])));
  return true;
}

bool LinkPress::KeepColours(const Mixtures& mixtures, std::span<std::uint8_t> points) {
  std::vector<Lab> labs(points.size() / Inks());
  for (std::size_t point = 0; point < labs.size(); ++point)
    if (!Print(&points[point * Inks()], labs[point])) return false;
  auto least = FindMostOff(mixtures, points, labs, std::numeric_limits<double>::infinity());
  if (!least) return false;
  if (*least <= mixtures.most) return true;
  const std::vector<std::uint8_t> mixed(points.begin(), points.end());
  for (const int start : mixtures.starts) {
    std::vector<std::uint8_t> same = mixed;
    const auto ofPoints = UseInksOf(start, mixtures, labs, *least, same);
    if (!ofPoints) return false;
    if (*ofPoints >= *least) continue;
    const auto ofMixtures = FindMostOff(mixtures, same, labs, *least);
    if (!ofMixtures) return false;
    if (*ofMixtures >= *least) continue;
    least = std::max(*ofPoints, *ofMixtures);
    std::ranges::copy(same, points.begin());
  }
  return true;
}

std::optional<double> LinkPress::FindMostOff(const Mixtures& mixtures, std::span<const std::uint8_t> points,
                                             std::span<const Lab> labs, double enough) {
  double most = 0;
  Lab lab;
  for (const auto& [first, second] : mixtures.pairs) {
    const std::uint8_t *const a = &points[first * Inks()], *const b = &points[second * Inks()];
    if (!Differ(a, b, mixtures.jump)) continue;
    if (!PrintMixture(a, b, lab)) return std::nullopt;
    most = std::max(most, Distance(lab, Middle(labs[first], labs[second])));
    if (most >= enough) break;
  }
  return most;
}

std::optional<double> LinkPress::UseInksOf(int start, const Mixtures& mixtures, std::span<const Lab> labs,
                                           double enough, std::span<std::uint8_t> points) {
  const TProcLinkPar& par = processes_.GetPar();
  const int black = destination_.GetKInk();
  const double mostInk = 255 * par.GetMostInk().all;
  const auto first = points.subspan(start * Inks(), Inks());
  const std::vector<std::uint8_t> inks(first.begin(), first.end());
  // The farthest colours are the first to be missed.
  std::vector<std::pair<double, int>> order;
  for (int point = 0; point < std::ssize(labs); ++point)
    if (mixtures.kept.empty() || !mixtures.kept[point])
      order.emplace_back(-Distance(labs[point], labs[start]), point);
  std::ranges::sort(order);
  double most = 0;
  Lab lab;
  for (const auto& [distance, number] : order) {
    std::uint8_t* const point = &points[number * Inks()];
    const std::uint8_t ofBlack = black >= 0 ? point[black] : 0;
    if (std::accumulate(point, point + Inks(), 0) == ofBlack || !Differ(point, inks.data(), mixtures.jump))
      continue;
    std::vector<std::uint8_t> changed = inks;
    if (black >= 0 && par.FollowsBlack()) changed[black] = ofBlack;
    if (!ChangeInks(labs[number], changed.data())) return std::nullopt;
    if (std::accumulate(changed.begin(), changed.end(), 0) > mostInk) continue;
    std::ranges::copy(changed, point);
    if (!Print(point, lab)) return std::nullopt;
    most = std::max(most, Distance(lab, labs[number]));
    if (most >= enough) break;
  }
  return most;
}
