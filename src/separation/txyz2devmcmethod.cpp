#include "separation/txyz2devmcmethod.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <optional>
#include <set>
#include <utility>

#include "platform/numeric/finite.h"
#include "platform/parallel/made_once.h"
#include "separation/black_ink.h"
#include "separation/far_colours.h"
#include "separation/far_inks.h"
#include "separation/gamut_map.h"
#include "separation/ink_lattice.h"
#include "separation/ink_objective.h"
#include "separation/ink_reach.h"
#include "separation/minimal_black.h"

namespace {

using Colour = InkObjective::Colour;
using Depths = InkObjective::Depths;

// Lab differences from which on other sets of inks, and other starts, are worth a try. Inks change at once
// there.
constexpr double kMissedBySet = 0.4, kMissed = 1;
constexpr double kMet = 0.15;  // hardly any difference

// Of cyan, magenta and yellow alone, with any black. Nothing where one is missing, or it isn't known what
// they print together.
std::optional<InkObjective::Bounds> FindBoundsOfCmy(const TXYZ2DevMethod& process,
                                                    const InkObjective& objective) {
  using TQor::InkSetInk;
  std::vector<int> inks;
  for (const InkSetInk ink : {InkSetInk::Cyan, InkSetInk::Magenta, InkSetInk::Yellow})
    inks.push_back(process.GetInkChannel(ink));
  if (objective.GetBlack() >= 0) inks.push_back(objective.GetBlack());
  if (std::ranges::min(inks) < 0 || !process.AreKnownTogether(inks)) return std::nullopt;
  InkObjective::Bounds bounds = objective.BoundsOf(0);
  bounds.low = bounds.high = Depths::Zero(process.GetNrChannels());
  for (const int ink : inks) bounds.high[ink] = objective.DepthOf(ink, 1);
  return bounds;
}

// By how much more than the best another set of inks may be away from a colour, to take part beside cyan,
// magenta and yellow.
double FindRoomBeside(double least) {
  constexpr double kRoom = 1, kOfDistance = 0.3, kFar = 5;
  return kRoom + kOfDistance * std::max(0.0, least - kFar);
}

// How much more a difference in hue counts, where it is to be kept. The duller a colour is, the less its hue
// is worth.
constexpr double kOfHue = 15;
double WorthOfHueIn(const Colour& lab) {
  constexpr double kVivid = 100;
  return std::lerp(1, kOfHue, std::pow(std::min(lab.tail<2>().norm() / kVivid, 1.0), 2));
}

// Whether amounts that hardly differ print the same.
bool PrintsInSteps(const TXYZ2DevMethod& process) {
  constexpr double kTint = 0.5001, kBeside = 0.5002;
  const auto print = [&](int ink, double value) {
    std::vector<double> device(process.GetNrChannels(), 1.0);
    device[ink] = value;
    std::array<double, 3> lab{};
    process.ToLab(device, lab);
    return lab;
  };
  for (int ink = 0; ink < process.GetNrChannels(); ++ink)
    if (print(ink, kTint) == print(ink, kBeside) && print(ink, kTint) != print(ink, 1)) return true;
  return false;
}

}  // namespace

// Where searches for a colour begin: with the inks of its neighbours alone, or also with overprints.
enum class Starts { ofNeighbours, all };

struct TXYZ2DevMcMethod::Parts {
  const TXYZ2DevMcMethod& process;
  const TLibrary& library;
  int black;
  InkObjective objective;
  bool printsInSteps = false;
  std::optional<InkObjective::Bounds> boundsOfCmy{};
  // Where it is kept for other programs, it is read for the first search: one that finds all its tables kept
  // needs none.
  mutable std::unique_ptr<InkLattice> lattice{};
  mutable std::unique_ptr<InkReach> reach{};
  mutable std::unique_ptr<const FarInks> farInks{};  // where some inks never met
  mutable MadeOnce<bool> hasLattice{};
  // Where the library is set to print with little black.
  std::unique_ptr<const MinimalBlackSeparation> minimalBlack{};
  std::unique_ptr<const TXYZ2DevMethod> onTheWay{};
  MadeOnce<std::unique_ptr<const TGamutMapFocus>> alongHue{};

  struct Request : TMap {
    double leastBlack = 0;  // as an amount
    double pull = 5;        // to the black that is asked for
    double lightness = 1;   // how much a difference in it counts
    Depths kept{};          // the least of each ink, where there is any
    double ofHue = kOfHue;  // how much more a difference in it counts, where it is to be kept
    Colour hue{};           // the colour that has the one to keep

