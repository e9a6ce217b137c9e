/*
 * Gives the XYZ and Lab that a measured colour has under a light and for an observer. GetLAB rests
 * on the GetXYZ of each class: a reflectance is weighted with the illuminant, an emission is its
 * own light, and XYZ or Lab values are adapted from the light they were given for. Both return 0,
 * or -1 with the output untouched. An error found on construction makes GetXYZ fail later.
 */
#include <algorithm>
#include <cmath>

#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"

namespace {

// The place is the number: GetGeometryNumber finds 2 for "Ill diffuse, Obs 8", and TMeasGeom takes
// that name for 2.
constexpr std::array<std::string_view, 4> kGeometries{"Ill 45, Obs 0", "Ill 0, Obs 45", "Ill diffuse, Obs 8",
                                                      "Emission"};

std::array<double, 3> XYZFromLab(const std::array<double, 3>& lab, ColorIn white) {
  std::array<double, 3> xyz;
  TLabSpace(white).LabToXYZ(lab, xyz);
  return xyz;
}

}  // namespace

TMeasGeom::TMeasGeom(int number) {
  if (number >= 0 && number < std::ssize(kGeometries)) name_ = kGeometries[number];
}

int TMeasGeom::GetGeometryNumber(std::string_view name) {
  const auto known = std::ranges::find(kGeometries, name);
  return known == kGeometries.end() ? -1 : static_cast<int>(known - kGeometries.begin());
}

int TOneMeasurement::GetLAB(const TIlluminant& illuminant, const TObserver& observer, ColorIn white,
                            ColorOut lab) const {
  // The white comes from the caller and not from the illuminant, so it must have the scale of the
  // XYZ.
  const TLabSpace space(white);
  std::array<double, 3> xyz;
  if (space.GetError() || GetXYZ(illuminant, observer, xyz) != 0) return -1;
  space.XYZToLab(xyz, lab);
  return 0;
}

TReflectionSpectrum::TReflectionSpectrum(const TSpectrum& reflectance, const TMeasGeom& geometry,
                                         std::span<const double> device)
    : TOneMeasurement(reflectance.GetError(), geometry, device), reflectance_(reflectance) {}

// Each class has its own Copy, so that a copy made through TOneMeasurement keeps its class.
std::unique_ptr<TOneMeasurement> TReflectionSpectrum::Copy() const {
  return std::make_unique<TReflectionSpectrum>(*this);
}

int TReflectionSpectrum::GetXYZ(const TIlluminant& illuminant, const TObserver& observer,
                                ColorOut xyz) const {
  if (GetError() || observer.GetError()) return -1;
  illuminant.GetData().GetWeights(observer).GetXYZ(reflectance_.GetUniformSpectrum(), xyz);
  return 0;
}

TEmissionSpectrum::TEmissionSpectrum(const TSpectrum& power, const TMeasGeom& geometry)
    : TOneMeasurement(power.GetError(), geometry, {}), power_(power) {}

std::unique_ptr<TOneMeasurement> TEmissionSpectrum::Copy() const {
  return std::make_unique<TEmissionSpectrum>(*this);
}

int TEmissionSpectrum::GetXYZ(const TIlluminant&, const TObserver& observer, ColorOut xyz) const {
  if (GetError() || observer.GetError()) return -1;
  std::array<double, 3> white;
  // The power is treated as an illuminant, whose white is the colour of the light; the illuminant
  // asked for plays no part.
  MakeWeights(MakePower(power_), observer).GetWhite(white);
  if (!std::isfinite(white[1])) return -1;  // darkness
  std::ranges::copy(white, xyz.begin());
  return 0;
}

TXYZMeasurement::TXYZMeasurement(double X, double Y, double Z, const TMeasGeom& geometry,
                                 const TIlluminant& illuminant, const TObserver& observer,
                                 std::span<const double> device)
    : TXYZMeasurement(std::array{X, Y, Z}, geometry, illuminant, observer, device) {}

// Keeps the address of the illuminant, which must therefore outlive the measurement and its
// copies. One sum checks all three values: NaN or an infinity in any of them shows in it.
TXYZMeasurement::TXYZMeasurement(const std::array<double, 3>& xyz, const TMeasGeom& geometry,
                                 const TIlluminant& illuminant, const TObserver& observer,
                                 std::span<const double> device)
    : TOneMeasurement(observer.GetError() || !std::isfinite(xyz[0] + xyz[1] + xyz[2]), geometry, device),
      xyz_(xyz),
      illuminant_(&illuminant),
      observer_(observer) {}

std::unique_ptr<TOneMeasurement> TXYZMeasurement::Copy() const {
  return std::make_unique<TXYZMeasurement>(*this);
}

int TXYZMeasurement::GetXYZ(const TIlluminant& illuminant, const TObserver& observer, ColorOut xyz) const {
  if (GetError() || observer.GetError()) return -1;
  // The illuminant is compared by address, so another object of the same name counts as another
  // light, and the values are adapted.
  if (&illuminant == illuminant_ && observer == observer_) {
    std::ranges::copy(xyz_, xyz.begin());
    return 0;
  }
  // The whites of both lights, each for its own observer: what was white under the old pair
  // becomes white under the new one.
  std::array<double, 3> from, to;
  observer_.GetXYZ(*illuminant_, from);
  observer.GetXYZ(illuminant, to);
  const auto matrix = BradfordMatrix(from, to);
  for (int row = 0; row < 3; ++row)
    xyz[row] = matrix[3 * row] * xyz_[0] + matrix[3 * row + 1] * xyz_[1] + matrix[3 * row + 2] * xyz_[2];
  return 0;
}

// The Lab becomes XYZ at once and its white is not kept; GetLAB can be asked with another one.
TLABMeasurement::TLABMeasurement(double L, double a, double b, ColorIn white, const TMeasGeom& geometry,
                                 const TIlluminant& illuminant, const TObserver& observer,
                                 std::span<const double> device)
    : TXYZMeasurement(XYZFromLab({L, a, b}, white), geometry, illuminant, observer, device) {}

std::unique_ptr<TOneMeasurement> TLABMeasurement::Copy() const {
  return std::make_unique<TLABMeasurement>(*this);
}
