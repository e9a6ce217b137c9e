#pragma once

#include <cstdint>
#include <functional>

namespace TQor {

// Runs body(first, end) over the indices 0 to count - 1. When there are no more of them than `threshold`, at
// least 1, the body is called once, on this thread, and its answer comes back as it is. Otherwise all cores
// take parts of any size, and the answer is 0, or -1 when any part answered something else. An exception of
// the body reaches the caller after every part has ended.
//
// Calls nest. Parts must not wait for each other: they may run one after the other.
//
// The callback runs on another thread, at once and then every 200 ms until the parts have ended, never after
// the return.
int ParallelFor(const std::function<int(std::int32_t first, std::int32_t end)>& body, std::int32_t count,
                std::int32_t threshold, const std::function<void()>& callback = {});

}  // namespace TQor