    double GetMostInk() const { return mostInk.value_or(std::numeric_limits<double>::infinity()); }
  };

  bool MakeLattice() const;  // false when the process fails
  bool Search(const TMap& options, ColorIn xyz, std::span<double> device, double& distance,
              Starts starts = Starts::all) const;
  InkObjective::Found SearchFrom(const Request& options, const Colour& lab, InkObjective::Bounds bounds,
                                 const Depths& depths, const InkObjective::Home* home,
                                 double asNear = std::numeric_limits<double>::infinity()) const;
  // The same, which ends after some steps, again and again as long as it leads further.
  InkObjective::Found SearchToEnd(const Request& options, const Colour& lab,
                                  const InkObjective::Bounds& bounds, const Depths& depths,
                                  const InkObjective::Home* home) const;
  // The inks of cyan, magenta, yellow and black.
  struct OfPage : InkObjective::Found {
    Colour unlimited;      // what they print with any amount of ink
    double lacksOfColour;  // by how much that is less vivid than what is asked for
    double lightness = 1;  // how much a difference in it counts
  };
  double FindWeightOfLightness(const Colour& lab, const Depths& nearest) const;
  // Beside the black that is asked for. Nothing where other inks are as good.
  std::optional<OfPage> SearchCmy(const Request& options, const Colour& lab) const;
  InkObjective::Found KeepBelowMost(const Request& options, const Colour& lab,
                                    const InkObjective::Found& unlimited) const;
  // The nearest mixture of printed colours, for one that is far beyond inks that are known together.
  Colour GoToInks(const Request& options, const Colour& lab) const;
  bool IsFarBeyond(int known, double mostInk, const Colour& lab) const {
    return reach->IsBeyondSet(known, mostInk, lab, FarInks::kFar);
  }
  // For colours far beyond inks that never met, of which `best` has the nearest one. False for others.
  bool MixSets(const Request& options, const Colour& lab, InkObjective::Found& best) const;
  void TryOtherSets(const Request& options, const Colour& lab, const InkLattice::Start& start,
                    InkObjective::Found& best) const;
  void TryOverprints(const Request& options, const Colour& lab, const InkLattice::Start& start,
                     InkObjective::Found& best) const;
  InkObjective::Found MakeUpFor(const Request& options, const Colour& lab, const Depths& others,
                                const Depths& start) const;
  // The best with any amount of one ink beside cyan, magenta, yellow and black, and the others as they are.
  std::optional<InkObjective::Found> SearchWith(int ink, const Request& options, const Colour& lab,
                                                const Depths& others) const;
  // Lets others join cyan, magenta and yellow little by little, as far as these miss the colour.
  void JoinOthers(const Request& options, const Colour& lab, InkObjective::Found& best) const;
  // The same where some inks never met: each set of them finds its own, and the best are mixed.
  void JoinOtherSets(const Request& options, const Colour& lab, InkObjective::Found& best) const;
  // The inks of cyan, magenta and yellow, changed by that share of the way to others. Both are amounts.
  InkObjective::Found MixWithCmy(const Request& options, const Colour& lab, const Depths& ofCmy,
                                 const Depths& others, double share) const;
  // Of vivid pages: how much of a colour is left to the best inks of all.
  static double FindShareOfOthers(const Colour& lab, const OfPage& ofPage);
  struct Answer {
    Depths amounts;
    double away;  // from the colour, and from cyan, magenta and yellow
  };
  std::vector<Answer> AskSets(const Request& options, const Colour& lab,
                              const InkObjective::Found& ofCmy) const;
  Depths AmountsOf(const Depths& depths) const;
  // What others may not take the place of.
  Depths FindKept(const TMap& options, const OfPage& ofPage) const;
  double SumOf(const Depths& depths) const;                    // of the amounts
  double FindWay(const Depths& from, const Depths& to) const;  // the largest change of an amount
  // 1 as long as inks are far from the most, and nothing there.
  double ShareWithin(const Depths& depths, std::optional<double> most) const;
  bool IsFull(const TMap& options, const Depths& depths) const;  // hardly any more ink is allowed
  // A limit takes no black away that is asked for, and that the colour is printed with where there is none.
  double LeastBlackFor(const TMap& options, const Depths& ofSimilarColours) const;
  // How much black is wanted, and may be printed.
  InkObjective::Black BlackFor(const Request& options, const Colour& lab, InkObjective::Bounds& bounds) const;
};

