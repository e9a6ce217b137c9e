#include "tqor/lab_pixels.h"

#include "colourdb/lab_pixels.h"

int zelqor_LABd_to_LABc(const double* L, const double* a, const double* b, std::uint32_t* pixels,
                        int inputStride, int outputStride, int count) {
  CodeLabPixels({L, a, b, inputStride}, pixels, outputStride, count);
  return 0;
}
