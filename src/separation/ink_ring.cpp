/*
 * Narrows down which inks a vivid colour is searched with. The constructor prints tints of the
 * coloured inks through the objective once and keeps the inks whose solids are vivid enough.
 * FindBeside then compares the colour's hue with the stored tints and returns bounds that hold the
 * other inks at their lowest, with depths to begin at. The objective is kept by reference, so it
 * must outlive the ring.
 */
#include "separation/ink_ring.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <ranges>
#include <utility>

#include "platform/colour/hue.h"

namespace {

double ChromaOf(const InkObjective::Colour& lab) { return lab.tail<2>().norm(); }

// Of the tint that is as vivid as the colour: tints of blue inks, above all, differ from their solid in hue.
double HueBeside(const InkObjective::Colour& lab, const std::vector<InkObjective::Colour>& tints) {
  const double chroma = ChromaOf(lab);
  std::size_t next = 1;
  while (next + 1 < tints.size() && ChromaOf(tints[next]) < chroma) ++next;
  // Chroma 30 between tints of 20 and 40 gives 0.5. A colour duller than the first tint takes that
  // one, and equal chromas never divide by zero.
  const double from = ChromaOf(tints[next - 1]), to = ChromaOf(tints[next]),
               part = to > from ? std::clamp((chroma - from) / (to - from), 0.0, 1.0) : 1;
  const InkObjective::Colour tint = tints[next - 1] + part * (tints[next] - tints[next - 1]);
  return HueOf(tint[1], tint[2]);
}

}  // namespace

InkRing::InkRing(const InkObjective& objective, const InkObjective::Bounds& ofCmy) : objective_(objective) {
  constexpr int kTints = 8;
  const InkObjective::Bounds all = objective.BoundsOf(0);
  double least = std::numeric_limits<double>::infinity();  // chroma of cyan, magenta and yellow
  for (int number = 0; number < all.high.size(); ++number) {
    if (number == objective.GetBlack() || all.high[number] == 0) continue;
    Ink ink{.number = number, .isOther = ofCmy.high[number] == 0, .tints = std::vector<Colour>(kTints)};
    InkObjective::Depths depths = InkObjective::Depths::Zero(all.high.size());
    const auto print = [&](int tint) {
      depths[number] = objective.DepthOf(number, (tint + 1.0) / kTints);
      return objective.Print(depths, ink.tints[tint]);
    };
    if (!std::ranges::all_of(std::views::iota(0, kTints), print)) continue;
    if (!ink.isOther) least = std::min(least, ChromaOf(ink.tints.back()));
    inks_.push_back(std::move(ink));
  }
  // Waits for the loop to end, since a dull ink may come before the one that sets the least. If
  // none of cyan, magenta and yellow printed, that is still infinite and the ring stays empty.
  std::erase_if(inks_, [least](const Ink& ink) { return ChromaOf(ink.tints.back()) < least; });
}

std::optional<InkRing::Beside> InkRing::FindBeside(const Colour& lab) const {
  constexpr double kCircle = 360, kOpposite = 150, kStart = 0.4;
  const InkObjective::Bounds all = objective_.BoundsOf(0);
  Beside found{.inks = all, .start = all.low};
  // Closes all inks first; black, the two beside and whatever lies opposite are opened again
  // below.
  found.inks.high = all.low;
  if (const int black = objective_.GetBlack(); black >= 0) found.inks.high[black] = all.high[black];
  const double hue = HueOf(lab[1], lab[2]);
  std::array<const Ink*, 2> beside{};  // on either side
  std::array<double, 2> ways{kCircle, kCircle};
  for (const Ink& ink : inks_) {
    // The remainder goes the short way round: an ink at 10 degrees is 20 from a hue of 350, not
    // -340.
    const double turn = std::remainder(HueBeside(lab, ink.tints) - hue, kCircle), way = std::abs(turn);
    const int side = turn < 0 ? 1 : 0;
    if (way < ways[side]) {
      ways[side] = way;
      beside[side] = &ink;
    }
    if (!ink.isOther && way >= kOpposite) found.inks.high[ink.number] = all.high[ink.number];
  }
  if (!beside[0] || !beside[1] || !(beside[0]->isOther || beside[1]->isOther)) return std::nullopt;
  for (const Ink* const ink : beside) {
    found.inks.high[ink->number] = all.high[ink->number];
    found.start[ink->number] = objective_.DepthOf(ink->number, kStart);
  }
  return found;
}
