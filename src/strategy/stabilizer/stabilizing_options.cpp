/*
 * Improves a build greedily: BestStep tries to make one more ink solid, to drop an ink or to drop
 * black, and Run takes the step that leaves most of its allowance until none fits. FollowOptions
 * then checks whether a build without black comes visibly nearer and puts it through the same
 * steps. The given rules stay in force throughout, with the demands of each step added to them.
 */
#include "strategy/stabilizer/stabilizing_options.h"

#include <algorithm>

#include "strategy/stabilizer/stabilizing_rules.h"

using TQor::StabilizeOption;
using Build = BuildSearch::Build;
using Rule = BuildSearch::Rule;

namespace {

// Changes a build one ink at a time while that costs no more than the options allow.
class OptionSteps {
 public:
  OptionSteps(const TStabilizePar& par, std::span<const Rule> rules, const BuildSearches& searches)
      : par_(par),
        rules_(rules),
        black_(searches.black),
        search_(&searches.usual),
        withoutBlack_(searches.withoutBlack) {}

  // Once a step drops black, later steps must search without it, or black could come back.
  Build Run(Build build) {
    while (auto next = BestStep(build)) {
      if (next->dropsBlack) search_ = &withoutBlack_;
      build = std::move(next->build);
    }
    return build;
  }

 private:
  struct Step {
    Build build;
    double margin;  // what is left of the allowance
    bool dropsBlack = false;
  };

  std::optional<Step> BestStep(const Build& build) {
    const auto isOn = [](const TStabilizePar::Option& option) {
      return option.isOn && option.kind == StabilizeOption::SingleInk;
    };
    const int used = CountUsedInks(build.inks), solid = CountSolidInks(build.inks);
    // A limit of two inks takes over both kinds of dropping: they run while more than two inks are
    // used, with the allowance of that limit, whatever the single-ink options say.
    const bool isForTwo = par_.maxNrInks.isOn && par_.maxNrInks.count == 2;
    const bool mayDrop = isForTwo ? used > 2 : isOn(par_.dropMin);
    const bool mayDropBlack = isForTwo ? used > 2 : isOn(par_.dropBlack);
    const double ofDrop = isForTwo ? par_.maxNrInks.deltaE : par_.dropMin.deltaE;
    const double ofBlack = isForTwo ? par_.maxNrInks.deltaE : par_.dropBlack.deltaE;

    std::optional<Step> best;
    const auto consider = [&](BuildSearch& search, std::initializer_list<Rule> more, double before,
                              double allowance) {
      std::vector<Rule> rules(rules_.begin(), rules_.end());
      rules.insert(rules.end(), more);
      // Both the step and the total are limited. From a cost of 1.0 with an allowance of 0.8 and a
      // total of 1.5, a build may cost up to 1.5; one at 1.3 leaves a margin of 0.5.
      auto found = search.Find(rules, std::min(par_.totalDeltaE, before + allowance));
      if (!found) return;
      const double margin = allowance - (found->cost - before);
      // On equal margins the step considered first stays: solid, then drop, then black.
      if (!best || margin > best->margin) best = {std::move(*found), margin, &search != search_};
    };
    // A solid black counts among the solid inks, so dropping it lowers the number to keep by one.
    const bool isBlackSolid = black_ >= 0 && build.inks[black_] == 1;
    if (isOn(par_.forceSolid) && solid < used)
      consider(*search_, {AtMostInks(used), AtLeastSolidInks(solid + 1)}, build.cost, par_.forceSolid.deltaE);
    // If three inks are used and all are solid, two solid ones remain to be asked for, as more
    // could not be met.
    if (mayDrop && used > 0)
      consider(*search_, {AtMostInks(used - 1, black_), AtLeastSolidInks(std::min(solid, used - 1))},
               build.cost, ofDrop);
    // Measured from the colour difference alone, so the allowance must also cover prices and the
    // distance of the new build from its wanted inks.
    if (mayDropBlack && black_ >= 0 && build.inks[black_] > 0)
      consider(withoutBlack_,
               {AtMostInks(isForTwo ? used - 1 : used), AtLeastSolidInks(solid - isBlackSolid)},
               build.difference, ofBlack);
    return best;
  }

  const TStabilizePar& par_;
  const std::span<const Rule> rules_;
  const int black_;
  BuildSearch* search_;
  BuildSearch& withoutBlack_;
};

}  // namespace

Build FollowOptions(const TStabilizePar& par, std::span<const Rule> rules, const BuildSearches& searches,
                    const InkAmounts& given, Build build) {
  Build stable = OptionSteps(par, rules, searches).Run(std::move(build));
  if (searches.black < 0 || stable.inks[searches.black] == 0) return stable;
  // That the match was found in steps is no reason to go without black.
  double reached = stable.cost;
  // The build may still be the given one, which need not be the cheapest. The search with black
  // then sets the mark that a build without black has to beat.
  if (stable.inks == given)
    if (const auto nearest = searches.usual.Find(rules)) reached = std::min(reached, nearest->cost);
  auto other = searches.withoutBlack.Find(rules, reached - kVisible);
  if (!other) return stable;
  // Both searches are the same here, so no step can bring black back.
  const BuildSearches blackFree{searches.withoutBlack, searches.withoutBlack, searches.black};
  other = OptionSteps(par, rules, blackFree).Run(std::move(*other));
  // The steps may have raised the cost, so the lead is tested again: against 1.0 reached with
  // black, the result must stay below 0.9.
  return other->cost < reached - kVisible ? *other : stable;
}
