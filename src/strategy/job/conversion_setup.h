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
    InkHandle printed{};
    InkHandle onPaper{};  // with all others, where links of their own print them
    // For a unified link, once it is matched: the device values that its solid is to become, and the colours
    // of its tints. Both may be empty.
    bool isMatched = false;
    std::vector<double> solid{};
    std::map<double, std::array<double, 3>> tints{};
  };
  std::deque<Ink> inks{};
  std::vector<std::shared_ptr<TProcLink>> links{};
  // What converts the inks that lie on an opaque one.
  struct OnInk {
    InkHandle ink;
    bool isPrinted;
    std::shared_ptr<InkConverter> converter;
  };
  std::vector<OnInk> onInks{};
};

// Makes a job ready: decides by which road each ink comes into the output, and prepares what the roads need.
class ConversionSetup {
 public:
  // What a job prints on one of its grounds.
  struct Part {
    int ground = -1;       // the opaque ink that is the ground; -1 for what lies under all of them
    bool isGround = true;  // else the part prints that ink, too, as a solid everywhere
    // Of the whole job.
    std::span<const int> grounds{};
  };
  ConversionSetup(InkConverter& converter, const ConversionRequest& request, std::optional<Part> part = {})
      : converter_(converter),
        settings_(converter.GetSettings()),
        choices_(converter.ChooseForPress()),
        request_(request),
        part_(part) {}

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
    CurveInput curve{};
    double hiding = 0;  // of a part that prints only what is not opaque about the ink

    bool IsSpot() const { return processInk < 0; }
  };

  // ---- conversion_setup.cpp: which inks take part, and which road each of them takes ----
  bool LoadProcesses();
  bool LoadInks();
  double GetOpacityOfInk(const Input& input) const;
  // Of spot inks that a link would print. False, with the error set, when one cannot be printed as the
  // strategy is set to.
  bool ChooseSolid(Input& input);
  void ChooseSolidOfItem(Input& input);
  bool ChooseSolidOfBook(Input& input);
  // When the ink is printed, beside others.
  int GetLayer(const Input& input) const;
  // Leaves gaps under opaque inks, where their roads don't hide what lies there.
  void KnockOut();
  // What its road hides of those before it, unless the ink is transparent.
  void AddHiding(const Input& ink, double opacity, std::vector<Conversion::HidingInk>& hiding) const;

  // ---- conversion_setup_grounds.cpp: opaque inks on a ground that is printed ----
  // Those that hide some of it, from below; mostly none.
  std::vector<int> FindGrounds() const;
  bool IsGroundPrinted() const;
  bool IsOpaque(const Input& input) const;  // also in part
  bool IsGroundOfJob(const Input& input) const {
    return part_ && std::ranges::count(part_->grounds, NumberOf(input)) > 0;
  }
  bool IsWhiteVeil(const Input& input) const;  // that hides a part of what lies under it
  // Whether a link prints the ink together with all that it hides. That knows the colour of both, also where
  // the press can't print one of them.
  bool HidesWithinLink(const Input& input) const;
  std::unique_ptr<Conversion> MakeOnGrounds(const std::vector<int>& grounds);
  // How much of the paper is free of the colours that lie under the last ground. Nothing without a curve.
  std::optional<std::vector<Conversion::OnGround::Share>> FindFreePaper(
      const std::vector<int>& grounds) const;
  std::shared_ptr<InkConverter> GetConverterOn(const Input& ground, bool isPrinted);
  // The share of the ground that each amount of the ink covers, behind all its curves.
  std::array<double, 256> FindCover(const Input& ink) const;
  // For each byte of the ink how much it hides of what lies under it. Nothing without one of its curves.
  std::optional<ByteTable> FindHidden(const Input& ink) const;
  // Whether the ink looks like white paper, and not as somebody chose to print it; and its colour then.
  bool IsWhite(const Input& input) const { return FindWhite(input).has_value(); }
  using Lab = std::array<double, 3>;
  std::optional<Lab> FindWhite(const Input& input) const;
  // Whether such an ink is lighter than the bare paper of the destination.
  bool IsLighterThanPress(const Input& input) const;
  // Leaves out what this part doesn't print.
  void TakePart();
  void ChangeInksOfPart();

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
  bool AddBackground();
  bool AddSolids();
  // After all that changes amounts of ink.
  bool AddLimit();
  // The inputs that print over what the process link makes.
  std::vector<int> FindInksOverLink() const;
  bool AddInputCurves();
  // Tuning curves, and the refinement of the press.
  bool AddLastSteps();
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
  void JoinInksToProcess();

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
  std::vector<Input*> OrderUnifiedInks();
  bool GatherUnifiedInks(TProcFac::Unified& wanted, std::vector<std::vector<double>>& solids,
                         Conversion::LinkInputs& inputs);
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
  const std::optional<Part> part_;

  std::shared_ptr<TProc> source_, destination_;
  std::vector<bool> inkMask_;  // of the destination; empty: all are free
  // Whether process inks are converted, and whether they are so together with spot inks.
  bool needsLink_ = false, isUnified_ = false;
  TQor::RenderingIntent intent_{};
  OutputSpace output_{};
  std::vector<Input> inputs_;
  std::shared_ptr<TProcLink> processLink_;
  std::shared_ptr<SpotInks> spots_;
  std::unique_ptr<Conversion> job_;
};
