/*
 * Weighs the strength lost against the ink saved at each whole percent below the solid, and takes
 * the cheapest amount. A second function corrects the unsure tones of one sheet with the help of
 * another. Both get strengths between the tones by the same linear interpolation.
 */
#include "inklimit/ink_end.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

using Tones = std::vector<Tone>;

// Needs at least one tone. Beyond the ends the nearest tone counts; between 0.8 at 40 and 1.0 at
// 50, an amount of 45 gives 0.9.
double StrengthAt(std::span<const Tone> tones, double amount) {
  const auto above = std::ranges::lower_bound(tones, amount, {}, &Tone::amount);
  if (above == tones.begin()) return above->strength;
  if (above == tones.end()) return tones.back().strength;
  const Tone& below = *std::prev(above);
  return std::lerp(below.strength, above->strength, (amount - below.amount) / (above->amount - below.amount));
}

}  // namespace

Tone FindInkEnd(std::span<const Tone> tones, double worthOfSolid) {
  // Each percent of ink has to bring this part of the strength: hardly anybody sees what ten of them bring.
  constexpr double kLeastGain = 0.002;
  const double strength = std::ranges::max(tones, {}, &Tone::strength).strength - tones.front().strength;
  // The first reading is the sheet as measured. Each unsure tone from the third on adds a copy in
  // which that tone alone has the strength from TellMost.
  std::vector<Tones> readings(1, Tones(tones.begin(), tones.end()));
  for (std::size_t i = 2; i < tones.size(); ++i)
    if (!tones[i].isSure) readings.emplace_back(readings[0])[i].strength = TellMost(tones, i);
  // The worst reading decides. With a strength of 100, ten more percent of ink cost 2, so they pay
  // only where they bring more than that.
  const auto getCost = [&](double amount) {
    double lost = 0;
    for (const Tones& reading : readings)
      lost = std::max(lost,
                      std::ranges::max(reading, {}, &Tone::strength).strength - StrengthAt(reading, amount));
    return lost + kLeastGain * strength * amount;
  };
  const double solid = tones.back().amount;
  // A lower amount has to cost strictly less, so of equal costs the greater amount stays.
  double end = solid, least = getCost(solid) - worthOfSolid;
  for (int less = 1; solid - less >= tones.front().amount; ++less)
    if (const double cost = getCost(solid - less); cost < least) least = cost, end = solid - less;
  return {end, StrengthAt(tones, end)};
}

std::vector<Tone> JoinTones(std::span<const Tone> tones, std::span<const Tone> others) {
  // One of them may be printed denser.
  std::vector<double> densities;
  for (const Tone& tone : tones.last(tones.size() / 2))
    if (const double other = StrengthAt(others, tone.amount); other > 0)
      densities.push_back(tone.strength / other);
  Tones joined(tones.begin(), tones.end());
  if (densities.empty()) return joined;
  // The middle ratio, which a single misread tone hardly moves.
  const auto usual = densities.begin() + std::ssize(densities) / 2;
  std::ranges::nth_element(densities, usual);
  constexpr double kSame = 2.5;  // percent of ink
  for (std::size_t i = 2; i < joined.size(); ++i) {
    Tone& tone = joined[i];
    if (tone.isSure) continue;
    // TellMost gets the tones corrected so far. The clamp picks the middle of three: 50 with 60
    // and 70 becomes 60.
    const double other = *usual * StrengthAt(others, tone.amount), most = TellMost(joined, i);
    tone.strength = std::clamp(tone.strength, std::min(other, most), std::max(other, most));
    tone.isSure = std::ranges::any_of(
        others, [&](const Tone& same) { return std::abs(same.amount - tone.amount) < kSame; });
  }
  return joined;
}
