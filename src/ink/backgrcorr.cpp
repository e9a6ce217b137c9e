#include "ink/backgrcorr.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "colourdb/neugebauer.h"
#include "ink/tbackground.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "platform/text/fold.h"
#include "process/tproc.h"

namespace {

using XYZ = std::array<double, 3>;

// Colours look beside the background as they did beside the paper.
class TBackgrCorrLabSpace : public TBackgrCorr {
 public:
  TBackgrCorrLabSpace(const XYZ& background, const XYZ& paper) : background_(background), paper_(paper) {}

  void Correct(std::span<const double>, ColorOut xyz) const override {
    TLabSpace::XYZToLabToXYZ(paper_, background_, xyz);
  }

 private:
  XYZ background_, paper_;
};

// Paper, solids and their overprints lose what the background takes from the paper, and tints what their
// parts do.
class TBackgrCorrNgb : public TBackgrCorr {
 public:
  TBackgrCorrNgb(const XYZ& background, const XYZ& paper, neugeb_model_t print) : print_(std::move(print)) {
    for (int i = 0; i < 3; ++i) change_[i] = background[i] / paper[i] - 1;
  }

  void Correct(std::span<const double> device, ColorOut xyz) const override {
    XYZ printed;
    print_.eval(device, printed);
    for (int i = 0; i < 3; ++i) xyz[i] = std::max(0.0, xyz[i] + change_[i] * printed[i]);
  }

 private:
  XYZ change_;
  neugeb_model_t print_;
};

// Nothing when the process cannot convert.
std::optional<neugeb_model_t> MakeNeugebauer(TProc& proc) {
  const std::size_t inks = proc.GetNrInks();
  std::vector<double> primaries, steps, wedges, device(inks);
  const auto print = [&](std::vector<double>& patches) {
    XYZ xyz;
    const bool isDone = proc.ToXYZVariantOneInit(device, xyz, {}) == 0;
    patches.insert(patches.end(), xyz.begin(), xyz.end());
    return isDone;
  };
  for (std::size_t primary = 0; primary < std::size_t{1} << inks; ++primary) {
    for (std::size_t ink = 0; ink < inks; ++ink) device[ink] = primary >> ink & 1 ? 0 : 1;
    if (!print(primaries)) return std::nullopt;
  }
  constexpr int kSteps = 10;
  for (int step = 0; step <= kSteps; ++step) steps.push_back(1 - step / double{kSteps});
  for (std::size_t ink = 0; ink < inks; ++ink) {
    std::ranges::fill(device, 1);
    for (const double step : steps) {
      device[ink] = step;
      if (!print(wedges)) return std::nullopt;
    }
  }
  return neugeb_model_t(primaries, steps, wedges);
}

// What the background is beside the white of the process.
std::optional<XYZ> GetBackground(const ColourHandle& colour, const TIlluminant* illuminant,
                                 const XYZ& white) {
  constexpr auto kAbsolute = TQor::RenderingIntent::Absolute;
  auto xyz = cdb_color_get_xyz(colour, illuminant, nullptr, kAbsolute);
  if (!xyz) return std::nullopt;
  const auto isOf = [&](std::string_view process) { return EqualsCi(colour->GetProcess(), process); };
  if (isOf("spec") || isOf("lab") || isOf("xyz")) return xyz;
  const auto own = cdb_color_get_xyz(cdb_color_new_white(colour), illuminant, nullptr, kAbsolute);
  if (!own) return std::nullopt;
  TLabSpace::XYZToLabToXYZ(*own, white, *xyz);
  return xyz;
}

}  // namespace

std::unique_ptr<const TBackgrCorr> MakeBackgrCorr(TProc& proc, const TWFC& background) {
  const TIlluminant* const illuminant = proc.GetLibrary()->GetIlluminant(proc.GetHeader().illum);
  XYZ white;
  if (proc.GetWhiteXYZ(illuminant, nullptr, white) != 0 || TLabSpace(white).GetError()) return nullptr;
  const auto ground = GetBackground(background.background->GetColour(), illuminant, white);
  if (!ground) return nullptr;
  if (background.keepsLab) return std::make_unique<TBackgrCorrLabSpace>(*ground, white);
  auto print = MakeNeugebauer(proc);
  if (!print) return nullptr;
  return std::make_unique<TBackgrCorrNgb>(*ground, white, std::move(*print));
}
