#pragma once

#include <functional>

namespace TQor::Cloud {

// Told how many percent are done; true asks to stop. Empty: nobody wants to know.
using Progress = std::function<bool(int percent)>;

inline constexpr const char* kCancelled = "Request cancelled by user";

inline bool IsStopped(const Progress& progress, int percent) { return progress && progress(percent); }

// What a step is given that covers one part of the whole: its own 0 to 100 become `first` to `last`.
inline Progress PartOf(const Progress& progress, int first, int last) {
  if (!progress) return {};
  return [progress, first, last](int percent) { return progress(first + percent * (last - first) / 100); };
}

}  // namespace TQor::Cloud
