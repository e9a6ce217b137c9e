#include "inklimit/ink_end.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

using Tones = std::vector<Tone>;

double SpeedBetween(const Tone& a, const Tone& b) {
  return (b.strength - a.strength) / (b.amount - a.amount);
}

// The most that the others allow, two at least before it: inks gain less and less, and lose colour no faster
// than they gained it.
double TellMost(std::span<const Tone> tones, std::size_t unknown) {
  const double amount = tones[unknown].amount;
  const Tone& before = tones[unknown - 1];
  double gain = SpeedBetween(tones[unknown - 2], before);
  if (unknown > 2) gain = std::min(gain, SpeedBetween(tones[unknown - 3], tones[unknown - 2]));
  double most = before.strength + gain * (amount - before.amount);
  if (unknown + 1 == tones.size()) return most;
  const Tone& after = tones[unknown + 1];
  most = std::min(most, after.strength + std::abs(gain) * (after.amount - amount));
  if (unknown + 2 < tones.size())
    most = std::min(most, after.strength - SpeedBetween(after, tones[unknown + 2]) * (after.amount - amount));
  return most;
}

double StrengthAt(std::span<const Tone> tones, double amount) {
  const auto above = std::ranges::lower_bound(tones, amount, {}, &Tone::amount);
  if (above == tones.begin()) return above->strength;
  if (above == tones.end()) return tones.back().strength;
  const Tone& below = *std::prev(above);
  return below.strength + SpeedBetween(below, *above) * (amount - below.amount);
}

}  // namespace

Tone FindInkEnd(std::span<const Tone> tones) {
  constexpr double kInvisible = 1;
  constexpr int kSteps = 10;  // between two tones
  std::vector<Tones> readings(1, Tones(tones.begin(), tones.end()));
  for (std::size_t i = 2; i < tones.size(); ++i)
    if (!tones[i].isSure) readings.emplace_back(readings[0])[i].strength = TellMost(tones, i);
  const auto getLoss = [&](double amount) {
    double most = 0;
    for (const Tones& reading : readings)
      most = std::max(most,
                      std::ranges::max(reading, {}, &Tone::strength).strength - StrengthAt(reading, amount));
    return most;
  };
  double end = tones.back().amount, least = getLoss(end) - kInvisible;
  for (std::size_t i = 0; i + 1 < tones.size(); ++i)
    for (int step = 0; step < kSteps; ++step) {
      const double amount = std::lerp(tones[i].amount, tones[i + 1].amount, step / double{kSteps});
      if (const double loss = getLoss(amount); loss < least) least = loss, end = amount;
    }
  double low = StrengthAt(readings[0], end), high = low;
  for (const Tones& reading : readings) {
    const double strength = StrengthAt(reading, end);
    low = std::min(low, strength), high = std::max(high, strength);
  }
  return {end, high - low < kInvisible ? StrengthAt(readings[0], end) : (low + high) / 2};
}

std::vector<Tone> JoinTones(std::span<const Tone> tones, std::span<const Tone> others) {
  // One of them may be printed denser.
  std::vector<double> densities;
  for (const Tone& tone : tones.last(tones.size() / 2))
    if (const double other = StrengthAt(others, tone.amount); other > 0)
      densities.push_back(tone.strength / other);
  Tones joined(tones.begin(), tones.end());
  if (densities.empty()) return joined;
  const auto usual = densities.begin() + std::ssize(densities) / 2;
  std::ranges::nth_element(densities, usual);
  constexpr double kSame = 2.5;  // percent of ink
  for (std::size_t i = 2; i < joined.size(); ++i) {
    Tone& tone = joined[i];
    const double other = *usual * StrengthAt(others, tone.amount), most = TellMost(joined, i);
    tone.strength = std::clamp(tone.strength, std::min(other, most), std::max(other, most));
    tone.isSure = std::ranges::any_of(
        others, [&](const Tone& same) { return std::abs(same.amount - tone.amount) < kSame; });
  }
  return joined;
}