InkObjective::Black TXYZ2DevMcMethod::Parts::BlackFor(const Request& options, const Colour& lab,
                                                      InkObjective::Bounds& bounds) const {
  if (black < 0) return {};
  const auto keepTo = [&](double least, double most) {
    double &low = bounds.low[black], &high = bounds.high[black];
    if (low == high) return;
    high = std::min(high, objective.DepthOf(black, std::clamp(most, 0.0, 1.0)));
    low = std::min(high, objective.DepthOf(black, std::clamp(least, 0.0, 1.0)));
  };
  keepTo(options.leastBlack, 1 - options.blackFloor);
  if (!options.blackValue) return objective.UsualBlack(lab);
  const double wanted = 1 - std::max(*options.blackValue, options.blackFloor);
  if (options.blackReach)
    keepTo(std::max(wanted - *options.blackReach, options.leastBlack), wanted + *options.blackReach);
  return {.wanted = wanted, .pull = options.pull};
}

InkObjective::Found TXYZ2DevMcMethod::Parts::SearchFrom(const Request& options, const Colour& lab,
                                                        InkObjective::Bounds bounds, const Depths& depths,
                                                        const InkObjective::Home* home, double asNear) const {
  bounds.mostInk = std::min(bounds.mostInk, options.mostInk.value_or(bounds.mostInk));
  bounds.usualInk = std::min(bounds.usualInk, bounds.mostInk);
  if (options.kept.size() > 0) bounds.low = bounds.low.max(options.kept.min(bounds.high));
  const InkObjective::Black wanted = BlackFor(options, lab, bounds);
  InkObjective::Wish wish{.lab = lab, .bounds = bounds, .black = wanted, .home = home};
  wish.asNear = asNear;
  wish.view(0, 0) = options.lightness;
  if (options.backProjection == kKeepHue) wish.view = ViewAlongHue(options.hue, options.ofHue);
  return objective.Descend(wish, depths);
}

InkObjective::Found TXYZ2DevMcMethod::Parts::SearchToEnd(const Request& options, const Colour& lab,
                                                         const InkObjective::Bounds& bounds,
                                                         const Depths& depths,
                                                         const InkObjective::Home* home) const {
  constexpr int kMostTimes = 4;
  constexpr double kLeastGain = 0.02;
  auto found = SearchFrom(options, lab, bounds, depths, home);
  for (int time = 1; time < kMostTimes && std::isfinite(found.cost) && !found.isEnd; ++time) {
    const double before = found.cost;
    auto next = SearchFrom(options, lab, bounds, found.depths, home);
    if (next.cost < before) found = std::move(next);
    if (!(found.cost < before - kLeastGain)) break;
  }
  return found;
}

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
  OfPage found{IsFarBeyond(ofPage, anyInk, lab)
                   ? InkObjective::Found{reach->AimAtSet(ofPage, anyInk, lab, 1).start, 0, anyInk}
                   : SearchFrom(unlimited, lab, bounds, bounds.high / 3, nullptr),
               lab, 0};
  if (found.missed > kMet) {
    // The colour comes before the black.
    static_cast<InkObjective::Found&>(found) =
        SearchFrom(unlimited, lab, *boundsOfCmy, found.depths, nullptr);
    found.lightness = unlimited.lightness = FindWeightOfLightness(lab, found.depths);
    if (found.lightness > 1)
      static_cast<InkObjective::Found&>(found) =
          SearchFrom(unlimited, lab, *boundsOfCmy, found.depths, nullptr);
    if (!objective.Print(found.depths, found.unlimited)) return std::nullopt;
    found.lacksOfColour =
        ShareOfHue(std::array{lab[0], lab[1], lab[2]}) * (found.unlimited - lab).tail<2>().norm();
  }
  Request limited = options;
  limited.lightness = found.lightness;
  static_cast<InkObjective::Found&>(found) = KeepBelowMost(limited, lab, found);
  return found;
}

