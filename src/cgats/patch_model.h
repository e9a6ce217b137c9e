#pragma once

#include <span>
#include <vector>

#include "platform/numeric/scattered_values.h"

class TCgats;

// What hosts hear of a table that is of no press.
inline constexpr const char* kColoursOfOtherChart =
    "The colours don't follow the amounts of ink: they belong to another chart.";

// What a press prints for any amounts of ink, as the measured patches of a table tell it, wherever they lie.
class PatchModel {
 public:
  // A table with spectra or Labs, in which repeated patches are measured alike.
  explicit PatchModel(const TCgats& table);

  // Rows, rising, of patches that their neighbours contradict: a slip of the instrument, or a scratch.
  const std::vector<int>& GetSlips() const { return slips_; }

  // Whether colours follow the amounts of ink, up to a few slips. Otherwise they are those of other patches.
  bool IsOfPress() const;

  // For patches in percent, one after the other: each its spectrum over the wavelengths of the table, or its
  // Lab where the table has no spectra.
  std::vector<double> At(std::span<const double> patches) const;

 private:
  PatchModel(const TCgats& table, std::vector<int> rows);

  bool isSpectral_;
  int count_;  // of the values of a patch
  std::size_t patches_;
  ScatteredValues values_;
  std::vector<int> slips_;
  // What any amount of ink reflects of each wavelength, or of X, Y and Z. Beyond the most ink that was
  // printed nothing else holds colours back.
  std::vector<double> leastLight_;
};
