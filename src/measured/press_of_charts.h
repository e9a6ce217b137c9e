#pragma once

#include <memory>
#include <string>
#include <vector>

#include "process/tprocfac.h"

// A press made of measured tables, which nobody else sees before it is saved. `sourceRows` and `error`
// tell the same as in TProcFac::MakeProcFromCGATS; either may be null.
std::shared_ptr<TProc> MakePressOfCharts(const std::shared_ptr<TLibrary>& library,
                                         const TProcFac::Charts& charts, std::vector<int>* sourceRows,
                                         std::string* error);
