/*
 * Collects the inks other than black, for a unified process only the usable ones.
 */
#include "devicelink/black/inks_beside_black.h"

#include "ink/tprocunified.h"

InksBesideBlack::InksBesideBlack(const TProc& process) {
  for (int ink = 0; ink < process.GetNrInks(); ++ink)
    if (ink != process.GetKInk() && (!process.IsUnifiedProc() || process.IsInkUsable(ink)))
      inks_.push_back(ink);
}
