/*
 * Finds observers by name and answers questions about illuminants from the data computed in
 * advance. An observer is little more than a number, by which IlluminantData picks the weights;
 * all sums are done there.
 */
#include <algorithm>

#include "platform/colour/cie.h"
#include "platform/text/fold.h"

namespace {

// The position is the observer's number, and cie.cpp takes 0 for 2 degree, so the order matters.
constexpr std::array<std::string_view, 2> kObservers{"2 degree", "10 degree"};

}  // namespace

TObserver::TObserver(std::string_view name) {
  const auto known =
      std::ranges::find_if(kObservers, [name](std::string_view known) { return EqualsCi(known, name); });
  number_ = known == kObservers.end() ? -1 : static_cast<int>(known - kObservers.begin());
  // "10 DEGREE" gets the spelling of the list; an unknown name stays as given, with the number -1.
  name_ = number_ < 0 ? name : *known;
}

void TObserver::GetXYZ(const TSpectrum& reflectance, ColorOut xyz) const {
  // Without an illuminant, the light has the same power at every wavelength. Built once and never
  // destroyed.
  static const auto& weights = *new IlluminantData([] {
    CieTable equalEnergy;
    equalEnergy.fill(1);
    return IlluminantData("", equalEnergy);
  }());
  weights.GetWeights(*this).GetXYZ(reflectance.GetUniformSpectrum(), xyz);
}

void TObserver::GetXYZ(const TIlluminant& illuminant, ColorOut xyz) const {
  illuminant.GetData().GetWeights(*this).GetWhite(xyz);
}

TIlluminant::TIlluminant(std::unique_ptr<const IlluminantData> data) : data_(std::move(data)) {}
// Defined here because unique_ptr needs the complete IlluminantData to delete it.
TIlluminant::~TIlluminant() = default;

const std::string& TIlluminant::GetName() const { return data_->name; }
double TIlluminant::GetColorTemperature() const { return data_->kelvin; }
const TSpectrum* TIlluminant::GetSpectrum() const { return &data_->spectrum; }

int TIlluminant::GetChromaticityAndTemperature(double& x, double& y, double& kelvin) const {
  x = data_->x;
  y = data_->y;
  kelvin = data_->kelvin;
  return 0;
}
