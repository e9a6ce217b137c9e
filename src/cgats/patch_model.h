#pragma once

#include <span>
#include <vector>

#include "cgats/printed_inks.h"
#include "platform/numeric/scattered_values.h"

class TCgats;

// What a press prints for any amounts of ink, as the measured patches of a table tell it, wherever they lie.
class PatchModel {
 public:
  enum class Values { labs, best };  // spectra are best
  // Of a table with spectra or Labs. Patches may be repeated. `printed` counts where it explains the colours
  // better than the inks that were asked for.
  explicit PatchModel(const TCgats& table, const PrintedInks& printed = {}, Values values = Values::best);

  // Rows, rising, that can't be what was printed, for all that the others tell.
  const std::vector<int>& GetSlips() const { return values_.GetSlips(); }
  // As ScatteredValues tell them.
  double GetError() const { return values_.GetError(); }
  const std::vector<double>& GetDistances() const { return values_.GetDistances(); }

  // For patches in percent, one after the other: each its spectrum over the wavelengths of the table, or its
  // Lab where the model has no spectra.
  std::vector<double> At(std::span<const double> patches) const;

 private:
  bool isSpectral_;
  int count_;  // of the values of a patch
  PrintedInks printed_;
  ScatteredValues values_;
  // What any amount of ink reflects of each wavelength, or of X, Y and Z. Beyond the most ink that was
  // printed nothing else holds colours back.
  std::vector<double> leastLight_;
};
