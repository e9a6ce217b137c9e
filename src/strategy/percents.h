#pragma once

#include <span>
#include <vector>

// Settings and files tell amounts of ink in percent. Whatever converts has device values: 1.0 for no ink and
// 0.0 for solid.

inline std::vector<double> ToPercents(std::span<const double> device) {
  std::vector<double> percents;
  for (const double value : device) percents.push_back((1 - value) * 100);
  return percents;
}

inline std::vector<double> FromPercents(std::span<const double> percents) {
  std::vector<double> device;
  for (const double percent : percents) device.push_back(1 - percent / 100);
  return device;
}
