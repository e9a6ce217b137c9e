#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "separation/txyz2devmethod.h"

class TXYZ2DevClgMethod;

// Up to four inks of a process that print alone. The last of four is their black.
class InkGroup {
 public:
  // The process outlives the group.
  InkGroup(const TXYZ2DevMethod& process, std::vector<int> channels, int gridLevels);

  // Finds the nearest colour, as device values of the process, and minus its distance. Nothing when the
  // process fails.
  std::optional<double> Convert(const TMap& options, ColorIn xyz, std::span<double> device) const;
  bool IsInGamut(ColorIn xyz) const { return method_->IsInGamut({}, xyz); }

 private:
  const TXYZ2DevMethod* process_;
  std::vector<int> channels_;
  std::unique_ptr<const TXYZ2DevMethod> method_;
  const TXYZ2DevClgMethod* samples_;  // the method, if it knows no more than samples
};
