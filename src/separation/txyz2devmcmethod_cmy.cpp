#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "separation/far_colours.h"
#include "separation/txyz2devmcmethod_parts.h"

// What cyan, magenta and yellow print of a colour, and how others join them.

namespace {

using Colour = InkObjective::Colour;
using Depths = InkObjective::Depths;

// By how much more than the best another set of inks may be away from a colour, to take part beside cyan,
// magenta and yellow.
double FindRoomBeside(double least) {
  constexpr double kRoom = 1, kOfDistance = 0.3, kFar = 5;
  return kRoom + kOfDistance * std::max(0.0, least - kFar);
}

}  // namespace

// The nearest colour to a vivid one can be lighter, without the black that dulls it. On the way to more ink
// that shows more than a little chroma does.
double TXYZ2DevMcMethod::Parts::FindWeightOfLightness(const Colour& lab, const Depths& nearest) const {
  constexpr double kMost = 2;
  Colour printed;
  if (!objective.Print(nearest, printed)) return 1;
  const double lighter = std::clamp(printed[0] - lab[0], 0.0, 1.0);
  return std::lerp(1, kMost, lighter * ShareOfHue(std::array{lab[0], lab[1], lab[2]}));
}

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
  // Far beyond the inks hardly any colour keeps the black that is asked for: the nearest ones are known.
  const double anyInk = std::numeric_limits<double>::infinity();
  const int ofPage = static_cast<int>(std::ssize(lattice->GetBounds()));
  const bool isFar = IsFarBeyond(ofPage, anyInk, lab);
  OfPage found{isFar ? InkObjective::Found{reach->AimAtSet(ofPage, anyInk, lab, 1).start, 0, anyInk}
                     : SearchFrom(unlimited, lab, bounds, bounds.high / 3, nullptr),
               lab, 0};
  if (found.missed > kMet) {
    // The colour comes before the black.
    const auto search = [&](double lightness) {
      found.lightness = unlimited.lightness = lightness;
      static_cast<InkObjective::Found&>(found) =
          SearchFrom(unlimited, lab, *boundsOfCmy, found.depths, nullptr);
      return FindWeightOfLightness(lab, found.depths);
    };
    // Far from the inks the weight is mostly known before.
    const double lightness = search(isFar ? FindWeightOfLightness(lab, found.depths) : 1);
    if (lightness != found.lightness) search(lightness);
    if (!objective.Print(found.depths, found.unlimited)) return std::nullopt;
    // What is printed too dark lacks light, as of pure greens.
    Colour lacks = found.unlimited - lab;
    lacks[0] = std::min(lacks[0], 0.0);
    found.lacksOfColour = ShareOfHue(std::array{lab[0], lab[1], lab[2]}) * lacks.norm();
  }
  Request limited = options;
  limited.lightness = found.lightness;
  static_cast<InkObjective::Found&>(found) = KeepBelowMost(limited, lab, found);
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

// Where these inks fill the limit, others could only replace them, through mixtures that are lighter and
// duller than either. The colours of a page aren't worth that; those far beyond it are.
Depths TXYZ2DevMcMethod::Parts::FindKept(const TMap& options, const OfPage& ofPage) const {
  constexpr double kOfPage = 10, kFar = 40;  // beyond these inks
  constexpr double kMost = 0.95;             // of an amount: the rest can still follow the colour
  const double near = std::clamp((kFar - ofPage.lacksOfColour) / (kFar - kOfPage), 0.0, 1.0),
               share = kMost * near * (1 - ShareWithin(ofPage.depths, options.mostInk));
  Depths kept = ofPage.depths;
  for (int ink = 0; ink < kept.size(); ++ink)
    kept[ink] = objective.DepthOf(ink, share * objective.AmountOf(ink, kept[ink]));
  return kept;
}

// Cyan, magenta, yellow and black make up for what there is of the others.
InkObjective::Found TXYZ2DevMcMethod::Parts::MakeUpFor(const Request& options, const Colour& lab,
                                                       const Depths& others, const Depths& start) const {
  InkObjective::Bounds bounds = objective.BoundsOf(0);
  for (int ink = 0; ink < others.size(); ++ink)
    if (boundsOfCmy->high[ink] == 0) bounds.low[ink] = bounds.high[ink] = others[ink];
  return SearchFrom(options, lab, bounds, start, nullptr);
}

