/*
 * Finds ink builds for a Lab colour and makes them stable. Match asks the process for a first
 * build and Refine searches on from it; StabilizeBestMatchColorBuild replaces a build that breaks
 * its rules. The searches work on ink amounts from 0 to 1, while device values run the other way,
 * with 1 for no ink. The constructor decides whether the process can be used: unless it sets
 * `status_` to done, the methods that fill device values return that status and leave them alone.
 */
#include "strategy/stabilizer/tstabilizer.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <ranges>

#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "strategy/stabilizer/stabilizing_options.h"
#include "strategy/stabilizer/stabilizing_rules.h"

using TQor::BlackGeneration;
using TQor::CmykPolicy;
using TQor::DifferenceFunction;
using TQor::InkSetInk;
using Build = BuildSearch::Build;
using Rule = BuildSearch::Rule;

namespace {

constexpr std::size_t kMostStandardInks = 7;

// Colour differences for a whole ink. Among builds of the same colour the one most like the given one is
// taken; by the options the black is worth more.
constexpr double kWeight = 0.1, kWeightOfBlack = 10;

// The difference to a colour that the process cannot tell is a million, or no number.
bool IsColour(double difference) { return difference < 1e6; }

struct NamedInks {
  std::vector<InkSetInk> inks;  // which standard ink each one is; None for others
  bool makeSet;
};

NamedInks NameInks(const TProc& proc) {
  const std::size_t count = proc.GetNrInks();
  const auto ofSet = GetInkSetInksInInkSet(proc.GetInkSet(true));
  // They may stand in another order than in the set.
  auto own = GetInkSetInks(*proc.GetLibrary(), proc.GetInkInfo(), true);
  // Own names that hold the inks of the set in another order are kept: black, cyan, magenta,
  // yellow passes for a set of these four. If they differ from the set, the set's own order is
  // taken. A set of another size, or of more than 7 inks, leaves `makeSet` false, and missing
  // names become None.
  const bool makeSet = ofSet.size() == count && count <= kMostStandardInks;
  if (makeSet && !std::ranges::is_permutation(own, ofSet)) return {ofSet, true};
  own.resize(count, InkSetInk::None);
  return {std::move(own), makeSet};
}

// The inks that a build has, in any amount.
InkRanges RangesOf(const InkAmounts& inks) {
  InkRanges ranges;
  for (const double amount : inks) ranges.push_back({0, amount > 0 ? 1.0 : 0.0});
  return ranges;
}

// Whether only cyan, magenta, yellow and black count for a build.
bool KeepsToCmyk(const TProc& proc, const TProc::FromLabOptions& options, const InkAmounts& inks) {
  // Always and Off decide by themselves. WithinTolerance goes by the build: one further ink in any
  // amount makes it false, and a build without ink gives true.
  if (options.cmykPolicy != CmykPolicy::WithinTolerance) return options.cmykPolicy == CmykPolicy::Always;
  for (std::size_t ink = 0; ink < inks.size(); ++ink)
    if (inks[ink] > 0 && !proc.IsCmykInk(static_cast<int>(ink))) return false;
  return true;
}

// What a build may print in all. Bytes are rounded, which must not take it beyond the limit: then the job
// would reduce what is stable. A build that keeps the limit may stay as it is.
double MostInkOfBuild(const InkLimits& limits, const InkAmounts& given) {
  constexpr double kHalfByte = 0.5 / 255;
  if (limits.maxCoverage <= 0) return std::numeric_limits<double>::infinity();
  const double most = limits.maxCoverage / 100.0;
  // With 4 inks and a limit of 300 percent, `most` is 3 and the margin 4 * 0.5 / 255, about 0.008.
  // A given total of 2.5 allows 2.992, one of 2.995 is allowed as it is, and one of 3.2 is cut to
  // 3.
  return std::clamp(TotalInk(given), most - static_cast<double>(given.size()) * kHalfByte, most);
}

// Whether a build has inks that no combination has, since they are not selected.
bool UsesOthers(const InkAmounts& inks, const BuildCombinations& combinations) {
  for (std::size_t ink = 0; ink < inks.size(); ++ink) {
    const auto hasInk = [ink](const InkRanges& ranges) { return ranges[ink].most > 0; };
    if (inks[ink] > 0 && std::ranges::none_of(combinations, hasInk)) return true;
  }
  return false;
}

}  // namespace

