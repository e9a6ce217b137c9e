#include "cgats/patch_model.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cgats/patch_order.h"
#include "platform/colour/labspace.h"
#include "platform/colour/tcgats.h"

namespace {

constexpr double kLab = 100;
constexpr double kLeastSlip = 5 / kLab;  // few patches tell less of each other

std::vector<double> ToAmounts(std::span<const double> percents) {
  std::vector<double> amounts;
  for (const double percent : percents) amounts.push_back(std::clamp(percent / 100, 0.0, 1.0));
  return amounts;
}

// Even to the eye: the cube roots of spectra, or Labs. All together they count as much as a Lab.
ScatteredValues Fit(const TCgats& table, std::span<const int> rows) {
  std::vector<double> patches, values;
  int count = 3;
  for (const int row : rows) {
    const auto patch = table.GetCoordinates(row);
    patches.insert(patches.end(), patch.begin(), patch.end());
    if (!table.ContainsWaveLengths()) {
      for (const double value : table.GetLab(row)) values.push_back(value / kLab);
      continue;
    }
    const auto spectrum = table.GetSpectrum(row);
    count = static_cast<int>(spectrum.size());
    for (const double value : spectrum) values.push_back(std::cbrt(value));
  }
  return {static_cast<int>(table.GetCoordinates(0).size()), ToAmounts(patches), count, values,
          kLeastSlip * std::sqrt(count / 3.0)};
}

// Between a Lab and the light that it tells, 1 for all of it.
const TLabSpace& GetLabSpace() {
  static const TLabSpace space(std::array{1., 1., 1.});
  return space;
}

}  // namespace

PatchModel::PatchModel(const TCgats& table) : PatchModel(table, PatchOrder(table).GetFirstRows()) {}

PatchModel::PatchModel(const TCgats& table, std::vector<int> rows)
    : isSpectral_(table.ContainsWaveLengths()),
      count_(isSpectral_ ? static_cast<int>(table.GetSpectrum(0).size()) : 3),
      patches_(rows.size()),
      values_(Fit(table, rows)) {
  for (const int slip : values_.GetSlips()) slips_.push_back(rows[slip]);
  constexpr double kShareOfDarkest = 0.5;
  leastLight_.assign(count_, 1);
  std::vector<double> light(count_);
  for (const int row : rows) {
    if (std::ranges::binary_search(slips_, row)) continue;
    if (isSpectral_)
      std::ranges::copy(table.GetSpectrum(row), light.begin());
    else
      GetLabSpace().LabToXYZ(table.GetLab(row), light);
    for (int i = 0; i < count_; ++i) leastLight_[i] = std::min(leastLight_[i], kShareOfDarkest * light[i]);
  }
}

bool PatchModel::IsOfPress() const {
  constexpr double kLeastAgreement = 0.85;  // presses have more than 0.95
  constexpr std::size_t kManySlips = 5, kPatchesForSlip = 30;
  return values_.GetAgreement() >= kLeastAgreement &&
         slips_.size() <= std::max(kManySlips, patches_ / kPatchesForSlip);
}

std::vector<double> PatchModel::At(std::span<const double> patches) const {
  std::vector<double> values(patches.size() / values_.GetDimensions() * count_);
  values_.At(ToAmounts(patches), values);
  for (double& value : values) value = isSpectral_ ? std::pow(std::max(value, 0.0), 3) : value * kLab;
  if (!isSpectral_) GetLabSpace().LabToXYZ(values, values);
  for (std::size_t i = 0; i < values.size(); ++i) values[i] = std::max(values[i], leastLight_[i % count_]);
  if (!isSpectral_) GetLabSpace().XYZToLab(values, values);
  return values;
}
