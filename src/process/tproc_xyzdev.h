#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "process/ink_finders.h"
#include "process/tproc.h"

class PrintModel;
struct SFM_MON;

// A press or a screen of an older file: a press as its measured chart tells it, a screen by its primaries.
// Colours are the same in any light.
class TProcXYZDev : public TProc {
 public:
  static constexpr std::string_view kSubType = "xyzdevproc";  // in headers and streams

  explicit TProcXYZDev(std::shared_ptr<TLibrary> library, ProcHeader header = {});
  // With the colours, as far as the source is loaded.
  TProcXYZDev(const TProcXYZDev& source);

  bool IsXYZDevProc() const override { return true; }

  // Of each ink, where it was measured; for a screen 16. -1 when it cannot be loaded.
  int GetNrOfLevels();
  // Behind the chart of a press, which is measured. 0 for a screen, -1 when it cannot be loaded.
  int GetNextSampleToMeasure() override;
  std::vector<std::vector<double>> DoGetGridCombinations() override;
  // None for screens.
  std::optional<int> GetGamutData(std::vector<double>* vertices, const TIlluminant* illuminant, bool flag,
                                  const std::vector<bool>& inkMask) override;

  std::ostream& ForBinaryStream(std::ostream& out, StreamFor purpose = StreamFor::Storage) override;
  std::ostream& WriteToStream(std::ostream& out) override;
  std::istream& FromBinaryStream(std::istream& in, const Progress& progress = {}) override;
  std::optional<std::string_view> GetFileExtension() const override;
  // A screen cannot have the name of one that the engine knows.
  int Save(std::string_view name, bool overwrite, const Progress& progress = {}) override;
  // The colours of another press with the same inks. False for what is no measurement file of one.
  bool SetMeasFile(std::string bytes);
  // Null when it cannot be loaded.
  std::shared_ptr<TProc> Clone() override;
  void Clear() override;

  bool IsToXYZInitialised(const ToXYZPar&) const override { return IsLoaded(); }
  int InitToXYZ(const ToXYZPar&) override { return Load(); }
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  bool IsFromXYZInitialised(const FromXYZPar& par) const override;
  int InitFromXYZ(const FromXYZPar& par) override;
  // The quality is -1 for all colours beyond a screen.
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par) const override;

 protected:
  int DoLoad() override;
  void FreeLoadedData() override;

 private:
  static constexpr Section kSection{kSubType, "binblock", "@ENDPROCXYZDEVFIELD"};

  bool IsScreen() const;
  // What its file holds.
  std::string GetMeasFile(StreamFor purpose) const;
  // False for null, and for other inks than the header has.
  bool Hold(std::shared_ptr<const PrintModel> press);
  bool Hold(const std::optional<SFM_MON>& screen);
  InkFinders::Condition GetGrid(const FromXYZPar& par) const;

  // One of them, when it is loaded.
  std::shared_ptr<const PrintModel> press_;
  std::shared_ptr<const SFM_MON> screen_;
  InkFinders inkFinders_;
};
