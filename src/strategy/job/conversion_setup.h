#pragma once

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "process/tprocfac.h"
#include "strategy/job/conversion.h"
#include "strategy/job/conversion_curves.h"
#include "strategy/job/ink_converter.h"
#include "strategy/job/opaque_solids.h"

// What the last jobs have made of their spot inks. The next one asks for its links with the very same
// objects, and so finds them. A change of a setting that they depend on lets them go, and so does one of any
// ink or process.
struct SpotInks {
  int changeNumber;  // of the library
  struct Ink {
    InkHandle ofJob{};
    double opacity = 0;
    std::vector<bool> inkMask{};  // of the job: with other inks its solid is another one
    InkHandle printed{};  // with the changes of the strategy; once it is matched, as a unified link knows it
    InkHandle onPaper{};  // with all others, where links of their own print them
    // For a unified link, once it is matched: the device values that its solid is to become, and the colours
    // of its tints. Both may be empty.
    bool isMatched = false;
    std::vector<double> solid{};
    std::map<double, std::array<double, 3>> tints{};
  };
  std::deque<Ink> inks{};
  std::vector<std::shared_ptr<TProcLink>> links{};
  std::shared_ptr<TProcLink> refinement{};  // of what these and process links print
};

// Makes a job ready: decides by which road each ink comes into the output, and prepares what the roads need.
class ConversionSetup {
 public:
  // Which of its pixels: those with layers print in another way. On plates that are kept, and hide the paper
  // of the press, colours look as beside any paper.
  enum class Pixels { all, withoutLayers, withLayers, onPlates };
  ConversionSetup(InkConverter& converter, const ConversionRequest& request, Pixels pixels = Pixels::all)
      : converter_(converter),
        settings_(converter.GetSettings()),
        choices_(converter.ChooseForPress()),
        request_(request),
        pixels_(pixels) {}

  // Null, with the error of the strategy set.
  std::unique_ptr<Conversion> Make();
  // What it prints, once it is made.
  const OutputSpace& GetOutputSpace() const { return output_; }

 private:
  using Road = InkRoad;
  struct Input {
    InkHandle ink;  // after the mappings
    TQor::InkInfo info{};
    int processInk = -1;  // its number in the source; -1 for a spot ink
    const AdvOptItem* item = nullptr;
    double opacity = 0;  // how much it hides of the inks before it, 0 to 1
    Road road = Road::none;
    std::optional<OpaqueInkSource> solid{};  // also for the extra inks of one that a link prints
    std::vector<double> customValues{};      // with which a unified link prints it
    bool isWhite = false;                    // that of paper, unless somebody chose what it prints with
    bool isMeasured = false;                 // a unified link knows it by what the press prints of it
    CurveInput curve{};

    bool IsSpot() const { return processInk < 0; }
  };

  // ---- conversion_setup.cpp: which inks take part, and which road each of them takes ----
  bool LoadProcesses();
  bool LoadInks();
  // Of spot inks that a link would print. False, with the error set, when one cannot be printed as the
  // strategy is set to.
  bool ChooseSolid(Input& input);
  void ChooseSolidOfItem(Input& input);
  bool ChooseSolidOfBook(Input& input);
  // Leaves gaps under opaque inks, where no link hides what lies there.
  void KnockOut();

  // ---- conversion_setup_layers.cpp: inks whose light one link puts together with that of all others ----
  // They hide others, or lie on printed paper. Extra channels count where colours on them print otherwise
  // than on the paper of the press: with an absolute intent, and white ones where solids are matched for a
  // board.
  bool IsLayer(const Input& input) const;
  std::vector<int> FindLayers() const;
  std::unique_ptr<Conversion> MakeWithLayers(const std::vector<int>& layers);
  // Has the link print them with the values that are chosen for them. False, with the error set, when one has
  // none.
  bool LeaveSolidsToLink();
  using Lab = std::array<double, 3>;
  // Whether the ink looks like white paper, or like one that is lighter than that of the destination.
  enum class White { any, lighterThanPress };
  bool IsWhite(const TInk& ink, White white) const;
  Lab GetPaper() const;  // of the destination

