#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <sstream>

#include "library/tlibrary.h"
#include "process/tproc_xyzdev.h"

// Whatever is taken for a press or a screen of an older file prints colours, and reads back with the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const auto library = std::make_shared<TLibrary>("", "");
  TProcXYZDev proc(library), again(library);
  std::istringstream in(std::string(reinterpret_cast<const char*>(data), size));
  if (!proc.FromBinaryStream(in)) return 0;
  std::stringstream stream;
  if (!proc.ForBinaryStream(stream) || !again.FromBinaryStream(stream)) std::abort();
  const std::vector<double> device(proc.GetNrInks(), 0.4);
  std::array<double, 3> xyz, same;
  if (proc.DoToXYZ(device, xyz, {}) != 0 || again.DoToXYZ(device, same, {}) != 0 || xyz != same ||
      !std::isfinite(xyz[0] + xyz[1] + xyz[2]))
    std::abort();
  return 0;
}
