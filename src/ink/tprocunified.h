#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "ink/absorption_correction.h"
#include "ink/tink.h"
#include "process/tprocfac.h"

class Overprint;

// Leaves what shows of the inks under opaque ones, which have their opacities by their number. Device values.
void HideInks(const std::map<int, double>& opacities, std::span<double> device);

// A process, and spot inks that are printed with it. Inks that the process has are its own, whatever was
// measured of them elsewhere.
//
// It tells the colours of inks, but not the inks of colours.
class TProcUnified : public TProc {
 public:
  // The error is 2 without a base process, without inks, and when one of them is null.
  TProcUnified(std::shared_ptr<TLibrary> library, TProcFac::Unified request);

  bool IsUnifiedProc() const override { return true; }
  bool IsInkDefined() const override { return true; }
  bool IsIlluminantIndependent() override;
  TQor::OverprintModel GetOverprintModel() override { return request_.inkModel; }
  std::shared_ptr<TCOLOR> GetBackgroundColour() override;
  std::vector<InkHandle> GetInks() override { return request_.inks; }  // as they were given
  const auto& GetTintTargets() const { return request_.tintTargets; }  // the same
  std::vector<std::vector<double>> DoGetGridCombinations() override;

  // The process that the spot inks are printed with, on the same background. Null in error.
  const std::shared_ptr<TProc>& GetProcOfInks() const { return request_.base; }
  // All that colours depend on beside that process. Nothing where an ink can't tell its own.
  std::optional<std::string> TellInks() const;
  // For each ink its number in that process, or -1 for a spot ink.
  const std::vector<int>& GetInkFlags() const { return inkFlags_; }
  bool IsInkUsable(int ink) const override { return inkFlags_.at(ink) >= 0; }
  // Process inks may come again over spot inks. For each channel of any process, the one that stands for its
  // ink: where that lies with the most others.
  static std::vector<int> FindMainChannels(const TProc& proc);
  // How much of what lies under them those spot inks hide that are not transparent, by their number.
  std::map<int, double> GetOpaqueSpotInks() const;

  // ---- spot inks on the paper of a process: tprocunified_inks.cpp ----
  // The spectrum of the paper. Nothing, with a message, when the process cannot tell.
  static std::optional<Spectrum> CalculateStartBackground(TProc& proc);
  // Whether an ink was measured on the paper of the process, on one that is like it, or on another one. Also
  // Same for an ink that was not measured, and Different without ink or process. The threshold is the largest
  // difference of papers that are alike; up to 0.1 it stands for 10 by CIE 1976.
  enum class Papers : int { Same = 0, Alike = 1, Different = 2 };
  static Papers MatchInkColour(const TInk* ink, TProc* proc, double threshold,
                               TQor::DifferenceFunction difference);
  // The ink as it would be measured on the paper of the process. Null when that is not known.
  static InkHandle MakeAdjustedInk(const TInk& ink, TProc& proc);

  // ---- colours ----
  bool IsToXYZInitialised(const ToXYZPar& par) const override {
    return isReady_ && request_.base->IsToXYZInitialised(par);
  }
  int InitToXYZ(const ToXYZPar& par) override;
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override {
    return DoToXYZArray(device, xyz, par);
  }
  int DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoToXYZArray(std::span<const double> device, std::span<double> xyz, const ToXYZPar& par) const override;
  // A spectrum on the own paper, where all is spectral.
  std::unique_ptr<TOneMeasurement> ToMeasurement(std::span<const double> device, bool spectral) override;
  // Never: it finds no inks for a colour.
  bool IsFromXYZInitialised(const FromXYZPar&) const override { return false; }
  int InitFromXYZ(const FromXYZPar& par) override;  // tells so
  int DoFromXYZ(ColorIn, std::span<double>, double&, const FromXYZPar&) const override { return -1; }

 private:
  // As they are printed: measured ones, with the tints asked for. Null when the base process has no paper.
  InkHandle MakePrintedInk(std::size_t ink) const;
  void MakeLayers();
  // Null for those that the base process prints. Nothing, with a message, when one is not known.
  std::optional<std::vector<InkHandle>> MakeInksOfLayers(TProc& onOwnPaper) const;
  // Of many colours, with the absorption of inks that lie on others.
  std::vector<double> AsPrinted(std::span<const double> device) const;
  // As much of the inks of the base process as shows of the first channels.
  std::vector<double> ForBase(std::span<const double> device, std::size_t channels) const;
  class Light;
  using PrintBase = decltype(&TProc::DoToXYZ);
  int Print(const Overprint& overprint, PrintBase printBase, std::span<const double> device,
            std::span<double> xyz, const ToXYZPar& par) const;

  TProcFac::Unified request_;
  std::vector<int> inkFlags_;

  // What conversions need, complete before the flag is set.
  std::shared_ptr<const Overprint> onPaper_, onBackground_;
  std::map<int, double> opaqueInks_;
  // In the order in which they print: channels from the first up to the last.
  struct Layer {
    std::size_t first, last;
    bool isOfBase = false;  // which prints its inks among them together
  };
  std::vector<Layer> layers_;
  std::optional<AbsorptionCorrection> correction_;
  bool followsLight_ = false, blendsXYZ_ = false, overprintsProcess_ = false;
  std::atomic<bool> isReady_ = false;
};