TStabilizer::TStabilizer(std::shared_ptr<TProc> proc, Inks accepted) : proc_(std::move(proc)) {
  auto [inks, makeSet] = NameInks(*proc_);
  inks_ = std::move(inks);
  if (proc_->IsPseudoProc() || inks_.empty() || !(makeSet || accepted == Inks::any)) return;
  const auto black = std::ranges::find(inks_, InkSetInk::Black);
  if (black != inks_.end()) black_ = static_cast<int>(black - inks_.begin());
  // Without a set `combinations_` stays empty, and GetCombinations then starts from just the inks
  // of the build.
  if (makeSet) combinations_ = MakeBuildCombinations(*proc_, inks_);
  status_ = done;
}

TStabilizer::Options TStabilizer::WithDefaultPolicy(Options options, const TProc& proc) {
  if (options.blackGeneration == BlackGeneration::Separation && options.cmykPolicy == CmykPolicy::Off &&
      proc.IsMCProc()) {
    options.cmykPolicy = CmykPolicy::WithinTolerance;
    options.tolerance = 1;
  }
  // Where cyan, magenta or yellow must not print, the further inks have to.
  const auto cmyk = proc.GetCmykInks();
  const auto isLeftOut = [&](int ink) { return !options.limits.Allows(ink); };
  const bool lacksColour = std::ranges::any_of(cmyk | std::views::take(3), isLeftOut);
  // Comes last, so that it overrules the policy set above and even an asked Always. A black that
  // is left out is no reason, and with four inks or fewer there are no further ones to turn to.
  if (lacksColour && proc.GetNrInks() > 4) options.cmykPolicy = CmykPolicy::Off;
  return options;
}

BuildCombinations TStabilizer::GetCombinations(const Options& options, const InkAmounts& inks) const {
  const InkLimits limits =
      KeepsToCmyk(*proc_, options, inks) ? proc_->KeepToCmyk(options.limits) : options.limits;
  std::vector<bool> left;
  for (std::size_t ink = 0; ink < inks.size(); ++ink) left.push_back(!limits.Allows(ink));
  return WithoutInks(combinations_.empty() ? BuildCombinations{RangesOf(inks)} : combinations_, left);
}

std::optional<Build> TStabilizer::Refine(DifferenceFunction difference, ColorIn lab, const InkAmounts& inks,
                                         const std::vector<bool>& locks, const Options& options,
                                         int refineFlags) {
  // Empty when the locks leave no combination; RefineColorBuild reports the missing result as
  // contradictingLocks.
  auto combinations = WithLockedInks(GetCombinations(options, inks), locks, inks);
  if (combinations.empty()) return std::nullopt;
  const bool isPlainCmyk =
      KeepsToCmyk(*proc_, options, inks) && options.blackGeneration == BlackGeneration::Separation;
  if ((refineFlags & keepInks) || ((refineFlags & keepInksOfCmyk) && isPlainCmyk)) {
    // The first combination that has room for the build becomes the sole one. When none has, all
    // of them stay open in spite of the flag.
    const auto own =
        std::ranges::find_if(combinations, [&](const auto& next) { return IsWithin(inks, next); });
    if (own != combinations.end()) combinations = {InkRanges(*own)};
  }

  BuildSearch search(*proc_,
                     {{lab[0], lab[1], lab[2]},
                      difference,
                      inks,
                      std::vector(inks.size(), kWeight),
                      MostInkOfBuild(options.limits, inks),
                      options.illuminant},
                     std::move(combinations));
  std::vector<Rule> rules;
  if (refineFlags & avoidTraces) rules.push_back(PayForTraces());
  auto refined = search.Find(rules);
  if (!refined) return search.At(inks);
  // Further inks have to be worth it.
  const int used = CountUsedInks(inks);
  if (CountUsedInks(refined->inks) <= used) return refined;
  rules.push_back(AtMostInks(used));
  // The cost of the first find plus kVisible is the bound here: a build without further inks may
  // be that much worse and still win.
  const auto plain = search.Find(rules, refined->cost + kVisible);
  return plain ? plain : refined;
}

