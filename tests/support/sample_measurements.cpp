#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "colourdb/measurement_file.h"
#include "support/measurements.h"

SFM_PROC_ID ChartFor(const Press& press, int gridSteps) {
  constexpr int kSteps = 21, kFirstColour = 1552, kRecord = 16;
  const auto names = press.InkNames();
  const int inks = static_cast<int>(names.size());
  SFM_PROC_ID chart;
  chart.name = "Overprints and wedges";
  chart.hasNoBlack = names.back() != "Black";
  chart.inkCount = inks - (chart.hasNoBlack ? 0 : 1);
  chart.high = 100;
  chart.illuminant = "CIE Illuminant D50";
  chart.hasNoGrid = gridSteps == 0;
  std::ranges::copy(names, chart.inks.begin());
  chart.books.fill("process");
  chart.version = 3;
  chart.wedgeSteps = kSteps;
  chart.overprintOffset = kFirstColour;
  if (gridSteps > 0) {
    std::fill_n(chart.steps.begin(), chart.inkCount, gridSteps);
    std::fill_n(chart.last.begin(), chart.inkCount, 100);
    for (std::uint32_t ink = 0; ink < chart.inkCount; ++ink) chart.order[ink] = ink;
    chart.overprintOffset += kRecord * std::lround(std::pow(gridSteps, chart.inkCount));
  }
  chart.blackWedgeOffset = chart.overprintOffset + kRecord * ((1 << inks) + (inks - 1) * kSteps);
  return chart;
}

void SaveMeasurements(const fs::path& file, const Press& press, const SFM_PROC_ID& chart) {
  std::unique_ptr<AtomicFile> target;
  std::vector<double> device(press.InkCount()), amounts(device.size());
  std::vector<int> steps(device.size());
  for (int index = kPaper;
       index == kPaper || sfm_det_dev_coord(index, chart, amounts.data(), steps.data()) == 0; ++index) {
    std::ranges::transform(amounts, device.begin(), [](double amount) { return 1 - amount / 100; });
    if (!sfm_add_to_raw_data_file(target, file, chart, index, press.XYZ(device)))
      throw std::runtime_error("Cannot write " + file.string());
  }
  if (!target->Commit()) throw std::runtime_error("Cannot write " + file.string());
}

std::string Measure(const Press& press, const SFM_PROC_ID& chart) {
  const TemporaryFolder folder;
  SaveMeasurements(folder.Path() / "press.meas", press, chart);
  return ReadFile(folder.Path() / "press.meas").value();
}
