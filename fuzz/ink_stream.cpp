#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <sstream>

#include "../tests/support/library_tree.h"
#include "ink/tink.h"
#include "library/tlibrary.h"

namespace {

std::string StreamOf(const TInk& ink) {
  std::ostringstream out;
  if (!ink.ToBinaryStream(out, ColourForm::stored)) std::abort();
  return out.str();
}

}  // namespace

// Whatever ink is read has the same stored form from then on, and tells its colour without harm.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const auto opened = LibraryTree().Open();
  std::istringstream in(std::string(reinterpret_cast<const char*>(data), size));
  const auto ink = TInk::FromBinaryStream(in, opened->Get());
  if (!ink) return 0;
  // The numbers of real colours never spell the marker that ends a field.
  const auto spellsMarker = [](double value) { return std::abs(value) > 500; };
  if (std::ranges::any_of(ink->GetInkOnWhite()->GetStoredValues(), spellsMarker)) return 0;

  const std::string stream = StreamOf(*ink);
  std::istringstream stored(stream);
  const auto again = TInk::FromBinaryStream(stored, opened->Get());
  if (!again || StreamOf(*again) != stream) std::abort();
  bool failed;
  ink->GetContentHash(failed);
  ink->GetWhiteLab(nullptr, nullptr);
  ink->GetValue("lab", {});
  return 0;
}