// More black than that takes the place of grey, as far as there isn't room for it.
InkObjective::Found TXYZ2DevMcMethod::Parts::KeepBelowMost(const Request& options, const Colour& lab,
                                                           const InkObjective::Found& unlimited) const {
  if (!options.mostInk || SumOf(unlimited.depths) <= *options.mostInk) return unlimited;
  Request asked = options;
  if (black >= 0) {
    asked.leastBlack = objective.AmountOf(black, unlimited.depths[black]);
    asked.blackValue = 1 - asked.leastBlack;
  }
  auto found = SearchFrom(asked, lab, *boundsOfCmy, unlimited.depths, nullptr);
  if (black < 0 || found.missed < kMissedBySet) return found;
  // No small step leads further: black hardly darkens what fills the limit, and less of that is lighter.
  Depths start = unlimited.depths;
  double grey = std::min(1 - asked.leastBlack, kBlackForExcess * (SumOf(start) - *options.mostInk));
  for (int ink = 0; ink < start.size(); ++ink)
    if (ink != black && boundsOfCmy->high[ink] > 0)
      grey = std::min(grey, objective.AmountOf(ink, start[ink]));
  for (int ink = 0; ink < start.size(); ++ink)
    if (boundsOfCmy->high[ink] > 0)
      start[ink] =
          objective.DepthOf(ink, objective.AmountOf(ink, start[ink]) + (ink == black ? grey : -grey));
  auto withBlack = SearchFrom(asked, lab, *boundsOfCmy, start, nullptr);
  return withBlack.cost < found.cost ? withBlack : found;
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

double TXYZ2DevMcMethod::Parts::SumOf(const Depths& depths) const {
  double sum = 0;
  for (int ink = 0; ink < depths.size(); ++ink) sum += objective.AmountOf(ink, depths[ink]);
  return sum;
}

double TXYZ2DevMcMethod::Parts::FindWay(const Depths& from, const Depths& to) const {
  double most = 0;
  for (int ink = 0; ink < from.size(); ++ink)
    most = std::max(most, std::abs(objective.AmountOf(ink, to[ink]) - objective.AmountOf(ink, from[ink])));
  return most;
}

double TXYZ2DevMcMethod::Parts::ShareWithin(const Depths& depths, std::optional<double> most) const {
  constexpr double kFar = 0.6;  // of the most
  return most ? std::clamp((1 - SumOf(depths) / *most) / (1 - kFar), 0.0, 1.0) : 1;
}

bool TXYZ2DevMcMethod::Parts::IsFull(const TMap& options, const Depths& depths) const {
  constexpr double kLeft = 0.05;
  return options.mostInk && SumOf(depths) > *options.mostInk - kLeft;
}

double TXYZ2DevMcMethod::Parts::LeastBlackFor(const TMap& options, const Depths& ofSimilarColours) const {
  if (!options.mostInk || !options.blackValue || black < 0) return 0;
  const double wanted = 1 - std::max(*options.blackValue, options.blackFloor);
  return (1 - ShareWithin(ofSimilarColours, options.mostInk)) *
         std::min(wanted, objective.AmountOf(black, ofSimilarColours[black]));
}

Colour TXYZ2DevMcMethod::Parts::GoToInks(const Request& options, const Colour& lab) const {
  if (lattice->GetBounds().size() > 1) return lab;
  const bool keepsHue = options.backProjection == kKeepHue;
  return reach->AimAtSet(0, options.GetMostInk(), lab, keepsHue ? options.ofHue : 1).lab;
}

// Not where a limit keeps the inks from a colour: there steady plates and black count, too.
bool TXYZ2DevMcMethod::Parts::MixSets(const Request& asked, const Colour& lab,
                                      InkObjective::Found& best) const {
  if (!farInks || !FarInks::AreFor(best.missed) || IsFull(asked, best.depths)) return false;
  Request options = asked;
  options.ofHue = asked.backProjection == kKeepHue ? WorthOfHueIn(lab) : 1;
  const auto search = [&](const Colour& wanted, const InkObjective::Bounds& inks, const Depths& from) {
    return SearchToEnd(options, wanted, inks, from, nullptr);
  };
  auto found = farInks->Find({lab, best.depths, best.missed, options.GetMostInk(), options.ofHue}, search);
  if (!found) return false;
  best = *std::move(found);
  return true;
}

// Some colours lie off the way.
void TXYZ2DevMcMethod::Parts::TryOtherSets(const Request& options, const Colour& lab,
                                           const InkLattice::Start& start, InkObjective::Found& best) const {
  constexpr double kLeastGain = 0.1;
  constexpr double kOfWay = 0.5;    // what a plate that is exchanged has to gain
  constexpr double kBeyondAll = 5;  // hardly any other set comes nearer, and there may be many
  const auto sets = std::ssize(process.GetKnownInks());
  const double mostInk = options.GetMostInk();
  for (int known = 0; sets > 1 && known < sets && best.missed >= kMissedBySet; ++known) {
    const double asNear = best.missed - kLeastGain;
    if (best.missed >= kBeyondAll && !start.around.contains(known)) continue;
    if (reach->IsBeyondSet(known, mostInk, lab, asNear)) continue;
    auto found = SearchFrom(options, lab, objective.BoundsOf(known), start.home.depths, nullptr, asNear);
    if (found.missed < asNear && found.missed + kOfWay * FindWay(best.depths, found.depths) < best.missed)
      best = std::move(found);
  }
}

// Others lie too far from the inks of their neighbours.
void TXYZ2DevMcMethod::Parts::TryOverprints(const Request& options, const Colour& lab,
                                            const InkLattice::Start& start, InkObjective::Found& best) const {
  if (best.missed < kMissed) return;
  const double mostInk = options.GetMostInk();
  // Colours beyond the inks gain a little here and there: they stay with the inks of their neighbours.
  // Where only the limit keeps them from a colour, others join little by little. Inks that were never printed
  // together can't, and take over at once where that gains more than the change shows.
  constexpr double kJoinsFrom = kMissed, kTakesOverFrom = 5, kWorthAJump = 2.4;
  const bool isFull = IsFull(options, best.depths), joins = isFull && lattice->GetBounds().size() == 1;
  double asNear = joins ? best.missed - kJoinsFrom : isFull ? best.missed - kWorthAJump : best.missed / 2;
  if (asNear <= 0) return;
  // Nor is a gain worth more of the black that is asked for.
  Request asked = options;
  if (isFull && asked.blackValue && black >= 0)
    asked.leastBlack = std::max(
        asked.leastBlack, std::min(1 - *asked.blackValue, objective.AmountOf(black, best.depths[black])));
  // Of those that join, several may meet the colour. The same ones are to join for its neighbours.
  constexpr double kOfWay = 1;
  // Greys in black have the same greys beside them in two colours over each other, and nothing between both
  // is as good. Half the difference alone would make neighbours alternate.
  constexpr double kOfBlack = 0.4;
  std::optional<InkObjective::Found> nearest;
  const auto blackOf = [&](const Depths& depths) {
    return black < 0 ? 0 : objective.AmountOf(black, depths[black]);
  };
  for (const InkLattice::Overprint* const overprint : lattice->FindOverprintsNear(lab, asNear)) {
    if (reach->IsBeyondInksOf(*overprint, mostInk, lab, asNear)) continue;
    std::set<int> tried(start.known.begin(), start.known.end());
    tried.insert(overprint->known);
    for (const int known : tried) {
      if (reach->IsBeyondSet(known, mostInk, lab, asNear)) continue;
      auto found = SearchFrom(asked, lab, objective.BoundsOf(known), overprint->depths, nullptr, asNear);
      const double price = joins    ? kOfWay * FindWay(best.depths, found.depths)
                           : isFull ? 0
                                    : kOfBlack * std::max(0.0, blackOf(best.depths) - blackOf(found.depths)),
                   worth = found.missed + price;
      if (worth >= asNear) continue;
      asNear = worth;
      nearest = std::move(found);
    }
  }
  if (!nearest) return;
  const double share = (best.missed - asNear - kJoinsFrom) / (kTakesOverFrom - kJoinsFrom);
  if (!joins || share >= 1) {
    best = *std::move(nearest);
    return;
  }
  if (share <= 0) return;
  // Mixed as depths, vivid inks would cover more paper than either, and print too dark. A full limit keeps
  // them from the colour anyway: there steady plates count more.
  constexpr double kFirm = 300;
  Depths mixture(best.depths.size());
  for (int ink = 0; ink < mixture.size(); ++ink)
    mixture[ink] = objective.DepthOf(ink, std::lerp(objective.AmountOf(ink, best.depths[ink]),
                                                    objective.AmountOf(ink, nearest->depths[ink]), share));
  const InkObjective::Home between{
      .depths = mixture, .hold = Depths::Constant(mixture.size(), kFirm), .isPreferred = true};
  best = SearchFrom(options, lab, objective.BoundsOf(0), between.depths, &between);
}

bool TXYZ2DevMcMethod::Parts::MakeLattice() const {
  return *hasLattice.Get({}, [this] {
    lattice = InkLattice::Make(process, objective);
    if (!lattice) return false;
    reach = std::make_unique<InkReach>(objective, *lattice, boundsOfCmy);
    if (lattice->GetBounds().size() > 1)
      farInks = std::make_unique<const FarInks>(objective, *lattice, *reach);
    return true;
  });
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

Depths TXYZ2DevMcMethod::Parts::AmountsOf(const Depths& depths) const {
  Depths amounts(depths.size());
  for (int ink = 0; ink < depths.size(); ++ink) amounts[ink] = objective.AmountOf(ink, depths[ink]);
  return amounts;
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
  std::vector<Answer> answers{{AmountsOf(now), ofCmy.missed}};
  double least = ofCmy.missed;
  const auto& sets = lattice->GetBounds();
  for (int known = 0; known < std::ssize(sets); ++known) {
    const bool hasOthers = (sets[known].high > 0 && boundsOfCmy->high == 0).any();
    if (!hasOthers || reach->IsBeyondSet(known, mostInk, lab, least + FindRoomBeside(least))) continue;
    const auto tryFrom = [&](const Depths& start) {
      const auto found = SearchToEnd(options, lab, sets[known], start, &home);
      if (!std::isfinite(found.cost)) return;
      answers.push_back({AmountsOf(found.depths), std::sqrt(2 * std::max(0.0, found.cost))});
      least = std::min(least, answers.back().away);
    };
    if (IsFarBeyond(known, mostInk, lab)) {
      // Where no others take part in what is nearest, cyan, magenta and yellow have found it.
      const Depths start = reach->AimAtSet(known, mostInk, lab, 1).start;
      if ((boundsOfCmy->high == 0 && start > 0).any()) tryFrom(start);
      continue;
    }
    tryFrom(now);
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
// most vivid colours, next to which they would.
double TXYZ2DevMcMethod::Parts::FindShareOfOthers(const Colour& lab, const OfPage& ofPage) {
  constexpr double kBrown = 25, kVivid = 45;  // chroma
  constexpr double kBeyond = 3;
  const double vivid = (lab.tail<2>().norm() - kBrown) / (kVivid - kBrown),
               beyond = (ofPage.missed - kMet) / kBeyond;
  return std::clamp(std::max(vivid, beyond), 0.0, 1.0);
}

bool TXYZ2DevMcMethod::Parts::Search(const TMap& asked, ColorIn xyz, std::span<double> device,
                                     double& distance, Starts starts) const {
  if (!MakeLattice()) return false;
  Request options{asked};
  constexpr double kHalfByte = 0.5 / 255;  // each ink can be more by so much once it is a byte
  if (options.mostInk) *options.mostInk -= kHalfByte * static_cast<double>(device.size());
  std::array<double, 3> colour;
  process.GetLabSpace().XYZToLab(xyz, colour);
  if (!AllFinite(colour)) return false;
  const Colour wanted = Colour::Map(colour.data());
  Colour lab = options.hue = wanted;
  const auto print = [&](const Depths& depths) {
    for (std::size_t ink = 0; ink < device.size(); ++ink)
      device[ink] = std::clamp(1 - objective.AmountOf(static_cast<int>(ink), depths[ink]), 0.0, 1.0);
  };
  const auto answer = [&](const InkObjective::Found& found) {
    print(found.depths);
    distance = found.missed <= kMet ? 0 : -found.missed;
    return std::isfinite(found.cost);
  };
  const bool keepsHue = options.backProjection == kKeepHue;
  // Of the colour before on a way, or of the nearest one where the hue is to be kept.
  InkObjective::Found given{.depths = Depths(std::ssize(device)), .cost = 0, .missed = 0};
  for (int ink = 0; ink < std::ssize(device); ++ink)
    given.depths[ink] = objective.DepthOf(ink, 1 - device[ink]);
  if (keepsHue) {
    Colour printed;
    if (!objective.Print(given.depths, printed)) return false;
    given.missed = (lab - printed).norm();
  }
  std::optional<OfPage> withCmy;
  if (!keepsHue)
    withCmy = SearchCmy(options, lab);
  else if (options.cmyFirst && boundsOfCmy && !options.isVividPage)
    withCmy = {given, lab, 0};
  if (withCmy && options.isVividPage) {
    const double share = FindShareOfOthers(lab, *withCmy);
    TMap ofAll = asked;
    ofAll.cmyFirst = false;
    if (share > 0 && !Search(ofAll, xyz, device, distance, starts)) return false;
    if (share == 1) return true;
    if (share == 0) return answer(*withCmy);
    return answer(MixWithCmy(options, lab, AmountsOf(withCmy->depths),
                             1 - Depths::Map(device.data(), std::ssize(device)), share));
  }
  if (withCmy && !keepsHue) {
    // Others make colours more vivid. For greys they do no more than keep the shadows from getting lost, and
    // they don't make up for the limit: what is darkest within it would differ from colour to colour.
    constexpr double kMostLost = 2.5, kVivid = 5;
    const double vivid = std::min(1.0, withCmy->lacksOfColour / kVivid),
                 tooLight = (1 - vivid) * std::max(0.0, withCmy->unlimited[0] - lab[0]);
    if (withCmy->lacksOfColour <= kMet && tooLight <= kMostLost) return answer(*withCmy);
    Colour limited;
    if (!objective.Print(withCmy->depths, limited)) return false;
    lab += limited - withCmy->unlimited;
    lab[0] += std::min(tooLight, kMostLost);
    withCmy->missed = withCmy->lacksOfColour;
    options.kept = FindKept(options, *withCmy);
    options.lightness = withCmy->lightness;
  }
  if (!withCmy) lab = GoToInks(options, lab);
  InkLattice::Start start = lattice->FindStart(lab, withCmy ? &*withCmy : nullptr);
  if (lab != wanted && !withCmy && !options.mostInk) {
    // Black prints the same greys as two colours over each other. So far out a mixture of both is as good,
    // and neighbours have nearly the same one. Within a limit it would take the room of darker ones.
    constexpr double kFirm = 300;
    start.home.hold += kFirm * std::min((lab - wanted).norm() / InkReach::kFarBeyond, 1.0);
  }
  const bool joinsSets = withCmy && !keepsHue && starts == Starts::all && lattice->GetBounds().size() > 1;
  options.leastBlack = LeastBlackFor(options, joinsSets ? withCmy->depths : start.home.depths);
  InkObjective::Found best = given;
  if (keepsHue && !withCmy && MixSets(options, lab, best)) return answer(best);
  best.cost = std::numeric_limits<double>::infinity();
  const auto tryFrom = [&](int known, const Depths& depths, const InkObjective::Home* home) {
    if (auto found = SearchFrom(options, lab, objective.BoundsOf(known), depths, home);
        found.cost < best.cost)
      best = std::move(found);
  };
  if (joinsSets) {
    best = *withCmy;
    JoinOtherSets(options, lab, best);
  } else {
    for (const int known : start.known) tryFrom(known, start.home.depths, &start.home);
  }
  // A grey has any hue, and nothing leads from there to vivid colours: so the nearest colour is a start, too.
  // Any set of inks may print it.
  for (int known = 0; keepsHue && known < std::ssize(process.GetKnownInks()); ++known)
    tryFrom(known, given.depths, nullptr);
  // Neighbours may print other inks, which miss by more what those on the way still reach.
  if (starts == Starts::ofNeighbours && !keepsHue && best.missed >= kMissedBySet)
    for (const int known : lattice->WithMostOf(given.depths))
      if (auto found =
              SearchFrom(options, lab, objective.BoundsOf(known), given.depths, nullptr, best.missed);
          found.missed < best.missed)
        best = std::move(found);
  if (!std::isfinite(best.cost)) return false;
  if (!keepsHue && (withCmy || !MixSets(options, lab, best))) {
    if (!withCmy) TryOtherSets(options, lab, start, best);
    if (starts == Starts::all && !withCmy && lab == wanted)
      TryOverprints(options, lab, start, best);
    else if (starts == Starts::all && withCmy && !joinsSets)
      JoinOthers(options, lab, best);
  }
  if (lab != wanted) {
    Colour printed;
    if (!objective.Print(best.depths, printed)) return false;
    best.missed = (wanted - printed).norm();
  }

  print(best.depths);
  // What is left of a colour among those that are printed is due to the steps of some processes. Who is on
  // the way to the edge needs to see it.
  constexpr double kStep = 0.95, kSome = 0.002;
  const auto isFree = [&](double value) { return value > kSome && value < 1 - kSome; };
  const bool isOnWay = starts == Starts::ofNeighbours;
  const bool isInside =
      !keepsHue &&
      (start.isInside || ((printsInSteps || !isOnWay) && std::ranges::count_if(device, isFree) >= 3));
  const double missed = isInside ? std::clamp(2 * (best.missed - kStep), 0.0, best.missed) : best.missed;
  distance = missed <= -kReachedDistance || (!isOnWay && best.missed <= kMet) ? 0 : -missed;
  return true;
}

// The nearest inks for who goes from colour to colour until these are printed.
class TXYZ2DevMcMethod::OnTheWay : public TXYZ2DevMethod {
 public:
  OnTheWay(const Parts& parts, TXYZ2DevSetup setup) : TXYZ2DevMethod(std::move(setup)), parts_(parts) {}

  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance) const override {
    distance = 0;
    if (!IsWhite(xyz)) return parts_.Search(options, xyz, device, distance, Starts::ofNeighbours);
    std::ranges::fill(device, 1.0);
    return true;
  }
  bool IsInGamut(const TMap& options, ColorIn xyz) const override {
    return parts_.process.IsInGamut(options, xyz);
  }

 private:
  const Parts& parts_;
};

TXYZ2DevMcMethod::TXYZ2DevMcMethod(const TLibrary& library, TXYZ2DevSetup setup, int)
    : TXYZ2DevMethod(setup) {
  if (!IsUsable()) return;
  const int black = GetBlackChannel() >= 0 ? GetBlackChannel() : FindBlackInk(*this);
  std::unique_ptr<Parts> parts(new Parts{*this, library, black, InkObjective(*this, black)});
  parts->printsInSteps = PrintsInSteps(*this);
  parts->boundsOfCmy = FindBoundsOfCmy(*this, parts->objective);
  if (!setup.keep && !parts->MakeLattice()) return;
  parts->minimalBlack = MinimalBlackSeparation::Make(library, *this);
  if (!parts->minimalBlack) parts->onTheWay = std::make_unique<OnTheWay>(*parts, std::move(setup));
  parts_ = std::move(parts);
}

TXYZ2DevMcMethod::~TXYZ2DevMcMethod() = default;

bool TXYZ2DevMcMethod::Convert(const TMap& options, ColorIn xyz, std::span<double> device,
                               double& distance) const {
  std::ranges::fill(device, 1.0);
  distance = 0;
  if (!parts_) return false;
  if (IsWhite(xyz)) return true;
  const auto searchAll = [&](const TMap& asked, ColorIn colour, std::span<double> found, double& remaining) {
    return parts_->Search(asked, colour, found, remaining);
  };
  const bool savesBlack = parts_->minimalBlack && options.multichannel;
  const auto searchFor = [&](const TMap& asked, ColorIn colour, std::span<double> found, double& remaining) {
    const bool keepsHue = asked.backProjection == kKeepHue;
    return savesBlack && !keepsHue ? parts_->minimalBlack->Convert(asked, colour, found, remaining, searchAll)
                                   : searchAll(asked, colour, found, remaining);
  };
  const auto search = [&](const TMap& asked, std::span<double> found, double& remaining) {
    if (!searchFor(asked, xyz, found, remaining)) return false;
    if (remaining >= kReachedDistance) remaining = 0;
    return true;
  };
  const TXYZ2DevMethod& method = parts_->onTheWay ? *parts_->onTheWay : *this;
  const auto map = MapAlongHue(parts_->alongHue, parts_->library, method, xyz);
  // Others join cyan, magenta and yellow only as far as these miss a colour, so with them first the way would
  // go on to what they reach alone.
  const auto mapAlongHue = [&](const TMap& asked, std::span<double> found, double& remaining) {
    TMap ofAll = asked;
    ofAll.cmyFirst = false;
    if (!map(ofAll, found, remaining)) return false;
    if (!asked.cmyFirst) return true;
    std::array<double, 3> edge;
    if (!ToLab(found, edge)) return false;
    GetLabSpace().LabToXYZ(edge, edge);
    double ofEdge = 0;  // whose inks are nearly met: what remains is told by the way
    return searchFor(asked, edge, found, ofEdge);
  };
  std::array<double, 3> lab;
  GetLabSpace().XYZToLab(xyz, lab);
  if (FindInksOfAny(*this, options, lab, device, distance, search, mapAlongHue)) return true;
  std::ranges::fill(device, 1.0);
  return false;
}

bool TXYZ2DevMcMethod::IsInGamut(const TMap& options, ColorIn xyz) const {
  constexpr double kInside = -0.5;
  TMap nearest = options;
  nearest.backProjection = kToNearest;
  std::vector<double> device(GetNrChannels());
  double distance = 0;
  return parts_ && (IsWhite(xyz) || (parts_->Search(nearest, xyz, device, distance) && distance >= kInside));
}
