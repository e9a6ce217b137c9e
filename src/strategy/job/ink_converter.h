#pragma once

#include <array>
#include <cstddef>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "devicelink/tproc_link.h"
#include "ink/tink.h"
#include "library/tqorobj.h"
#include "platform/curves/tonecurve.h"
#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "strategy/job/conversion.h"
#include "strategy/job/errors_of_threads.h"
#include "strategy/strategy_settings.h"
#include "tqor/kinds.h"

class TColTransfInkSimulator;
struct ConversionTableNames;
struct SpotInks;
struct TWFC;

// What turns inks of a job into those of a press: the settings of a strategy, and what was made of them on
// first use. A strategy is one that can be changed and stored.
//
// Ink values are device values, 1.0 for no ink and 0.0 for solid, one for each ink of the destination;
// percents of ink are called so.
class InkConverter : public TQorObj {
 public:
  // Messages tell the name. The substrate is the one of the settings, where no book has it.
  InkConverter(std::shared_ptr<TLibrary> library, TQor::ColTransfType type, StrategySettings settings,
               std::string name = {}, std::shared_ptr<const TWFC> substrate = {});
  ~InkConverter() override;

  TQor::ColTransfType GetType() const { return type_; }
  bool IsClassic() const { return type_ == TQor::ColTransfType::Classic; }
  bool IsOrlend() const { return type_ == TQor::ColTransfType::Orlend; }
  bool IsDigital() const { return type_ == TQor::ColTransfType::Digital; }
  bool IsProof() const { return type_ == TQor::ColTransfType::Proof; }
  const std::string& GetName() const { return name_; }
  const StrategySettings& GetSettings() const { return settings_; }

  // Of the last thing that the calling thread has asked for.
  using Error = ErrorsOfThreads::Error;
  Error GetError() const { return errors_.Get(); }
  void SetError(std::string_view text, bool isWarning) { errors_.Set({std::string(text), isWarning}); }
  void SetError(Error error) { errors_.Set(std::move(error)); }
  // Behind what is told already, and once; and in the error list.
  void Warn(std::string_view text, int level = kWarning);
  // As SetError, with a text for the error list, too. Answers -1.
  int Fail(std::string_view text);
  // Without an error, or with a warning.
  bool IsUsable() const {
    const Error error = GetError();
    return error.text.empty() || error.isWarning;
  }

  // ---- processes: ink_converter.cpp ----
  // What it converts between and how: its own settings, or those of its stored link. Names may be empty.
  struct Profiles {
    std::string source, destination;
    TQor::RenderingIntent intent;
    TQor::BlackGeneration blackGeneration;
    TQor::GamutMapping gamutMapping;

    // The library's default as the source, and the source as the destination.
    Profiles WithDefaults() const;
  };
  Profiles GetSrcDstProfileNames() const;
  // How it compares colours: what they are printed on shows in absolute ones alone.
  TQor::RenderingIntent GetIntent() const;
  // The processes themselves; null, with the error set, when the library lacks one.
  std::shared_ptr<TProc> LoadSrcProc();
  std::shared_ptr<TProc> LoadDstProc();
  // The substrate in place of the paper; null for the paper.
  std::shared_ptr<const TWFC> GetSubstrateWfc() const;
  // Why nothing can be converted between them under the light that is set; empty when it can.
  std::string GetLightProblem() const;
  // Why the destination can print no spot inks; empty when it can.
  std::string GetProblemOfSpotInks();

  // The most ink of a job on the destination, in percent; 0 for any amount.
  int GetMaxCoverage();
  // That which is set, here or in the named link, apart from what the press and its black allow.
  int GetWantedCoverage() const;

  int GetProcessInkIndex(const TQor::InkInfo& ink);  // among the inks of the source, or -1
  bool InkIsProcessInk(const TQor::InkInfo& ink) { return GetProcessInkIndex(ink) >= 0; }
  std::vector<TQor::InkInfo> GetNamesOfDstProcInks();  // empty without a destination
  int GetNumberOfInksInDstProc();
  // Which inks of the destination converted colours may use; empty: all.
  std::vector<bool> GetMcChannelMask();
  TQor::InkSet GetDstInkSetExcludingInksMC(bool exact = false);

