/*
 * Fills a ColoursOnDemand through ParallelFor and counts how often it calls back to make a colour.
 * PrintAll hands over the colours as bytes and checks each printed result; a second pass over the
 * same colours must call back for none.
 */
#include "strategy/job/colours_on_demand.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <vector>

#include "platform/parallel/parallel_for.h"

namespace {

using Colours = std::vector<std::uint32_t>;

// What a colour prints: itself, and a byte more.
constexpr std::size_t kBytes = sizeof(std::uint32_t), kPrinted = kBytes + 1;

bool PrintAll(ColoursOnDemand& known, const Colours& colours, std::atomic<int>& made) {
  std::vector<std::uint8_t> printed(colours.size() * kPrinted);
  const std::span bytes(reinterpret_cast<const std::uint8_t*>(colours.data()), colours.size() * kBytes);
  const auto make = [&](std::size_t colour, std::span<std::uint8_t> to) {
    // The callback can run on several threads at once, so the count is atomic.
    ++made;
    std::memcpy(to.data(), &colours[colour], kBytes);
    to.back() = 7;
    return true;
  };
  if (!known.Print(bytes, printed, make)) return false;
  for (std::size_t i = 0; i < colours.size(); ++i)
    if (std::memcmp(&printed[i * kPrinted], &colours[i], kBytes) != 0 || printed[i * kPrinted + kBytes] != 7)
      return false;
  return true;
}

TEST(ColoursOnDemand, AreMadeWhenTheyFirstCome) {
  constexpr int kColours = 5000;  // more than there is room for at first
  ColoursOnDemand known(kBytes, kPrinted);
  std::atomic<int> made = 0;
  const auto print = [&](int first, int end) {
    Colours colours;
    // Both numbers stay below 5000: i % 5000 runs through the colours three times, and i / 3 ends
    // at 14999 / 3 = 4999.
    for (int i = first; i < end; ++i) colours.push_back(i % kColours), colours.push_back(i / 3);
    return PrintAll(known, colours, made) ? 0 : -1;
  };
  EXPECT_EQ(TQor::ParallelFor(print, 3 * kColours, 100), 0);
  EXPECT_GE(made, kColours);
  made = 0;
  EXPECT_EQ(print(0, 3 * kColours), 0);
  EXPECT_EQ(made, 0);
}

}  // namespace
