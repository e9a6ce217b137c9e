/*
 * Computes the CIE's illuminants and, from the power of a light, the weights that turn 36
 * reflectances into X, Y and Z. The power is a table of 81 entries in steps of 5 nm; MakeWeights
 * multiplies it by the observer's matching functions and hands each product to the samples around
 * that entry. IlluminantData does this once for both observers, so that a later colour costs only
 * three sums. Its white, chromaticity and temperature follow from these weights.
 */
#include "platform/colour/cie.h"

#include <lcms2.h>

#include <algorithm>
#include <cmath>

namespace {

#include "platform/colour/cie_tables.inc"

// Index 35, which is entry 70 of a table, at 730 nm.
constexpr int kLast = TSpectrum::kCount - 1;

double WavelengthOf(int entry) { return kCieFirst + entry * kCieStep; }

// Half-way between two samples the reflectance follows a cubic through the four around, at either end a
// parabola through the last three. Beyond the last sample it stays.
struct Share {
  // Index into the 36 values of a spectrum.
  int sample;
  // May be negative; the parts for one entry add up to 1.
  double part;
};
std::vector<Share> SharesAt(int entry) {
  // Samples lie on the even entries. Entry 3 is half-way between samples 1 and 2, so it takes 9/16
  // from each of them and -1/16 from samples 0 and 3.
  const int before = entry / 2;
  // Entries 70 to 80 all go to the last sample.
  if (before >= kLast) return {{kLast, 1}};
  if (entry % 2 == 0) return {{before, 1}};
  if (before == 0) return {{0, 3. / 8}, {1, 6. / 8}, {2, -1. / 8}};
  if (before == kLast - 1) return {{kLast, 3. / 8}, {kLast - 1, 6. / 8}, {kLast - 2, -1. / 8}};
  return {{before - 1, -1. / 16}, {before, 9. / 16}, {before + 1, 9. / 16}, {before + 2, -1. / 16}};
}

// Daylight, by the CIE's formulas for a nominal temperature.
CieTable DaylightPower(double nominal) {
  // The second radiation constant has changed since the nominal temperatures were named.
  const double T = nominal * 1.4388 / 1.4380;
  // The formula has one set of coefficients up to 7000 K and another above. T is the corrected
  // temperature: a nominal 6500 becomes 6503.6.
  const double x = T <= 7000 ? -4.6070e9 / (T * T * T) + 2.9678e6 / (T * T) + 99.11 / T + 0.244063
                             : -2.0064e9 / (T * T * T) + 1.9018e6 / (T * T) + 247.48 / T + 0.237040;
  const double y = -3 * x * x + 2.870 * x - 0.275;
  const double M = 0.0241 + 0.2562 * x - 0.7341 * y;
  const auto round = [](double number, double steps) { return std::round(number * steps) / steps; };
  const double M1 = round((-1.3515 - 1.7703 * x + 5.9114 * y) / M, 1000);
  const double M2 = round((0.0300 - 31.4424 * x + 30.0717 * y) / M, 1000);
  const auto& [S0, S1, S2] = kDaylightComponents;
  CieTable power;
  // The factors have three decimals and the components two, so that five are exact.
  for (int i = 0; i < kCieCount; ++i) power[i] = round(S0[i] + M1 * S1[i] + M2 * S2[i], 1e5);
  return power;
}

// Illuminant A, an incandescent lamp.
CieTable IncandescentPower() {
  // This older constant belongs with 2848 K, and the two must change together. With 1.4388, as
  // used for daylight, the same curve has about 2856 K, the temperature given in
  // StandardIlluminants.
  constexpr double kRadiation = 1.435e7, kKelvin = 2848;
  CieTable power;
  for (int i = 0; i < kCieCount; ++i) {
    const double wavelength = WavelengthOf(i);
    // Planck's law relative to its value at 560 nm, where the result is 100.
    power[i] = 100 * std::pow(560 / wavelength, 5) * std::expm1(kRadiation / (kKelvin * 560)) /
               std::expm1(kRadiation / (kKelvin * wavelength));
  }
  return power;
}

// 0 far from every black body.
double ColorTemperature(double x, double y) {
  const cmsCIExyY chromaticity{x, y, 1};
  double kelvin = 0;
  return cmsTempFromWhitePoint(&kelvin, &chromaticity) ? kelvin : 0;
}

TSpectrum EverySecond(const CieTable& power) {
  std::array<double, TSpectrum::kCount> values;
  // Steps of 5 nm become steps of 10; what lies beyond entry 70 is left out.
  for (int i = 0; i < TSpectrum::kCount; ++i) values[i] = power[2 * i];
  return TSpectrum(values);
}

}  // namespace

void ObserverWeights::GetXYZ(std::span<const double, TSpectrum::kCount> reflectance, ColorOut xyz) const {
  // Side by side, since each sum waits for its last addition.
  double X = 0, Y = 0, Z = 0;
  for (int i = 0; i < TSpectrum::kCount; ++i) {
    X += ofXYZ[0][i] * reflectance[i];
    Y += ofXYZ[1][i] * reflectance[i];
    Z += ofXYZ[2][i] * reflectance[i];
  }
  // Written after the last read, so xyz may overlap the reflectance.
  xyz[0] = X;
  xyz[1] = Y;
  xyz[2] = Z;
}

