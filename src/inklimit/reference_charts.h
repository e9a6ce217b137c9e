#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tqor/inkset.h"

class TCgats;
class TLibrary;

// The charts that a library holds to be printed, in its folder r/inklimit/reference. What it lacks is null.

using ReferenceChart = std::shared_ptr<const TCgats>;

// The inks that limits are for, up to eight: the first ones are cyan, magenta, yellow and black.
bool CanLimitInks(TQor::InkSet inkSet);

// Ramps of each ink: to measure, to choose by eye, and finer ones to measure tones.
enum class RampChart { singleInks, singleInksForVisual, tones };
ReferenceChart LoadRampChart(const TLibrary& library, TQor::InkSet inkSet, RampChart kind);

// The groups of three inks and black that are measured together: cyan, magenta and yellow, then each extra
// ink with its neighbours. For each ink of the set its place among the four, or -1.
std::vector<std::vector<int>> GetOverprintGroups(TQor::InkSet inkSet);
ReferenceChart LoadOverprintChart(const TLibrary& library, const std::vector<int>& group);

// Amounts of all inks together to choose from by eye. Ink sets without such charts are not supported.
std::vector<std::string> GetTotalInkCharts(TQor::InkSet inkSet);
ReferenceChart LoadReferenceChart(const TLibrary& library, const std::string& name);
