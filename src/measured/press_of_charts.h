#pragma once

#include <memory>
#include <string>
#include <vector>

#include "process/tprocfac.h"

// A press made of measured tables, which nobody else sees before it is saved. `sourceRows` gets the row of
// each patch. Empty when that fails, and `error` tells why; either may be null.
std::shared_ptr<TProc> MakePressOfCharts(const std::shared_ptr<TLibrary>& library,
                                         const TProcFac::Charts& charts, std::vector<int>* sourceRows,
                                         std::string* error);