  // ---- what is chosen for the inks of the press: press_choices.cpp ----
  // How process inks and all others become inks of the press as it is now: as somebody has set it, and else
  // as the strategy chooses. Whatever finds inks asks here, and not the settings.
  struct Choices {
    InkChoice process, special;
    PressChoices chosen;
  };
  Choices ChooseForPress();

  // ---- output channels: ink_converter.cpp ----
  // Those of the destination and the extra ones with custom values.
  int GetNrCustomChannels() { return GetNumberOfInksInDstProc() + GetNrExtraCustomInks(); }
  int GetNrExtraCustomInks() const;
  bool IsExtraOutputInk(const TQor::InkInfo& ink) const;  // by name: no book need have it
  // What these inks of a job print, some of them by values of their own. Nothing when an ink is missing. An
  // empty mask is that of the strategy.
  std::optional<OutputSpace> MakeOutputSpace(std::span<const InkHandle> inks,
                                             const std::vector<bool>& inkMask = {});

  // ---- what becomes of the inks of a job: ink_roads.cpp ----
  // How much it hides of the inks before it, 0 to 1. The host tells the least for the ink of the job, which
  // another one may print in its place.
  double GetOpacityOfInk(const InkHandle& printed, const InkHandle& ofJob, double least);
  // Which planes can print anything but their own bytes, or change what others print.
  std::vector<bool> FindChangedInks(std::span<const InkHandle> ofJob, std::span<const double> opacities,
                                    const OutputSpace& output);

  // ---- device links: ink_converter_links.cpp ----
  // Its limits hold for all that the strategy prints. Null for other policies, and for a lost one.
  std::shared_ptr<const TProcLink> FindNamedLink() const;
  // The refinements of device links that colours go through: its own, and that of a named link.
  std::vector<std::string> ListLinkRefinements() const;
  // Whether process inks are converted at all.
  bool NeedsDeviceLink();
  // The link for process inks, held for the next job as long as that asks for the same. Nothing happens, and
  // the answer is 0, when none is needed.
  struct LinkRequest {
    bool makesTables = false;
    std::vector<bool> inkMask{};  // empty: as the strategy leaves free
    TProcLink::Progress progress{};
  };
  int LoadCMYKProcLink(const LinkRequest& request);
  // The same also between two equal processes. Null when it fails.
  std::shared_ptr<TProcLink> MakeProcLink(const LinkRequest& request);
  const std::shared_ptr<TProcLink>& GetProcLink() const { return links_.process; }
  TQor::ProcLinkPar MakeOwnLinkPar(const LinkRequest& request, const TProc& source);
  // What limits the inks that are printed for such colours, and those of whole jobs. Nothing without a
  // destination.
  std::optional<TProcLinkPar> GetLinkWithinDestination(const InkChoice& choice, std::vector<bool> inkMask);
  std::optional<TProcLinkPar> GetLimitsOfJobs(std::vector<bool> inkMask);
  // Whether a job could print too much of so many inks. Pages of the press's own inks alone pass as they are,
  // unless the host wants less ink.
  bool MayReduceInks(std::ptrdiff_t inks, bool areOwnInks, const std::vector<bool>& inkMask);
  // Whether process and spot inks go through one link.
  bool UseUnifiedDeviceLinkForProcessAndSpot();
  static bool UseUnifiedDeviceLinkForProcessAndSpot(TQor::ColTransfType type, TProc& source,
                                                    TProc& destination);
  // What the last jobs made of their spot inks, for a job that began at that change of the library.
  std::shared_ptr<SpotInks> GetSpotInks(int changeNumber);

