#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <iosfwd>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "library/ink_limits.h"
#include "library/tmap.h"
#include "library/tqorobj.h"
#include "platform/colour/labspace.h"
#include "platform/parallel/forks.h"
#include "process/growing_list.h"
#include "process/proc_header.h"
#include "tqor/cloud_operations.h"
#include "tqor/inkinfo.h"
#include "tqor/procinfo.h"
#include "tqor/rendering.h"

class TBackgrCorr;
class TCgats;
class TCOLOR;
class TInk;
struct TWFC;
namespace TQor {
class CloudState;
struct TCloudColorObjectMetaData;
}  // namespace TQor

// A printing condition or device: its inks, and how their amounts become colour and colour becomes inks.
//
// Device values are 1.0 for no ink and 0.0 for solid, one for each ink; XYZ runs from 0 to 100. Many colours
// stand one after the other. Functions that answer an int answer 0 when done and -1 when not.
//
// A process of a library is at first its header alone; the rest is read when it is needed. Colours may be
// converted on many threads at once. Whoever changes, saves or unloads a process has it for himself.
//
// Objects are made by std::make_shared. Each kind of process is a class of its own, over what stands under
// "what a kind brings" and the other virtual functions.
class TProc : public TQorObj, public std::enable_shared_from_this<TProc> {
 public:
  using Progress = std::function<void(int percent)>;

  explicit TProc(std::shared_ptr<TLibrary> library, ProcHeader header = {});
  ~TProc() override;
  TProc& operator=(const TProc&) = delete;

  // ---- what it is: tproc.cpp, tproc_inks.cpp, ink/tproc_background.cpp ----
  const ProcHeader& GetHeader() const { return header_; }
  const std::string& GetName() const { return header_.name; }
  const std::string& GetFileName() const {
    return header_.fileName.empty() ? header_.name : header_.fileName;
  }
  const std::string& GetGuiName() const { return header_.guiName.empty() ? header_.name : header_.guiName; }
  const std::string& GetProposedName() const {
    return header_.proposedName.empty() ? GetFileName() : header_.proposedName;
  }
  const std::string& GetType() const { return header_.type; }
  const std::string& GetSubType() const { return header_.subtype; }
  virtual void GetHeaderRecord(TQor::ProcInfo& info) const;

  int GetNrInks() const { return static_cast<int>(header_.inks.size()); }
  int GetKInk() const { return header_.kInk; }  // the number of the black ink, -1 for none
  // The inks under the names that the ink database has for them.
  virtual std::vector<TQor::InkInfo> GetInkInfo() const;
  // `exact` tells orange from red and violet from blue.
  TQor::InkSet GetInkSet(bool exact) const;

  // 0 sound, 1 could not be built, 2 read from a stream or profile that cannot be used.
  int GetErrorCode() const { return error_; }
  // Whether a library lists it, where, and whether that entry is still to be written.
  bool IsDatabaseProc() const { return header_.isInDatabase && !hasLeftLibrary_; }
  const std::shared_ptr<TProcRegAndBuild>& GetRegistration() const { return header_.registration; }
  bool IsModified() const { return isModified_; }

  // The kind. A part answers for the process that it belongs to.
  virtual bool IsICCProc() const { return false; }
  virtual bool IsHouseICCProc() { return false; }    // a profile that this engine made
  virtual bool IsDataProc() const { return false; }  // measured; so are the next two
  virtual bool IsMCProc() const { return false; }
  virtual bool IsNAndKProc() const { return false; }
  virtual bool IsXYZDevProc() const { return false; }
  virtual bool IsInkProc() const { return false; }
  virtual bool IsUnifiedProc() const { return false; }
  virtual bool IsInkDefined() const { return false; }  // computed from the inks themselves
  virtual bool IsPartProc() const { return false; }
  virtual bool IsPseudoProc() const { return false; }  // its device values are colours
  virtual bool IsEmptyProc() const { return false; }   // a header without colours
  virtual bool IsScanProc() const { return false; }
  virtual bool IsPrintProc() const;
  virtual bool IsExtendedGamutProc() { return false; }  // loads it
  // Whether its colours are spectra, and so known in any light.
  virtual bool IsIlluminantIndependent() { return false; }
  bool IsSpectral() const { return header_.isSpectral; }
  // The process that a part belongs to; else the process itself.
  virtual std::shared_ptr<TProc> GetBaseProc() { return shared_from_this(); }
  // The same name, or the same inks, on the same background.
  bool IsSameProcess(TProc& other);

