#include "devicelink/black/tsmoothblack.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "devicelink/black/tblackpointcompensation.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_par.h"

namespace {

using Colour = std::array<double, 3>;

// Black when the process fails.
Colour DarkestOf(TProc& process, const TProcLinkPar& par) {
  return FindDarkestOverprint(process, par, TQor::RenderingIntent::Relative).value_or(Colour{});
}

// Tells the least amount of black with which the destination prints the colour.
std::function<double()> PrepareBlackNeeded(const TProcLinkPar& par, const Colour& lab) {
  const auto find = [par, lab,
                     map = par.destination->MakeConversionMap(
                         TQor::RenderingIntent::Relative, par.gamutMapping, par.blackMap)](const auto& ask) {
    return ask(*par.destination, lab,
               TProc::FromXYZPar{.map = &map,
                                 .illuminant = par.illuminant,
                                 .observer = &par.observer,
                                 .geometry = &par.geometry,
                                 .resolution = par.resolution,
                                 .prefersProfileTable = par.useB2A,
                                 .limits = par.GetInkLimits()});
  };
  // Any thread may be the one that asks.
  const bool isReady = find([](TProc& press, const Colour&, const TProc::FromXYZPar& options) {
    return press.PrepareFromXYZ(options) == 0;
  });
  if (!isReady) return [] { return 0.0; };
  return [find] {
    return find([](TProc& press, const Colour& lab, const TProc::FromXYZPar& options) {
      std::vector<double> device(press.GetNrInks(), 1.0);
      double unused;
      return press.FromLabMWP(lab, device, unused, options) == 0 ? 1 - device[press.GetKInk()] : 0;
    });
  };
}

}  // namespace

std::unique_ptr<const TSmoothBlack> NewSmoothBlack(const TProcLinkPar& par) {
  TProc& press = par.GetPressOfSource();
  if (!par.gcr->GetUseSmoothBlack() || !press.HasCmykBlack() || !par.destination->HasCmykBlack())
    return nullptr;
  // Images with a preset have always had the black that profiles leave them, and no smooth one.
  const bool isForImages = par.unified && par.gcr->GetKind() == TProcLinkGCRPar::Kind::Preset;
  if (isForImages && par.destination->IsICCProc()) return nullptr;

  std::unique_ptr<TSmoothBlack> made(new TSmoothBlack);
  Colour darkest = DarkestOf(press, par);
  const double printed = DarkestOf(*par.destination, par)[0];
  made->sourceInks_ = par.source->GetCmykInks();
  made->sourceBlack_ = par.source->GetKInk();
  // Presses with the same inks differ by what was measured: that must not change colours at once.
  constexpr double kClearly = 2;
  // Proofs, which keep the amount of black, and images with a preset are to come as near to colours as the
  // press can.
  const bool putsColourFirst = par.blackMap == TQor::BlackGeneration::SameAmount || isForImages;
  if (!putsColourFirst) made->excess_ = std::clamp((printed - darkest[0]) / kClearly, 0.0, 1.0);
  made->darkest_ = std::max(darkest[0], printed);
  made->LimitDarkColour(darkest);
  made->findBlackOfDarkest_ = PrepareBlackNeeded(par, darkest);
  return made;
}

void TSmoothBlack::LimitDarkColour(ColorOut lab) const {
  constexpr double kNear = 20, kCalmest = 0.6;
  if (excess_ == 0) return;
  const double calmest = std::lerp(1.0, kCalmest, excess_);
  const double chroma = std::lerp(calmest, 1.0, std::clamp((lab[0] - darkest_) / kNear, 0.0, 1.0));
  lab[0] = std::max(lab[0], darkest_);
  lab[1] *= chroma;
  lab[2] *= chroma;
}

double TSmoothBlack::GetBlackOfDarkest() const { return *blackOfDarkest_.Get({}, findBlackOfDarkest_); }

double TSmoothBlack::GetBlack(ColorIn lab, double wanted) const {
  // Where the other inks are at their end, black would have to do all the rest at once. So it starts early
  // enough to go from none to solid within so much lightness.
  constexpr double kGentle = 40;
  const double early = GetBlackOfDarkest() - std::max(lab[0] - darkest_, 0.0) / kGentle;
  return 1 - std::clamp(1 - wanted, std::clamp(early, 0.0, 1.0), 1.0);
}

// Greys leave out the first third and make up for it later, pure colours keep all.
double TSmoothBlack::GetBlackOfSource(std::span<const double> source, double black) const {
  constexpr double kLeftOut = 0.35, kGrey = 0.05;
  double sum = 0, squares = 0;
  for (const int ink : sourceInks_) {
    if (ink == sourceBlack_ || ink >= std::ssize(source)) continue;
    const double amount = 1 - source[ink];
    sum += amount;
    squares += amount * amount;
  }
  const double spread = std::sqrt(std::max(squares - sum * sum / 3, 0.0));
  const double purity = std::clamp((spread - kGrey) / (1 - kGrey), 0.0, 1.0);
  const double leftOut = (1 - purity) * kLeftOut;
  return 1 - std::max(1 - black - leftOut, 0.0) / (1 - leftOut);
}
