/*
 * Predicts the colour of a patch from its amounts of ink, by scattered values fitted to the rows
 * of a table. The constructor fits cube roots of spectra or Labs, tries the printed amounts as
 * well, and then notes the least light to expect. At takes the same way for new patches: amounts,
 * fitted values, light, the limit, and back to Lab unless the model is spectral. The table needs
 * at least one row, whose sizes hold for the others.
 */
#include "cgats/patch_model.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cgats/table_patch.h"
#include "platform/colour/labspace.h"
#include "platform/colour/tcgats.h"

namespace {

// Both numbers differ by the same factor of 100, as the scales of Lab and of cube roots do.
constexpr ScatteredValues::Reach kLabs{100, 0.7}, kRoots{1, 0.007};

// Of patches in percent. Dots print larger than they are: by how much is told by the patches, and this by
// what is usual.
std::vector<double> ToAmounts(std::span<const double> patches, std::size_t inks, const PrintedInks& printed) {
  constexpr double kGain = 0.3;  // 7.5 percent at the half tone
  std::vector<double> values;
  for (const double percent : patches) values.push_back(std::clamp(PercentToDevice(percent), 0.0, 1.0));
  for (std::size_t i = 0; printed && i < values.size(); i += inks) {
    const auto patch = std::span(values).subspan(i, inks);
    printed(patch, patch);
  }
  // Turns the scale round and adds the gain: 1 becomes 0, 0 becomes 1, and 0.5 becomes 0.5 * 1.15
  // = 0.575. The order of the amounts is kept.
  for (double& value : values) value = (1 - value) * (1 + kGain * value);
  return values;
}

// Even to the eye: the cube roots of spectra, or Labs.
ScatteredValues Fit(const TCgats& table, bool isSpectral, int count, const PrintedInks& printed) {
  std::vector<double> patches, values;
  for (int row = 0; row < table.GetNrSamples(); ++row) {
    const auto patch = table.GetCoordinates(row);
    patches.insert(patches.end(), patch.begin(), patch.end());
    for (const double value : isSpectral ? table.GetSpectrum(row) : table.GetLab(row))
      values.push_back(isSpectral ? std::cbrt(value) : value);
  }
  const int inks = static_cast<int>(table.GetCoordinates(0).size());
  return {inks, ToAmounts(patches, inks, printed), count, values, isSpectral ? kRoots : kLabs};
}

// Between a Lab and the light that it tells, 1 for all of it.
const TLabSpace& GetLabSpace() {
  static const TLabSpace space(std::array{1., 1., 1.});
  return space;
}

}  // namespace

// The count depends on the kind of values, and the fit on both, so the members must be declared in
// this order.
PatchModel::PatchModel(const TCgats& table, const PrintedInks& printed, Values values)
    : isSpectral_(values == Values::best && table.ContainsWaveLengths()),
      count_(isSpectral_ ? static_cast<int>(table.GetSpectrum(0).size()) : 3),
      values_(Fit(table, isSpectral_, count_, {})) {
  if (printed)
    if (auto ofPrinted = Fit(table, isSpectral_, count_, printed);
        ofPrinted.GetError() < values_.GetError()) {
      // The fit and its conversion change together, for At must convert patches as the fit did. If
      // the printed amounts fit no better, printed_ stays empty.
      values_ = std::move(ofPrinted);
      printed_ = printed;
    }
  constexpr double kShareOfDarkest = 0.5;
  // Predictions may go down to half the darkest light measured, for each wavelength or each of X,
  // Y and Z: 0.02 allows 0.01.
  leastLight_.assign(count_, 1);
  std::vector<double> light(count_);
  for (int row = 0; row < table.GetNrSamples(); ++row) {
    // A misread dark patch would lower the limit. The search relies on slips in rising order.
    if (std::ranges::binary_search(GetSlips(), row)) continue;
    if (isSpectral_)
      std::ranges::copy(table.GetSpectrum(row), light.begin());
    else
      GetLabSpace().LabToXYZ(table.GetLab(row), light);
    for (int i = 0; i < count_; ++i) leastLight_[i] = std::min(leastLight_[i], kShareOfDarkest * light[i]);
  }
}

// Takes several patches in one row of numbers and returns count_ values for each, in the same
// order.
std::vector<double> PatchModel::At(std::span<const double> patches) const {
  std::vector<double> values(patches.size() / values_.GetDimensions() * count_);
  values_.At(ToAmounts(patches, values_.GetDimensions(), printed_), values);
  if (isSpectral_)
    for (double& value : values) value = std::pow(std::max(value, 0.0), 3);
  else
    GetLabSpace().LabToXYZ(values, values);
  // The limit is one of light, so Labs are compared as XYZ and turned back afterwards.
  for (std::size_t i = 0; i < values.size(); ++i) values[i] = std::max(values[i], leastLight_[i % count_]);
  if (!isSpectral_) GetLabSpace().XYZToLab(values, values);
  return values;
}
