#pragma once

#include <cstdint>

#include "strategy/job/conversion.h"

// How a running job keeps to the most ink.

inline bool LimitsBlack(const Conversion& job) { return job.limit && job.limit->black >= 0; }

// In all channels, in place. No black is kept when that is null.
void LimitInks(const Conversion& job, const std::uint8_t* keptBlack, const LinkPixels& printed);
