#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "process/ink_finders.h"
#include "process/tproc.h"
#include "process/tproc_iccdev_tag.h"

class TICCDeviceMethod;
class TICCDeviceProf;

// A printing condition or device whose colours come from an ICC profile.
class TProcICCDev : public TProc {
 public:
  static constexpr std::string_view kSubType = "iccdevproc";  // in headers and streams

  // The profile is read when it is first needed, from the file that the header names.
  explicit TProcICCDev(std::shared_ptr<TLibrary> library, ProcHeader header = {});
  // Everything comes from the bytes of a profile. The error is 2 when they are none.
  TProcICCDev(std::shared_ptr<TLibrary> library, std::string profile);
  // With the profile, as far as the source is loaded.
  TProcICCDev(const TProcICCDev& source);
  ~TProcICCDev() override;

  bool IsICCProc() const override { return true; }
  bool IsHouseICCProc() override;
  // Profiles keep the names in a text of the engine's own.
  int SetInks(std::span<const TQor::InkInfo> inks) override;
  // That it has another black ink than its names tell, or none for -1, also where it is read again.
  bool NoteBlackInk(int ink);

  // Like its file, a process can be the bare profile. Its names then come from the profile.
  std::ostream& ForBinaryStream(std::ostream& out, StreamFor purpose = StreamFor::Storage) override;
  std::ostream& WriteToStream(std::ostream& out) override;
  std::istream& FromBinaryStream(std::istream& in, const Progress& progress = {}) override;
  std::optional<std::string_view> GetFileExtension() const override { return ""; }
  std::string GetDefaultSubFolder() override;
  std::shared_ptr<TProcRegAndBuild> GetRegAndBuild() override;

  void Clear() override;
  std::shared_ptr<TProc> Clone() override;

  // Loads it. Null when that fails; good until the process is unloaded or changed.
  const TICCDeviceProf* GetProfile();

  // What the profile tells of its making. These load it, too; nothing or null without a profile.
  const ICCPrivateTag* GetPrivateTag();
  std::shared_ptr<const TProcLinkGCRPar> GetGCRPar();
  // That a profile of this engine was made for, as an amount: 1 for one solid, and infinite for any.
  double GetMostInk();
  TQor::GamutMapping GetGamutMappingTechnique() override;
  std::optional<int> GetNrOfGridPointsA2B();
  std::optional<int> GetNrOfGridPointsB2A();
  // By the table from colours to inks.
  std::optional<TQor::Resolution> GetResolution();

  // The illuminant is always the library's default, and with the flag there is no surface.
  std::optional<int> GetGamutData(std::vector<double>* vertices, const TIlluminant* illuminant, bool flag,
                                  const std::vector<bool>& inkMask) override;
  std::vector<std::vector<double>> DoGetGridCombinations() override;
  std::vector<std::vector<int>> GetInkOrder() override;

  // Inks are found by the reverse of the colours, or by the profile's own table: where the caller prefers
  // that of a profile made elsewhere, when it is forced, and for profiles over Lab. The table prints on the
  // own paper with all inks: other requests always go the other way, and all do where there is no table.
  void SetForceB2A(bool force) { forcesB2A_ = force; }

  // Whether XYZ are adapted from the profile's white to that of the library's default illuminant.
  void SetAdaptWhite(bool adapt);

  bool IsToXYZInitialised(const ToXYZPar& par) const override;
  int InitToXYZ(const ToXYZPar& par) override;
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  bool IsFromXYZInitialised(const FromXYZPar& par) const override;
  int InitFromXYZ(const FromXYZPar& par) override;
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par) const override;
  // Whether inks are found by the profile's own table. Without the quality that takes a third of the time.
  bool UsesProfileB2A(const FromXYZPar& par) const;
  int FindInksByTable(ColorIn xyz, std::span<double> device, const FromXYZPar& par);
  // What the table makes of black. Empty without a table.
  std::vector<double> GetOwnBlack();
  int PaperWhiteToXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) override;

 protected:
  // -1 for a file that is missing, no profile, or one of another number of inks than the header has.
  int DoLoad() override;
  void FreeLoadedData() override;

 private:
  static constexpr Section kSection{kSubType, "binblock", "@ENDPROCICCDEVFIELD"};

  // Made once, while loading is locked, and from then on read by any number of threads.
  class Method {
   public:
    const TICCDeviceMethod* Get() const { return ready_.load(std::memory_order_acquire); }
    void Set(std::shared_ptr<const TICCDeviceMethod> method);

   private:
    std::shared_ptr<const TICCDeviceMethod> owner_;
    std::atomic<const TICCDeviceMethod*> ready_ = nullptr;
  };
  using Methods = std::array<Method, 4>;  // by the number that the ICC format gives the intent

  void Hold(std::shared_ptr<const TICCDeviceProf> profile);
  bool PutTag(ICCPrivateTag tag);
  // Null for what is no profile.
  std::shared_ptr<const TICCDeviceProf> ReadProfile(std::istream& in, std::int64_t size);

  // Null, with a message, when the profile has no data for the direction. Intents are those of the ICC
  // format.
  std::shared_ptr<const TICCDeviceMethod> CreateToXYZMethod(int intent) const;
  std::shared_ptr<const TICCDeviceMethod> CreateFromXYZMethod(int intent) const;
  void PrepareWhiteAdaptation();
  double FindMostInk() const;
  std::vector<double> FindOwnBlack() const;

  int ConvertByTable(ColorIn xyz, std::span<double> device, double* quality, const FromXYZPar& par) const;
  // The colours are the same in any light.
  InkFinders::Condition GetGrid(const FromXYZPar& par = {}) const {
    return {*this, nullptr, nullptr, gridLevels_, par};
  }

  std::shared_ptr<const TICCDeviceProf> profile_;
  ICCPrivateTag tag_;
  double mostInk_ = 0;
  Methods toXYZ_, fromXYZ_;
  InkFinders inkFinders_;
  int gridLevels_ = 0;  // of the table towards colours
  bool hasTableToInks_ = false;
  bool forcesB2A_ = false;

  struct WhiteAdaptation {
    std::array<double, 9> fromOwn, toOwn;  // row by row
  };
  std::optional<WhiteAdaptation> whiteAdaptation_;
  bool adaptsWhite_ = false;
};

// The header with what a profile tells of its process: names, inks and the like.
ProcHeader MakeProcHeader(const TICCDeviceProf& profile, ProcHeader header = {});