  // What it prints on in place of its own paper; null for that. Nothing in a library has a background: it is
  // given to a copy, and stays with that.
  const std::shared_ptr<const TWFC>& GetWFC() const { return background_; }
  bool IsOnBackground(const TWFC* background) const;
  // The colour of the background, or of the paper; null when that is unknown.
  virtual std::shared_ptr<TCOLOR> GetBackgroundColour();
  virtual TQor::OverprintModel GetOverprintModel() { return TQor::OverprintModel::Classic; }

  // Measuring a chart, entry by entry: the paper is 0, patch 0 is 1. Kinds that are not measured answer -1.
  // Else DoMeasSetSamp answers 0, or 1 for a measurement that lacks the spectrum it needs. Measurements count
  // from then on, and are stored when the process is saved.
  virtual int GetNextSampleToMeasure() { return -1; }  // the first entry that is missing
  virtual int DoMeasSetRef(const TOneMeasurement&) { return -1; }
  virtual int DoMeasSetSamp(int, std::span<const double>, const TOneMeasurement&) { return -1; }

  // Of measured ones; else null, and nothing is set.
  virtual const char* GetSpectrophotometerName() const { return nullptr; }
  virtual const char* GetGeometryName() const { return nullptr; }
  virtual const char* GetChartName() const { return nullptr; }
  // 1 when it is set, and -1 when there is one already: it stays.
  virtual int SetSpectrophotometerName(std::string_view) { return 0; }
  virtual int SetChartName(std::string_view) { return 0; }
  // Up to which device value an ink prints, and its lightest measured level. Both are 1 for an ink that
  // prints no lighter than it was measured, and for a process that is not measured.
  virtual std::pair<double, double> GetBump(const TQor::InkInfo&) { return {1, 1}; }
  virtual bool SetBump(const TQor::InkInfo&, double) { return false; }

  // ---- colours: tproc_convert.cpp ----
  // The light to convert under: the given one or, for null, its own or else the library's default. Null when
  // another one is given than its own.
  const TIlluminant* ResolveIlluminant(const TIlluminant* given) const;
  // Null stands for the library's default.
  struct ToXYZPar {
    TQor::RenderingIntent intent = TQor::RenderingIntent::Absolute;
    const TIlluminant* illuminant = nullptr;
    const TObserver* observer = nullptr;
    const TMeasGeom* geometry = nullptr;
  };
  struct FromXYZPar {
    const TMap* map = nullptr;  // null: the kind makes its own
    const TIlluminant* illuminant = nullptr;
    const TObserver* observer = nullptr;
    const TMeasGeom* geometry = nullptr;
    TQor::Resolution resolution{};
    bool prefersProfileTable = false;  // of a profile made elsewhere, rather than the inverse of its colours
    InkLimits limits{};
  };

  // Any number of colours, on all cores. Long conversions ask `cancel` now and then: true stops them, which
  // leaves the rest as it was and counts as done.
  using Cancel = std::function<bool(int done)>;
  int ToXYZ(std::span<const double> device, std::span<double> xyz, const ToXYZPar& par);
  // Lab is relative to the paper, except by the absolute intent: then to the white of the illuminant.
  int ToLab(std::span<const double> device, std::span<double> lab, const ToXYZPar& par);
  // An empty quality is not asked for. What is no colour, as infinite values, gets no ink and a quality of
  // minus infinity.
  int FromXYZ(std::span<const double> xyz, std::span<double> device, std::span<double> quality,
              const FromXYZPar& par, const Cancel& cancel = {});
  int FromLab(std::span<const double> lab, std::span<double> device, std::span<double> quality,
              TQor::RenderingIntent intent, const FromXYZPar& par, const Cancel& cancel = {});

