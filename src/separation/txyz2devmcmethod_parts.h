#pragma once

#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "platform/parallel/made_once.h"
#include "separation/far_inks.h"
#include "separation/gamut_map.h"
#include "separation/ink_lattice.h"
#include "separation/ink_objective.h"
#include "separation/ink_reach.h"
#include "separation/minimal_black.h"
#include "separation/txyz2devmcmethod.h"

// How it searches for the inks of a colour.
struct TXYZ2DevMcMethod::Parts {
  using Colour = InkObjective::Colour;
  using Depths = InkObjective::Depths;

  // Lab differences from which on other sets of inks, and other starts, are worth a try. Inks change at once
  // there.
  static constexpr double kMissedBySet = 0.4, kMissed = 1;
  static constexpr double kMet = 0.15;  // hardly any difference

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
    Colour wanted{};        // whose view counts

    double GetMostInk() const { return mostInk.value_or(std::numeric_limits<double>::infinity()); }
  };

  bool MakeLattice() const;  // false when the process fails
  // Where searches begin: with the inks of neighbours alone, or also with overprints.
  enum class Starts { ofNeighbours, all };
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
    double ofOthers;  // how much of a colour that they miss is left to the best inks of all, from 0 to 1
  };
  // Beside the black that is asked for. Nothing where other inks are as good.
  std::optional<OfPage> SearchCmy(const Request& options, const Colour& lab) const;
  InkObjective::Found KeepBelowMost(const Request& options, const Colour& lab,
                                    const InkObjective::Found& unlimited) const;
  // The nearest mixture of printed colours, for one that is far beyond inks that are known together.
  Colour GoToInks(const Request& options, const Colour& lab) const;
  // For colours far beyond inks that never met, of which `best` has the nearest one. False for others.
  bool MixSets(const Request& options, const Colour& lab, InkObjective::Found& best) const;
  void TryOtherSets(const Request& options, const Colour& lab, const InkLattice::Start& start,
                    InkObjective::Found& best) const;
  void StayWithNeighbours(const Request& options, const Colour& lab, const InkLattice::Start& start,
                          InkObjective::Found& best) const;
  void TryOverprints(const Request& options, const Colour& lab, const InkLattice::Start& start,
                     InkObjective::Found& best) const;
  // Near to a mixture of both, with that share of the second, so that colours pass steadily from one to the
  // other and may miss a little on the way.
  InkObjective::Found SearchBetween(const Request& options, const Colour& lab, const Depths& from,
                                    const Depths& to, double share) const;
  Depths Mix(const Depths& from, const Depths& to, double share) const;  // as amounts
  Depths AmountsOf(const Depths& depths) const;
  Depths DepthsOf(std::span<const double> device) const;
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
