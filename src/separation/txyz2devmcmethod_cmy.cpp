#include <algorithm>
#include <array>
#include <cmath>

#include "separation/far_colours.h"
#include "separation/txyz2devmcmethod_parts.h"

// What cyan, magenta and yellow print of a colour, and how others join them.

using Colour = InkObjective::Colour;
using Depths = InkObjective::Depths;

std::optional<TXYZ2DevMcMethod::Parts::OfPage> TXYZ2DevMcMethod::Parts::SearchCmy(const Request& options,
                                                                                  const Colour& lab) const {
  if (!options.cmyFirst || !boundsOfCmy || (black >= 0 && !options.blackValue)) return std::nullopt;
  constexpr double kPull = 30;
  Request unlimited = options;
  unlimited.mostInk.reset();
  unlimited.pull = kPull;
  InkObjective::Bounds bounds = *boundsOfCmy;
  if (black >= 0) {
    const double amount = 1 - std::max(*options.blackValue, options.blackFloor);
    bounds.low[black] = bounds.high[black] = objective.DepthOf(black, std::clamp(amount, 0.0, 1.0));
  }
  OfPage found{SearchFrom(unlimited, lab, bounds, bounds.high / 3, nullptr), 0};
  if (found.missed > kMet) {
    // The colour comes before the black.
    static_cast<InkObjective::Found&>(found) =
        SearchFrom(unlimited, lab, *boundsOfCmy, found.depths, nullptr);
    Colour printed;
    if (!objective.Print(found.depths, printed)) return std::nullopt;
    // What is printed too dark lacks light, as of pure greens. Nothing else is worth other inks, nor what
    // only a limit keeps from these.
    constexpr double kBeyond = 7;
    Colour lacks = printed - lab;
    lacks[0] = std::min(lacks[0], 0.0);
    const double missed = ShareOfHue(std::array{lab[0], lab[1], lab[2]}) * lacks.norm();
    found.ofOthers = std::clamp((missed - kMet) / kBeyond, 0.0, 1.0);
  }
  static_cast<InkObjective::Found&>(found) = KeepBelowMost(options, lab, found);
  return found;
}

// More black than that takes the place of grey, as far as there isn't room for it. A little hardly darkens
// what fills the limit, so only much more makes room. It grows from before the limit on to what prints the
// same grey there with no more ink.
InkObjective::Found TXYZ2DevMcMethod::Parts::KeepBelowMost(const Request& options, const Colour& lab,
                                                           const InkObjective::Found& unlimited) const {
  constexpr double kBefore = 0.2;
  constexpr double kMuch = 0.7;    // of the grey: from there the search finds the least black that makes room
  constexpr double kSpare = 0.02;  // without this, it could end where there is still next to no black
  const double sum = SumOf(unlimited.depths), most = options.GetMostInk();
  if (sum <= (black < 0 ? most : most - kBefore)) return unlimited;
  if (black < 0) return SearchFrom(options, lab, *boundsOfCmy, unlimited.depths, nullptr);
  Request asked = options;
  const double near = std::max(0.0, 1 - std::abs(most - sum) / kBefore);
  asked.mostInk = std::min(most, sum) - kSpare * near;
  asked.leastBlack = objective.AmountOf(black, unlimited.depths[black]);
  asked.blackValue = 1 - asked.leastBlack;
  Depths start = AmountsOf(unlimited.depths);
  double grey = 1 - asked.leastBlack;
  for (int ink = 0; ink < start.size(); ++ink)
    if (ink != black && boundsOfCmy->high[ink] > 0) grey = std::min(grey, start[ink]);
  for (int ink = 0; ink < start.size(); ++ink)
    if (boundsOfCmy->high[ink] > 0)
      start[ink] = objective.DepthOf(ink, start[ink] + kMuch * (ink == black ? grey : -grey));
  auto withRoom = SearchFrom(asked, lab, *boundsOfCmy, start, nullptr);
  if (sum >= most) return withRoom;
  asked.mostInk = most;
  asked.blackValue = 1 - std::lerp(asked.leastBlack, objective.AmountOf(black, withRoom.depths[black]), near);
  return SearchFrom(asked, lab, *boundsOfCmy, unlimited.depths + near * (withRoom.depths - unlimited.depths),
                    nullptr);
}
