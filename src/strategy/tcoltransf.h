#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "library/new_ink_names.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/host_calls.h"
#include "strategy/job/conversion_job.h"
#include "strategy/job/ink_converter.h"
#include "strategy/job/running_jobs.h"
#include "strategy/lent_values.h"

class ColTransfLogger;
class TopicText;
struct StrategyFile;

// Inks of the destination that converted colours may use from now on, and those that they may not, by number.
struct InkChange {
  std::vector<int> freed{}, taken{};
  TQor::ColTransfRecalculateAdvItem whenFreed{}, whenTaken{};
};

// A colour strategy: the named recipe that turns the inks of a job into those of a press.
//
// A host changes it, begins jobs with InitConvert, converts, and ends the jobs. A job owns what it was
// prepared with: it goes on with the settings that it began with. Whoever asks, changes or prepares holds
// the lock meanwhile; converting needs none, and uses all cores. Functions that answer an int answer 0 when
// done and -1 when not, and most of them leave the reason in GetError.
class TColTransf : public InkConverter {
 public:
  // ---- making: tcoltransf_kinds.cpp, tcoltransf_load.cpp ----
  // As a new one of its kind, from the default process to itself.
  static std::shared_ptr<TColTransf> New(std::shared_ptr<TLibrary> library, TQor::ColTransfType type);
  struct Between {
    std::string product, source, destination;
    TQor::Resolution resolution{1};
    TQor::BlackGeneration blackGeneration = TQor::BlackGeneration::Separation;
    TQor::RenderingIntent intent = TQor::RenderingIntent::Relative;
  };
  static std::shared_ptr<TColTransf> New(std::shared_ptr<TLibrary> library, TQor::ColTransfType type,
                                         const Between& processes);
  // The same for processes that the library has; null, with a message, when it lacks one. Without a
  // destination it is the source. The inks get channels of their own, where the kind can have them.
  static std::shared_ptr<TColTransf> NewBetweenStored(std::shared_ptr<TLibrary> library,
                                                      TQor::ColTransfType type, Between processes,
                                                      const std::vector<TQor::InkInfo>& keptInks);
  // Over a stored device link, which the kinds with a link of their own replace by one between its processes.
  static std::shared_ptr<TColTransf> New(std::shared_ptr<TLibrary> library, TQor::ColTransfType type,
                                         std::string_view product, std::string_view link,
                                         TQor::Resolution resolution);
  // The stored one of that name; the error tells when it could not be read. Whoever has its file read already
  // gives that, and the type that it tells.
  static std::shared_ptr<TColTransf> Load(std::shared_ptr<TLibrary> library, TQor::ColTransfType type,
                                          std::string_view name);
  static std::shared_ptr<TColTransf> Load(std::shared_ptr<TLibrary> library, std::string_view name,
                                          const StrategyFile& file);

  // Without what is special about the kind.
  TColTransf(std::shared_ptr<TLibrary> library, TQor::ColTransfType type);
  ~TColTransf() override;

  // It comes before the lock of the library's loading.
  TQor::CallLock Lock() const { return std::unique_lock(*mutex_); }

  // ---- what it is: tcoltransf.cpp ----
  void SetName(std::string_view name);
  // Whether it is not stored under its name.
  bool IsUnsaved() const { return !isSaved_; }
  // Whether its file could not be read, or was damaged. Then it converts nothing and cannot be saved, until
  // it gets processes.
  bool IsLost() const { return isLost_ && settings_.source.empty(); }
  // What the library lacked when the file was read that names it.
  const std::string& GetLacks() const { return lacks_; }

