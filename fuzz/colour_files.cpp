/*
 * Passes the same bytes through a file in memory to two readers of colours, and aborts when a
 * result is too large for its input.
 */
#include "colourdb/colour_files.h"

#include <cstdint>
#include <cstdlib>

#include "platform/files/files.h"

// Both readers take any bytes, and give no more than these can hold.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const TemporaryFolder folder("/dev/shm");
  const fs::path file = folder.Path() / "colours";
  SaveFile(file, {reinterpret_cast<const char*>(data), size});
  if (const auto read = cdb_read_cio(file)) {
    std::size_t held = read->colours.size();
    for (const auto& colour : read->colours) held += colour.values.size() + colour.name.size();
    if (held > 4 * size) std::abort();
  }
  // Nine bytes may give four entries at most, as 9 / 2 is 4.
  if (const auto read = cdb_read_csv(file); read && read->size() > size / 2) std::abort();
  return 0;
}
