#include "devicelink/limits/ink_reduction.h"

#include <algorithm>
#include <numeric>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_par.h"

InkReduction::InkReduction(const TProcLinkPar& par) : isPrint_(par.destination->IsPrintProc()) {
  const int black = par.destination->GetKInk();
  if (!par.destination->HasCmykBlack() || !par.MayPrint(black)) return;
  black_ = black;
  mostBlack_ = static_cast<int>(255 * (1 - par.gcr->GetMaxK()));
  for (const int ink : par.destination->GetCmykInks())
    if (ink != black) ofGrey_.push_back(ink);
}

bool InkReduction::Apply(std::span<int> inks, int most) const {
  const int excess = std::reduce(inks.begin(), inks.end()) - most;
  if (excess <= 0 || !isPrint_) return false;
  int none = 0;
  int& black = black_ < 0 ? none : inks[black_];
  int replaced = std::clamp(mostBlack_ - black, 0, (excess + 1) / 2);  // three inks by one
  for (const int ink : ofGrey_) replaced = std::min(replaced, inks[ink]);
  for (const int ink : ofGrey_) inks[ink] -= replaced;

  const int blackNow = std::min(black + replaced, most);
  black = 0;
  const int others = std::reduce(inks.begin(), inks.end());
  if (blackNow + others > most)
    for (int& ink : inks) ink = ink * (most - blackNow) / others;
  black = blackNow;
  return true;
}
