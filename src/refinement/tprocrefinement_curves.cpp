#include "cgats/column_inks.h"
#include "platform/colour/tcgats.h"
#include "refinement/tprocrefinement.h"

using Status = TQor::TLinearizationChannelStatus;

int TProcRefinement::SetLinearizationCurves(const TCgats& measured, const std::vector<double>& targets,
                                            bool equalize) {
  constexpr std::string_view kHere = "SetLinearizationCurves";
  const auto ramps = FindInkRamps(OrderColumns(measured, GetNamedInks(measured), GetInks()), what_.inks);
  if (!ramps) return Refuse(kHere, "The chart has no ramp of each ink in steps of two percent.");
  if (what_.toneTargets) {
    using enum ToneCorrection::Steps;
    tones_ = ToneCorrection::ToTargets(targets.empty() ? *what_.toneTargets : targets, *ramps,
                                       equalize ? ofColour : ofInk);
    return 0;
  }

  // Curves under colours that were refined without any print something else for all of them.
  const auto previous = HasColours() ? nullptr : GetPrevious();
  const TProcRefinement& printing = previous ? *previous : *this;
  if (printing.HasColours() && printing.tones_.IsEmpty())
    return Refuse(kHere, "Its colours were refined without tone curves. Begin a new refinement with them.");
  auto tones = process_ ? ToneCorrection::ToProcess(*process_, *ramps) : std::nullopt;
  if (!tones) return Refuse(kHere, "Only a press whose chart was measured tells how its inks rise.");
  tones_ = *std::move(tones);
  throughPrevious_ = nullptr;
  return 0;
}

int TProcRefinement::GetLinearizationStatus(std::vector<Status>& channels, Status& paper,
                                            double paperTolerance, double hueTolerance,
                                            double solidTolerance) const {
  channels.clear();
  paper = Status::NotChecked;
  if (tones_.IsEmpty()) return -1;
  if (HasOnlyTones()) {
    channels.assign(what_.inks, Status::InTolerance);
    paper = Status::InTolerance;
    return 0;
  }
  if (!process_) return -1;
  const auto inks = GetInks();
  const auto previous = GetPrevious();
  const auto status = CheckTones(tones_, {.process = *process_,
                                          .inks = inks,
                                          .previous = previous ? &previous->tones_ : nullptr,
                                          .difference = difference_,
                                          .paperTolerance = paperTolerance,
                                          .hueTolerance = hueTolerance,
                                          .solidTolerance = solidTolerance});
  if (!status) return -1;
  channels = status->inks;
  paper = status->paper;
  return 0;
}
