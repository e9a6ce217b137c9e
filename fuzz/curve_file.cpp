#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "platform/curves/curvecontent.h"

// Curve files of every kind, and text files of measured pairs: whatever is read has a course that never
// leaves its range, and is stored in a form that reads back the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  const auto follow = [](const DotGainData& curve) {
    const ToneCurve course = MakeToneCurve(curve);
    for (const double input : {0.0, 0.5, 33.3, 99.9, 100.0})
      if (const double output = course(input); !(output >= 0 && output <= 100)) std::abort();
  };

  MavelCheckContent(bytes, 2);
  Mavel::Content content;
  if (Mavel::Parse(bytes, content) == Mavel::Done) {
    if (const auto* curve = std::get_if<DotGainData>(&content)) follow(*curve);
    const std::string stored = Mavel::Format(content);
    if (Mavel::Parse(stored, content) != Mavel::Done || Mavel::Format(content) != stored) std::abort();
  }
  std::string fault;
  if (auto pairs = Mavel::ParsePairs(bytes, 1, ';', fault)) follow({.pairs = std::move(*pairs)});
  return 0;
}
