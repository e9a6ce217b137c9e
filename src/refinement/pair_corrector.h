#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "process/tproc.h"
#include "refinement/ink_search.h"
#include "refinement/measured_sheet.h"
#include "refinement/refinement_pair.h"

class PressModel;

// Finds what to print next, from what was measured. It is made once for a round of all colours; then any
// number of threads may correct a colour each.
//
// What the process says of the printed inks is taken to be wrong by as much as the measurements show, the
// last one most of all. So the next inks are those that, by the process, change the colour by what is
// missing, and a press that changes is followed. Many colours together tell what the press does to all.
class PairCorrector {
 public:
  struct Settings {
    std::shared_ptr<TProc> process;  // what the press is said to print
    RefinementRules rules{};
    // What cyan, magenta, yellow and black may miss before others join, where these may.
    double cmykTolerance = 0;
    // A measured neighbour that gains no more than this is printed as it is; negative: all are refined.
    double smallestGain = -1;
  };

  // Null without a process, or when it can't convert.
  static std::unique_ptr<const PairCorrector> Make(Settings settings);

  // The Lab that the process gives for device values; nothing when it fails.
  std::optional<LabColour> Predict(std::span<const double> device) const;

  // ---- a colour alone ----
  // `round` is the number of rounds that were measured before. Each answers the decision, which is also the
  // action of the pair's new round. Measurements that are no numbers are refused with None.
  // Keeps the last print, or goes back to the best one, without a new correction.
  RefinementAction EvaluatePair(TRefinementPair& pair, const LabColour& measured, int round) const;
  RefinementAction RefinePair(TRefinementPair& pair, const LabColour& measured, int round) const;
  // Of a grid chart: one Lab for each of its points, and what becomes of the best one. Nothing for a pair
  // without such a chart.
  enum class BestPoint { kept, refined, recorded };
  std::optional<RefinementAction> ProcessPoints(TRefinementPair& pair, std::span<const LabColour> labs,
                                                int round, BestPoint next) const;

  // ---- the colours of a chart ----
  // Answers what the measurement asks for. It is decided with the others.
  RefinementAction Record(TRefinementPair& pair, const LabColour& measured) const;
  // What is printed next of all that were measured, by what they show together of the press. Too few for that
  // are refined alone. Slips are told by their place among these, and don't count. A fault changes nothing.
  JudgedPatches RefineTogether(std::span<TRefinementPair> pairs, int round) const;
  // The same of the last print, without a new correction, for the colours with these numbers.
  JudgedPatches EvaluateTogether(std::span<TRefinementPair> pairs, std::span<const int> last,
                                 int round) const;

  const Settings& GetSettings() const { return settings_; }

 private:
  PairCorrector(Settings settings, const TProc::ToXYZPar& par, const TLabSpace& space);

  double SquareDifference(const LabColour& reference, const LabColour& lab) const;

  // What was measured of a round, and how far the process is wrong there.
  struct Print {
    const RefinementRound* round;
    LabColour predicted, error;
  };
  std::vector<Print> GetPrints(const TRefinementPair& pair) const;  // the last one first
  // What the press prints by now where the process gives that Lab.
  static LabColour EstimatePrint(std::span<const Print> prints, const LabColour& predicted);
  RefinementAction RefineAlone(TRefinementPair& pair, int round) const;

  using Sheet = std::vector<TRefinementPair*>;  // those that were measured
  enum class End { first, last };               // from which the sheet was read
  std::optional<PressModel> LearnPress(const Sheet& sheet, End end) const;
  // What the host hears when the paper has the colour that it has by the other white; else empty.
  std::string TellOtherWhiteOf(const Sheet& sheet) const;
  // By the press, if enough colours tell of it, or by the process.
  JudgedPatches Judge(const Sheet& sheet, const std::optional<PressModel>& press) const;
  std::optional<InkSearch::Found> FindInks(const TRefinementPair& pair, const PressModel& press,
                                           const InkSearch::Prediction& print) const;
  void RefineBy(const PressModel& press, TRefinementPair& pair) const;

  const Settings settings_;
  const TProc::ToXYZPar par_;
  const TLabSpace space_;
  const InkSearch search_;
};

bool IsColour(const LabColour& lab);  // whether all its values are numbers
// To five decimals, as measurements are compared and stored.
LabColour RoundLab(const LabColour& lab);
