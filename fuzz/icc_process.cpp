#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <sstream>

#include "library/tlibrary.h"
#include "platform/icc/iccprofile.h"
#include "process/tproc_iccdev.h"

// Whatever is taken for an ICC process, as a section or as the bare profile, converts its paper and reads
// back with the same profile. What is taken for the text of its making reads back, too.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const auto library = std::make_shared<TLibrary>("", "");
  const std::string bytes(reinterpret_cast<const char*>(data), size);

  TProcICCDev proc(library), again(library);
  std::istringstream in(bytes);
  if (proc.FromBinaryStream(in)) {
    std::array<double, 3> white{};
    if (proc.PaperWhiteToXYZ(nullptr, nullptr, white) == 0 && !std::isfinite(white[0] + white[1] + white[2]))
      std::abort();
    std::stringstream stream;
    if (!again.FromBinaryStream(static_cast<std::stringstream&>(proc.ForBinaryStream(stream))) ||
        again.GetProfile()->GetProfile() != proc.GetProfile()->GetProfile())
      std::abort();
  }

  ICCPrivateTag tag, same;
  std::istringstream text(bytes);
  if (tag.PrivateTagFromBinaryStream(text)) {
    std::stringstream stream;
    tag.PrivateTagForBinaryStream(stream);
    if (!same.PrivateTagFromBinaryStream(stream) || same.measuredProfileName != tag.measuredProfileName)
      std::abort();
  }
  return 0;
}
