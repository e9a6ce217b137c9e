#pragma once

#include <cstdint>

#include "tqor/export.h"

// Codes Lab as pixels of 8 bits: L from 0 to 110, a and b from -127 to 128; what lies beyond becomes the end.
// L, a and b take the first three bytes of each word, and the fourth stays. Strides count values and words.
// Answers 0.
TQOR_EXPORT int zelqor_LABd_to_LABc(const double* L, const double* a, const double* b, std::uint32_t* pixels,
                                    int inputStride, int outputStride, int count);
