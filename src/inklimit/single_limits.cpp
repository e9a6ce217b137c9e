#include "inklimit/single_limits.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "cgats/judged_sheet.h"
#include "cgats/patch_order.h"
#include "cgats/ramps.h"
#include "inklimit/ink_end.h"
#include "platform/colour/tcgats.h"

namespace {

std::vector<Tone> GetTones(const Ramps& ramps, std::size_t ink) {
  constexpr std::size_t kBlack = 3;
  std::vector<Tone> tones;
  for (const auto& [amount, lab, isSure] : ramps.inks[ink])
    tones.push_back({amount, ink == kBlack ? -lab[0] : std::hypot(lab[1], lab[2]), isSure});
  return tones;
}

// The strength on the line through two tones.
double GoOn(const Tone& far, const Tone& near, double amount) {
  return near.strength + (near.strength - far.strength) * (amount - near.amount) / (near.amount - far.amount);
}

// Whether a tone that others had to tell may be the strongest. Nobody knows where the last one lies. Those
// before it lie below the lines that lead to them from both sides, since inks gain less and less.
bool IsDecisive(std::span<const Tone> tones, std::size_t unknown) {
  if (unknown + 1 == tones.size()) return true;
  double most = -INFINITY, highest = tones[unknown].strength;
  for (std::size_t i = 0; i < tones.size(); ++i)
    if (i != unknown) most = std::max(most, tones[i].strength);
  const double amount = tones[unknown].amount;
  if (unknown >= 2) highest = GoOn(tones[unknown - 2], tones[unknown - 1], amount);
  if (unknown + 2 < tones.size())
    highest = std::min(highest, GoOn(tones[unknown + 2], tones[unknown + 1], amount));
  return std::max(highest, tones[unknown].strength) > most;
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
  if (sheet.slips.empty()) return {};
  const PatchOrder order(*sheet.chart);
  const auto isSlip = [&](int row) { return std::ranges::binary_search(sheet.slips, row); };
  for (const int slip : sheet.slips) {
    const auto amounts = sheet.chart->GetCoordinates(slip);
    const int ink = FindSingleInk(amounts).value_or(-1);
    const auto ramps = ReadRamps(*sheet.chart, static_cast<int>(amounts.size()));
    const bool isKnown = !std::ranges::all_of(order.Find(amounts), isSlip);  // by a repeated patch
    if (ink < 0 || isKnown || !ramps) continue;
    const auto tones = GetTones(*ramps, ink);
    const auto unknown = std::ranges::find(tones, amounts[ink], &Tone::amount);
    if (IsDecisive(tones, unknown - tones.begin())) decisive.push_back(slip);
  }
  if (decisive.empty()) return {};
  return "Misread patches may be where an ink is strongest. Measure again: " + TellRows(decisive) + ".";
}
