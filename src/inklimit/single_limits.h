#pragma once

#include <string>
#include <vector>

struct JudgedSheet;
struct Ramps;

// For each ink the amount beyond which more of it gains nothing, 0 to 1: where colours have most chroma, seen
// from the paper, and black is darkest.
std::vector<double> FindSingleLimits(const Ramps& ramps);

// In words, the rows that were passed over although an ink may be strongest there; empty for none.
std::string TellDecisiveSlips(const JudgedSheet& sheet);
