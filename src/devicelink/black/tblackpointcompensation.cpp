#include "devicelink/black/tblackpointcompensation.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "devicelink/tproc_link_par.h"
#include "platform/colour/labspace.h"
#include "process/tproc_iccdev.h"

namespace {

const TLabSpace kOnPaper(std::array{1.0, 1.0, 1.0});

double Luminance(double lightness) {
  std::array<double, 3> xyz;
  kOnPaper.LabToXYZ(std::array{lightness, 0.0, 0.0}, xyz);
  return xyz[1];
}

// What lies on a ground is seen beside that, and not beside the paper below.
int ToLab(TProc& process, const TProcLinkPar& par, TQor::RenderingIntent intent,
          std::span<const double> devices, std::span<double> labs) {
  const TProc::ToXYZPar how = par.ToXYZ(intent);
  if (!process.GetWFC() || !IsAppearanceMatch(intent)) return process.ToLab(devices, labs, how);
  std::array<double, 3> ground;
  const std::vector<double> noInk(process.GetNrInks(), 1.0);
  if (process.ToXYZ(noInk, ground, how) != 0 || process.ToXYZ(devices, labs, how) != 0) return -1;
  TLabSpace(ground).XYZToLab(labs, labs);
  return 0;
}

}  // namespace

TBlackPointCompensation::TBlackPointCompensation(double darkestOfSource, double darkestPrinted) : scale_(1) {
  const double ofSource = Luminance(darkestOfSource), printed = Luminance(darkestPrinted);
  // A source that is nothing but white has no shadows to move.
  if (ofSource < 1 && printed < 1) scale_ = (1 - printed) / (1 - ofSource);
}

void TBlackPointCompensation::Apply(ColorOut lab, double share) const {
  const double scale = std::lerp(1.0, scale_, share);
  std::array<double, 3> xyz;
  kOnPaper.LabToXYZ(lab, xyz);
  for (double& value : xyz) value = 1 - scale * (1 - value);
  kOnPaper.XYZToLab(xyz, lab);
}

std::optional<std::array<double, 3>> FindDarkestOverprint(TProc& process, const TProcLinkPar& par,
                                                          TQor::RenderingIntent intent) {
  const auto cmyk = process.GetCmykInks();
  const std::size_t inks = process.GetNrInks(), solids = std::min(inks, cmyk.size());
  const std::size_t overprints = std::size_t{1} << solids;
  std::vector<double> devices(overprints * inks, 1.0), labs(overprints * 3);
  for (std::size_t overprint = 0; overprint < overprints; ++overprint)
    for (std::size_t ink = 0; ink < solids; ++ink)
      if (overprint >> ink & 1) devices[overprint * inks + cmyk[ink]] = 0;
  if (ToLab(process, par, intent, devices, labs) != 0) return std::nullopt;
  std::size_t darkest = 0;
  for (std::size_t i = 0; i < labs.size(); i += 3)
    if (labs[i] < labs[darkest]) darkest = i;
  return std::array{labs[darkest], labs[darkest + 1], labs[darkest + 2]};
}

std::optional<double> FindDarkestOfSource(const TProcLinkPar& par, TQor::RenderingIntent intent) {
  TProc& press = par.GetPressOfSource();
  if (press.IsPseudoProc()) return 0;
  std::array<double, 3> lab;
  auto* const profile = dynamic_cast<TProcICCDev*>(&press);
  if (profile && profile->IsPrintProc())
    if (const std::vector<double> black = profile->GetOwnBlack(); !black.empty())
      return ToLab(press, par, intent, black, lab) == 0 ? std::optional(lab[0]) : std::nullopt;
  const auto darkest = FindDarkestOverprint(press, par, intent);
  return darkest ? std::optional((*darkest)[0]) : std::nullopt;
}