  // ---- conversion_setup_roads.cpp: what each road needs ----
  void AddOwnInks();
  void AddExtraInks();
  Conversion::LinkInputs GetInputsOfProcess() const;
  bool AddProcessLink();
  bool AddRefinement();
  // False, with the error set, without something that the strategy prints with. A refinement may be missing,
  // with a warning, but not damaged.
  bool HasResources();
  void WarnOfOtherInks(const std::string& refinement);  // one of device links, than the press has
  std::shared_ptr<TProcLink> MakeRefinementLink(const std::string& name);
  bool AddSolids();
  // After all that changes amounts of ink.
  bool AddLimit();
  // The inputs that print over what the process link makes.
  std::vector<int> FindInksOverLink() const;
  bool AddInputCurves();
  bool AddOutputCurves();
  // A refinement that is of no use for the job is left out, with a warning.
  void AddPress();
  // The same refinement, prepared, which keeps clean what the links keep clean, or would. Null when it can't
  // convert.
  std::shared_ptr<const LinkConverter> WithCleanColours(
      std::shared_ptr<const LinkConverter> refinement) const;
  // That no road prints.
  std::vector<int> FindBarredInks() const;
  bool MakeTables(TProcLink& link);  // where the job asks for them
  bool HoldConverters();

  // ---- conversion_setup_spots.cpp ----
  // Whether spot inks print on white in place of the source's paper.
  bool IsSeenOnWhite() const;
  // On one paper with all others. There it looks as beside its own one; with an absolute intent, it keeps its
  // colours.
  InkHandle PutOnPaper(const InkHandle& ink);
  bool AddSpotLinks();
  std::shared_ptr<TProcLink> MakeSpotLink(const std::shared_ptr<TProc>& process,
                                          const TQor::ProcLinkPar& par);
  // As it is printed, with that opacity in place of its own.
  SpotInks::Ink& FindSpotInk(const InkHandle& ink, double opacity);

  // ---- conversion_setup_unified.cpp: process and spot inks through one link ----
  std::shared_ptr<const TWFC> GetBackgroundOfUnifiedInks() const;
  bool AddUnifiedLink();
  std::vector<Input*> FindUnifiedInks();
  bool GatherUnifiedInks(TProcFac::Unified& wanted, std::vector<std::vector<double>>& solids,
                         Conversion::LinkInputs& inputs);
  const SpotInks::Ink* FindMatchedInk(const Input& input);  // null, with the error set, when it can't be
  bool MatchInk(SpotInks::Ink& ink, const Input& input);
  InkHandle MeasurePrint(std::span<const double> solid, double opacity);
  InkHandle ShowGround(const InkHandle& white);
  std::shared_ptr<TProc> MakeUnifiedProc(const TProcFac::Unified& wanted);
  bool MatchSolid(SpotInks::Ink& ink, const InkHandle& own, const Input& input);
  std::optional<Lab> PrintSolid(std::span<const double> device, TQor::RenderingIntent intent,
                                double tint = 1);
  TQor::RenderingIntent GetIntentOfInks() const;
  std::map<double, Lab> PrintTints(std::span<const double> solid);
  InkHandle AdjustInkToCustomValues(const InkHandle& ink, const InkHandle& own,
                                    std::span<const double> solid);

  int NumberOf(const Input& input) const { return static_cast<int>(&input - inputs_.data()); }
  // Answers false.
  bool Fail(const std::string& text) {
    converter_.Fail("TColTransf::InitConvert : " + text);
    return false;
  }

  InkConverter& converter_;
  const StrategySettings& settings_;
  const InkConverter::Choices choices_;
  const ConversionRequest& request_;
  const Pixels pixels_;

  std::shared_ptr<TProc> source_, destination_;
  std::vector<bool> inkMask_;  // of the destination; empty: all are free
  // Whether process inks are converted, and whether they are so together with spot inks.
  bool needsLink_ = false, isUnified_ = false;
  bool matchesSolids_ = false;  // of spot inks, as if each lay alone on the paper of the press
  bool printsPaper_ = false;    // that of the source, with inks
  TQor::RenderingIntent intent_{};
  OutputSpace output_{};
  std::vector<Input> inputs_;
  std::shared_ptr<TProcLink> processLink_;
  std::shared_ptr<SpotInks> spots_;
  std::unique_ptr<Conversion> job_;
};
