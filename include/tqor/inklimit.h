#pragma once

#include <cstdint>

namespace QorInkLimit {

// The steps in which a host finds the limits of a press, and how far it has come.
enum class Step : std::int32_t {
  None = 0,
  SingleInks = 1,  // the most that each ink is worth
  Tones = 2,       // curves that make tones rise evenly
  TotalInk = 3     // how much all inks may be together
};

}  // namespace QorInkLimit
