#pragma once

#include <tqor/inkdatabase.h>
#include <tqor/process.h>

#include <array>
#include <vector>

// What 37 percent of an ink print on its own paper, on kraft paper and on black: the XYZ of each. Every
// program should get the same.
inline std::vector<double> PrintTintOnPapers(const std::shared_ptr<TQorLibrary>& library,
                                             const std::shared_ptr<TInk>& ink) {
  std::array<double, TSpectrum::kCount> kraft, black;
  for (std::size_t i = 0; i < kraft.size(); ++i) kraft[i] = 0.15 + 0.012 * i;
  black.fill(0.02);
  const auto paperOf = [&](const auto& spectrum) {
    return TIDB_GetColorInk(library, "spec", spectrum.data(), 1, nullptr, nullptr, nullptr);
  };

  const auto press = TQor_ProcNew(library, {ink}, -1, "One ink", nullptr, 0, nullptr, true);
  std::vector<double> colours;
  for (const auto& paper : {std::shared_ptr<TInk>(), paperOf(kraft), paperOf(black)}) {
    const double tint = 1 - 0.37;
    std::array<double, 3> xyz{};
    if (TQor_ProcToXYZ(TQor_ProcCopyWithBackground(press, paper), &tint, xyz.data(), nullptr, 1) != 0)
      return {};
    colours.insert(colours.end(), xyz.begin(), xyz.end());
  }
  return colours;
}
