#include <cstdint>
#include <cstdlib>

#include "colourdb/measurement_file.h"

// Any bytes have a header or none, and no more colours than fit in.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view content(reinterpret_cast<const char*>(data), size);
  const auto header = sfm_read_header_from_buffer(content);
  if (header && (header->version < 1 || header->version > 3)) std::abort();
  std::size_t colours = 0;
  for (int index = kPaper; index < 64; ++index) colours += sfm_read_from_buffer(content, index).has_value();
  if (colours * 16 > size) std::abort();
  return 0;
}
