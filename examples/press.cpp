/*
 * Alters device values by the faults of the press, then lets the profile turn them into Lab;
 * Measure adds noise from random_, which moves on with each value drawn.
 */
#include "press.h"

#include <tqor/process.h>

#include <algorithm>

std::vector<double> Press::LabsOf(std::vector<double> device, bool relative) const {
  constexpr int kInks = 4;
  for (auto colour = device.begin(); colour != device.end(); colour += kInks) {
    // With mostInk at 3, four solid inks total 4 and get a share of 0.625, so 2.5 in all stays.
    const double total = kInks - colour[0] - colour[1] - colour[2] - colour[3];
    // What the paper doesn't take runs, and half as much colour with it.
    const double share = total > faults_.mostInk ? 1.5 * faults_.mostInk / total - 0.5 : 1;
    for (int ink = 0; ink < kInks; ++ink) {
      const double amount = std::clamp(share * (1 - colour[ink]) / faults_.fullInks[ink], 0.0, 1.0);
      // The gain peaks at half cover: 0.08 turns 0.5 into 0.58, while 0 and 1 stay as they are.
      colour[ink] = 1 - amount - 4 * faults_.gain * amount * (1 - amount);
    }
  }
  std::vector<double> labs(device.size() / kInks * 3);
  TQor_ProcToLAB(profile_, relative, device.data(), labs.data(), nullptr,
                 static_cast<int>(device.size() / kInks));
  return labs;
}

std::vector<double> Press::Measure(const std::vector<double>& device) {
  std::normal_distribution<double> noise(0, 0.2);
  std::vector<double> labs = Print(device);
  for (double& value : labs) value += noise(random_);
  return labs;
}
