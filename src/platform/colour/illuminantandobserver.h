#pragma once

#include <span>

#include "tqor/colour.h"

struct ObserverWeights;

// What an observer sees under an illuminant. Cheap to make.
class TIlluminantAndObserver {
 public:
  TIlluminantAndObserver(const TIlluminant& illuminant, const TObserver& observer);

  void GetXYZWhite(ColorOut xyz) const;
  void GetXYZ(std::span<const double, TSpectrum::kCount> reflectance, ColorOut xyz) const;

  // Puts into `result` (which may be `start`) the spectrum that has the target XYZ and whose ratio to `start`
  // is smoothest. All its values are above 0; those of colours beyond any print exceed 1. Answers the
  // distance in XYZ that remains: 0, unless no light has that colour.
  double CalculateMatchingSpectrum(ColorIn target, std::span<const double, TSpectrum::kCount> start,
                                   std::span<double, TSpectrum::kCount> result) const;

 private:
  const ObserverWeights* weights_;  // the illuminant's
};
