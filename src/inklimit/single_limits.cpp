/*
 * Turns the ramps of a chart into tones, amount against strength, and lets FindInkEnd tell where
 * each ink ends. Sheets with slips are judged by the same strength, so a misread patch matters
 * where it might have moved that end.
 */
#include "inklimit/single_limits.h"

#include <algorithm>
#include <cmath>

#include "cgats/judged_sheet.h"
#include "cgats/ramps.h"
#include "inklimit/ink_end.h"
#include "platform/colour/tcgats.h"

namespace {

std::vector<Tone> GetTones(const Ramps& ramps, std::size_t ink) {
  constexpr std::size_t kBlack = 3;
  std::vector<Tone> tones;
  // Lightness is negated so that darker black is stronger: 20 gives -20, which beats the -50 of a
  // lighter patch.
  for (const auto& [amount, lab, isSure] : ramps.inks[ink])
    tones.push_back({amount,
                     ink == kBlack ? -lab[0] : std::hypot(lab[1] - ramps.paper[1], lab[2] - ramps.paper[2]),
                     isSure});
  return tones;
}

}  // namespace

std::vector<double> FindSingleLimits(const Ramps& ramps) {
  std::vector<double> limits;
  for (std::size_t ink = 0; ink < ramps.inks.size(); ++ink)
    limits.push_back(FindInkEnd(GetTones(ramps, ink)).amount / 100);
  return limits;
}

std::string TellDecisiveSlips(const JudgedSheet& sheet) {
  std::vector<int> decisive;
  for (const int slip : sheet.slips) {
    const auto amounts = sheet.chart->GetCoordinates(slip);
    const int ink = FindSingleInk(amounts).value_or(-1);
    const auto ramps = ReadRamps(*sheet.chart, static_cast<int>(amounts.size()));
    if (ink < 0 || !ramps) continue;
    auto tones = GetTones(*ramps, ink);
    const auto unknown = std::ranges::find(tones, amounts[ink], &Tone::amount);
    // Where the tone of this amount is sure all the same, the slip decides nothing.
    if (unknown->isSure) continue;
    // The doubtful patch gets the benefit of the doubt: the most that TellMost allows at its
    // place, and no less than it has. If it then leads the ramp, the limit may depend on it.
    unknown->strength = std::max(unknown->strength, TellMost(tones, unknown - tones.begin()));
    if (std::ranges::max_element(tones, {}, &Tone::strength) == unknown) decisive.push_back(slip);
  }
  if (decisive.empty()) return {};
  return "Misread patches may be where an ink is strongest. Measure again: " + TellRows(decisive) + ".";
}
