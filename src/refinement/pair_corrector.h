#pragma once

#include <memory>
#include <optional>
#include <span>

#include "process/tproc.h"
#include "refinement/refinement_pair.h"

// Finds what to print next, from what was measured. It is made once for a round of all colours; then any
// number of threads may correct a colour each.
class PairCorrector {
 public:
  struct Settings {
    std::shared_ptr<TProc> process;  // what the press is said to print
    bool isRelative = false;         // measurements are relative to the paper
    RefinementRules rules;
    double cmykTolerance = 0;
    TQor::BlackGeneration blackGeneration{};
    // A measured neighbour that gains no more than this is printed as it is; negative: all are refined.
    double smallestGain = -1;
  };

  // Null without a process, or when it can't convert.
  static std::unique_ptr<const PairCorrector> Make(Settings settings);

  // The Lab that the process gives for device values; nothing when it fails.
  std::optional<LabColour> Predict(std::span<const double> device) const;

  // `round` is the number of rounds that were measured before. Each answers the decision, which is also the
  // action of the pair's new round. Measurements that are no numbers are refused with None.
  // Keep or revert, without a new correction.
  RefinementAction EvaluatePair(TRefinementPair& pair, const LabColour& measured, int round) const;
  RefinementAction RefinePair(TRefinementPair& pair, const LabColour& measured, int round) const;
  // Of a grid chart: one Lab for each of its points. Nothing for a pair without such a chart.
  std::optional<RefinementAction> ProcessPoints(TRefinementPair& pair, std::span<const LabColour> labs,
                                                int round, bool acceptAsMeasured) const;

  const Settings& GetSettings() const { return settings_; }

 private:
  explicit PairCorrector(Settings settings);

  Settings settings_;
};

// To five decimals, as measurements are compared and stored.
LabColour RoundLab(const LabColour& lab);
