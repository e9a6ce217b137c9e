#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "devicelink/link_pixels.h"
#include "library/tlibrary.h"
#include "library/tqorobj.h"
#include "platform/files/paths.h"
#include "refinement/pair_corrector.h"
#include "refinement/refinement_pair.h"
#include "refinement/tone_correction.h"
#include "tqor/inkset.h"
#include "tqor/refinement.h"

class TCgats;
class TProc;
class TProcLink;
class TopicText;
struct ImageCurves;
struct RefinedColours;

// What corrects a press, or a proofer behind a device link: colours that are printed, measured and corrected
// round after round, and tone curves for each ink. Stored by name; strategies print through it.
//
// One thread at a time works on a refinement. What GetConverter answers is made for images, and changes no
// more.
class TProcRefinement : public TQorObj {
 public:
  // Whether a file can hold so many.
  static constexpr bool CanHaveInks(int count) { return count >= 1 && count <= 255; }

  struct Description {  // texts of the host
    std::string strategy{}, proofer{}, chart{};
  };
  struct NewRefinement {
    int inks = 0;
    TQor::InkSet inkSet{};
    Description description{};
    std::string previous{};  // the stored refinement that this one continues; empty for none
    std::string logSubFolder{};
    bool isGlobal = true;  // false for one behind a device link: only neighbours of its colours change
    // For one of tone curves alone: how many percent below solid each ink ends.
    std::optional<std::vector<double>> toneTargets{};
  };

  enum class PreviousCurves { ignored, taken };
  TProcRefinement(std::shared_ptr<TLibrary> library, NewRefinement what,
                  PreviousCurves curves = PreviousCurves::ignored);
  // Has the colours, curves and texts. InitForProfile tells what it goes on with.
  TProcRefinement(const TProcRefinement& other);
  ~TProcRefinement() override;

  int GetNrInks() const { return what_.inks; }
  TQor::InkSet GetInkSet() const { return what_.inkSet; }
  int GetIteration() const { return iteration_; }
  const std::vector<TRefinementPair>& GetPairs() const { return pairs_; }
  bool HasOnlyTones() const { return what_.toneTargets.has_value(); }

  // What the press is said to print, and the registered link before a proofer; empty for none. An unknown
  // process leaves the refinement without one.
  int InitForProfile(std::string_view process, bool relative, std::string_view link,
                     std::string_view cycleLog);
  int InitLinearization(std::string_view cycleLog);
  int SetProfile(std::string_view process);
  // Corrects this press from now on, which may have the inks in another order. Tells why it can't when the
  // press has others; else empty.
  std::string SetPress(std::shared_ptr<TProc> press);
  // What people are to know when that says other colours than the one did that was refined: else empty.
  std::string TellOtherState() const;

  // ---- files, report and logs: tprocrefinement_file.cpp ----
  // Null for a name without a sound file, and for one of a newer program.
  static std::shared_ptr<TProcRefinement> Load(std::shared_ptr<TLibrary> library, std::string_view name);
  // Whatever is stored goes on as if it had not been. 0 or -1, like the next ones. Refined colours are
  // replaced only by others that are as far.
  int Save(std::string_view name);
  static int Remove(const TLibrary& library, std::string_view name);
  // What is stored of one, for archives.
  struct StoredFiles {
    std::string name, refinement;
    std::optional<std::string> measurements{};  // of its curves

    bool operator==(const StoredFiles&) const = default;
  };
  static std::optional<StoredFiles> ReadFiles(const TLibrary& library, const std::string& name,
                                              ReportMissing report = ReportMissing::no);
  static std::vector<std::string> ListAll(const TLibrary& library);
  // The names of those that hosts have made for it; none for an empty name.
  static std::vector<std::string> ListForStrategy(const TLibrary& library, std::string_view strategy);
  // The process that it was made for; null for any press, behind a link, and when the library lacks it.
  static std::shared_ptr<TProc> FindPress(const TLibrary& library, std::string_view name);
  static bool AreSound(const std::shared_ptr<TLibrary>& library, const StoredFiles& files);
  static int Store(const TLibrary& library, const StoredFiles& files);  // in place of one that has the name
  int SaveReport(const fs::path& file, std::string_view measurementMode) const;
  // The folder for the logs of all refinements. Without one it is what the logical name "ZEL_TMP" stands for.
  static int SetLogPath(const fs::path& folder);

  // ---- rounds: tprocrefinement_cycle.cpp ----
  int SetBaseChart(const TCgats& table, int patches);
  std::shared_ptr<const TCgats> GetBaseChart() const { return baseChart_; }
  // Answer the number of an action, or -1, -2, -4, -5 as told in the header for hosts.
  int Generate(std::span<const double> device, const LabColour& measured);
  int GenerateForProcLink(std::span<const double> device);  // a value for each ink of the link's source
  int GetNrSourceInks();                                    // 0 without a link
  int ProcessGridPoint(std::span<const double> device, std::span<const LabColour> labs, int mode);
  int Finalize(std::span<const double> device, const LabColour& measured);
  int Iterate(int mode);
  int FindPair(std::span<const double> device) const;  // -1 for none
  // By their numbers among the colours that follow those of the base chart.
  std::vector<int> GetIndicesToRefine() const;
  struct PrintedGrid {
    int index;
    std::span<const std::vector<double>> points;
  };
  std::vector<PrintedGrid> GetGridPoints() const;

