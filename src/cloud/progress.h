#pragma once

#include <algorithm>
#include <functional>
#include <memory>

namespace TQor::Cloud {

// Told how many percent are done; true asks to stop. Empty: nobody wants to know.
using Progress = std::function<bool(int percent)>;

inline constexpr const char* kCancelled = "Request cancelled by user";

inline bool IsStopped(const Progress& progress, int percent) { return progress && progress(percent); }

// What a step is given that covers one part of the whole: its own 0 to 100 become `first` to `last`. It may
// begin again, and nothing is taken back.
inline Progress PartOf(const Progress& progress, int first, int last) {
  if (!progress) return {};
  return [progress, first, last, most = std::make_shared<int>(0)](int percent) {
    *most = std::max(*most, percent);
    return progress(first + *most * (last - first) / 100);
  };
}

}  // namespace TQor::Cloud
