/*
 * Tries the same bytes as two kinds of measured press, each on its own. A press that can be read
 * is asked for the Lab of three even mixes, then written and read into a second object. Only the
 * number of measurements is compared between the two.
 */
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <sstream>

#include "empty_library.h"
#include "measured/tprocmc.h"
#include "measured/tprocnandk.h"

// Whatever is taken for a measured press tells colours that are numbers, and reads back with the same
// measurements.
template <class Kind>
void Read(const std::shared_ptr<TLibrary>& library, const std::string& bytes) {
  const auto press = std::make_shared<Kind>(library), again = std::make_shared<Kind>(library);
  std::istringstream in(bytes);
  if (!press->FromBinaryStream(in)) return;
  for (const double value : {1.0, 0.3, 0.0}) {
    std::array<double, 3> lab{};
    // One infinite or NaN value makes the sum so too, which lets one test cover all three. Lab
    // counts only when the call returns 0.
    if (press->ToLab(std::vector(press->GetNrInks(), value), lab, {}) == 0 &&
        !std::isfinite(lab[0] + lab[1] + lab[2]))
      std::abort();
  }
  std::stringstream stream;
  press->ForBinaryStream(stream);
  if (!again->FromBinaryStream(stream) ||
      again->GetData()->GetNrOfMeasured() != press->GetData()->GetNrOfMeasured())
    std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const EmptyLibrary empty;
  const std::string bytes(reinterpret_cast<const char*>(data), size);
  Read<TProcMC>(empty.library, bytes);
  Read<TProcNAndK>(empty.library, bytes);
  return 0;
}
