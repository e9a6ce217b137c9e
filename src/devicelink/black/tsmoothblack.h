#pragma once

#include <memory>
#include <optional>
#include <span>

#include "process/tproc.h"

struct TProcLinkPar;

// Lets the black of a link rise gently, where its set asks for smooth black. It only reads: all threads share
// it.
class TSmoothBlack {
 public:
  // Lifts colours that are darker than the destination prints, and calms those that come near, unless the
  // link keeps the amount of black or is unified and has a preset. Lab on the paper.
  void LimitDarkColour(ColorOut lab) const;

  // The device value to ask the separation for. `ofSet` is the black by the set's own values; a set without
  // values gets that of the source, which has a black, less what light colours can do without.
  double GetBlack(ColorIn lab, std::span<const double> source, std::optional<double> ofSet = {}) const;

 private:
  friend std::unique_ptr<const TSmoothBlack> NewSmoothBlack(const TProcLinkPar& par);
  TSmoothBlack() = default;

  TProc::CmykInks sourceInks_{};
  int sourceBlack_ = -1;
  double excess_ = 0;          // how much too dark the source is, from 0 for not at all to 1 for clearly
  double darkest_ = 0;         // lightness that the link prints
  double blackOfDarkest_ = 0;  // the amount without which that cannot be had
};

// Null when the set does not ask for it, for unified links with a preset towards profiles, and for processes
// without a black among four inks or more. Not for the body of a parallel loop.
std::unique_ptr<const TSmoothBlack> NewSmoothBlack(const TProcLinkPar& par);
