#include "separation/txyz2devmcmethod.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <ranges>
#include <set>
#include <utility>
#include <vector>

#include "platform/numeric/finite.h"
#include "separation/between_overprints.h"
#include "separation/black_ink.h"
#include "separation/far_colours.h"
#include "separation/txyz2devmcmethod_parts.h"

namespace {

using Colour = InkObjective::Colour;
using Depths = InkObjective::Depths;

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
  const InkObjective::Black wanted = BlackFor(options, lab, bounds);
  InkObjective::Wish wish{.lab = lab, .bounds = bounds, .black = wanted, .home = home};
  wish.asNear = asNear;
  wish.view = ViewOf(options.wanted, options.backProjection);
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
  return reach->AimAtSet(0, options.GetMostInk(), lab, options.backProjection).lab;
}

// Not where a limit keeps the inks from a colour: there steady plates and black count, too.
bool TXYZ2DevMcMethod::Parts::MixSets(const Request& options, const Colour& lab,
                                      InkObjective::Found& best) const {
  if (!farInks || !FarInks::AreFor(best.missed) || IsFull(options, best.depths)) return false;
  const auto search = [&](const Colour& wanted, const InkObjective::Bounds& inks, const Depths& from) {
    return SearchToEnd(options, wanted, inks, from, nullptr);
  };
  auto found =
      farInks->Find({lab, best.depths, best.missed, options.GetMostInk(), options.backProjection}, search);
  if (!found) return false;
  best = *std::move(found);
  return true;
}

// Some colours lie off the way.
void TXYZ2DevMcMethod::Parts::TryOtherSets(const Request& options, const Colour& lab,
                                           const InkLattice::Start& start, InkObjective::Found& best) const {
  constexpr double kLeastGain = 0.1;
  // What a plate that is exchanged has to gain, at least and of the difference. Far from a colour less than
  // half of that doesn't show, and neighbours would alternate.
  constexpr double kOfWay = 0.5;
  constexpr double kBeyondAll = 5;  // hardly any other set gains that much
  const auto sets = std::ssize(process.GetKnownInks());
  const double mostInk = options.GetMostInk();
  if (sets == 1 || best.missed >= kBeyondAll) return;
  for (int known = 0; known < sets && best.missed >= kMissedBySet; ++known) {
    const double asNear = best.missed - kLeastGain;
    if (reach->IsBeyondSet(known, mostInk, lab, asNear)) continue;
    // What its own set has found is near the end of that search.
    const Depths& from = std::ranges::count(start.known, known) > 0 ? best.depths : start.home.depths;
    auto found = SearchFrom(options, lab, objective.BoundsOf(known), from, nullptr, asNear);
    const double ofWay = kOfWay * std::max(1.0, best.missed);
    if (found.missed < asNear && found.missed + ofWay * FindWay(best.depths, found.depths) < best.missed)
      best = std::move(found);
  }
}

// Of inks that have met, one or another can come as near to a colour beyond them, and so does any mixture of
// both. The search ends with either, so neighbours would alternate: they stay with the mixture that they
// know.
void TXYZ2DevMcMethod::Parts::StayWithNeighbours(const Request& options, const Colour& lab,
                                                 const InkLattice::Start& start,
                                                 InkObjective::Found& best) const {
  constexpr double kFirm = 100, kMostLost = 1;
  if (lattice->GetBounds().size() == 1 || start.known.size() > 1 || best.missed <= kMissed) return;
  InkObjective::Home home = start.home;
  home.hold += kFirm;
  const auto held = SearchFrom(options, lab, objective.BoundsOf(start.known.front()), home.depths, &home);
  const double share = std::clamp(1 - (held.missed - best.missed) / kMostLost, 0.0, 1.0) *
                       std::min(best.missed / kMissed - 1, 1.0);
  if (!std::isfinite(held.cost)) return;
  best.depths = Mix(best.depths, held.depths, share);
  best.missed = std::lerp(best.missed, held.missed, share);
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
  const auto isBeyond = [&](int known) { return reach->IsBeyondSet(known, mostInk, lab, asNear); };
  const auto sets = std::views::iota(0, static_cast<int>(lattice->GetBounds().size()));
  if (asNear <= 0 || std::ranges::all_of(sets, isBeyond)) return;
  // Nor is a gain worth more of the black that is asked for.
  Request asked = options;
  if (isFull && asked.blackValue && black >= 0)
    asked.leastBlack = std::max(
        asked.leastBlack, std::min(1 - *asked.blackValue, objective.AmountOf(black, best.depths[black])));
  // Of those that join, several may meet the colour. The same ones are to join for its neighbours.
  constexpr double kOfWay = 1;
  // What images lose between two sets of inks, as their neighbours print mixtures of both, counts so much.
  // Colours that are met are worth it.
  constexpr double kOfLoss = 0.3;
  std::optional<InkObjective::Found> nearest;
  const auto loseBetween = [&](const Depths& others) {
    Colour printed;
    return objective.Print(Mix(best.depths, others, 0.5), printed) ? (lab - printed).norm() - best.missed : 0;
  };
  for (const InkLattice::Overprint* const overprint : lattice->FindOverprintsNear(lab, asNear)) {
    // Of few overprints the hull is smaller than what the inks print between them.
    if (reach->IsBeyondInksOf(*overprint, mostInk, lab, best.missed)) continue;
    std::set<int> tried(start.known.begin(), start.known.end());
    tried.insert(overprint->known);
    for (const int known : tried) {
      if (isBeyond(known)) continue;
      auto found = SearchFrom(asked, lab, objective.BoundsOf(known), overprint->depths, nullptr, asNear);
      if (found.missed >= asNear) continue;
      const double price = joins    ? kOfWay * FindWay(best.depths, found.depths)
                           : isFull ? 0
                                    : kOfLoss * std::min(found.missed, 1.0) *
                                          std::max(0.0, loseBetween(found.depths)),
                   worth = found.missed + price;
      if (worth >= asNear) continue;
      asNear = worth;
      nearest = std::move(found);
    }
  }
  if (!nearest) return;
  const double share = joins ? (best.missed - asNear - kJoinsFrom) / (kTakesOverFrom - kJoinsFrom) : 1;
  if (share <= 0) return;
  const auto findPassed = [&] {
    const double lost = loseBetween(nearest->depths);
    // Nobody passes slowly where nothing good lies between both: those that are clearly nearer print all.
    const bool isJump = lost > kMostLostBetween && best.missed - nearest->missed > kWorthAJump;
    return isJump ? 1 : ShareOfNearer(share, lost);
  };
  const double passed = share < 1 ? findPassed() : 1;
  if (passed <= 0) return;
  if (passed >= 1) {
    best = *std::move(nearest);
    return;
  }
  best = SearchBetween(options, lab, best.depths, nearest->depths, passed);
}

