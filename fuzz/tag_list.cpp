#include <cstdint>
#include <cstdlib>

#include "library/tlibrary.h"
#include "process/minimal_tag.h"

// A list that was read is written as the same bytes from then on.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto read = QorIF_tag_list_set_dblock({reinterpret_cast<const char*>(data), size});
  if (!read) return 0;
  const std::string written = QorIF_tag_list_get_dblock(*read);
  const auto again = QorIF_tag_list_set_dblock(written);
  if (!again || QorIF_tag_list_get_dblock(*again) != written) std::abort();
  static const auto library = std::make_shared<TLibrary>("", "");
  for (const MinimalTag& tag : read->tags) zelqor_min_tag_make_proc(*library, tag);
  return 0;
}