  // ---- which inks are printed for those of a job, and how: ink_converter_inks.cpp ----
  bool HasInkMappings() const { return !settings_.inkMappings.empty() || !settings_.inkBookMappings.empty(); }
  // The ink that a mapping leads to, or the ink itself. Null, with the error set, when the library lacks it.
  InkHandle DoInkMap(const InkHandle& ink);
  TQor::InkInfo MapInk(const TQor::InkInfo& ink);
  // The ink as it was modified, or the ink itself. Null when it cannot be made.
  InkHandle ModifyInk(const InkHandle& ink);

  int AdvItemFindInk(const TQor::InkInfo& ink) const;  // -1 without an item
  const AdvOptItem* GetAdvItem(int index) const;       // null
  // Percent of each custom channel, as somebody or a table tells them; nothing for what the strategy makes.
  std::optional<std::vector<double>> GetToldValues(const AdvOptItem& item);
  // The same, or those that the strategy makes with the settings, the ink and the press as they are now.
  std::optional<std::vector<double>> AdvItemGetValues(const AdvOptItem& item);
  // Percent of each custom channel, as the item has them or gets them.
  std::vector<double> GetStoredValues(AdvOptItem item);
  void SetValues(AdvOptItem& item, std::vector<double> percents);
  // Names the inks that the items have values for, and the destination lacks; empty for none.
  std::string TellWaitingValues(std::span<const AdvOptItem> items);
  // Whether it looks itself for the inks of single colours, and what option it chooses for these.
  bool FindsBuilds() const { return IsOrlend() || (IsDigital() && !settings_.process.HasBlackPreset()); }
  TQor::ColTransfInkOption ChooseOption() const;
  // Gives an item the values by the colour of its ink, for kinds of strategies that do so, and with Default
  // the option, too. An unknown ink keeps its values. False when it has none, or cannot be converted.
  bool ConvertItem(AdvOptItem& item);

  static constexpr std::array<std::string_view, kSpecialBooks> kSpecialBookNames{"pms1000c", "goec"};
  // The number of a special book for this kind of strategy, and for any. Names match in the same letter case
  // alone.
  std::optional<std::size_t> FindSpecialBook(std::string_view book) const;
  static std::optional<std::size_t> FindBookOfAnyKind(std::string_view book);
  // Of any book; empty for one that is not special. The tables suit the inks of the destination.
  std::shared_ptr<const ConversionTableNames> GetConversionTables(std::string_view book);
  // What is chosen for inks without an option of their own, as a position among the options: the tables, and
  // behind them the output profile.
  int GetForPantoneGUI(std::string_view book);
  // Percent of each ink of the destination that a table tells for an ink of its book. Tables may know only
  // the inks of the mask; an empty one has all.
  std::optional<std::vector<double>> GetTableValues(std::string_view table, const TQor::InkInfo& ink,
                                                    const std::vector<bool>& inkMask);

  // ---- the inks that print one colour: ink_converter_colours.cpp, ink_curves.cpp ----
  using InkValues = std::optional<std::vector<double>>;
  // Those of the strategy, which may make another ink of the one that is asked for.
  enum class Mappings { applied, ignored };
  // By the profile of the destination. Here and below an empty mask is that of the strategy.
  InkValues OutputProfileConversion(const TInk& ink, const std::vector<bool>& inkMask = {});
  struct ColorBuild {
    std::vector<double> values;  // with one for each extra custom ink
    bool isStabilized;
    std::optional<std::array<double, 3>> wanted{};  // the Lab in the light that they were found for
  };
  enum class Stabilize { asSet, no, yes };
  std::optional<ColorBuild> GenerateColorimetricConversion(const InkHandle& ink,
                                                           const std::vector<bool>& inkMask = {},
                                                           Stabilize stabilize = Stabilize::asSet,
                                                           Mappings mappings = Mappings::applied);
  // In which the press is to look as inks do in the light of the strategy: that light, or its own where it is
  // known in no other.
  const TIlluminant* FindLightFor(const TProc& press) const;
  // Whether the colours that single inks are to have are relative to the paper.
  bool ComparesOnPaper() const;
  // As process inks of that colour are converted.
  InkValues LabToDstValues(ColorIn lab, const std::vector<bool>& inkMask = {});
  InkValues GetUnifiedConversion(const InkHandle& ink, Mappings mappings = Mappings::applied);
  // What TStabilizer may change of a colour build.
  int GetRefineColorBuildFlags();
  // Whether the ink values come back from their own colour, within 0.3 for each ink.
  bool ValidateCustomValues(std::span<const double> values, const std::vector<bool>& inkMask = {});
  // Turns tints of an ink into those that look even. The ink is told by what its
  // solid prints with: shares of the destination's inks, 1.0 for solid.
  std::optional<ByteTable> MakeSpotLinearizationCurve(std::span<const double> solid);
  // Makes the images of a link follow the measured tints of an ink between the points of its table. The ink
  // is told by its number in the source, too.
  std::optional<ByteTable> MakeOptimizedInkCurve(const TInk& ink, TProcLink& link, int channel);
  TColTransfInkSimulator& GetInkSimulator();
  // Null with an intent by which colours are seen beside their paper, and for an ink that was not measured.
  InkHandle AdjustInkWhitePointToSource(const TInk& ink);

