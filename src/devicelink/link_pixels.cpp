/*
 * Cuts an image of ink planes into ranges of whole blocks and hands each range to a LinkConverter
 * in a parallel loop, with plane pointers of its own. ChunkOfPixels is for converters that need
 * planes without gaps: it gathers pixels in its buffer, calls back, and spreads the answer over
 * the page. ConvertPixels doesn't check its planes, so AreUsable has to come first for pixels from
 * a host.
 */
#include "devicelink/link_pixels.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "platform/parallel/parallel_for.h"
#include "platform/text/messages.h"

namespace {

// Pixels go to the threads in blocks: more of them than an image can have would not fit an int32_t.
constexpr std::size_t kBlock = 4096;
// Fewer blocks than these are not worth waking other threads.
constexpr int kThreshold = 8;

template <class Planes>
Planes& Shift(const auto& planes, std::ptrdiff_t offset, Planes& shifted) {
  // The copy lives in the caller's storage, which must outlast the spans made from it. Null planes
  // stay null, so that they can still be told from real ones.
  shifted.assign(planes.begin(), planes.end());
  for (auto& plane : shifted)
    if (plane) plane += offset;
  return shifted;
}

void CopyPlane(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out, std::ptrdiff_t outStep,
               std::size_t count) {
  if (inStep == 1 && outStep == 1)
    std::copy_n(in, count, out);
  else
    for (std::size_t i = 0; i < count; ++i, in += inStep, out += outStep) *out = *in;
}

// Whether a pixel of one plane is another pixel of the other. Inks may share a plane, and pixels a colour.
bool AreMixed(std::uintptr_t plane, std::uintptr_t other, std::size_t step, std::size_t count) {
  // With steps of 4 and 100 pixels, planes 1 apart never meet, planes 8 apart do after two pixels,
  // and planes 400 apart lie behind each other.
  const std::uintptr_t apart = std::max(plane, other) - std::min(plane, other);
  return apart > 0 && step > 0 && apart % step == 0 && apart / step < count;
}

template <class Byte>
bool HaveRoom(std::span<Byte* const> planes, std::ptrdiff_t step, std::size_t count) {
  for (std::size_t i = 1; i < planes.size() && count > 1; ++i)
    for (std::size_t k = 0; k < i; ++k)
      if (planes[i] && planes[k] &&
          AreMixed(reinterpret_cast<std::uintptr_t>(planes[i]), reinterpret_cast<std::uintptr_t>(planes[k]),
                   std::abs(step), count))
        return HasRoomForInks(planes.size(), step, count);
  return true;
}

}  // namespace

// The members in_ and out_ are declared before pixels_, so they exist when Shift fills them. The
// cast keeps offsets signed for negative steps.
PartOfPixels::PartOfPixels(const LinkPixels& all, std::size_t first, std::size_t end)
    : pixels_{.in = Shift(all.in, static_cast<std::ptrdiff_t>(first) * all.inStep, in_),
              .inStep = all.inStep,
              .out = Shift(all.out, static_cast<std::ptrdiff_t>(first) * all.outStep, out_),
              .outStep = all.outStep,
              .count = end - first,
              .end = all.end} {}

ChunkOfPixels::ChunkOfPixels(std::size_t inks, std::size_t printedInks, std::size_t size)
    : size_(size), bytes_((inks + printedInks) * size) {
  for (std::size_t i = 0; i < inks + printedInks; ++i)
    (i < inks ? inks_ : printed_).push_back(&bytes_[i * size]);
}

int ChunkOfPixels::ConvertAll(const LinkPixels& pixels, const Convert& convert) {
  std::vector<const std::uint8_t*> in(inks_.size());
  for (std::size_t first = 0; first < pixels.count; first += size_) {
    const PartOfPixels part(pixels, first, std::min(first + size_, pixels.count));
    const LinkPixels& chunk = part.Get();
    for (std::size_t ink = 0; ink < in.size(); ++ink) {
      in[ink] = chunk.in[ink];
      // Only a full chunk is read in place: a shorter one would lack the room behind its pixels.
      if (chunk.inStep == 1 && chunk.count == size_) continue;
      CopyPlane(chunk.in[ink], chunk.inStep, inks_[ink], 1, chunk.count);
      in[ink] = inks_[ink];
    }
    const int result = convert(
        {.in = in, .inStep = 1, .out = printed_, .outStep = 1, .count = chunk.count, .end = chunk.end});
    if (result != 0) return result;
    // Written only after the whole chunk is converted, so its input may lie in the same planes. A
    // failure leaves earlier chunks written.
    for (std::size_t ink = 0; ink < chunk.out.size(); ++ink)
      if (chunk.out[ink]) CopyPlane(printed_[ink], 1, chunk.out[ink], chunk.outStep, chunk.count);
  }
  return 0;
}

bool HasRoomForInks(std::size_t inks, std::ptrdiff_t step, std::size_t count) {
  if (count < 2 || static_cast<std::size_t>(std::abs(step)) >= inks) return true;
  error_mess_fl("Pixels of " + std::to_string(inks) + " inks side by side can't come in steps of " +
                std::to_string(step));
  return false;
}

bool HavePlanes(std::span<const std::uint8_t* const> inks) {
  const auto missing = std::ranges::find(inks, nullptr);
  if (missing == inks.end()) return true;
  error_mess_fl("Ink " + std::to_string(missing - inks.begin() + 1) + " of " + std::to_string(inks.size()) +
                " has no plane");
  return false;
}

bool AreUsable(const LinkPixels& pixels) {
  // Only input planes must all exist; the first problem ends the check.
  return HavePlanes(pixels.in) && HaveRoom(pixels.in, pixels.inStep, pixels.count) &&
         HaveRoom(pixels.out, pixels.outStep, pixels.count);
}

int ConvertPixels(const LinkConverter& converter, const LinkPixels& pixels) {
  // Rounds up: 10000 pixels make 3 blocks, and the last ends at 10000 rather than 12288.
  const auto blocks = static_cast<std::int32_t>((pixels.count + kBlock - 1) / kBlock);
  return TQor::ParallelFor(
      [&](std::int32_t first, std::int32_t end) {
        const PartOfPixels part(pixels, first * kBlock, std::min(end * kBlock, pixels.count));
        return converter.Convert(part.Get());
      },
      blocks, kThreshold);
}
