#pragma once

#include <memory>
#include <vector>

class TCgats;
class TLibrary;

// The mean of several measurements of the same patches in the same order. Null when the patches differ, or
// weren't measured.
std::shared_ptr<TCgats> AverageTables(TLibrary& library, const std::vector<std::shared_ptr<TCgats>>& tables);

// Whether two tables have the same patches in the same order; 0.01 allows for one percent of ink.
bool HaveSamePatches(const TCgats& first, const std::shared_ptr<TCgats>& second, double tolerance);