  // ---- tone curves: tprocrefinement_curves.cpp ----
  int SetLinearizationCurves(const TCgats& measured, const std::vector<double>& targets, bool equalize);
  int GetLinearizationStatus(std::vector<TQor::TLinearizationChannelStatus>& channels,
                             TQor::TLinearizationChannelStatus& paper, double paperTolerance,
                             double hueTolerance, double solidTolerance) const;
  const ToneCorrection& GetTones() const { return tones_; }

  // ---- for images: refinement_converter.cpp, tprocrefinement.cpp ----
  // From the inks that a job has to those that are printed, in place, with the curves or without them. `zero`
  // and `full` are the bytes for no ink and solid. Corrections bring in none of the barred inks. Null without
  // colours and curves, and when the colours can't stand for all others: people are told.
  enum class ToneCurves { applied, leftOut };
  std::shared_ptr<const LinkConverter> GetConverter(int zero, int full,
                                                    ToneCurves tones = ToneCurves::applied,
                                                    std::span<const int> barredInks = {}) const;

  // The same for hosts that convert with the refinement itself. Answer 0 or -1.
  int InitConvert(int zero, int full);
  int Convert(const LinkPixels& pixels) const;
  int Linearize(const LinkPixels& pixels) const;  // by the curves alone
  void EndConvert();

 private:
  std::string SetProcess(std::shared_ptr<TProc> process);  // answers as SetPress
  bool HasPress() const;                                   // of these inks
  // Which ink each value is for. Empty where only the ink set tells, and for a press without names for them.
  std::vector<TQor::InkInfo> GetInkNames() const;
  void OrderInks(std::span<const int> before);
  const PairCorrector* GetCorrector();  // null without a process of these inks, and for tone curves alone
  RefinementRules GetRules() const;
  ImageCurves MakeImageCurves(int zero, int full, ToneCurves tones) const;
  std::vector<TQor::InkSetInk> GetInks() const;                              // of each device value
  std::vector<std::uint8_t> GetInput(std::span<const double> device) const;  // as pairs are found by

  std::string FormatFile() const;
  std::optional<std::string> FormatMeasurements() const;
  // False for a damaged file, and for one of a newer program.
  bool ReadFrom(const TopicText& file, const std::optional<std::string>& measurements);
  bool ReadPrevious(const TopicText& file);
  void WriteCycleLog() const;

  static constexpr std::string_view kNoContent = "There are no colours and no tone curves.";
  // Tells people why, and answers -1.
  static int Refuse(std::string_view function, std::string_view reason);
  static void Warn(std::string_view function, std::string_view text);

  TProcLink* GetLink();                               // null without one
  bool IsDecided(const TRefinementPair& pair) const;  // in this round
  bool IsFinalized() const;                           // what is measured next belongs to another print
  // Tells people, and answers false, when it can't be this print: then the colours print as before.
  bool EndLastPrint(std::string_view function);
  void TakeBackMeasurements();  // they can be made anew
  // The same of ramps that belong to each other's inks.
  std::string FindExchangedInks(std::span<const InkRamp> ramps) const;
  bool HasColours() const { return pairs_.size() > basePairs_; }
  // Colours that were refined on top of other curves print no tone correction twice.
  void ReplaceTones(ToneCorrection tones);
  // Of what it prints, with one that was decided and has not ended.
  int CountRounds() const;

  // ---- what it continues: tprocrefinement.cpp ----
  // Null without one of these inks.
  std::shared_ptr<const TProcRefinement> GetPrevious() const;
  // As the first round prints it: the colours of the previous one, with the own tone curves if there are any.
  std::shared_ptr<TProcRefinement> MakeBeginning() const;
  bool PrintsAsPrevious() const { return previous_ && iteration_ == 0; }  // until its first round has ended
  // Nothing when the previous refinement is missing or can't convert.
  std::optional<std::vector<double>> ConvertThroughPrevious(std::span<const double> device);

  RefinedColours GetColours(std::span<const std::vector<std::uint8_t>> printed) const;

  NewRefinement what_;
  int iteration_ = 0;
  std::vector<TRefinementPair> pairs_;
  std::size_t basePairs_ = 0;  // those of the base chart come first
  std::shared_ptr<const TCgats> baseChart_;

  std::shared_ptr<TProc> process_;
  // As the file names them. Those of earlier programs don't: then it is the inks that the press has by now.
  std::vector<TQor::InkInfo> inks_;
  bool isForAnyPress_ = false;  // with the inks of the set, in its order
  bool isRelative_ = false;
  TQor::DifferenceFunction difference_{};
  std::string linkName_;  // before a proofer; empty for none
  // Made when they are needed.
  std::shared_ptr<TProcLink> link_;
  std::unique_ptr<const PairCorrector> corrector_;
  std::shared_ptr<const LinkConverter> throughPrevious_;
  std::string cycleLog_;

  // As it was when this one was begun; its tone curves alone once the first round has ended.
  std::shared_ptr<const TProcRefinement> previous_;
  ToneCorrection tones_;

  std::shared_ptr<const LinkConverter> converter_;  // between InitConvert and EndConvert
  std::shared_ptr<const LinkConverter> linearizer_;
};
