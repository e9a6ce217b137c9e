/*
 * Reads the bytes as a press model and, if that succeeds, aborts when an even mix of its inks at
 * 0, 0.3 or 1 gives an XYZ that is not finite.
 */
#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "colourdb/print_model.h"

// Whatever is taken for a press prints colours.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto press = PrintModel::FromBytes(std::string(reinterpret_cast<const char*>(data), size));
  if (!press) return 0;
  for (const double value : {0.0, 0.3, 1.0}) {
    std::array<double, 3> xyz;
    press->ToXYZ(std::vector(press->GetNrInks(), value), xyz);
    if (!std::isfinite(xyz[0] + xyz[1] + xyz[2])) std::abort();
  }
  return 0;
}
