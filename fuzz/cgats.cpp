#include <cstdint>
#include <cstdlib>

#include "platform/colour/tcgats.h"

// Whatever table a text gives comes back equal from the text it is written to.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto table = TCgats::FromText({reinterpret_cast<const char*>(data), size});
  if (table.GetErrorCode() != 0) return 0;
  const std::string text = table.WriteToBuffer();
  const auto again = TCgats::FromText(text);
  if (!again.HasSameMeasurementsAs(table) || again.WriteToBuffer() != text) std::abort();
  return 0;
}
