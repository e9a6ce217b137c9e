#pragma once

#include <array>
#include <memory>

#include "tqor/colour.h"

class TProc;
struct TWFC;

// Turns the colours that a process prints on its own paper into those on another background, beside which
// they look as they did beside the paper. Never changes.
class TBackgrCorr {
 public:
  using XYZ = std::array<double, 3>;
  TBackgrCorr(const XYZ& background, const XYZ& paper) : background_(background), paper_(paper) {}

  void Correct(ColorOut xyz) const;

 private:
  XYZ background_, paper_;
};

// In that light, or else in the only one in which process and background are known. Null when the process has
// no white, or the background no colour.
std::unique_ptr<const TBackgrCorr> MakeBackgrCorr(TProc& proc, const TWFC& background,
                                                  const TIlluminant* illuminant = nullptr,
                                                  const TObserver* observer = nullptr);