  // ---- settings: tcoltransf_settings.cpp; what has changed discards what was made of it ----
  // Functions of hosts are called without the lock. When the settings have changed there, this ends the work
  // that goes on with them, which begins anew.
  struct Changed {};
  int CountChanges() const { return changes_; }
  // Tells how many of the items are done.
  using Progress = std::function<void(int total, int done)>;
  void SetSrcDstProfiles(std::string_view source, std::string_view destination,
                         TQor::ColTransfRecalculateAdvItem level, const Progress& progress,
                         const TQor::ColTransfProfileUpdateSettings& update);
  // Empty names stay as they are. A named link brings its settings. When it becomes a cached one, it can be
  // copied to begin with, or leave its processes.
  enum class NamedLink { forget, copy, keepProcesses };
  void SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy policy, std::string_view product,
                           std::string_view link, NamedLink namedLink = NamedLink::forget);
  void SetRenderingIntent(TQor::RenderingIntent intent);
  // Any one of the library is taken, since the processes may change, too: a warning tells when it doesn't
  // suit them. -1 for an unknown one.
  int SetIlluminantName(std::string_view name);
  void SetCMYKPolicy(TQor::CmykPolicy policy);
  // The same for the press that the strategy has, whatever its kind. What it tells is what is printed.
  void ChooseCMYKPolicy(TQor::CmykPolicy policy);
  TQor::CmykPolicy GetChosenCMYKPolicy();
  void SetCMYKPolicyForSpecialInks(TQor::CmykPolicy policy, double tolerance);
  void SetForceUseUnifiedDeviceLinksForProcess(bool force);
  int SetProcessGCRByName(std::string_view name);
  int SetSpecialGCRByName(std::string_view name);
  void SetProcessGCRParam(std::shared_ptr<const TProcLinkGCRPar> set);  // null: the default
  void SetSpecialGCRParam(std::shared_ptr<const TProcLinkGCRPar> set);
  // A warning tells when the library doesn't have it yet.
  void SetProcLinkRefinementFile(std::string_view name);
  // Without names there is none. -1 for an unknown ink.
  int SetOverruleSubstrateColor(std::string_view book, std::string_view ink);

  // Numbers that mean nothing are refused here and below, with -1 or a warning.
  void SetBlackGeneration(TQor::BlackGeneration value) {
    PutKnown("SetBlackGeneration", settings_.process.blackGeneration, value, kLinks);
  }
  void SetProcessUseB2A(bool use) { Put(settings_.process.useB2A, use, kLinks); }
  void SetGamutMappingTechnique(TQor::GamutMapping value) {
    Put(settings_.process.gamutMapping, value, kLinks);
  }
  int SetSpecialBlackGeneration(TQor::BlackGeneration value) {
    return PutKnown("SetSpecialBlackGeneration", settings_.special.blackGeneration, value);
  }
  void SetSpecialUseB2A(bool use) { Put(settings_.special.useB2A, use); }
  void SetGamutMappingTechniqueForSpecialInk(TQor::GamutMapping value) {
    Put(settings_.special.gamutMapping, value);
  }
  void SetBlackPointCompensation(bool use) { Put(settings_.blackPointCompensation, use, kLinks); }
  void SetMaxCoverage(int percent);
  // A warning tells of those that change nothing, as of tuning curves.
  void SetCleanColorsSettings(const TCleanColorsSettings& value);
  void SetProcLinkRefinementSpotColors(bool refine) { Put(settings_.refinesSpotColors, refine); }
  void SetInksOrSolidsMatch(TQor::ColTransfMatch match) {
    PutKnown("SetInksOrSolidsMatch", settings_.match, match, kSimulations);
  }
  void SetOverprintModel(TQor::OverprintModel model) {
    PutKnown("SetOverprintModel", settings_.overprintModel, model);
  }
  void SetUnprofiledInksTintBehavior(TQor::UnprofiledInksTintBehavior value) {
    PutKnown("SetUnprofiledInksTintBehavior", settings_.tintBehavior, value);
  }
  void SetMaxBackgroundDeltaEThreshold(double deltaE) {
    if (IsKnown("SetMaxBackgroundDeltaEThreshold", deltaE))
      Put(settings_.maxBackgroundDeltaE, deltaE, kSimulations);
  }
  void SetUseOptimizedDGC(bool use) { Put(settings_.useOptimizedDgc, use); }
  void SetLinearizeSpotColors(bool linearize) { Put(settings_.linearizeSpotColors, linearize); }
  void SetConvertOpaqueInks(int convert) { Put(settings_.convertOpaqueInks, convert); }
  void SetConvertUnregisteredInks(int convert) { Put(settings_.convertUnregisteredInks, convert); }
  void SetUseStabilizeColorBuilds(int use) { Put(settings_.useStabilizedBuilds, use); }
  // With the values of options that are off, which count as equal.
  void SetStabilizePar(const TStabilizePar& par) {
    settings_.stabilizePar = par;
    Discard(kSimulations);
  }
  int SetDifferenceFunction(TQor::DifferenceFunction function) {
    return PutKnown("SetDifferenceFunction", settings_.stabilizePar.difference, function, kSimulations);
  }

  // ---- special ink books, which have conversion tables: tcoltransf_special_books.cpp ----
  // What is chosen for inks without an option of their own.
  TQor::ColTransfPantoneOption GetForPantone(std::string_view book);
  std::vector<std::string> GetForPantoneOptions(std::string_view book);
  void SetForPantone(int option, std::string_view book);
  // After a change of the destination's inks. A table that there is no more gives way to the output profile.
  enum class TableChoice { keep, reset };
  void UpdateSpecialInkConversionTables(TableChoice choice);

  // ---- inks with an option of their own: tcoltransf_items.cpp ----
  // Indices that there are not answer what an int function answers, or nothing.
  struct NewItem {
    TQor::InkInfo ink;
    std::span<const double> values{};  // ink values for a new item, percents for a changed one
    std::optional<AdvOptItem::Lab> measuredLab{}, adjustedTargetLab{};
  };
  int AdvItemAdd(int position, const NewItem& item,
                 TQor::ColTransfInkOption option);  // position -1: the last
  // The option is a position in the item's own list of options; -1 lets the strategy choose.
  int AdvItemChange(int index, const NewItem& item, int option);
  int AdvItemDelete(int index);
  int AdvItemMove(int from, int to);
  int AdvItemGetOptionGUI(int index);  // its position in the list
  std::vector<std::string> AdvItemGetOptionList(int index);
  int AdvItemMapOption(int index, TQor::ColTransfInkOption option);
  // As AdvItemGetValues, for an ink that may have no item: then as the strategy chooses.
  std::optional<std::vector<double>> GetValuesOfInk(const TQor::InkInfo& ink);
  bool AdvItemSetDescription(int index, std::string_view description);
  void AdvItemUpdate(std::span<const int> indices, TQor::ColTransfRecalculateAdvItem level,
                     const Progress& progress = {});
  void AdvItemUpdateAll(TQor::ColTransfRecalculateAdvItem level, const Progress& progress = {});
  // A text file, with a line of fixed columns for each item.
  int AdvItemExport(const fs::path& file);

  // ---- output channels: tcoltransf_output.cpp, tcoltransf_convert.cpp ----
  // Those of the job that is prepared; without one, as many as there can be.
  int GetNumberOfOutputInks();
  enum class Channels { all, used };
  enum class McInks { included, excluded };
  std::vector<TQor::InkInfo> GetNamesOfOutputInks(Channels channels, McInks mcInks);
  // Of the job that is prepared; null without one.
  std::shared_ptr<const OutputSpace> GetOutputSpace() const;
  // Channels of the destination with the channel of their double strike.
  std::map<int, int> GetDoubleStrikeInksInOutput() const;
  // The inks of a job, of which those that a host made are called as it did where settings tell of that ink.
  std::vector<InkHandle> NameInksOfJob(std::span<const InkHandle> inks);

  std::optional<TQor::InkInfo> GetExtraOutputInk(int index) const;
  void AddExtraOutputInk(const TQor::InkInfo& ink, int customValue = -1);
  void RemoveExtraOutputInk(const TQor::InkInfo& ink);
  // The indices of those with custom values; of the used ones, those that the prepared job prints.
  std::vector<int> GetExtraCustomInks(Channels channels) const;
  // The custom channel of the ink, or -1.
  int AddExtraOutputInkToCustomValues(int index);
  int RemoveExtraOutputInkFromCustomValues(int index);

  int SetInksForMC(const std::vector<TQor::InkInfo>& inks, TQor::ColTransfRecalculateAdvItem whenFree,
                   TQor::ColTransfRecalculateAdvItem whenTaken, const Progress& progress = {});
  void ResetInksForMC(TQor::ColTransfRecalculateAdvItem level, const Progress& progress = {});

  // ---- dot-gain curves: tcoltransf_curves.cpp ----
  // A warning tells when the library doesn't have it yet, as of the goals of mappings.
  void SetDefaultDGC(std::string_view curve);
  // Without a curve the ink has none, whatever the default. -1 when the curve cannot be read.
  int SetInkBasedDGC(const TQor::InkInfo& ink, std::string_view curve);
  int SetTuningCurve(const TQor::InkInfo& ink, std::string_view curve);
  void ClearInkBasedDGCs() { Empty(settings_.inkBasedDgcs); }
  void ClearTuningCurves() { Empty(settings_.tuningCurves); }
  bool UsesDGC(std::string_view curve) const;  // with its ".dgc"
  std::set<std::string> GetDGCs() const;       // the same
  bool UsesDotGainSimulation() const {
    return !settings_.defaultDgc.empty() || !settings_.inkBasedDgcs.empty();
  }
  // Nothing, with the error set, when the library has no curves.
  std::optional<std::vector<std::string>> GetMissingDGCs();

  // ---- other inks for those of a job: tcoltransf_mappings.cpp ----
  int AddInkMapping(const InkMapping& mapping);
  int RemoveInkMapping(int index);
  void ClearInkMapping();
  int AddInkBookMapping(const InkBookMapping& mapping);
  int RemoveInkBookMapping(int index);
  void ClearInkBookMapping();
  bool InkBookMappingsUseBook(std::string_view book) const;
  // What book mappings say of the ink, each as a mapping from one ink to another of its name.
  std::vector<InkMapping> FindMappingsByBook(const TQor::InkInfo& ink) const;

  int SetInkModification(const TInkModification& modification);
  int RemoveInkModification(const TQor::InkInfo& ink);
  void ClearInkModification();

  // ---- converting: tcoltransf_convert.cpp, tcoltransf_queries.cpp ----
  // Several jobs can run at once; RunningJobs tells which thread works with which.
  int InitConvert(const ConversionRequest& request);
  // A job for its holder alone, which no thread joins. Null, with the error set.
  std::shared_ptr<ConversionJob> PrepareJob(const ConversionRequest& request);
  // Steps of 0 stay as they are, and without a count it is that of the request.
  int Convert(const std::uint8_t* const* in, std::uint8_t* const* out, int count, int inStep, int outStep);
  int ConvertAligned(const std::uint8_t* in, std::uint8_t* out, int count);
  // Whoever converts with the job meanwhile finishes his samples. Repeated jobs find their links again when
  // these are kept.
  enum class SpotLinks { release, keep };
  int EndConvert(SpotLinks links = SpotLinks::release);
  // Prepares what tells the output channels for these inks, but no conversion. 1 when an ink is missing.
  int InitOutputSpace(std::span<const InkHandle> inks);

  // Whether inks have to be converted, or may pass into the output as they are. Inks that cannot be told have
  // to. An empty mask is that of the strategy.
  TQor::ColTransfNeedsConvert NeedsConvert(std::span<const InkHandle> inks, const std::vector<bool>& inkMask);
  // One value for each ink of the job that is prepared.
  bool SampleNeedsConvert(const int* sample) const;
  bool InitGetUseCurves() const;

  void SetLogging(bool log) { logs_ = log; }
  const fs::path& GetLogPath() const { return logPath_; }

  // ---- single inks as a job prints them: tcoltransf_queries.cpp ----
  // By the profile of the destination, with the inks of the mask; an empty one is that of the strategy.
  InkValues GetProfileConversion(const InkHandle& ink, const std::vector<bool>& inkMask = {});
  InkValues GetProofConversion(const InkHandle& ink);
  // The bytes of all output channels, 0 for no ink.
  std::optional<std::vector<std::uint8_t>> ConvertInkSolid(const TQor::InkInfo& ink);
  std::optional<std::vector<std::uint8_t>> ConvertInkSolid(const InkHandle& ink);

  // ---- the link that is kept for it: tcoltransf.cpp ----
  // Makes it anew, after a profile or an ink has changed.
  bool RecalculateDeviceLink(const TProcLink::Progress& progress = {});
  // Whether the library stores that link for this strategy alone.
  bool HasOwnLink(std::string_view product, std::string_view link) const {
    return ownLink_.Is(product, link);
  }
  // Unless the strategy that was stored in its place has the same.
  void DeleteCachedDeviceLink(const TColTransf* successor = nullptr);
  // Frees memory, and changes no setting.
  void Unload();

  // ---- its file: tcoltransf_load.cpp, tcoltransf_save.cpp, engine_version.cpp ----
  // Whether it is complete enough to be stored. A warning names inks that have left their books.
  bool CheckValues();
  // Makes the tables that are to be stored under that name. Hosts hear of them here: saving asks nobody.
  bool PrepareToSave(std::string_view name, const TProcLink::Progress& progress) {
    return MakeLinkToSave(name, progress).has_value();
  }
  // Under another name it stays what it is, and the file is a copy.
  int Save(std::string_view name, std::string_view area);
  // The settings from its own file, or from that of another strategy; the name stays.
  void ReloadFromFile(std::string_view name = {});
  bool IsFileChanged() const;
  std::int64_t GetLastModificationDate() const;  // seconds since 1970; -1 without a file
  // The first build of the engine that can read it.
  int GetRequiredEngineVersion();
  // For a hash, what says nothing about the colours is left out.
  enum class TextFor { Storage, Hash };
  // The same for strategies that convert alike, whatever they are called. It changes with every setting.
  std::string GetContentHash();
  TopicText WriteRdbOutput(std::string_view linkName, TextFor purpose = TextFor::Storage);
  // The refinements of its press that were made for it, or for one of which it is a copy.
  std::vector<std::string> ListPressRefinements() const;
  // All settings anew, for a strategy that has nothing loaded. Those of a file of the library name inks as
  // these are called by now.
  void ReadText(const TopicText& text, const fs::path& file = {});
  // All settings anew from another strategy, whose cached link comes along. Without one it is made anew: what
  // the library has under that name belongs to somebody else.
  void TakeText(const TopicText& text, std::shared_ptr<TProcLink> cachedLink = {});

  // ---- what it refers to: referenced_inks.cpp, tcoltransf.cpp ----
  const std::set<TQor::InkInfo>& GetReferencedInks();
  // Keeps what is said of inks of the book that have other names now.
  void RenameInks(std::string_view book, const NewInkNames& names);

  // For the functions that hand out pointers.
  LentValues& GetLentValues() { return lentValues_; }

 private:
  // Under the policy Cached: what the library stores for one strategy alone, and removes with it.
  struct OwnLink {
    std::string product{}, name{};

    static OwnLink Of(const StrategySettings& settings);
    bool Is(std::string_view ofProduct, std::string_view link) const;
  };

  // What was made of an old setting goes with it: always what is cached of inks, perhaps simulated colours,
  // and perhaps these and the links.
  enum Derived { kNothingElse, kSimulations, kLinks };
  void Discard(Derived also);
  // False when the setting had that value.
  template <class T>
  bool Put(T& setting, std::type_identity_t<T> value, Derived also = kNothingElse) {
    FollowPress();
    if (setting == value) return false;
    setting = std::move(value);
    Discard(also);
    NoteChoices();
    return true;
  }
  // Whether a number of a host means something; a warning tells when not.
  template <class T>
  bool IsKnown(std::string_view function, T value) {
    const std::string problem = GetProblemOfNumber(value);
    if (!problem.empty()) TellProblem(function, problem);
    return problem.empty();
  }
  // -1 for a number that means nothing.
  template <class T>
  int PutKnown(std::string_view function, T& setting, std::type_identity_t<T> value,
               Derived also = kNothingElse) {
    if (!IsKnown(function, value)) return -1;
    Put(setting, std::move(value), also);
    return 0;
  }
  template <class T>
  void Empty(std::vector<T>& list, Derived also = kNothingElse) {
    list.clear();
    Discard(also);
  }

  // ---- tcoltransf_settings.cpp ----
  // Whoever changes a setting does so for the press as it is: before, the strategy takes over what it chooses
  // for that, and afterwards it notes what it would choose, so that the rest counts as set.
  void FollowPress();
  void NoteChoices();
  // A warning of what was set all the same; empty when all is well.
  void TellProblem(std::string_view function, const std::string& problem);
  // That the black is not made by the set, if so.
  void TellIdleBlackSet(std::string_view function, const InkChoice& choice);
  // Which clean colours change nothing, since a process lacks their inks; empty when all do.
  std::string GetProblemOfCleanColors();
  // Under the name of this strategy, which it answers. Empty when that cannot be.
  std::string CopyNamedLink(std::string_view newProduct);
  void TakeSettingsOfLink();
  // Those that hold as long as the link is named, for a strategy that goes on without it.
  void TakeLimitsOfLink();
  // That such a strategy doesn't do what a host or an ink limitation has the link do.
  void TellLostConversion();

  // ---- tcoltransf_curves.cpp ----
  // The first of these inks that the strategy doesn't print, whose curve changes nothing; empty without one.
  std::string GetProblemOfTuningCurves(std::span<const InkCurve> curves);

  // ---- tcoltransf_kinds.cpp ----
  void Begin(const Between& processes);
  void SetKindDefaults();
  // What follows from other processes, other policies or other free inks.
  void ApplyProfileUpdateSettings(const TQor::ColTransfProfileUpdateSettings& update, TQor::InkSet oldInks,
                                  TQor::InkSet newInks, std::string_view oldDestination);
  void UpdateForKind(int mode, std::string_view oldDestination);
  void UpdateProcessGCRForKind(int mode, std::string_view oldDestination);
  void UpdateSpecialBlackGeneration(int mode);

  // ---- tcoltransf_load.cpp ----
  void ForgetSettings();
  void TakeFile(const StrategyFile& file);
  void FailToLoad(const std::string& reason);
  bool CheckFile(const StrategyFile& file);
  // False, with the error set, when nobody can tell what it converts between.
  bool HasProcesses();
  // The rest follows from processes.
  void TakeSettings(const TopicText& text, StrategySettings settings);
  // What the file does not tell, or tells only for the inks of the destination; null without that.
  void CompleteBlackGeneration(const TopicText& text, const TProc* destination);
  // What a file means that doesn't tell the black of special inks.
  TQor::BlackGeneration GetUntoldSpecialBlack();
  // Takes over what has become of its presets, and warns of one that the library lacks.
  void FollowBlackPresets();
  void CheckStoredTables();

  // ---- tcoltransf_save.cpp ----
  // What a strategy of that name stores with it.
  struct LinkToSave {
    std::string name{};
    bool exists = false, isNew = false;
    std::vector<OwnLink> ofFormer{};
  };
  // Nothing, with the error set, when its tables can't be made.
  std::optional<LinkToSave> MakeLinkToSave(std::string_view name, const TProcLink::Progress& progress = {});
  // The links that belong to the strategy of that name, which this one is to replace.
  std::vector<OwnLink> FindLinksOfFormer(std::string_view name) const;
  // For the link of a strategy of that name: its own name, unless somebody else's link has that.
  std::string ChooseLinkName(std::string_view strategy, const std::vector<OwnLink>& ofFormer) const;
  // The link for process inks under that name, in place of whatever has it.
  bool StoreLink(std::string_view name);

  // ---- tcoltransf_items.cpp ----
  // An item with the fields of a file, once the processes and their free inks are known. An option or a table
  // that it cannot have falls back, with a message.
  AdvOptItem MakeStoredItem(AdvOptItem item);
  // In the place of another one, with what follows from it.
  void PutAdvItem(int index, AdvOptItem item);
  // Without one the ink is converted by its own colour.
  void SetAdjustedTarget(int index, const std::optional<AdvOptItem::Lab>& lab);
  void AdvItemRecalculate(int index, TQor::ColTransfRecalculateAdvItem level, const InkChange& change = {});
  void AdvItemRemoveSourceProcessInks();

  // ---- tcoltransf.cpp ----
  // Lets the links go. A cached one is made anew, and takes the place of the old one when the strategy is
  // saved.
  void UnloadLinks();
  // Whatever the library gave.
  void ReleaseLoadedObjects();

  // ---- tcoltransf_queries.cpp ----
  // As NeedsConvert, for one ink.
  bool InkNeedsConvert(const InkHandle& ink, const std::vector<bool>& inkMask);

  // ---- tcoltransf_convert.cpp, tcoltransf.cpp ----
  // Throws Changed.
  std::shared_ptr<ConversionJob> PrepareJobOnce(ConversionRequest request);
  // Hosts switch the log on for all strategies of a program, before the first one is made.
  static bool IsLoggingAsked();
  std::unique_ptr<ColTransfLogger> StartLog(const ConversionRequest& request);
  int Run(int count, const std::function<int(ConversionJob&)>& convert);
  int FailForAll(std::string_view text);  // -1
  int FailWithUnclearJob(std::string_view operation);

  int changes_ = 0;
  bool isSaved_ = false, isLost_ = false;
  std::string lacks_;

  OwnLink ownLink_;  // by its file, or copied for it; settings that change don't touch that
  std::shared_ptr<TProcLink> cachedLink_;  // that came along, until it is stored

  std::optional<std::set<TQor::InkInfo>> referencedInks_;

  bool logs_;
  fs::path logPath_;
  TQor::OfEachProcess<TQor::CallMutex> mutex_;

  mutable RunningJobs jobs_;

  LentValues lentValues_;
};
