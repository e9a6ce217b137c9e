#pragma once

#include <memory>

#include "separation/txyz2devmethod.h"

class TLibrary;

// Reverses a process of many inks. It weighs all of them at once: it begins with what the colours around are
// printed with, and goes to the cheapest inks near there.
class TXYZ2DevMcMethod : public TXYZ2DevMethod {
 public:
  TXYZ2DevMcMethod(const TLibrary& library, TXYZ2DevSetup setup);
  ~TXYZ2DevMcMethod() override;

  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance) const override;
  bool IsInGamut(const TMap& options, ColorIn xyz) const override;

 private:
  struct Parts;
  class OnTheWay;
  std::unique_ptr<Parts> parts_;
};
