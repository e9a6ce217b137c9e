#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "measured/patch_colours.h"
#include "measured/tprocfiledata.h"
#include "platform/numeric/lin_interp.h"
#include "process/ink_finders.h"
#include "process/tproc.h"

// A press whose colours were measured on a chart. Between the patches they are interpolated.
//
// It can be measured patch by patch, and saved and loaded at any time; colours are told once the chart is
// complete. The measurements are shared by all copies until one of them changes its own.
class TProcData : public TProc {
 public:
  using Data = std::shared_ptr<const TProcFileData>;

  bool IsDataProc() const override { return true; }
  bool IsIlluminantIndependent() override { return IsSpectral(); }
  std::shared_ptr<TCOLOR> GetBackgroundColour() override;

  // Loads them; null when they cannot be read.
  Data GetData();

  // Those of the data, as far as it is loaded.
  void GetHeaderRecord(TQor::ProcInfo& info) const override;
  const char* GetSpectrophotometerName() const override;
  const char* GetGeometryName() const override;
  const char* GetChartName() const override;
  int SetSpectrophotometerName(std::string_view name) override;
  int SetChartName(std::string_view name) override;
  void SetProofer(std::string_view name) override;
  // By the names that the inks have by now.
  std::pair<double, double> GetBump(const TQor::InkInfo& ink) override;
  bool SetBump(const TQor::InkInfo& ink, double cutoff) override;

  std::vector<std::vector<double>> DoGetGridCombinations() override;

  int Save(std::string_view name, bool overwrite, const Progress& progress = {}) override;
  std::optional<std::string_view> GetFileExtension() const override { return "proc"; }
  std::ostream& ForBinaryStream(std::ostream& out, StreamFor purpose = StreamFor::Storage) override;
  std::istream& FromBinaryStream(std::istream& in, const Progress& progress = {}) override;

  // ---- measuring: tprocdata_measure.cpp ----
  int GetNextSampleToMeasure() override;
  int DoMeasSetRef(const TOneMeasurement& measurement) override;
  int DoMeasSetSamp(int entry, std::span<const double> device, const TOneMeasurement& measurement) override;
  bool AllSamplesSet();
  // The device values of all entries, one after the other; nothing while some are missing.
  std::optional<std::vector<double>> GetSampleList();
  // The paper for entry 0, then the patches; null for one that is missing.
  const TOneMeasurement* GetMeasurementPart(int entry);
  // From there on the entries are to be measured once more.
  void GoOnAt(int entry);

  // ---- colours ----
  bool IsToXYZInitialised(const ToXYZPar& par) const override;
  int InitToXYZ(const ToXYZPar& par) override;
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoToXYZArray(std::span<const double> device, std::span<double> xyz, const ToXYZPar& par) const override;
  bool DoToLabArray(std::span<const double> device, std::span<double> labs,
                    const ToXYZPar& par) const override;
  int PaperWhiteToXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) override;
  // A spectrum, if the patches have one.
  std::unique_ptr<TOneMeasurement> ToMeasurement(std::span<const double> device, bool spectral) override;

  // That of the first four inks alone only a press of several series has, where one holds them.
  std::optional<int> GetGamutData(std::vector<double>* vertices, const TIlluminant* illuminant,
                                  bool firstFourOnly, const std::vector<bool>& inkMask) override;

  bool IsFromXYZInitialised(const FromXYZPar& par) const override;
  int InitFromXYZ(const FromXYZPar& par) override;
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par) const override;

 protected:
  // For one of a library or a stream.
  TProcData(std::shared_ptr<TLibrary> library, ProcHeader header, const Section& section);
  // The header may be that of another process. The new one is not listed until it is saved.
  TProcData(ProcHeader header, std::shared_ptr<TProcFileData> data, const Section& section);
  // With the measurements, as far as the source is loaded.
  TProcData(const TProcData& source);

  int DoLoad() override;
  bool TakesAnyOrder() const override { return true; }
  void FreeLoadedData() override;
  bool HasUnsavedData() const override { return hasUnsavedData_; }

  // The colours of the patches under one light for one observer, relative to the paper.
  struct Light {
    const WhiteInfo* paper;
    TLabSpace ground;  // relative to what it prints on: the paper, or a background
    PatchColours patches;
    // The least X, Y and Z of all patches: what the surface of inks reflects, whatever lies under it.
    std::array<double, 3> surface;
  };
  // Less than the paper, though white ink may leave that the darkest of all.
  static double GetMostOfSurface(double paper) { return paper / 2; }
  // The Lab of device values, relative to the paper.
  virtual void ToLabOnPaper(const Light& light, std::span<const double> device, ColorOut lab) const = 0;
  // What a kind needs of complete measurements before it converts.
  virtual void PrepareColours() {}
  // A spectrum for device values that no series holds; empty without one.
  virtual std::vector<double> MixSpectrum(std::span<const double>) const { return {}; }

  const TProcFileData& Measured() const { return *data_; }

 private:
  // How much black goes with a colour, by the lightness of black alone and the chroma of dark colours.
  struct BlackAmounts {
    const WhiteInfo* paper;
    lin_interp_double ofLightness;
    std::array<double, 4> hues, chromas;  // falling, the first once more; per unit of darkness
    TMap map;                             // for who asks without one
  };

  bool ReadData(std::istream& in);
  int SetOnce(std::string TQor::ProcInfo::*text, void (TProcFileData::*set)(std::string_view),
              std::string_view name);
  TQor::InkInfo NameWhenMeasured(const TQor::InkInfo& ink) const;
  // The measurements for this process alone, to be changed; null when it cannot load. Changed tells that they
  // are, and NotesChanged that their colours stay.
  TProcFileData* Edit();
  void Changed();
  void NotesChanged();
  void ForgetColours();
  int GetMeasuredGridSize() const;
  const Light* FindLight(const TIlluminant* illuminant, const TObserver* observer) const;
  // Answers the light; null without one.
  const Light* PrintOnPaper(std::span<const double> device, std::span<double> labs,
                            const ToXYZPar& par) const;
  InkFinders::Condition GetGrid(const FromXYZPar& par) const;
  bool NeedsBlackAmount(const FromXYZPar& par) const;
  const BlackAmounts* FindBlackAmounts(const FromXYZPar& par) const;
  bool InitBlackTable(const FromXYZPar& par);
  static double GetBlackAmount(const BlackAmounts& amounts, ColorIn xyz);

  const Section section_;
  std::shared_ptr<TProcFileData> data_;
  bool hasUnsavedData_ = false;
  int gridSize_ = 0;          // how finely the chart was measured
  std::vector<bool> isDone_;  // by entry, while a stored chart is measured once more; empty otherwise
  GrowingList<Light> lights_;
  GrowingList<BlackAmounts> blackAmounts_;
  InkFinders inkFinders_;
};
