#pragma once

#include <cstddef>
#include <cstdint>

struct LabValues {
  const double *L, *a, *b;
  std::ptrdiff_t stride;  // in values, from one colour to the next
};

// Codes colours as pixels of 8 bits: L from 0 to 110, a and b from -127 to 128; what lies beyond becomes the
// end. They take the first three bytes of each word, and the fourth stays. `stride` counts words.
void CodeLabPixels(const LabValues& lab, std::uint32_t* pixels, std::ptrdiff_t stride, std::ptrdiff_t count);
