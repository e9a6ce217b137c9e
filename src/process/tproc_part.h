#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "process/ink_finders.h"
#include "process/tproc.h"

// Some inks of another process, its master, in any order. The other inks are not printed: every conversion is
// the master's, except that a part finds inks for colours where the master cannot. The header's ink ids tell
// the place of each ink in the master.
class TProcPart : public TProc {
 public:
  // Inks by number. A part of a part has the same master.
  TProcPart(const std::shared_ptr<TProc>& process, std::span<const int> inks, std::string_view name);
  // Without a master, until a stream brings it. Until then nothing converts.
  explicit TProcPart(std::shared_ptr<TLibrary> library, ProcHeader header = {});

  void Clear() override;
  std::ostream& ForBinaryStream(std::ostream& out, StreamFor purpose = StreamFor::Storage) override;
  // Where the library has an equal master already, that one serves.
  std::istream& FromBinaryStream(std::istream& in, const Progress& progress = {}) override;

  bool IsPartProc() const override { return true; }
  bool IsInkDefined() const override { return master_ && master_->IsInkDefined(); }
  bool IsEmptyProc() const override { return master_ && master_->IsEmptyProc(); }
  bool IsXYZDevProc() const override { return master_ && master_->IsXYZDevProc(); }
  bool IsPseudoProc() const override { return master_ && master_->IsPseudoProc(); }
  bool IsPrintProc() const override { return master_ && master_->IsPrintProc(); }
  bool IsICCProc() const override { return master_ && master_->IsICCProc(); }
  std::shared_ptr<TProc> GetBaseProc() override { return master_ ? master_ : TProc::GetBaseProc(); }
  bool IsIlluminantIndependent() override { return master_ && master_->IsIlluminantIndependent(); }
  TQor::OverprintModel GetOverprintModel() override {
    return master_ ? master_->GetOverprintModel() : TProc::GetOverprintModel();
  }
  std::shared_ptr<TCOLOR> GetBackgroundColour() override {
    return master_ ? master_->GetBackgroundColour() : nullptr;
  }
  std::unique_ptr<TOneMeasurement> ToMeasurement(std::span<const double> device, bool spectral) override;
  std::vector<TQor::InkInfo> GetInkInfo() const override;
  std::vector<std::shared_ptr<TInk>> GetInks() override;
  std::vector<std::shared_ptr<TInk>> DoToInks() override;
  std::vector<std::vector<double>> DoGetGridCombinations() override;
  bool IsInkUsable(int ink) const override { return master_ && master_->IsInkUsable(header_.inkIds.at(ink)); }
  TQor::GamutMapping GetGamutMappingTechnique() override {
    return master_ ? master_->GetGamutMappingTechnique() : TProc::GetGamutMappingTechnique();
  }

  bool IsToXYZInitialised(const ToXYZPar& par) const override;
  int InitToXYZ(const ToXYZPar& par) override;
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoToXYZArray(std::span<const double> device, std::span<double> xyz, const ToXYZPar& par) const override;
  bool IsFromXYZInitialised(const FromXYZPar& par) const override;
  int InitFromXYZ(const FromXYZPar& par) override;
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par) const override;
  int PaperWhiteToXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) override;

 protected:
  int DoLoad() override { return master_ ? master_->Load() : -1; }

 private:
  static constexpr Section kSection{"partproc", "procmaster", "@ENDPROCPARTFIELD"};

  // Of what the master has for each of its inks.
  template <class T>
  std::vector<T> Select(const std::vector<T>& ofMaster) const;
  std::vector<double> MakeMasterValues(std::span<const double> device, std::size_t count) const;
  // Callers speak of the inks of this process, the master of its own.
  FromXYZPar ForMaster(const FromXYZPar& callers) const;
  std::shared_ptr<TProc> ReadMaster(std::istream& in, const Progress& progress) const;
  // By name, as streams have no numbers. False when the master lacks one.
  bool FindInksInMaster();

  bool FindsInks() const { return master_ && master_->IsUnifiedProc(); }
  InkFinders::Condition GetGrid(const FromXYZPar& par) const {
    return {*this, par.illuminant, par.observer, GetGridSizeForResolution(par.resolution), par};
  }

  std::shared_ptr<TProc> master_;
  InkFinders inkFinders_;
};