 protected:
  std::vector<InkRoad> ChooseRoads(const OutputSpace& output, std::vector<bool> inkMask);

  // What a new strategy has for such a press.
  TQor::CmykPolicy ChoosePolicy(TProc& press);
  TQor::CmykPolicy ChooseSpecialPolicy(const TProc& press);
  TQor::CmykPolicy ChoosePolicyByInks();
  TQor::BlackGeneration ChooseSpecialBlack(TProc& press, const InkChoice& process, const InkChoice& special);
  // Whether colours may use more inks than cyan, magenta, yellow and black.
  bool UsesFurtherInks(const TProc& press, const InkChoice& choice);
  // What cannot be done as asked for, but says nothing about the strategy, is told in the error list alone.
  // Answers -1.
  static int Refuse(std::string_view text);

  // Whether the link for process inks is a stored one.
  bool HasStoredLink() const;
  // Whether the cached link does what is chosen for the inks that the press has by now.
  bool SuitsPress(TProcLink& link);

  const TQor::ColTransfType type_;
  std::string name_;
  ErrorsOfThreads errors_;
  StrategySettings settings_;
  bool awaitsProcesses_ = false;  // while one is made: what the library lacks may still come

  // That the strategy was read from or saved as, until others put another one in its place.
  struct {
    fs::path path{};
    std::optional<FileState> state{};
  } ownFile_;
  // Whether somebody has removed that file, or stored another one there.
  bool IsReplaced() const { return ownFile_.state && GetFileState(ownFile_.path) != ownFile_.state; }

  // Made of the settings on first use.
  struct {
    std::shared_ptr<TProcLink> process{};
    // The last ones for process inks: jobs differ in their bytes and in the inks that they leave free.
    std::vector<std::shared_ptr<TProcLink>> recent{};
    std::shared_ptr<SpotInks> spots{};  // of the last job
  } links_;
  mutable struct {
    int changeNumber = -1;  // of the library that it was made in
    std::shared_ptr<const TWFC> wfc{};
  } substrate_;
  std::unique_ptr<TColTransfInkSimulator> simulator_;

  // Until a setting changes.
  struct {
    int changeNumber = -1;  // of the library that they were made in
    std::map<std::pair<TQor::InkInfo, TQor::ColTransfInkOption>, std::vector<double>> ofItems{};
  } madeValues_;

 private:
  TQor::BlackGeneration ChooseBlack(const TProc& press, const InkChoice& process);
  std::shared_ptr<TProc> LoadProc(const std::string& name, std::string_view function, std::string_view role);
  // Null, with the error set.
  std::shared_ptr<TProcLink> LoadStoredLink(const LinkRequest& request);
  std::shared_ptr<TProcLink> MakeOwnLink(const LinkRequest& request);
};

// A press whose own profile prints spot colours best.
bool IsGlossPress(const TProc& press);
