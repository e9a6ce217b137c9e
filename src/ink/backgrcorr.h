#pragma once

#include <memory>
#include <span>

#include "tqor/colour.h"

class TProc;
struct TWFC;

// Turns the colour that a process prints on its own paper into that on another background. Never changes.
class TBackgrCorr {
 public:
  virtual ~TBackgrCorr() = default;
  // The colour of these device values.
  virtual void Correct(std::span<const double> device, ColorOut xyz) const = 0;
};

// Null when the process has no white, or the background no colour.
std::unique_ptr<const TBackgrCorr> MakeBackgrCorr(TProc& proc, const TWFC& background);
