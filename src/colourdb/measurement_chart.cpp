#include "colourdb/measurement_chart.h"

#include <algorithm>
#include <cstdint>

namespace {

double AmountAt(double first, double last, int step, int steps) {
  return steps > 1 ? first + (last - first) * step / (steps - 1) : first;
}

}  // namespace

std::optional<MeasurementChart> MeasurementChart::Of(const SFM_PROC_ID& header) {
  constexpr std::int64_t kMostColours = 1 << 24;
  const std::size_t inks = std::size_t{header.inkCount} + (header.hasNoBlack ? 0 : 1);
  if (inks < 1 || inks > kMostInks) return std::nullopt;
  MeasurementChart chart{.inks = static_cast<int>(inks),
                         .overprints = 1 << inks,
                         .wedges = static_cast<int>(inks) * header.wedgeSteps,
                         .wedgeSteps = header.wedgeSteps};
  if (header.hasNoGrid) return chart;
  std::int64_t grid = 1;
  for (std::size_t ink = 0; ink < header.inkCount; ++ink) {
    grid *= header.steps[ink];
    if (grid > kMostColours) return std::nullopt;
  }
  chart.grid = static_cast<int>(grid);
  if (header.version < 3) chart.olderBlackWedge = header.wedgeSteps;
  return chart;
}

std::optional<MeasurementPatch> FindPatch(const SFM_PROC_ID& header, int index) {
  const auto chart = MeasurementChart::Of(header);
  if (!chart || index < 0 || index >= chart->Colours()) return std::nullopt;
  MeasurementPatch patch{.inks = chart->inks};
  if (index < chart->grid) {
    std::fill_n(patch.amounts.begin(), chart->inks, header.low);
    patch.inksOfGrid = static_cast<int>(header.inkCount);
    for (std::size_t place = 0; place < header.inkCount; ++place) {
      const std::uint32_t ink = header.order[place];
      if (ink >= header.inkCount) return std::nullopt;
      const int count = static_cast<int>(header.steps[ink]);
      patch.steps[ink] = index % count;
      patch.amounts[ink] = AmountAt(header.first[ink], header.last[ink], patch.steps[ink], count);
      index /= count;
    }
    return patch;
  }
  const auto amountInWedge = [&](int step) { return AmountAt(0, 100, step, chart->wedgeSteps); };
  index -= chart->grid;
  if (index < chart->olderBlackWedge) {
    if (chart->inks == MeasurementChart::kMostInks) patch.amounts.back() = amountInWedge(index);
    return patch;
  }
  index -= chart->olderBlackWedge;
  if (index < chart->overprints) {
    for (int ink = 0; ink < chart->inks; ++ink)
      if (index >> ink & 1) patch.amounts[ink] = 100;
    return patch;
  }
  index -= chart->overprints;
  patch.amounts[index / chart->wedgeSteps] = amountInWedge(index % chart->wedgeSteps);
  return patch;
}
