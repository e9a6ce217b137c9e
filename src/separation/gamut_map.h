#pragma once

#include <memory>
#include <span>

#include "separation/txyz2devmethod.h"

class TLibrary;

// Brings colours that a method cannot reach into its gamut: to the nearest one, or along a line of constant
// hue that keeps more of the lightness. There is one for each method and mapping, made on first use.
class TGamutMap {
 public:
  // The method outlives it.
  static std::unique_ptr<const TGamutMap> Make(const TLibrary& library, const TXYZ2DevMethod& method,
                                               TQor::GamutMapping mapping);
  virtual ~TGamutMap() = default;

  // `device` and `distance` come in as the method found them for the colour, and leave as those of the mapped
  // one. False when the mapping gives up; both are then as they were.
  virtual bool MapColour(const TMap& options, ColorIn xyz, std::span<double> device,
                         double& distance) const = 0;
};