std::optional<InkObjective::Found> TXYZ2DevMcMethod::Parts::SearchWith(int ink, const Request& options,
                                                                       const Colour& lab,
                                                                       const Depths& others) const {
  constexpr int kMostTimes = 3;  // a search ends after some steps, which may not have led far enough
  constexpr double kLeastGain = 0.1;
  InkObjective::Bounds bounds = objective.BoundsOf(0);
  for (int other = 0; other < others.size(); ++other)
    if (other != ink && boundsOfCmy->high[other] == 0) bounds.low[other] = bounds.high[other] = others[other];
  std::optional<InkObjective::Found> best;
  for (const InkLattice::Overprint* const overprint :
       lattice->FindOverprintsWith(ink, boundsOfCmy->high, lab)) {
    InkObjective::Found found = SearchFrom(options, lab, bounds, overprint->depths, nullptr);
    for (int time = 1; time < kMostTimes && !found.isEnd; ++time) {
      const double before = found.cost;
      found = SearchFrom(options, lab, bounds, found.depths, nullptr);
      if (!(found.cost < before - kLeastGain)) break;
    }
    if (std::isfinite(found.cost) && (!best || found.cost < best->cost)) best = std::move(found);
  }
  return best;
}

// Each of the others is tried alone, so that neighbouring colours find the same ones. Where two are nearly as
// good, there is some of both.
void TXYZ2DevMcMethod::Parts::JoinOthers(const Request& options, const Colour& lab,
                                         InkObjective::Found& best) const {
  constexpr double kWorthIt = 0.5;  // a gain
  // The gain beyond that for all of an ink: it can come soon where each bit of it gains its part, and takes
  // longer where mixtures on the way are no better than what there is.
  constexpr double kSoon = 2.5, kLate = 3.5;
  constexpr double kMostLoss = 5.5;  // of mixtures on the way
  constexpr double kRivals = 1;      // by how much less they gain
  // What has joined by now can belong to quite other inks, as long as it misses the colour.
  constexpr double kNear = 1, kFar = 5;
  if (best.missed <= kWorthIt) return;
  if (best.missed > kNear)
    best = MakeUpFor(options, lab, std::clamp((kFar - best.missed) / (kFar - kNear), 0.0, 1.0) * best.depths,
                     best.depths);
  struct Other {
    int ink;
    double amount, gain, share;
  };
  std::vector<Other> others;
  double most = 0;
  for (int ink = 0; ink < best.depths.size(); ++ink) {
    if (boundsOfCmy->high[ink] > 0) continue;
    const auto found = SearchWith(ink, options, lab, best.depths);
    if (!found || best.missed - found->missed <= kWorthIt) continue;
    const double amount = objective.AmountOf(ink, found->depths[ink]),
                 now = objective.AmountOf(ink, best.depths[ink]);
    Depths between = best.depths;
    between[ink] = objective.DepthOf(ink, std::midpoint(now, amount));
    const double loss =
        MakeUpFor(options, lab, between, (best.depths + found->depths) / 2).missed - best.missed;
    const double nearer = best.missed - found->missed, lost = std::max(0.0, loss) / kMostLoss,
                 gain = nearer * std::max(0.0, 1 - lost * lost),
                 detour = std::clamp(1 + 2 * loss / nearer, 0.0, 1.0),
                 share = std::clamp((gain - kWorthIt) / std::lerp(kSoon, kLate, detour), 0.0, 1.0);
    others.push_back({ink, amount, gain, share});
    most = std::max(most, gain);
  }
  if (most <= kWorthIt) return;
  const auto weigh = [&](const Other& other) { return std::max(0.0, 1 - (most - other.gain) / kRivals); };
  double weights = 0;
  for (const Other& other : others) weights += weigh(other);
  Depths joined = best.depths;
  double way = 0;
  for (const Other& other : others) {
    const double share = other.share * weigh(other) / weights;
    joined[other.ink] = objective.DepthOf(
        other.ink, std::lerp(objective.AmountOf(other.ink, joined[other.ink]), other.amount, share));
    way = std::max(way, share);
  }
  // What such mixtures lose is chroma rather than lightness, which would turn back where others leave again.
  constexpr double kSome = 0.2, kOfLightness = 2;
  Request steady = options;
  steady.lightness *= std::lerp(1, kOfLightness, std::min(way / kSome, 1.0));
  best = MakeUpFor(steady, lab, joined, joined);
}

