#include <cstdint>
#include <cstdlib>

#include "platform/colour/illuminantfile.h"

// Whatever illuminant a text gives comes back equal from the text it is written to.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto illuminant = ParseIlluminant({reinterpret_cast<const char*>(data), size});
  if (!illuminant) return 0;
  const auto again = ParseIlluminant(FormatIlluminant(*illuminant));
  if (!again || again->name != illuminant->name || again->power != illuminant->power ||
      again->kelvin != illuminant->kelvin)
    std::abort();
  return 0;
}
