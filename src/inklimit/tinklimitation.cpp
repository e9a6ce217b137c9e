/*
 * Answers questions about one opened ink limit without changing it. What isn't stored is worked
 * out when asked for: the chart of a step is fetched, sent through the limiter and summed to find
 * how much ink really gets through. Device values run against percent, with 0 for full ink and 1
 * for none, so values are turned round on their way in and out.
 */
#include "inklimit/tinklimitation.h"

#include <algorithm>
#include <cmath>

#include "cloud/cloud_state.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"

namespace {

// As a channel of 8 bits has it.
double RoundPercent(double percent) { return std::round(percent * 2.55) / 2.55; }

}  // namespace

std::vector<double> TInkLimitation::GetStepValues(Step step) const {
  // The result below is dereferenced without a check, so steps that are not done yet have to leave
  // here.
  if (step <= Step::None || step > inkLimit_->GetCurrentStep()) return {};
  auto values = *inkLimit_->GetStepValues(step);
  // A stored 0.2 comes out as (1 - 0.2) * 100 = 80 percent.
  if (step == Step::SingleInks)
    for (double& value : values) value = (1 - value) * 100;
  return values;
}

TInkLimitation::Chart TInkLimitation::GetStepCgats(Step step) const {
  const auto charts = inkLimit_->GetDevCoord(step, 0, TInkLimit::ChartFor::instrument);
  return charts.size() == 1 ? charts[0] : nullptr;
}

TInkLimitation::Chart TInkLimitation::ConvertCgats(const TCgats& chart) const {
  const auto limiter = inkLimit_->GetLimiter();
  if (!limiter || chart.GetNrProcessColors() != inkLimit_->InkCount()) return nullptr;
  TCgats::Lists lists{.full = 0, .none = 1};
  for (int sample = 0; sample < chart.GetNrSamples(); ++sample) {
    std::vector<double>& device = lists.device.emplace_back();
    // 25 percent goes in as 1 - 25 / 100 = 0.75; the limiter then overwrites the list in place.
    for (const double percent : chart.GetCoordinates(sample)) device.push_back(1 - percent / 100);
    limiter->Convert(device, device);
  }
  const auto converted = std::make_shared<TCgats>(lists);
  converted->CopyLayoutInfoFrom(chart);
  return converted;
}

int TInkLimitation::GetDesiredTotalInkLimit() const {
  return static_cast<int>(std::lround(inkLimit_->GetValues().total));
}

double TInkLimitation::GetActualTotalInkLimit() const {
  const Chart chart = GetStepCgats(Step::TotalInk);
  const Chart converted = chart ? ConvertCgats(*chart) : nullptr;
  // Without a single chart or a limiter there is nothing to measure, and the wanted total stands
  // in.
  if (!converted) return GetDesiredTotalInkLimit();
  double most = 0;
  for (int sample = 0; sample < converted->GetNrSamples(); ++sample) {
    double sum = 0;
    // Rounded before adding: 33 percent is 84.15 of 255, so it counts as 84, which is 32.94
    // percent.
    for (const double percent : converted->GetCoordinates(sample)) sum += RoundPercent(percent);
    most = std::max(most, sum);
  }
  return most;
}

bool TInkLimitation::HasSecondariesInkLimit() const {
  return inkLimit_->GetDevCoord(Step::TotalInk, 0, TInkLimit::ChartFor::eye).size() > 1;
}

double TInkLimitation::GetSecondariesInkLimit() const { return inkLimit_->GetValues().secondaries; }

// ---- copies of shared colour objects ----

TQor::CloudState& TInkLimitation::GetCloudState() const {
  return GetLibrary()->GetCloudStates().Get(name_, area_ == Area::read ? 1 : 0,
                                            TQor::CloudMetaDataObjectKind::InkLimitation);
}