// Only those that are nearly as good as the best.
std::vector<TXYZ2DevMcMethod::Parts::Answer> TXYZ2DevMcMethod::Parts::AskSets(
    const Request& options, const Colour& lab, const InkObjective::Found& ofCmy) const {
  constexpr double kOfOthers = 6, kOfCmy = 1e-3;  // how firmly inks are held to what there is
  const Depths& now = ofCmy.depths;
  const InkObjective::Home home{
      .depths = now,
      .hold = (boundsOfCmy->high > 0)
                  .select(Depths::Constant(now.size(), kOfCmy), Depths::Constant(now.size(), kOfOthers))};
  const double mostInk = options.GetMostInk();
  const Eigen::Matrix3d view = ViewOf(options);
  std::vector<Answer> answers{{AmountsOf(now), ofCmy.missed}};
  double least = ofCmy.missed;
  const auto& sets = lattice->GetBounds();
  for (int known = 0; known < std::ssize(sets); ++known) {
    const bool hasOthers = (sets[known].high > 0 && boundsOfCmy->high == 0).any();
    if (!hasOthers || reach->IsBeyondSet(known, mostInk, lab, least + FindRoomBeside(least), view)) continue;
    const auto tryFrom = [&](const Depths& start) {
      const auto found = SearchToEnd(options, lab, sets[known], start, &home);
      if (!std::isfinite(found.cost)) return found.missed;
      answers.push_back({AmountsOf(found.depths), std::sqrt(2 * std::max(0.0, found.cost))});
      least = std::min(least, answers.back().away);
      return found.missed;
    };
    if (IsFarBeyond(known, mostInk, lab)) {
      // Where no others take part in what is nearest, cyan, magenta and yellow have found it.
      const Depths start = reach->AimAtSet(known, mostInk, lab, 1).start;
      if ((boundsOfCmy->high == 0 && start > 0).any()) tryFrom(start);
      continue;
    }
    // Other starts lead to the same inks where hardly any come nearer.
    constexpr double kClearly = 0.8, kLeastGain = 0.3;
    const double missed = tryFrom(now), nearer = kClearly * missed - kLeastGain;
    if (missed < kMet || (nearer > 0 && reach->IsBeyondSet(known, mostInk, lab, nearer, view))) continue;
    for (int ink = 0; ink < now.size(); ++ink)
      if (sets[known].high[ink] > 0 && boundsOfCmy->high[ink] == 0)
        for (const InkLattice::Overprint* const overprint :
             lattice->FindOverprintsWith(ink, boundsOfCmy->high, lab))
          tryFrom(overprint->depths);
  }
  std::erase_if(answers, [&](const Answer& answer) { return answer.away >= least + FindRoomBeside(least); });
  return answers;
}

// Half of what two sets print can be further from the colour than either. So what cyan, magenta and yellow
// nearly reach is left to them, and the others take over as these miss more.
void TXYZ2DevMcMethod::Parts::JoinOtherSets(const Request& options, const Colour& lab,
                                            InkObjective::Found& best) const {
  constexpr double kNear = 0.5, kFar = 2;
  constexpr double kAlike = 0.2;  // amounts that several sets have found count once
  const double taken = std::min((best.missed - kNear) / (kFar - kNear), 1.0);
  if (taken <= 0) return;
  const std::vector<Answer> answers = AskSets(options, lab, best);
  const bool isAlone = answers.size() == 1 && (answers.front().amounts == AmountsOf(best.depths)).all();
  if (isAlone) return;
  const double least = std::ranges::min_element(answers, {}, &Answer::away)->away;
  const auto shareOf = [&](const Answer& answer) {
    return std::pow(1 - (answer.away - least) / FindRoomBeside(least), 2);
  };
  Depths mixture = Depths::Zero(best.depths.size());
  double weights = 0;
  for (const Answer& answer : answers) {
    double alike = 0;
    for (const Answer& other : answers)
      alike += shareOf(other) * std::max(0.0, 1 - (answer.amounts - other.amounts).abs().maxCoeff() / kAlike);
    const double weight = std::pow(shareOf(answer), 2) / alike;
    mixture += weight * answer.amounts;
    weights += weight;
  }
  best = MixWithCmy(options, lab, AmountsOf(best.depths), mixture / weights, taken);
}

// Cyan, magenta, yellow and black make up for what there is of the others.
InkObjective::Found TXYZ2DevMcMethod::Parts::MixWithCmy(const Request& options, const Colour& lab,
                                                        const Depths& ofCmy, const Depths& others,
                                                        double share) const {
  Depths mixture = ofCmy + share * (others - ofCmy);
  InkObjective::Bounds inks = lattice->GetBounds().front();
  inks.low.setZero();
  for (int ink = 0; ink < mixture.size(); ++ink) {
    inks.high[ink] = mixture[ink] > 0 ? objective.DepthOf(ink, 1) : 0;
    mixture[ink] = objective.DepthOf(ink, mixture[ink]);
    if (boundsOfCmy->high[ink] == 0) inks.low[ink] = inks.high[ink] = mixture[ink];
  }
  return SearchFrom(options, lab, inks, mixture, nullptr);
}

// Well within what cyan, magenta and yellow reach mixtures lose nothing: others have taken over before the
// most vivid colours, next to which they would. What only a limit keeps from its inks stays with them.
double TXYZ2DevMcMethod::Parts::FindShareOfOthers(const Colour& lab, const OfPage& ofPage) {
  constexpr double kBrown = 25, kVivid = 45;  // chroma
  constexpr double kBeyond = 3;
  const double vivid = (lab.tail<2>().norm() - kBrown) / (kVivid - kBrown),
               beyond = (ofPage.lacksOfColour - kMet) / kBeyond;
  return std::clamp(std::max(vivid, beyond), 0.0, 1.0);
}
