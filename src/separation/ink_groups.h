#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "separation/txyz2devmethod.h"
#include "separation/ungrouped_inks.h"

class TXYZ2DevClgMethod;

// A few inks that print a part of a process's colours together.
struct InkGroup {
  using Spread = std::function<void(std::span<const double> values, std::span<double> device)>;

  InkGroup(std::unique_ptr<const TXYZ2DevMethod> method, Spread spread);

  std::unique_ptr<const TXYZ2DevMethod> method;
  const TXYZ2DevClgMethod* samples;  // the method, if it knows no more than samples
  Spread spread;                     // from the values of the method to those of all channels
  std::vector<int> inks{};           // the channels that it prints
  std::vector<int> guests{};         // ungrouped inks that may print with them
  // Spare groups print what the others miss: those colours that they miss by less than this part of it.
  double spare = 0;  // 0 for the others
};

// Of these inks alone, up to four. The last of four is its black.
InkGroup MakeInkGroup(const TXYZ2DevMethod& process, std::vector<int> channels, int gridLevels);

// How many solids there may be over each other: all that were measured together, otherwise no more than paper
// holds.
int GetMostSolids(const TXYZ2DevMethod& process);

// All groups of a process. Together they reach what black and its colours print, with so many solids.
struct InkGroups {
  std::vector<InkGroup> groups;
  UngroupedInks ungrouped;
};

// Most groups are of black and two neighbours in hue. Without black (-1) three colours take its place. Where
// groups meet they print the same inks, so that the inks of neighbouring colours are alike. None has inks
// whose overprints are not known. The process outlives them.
InkGroups BuildSubMethods(const TXYZ2DevMethod& process, int black, int gridLevels);