std::optional<Build> TStabilizer::Match(DifferenceFunction difference, ColorIn lab, const Options& asked,
                                        int refineFlags, const TProc::StartFunction& findStart) {
  const Options options = WithDefaultPolicy(asked, *proc_);
  const auto match = proc_->MatchLabGuess(
      lab, {.cmykPolicy = options.cmykPolicy, .difference = difference, .limits = options.limits}, options,
      findStart);
  if (!IsColour(match.difference)) return std::nullopt;
  Build build;
  build.difference = match.difference;
  for (const double percent : match.inks) build.inks.push_back(ToAmount(percent / 100));
  if (refineFlags == dontRefine) return build;
  auto refined = Refine(difference, lab, build.inks, {}, options, refineFlags);
  // Where inks are left out, the colour may need others that usually don't print together. It gets lost then.
  constexpr double kLost = 1;
  // From a match at 0.5, a refined build at 1.4 is taken and one at 1.6 is not. A Refine without a
  // result also falls back to the match.
  const bool keepsColour = refined && refined->difference <= build.difference + kLost;
  return keepsColour ? std::move(*refined) : build;
}

TStabilizer::Status TStabilizer::GenerateBestMatchColorBuild(DifferenceFunction difference, ColorIn lab,
                                                             std::span<double> device, const Options& asked,
                                                             int refineFlags,
                                                             const TProc::StartFunction& findStart) {
  if (status_ != done) return status_;
  Options options = asked;
  // Goes by the asked policy: an Off that WithDefaultPolicy turns into WithinTolerance inside
  // Match gets no second try.
  const bool prefersFour = asked.cmykPolicy == CmykPolicy::WithinTolerance;
  if (prefersFour) options.cmykPolicy = CmykPolicy::Always;
  auto build = Match(difference, lab, options, refineFlags, findStart);
  // The first try kept to cyan, magenta, yellow and black. Where it misses the tolerance, the
  // result of a second one replaces it; an unrefined match is left as it is.
  if (prefersFour && refineFlags != dontRefine && build && build->difference > asked.tolerance) {
    options.cmykPolicy = CmykPolicy::Off;
    build = Match(difference, lab, options, refineFlags, findStart);
  }
  if (!build) return noColour;
  ToDevice(build->inks, device);
  return done;
}

TStabilizer::Status TStabilizer::GenerateStabilizedColorBuild(const TStabilizePar& par, ColorIn lab,
                                                              std::span<double> device,
                                                              const Options& options, int refineFlags,
                                                              bool& changed,
                                                              const TProc::StartFunction& findStart) {
  // A buffer of its own, so that `device` stays as it was when no match is found.
  std::vector<double> match(device.size());
  const Status status =
      GenerateBestMatchColorBuild(par.difference, lab, match, options, refineFlags, findStart);
  return status == done ? StabilizeBestMatchColorBuild(par, lab, match, device, options, changed) : status;
}

