/*
 * Decides which CMYK policy holds for a press, and which inks may print by it.
 */
#include "strategy/strategy_settings.h"

using TQor::CmykPolicy;

CmykPolicy InkChoice::GetPolicyFor(const TProc& press) const {
  constexpr int kInksOfCmyk = 4;
  const bool isMeant = isPolicyChosen || press.IsMCProc() || press.GetNrInks() <= kInksOfCmyk;
  return isMeant ? cmykPolicy : CmykPolicy::Off;
}

InkLimits InkChoice::GetLimitsFor(TProc& press, const InkLimits& free) const {
  const CmykPolicy policy = GetPolicyFor(press);
  // Only Always narrows the inks; otherwise `free` comes back unchanged.
  return policy == CmykPolicy::Always ? press.KeepToPolicy(policy, free) : free;
}
