/*
 * Makes the binary measurements of a synthetic press. ChartFor describes the patches and where
 * their records begin, Measure asks for the ink amounts of one patch after another and lets the
 * press print them, and FormatMeasurements lays out the bytes. Offsets and layout must agree: 1536
 * bytes of header, 16 for the paper, then the colours from 1552 on.
 */
#include <algorithm>
#include <cmath>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/streams/raw_numbers.h"
#include "platform/text/words.h"
#include "support/measurements.h"

SFM_PROC_ID ChartFor(const Press& press, int gridSteps) {
  constexpr int kSteps = 21, kFirstColour = 1552, kRecord = 16;
  const auto names = press.InkNames();
  const int inks = static_cast<int>(names.size());
  SFM_PROC_ID chart;
  chart.name = "Overprints and wedges";
  // Black counts only as the last ink, and inkCount leaves it out: "cmyk" gives 3.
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
    // The grid comes before the overprints. Five steps of three inks take 125 records or 2000
    // bytes, which moves the overprints to 3552.
    chart.overprintOffset += kRecord * std::lround(std::pow(gridSteps, chart.inkCount));
  }
  // Room for each combination of inks, then for a wedge of each ink but one. With "cmyk" and no
  // grid that is 16 + 63 = 79 records, so the offset is 1552 + 1264 = 2816.
  chart.blackWedgeOffset = chart.overprintOffset + kRecord * ((1 << inks) + (inks - 1) * kSteps);
  return chart;
}

std::string FormatMeasurements(const SFM_PROC_ID& chart, std::span<const std::array<double, 3>> colours) {
  std::string bytes(1536, '\0');
  const auto put = [&bytes](std::size_t at, const auto&... values) {
    const auto store = [&](auto value) {
      using T = decltype(value);
      // The offset moves on by four bytes a value, so a double is narrowed to float; other types
      // must have that size already.
      StoreRaw(&bytes[at], static_cast<std::conditional_t<std::is_same_v<T, double>, float, T>>(value));
      at += 4;
    };
    (store(values), ...);
  };
  const auto putAll = [&put](std::size_t at, const auto& values) {
    for (const auto& value : values) put(std::exchange(at, at + 4), value);
  };
  const auto putText = [&bytes](std::size_t at, std::size_t width, const std::string& text) {
    strncpy_w0(&bytes[at], width, text);
  };
  put(0, chart.overprintOffset, chart.at4, chart.blackWedgeOffset, std::uint32_t{3}, chart.inkCount,
      chart.at20, chart.low, chart.high);
  putAll(32, chart.first);
  putAll(48, chart.last);
  putAll(64, chart.steps);
  putAll(80, chart.order);
  put(96, chart.hasNoGrid);
  putText(100, 64, chart.name);
  putText(164, 32, chart.date);
  putText(196, 32, chart.illuminant);
  // In slots of 31 bytes the names fill 228 to 351 and the books 352 to 475, right before the
  // flags at 476.
  for (std::size_t ink = 0; ink < 4; ++ink) {
    putText(228 + 31 * ink, 31, chart.inks[ink]);
    putText(352 + 31 * ink, 31, chart.books[ink]);
  }
  bytes[476] = static_cast<char>(chart.hasNoBlack);
  bytes[477] = static_cast<char>(chart.wedgeSteps);
  bytes[478] = static_cast<char>(chart.forcesGrid);
  bytes[479] = static_cast<char>(chart.at479);
  putAll(480, chart.at480);
  put(496, chart.at496);
  // The paper and the first colour both have the index 0.
  for (std::size_t i = 0; i < colours.size(); ++i) {
    const std::size_t at = bytes.size();
    bytes.resize(at + 16);
    put(at, static_cast<std::uint32_t>(i == 0 ? 0 : i - 1));
    putAll(at + 4, colours[i]);
  }
  return bytes;
}

std::string Measure(const Press& press, const SFM_PROC_ID& chart) {
  // 1 is without ink, so the first colour is that of the paper, which FormatMeasurements expects
  // in front.
  std::vector<double> device(press.InkCount(), 1), amounts(device.size());
  std::vector<int> steps(device.size());
  std::vector colours{press.XYZ(device)};
  for (int index = 0; sfm_det_dev_coord(index, chart, amounts.data(), steps.data()) == 0; ++index) {
    // From percent of ink to the fraction left free: 30 becomes 0.7.
    std::ranges::transform(amounts, device.begin(), [](double amount) { return 1 - amount / 100; });
    colours.push_back(press.XYZ(device));
  }
  return FormatMeasurements(chart, colours);
}
