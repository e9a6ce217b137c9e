#pragma once

#include <memory>

#include "platform/numeric/cluster_group.h"
#include "separation/txyz2devmethod.h"

// Reverses up to three channels of a process by samples on a grid. The others stay without ink.
//
// The request decides by its back-projection what becomes of colours beyond the inks. Without one of the
// modes 0 to 2 nothing is searched, and the answer is the paper.
class TXYZ2DevClgMethod : public TXYZ2DevMethod {
 public:
  // The grid has that many levels in each of the first `dimensions` channels, or the levels given.
  TXYZ2DevClgMethod(TXYZ2DevSetup setup, int gridLevels, int dimensions, std::vector<double> levels = {});

  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance) const override;
  bool IsInGamut(const TMap& options, ColorIn xyz) const override;

 private:
  int dimensions_;
  std::unique_ptr<const TClusterGroup> clusters_;  // null when the process cannot be sampled
};
