#pragma once

#include <memory>

#include "separation/txyz2devmethod.h"

class TLibrary;

// Reverses any process of up to four inks: with black as the request tells, or by the first three alone.
// Colours beyond the inks go the way of the gamut mapping, and far ones keep their hue.
class TXYZ2Dev4Chan : public TXYZ2DevMethod {
 public:
  TXYZ2Dev4Chan(const TLibrary& library, TXYZ2DevSetup setup, int gridLevels);
  ~TXYZ2Dev4Chan() override;

  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance) const override;
  bool IsInGamut(const TMap& options, ColorIn xyz) const override;

 private:
  struct Parts;
  std::unique_ptr<Parts> parts_;
};
