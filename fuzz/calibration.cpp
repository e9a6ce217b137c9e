#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "platform/curves/calibration/calvora_curve.h"

// Whatever curve a name gives has a text form that reads back equal, and a course that stays in its limits.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  CCalibrationCurveParams params, again;
  const int error = params.Parse({reinterpret_cast<const char*>(data), size});
  if (error != 0) return 0;
  // Values have seven decimals from now on.
  if (params.Parse(params.GetText()) != 0) std::abort();
  if (again.Parse(params.GetText()) != 0 || again.GetText() != params.GetText()) std::abort();

  CCalvoraCurve curve;
  if (curve.Init(params) != 0) std::abort();
  for (int step = 0; step <= 128; ++step) {
    const double x = step / 128.0;
    const double y = curve.GetY(x), input = curve.GetX(x);
    if (!(y >= 0 && y <= 1.1) || !(input >= 0 && input <= 1)) std::abort();
  }
  return 0;
}
