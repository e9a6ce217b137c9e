#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "process/tproc.h"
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
    bool isRelative = false;         // measurements are relative to the paper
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

  // `round` is the number of rounds that were measured before. Each answers the decision, which is also the
  // action of the pair's new round. Measurements that are no numbers are refused with None.
  // Keeps the last print, or goes back to the best one, without a new correction.
  RefinementAction EvaluatePair(TRefinementPair& pair, const LabColour& measured, int round) const;
  RefinementAction RefinePair(TRefinementPair& pair, const LabColour& measured, int round) const;
  // Of a grid chart: one Lab for each of its points. Nothing for a pair without such a chart.
  std::optional<RefinementAction> ProcessPoints(TRefinementPair& pair, std::span<const LabColour> labs,
                                                int round, bool acceptAsMeasured) const;

  // What is printed next of the colours of a chart, by what all of them show of the press. Nothing changes
  // where they are too few for that.
  void RefineTogether(std::span<TRefinementPair> pairs) const;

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
  RefinementAction Project(TRefinementPair& pair, int round) const;

  // Inks that vary together, black last.
  struct InkGroup {
    std::vector<int> inks;
    bool hasBlack = false;
  };
  enum class MayPrint { all, cmyk };
  bool MayVary(int ink, MayPrint which) const;
  InkGroup MakeGroup(std::span<const int> codes, MayPrint which) const;
  std::vector<InkGroup> GetGroups(std::span<const double> device, MayPrint which) const;
  // What the press prints of device values.
  using Prediction = std::function<std::optional<LabColour>(std::span<const double> device)>;
  struct Proposal {
    std::vector<double> device;
    double missed = 0, before = 0;  // of the aim; before by what is printed now

    bool GainsNothing() const;
  };
  // The better one. Other inks have to gain something: colours beside this one, and jobs that lack them, do
  // without.
  static void Choose(std::optional<Proposal>& best, std::optional<Proposal> other);
  std::optional<Proposal> FindInks(std::span<const double> device, const LabColour& aim,
                                   const InkGroup& group, const Prediction& predict) const;
  std::optional<Proposal> FindInks(std::span<const double> device, const LabColour& aim, MayPrint which,
                                   const Prediction& predict) const;
  std::optional<Proposal> FindInks(const TRefinementPair& pair, std::span<const double> current,
                                   const LabColour& aim, MayPrint which, const Prediction& predict) const;
  std::optional<Proposal> FindInks(const TRefinementPair& pair, std::span<const double> current,
                                   const LabColour& aim, const Prediction& predict) const;

  std::optional<PressModel> LearnPress(std::span<const TRefinementPair> pairs) const;
  static std::vector<double> ChooseBytes(std::span<const double> device, const LabColour& aim,
                                         const Prediction& predict);
  std::optional<Proposal> FindInks(const TRefinementPair& pair, const PressModel& press,
                                   const Prediction& predict) const;
  void RefineNext(TRefinementPair& pair, const PressModel& press) const;

  const Settings settings_;
  const TProc::ToXYZPar par_;
  const TLabSpace space_;
  // Of more than four inks: which ones the process prints together, and those of each section of a chart.
  std::vector<std::vector<int>> inkOrder_, sections_;
};

bool IsColour(const LabColour& lab);  // whether all its values are numbers
// To five decimals, as measurements are compared and stored.
LabColour RoundLab(const LabColour& lab);
