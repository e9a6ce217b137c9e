#pragma once

#include <functional>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "library/tqorobj.h"
#include "platform/files/paths.h"
#include "refinement/pair_corrector.h"
#include "refinement/refinement_pair.h"
#include "tqor/inkinfo.h"
#include "tqor/spot_refinement.h"

class TopicText;

// Finds better builds for spot colours, round after round: what is printed next to each of them, and what
// follows from the measurements. spot_refinement.h tells how hosts use it.
class TSpotColorRefinement : public TQorObj {
 public:
  struct Settings {
    std::string profile{};       // the press
    std::vector<bool> inksMC{};  // which inks it may use; empty: all
    double onTargetDeltaE = 0;
    int maxNrPatches = 0;               // of a round
    int maxNrPatchesPerSpotColor = -1;  // negative: no limit
    TQor::DifferenceFunction difference{};
    // Older files don't tell: colours that were begun with the first four inks go on with them.
    TQor::CmykPolicy cmykPolicy = TQor::CmykPolicy::Always;
    double cmykTolerance = 0;
    TQor::BlackGeneration blackGeneration{};  // of the first builds
  };
  struct SpotColour {
    std::vector<double> build;  // device values
    LabColour target;
  };
  using Progress = std::function<void(double percent)>;

  // Null when the library has no such press.
  static std::shared_ptr<TSpotColorRefinement> Make(std::shared_ptr<TLibrary> library, Settings settings,
                                                    std::span<const SpotColour> colours,
                                                    const Progress& progress = {});
  // With the press as the library has it by now; null without one.
  std::shared_ptr<TSpotColorRefinement> Copy() const;

  const Settings& GetSettings() const { return settings_; }
  int GetNrInks() const { return corrector_->GetSettings().process->GetNrInks(); }
  const std::vector<TRefinementPair>& GetPairs() const { return pairs_; }
  int SetMaxNrPatchesPerSpotColor(int patches);

  // ---- rounds; as told in the header for hosts ----
  void GenerateGridCharts();
  int Iterate(int mode);
  int ProcessPoints(int index, std::span<const LabColour> labs);
  int PauseRefinement(int index);
  int ResumeRefinement(int index);
  bool IsPaused(int index) const { return paused_.contains(index); }
  // For each colour its builds, as amounts of ink.
  using Builds = std::vector<std::vector<double>>;
  int SetFirstIterationGridPoints(std::vector<Builds> points);

  static TQor::SpotColorState GetSpotState(const TRefinementPair& pair);
  std::shared_ptr<TQor::SpotColorRefinementInfo> GetInfo(const Progress& progress = {}) const;

  // ---- files: tspotcolorrefinement_file.cpp ----
  // 0, -1 for a file that can't be used, and -2 for one of a later version: then the refinement is null.
  static std::shared_ptr<TSpotColorRefinement> ReadFromFile(std::shared_ptr<TLibrary> library,
                                                            const fs::path& path, int& status);
  int WriteToFile(const fs::path& path) const;

 private:
  using TQorObj::TQorObj;

  // For values of these inks, which the press may have in another order by now: that is the answer. Nothing
  // without the press, and when it has others.
  std::optional<std::vector<int>> InitForProfile(Settings settings, std::span<const TQor::InkInfo> inks);
  bool Generate(std::span<const SpotColour> colours, const Progress& progress);
  std::vector<int> GetChartingOrder() const;
  void HoldBack(TRefinementPair& pair) const;
  std::vector<LabColour> PredictPatches(const TRefinementPair& pair) const;
  bool AreOfOtherColours(const TRefinementPair& pair, std::span<const LabColour> labs) const;
  // Nothing, and a message, for those that have to be measured again. Slips have the colours that the other
  // patches tell.
  std::optional<std::vector<LabColour>> JudgePatches(int index, std::span<const LabColour> labs) const;
  // For a colour with one patch, which the print before it may contradict. On target it is printed and
  // measured once more, and decides nothing before. Nothing for any other.
  std::optional<RefinementAction> JudgeAlone(TRefinementPair& pair, const LabColour& lab) const;

  int ReadFromText(const TopicText& file);
  bool HasHeldColours() const;

  Settings settings_;
  std::vector<TQor::InkInfo> inks_;  // of the press
  std::unique_ptr<const PairCorrector> corrector_;
  std::vector<TRefinementPair> pairs_;
  int iteration_ = 0;
  bool isFirstIteration_ = true;
  std::vector<Builds> firstIterationPoints_;
  std::set<int> paused_;
};
