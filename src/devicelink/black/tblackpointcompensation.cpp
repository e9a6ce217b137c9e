#include "devicelink/black/tblackpointcompensation.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "devicelink/tproc_link_par.h"
#include "platform/colour/labspace.h"

namespace {

const TLabSpace kOnPaper(std::array{1.0, 1.0, 1.0});

double Luminance(double lightness) {
  std::array<double, 3> xyz;
  kOnPaper.LabToXYZ(std::array{lightness, 0.0, 0.0}, xyz);
  return xyz[1];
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

std::optional<double> FindDarkestOfSource(const TProcLinkPar& par) {
  if (par.source->IsPseudoProc()) return 0;
  constexpr std::size_t kMostInks = 4;
  const std::size_t inks = par.source->GetNrInks(), solids = std::min(inks, kMostInks);
  std::vector<double> device(inks << solids, 1.0), labs(std::size_t{3} << solids);
  for (std::size_t overprint = 0; overprint < std::size_t{1} << solids; ++overprint)
    for (std::size_t ink = 0; ink < solids; ++ink)
      if (overprint >> ink & 1) device[overprint * inks + ink] = 0;
  if (par.source->ToLab(device, labs, par.ToXYZ(par.intent)) != 0) return std::nullopt;
  double darkest = 100;
  for (std::size_t i = 0; i < labs.size(); i += 3) darkest = std::min(darkest, labs[i]);
  return darkest;
}
