/*
 * Turns two lightnesses into one factor and scales the distance of XYZ from the white of the paper
 * by it.
 */
#include "devicelink/tblackpointcompensation.h"

#include <array>
#include <cmath>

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
  // With luminances of 0.02 in the source and 0.06 printed, the scale is 0.94 / 0.98: 0.02 becomes
  // 0.06, while 1 stays 1.
  for (double& value : xyz) value = 1 - scale * (1 - value);
  kOnPaper.XYZToLab(xyz, lab);
}
