#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <thread>
#include <vector>

#include "library/tlibrary.h"
#include "platform/colour/illuminantfactory.h"
#include "process/tproc.h"

// A process as simple as can be: three inks that each take light from one of X, Y and Z, and a fourth that
// takes it from all. The paper is not quite white.
class FilterPress : public TProc {
 public:
  static constexpr std::array<double, 3> kPaper{0.9, 0.92, 0.8};
  static constexpr double kSolid = 0.05;  // what a solid leaves

  explicit FilterPress(std::shared_ptr<TLibrary> library, int inks = 4)
      : TProc(std::move(library), Header(inks)) {}

  // It is made ready on first use, as those are that read a file.
  bool IsToXYZInitialised(const ToXYZPar&) const override { return isReady_; }
  int InitToXYZ(const ToXYZPar&) override {
    ++timesInitialised;
    paper_ = kPaper;
    isReady_ = true;
    return 0;
  }
  bool IsFromXYZInitialised(const FromXYZPar&) const override { return isReady_; }
  int InitFromXYZ(const FromXYZPar&) override { return InitToXYZ({}); }

  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override {
    GetLibrary()->GetWhiteXYZ(par.illuminant, par.observer, xyz);
    for (int i = 0; i < 3; ++i) {
      xyz[i] *= paper_[i] * Through(device[i]);
      if (device.size() > 3) xyz[i] *= Through(device[3]);
    }
    if (std::this_thread::get_id() != home_) leftItsThread = true;
    return 0;
  }

  // Without black. The quality is how much more than no ink or a solid would be needed.
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                const FromXYZPar& par) const override {
    std::array<double, 3> white;
    GetLibrary()->GetWhiteXYZ(par.illuminant, par.observer, white);
    std::ranges::fill(device, 1.0);
    quality = 0;
    for (int i = 0; i < 3; ++i) {
      const double wanted = (xyz[i] / (white[i] * paper_[i]) - kSolid) / (1 - kSolid);
      device[i] = std::clamp(wanted, 0.0, 1.0);
      quality = std::min(quality, -std::abs(wanted - device[i]));
    }
    if (std::this_thread::get_id() != home_) leftItsThread = true;
    return 0;
  }

  std::atomic<int> timesInitialised = 0;
  mutable std::atomic<bool> leftItsThread = false;

 private:
  static double Through(double device) { return kSolid + (1 - kSolid) * device; }

  static ProcHeader Header(int inks) {
    ProcHeader header;
    header.name = "filters";
    header.type = "print";
    for (const char* ink : {"Cyan", "Magenta", "Yellow", "Black", "Green", "Orange", "Violet"})
      if (static_cast<int>(header.inks.size()) < inks) header.inks.push_back({ink, "process"});
    header.kInk = inks > 3 ? 3 : -1;
    return header;
  }

  std::array<double, 3> paper_{};
  std::atomic<bool> isReady_ = false;
  const std::thread::id home_ = std::this_thread::get_id();
};

// A light of equal energy, which needs no library with files.
inline const TIlluminant* EqualEnergy() {
  static TIlluminantFactory factory;
  static const TIlluminant* const light =
      factory.AddIlluminant(TSpectrum(std::vector<double>(TSpectrum::kCount, 1.0)), "Equal Energy");
  return light;
}

// Device values all over the range, the same on every call.
inline std::vector<double> ManyColours(int count, int inks) {
  std::vector<double> device(static_cast<std::size_t>(count) * inks);
  std::uint32_t state = 1;
  for (double& value : device) value = (state = state * 1664525 + 1013904223) / 4294967296.0;
  return device;
}

// Its inks by the names that they have in the ink books.
inline std::vector<TQor::InkInfo> StandardInksOf(const FilterPress& press) {
  std::vector<TQor::InkInfo> inks;
  for (const auto& ink : press.GetHeader().inks)
    inks.emplace_back(inks.size() < 4 ? "process" : "ClassicColors", ink.name);
  return inks;
}
