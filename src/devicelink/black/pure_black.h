#pragma once

#include <memory>

#include "platform/numeric/lin_interp.h"

class LinkProcesses;
class TBlackPointCompensation;

// Device values of black over others, as far as the last quarter, which turns towards the solid.
lin_interp_double EndingInSolid(const lin_interp_double& ramp);

// The black of the destination alone, in place of the black of the source alone.
class PureBlack {
 public:
  // Whether a solid becomes a solid, or whatever has its lightness.
  enum class Solid { kept, matched };

  // Null when either process has no black, or fails. The compensation may be null.
  static std::unique_ptr<const PureBlack> Make(const LinkProcesses& processes, Solid solid,
                                               const TBlackPointCompensation* compensation);

  // Device values, in and out.
  double At(double sourceBlack) const { return *printed_.inter(sourceBlack); }

 private:
  PureBlack() = default;

  lin_interp_double printed_{};
};
