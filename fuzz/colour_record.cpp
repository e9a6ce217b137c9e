#include <cstdint>
#include <cstdlib>

#include "../tests/support/library_tree.h"
#include "colourdb/tcolorrep.h"
#include "library/tlibrary.h"

// Whatever colour is read has the same stored form from then on, and converts without harm.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const auto opened = LibraryTree().Open();
  std::string_view text(reinterpret_cast<const char*>(data), size);
  const auto colour = cdbi_color_new5(opened->Get(), text);
  if (!colour) return 0;
  const auto stored = cdb_color_write(colour, ColourForm::stored);
  std::string_view again = stored.value();
  if (cdb_color_write(cdbi_color_new5(opened->Get(), again), ColourForm::stored) != stored) std::abort();
  cdb_color_write(colour, ColourForm::hash);
  cdb_color_get_values(colour, "lab");
  cdb_color_new_spectral(colour);
  return 0;
}