  struct FromLabOptions {
    TQor::RenderingIntent intent = TQor::RenderingIntent::Absolute;
    const TIlluminant* illuminant = nullptr;
    TQor::Resolution resolution{};
    InkLimits limits{};
    bool prefersProfileTable = false;
    TQor::CmykPolicy cmykPolicy{};
    double tolerance = 0;
    TQor::BlackGeneration blackGeneration = TQor::BlackGeneration::None;
    TQor::GamutMapping gamutMapping = TQor::GamutMapping::OfProcess;
    TQor::DifferenceFunction difference{};
  };
  // By the policy WithinTolerance, colours that miss by more than the tolerance are looked for again, with
  // all inks.
  int FromLab(std::span<const double> lab, std::span<double> device, std::span<double> quality,
              const FromLabOptions& options, const Cancel& cancel = {});
  // One colour, relative to the paper.
  int FromLabMWP(ColorIn lab, std::span<double> device, double& quality, const FromXYZPar& par);

  // One colour, after making the direction ready where that is missing.
  int ToXYZOneInit(std::span<const double> device, ColorOut xyz, const ToXYZPar& par);
  // Lab on the own paper; false also for processes that tell the XYZ alone.
  bool ToLabOneInit(std::span<const double> device, ColorOut lab, const ToXYZPar& par);
  int ToXYZVariantOneInit(std::span<const double> device, ColorOut xyz, const ToXYZPar& par);
  int FromXYZOneInit(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par);

  // Makes one direction ready, once and for all threads; 0 when it is. Whoever converts inside a parallel
  // loop calls this before the loop, and GetWhiteInfo for colours relative to the paper.
  int PrepareToXYZ(const ToXYZPar& par);
  int PrepareFromXYZ(const FromXYZPar& par);

