#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tqor/inkset.h"

class TProcFac;

// Older ink books hold the inks of their colours for some presses, as they were given by hand. No inks, an
// unknown set and an empty book match everything.
struct ConversionTableFilter {
  int inks = 0;
  std::string_view book{};
  TQor::InkSet inkSet = TQor::InkSet::Unknown;
  bool completeOnly = true;
};
// The presses, and their names as people see them, in the same order.
std::vector<std::string> GetConversionTableProcesses(const TProcFac& processes,
                                                     const ConversionTableFilter& filter);
std::vector<std::string> GetConversionTableNames(const TProcFac& processes,
                                                 const ConversionTableFilter& filter);
