#include "platform/text/topic_text.h"

#include <cstdint>
#include <cstdlib>

// Whatever a text gives when it is read, it gives again when that is written and read, in both file forms.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto text = TopicText::Parse({reinterpret_cast<const char*>(data), size});
  for (const auto equals : {"=", "=\t"})
    if (TopicText::Parse(text.Format(equals)).Topics() != text.Topics()) std::abort();
  return 0;
}