InkObjective::Found TXYZ2DevMcMethod::Parts::SearchBetween(const Request& options, const Colour& lab,
                                                           const Depths& from, const Depths& to,
                                                           double share) const {
  constexpr double kFirm = 50;
  const InkObjective::Home mixture{
      .depths = Mix(from, to, share), .hold = Depths::Constant(from.size(), kFirm), .isPreferred = true};
  InkObjective::Bounds inks = objective.BoundsOf(0);
  inks.low = inks.low.min(from).min(to);
  inks.high = inks.high.max(from).max(to);
  return SearchFrom(options, lab, inks, mixture.depths, &mixture);
}

// Mixed as depths, vivid inks would cover more paper than either, and print too dark.
Depths TXYZ2DevMcMethod::Parts::Mix(const Depths& from, const Depths& to, double share) const {
  Depths mixture = AmountsOf(from) + share * (AmountsOf(to) - AmountsOf(from));
  for (int ink = 0; ink < mixture.size(); ++ink) mixture[ink] = objective.DepthOf(ink, mixture[ink]);
  return mixture;
}

bool TXYZ2DevMcMethod::Parts::MakeLattice() const {
  return *hasLattice.Get({}, [this] {
    lattice = InkLattice::Make(process, objective);
    if (!lattice) return false;
    reach = std::make_unique<InkReach>(objective, *lattice);
    if (lattice->GetBounds().size() > 1)
      farInks = std::make_unique<const FarInks>(objective, *lattice, *reach);
    return true;
  });
}

Depths TXYZ2DevMcMethod::Parts::AmountsOf(const Depths& depths) const {
  Depths amounts(depths.size());
  for (int ink = 0; ink < depths.size(); ++ink) amounts[ink] = objective.AmountOf(ink, depths[ink]);
  return amounts;
}

