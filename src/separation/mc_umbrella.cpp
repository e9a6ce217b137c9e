#include "separation/mc_umbrella.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double kTurn = 2 * std::numbers::pi;

// A colour as seen from the paper.
struct Polar {
  explicit Polar(const McUmbrella::Lab& lab)
      : depth(100 - lab[0]), chroma(std::hypot(lab[1], lab[2])), hue(std::atan2(lab[2], lab[1])) {}

  double depth, chroma, hue;
};

// How far it is from the hue of one colour to that of another, counter-clockwise.
double Gap(const Polar& from, const Polar& to) {
  return to.hue < from.hue ? to.hue - from.hue + kTurn : to.hue - from.hue;
}

// Inks in the order of their hues.
struct Ribs {
  std::vector<int> inks;
  std::vector<Polar> solids;
  const McUmbrella::Overprint& overprint;

  int Count() const { return static_cast<int>(inks.size()); }

  // The next rib of the hull in that direction, 1 or -1.
  int Neighbour(const std::vector<bool>& hull, int rib, int direction) const {
    do rib = (rib + direction + Count()) % Count();
    while (!hull[rib]);
    return rib;
  }
};

// Whether a rib stands out from the panel between its neighbours: at its hue, their mixtures are darker for
// the same chroma, or don't reach its chroma, as those of a pale ink.
bool IsOnHull(const Ribs& ribs, const std::vector<bool>& hull, int rib) {
  if (std::ranges::count(hull, true) < 2) return true;
  const int before = ribs.Neighbour(hull, rib, -1), behind = ribs.Neighbour(hull, rib, 1);
  const Polar &start = ribs.solids[before], &end = ribs.solids[behind], &here = ribs.solids[rib];
  const Polar rim(ribs.overprint(ribs.inks[before], ribs.inks[behind]));
  const double toEnd = Gap(start, end), toRim = Gap(start, rim), toHere = Gap(start, here);
  if (toEnd > std::numbers::pi || toRim > toEnd) return true;

  const bool isBeforeRim = toHere < toRim;
  const Polar& edge = isBeforeRim ? start : end;
  const double t = isBeforeRim ? toHere / toRim : (toEnd - toHere) / (toEnd - toRim);
  const double depth = std::lerp(edge.depth, rim.depth, t), chroma = std::lerp(edge.chroma, rim.chroma, t);
  return here.chroma > chroma || here.depth * chroma < depth * here.chroma;
}

// Takes away the ribs that others hide. One that goes can leave another in front.
void PruneHull(const Ribs& ribs, std::vector<bool>& hull) {
  for (int i = 0; i < ribs.Count();) {
    const bool wasOnHull = hull[i];
    hull[i] = false;
    hull[i] = wasOnHull && IsOnHull(ribs, hull, i);
    i = hull[i] == wasOnHull ? i + 1 : 0;
  }
}

std::vector<bool> FindHull(const Ribs& ribs) {
  std::vector<bool> hull(ribs.Count());
  for (int i = 0; i < ribs.Count(); ++i) {
    hull[i] = IsOnHull(ribs, hull, i);
    PruneHull(ribs, hull);
  }
  return hull;
}

}  // namespace

McUmbrella::McUmbrella(int inks, const Overprint& overprint) {
  std::vector<std::pair<Polar, int>> solids;
  for (int ink = 0; ink < inks; ++ink) solids.emplace_back(overprint(ink, ink), ink);
  std::ranges::stable_sort(solids, {}, [](const auto& solid) { return solid.first.hue; });
  Ribs ribs{{}, {}, overprint};
  for (const auto& [solid, ink] : solids) {
    ribs.solids.push_back(solid);
    ribs.inks.push_back(ink);
  }
  const auto hull = FindHull(ribs);
  const auto size = std::ranges::count(hull, true);
  if (size == 1) topParts_ = {{.first = ribs.inks[std::ranges::find(hull, true) - hull.begin()]}};
  if (size < 2) return;

  const auto isPanel = [&](int from, int to) {
    return Gap(ribs.solids[from], ribs.solids[to]) <= std::numbers::pi;
  };
  for (int rib = 0; rib < ribs.Count(); ++rib) {
    if (!hull[rib]) continue;
    const int before = ribs.Neighbour(hull, rib, -1), behind = ribs.Neighbour(hull, rib, 1);
    if (isPanel(rib, behind)) topParts_.push_back({ribs.inks[rib], ribs.inks[behind]});
    if (size > 2 && isPanel(before, rib) && isPanel(rib, behind))
      sideParts_.push_back({ribs.inks[before], ribs.inks[behind], ribs.inks[rib]});
  }
}
