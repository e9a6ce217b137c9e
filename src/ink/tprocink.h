#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ink/overprint.h"
#include "ink/tbackground.h"
#include "library/new_ink_names.h"
#include "process/ink_finders.h"
#include "process/tproc.h"

// A printing condition of which the inks alone are known: every colour is what they make of the paper, or of
// the background, when they are printed one over the other.
class TProcInk : public TProc {
 public:
  static constexpr std::array kOverprintModels{TQor::OverprintModel::Classic, TQor::OverprintModel::Generic};

  struct Inks {
    std::vector<InkHandle> inks;  // none of them null
    int kInk = -1;
    const TIlluminant* illuminant = nullptr;  // for colours that hold in one light; null: the default
    std::shared_ptr<const TWFC> background{};
    TQor::OverprintModel overprintModel{};
  };
  // The error is 1 for another overprint model.
  TProcInk(std::shared_ptr<TLibrary> library, Inks inks);
  // The inks come from a stream, or from the library when they are first needed.
  explicit TProcInk(std::shared_ptr<TLibrary> library, ProcHeader header = {});
  // With the inks, as far as the source is loaded.
  TProcInk(const TProcInk& source);

  bool IsInkProc() const override { return true; }
  bool IsInkDefined() const override { return true; }
  bool IsIlluminantIndependent() override;
  TQor::OverprintModel GetOverprintModel() override;
  std::shared_ptr<TCOLOR> GetBackgroundColour() override;

  // A file knows inks without a book by numbers that mean others now: they have no names until it is loaded.
  std::vector<TQor::InkInfo> GetInkInfo() const override;
  // Those of the stream that it was read from for which the library has others, which it prints.
  const std::vector<TQor::InkInfo>& GetOtherInks() const { return otherInks_; }
  // All in one; empty when they cannot be loaded.
  std::vector<InkHandle> GetInks() override;
  std::vector<InkHandle> DoToInks() override { return GetInks(); }
  // Unless the ink database knows all of them nothing changes.
  int SetInks(std::span<const TQor::InkInfo> inks) override;
  std::vector<std::vector<int>> GetInkOrder() override;
  std::vector<std::vector<double>> DoGetGridCombinations() override;
  bool IsInkUsable(int) const override { return false; }
  // Of cyan, magenta and yellow, and with black as the fourth ink of up to seven.
  std::optional<int> GetGamutData(std::vector<double>* vertices, const TIlluminant* illuminant, bool flag,
                                  const std::vector<bool>& inkMask) override;

  std::ostream& ForBinaryStream(std::ostream& out, StreamFor purpose = StreamFor::Storage) override;
  std::istream& FromBinaryStream(std::istream& in, const Progress& progress = {}) override;
  std::optional<std::string_view> GetFileExtension() const override { return "inkproc"; }
  std::shared_ptr<TProc> Clone() override;
  // When the ink books have others of its inks.
  std::shared_ptr<TProc> MakeSuccessor() override;

  // Colours are the same whatever the intent.
  bool IsToXYZInitialised(const ToXYZPar&) const override { return isReady_; }
  int InitToXYZ(const ToXYZPar& par) override;
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoToXYZArray(std::span<const double> device, std::span<double> xyz, const ToXYZPar& par) const override;
  bool IsFromXYZInitialised(const FromXYZPar& par) const override;
  int InitFromXYZ(const FromXYZPar& par) override;
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par) const override;
  // A spectrum on the own paper, where all inks have one.
  std::unique_ptr<TOneMeasurement> ToMeasurement(std::span<const double> device, bool spectral) override;

 protected:
  int DoLoad() override;
  void FreeLoadedData() override;

 private:
  static constexpr Section kSection{"inkproc", "inks", "@ENDPROCINKFIELD"};

  void WriteInks(std::ostream& out, StreamFor purpose) const;
  // `renamed` tells the inks that have other names by now.
  void ReadInks(std::istream& in, const Progress& progress, const std::vector<RenamedInks>& renamed = {});

  std::vector<InkHandle> inks_;
  std::vector<TQor::InkInfo> otherInks_;
  int changeNumber_ = -1;  // of the library when they were last compared; under its loading lock
  TQor::OverprintModel overprintModel_{};

  // What conversions need, complete before the flag is set.
  std::shared_ptr<const TPrintingTechnique> technique_;  // null for the classic model
  std::shared_ptr<const Overprint> onPaper_, onBackground_;
  std::atomic<bool> isReady_ = false;

  InkFinders::Condition GetGrid(const FromXYZPar& par) const;
  InkFinders inkFinders_;
};
