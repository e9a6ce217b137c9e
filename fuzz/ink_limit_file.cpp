/*
 * Reads the bytes as an ink limitation, writes it and reads that again, aborting unless both are
 * equal, and then lets its limiter, if it has one, convert 256 mixes of eight inks.
 */
#include <array>
#include <cstdint>
#include <cstdlib>

#include "inklimit/inklimit_file.h"
#include "inklimit/tinklimit.h"

// An ink limitation that can be opened prints no ink that cannot be, and is stored as it is.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  TQorIL_SetLogCallBacks(nullptr, [](const char*) {});
  const auto open = [](const std::string& bytes) {
    const auto content = ReadInkLimitFile(bytes);
    return content ? TInkLimit::Make(nullptr, *content, "a file") : nullptr;
  };
  const auto limit = open({reinterpret_cast<const char*>(data), size});
  if (!limit) return 0;
  const auto again = open(WriteInkLimitFile(limit->GetContent()));
  if (!again || !again->Equals(*limit)) std::abort();

  const auto limiter = limit->GetLimiter();
  for (int colour = 0; limiter && colour < 256; ++colour) {
    std::array<double, 8> inks;
    // Bit `ink` of `colour` chooses 0.1, else 0.9: colour 5 gives 0.1 to inks 0 and 2.
    for (int ink = 0; ink < 8; ++ink) inks[ink] = colour >> ink & 1 ? 0.1 : 0.9;
    limiter->Convert(inks, inks);
    // The negated test catches NaN as well, for which both comparisons are false.
    for (int ink = 0; ink < limit->InkCount(); ++ink)
      if (!(inks[ink] >= 0 && inks[ink] <= 1)) std::abort();
  }
  return 0;
}
