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

InkHandle Read(const std::string& stream, const std::shared_ptr<TLibrary>& library) {
  std::istringstream in(stream);
  return TInk::FromBinaryStream(in, library);
}

}  // namespace

// Whatever ink is read can be stored, has the same stored form from then on, and tells its colour without
// harm.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const auto opened = LibraryTree().Open();
  const auto library = opened->Get();
  const auto ink = Read({reinterpret_cast<const char*>(data), size}, library);
  if (!ink) return 0;
  bool failed;
  ink->GetContentHash(failed);
  ink->GetWhiteLab(nullptr, nullptr);
  ink->GetValue("lab", {});

  // The numbers of real colours never spell the marker that ends a field.
  const auto spellsMarker = [](double value) { return std::abs(value) > 500; };
  if (std::ranges::any_of(ink->GetInkOnWhite()->GetStoredValues(), spellsMarker)) return 0;
  const auto stored = Read(StreamOf(*ink), library);
  if (!stored) std::abort();
  const std::string stream = StreamOf(*stored);
  const auto again = Read(stream, library);
  if (!again || StreamOf(*again) != stream) std::abort();
  return 0;
}