TStabilizer::Status TStabilizer::StabilizeBestMatchColorBuild(const TStabilizePar& par, ColorIn lab,
                                                              std::span<const double> build,
                                                              std::span<double> device,
                                                              const Options& options, bool& changed) {
  if (status_ != done) return status_;
  const InkAmounts given = AmountsOf(build);
  const auto combinations = GetCombinations(WithDefaultPolicy(options, *proc_), given);
  std::vector<bool> onlyBlack(given.size());
  BuildSearch::Target target{{lab[0], lab[1], lab[2]},
                             par.difference,
                             given,
                             std::vector(given.size(), kWeight),
                             MostInkOfBuild(options.limits, given),
                             options.illuminant};
  const bool isByOptions = par.rulesMode == TStabilizePar::RulesMode::ClassicOrlend;
  if (isByOptions && black_ >= 0) target.weights[black_] = kWeightOfBlack;
  // Has to be made while the target still wants the given black, as the lines below set that to 0
  // for the second search. Without a black ink both searches are alike.
  BuildSearch withBlack(*proc_, target, combinations);
  if (black_ >= 0) {
    onlyBlack[black_] = true;
    target.wanted[black_] = 0;
  }
  BuildSearch withoutBlack(*proc_, target, WithoutInks(combinations, onlyBlack));
  // Inks that never print together may need black to make up for those that go.
  const bool printsTogether =
      std::ranges::any_of(combinations, [&](const InkRanges& ranges) { return IsWithin(given, ranges); });
  // By the options a given build without black stays without it, unless no combination has room
  // for its inks. By the rules black may always join the search.
  const bool staysWithoutBlack = isByOptions && printsTogether && black_ >= 0 && given[black_] == 0;
  BuildSearch& search = staysWithoutBlack ? withoutBlack : withBlack;

  // As many inks as are given. Further ones have to be worth it.
  const auto findNearest = [&](const std::vector<Rule>& rules) {
    auto limited = rules;
    limited.push_back(AtMostInks(CountUsedInks(given)));
    const auto usual = search.Find(limited);
    // If the usual build costs 3, one with more inks is looked for only up to 2.5. If the number
    // of inks cannot be kept, the second search runs without that bound.
    const auto nearer = usual ? search.Find(rules, usual->cost - kWorthAnInk) : search.Find(rules);
    return nearer ? nearer : usual;
  };
  Build stable = search.At(given);
  if (!IsColour(stable.difference)) return noColour;
  // Below, a given build is bound to its own inks only if they print together, it keeps these
  // rules and its cost is finite. Otherwise other inks may have to stand in.
  auto common = MakeRulesForCombinations(par, inks_);
  // What a single ink loses or gains is no reason for others.
  if (printsTogether && std::isfinite(stable.cost) && Keeps(given, common))
    common.push_back(OnlyInksOf(given));
  const auto withLimits = [&](const InkAmounts& unstable) {
    auto rules = common;
    rules.push_back(LimitSingleInks(par, inks_, unstable));
    return rules;
  };
  auto rules = withLimits(given);
  // A build that keeps its rules, has only selected inks and a finite cost is not searched again,
  // even if another one might come nearer to the colour.
  if (!Keeps(given, rules) || UsesOthers(given, combinations) || !std::isfinite(stable.cost)) {
    // The second try below passes a build of zeros, so that LeaveOut closes no gap outright and
    // each ink may also stop at its limit. It assigns `rules`, since FollowOptions has to go by
    // the same ones.
    auto found = findNearest(rules);
    // What becomes of the given inks may contradict a limit. Then the limit counts.
    if (!found) found = findNearest(rules = withLimits(InkAmounts(given.size())));
    if (found) stable = std::move(*found);
  }
  // Counted only now, since the stable build may have more or fewer inks than the given one;
  // FollowOptions gets that number as its limit.
  rules.push_back(AtMostInks(CountUsedInks(stable.inks)));
  if (isByOptions)
    stable = FollowOptions(par, rules, {search, withoutBlack, black_}, given, std::move(stable));
  changed = stable.inks != given;
  ToDevice(stable.inks, device);
  return done;
}

TStabilizer::Status TStabilizer::RefineColorBuild(DifferenceFunction difference, ColorIn lab,
                                                  std::span<const double> build,
                                                  const std::vector<bool>& locks, std::span<double> device,
                                                  const Options& asked, int refineFlags) {
  if (status_ != done) return status_;
  // Starts as the given device values, so that locked inks come back exactly, without a way
  // through amounts and back.
  std::vector<double> result(build.begin(), build.end());
  Status status = done;
  if (refineFlags != dontRefine) {
    const auto refined =
        Refine(difference, lab, AmountsOf(build), locks, WithDefaultPolicy(asked, *proc_), refineFlags);
    // Here `device` stays as it was, whereas contradicting locks still get the given build copied
    // to it.
    if (refined && !IsColour(refined->difference)) return noColour;
    if (!refined) status = contradictingLocks;
    // An ink beyond the end of `locks` counts as free, so an empty list locks none. An amount of
    // 0.3 becomes the device value 0.7.
    for (std::size_t ink = 0; refined && ink < result.size(); ++ink)
      if (ink >= locks.size() || !locks[ink]) result[ink] = 1 - refined->inks[ink];
  }
  std::ranges::copy(result, device.begin());
  return status;
}

std::vector<bool> SelectInksOf(std::span<const double> build, std::vector<bool> mask) {
  // Only adds to the mask: an ink already selected stays so even if the build lacks it. Beyond the
  // shorter of the two nothing changes.
  for (std::size_t ink = 0; ink < std::min(build.size(), mask.size()); ++ink)
    if (build[ink] < 1) mask[ink] = true;
  return mask;
}
