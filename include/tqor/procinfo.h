#pragma once

#include <string>

namespace TQor {

// What is told of a process beside its inks and colours.
struct ProcInfo {
  int version = 0;
  std::string inklimit{}, eplname{}, proofer{}, device{}, substrate{}, screen{}, inktype{}, chartname{},
      geometry{}, observer{}, illuminant{}, spectrophotometer{}, meascondition{}, user_info{}, orlendid{};
};

}  // namespace TQor
