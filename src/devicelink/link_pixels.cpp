#include "devicelink/link_pixels.h"

#include <algorithm>

#include "platform/parallel/parallel_for.h"

namespace {

// Pixels go to the threads in blocks: more of them than an image can have would not fit an int32_t.
constexpr std::size_t kBlock = 4096;
// Fewer blocks than these are not worth waking other threads.
constexpr int kThreshold = 8;

template <class Byte>
void Shift(std::span<Byte* const> planes, std::ptrdiff_t offset, Byte** shifted) {
  std::ranges::transform(planes, shifted, [=](Byte* plane) { return plane ? plane + offset : nullptr; });
}

}  // namespace

PartOfPixels::PartOfPixels(const LinkPixels& all, std::size_t first, std::size_t end)
    : pixels_{.in = {in_.data(), all.in.size()},
              .inStep = all.inStep,
              .out = {out_.data(), all.out.size()},
              .outStep = all.outStep,
              .count = end - first,
              .end = all.end} {
  Shift(all.in, static_cast<std::ptrdiff_t>(first) * all.inStep, in_.data());
  Shift(all.out, static_cast<std::ptrdiff_t>(first) * all.outStep, out_.data());
}

int ConvertPixels(const LinkConverter& converter, const LinkPixels& pixels) {
  const auto blocks = static_cast<std::int32_t>((pixels.count + kBlock - 1) / kBlock);
  return TQor::ParallelFor(
      [&](std::int32_t first, std::int32_t end) {
        const PartOfPixels part(pixels, first * kBlock, std::min(end * kBlock, pixels.count));
        return converter.Convert(part.Get());
      },
      blocks, kThreshold);
}