Depths TXYZ2DevMcMethod::Parts::DepthsOf(std::span<const double> device) const {
  Depths depths(std::ssize(device));
  for (int ink = 0; ink < depths.size(); ++ink) depths[ink] = objective.DepthOf(ink, 1 - device[ink]);
  return depths;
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
  Colour lab = options.wanted = wanted;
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
  InkObjective::Found given{.depths = DepthsOf(device), .cost = 0, .missed = 0};
  if (keepsHue) {
    Colour printed;
    if (!objective.Print(given.depths, printed)) return false;
    given.missed = (lab - printed).norm();
  }
  if (!keepsHue)
    if (const auto ofCmy = SearchCmy(options, lab)) {
      if (ofCmy->ofOthers == 0) return answer(*ofCmy);
      TMap ofAll = asked;
      ofAll.cmyFirst = false;
      if (!Search(ofAll, xyz, device, distance, starts)) return false;
      if (ofCmy->ofOthers == 1) return true;
      return answer(SearchBetween(options, lab, ofCmy->depths, DepthsOf(device), ofCmy->ofOthers));
    }
  lab = GoToInks(options, lab);
  InkLattice::Start start = lattice->FindStart(lab);
  if (lab != wanted) {
    // Black prints the same greys as two colours over each other. So far out a mixture of both is as good,
    // and neighbours have nearly the same one. Near a limit it would take the room of darker ones. Without
    // black, halves of two dark greys are a lighter one.
    constexpr double kFirm = 300;
    const double room = std::max(0.0, 2 * ShareWithin(start.home.depths, options.mostInk) - 1),
                 worth = black < 0 ? std::pow(ShareOfHue(colour), 2) : 1;
    start.home.hold += kFirm * worth * room * std::min((lab - wanted).norm() / InkReach::kFarBeyond, 1.0);
  }
  options.leastBlack = LeastBlackFor(options, start.home.depths);
  InkObjective::Found best = given;
  if (keepsHue && MixSets(options, lab, best)) return answer(best);
  best.cost = std::numeric_limits<double>::infinity();
  const auto tryFrom = [&](int known, const Depths& depths, const InkObjective::Home* home) {
    if (auto found = SearchFrom(options, lab, objective.BoundsOf(known), depths, home);
        found.cost < best.cost)
      best = std::move(found);
  };
  for (const int known : start.known) tryFrom(known, start.home.depths, &start.home);
  // A grey has any hue, and nothing leads from there to vivid colours. What each set prints next to the
  // colour is known well enough to begin there, and to leave out those that can't be better. They will be
  // mixed with the nearest inks, which often prints much darker than either where they are others.
  constexpr double kOfNearest = 12;
  const InkObjective::Home nearest{.depths = given.depths,
                                   .hold = Depths::Constant(std::ssize(device), kOfNearest)};
  if (keepsHue)
    for (const auto& [known, aim, distance] :
         reach->AimAtSets(options.GetMostInk(), lab, options.backProjection)) {
      if (distance * distance / 2 >= best.cost) break;
      tryFrom(known, aim.start, &nearest);
    }
  // Neighbours may print other inks, which miss by more what those on the way still reach.
  if (starts == Starts::ofNeighbours && !keepsHue && best.missed >= kMissedBySet)
    for (const int known : lattice->WithMostOf(given.depths))
      if (auto found =
              SearchFrom(options, lab, objective.BoundsOf(known), given.depths, nullptr, best.missed);
          found.missed < best.missed)
        best = std::move(found);
  if (!std::isfinite(best.cost)) return false;
  if (!keepsHue && !MixSets(options, lab, best)) {
    const Depths ofNeighbours = best.depths;
    TryOtherSets(options, lab, start, best);
    if (starts == Starts::all && (best.depths == ofNeighbours).all())
      StayWithNeighbours(options, lab, start, best);
    if (starts == Starts::all && lab == wanted) TryOverprints(options, lab, start, best);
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
    if (!IsWhite(xyz)) return parts_.Search(options, xyz, device, distance, Parts::Starts::ofNeighbours);
    std::ranges::fill(device, 1.0);
    return true;
  }
  bool IsInGamut(const TMap& options, ColorIn xyz) const override {
    return parts_.process.IsInGamut(options, xyz);
  }

 private:
  const Parts& parts_;
};

TXYZ2DevMcMethod::TXYZ2DevMcMethod(const TLibrary& library, TXYZ2DevSetup setup) : TXYZ2DevMethod(setup) {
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
  // The way is that of all inks: with cyan, magenta and yellow first it could go on to what these reach
  // alone.
  const auto mapAlongHue = [&](const TMap& asked, std::span<double> found, double& remaining) {
    TMap ofAll = asked;
    ofAll.cmyFirst = false;
    const WayAlongHue way = map(ofAll, found, remaining);
    if (way == WayAlongHue::none || !asked.cmyFirst) return way;
    std::array<double, 3> edge;
    if (!ToLab(found, edge)) return WayAlongHue::none;
    GetLabSpace().LabToXYZ(edge, edge);
    double ofEdge = 0;  // whose inks are nearly met: what remains is told by the way
    return searchFor(asked, edge, found, ofEdge) ? way : WayAlongHue::none;
  };
  // The nearest colour and that of the hue can have other inks, which print much duller ones together.
  const auto findBetween = [&](const TMap& asked, ColorIn between, std::span<double> mixture) {
    constexpr double kDull = 1;
    Colour printed;
    if (!ToLab(mixture, std::span(printed.data(), 3)) ||
        (printed - Colour::Map(between.data())).norm() <= kDull)
      return;
    TMap nearest = asked;
    nearest.backProjection = kToNearest;
    std::array<double, 3> colour;
    GetLabSpace().LabToXYZ(between, colour);
    std::vector<double> inks(mixture.size(), 1.0);
    double missed = 0;
    if (searchFor(nearest, colour, inks, missed)) std::ranges::copy(inks, mixture.begin());
  };
  std::array<double, 3> lab;
  GetLabSpace().XYZToLab(xyz, lab);
  if (FindInksOfAny(*this, options, lab, device, distance, search, mapAlongHue, findBetween)) return true;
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
