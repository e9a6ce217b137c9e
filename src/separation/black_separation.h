#pragma once

#include <memory>

#include "separation/txyz2devmethod.h"

class TSep2Sep;

// Reverses a process of four inks with a black one: three inks make the colour, and the request tells how
// much black goes with them. Where that amount doesn't allow the colour, the nearest one that does is taken.
class TXYZ2DevS2SMethod : public TXYZ2DevMethod {
 public:
  // Without a black channel in the setup the darkest solid is the black.
  TXYZ2DevS2SMethod(TXYZ2DevSetup setup, int gridLevels);
  ~TXYZ2DevS2SMethod() override;

  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance) const override;
  bool IsInGamut(const TMap& options, ColorIn xyz) const override;
  const LabSurface* GetSurface() const override;

 private:
  std::unique_ptr<const TSep2Sep> converter_;
};
