#pragma once

#include <malloc.h>

#include <fstream>
#include <functional>
#include <string>

// MB of this program: "VmRSS:" now, "VmHWM:" at most.
inline double MemoryInUse(const char* kind) {
  std::ifstream status("/proc/self/status");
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
