#include "cgats/column_inks.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "measured/tprocdata.h"
#include "platform/colour/labspace.h"
#include "platform/colour/tcgats.h"
#include "refinement/linearisation.h"
#include "refinement/tprocrefinement.h"

using Status = TQor::TLinearizationChannelStatus;

namespace {

// Only a press whose chart was measured tells how its inks rise.
bool HasMeasuredRamps(TProc& process) {
  auto* const press = dynamic_cast<TProcData*>(&process);
  const auto data = press ? press->GetData() : nullptr;
  return data && data->IsComplete();
}

std::optional<LabColour> Predict(TProc& process, int ink, double percent) {
  std::vector<double> device(process.GetNrInks(), 1.0);
  device[ink] = 1 - percent / 100;
  LabColour lab;
  const int failure = process.ToLab(device, lab, {.intent = TQor::RenderingIntent::Absolute});
  return failure == 0 ? std::optional(lab) : std::nullopt;
}

}  // namespace

int TProcRefinement::SetLinearizationCurves(const TCgats& measured, const std::vector<double>& targets,
                                            bool equalize) {
  const auto ramps = FindInkRamps(OrderColumns(measured, GetNamedInks(measured), GetInks()), what_.inks);
  if (!ramps) return -1;
  linearisationChart_ = std::make_shared<TCgats>(MakeRampChart(*ramps));
  curves_.assign(what_.inks, MakeEvenCurve());
  if (equalize || !isLinearizationOnly_) {
    measuredCurves_.clear();
    for (const InkRamp& ramp : *ramps) measuredCurves_.push_back(MeasureToneCurve(ramp));
  }
  if (!isLinearizationOnly_) return MatchProcess(*ramps);

  std::vector<double> belowSolid = targets.empty() ? linearizationTargets_ : targets;
  belowSolid.resize(what_.inks);
  for (int ink = 0; ink < what_.inks; ++ink)
    curves_[ink] =
        equalize ? EqualizeRamp((*ramps)[ink], belowSolid[ink]) : MakeEvenCurve(100 - belowSolid[ink]);
  return 0;
}

int TProcRefinement::MatchProcess(const std::vector<InkRamp>& measured) {
  if (!process_ || process_->GetNrInks() != what_.inks || !HasMeasuredRamps(*process_)) return -1;
  std::vector<std::vector<double>> curves;
  for (int ink = 0; ink < what_.inks; ++ink) {
    std::vector<LabColour> wanted;
    for (std::size_t percent = 0; percent < kCurveValues; ++percent) {
      const auto lab = Predict(*process_, ink, static_cast<double>(percent));
      if (!lab) return -1;
      wanted.push_back(*lab);
    }
    curves.push_back(MatchRamp(measured[ink], wanted));
  }
  curves_ = std::move(curves);
  return 0;
}

int TProcRefinement::GetLinearizationStatus(std::vector<Status>& channels, Status& paper,
                                            double paperTolerance, double hueTolerance,
                                            double solidTolerance) const {
  if (isLinearizationOnly_) {
    channels.assign(what_.inks, Status::InTolerance);
    paper = Status::InTolerance;
    return 0;
  }
  channels.clear();
  paper = Status::NotChecked;
  const auto findRamps = [this](const TProcRefinement& refinement) {
    const auto chart = refinement.GetRelinearizationMeasurements();
    return chart ? FindInkRamps(*chart, what_.inks) : std::nullopt;
  };
  const auto inks = GetInks();
  const auto measured = findRamps(*this);
  if (!measured || !process_ || process_->GetNrInks() != what_.inks || std::ssize(inks) != what_.inks ||
      std::ssize(curves_) != what_.inks)
    return -1;

  std::vector<InkRamp> wanted(inks.size());
  for (int ink = 0; ink < what_.inks; ++ink)
    for (std::size_t step = 0; step < wanted[ink].size(); ++step) {
      const auto lab = Predict(*process_, ink, PercentOfStep(step));
      if (!lab) return -1;
      wanted[ink][step] = *lab;
    }
  const auto stored = what_.previous.empty() ? nullptr : Load(GetLibrary(), what_.previous);
  const auto previous = stored ? findRamps(*stored) : std::nullopt;
  for (int ink = 0; ink < what_.inks; ++ink)
    channels.push_back(CheckRamp((*measured)[ink], {.ink = inks[ink],
                                                    .wanted = wanted[ink],
                                                    .previous = previous ? &(*previous)[ink] : nullptr,
                                                    .curve = curves_[ink],
                                                    .difference = difference_,
                                                    .hueTolerance = hueTolerance,
                                                    .solidTolerance = solidTolerance}));
  const double square =
      TLabSpace::CalcSquareDeltaEConvertedStatic(measured->front()[0], wanted[0][0], difference_);
  if (paperTolerance < 0 || square <= paperTolerance * paperTolerance) paper = Status::InTolerance;
  return 0;
}
