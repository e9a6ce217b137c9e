#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "tqor/cgats.h"

class TLibrary;

// What several presses print for the patches of one chart.
struct ResampledTables {
  std::vector<std::shared_ptr<TCgats>> tables{};
  std::vector<std::vector<std::vector<double>>> colours{};  // for each table the Lab of each patch
  std::vector<std::vector<double>> mean{};                  // Lab of each patch
};

// Tables of different charts for one chart, that of the table with the most samples: what presses made of the
// tables print there, or those of `references`, which are none or as many.
std::optional<ResampledTables> ResampleToHighestSampling(TLibrary& library,
                                                         const std::vector<std::shared_ptr<TCgats>>& tables,
                                                         const std::vector<TResamplingReference>& references);

// How far each of the tables is from the mean of all on such a chart, as the mean difference of colours by
// CIE 1976. No values when that can't be told.
std::vector<double> CompareWithMean(TLibrary& library, const std::vector<std::shared_ptr<TCgats>>& tables);
