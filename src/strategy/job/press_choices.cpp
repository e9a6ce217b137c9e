#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/job/ink_converter.h"

// What a strategy chooses for the inks of its press. A press that is measured anew may have more or fewer:
// what nobody has set follows them, whoever asks for it, and the settings stay as they are until somebody
// changes them.

using Black = TQor::BlackGeneration;
using TQor::CmykPolicy;

InkConverter::Choices InkConverter::ChooseForPress() {
  Choices now{settings_.process, settings_.special, settings_.chosen};
  const auto processes = GetLibrary()->GetProcFac();
  const auto press =
      processes ? processes->FindProc(GetSrcDstProfileNames().WithDefaults().destination) : nullptr;
  if (!press) return now;
  const auto choose = [](auto& setting, auto& chosen, auto value) {
    if (setting == chosen) setting = value;
    chosen = value;
  };
  // A named link has its own.
  if (settings_.linkPolicy == TQor::ColTransfDeviceLinkPolicy::Named) {
    now.chosen.policy.reset();
    now.chosen.black.reset();
  } else {
    choose(now.process.cmykPolicy, now.chosen.policy, ChoosePolicy(*press));
    choose(now.process.blackGeneration, now.chosen.black, ChooseBlack(*press, now.process));
  }
  choose(now.special.cmykPolicy, now.chosen.specialPolicy, ChooseSpecialPolicy(*press));
  choose(now.special.blackGeneration, now.chosen.specialBlack,
         ChooseSpecialBlack(*press, now.process, now.special));
  return now;
}

CmykPolicy InkConverter::ChoosePolicyByInks() {
  return GetDstInkSetExcludingInksMC() == TQor::InkSet::CMYK ? CmykPolicy::Always : CmykPolicy::Off;
}

CmykPolicy InkConverter::ChoosePolicy(TProc& press) {
  if (IsOrlend() || (IsDigital() && settings_.unifiedForProcess)) return ChoosePolicyByInks();
  const bool usesFurtherInks = IsProof() ? press.IsMCProc() && press.IsExtendedGamutProc()
                                         : IsClassic() && press.IsMCProc() && !press.IsICCProc();
  return usesFurtherInks ? CmykPolicy::Off : CmykPolicy::Always;
}

CmykPolicy InkConverter::ChooseSpecialPolicy(const TProc& press) {
  if (IsOrlend() || IsProof()) return ChoosePolicyByInks();
  return press.IsMCProc() && !press.IsICCProc() ? CmykPolicy::Off : CmykPolicy::Always;
}

// The other kinds have one for all presses, which the hosts of Classic ones tell.
Black InkConverter::ChooseBlack(const TProc& press, const InkChoice& process) {
  if (!IsOrlend()) return process.blackGeneration;
  const auto source = GetLibrary()->GetProcFac()->FindProc(GetSrcDstProfileNames().WithDefaults().source);
  const bool replacesBlack = source && source.get() != &press && source->HasCmykBlack() &&
                             press.HasCmykBlack() && !press.IsCMYMask(GetMcChannelMask());
  return replacesBlack && UsesFurtherInks(press, process) ? Black::Maximum : Black::Separation;
}

Black InkConverter::ChooseSpecialBlack(TProc& press, const InkChoice& process, const InkChoice& special) {
  const bool mayUseFurtherInks = special.GetPolicyFor(press) == CmykPolicy::Off &&
                                 !press.InkMaskSelectsFirstFourOnly(GetMcChannelMask()) &&
                                 !(IsProof() && press.IsExtendedGamutProc());
  if (press.IsMCProc() && (IsOrlend() || mayUseFurtherInks)) return Black::Maximum;
  return IsProof() ? process.blackGeneration : Black::Separation;
}

bool InkConverter::UsesFurtherInks(const TProc& press, const InkChoice& choice) {
  return press.IsMCProc() && choice.GetPolicyFor(press) != CmykPolicy::Always &&
         !press.InkMaskSelectsFirstFourOnly(GetMcChannelMask());
}