void ObserverWeights::GetWhite(ColorOut xyz) const {
  std::array<double, TSpectrum::kCount> reflector;
  reflector.fill(1);
  GetXYZ(reflector, xyz);
}

ObserverWeights MakeWeights(const CieTable& power, const TObserver& observer) {
  ObserverWeights weights;
  // The weights are still all zero here.
  if (observer.GetError()) return weights;
  const auto& matching = observer.GetNumber() == 0 ? kColourMatching2Degree : kColourMatching10Degree;

  double wholeY = 0;
  // Dividing by this sum gives the white Y = 100 and makes the scale of the power irrelevant. For
  // a power of zeros the weights become NaN, which IsUsable turns down.
  for (int entry = 0; entry < kCieCount; ++entry) wholeY += power[entry] * matching[1][entry];
  // Instead of interpolating every reflectance to 81 values, the weight of each entry is spread
  // over the samples that the interpolation would read. The sums are the same, but the work is
  // done once.
  for (int entry = 0; entry < kCieCount; ++entry)
    for (const auto [sample, part] : SharesAt(entry))
      for (int c = 0; c < 3; ++c)
        weights.ofXYZ[c][sample] += 100 / wholeY * power[entry] * matching[c][entry] * part;
  return weights;
}

CieTable MakePower(std::span<const double> wavelengths, std::span<const double> values) {
  CieTable power;
  for (int i = 0; i < kCieCount; ++i) power[i] = InterpolateAt(WavelengthOf(i), wavelengths, values);
  return power;
}

CieTable MakePower(const TSpectrum& power) {
  std::array<double, TSpectrum::kCount> wavelengths;
  // The samples end before the table does, so its last entries repeat the last value.
  for (int i = 0; i < TSpectrum::kCount; ++i) wavelengths[i] = TSpectrum::kFirst + i * TSpectrum::kStep;
  return MakePower(wavelengths, power.GetUniformSpectrum());
}

IlluminantData::IlluminantData(std::string_view name, const CieTable& power, double kelvin)
    : name(name),
      power(power),
      kelvin(kelvin),
      spectrum(EverySecond(power)),
      weights2Degree(MakeWeights(power, TObserver("2 degree"))),
      weights10Degree(MakeWeights(power, TObserver("10 degree"))) {
  std::array<double, 3> white;
  weights2Degree.GetWhite(white);
  const double sum = white[0] + white[1] + white[2];
  x = white[0] / sum;
  y = white[1] / sum;
  // The parameter hides the member, hence this->.
  if (kelvin == 0) this->kelvin = ColorTemperature(x, y);
}

bool IlluminantData::IsUsable() const {
  return std::ranges::all_of(
      std::array{&weights2Degree, &weights10Degree}, [](const ObserverWeights* weights) {
        std::array<double, 3> white;
        weights->GetWhite(white);
        // NaN fails the first comparison, infinity the second test.
        return std::ranges::all_of(white, [](double value) { return value > 0 && std::isfinite(value); });
      });
}

bool IlluminantData::IsDaylight() const {
  constexpr double kColdest = 25000, kWarmest = 4000;  // the range of the CIE's formulas
  // Written as a negation so that a NaN temperature is refused, too.
  if (!(kelvin >= kWarmest && kelvin <= kColdest)) return false;
  // Takes the nominal temperature, as StandardIlluminants does, so D65 with its 6500 is compared
  // with exactly its own table.
  const CieTable daylight = DaylightPower(kelvin);
  double whole = 0, wholeDaylight = 0, difference = 0;
  for (int i = 0; i < kCieCount; ++i) {
    whole += power[i];
    wholeDaylight += daylight[i];
  }
  // Both powers are scaled to a sum of 1, so brightness does not count. Light that has 1% of its
  // power at another wavelength differs by 0.02: once where it is missing and once where it is
  // added.
  for (int i = 0; i < kCieCount; ++i) difference += std::abs(power[i] / whole - daylight[i] / wholeDaylight);
  return difference < 0.05;
}

const ObserverWeights& IlluminantData::GetWeights(const TObserver& observer) const {
  // Static, because a reference to it is returned.
  static const ObserverWeights blind;
  if (observer.GetError()) return blind;
  return observer.GetNumber() == 0 ? weights2Degree : weights10Degree;
}

std::vector<IlluminantData> StandardIlluminants() {
  const std::string series = "CIE Illuminant ";
  std::vector<IlluminantData> illuminants;
  // 6500 / 100 gives the 65 of "D65".
  for (const int nominal : {5000, 5500, 6500, 7500})
    illuminants.emplace_back(series + 'D' + std::to_string(nominal / 100), DaylightPower(nominal), nominal);
  illuminants.emplace_back(series + 'A', IncandescentPower(), 2856);
  // No temperature is passed, so the constructor computes it from the chromaticity.
  for (std::size_t i = 0; i < kFluorescentLamps.size(); ++i)
    illuminants.emplace_back(series + 'F' + std::to_string(i + 1), kFluorescentLamps[i]);
  return illuminants;
}

std::array<double, 3> WhiteOfD50() {
  // Computed at the first call and kept.
  static const auto white = [] {
    std::array<double, 3> xyz;
    MakeWeights(DaylightPower(5000), TObserver("2 degree")).GetWhite(xyz);
    return xyz;
  }();
  return white;
}
