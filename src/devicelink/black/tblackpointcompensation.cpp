/*
 * Moves colours towards or away from white so that the darkest colour of one process gets the
 * luminance of another's. The constructor derives the scale and the cast of the source's black,
 * and Apply scales in XYZ and lets KeepCast hold back the chroma. The two searches give the
 * darkest Lab of a process, from solid overprints or from the black of its profile.
 */
#include "devicelink/black/tblackpointcompensation.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "devicelink/tproc_link_par.h"
#include "platform/colour/labspace.h"
#include "process/tproc_iccdev.h"

namespace {

// With a white of 1, 1, 1 the distance of each XYZ value from the paper is simply 1 minus that
// value.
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
  // Up to the next conversion labs holds XYZ. Taking the unprinted ground as white gives that
  // ground a Lab of 100, 0, 0.
  if (process.ToXYZ(noInk, ground, how) != 0 || process.ToXYZ(devices, labs, how) != 0) return -1;
  TLabSpace(ground).XYZToLab(labs, labs);
  return 0;
}

}  // namespace

TBlackPointCompensation::TBlackPointCompensation(ColorIn darkestOfSource, double darkestPrinted)
    : scale_(1), cast_(std::hypot(darkestOfSource[1], darkestOfSource[2])) {
  // With luminances of 0.01 and 0.04 the scale is 0.96 / 0.99 = 0.97, and Apply takes 0.01 to 1 -
  // 0.97 * 0.99, about 0.04.
  const double ofSource = Luminance(darkestOfSource[0]), printed = Luminance(darkestPrinted);
  // A source that is nothing but white has no shadows to move.
  if (ofSource < 1 && printed < 1) scale_ = (1 - printed) / (1 - ofSource);
}

void TBlackPointCompensation::Apply(ColorOut lab, double share) const {
  // The chroma has to be measured before lab is overwritten. A share of 0 gives a scale of 1,
  // which moves nothing.
  const double scale = std::lerp(1.0, scale_, share), chroma = std::hypot(lab[1], lab[2]);
  std::array<double, 3> xyz;
  kOnPaper.LabToXYZ(lab, xyz);
  for (double& value : xyz) value = 1 - scale * (1 - value);
  kOnPaper.XYZToLab(xyz, lab);
  KeepCast(chroma, lab);
}

// The darker a colour becomes, the more chroma it gets. That suits colours, but would give the slight cast of
// the source's black a hue that no inks print so dark.
void TBlackPointCompensation::KeepCast(double chroma, ColorOut lab) const {
  constexpr double kColourful = 4;  // times the cast
  const double grown = std::hypot(lab[1], lab[2]);
  // A cast of 0 returns here as well, so the division below never has a zero divisor.
  if (grown <= chroma || chroma >= kColourful * cast_) return;
  // A smooth step from holding the chroma fully to not at all. With a cast of 2, a chroma of 4
  // that grew to 5 has t = 0.5 and share = 0.5, so it is multiplied by 0.9 and ends at 4.5.
  const double t = chroma / (kColourful * cast_), share = t * t * (3 - 2 * t);
  const double kept = std::lerp(chroma / grown, 1.0, share);
  lab[1] *= kept;
  lab[2] *= kept;
}

std::optional<std::array<double, 3>> FindDarkestOverprint(TProc& process, const TProcLinkPar& par,
                                                          TQor::RenderingIntent intent) {
  const auto cmyk = process.GetCmykInks();
  const std::size_t inks = process.GetNrInks(), solids = std::min(inks, cmyk.size());
  // One row for each combination of solids, 16 for four inks. The bits of its number choose the
  // inks: 5 prints the first and the third, and 0 is bare paper.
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

std::optional<std::array<double, 3>> FindDarkestOfSource(const TProcLinkPar& par,
                                                         TQor::RenderingIntent intent) {
  TProc& press = par.GetPressOfSource();
  std::array<double, 3> lab{};
  // A pseudo process counts as reaching a full black of 0, 0, 0.
  if (press.IsPseudoProc()) return lab;
  auto* const profile = dynamic_cast<TProcICCDev*>(&press);
  if (profile && profile->IsPrintProc())
    if (const std::vector<double> black = profile->GetOwnBlack(); !black.empty())
      return ToLab(press, par, intent, black, lab) == 0 ? std::optional(lab) : std::nullopt;
  return FindDarkestOverprint(press, par, intent);
}
