#include <cstdint>
#include <cstdlib>
#include <sstream>

#include "devicelink/table/link_table.h"

// The first two bytes tell the inks of the link. Every table that is read is written and read back the same,
// and converts pixels.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size < 2) return 0;
  const int sourceInks = 1 + data[0] % 4, destinationInks = 1 + data[1] % 4;
  const std::string_view file(reinterpret_cast<const char*>(data + 2), size - 2);
  const auto content = ReadLinkTable(file, sourceInks, destinationInks);
  if (!content) return 0;

  std::ostringstream written;
  WriteLinkTable(written, *content, {});
  const auto again = ReadLinkTable(written.view(), sourceInks, destinationInks);
  if (!again || again->table.vertices != content->table.vertices ||
      again->sourceCurves != content->sourceCurves ||
      again->destinationCurves != content->destinationCurves || again->sourceBlack != content->sourceBlack ||
      again->black != content->black)
    std::abort();

  const std::uint8_t pixel[]{0, 1, 128, 255};
  std::uint8_t printed[4];
  const std::uint8_t* const in[]{pixel, pixel + 1, pixel + 2, pixel + 3};
  std::uint8_t* const out[]{printed, printed + 1, printed + 2, printed + 3};
  return LinkTable(*content, {})
      .Convert({std::span(in).first(sourceInks), 1, std::span(out).first(destinationInks), 1, 1});
}
