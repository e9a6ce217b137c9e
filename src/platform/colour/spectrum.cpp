/*
 * Brings spectra onto one fixed grid of kCount samples and finds densities from them. The
 * constructors check their input first and note a failure in error_, and fill the values only when
 * there is none. File data are the same samples as raw doubles, and GetDensity weighs a few of
 * them for each channel.
 */
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <functional>

#include "platform/colour/cie.h"
#include "platform/numeric/finite.h"

static_assert(std::endian::native == std::endian::little, "spectra are stored as they lie in memory");

namespace {

int SampleAt(int wavelength) { return (wavelength - TSpectrum::kFirst) / TSpectrum::kStep; }

}  // namespace

// Needs at least one wavelength, strictly rising. Beyond the ends the nearest value holds. Between
// 400 and 420 nm with 0.2 and 0.4, 405 nm lies a quarter of the way and gives 0.25.
double InterpolateAt(double wavelength, std::span<const double> wavelengths, std::span<const double> values) {
  const auto next = std::ranges::upper_bound(wavelengths, wavelength) - wavelengths.begin();
  if (next == 0) return values.front();
  if (next == std::ssize(wavelengths)) return values.back();
  const double from = wavelengths[next - 1], to = wavelengths[next];
  return std::lerp(values[next - 1], values[next], (wavelength - from) / (to - from));
}

TSpectrum::TSpectrum(std::span<const double> values) : error_(values.size() != kCount || !AllFinite(values)) {
  if (!error_) std::ranges::copy(values, values_.begin());
}

TSpectrum::TSpectrum(std::span<const double> wavelengths, std::span<const double> values) {
  // Equal neighbours fail as well, which keeps the divisor in InterpolateAt above zero.
  const bool ascends = std::ranges::adjacent_find(wavelengths, std::greater_equal()) == wavelengths.end();
  error_ = wavelengths.empty() || wavelengths.size() != values.size() || !AllFinite(wavelengths) ||
           !ascends || !AllFinite(values);
  if (error_) return;
  for (int i = 0; i < kCount; ++i) values_[i] = InterpolateAt(kFirst + i * kStep, wavelengths, values);
}

TSpectrum TSpectrum::FromFileData(std::string_view bytes) {
  std::vector<double> values(bytes.size() / sizeof(double));
  if (bytes.size() != sizeof values_) return TSpectrum({});
  // Copied because the bytes of a text need not be aligned for doubles.
  std::memcpy(values.data(), bytes.data(), bytes.size());
  return TSpectrum(values);
}

std::string TSpectrum::ToFileData() const {
  return {reinterpret_cast<const char*>(values_.data()), sizeof values_};
}

TSpectrum::Density TSpectrum::GetDensity() const {
  // Triangles that are 20 nm wide at half height, around 625, 535 and 430 nm.
  struct Filter {
    int firstWavelength;
    std::array<double, 4> weights;
  };
  // The centres 625 and 535 lie between two samples, so four weights share them; 430 lies on one
  // and leaves the fourth weight 0. Each filter sums to 1, so a reflectance of 0.1 throughout
  // gives density 1.
  constexpr std::array<Filter, 3> filters{{{610, {1. / 8, 3. / 8, 3. / 8, 1. / 8}},
                                           {520, {1. / 8, 3. / 8, 3. / 8, 1. / 8}},
                                           {420, {1. / 4, 1. / 2, 1. / 4}}}};
  constexpr double kLeastLight = 1e-4;

  Density density{};
  for (std::size_t channel = 0; channel < filters.size(); ++channel) {
    const auto& [first, weights] = filters[channel];
    double light = 0;
    for (std::size_t i = 0; i < weights.size(); ++i) light += weights[i] * values_[SampleAt(first) + i];
    // The floor keeps the logarithm finite for black and ends densities at 4.
    density.value[channel] = -std::log10(std::max(light, kLeastLight));
  }
  density.channel = static_cast<int>(std::ranges::max_element(density.value) - density.value.begin());
  return density;
}

std::span<const char* const> TSpectrum::GetDensityList() {
  static constexpr std::array kNames{"ISO Status I", "ISO Status T", "ISO Status E",
                                     "ISO Status A", "ISO Status M", "ISO Visual",
                                     "ISO Type 1",   "ISO Type 2",   "ISO Type 3"};
  return kNames;
}
