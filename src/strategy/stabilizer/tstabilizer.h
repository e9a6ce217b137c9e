#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "process/tproc.h"
#include "strategy/stabilizer/build_combinations.h"
#include "strategy/stabilizer/build_search.h"
#include "strategy/stabilizer/tstabilizepar.h"

// Makes the colour builds of a process: the device values that print a Lab, absolute under the library's
// defaults. Several may work for one process at the same time.
//
// Functions answer 0 when done. Otherwise the device values stay as they were.
class TStabilizer {
 public:
  // No colour: the process prints none, or the Lab is not one.
  enum Status { noColour = -1, done = 0, unknownInks = 5, contradictingLocks = 6 };
  // What RefineColorBuild may change; any other number refines, too.
  enum RefineFlags { dontRefine = 0, keepInksOfCmyk = 2, keepInks = 4, avoidTraces = 8 };
  // The intent and difference function don't count.
  using Options = TProc::FromLabOptions;

  // Where nobody chose a policy, measured processes of many inks print with cyan, magenta, yellow and black
  // what these can, as long as all of them may print.
  static Options WithDefaultPolicy(Options options, const TProc& proc);

  // Unknown inks are those that belong to no ink set, or more than seven. Where they are accepted, a build
  // keeps to the inks of its match, and rules for single inks hold for those that have a name in an ink set.
  enum class Inks { ofInkSets, any };
  explicit TStabilizer(std::shared_ptr<TProc> proc, Inks accepted = Inks::ofInkSets);
  Status GetStatus() const { return status_; }

  // What TProc::MatchLabGuess finds, refined. By the policy WithinTolerance further inks join the first four
  // only where those miss by more than the tolerance; unrefined builds keep to the first four.
  Status GenerateBestMatchColorBuild(TQor::DifferenceFunction difference, ColorIn lab,
                                     std::span<double> device, const Options& options, int refineFlags,
                                     const TProc::StartFunction& findStart = {});
  // The same, made stable.
  Status GenerateStabilizedColorBuild(const TStabilizePar& par, ColorIn lab, std::span<double> device,
                                      const Options& options, int refineFlags, bool& changed,
                                      const TProc::StartFunction& findStart = {});
  // Leaves a build that is stable as it is.
  Status StabilizeBestMatchColorBuild(const TStabilizePar& par, ColorIn lab, std::span<const double> build,
                                      std::span<double> device, const Options& options, bool& changed);
  // Brings a build nearer to the colour. Locked inks stay, one flag for each; without flags none is locked.
  // Where no allowed inks print together with them, the build comes back as it was.
  Status RefineColorBuild(TQor::DifferenceFunction difference, ColorIn lab, std::span<const double> build,
                          const std::vector<bool>& locks, std::span<double> device, const Options& options,
                          int refineFlags);

 private:
  // Those that the options leave for a build.
  BuildCombinations GetCombinations(const Options& options, const InkAmounts& inks) const;
  std::optional<BuildSearch::Build> Match(TQor::DifferenceFunction difference, ColorIn lab,
                                          const Options& options, int refineFlags,
                                          const TProc::StartFunction& findStart);
  std::optional<BuildSearch::Build> Refine(TQor::DifferenceFunction difference, ColorIn lab,
                                           const InkAmounts& inks, const std::vector<bool>& locks,
                                           const Options& options, int refineFlags);

  std::shared_ptr<TProc> proc_;
  std::vector<TQor::InkSetInk> inks_;  // which standard ink each one is
  int black_ = -1;
  BuildCombinations combinations_;  // none for unknown inks
  Status status_ = unknownInks;
};

// The mask with the inks that a build uses already; an empty one has them all.
std::vector<bool> SelectInksOf(std::span<const double> build, std::vector<bool> mask);