  // On the white of the light by the absolute intent, else on the paper. Nothing without a usable white, with
  // a message from the caller named.
  std::optional<TLabSpace> GetLabSpace(TQor::RenderingIntent intent, const TIlluminant* illuminant,
                                       const TObserver* observer, std::string_view caller = "TProc::ToLab");
  // The paper, and Lab relative to it, under one illuminant for one observer.
  struct WhiteInfo {
    const TIlluminant* illuminant;
    TObserver observer;
    std::array<double, 3> white;
    TLabSpace lab;
  };
  // Lives as long as the loaded data; null when the process has no white.
  const WhiteInfo* GetWhiteInfo(const TIlluminant* illuminant, const TObserver* observer);
  int GetWhiteXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz);
  // Whether a press can print on what reflects that: colours are compared with it.
  static bool IsPaper(ColorIn xyz);
  // Whether it has no white that colours could be compared with, which a message tells. Nothing new comes
  // into a library so.
  bool LacksPaper();

  // The values of one colour as bytes, where `low` stands for 0.0 and `high` for 1.0.
  virtual void BytesToDevice(std::span<const std::uint8_t> bytes, int high, int low,
                             std::span<double> device) const;
  virtual void DeviceToBytes(std::span<const double> device, int high, int low,
                             std::span<std::uint8_t> bytes) const;

  bool IsInsideGamut(const TIlluminant* illuminant, const TObserver* observer, ColorIn xyz);
  // The surface of all printable colours as triangles of three Labs each. Answers their number, nothing for a
  // kind without one; null vertices ask for the number alone.
  virtual std::optional<int> GetGamutData(std::vector<double>*, const TIlluminant*, bool,
                                          const std::vector<bool>&) {
    return std::nullopt;
  }
  // One colour with the library's defaults; null when it cannot be converted.
  virtual std::unique_ptr<TOneMeasurement> ToMeasurement(std::span<const double> device, bool spectral);

  // A table of device values and their colours; empty for kinds that have none: measured/tproc_cgats.cpp
  std::shared_ptr<TCgats> ToCgats(bool fourInksOnly);

  // ---- inks: tproc_inks.cpp, ink/tproc_derived_inks.cpp ----
  // That of a profile; else the default.
  virtual TQor::GamutMapping GetGamutMappingTechnique() { return TQor::GamutMapping::Default; }
  TMap MakeConversionMap(TQor::RenderingIntent intent, TQor::GamutMapping gamutMapping,
                         TQor::BlackGeneration blackGeneration);
  // The TMap::blackValue of a colour by itself, which has no black of a source.
  std::optional<double> GetBlackValue(TQor::BlackGeneration blackGeneration) const;
  // The channels of cyan, magenta, yellow and black of a process with four inks or more, wherever they stand.
  // The first four where the names and colours of the inks don't tell all of them.
  using CmykInks = std::array<int, 4>;
  CmykInks GetCmykInks() const;
  bool IsCmykInk(int ink) const;
  bool HasCmykBlack() const;  // whether it has four inks or more, and its black is one of these
  InkLimits KeepToCmyk(InkLimits limits) const;
  // Whether the mask selects cyan, magenta and yellow alone, and whether it has none but them and black of
  // five inks or more.
  bool IsCMYMask(const std::vector<bool>& inkMask) const;
  bool InkMaskSelectsFirstFourOnly(const std::vector<bool>& inkMask) const;
  // For each ink of this process the number of the same ink in the other, or -1. Those to skip are placed
  // last, or not at all.
  enum class SkippedInks { left, placedLast };
  std::vector<int> MapInksTo(const TProc& other, const std::vector<bool>& skip = {},
                             SkippedInks skipped = SkippedInks::left) const;
  // The inks by lightness, hue and chroma, the darkest last.
  std::vector<int> GetInksByLightness();
  // For a search by combinations: for each ink k for the k-th searched one, 0 for one searched in addition,
  // -1 for none, -2 for solid.
  virtual std::vector<std::vector<int>> GetInkOrder();

  // The inks as objects, one for each; null for one that the ink database does not know.
  virtual std::vector<std::shared_ptr<TInk>> GetInks();
  // Measured inks that look as the process prints its own, for whoever prints with inks alone. Empty, with a
  // message, when they cannot be made.
  std::vector<std::shared_ptr<TInk>> ToInks();

  // How many levels of each ink are sampled to find inks that finely.
  static int GetGridSizeForResolution(TQor::Resolution resolution);
  // The levels of each ink at which it is known best, 1.0 first.
  virtual std::vector<std::vector<double>> DoGetGridCombinations();
  // Whether it prints together with the others of the process, and not over them, as spot inks do.
  virtual bool IsInkUsable(int) const { return true; }
  // Whether these inks were measured together, and not only with all others.
  virtual bool InkCombinationIsMeasured(std::span<const double>) { return true; }
  // Whether the colour of these device values rests on measurements.
  virtual bool AcceptsChannelValues(std::span<const double>) { return true; }
  // Whether cyan, magenta and yellow were measured together at levels of black.
  virtual bool HasCMYSeries() { return false; }
  // Whether it has more than cyan, magenta, yellow and black, and what these print alone is known. Else it
  // makes no sense to prefer them.
  bool KnowsCmykAlone() { return GetNrInks() > 4 && (!IsMCProc() || HasCMYSeries()); }
  // What may print by the policy. Where that is WithinTolerance, other inks join in a second attempt, or at
  // once where only they may print.
  InkLimits KeepToPolicy(TQor::CmykPolicy policy, const InkLimits& limits);

  // ---- searching the inks of a colour: tproc_match.cpp ----
  struct MatchOptions {
    bool relative = false;  // Lab relative to the paper
    const TIlluminant* illuminant = nullptr;
    TQor::CmykPolicy cmykPolicy{};
    std::optional<std::vector<double>> start{};  // percent of each ink
    bool searchesFromStart = false;              // combinations, too
    bool withoutBlack = false;
    TQor::DifferenceFunction difference{};
    InkLimits limits{};
  };
  // The difference that remains, and the percent of each ink. Without a colour at all it is a million.
  struct Match {
    double difference;
    std::vector<double> inks;
  };
  // Brings the start nearer to the colour by what the inks print; without one, as the next.
  Match FindBestMatch(ColorIn lab, const MatchOptions& options);
  // Without a start it begins with the inks that the function or the process itself gives for the colour. The
  // conversion takes its intent, limits, policy and difference from `match`, which gets its light.
  using StartFunction = std::function<void(std::span<double> device, ColorIn lab)>;
  Match MatchLabGuess(ColorIn lab, MatchOptions match, FromLabOptions conversion,
                      const StartFunction& findStart = {});

  // ---- its place in the library: tproc_files.cpp ----
  // Reads what the header leaves out, once for all threads; converting does it by itself. Inside the
  // library's parallel loops only loaded processes may be asked.
  int Load();
  // Frees it again, where the library can bring it back and nobody but the caller, with one handle, uses
  // the process. What was not saved stays.
  void Unload();
  // Why Load failed, where another program has stored a press with other inks in its place; else empty.
  std::string TellReplaced() const;
  // Forgets the header, too.
  virtual void Clear();
  // Into the library, under that name; 0 or -1. A listed process that gets another name is copied. What the
  // name stood for goes only with `overwrite`, when the new file is whole, and never from the read area.
  virtual int Save(std::string_view name, bool overwrite, const Progress& progress = {});
  // A loose copy with its data, under another name; of a shared object a plain one. It prints on the
  // background, or on its own paper. Null for kinds that have none, and for a background without a colour.
  std::shared_ptr<TProc> Copy(std::string_view newName, std::shared_ptr<const TWFC> background = {});
  virtual std::shared_ptr<TProc> Clone() { return nullptr; }
  // Nothing for kinds without a file.
  virtual std::optional<std::string_view> GetFileExtension() const { return std::nullopt; }
  // "cmn", "icc" or "cloudproc".
  virtual std::string GetDefaultSubFolder();
  // Of the kind's file, whether it is there or not; for another name where Save would put it.
  fs::path GetFilePath(std::string_view area);
  fs::path GetFilePath(std::string_view area, std::string_view name);
  fs::path GetStoredFile();    // in the area where it is listed
  std::int64_t GetFileTime();  // seconds since 1970; -1 without a file
  // It was removed, or another one has its place. Whoever holds it goes on with it, and may save it anew.
  void LeaveLibrary();
  // The process as its sources are by now, for the library to list instead; null as long as they are the
  // same. Conversions with this one go on.
  virtual std::shared_ptr<TProc> MakeSuccessor() { return nullptr; }
  virtual std::shared_ptr<TProcRegAndBuild> GetRegAndBuild();

  // Files and byte strings that go along, by name.
  using ProcessList = std::map<std::string, std::vector<char>>;
  int Export(std::ostream& out, const ProcessList& streams, const Progress& progress = {});
  int Export(const fs::path& file, const ProcessList& streams, const Progress& progress = {});
  // The digest of the content; `failed` when there is none. Names and dates do not count.
  std::string GetContentHash(bool& failed);

  // ---- streams: tproc_stream.cpp ----
  // The whole process, as its kind stores it. Without data, and for kinds that are not stored, the stream
  // fails. For a hash what is no content is left out.
  enum class StreamFor { Storage, Hash };
  virtual std::ostream& ForBinaryStream(std::ostream& out, StreamFor purpose = StreamFor::Storage);
  std::ostream& WriteHeader(std::ostream& out, StreamFor purpose = StreamFor::Storage);
  // What a file of this process holds.
  virtual std::ostream& WriteToStream(std::ostream& out) { return ForBinaryStream(out); }
  // GetErrorCode and the stream tell the outcome.
  virtual std::istream& FromBinaryStream(std::istream& in, const Progress& progress = {});

  // ---- copies of shared colour objects: tproc_cloud.cpp ----
  using CloudInfo = std::shared_ptr<const TQor::TCloudColorObjectMetaData>;
  CloudInfo GetCloudInfo();  // null for one that is none
  // Until the process is saved, only this object knows it.
  void SetCloudInfo(CloudInfo info);
  void RemoveCloudMetadata();
  bool IsCloudCache();
  bool IsUsedToBeCloud();
  void SetUsedToBeCloud(bool used) { usedToBeCloud_ = used; }
  enum class CloudRights { ignored, counted };
  bool IsReadOnly(CloudRights rights);
  TQor::CloudState& GetCloudState();
  bool Flush();  // what is only in memory; false when that cannot be saved
  // Saves it once more as a copy from there, or as a local process: another folder, and so another object.
  // Null when that fails; then nothing has changed.
  std::shared_ptr<TProc> Move(CloudInfo origin);

  // ---- changing the header: tproc.cpp ----
  // Setters cut texts to the length that ProcHeader tells, and mark the process as changed. Most texts can be
  // replaced, but not emptied.
  void SetName(std::string_view name) { Replace(&ProcHeader::name, name); }
  void SetFileName(std::string_view name);
  void SetGuiName(std::string_view name) { ReplaceByOther(&ProcHeader::guiName, name); }
  void SetProposedName(std::string_view name);
  void SetUserName(std::string_view name);
  void SetSubType(std::string_view subtype) { Replace(&ProcHeader::subtype, subtype); }
  void SetDate(std::string_view date) { Replace(&ProcHeader::date, date); }
  void SetEPLName(std::string_view name) { Replace(&ProcHeader::eplname, name); }
  void SetInklimit(std::string_view name) { Replace(&ProcHeader::inklimit, name); }
  virtual void SetProofer(std::string_view name) { Replace(&ProcHeader::proofer, name); }
  void SetMeasurementCondition(std::string_view condition) {
    ReplaceByOther(&ProcHeader::meascondition, condition);
  }
  void SetSubstrate(std::string_view substrate) { ReplaceByOther(&ProcHeader::substrate, substrate); }
  void SetScreen(std::string_view screen) { ReplaceByOther(&ProcHeader::screen, screen); }
  void SetInkType(std::string_view inkType) { ReplaceByOther(&ProcHeader::inktype, inkType); }
  void SetOrlendId(std::string_view id) { ReplaceByOther(&ProcHeader::orlendid, id); }
  void SetIlluminant(std::string_view name);  // empty: none of its own
  void SetKInk(int ink) { Put(&ProcHeader::kInk, ink < GetNrInks() ? ink : -1); }
  void SetVersion(int version) { Put(&ProcHeader::version, version); }
  void IncrExtRef() { CountReferences(1); }
  void DecrExtRef() { CountReferences(-1); }
  void SetIsProofProc(bool isProof) { Put(&ProcHeader::isProof, isProof); }
  void SetEdited(bool isEdited);
  // Names for all inks; 0 or -1.
  virtual int SetInks(std::span<const TQor::InkInfo> inks);
  void SetRegistration(std::shared_ptr<TProcRegAndBuild> registration);
  void SetIsDatabaseProc(bool isInDatabase);
  void SetFileState(std::optional<FileState> file) { header_.file = file; }
  void SetModified(bool isModified);
  // Before they are written: those of a copy are local changes. False when nobody may edit it here.
  bool NoteEdits();

  void FillData(ProcHeader header);

  // ---- what a kind brings ----
  // Init... runs under the library's loading lock. Is...Initialised may be asked at the same time on any
  // thread, and once it is true, Do... only reads. The variant tells the colour on the own paper and under
  // its own white, whatever background the process has.
  virtual bool IsToXYZInitialised(const ToXYZPar&) const { return true; }
  virtual int InitToXYZ(const ToXYZPar&) { return 0; }
  virtual int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const = 0;
  virtual int DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
    return DoToXYZ(device, xyz, par);
  }
  virtual int DoToXYZArray(std::span<const double> device, std::span<double> xyz, const ToXYZPar& par) const;
  // The same as Lab on the own paper. False for processes that don't know that sooner than the XYZ.
  virtual bool DoToLabArray(std::span<const double>, std::span<double>, const ToXYZPar&) const {
    return false;
  }
  virtual bool IsFromXYZInitialised(const FromXYZPar&) const { return true; }
  virtual int InitFromXYZ(const FromXYZPar&) { return 0; }
  // The quality is below 0 for a colour beyond the inks.
  virtual int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                        const FromXYZPar& par) const = 0;
  // Whether conversions of many colours use all cores. Any thread may convert in either case.
  virtual bool SupportsParallelConversion() const { return true; }

  // Makes them from the colours of all tints, unless the kind has inks of its own: ink/tproc_derived_inks.cpp
  virtual std::vector<std::shared_ptr<TInk>> DoToInks();

  // Where the paper's colour comes from. A kind that adapts its colours to another white adapts this one,
  // too.
  virtual int PaperWhiteToXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz);

 protected:
  // Copies the header alone.
  TProc(const TProc& source);

  void SetError(int error) { error_ = error; }
  // Marks the process as changed and its digest as unknown.
  void Touch();
  void ForgetInkNames();

  // Brings the data of a process that is not loaded; 0 when done. The header stays as it is, since other
  // threads may read it: FromBinaryStream takes care of that. One thread at a time loads.
  virtual int DoLoad();
  // Whether it can load a file that has its inks in another order; then, while it loads, the number that each
  // ink has there. Empty for the same order.
  virtual bool TakesAnyOrder() const { return false; }
  const std::vector<int>& GetInksInFile() const { return inksInFile_; }
  // The reverse. Kinds free their data, then call the base.
  virtual void FreeLoadedData();
  // Whether no file has what is loaded.
  virtual bool HasUnsavedData() const { return false; }
  bool IsLoaded() const { return isLoaded_; }
  // For data that came without Load, as from inks.
  void SetLoaded() { isLoaded_ = true; }

  // Makes of a colour on the own paper that on the background. Kinds that print on the background by
  // themselves do without.
  void CorrectForBackground(ColorOut xyz) const;

  // The stream of a kind with data of its own: the process stream, then the data under their key.
  struct Section {
    std::string_view subtype, key, endMarker;
  };
  std::ostream& WriteSection(std::ostream& out, StreamFor purpose, const Section& section,
                             const std::function<void(std::ostream&)>& writeData);
  // `readData` begins behind the key and its blank. It fails the stream when the data cannot be used. The
  // process is loaded when all was there, else in error, and the stream failed.
  std::istream& ReadSection(std::istream& in, const Progress& progress, const Section& section,
                            const std::function<void(std::istream&)>& readData);

  ProcHeader header_;
  std::shared_ptr<const TWFC> background_;

 private:
  template <class Value>
  void Put(Value ProcHeader::*field, Value value) {
    header_.*field = value;
    Touch();
  }
  void CountReferences(int more);
  bool StillSuits(const std::optional<FileState>& file);
  // An empty text changes nothing; for the second neither does the same text in other letter case.
  void Replace(std::string ProcHeader::*field, std::string_view text);
  void ReplaceByOther(std::string ProcHeader::*field, std::string_view text);
  // While another thread may be saving the process.
  ProcHeader GetHeaderCopy() const;
  bool MayTakeName(std::string_view name, bool overwrite, const TProc* other);
  // Nothing when it cannot be written.
  std::optional<std::string> MakeFileContent();
  bool PutOn(std::shared_ptr<const TWFC> background);
  std::string TellGroundIsLost() const;                                // why such a process isn't stored
  TQor::CloudState& GetCloudStateOf(std::string_view name, int area);  // 1 is "r", any other "w"
  // Null for what is no copy. Tells when the process has changed since it was fetched or published.
  CloudInfo GetCloudInfoToSave();
  std::optional<CloudInfo> GetNewCloudInfo();  // that was set, until it is saved
  void ForgetNewCloudInfo();
  // Only who may edit a copy saves it, or another process under its name, which then is the copy.
  bool MayReplaceShared(std::string_view name);
  // Spectral ones of device values; null for what cannot be told.
  std::vector<std::shared_ptr<TCOLOR>> GetSpectralColours(std::span<const double> device);

  std::atomic<int> error_ = 0;
  std::atomic<bool> isModified_ = false, isLoaded_ = false;
  std::atomic<bool> hasEdits_ = false;  // more than counted references is still to be written
  std::atomic<bool> hasLeftLibrary_ = false, isReplaced_ = false;
  TQor::OfEachProcess<bool> isLoading_;
  bool usedToBeCloud_ = false;
  std::vector<int> inksInFile_;
  std::shared_ptr<const TBackgrCorr> correction_;
  static constexpr std::int64_t kNotRead = -2;
  std::atomic<std::int64_t> fileTime_ = kNotRead;

  // Made on first use, from any thread.
  mutable TQor::MutexOverForks cacheMutex_;
  std::string contentHash_;
  // Told by the ink books, and asked again when the change number of the library has risen.
  template <class Answer>
  struct Told {
    int changeNumber;
    Answer answer;
  };
  mutable std::optional<Told<std::vector<TQor::InkInfo>>> inkInfo_;
  mutable std::optional<Told<CmykInks>> cmykInks_;
  std::optional<Told<std::vector<int>>> inksByLightness_;
  std::vector<std::shared_ptr<TInk>> derivedInks_;  // under the library's loading lock
  GrowingList<WhiteInfo> whites_;

  TQor::MutexOverForks cloudMutex_;
  std::optional<CloudInfo> newCloudInfo_;
};

// Whether the mask selects cyan, magenta and yellow alone, of at least four inks.
bool InkMaskIsCMY(int inks, const std::vector<bool>& inkMask);

void WriteProcessList(std::ostream& out, const TProc::ProcessList& streams);
TProc::ProcessList ReadProcessList(std::istream& in);
