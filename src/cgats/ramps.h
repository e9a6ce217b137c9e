#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

class TCgats;

// What single inks print, from no ink to solid.
struct Ramps {
  struct Patch {
    double amount;  // percent
    std::array<double, 3> lab;
  };
  std::array<double, 3> paper;
  std::vector<std::vector<Patch>> inks;  // in rising order, without the paper
  // Of the chart, that its other patches contradict. They don't count, and these tell the colour of theirs.
  std::vector<int> slips{};

  std::vector<std::array<double, 3>> GetSolids() const {
    std::vector<std::array<double, 3>> solids;
    for (const auto& ramp : inks) solids.push_back(ramp.back().lab);
    return solids;
  }
};

// Whether a sheet was just measured, or came with what was made of it before. That is read as it was then.
enum class Sheet { isNew, isStored };

// Out of any chart: patches of several inks don't count, and of repeated ones their mean. With a step, in
// percent, amounts count as the nearest whole number of steps, and those in the middle between two not at
// all. Nothing without paper, unless each ink has three patches and can be told from the paper, and for a
// new sheet that was misread: then `fault` tells how, if it isn't null.
std::optional<Ramps> ReadRamps(const TCgats& chart, int inkCount, double step = 0,
                               std::string* fault = nullptr, Sheet sheet = Sheet::isNew);
