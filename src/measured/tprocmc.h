#pragma once

#include "measured/tprocdata.h"

// A measured press of any number of inks. Its chart has series, each over a few of them. What no series holds
// is told from those that come near, or from the tints of the single inks; inks for colours are only found
// within the series.
class TProcMC : public TProcData {
 public:
  explicit TProcMC(std::shared_ptr<TLibrary> library, ProcHeader header = {})
      : TProcData(std::move(library), std::move(header), kSection) {}
  // The header may be that of another process.
  TProcMC(ProcHeader header, std::shared_ptr<TProcFileData> data)
      : TProcData(std::move(header), std::move(data), kSection) {}
  TProcMC(const TProcMC& source) = default;

  bool IsMCProc() const override { return true; }
  bool IsExtendedGamutProc() override;
  std::shared_ptr<TProc> Clone() override;

  std::vector<std::vector<int>> GetInkOrder() override;
  bool InkCombinationIsMeasured(std::span<const double> device) override;
  bool AcceptsChannelValues(std::span<const double> device) override;
  bool HasCMYSeries() override;
  // Takes out, or prints fully, the inks that keep the values from the series that comes nearest. False
  // without one.
  bool SnapToMeasuredCombination(std::span<double> device);

 protected:
  void FreeLoadedData() override;
  void PrepareColours() override;
  void ToLabOnPaper(const Light& light, std::span<const double> device, ColorOut lab) const override;
  std::vector<double> MixSpectrum(std::span<const double> device) const override;

 private:
  static constexpr Section kSection{"mc", "data", "@ENDPROCMCFIELD"};

  // Of each wavelength, or of X, Y and Z where there are no spectra.
  using Spectrum = std::array<double, TSpectrum::kCount>;
  // What an ink leaves of the light that comes from under its surface.
  struct Tint {
    double device;
    std::vector<double> left;
  };
  std::vector<Tint> MeasureTints(int ink) const;
  // The tints of all inks over each other.
  Spectrum Overprint(std::span<const double> device) const;
  void MixSeries(const Light& light, std::span<const double> device, ColorOut lab) const;
  void MixTints(const Light& light, std::span<const double> device, ColorOut lab) const;

  std::vector<double> ReadPatch(int patch) const;

  std::vector<double> paper_, surface_;   // the surface reflects as much as the darkest patch
  std::vector<std::vector<Tint>> tints_;  // of each ink, from the lightest
};
