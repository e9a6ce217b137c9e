#pragma once

#include <tqor/ink.h>

#include <cmath>
#include <span>
#include <vector>

// What people see of the difference between colours, one for each pair of Labs.
inline std::vector<double> Differences(
    const std::shared_ptr<TQorLibrary>& library, std::span<const double> labs, std::span<const double> others,
    TQor::DifferenceFunction difference = TQor::DifferenceFunction::CIE2000) {
  std::vector<double> differences(labs.size() / 3);
  TInk_GetSquareDeltaEConverted(library, labs.data(), others.data(), 0, difference, differences.data(),
                                static_cast<int>(differences.size()));
  for (double& value : differences) value = std::sqrt(value);
  return differences;
}
