#pragma once

#include <functional>
#include <memory>
#include <span>

#include "platform/parallel/made_once.h"
#include "process/tproc.h"

struct TProcLinkPar;

// Lets the black of a link rise gently, where its set asks for smooth black. It only reads: all threads share
// it.
class TSmoothBlack {
 public:
  // Lifts colours that are darker than the destination prints, and calms those that come near, unless the
  // link keeps the amount of black or is unified and has a preset. Lab on the paper.
  void LimitDarkColour(ColorOut lab) const;

  // The device value to ask the separation for, where that black is wanted: by the values of the set, or by
  // the source when the set has none.
  double GetBlack(ColorIn lab, double wanted) const;
  // What a colour of the source wants that has that black, or prints as much with its spot inks: less what
  // light colours can do without.
  double GetBlackOfSource(std::span<const double> source, double black) const;

  // The amount without which the darkest colour of the link cannot be had. The first one who needs it has the
  // inks searched.
  double GetBlackOfDarkest() const;

 private:
  friend std::unique_ptr<const TSmoothBlack> NewSmoothBlack(const TProcLinkPar& par);
  TSmoothBlack() = default;

  TProc::CmykInks sourceInks_{};
  int sourceBlack_ = -1;
  double excess_ = 0;   // how much too dark the source is, from 0 for not at all to 1 for clearly
  double darkest_ = 0;  // lightness that the link prints
  std::function<double()> findBlackOfDarkest_{};
  mutable MadeOnce<double> blackOfDarkest_{};
};

// Null when the set does not ask for it, for unified links with a preset towards profiles, and for processes
// without a black among four inks or more. Not for the body of a parallel loop.
std::unique_ptr<const TSmoothBlack> NewSmoothBlack(const TProcLinkPar& par);
