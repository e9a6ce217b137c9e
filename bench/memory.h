#pragma once

#include <malloc.h>

#include <fstream>
#include <functional>
#include <string>

// MB of a program, this one if no other is named: "VmRSS:" now, "VmHWM:" at most.
inline double MemoryInUse(const char* kind, const std::string& process = "self") {
  std::ifstream status("/proc/" + process + "/status");
  std::string word;
  double kilobytes = 0;
  while (status >> word && word != kind) {
  }
  status >> kilobytes;
  return kilobytes / 1024;
}

// How many MB more the step takes at most.
inline double PeakOf(const std::function<void()>& step) {
  malloc_trim(0);
  const double before = MemoryInUse("VmRSS:");
  std::ofstream("/proc/self/clear_refs") << 5;  // the most so far is what it is now
  step();
  return MemoryInUse("VmHWM:") - before;
}
