#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "colourdb/sfm_mon.h"

// Whatever is taken for a screen reads back equal, and shows its white and any colour beyond it.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto screen = ParseMonitor({reinterpret_cast<const char*>(data), size});
  if (!screen) return 0;
  const auto again = ParseMonitor(FormatMonitor(*screen, ""));
  if (!again || again->full != screen->full || again->gammas != screen->gammas) std::abort();

  std::array<double, 3> xyz, device;
  sfm_mon_XYZ_from_dev(*screen, std::array{255.0, 255.0, 255.0}, xyz);
  for (const std::array<double, 3>& colour : {xyz, {5, 90, 1}, {0, 0, 0}}) {
    sfm_mon_dev_from_XYZ(*screen, colour, device);
    for (const double value : device)
      if (!(value >= 0 && value <= 255)) std::abort();
  }
  return 0;
}
