/*
 * Converts the bytes of an image by sorting its planes into inks, white and the rest. The rest is
 * copied, and the others go to a converter that puts each pixel into the order of the inks, looks
 * it up among the colours its thread remembers and calculates it only when it isn't there. White
 * depends on nothing but its own byte and comes from a table.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "inklimit/ink_limiter.h"

namespace {

using Colour = std::array<std::uint8_t, 8>;  // a byte for each ink

// What a thread has converted last: images repeat their colours. It stays from one strip to the next.
class RememberedColours {
 public:
  // What the remembered colours depend on.
  struct Owner {
    // A number instead of an address: a new limiter can lie where a deleted one was, and its
    // threads would then find the colours of the old one.
    std::uint64_t limiter = 0;
    // The bytes for no ink and full ink, in and out. Another range gives other bytes with the same
    // limiter.
    std::array<std::uint8_t, 4> range{};
    bool operator==(const Owner&) const = default;
  };

  static RememberedColours& OfThread() {
    // NOLINTNEXTLINE(clang-diagnostic-exit-time-destructors): they go with their thread
    static thread_local RememberedColours colours;
    return colours;
  }

  template <class Conversion>
  void StartWith(const Owner& owner, const Conversion& convert) {
    if (!pairs_.empty() && owner == owner_) return;
    const Colour any{};
    // Each of the 16384 places starts with a correct pair, the colour of zero bytes and its
    // conversion, so Find needs no mark for unused places.
    pairs_.assign(std::size_t{1} << kBits, {any, convert(any)});
    owner_ = owner;
  }

  template <class Conversion>
  const Colour& Find(const Colour& in, const Conversion& convert) {
    constexpr std::uint64_t kSpread = 0x9E3779B97F4A7C15;  // 2^64 / golden ratio
    // The product wraps at 2^64 and its top 14 bits choose the place. Different colours can share
    // one, hence the comparison of the whole colour; the later one replaces the earlier. The
    // reference returned holds only until the next Find.
    Pair& pair = pairs_[std::bit_cast<std::uint64_t>(in) * kSpread >> (64 - kBits)];
    if (pair.in != in) pair = {in, convert(in)};
    return pair.out;
  }

 private:
  static constexpr int kBits = 14;
  struct Pair {
    Colour in, out;
  };
  std::vector<Pair> pairs_;
  Owner owner_;
};

// The difference may be negative: with 255 for none and 0 for full, byte 204 gives -51 / -255 =
// 0.2. Equal bytes for both would divide by 0.
double InkOf(std::uint8_t byte, std::uint8_t none, std::uint8_t full) {
  return std::clamp(static_cast<double>(byte - none) / (full - none), 0.0, 1.0);
}

// Rounds to the nearest byte: half the ink between 255 and 0 is 127.5 and becomes 128.
std::uint8_t ByteOf(double ink, std::uint8_t none, std::uint8_t full) {
  return static_cast<std::uint8_t>(std::floor(std::lerp(none, full, ink) + 0.5));
}

// What the planes hold: some inks, then white if there is one.
struct Contents {
  std::vector<std::size_t> inks;
  bool haveWhite = false;
};

class PixelLimiter : public LinkConverter {
 public:
  PixelLimiter(const InkLimiter& limiter, std::uint64_t number, const InkLimiter::Encoding& encoding,
               Contents contents)
      : limiter_(limiter),
        encoding_(encoding),
        owner_{number, {encoding.noInkIn, encoding.fullInkIn, encoding.noInkOut, encoding.fullInkOut}},
        contents_(std::move(contents)) {
    // Each pixel starts from this, so an ink without a plane counts as not printing and adds
    // nothing to the total.
    paper_.fill(encoding.noInkIn);
    for (int byte = 0; byte < 256; ++byte)
      white_[byte] = ByteOf(InkOf(byte, encoding.noInkIn, encoding.fullInkIn) * limiter.GetValues().white,
                            encoding.noInkOut, encoding.fullInkOut);
  }

  int Convert(const LinkPixels& pixels) const override {
    const std::size_t inkCount = contents_.inks.size(), white = inkCount;
    RememberedColours& colours = RememberedColours::OfThread();
    const auto convert = [this](const Colour& in) { return ConvertColour(in); };
    colours.StartWith(owner_, convert);
    for (std::size_t i = 0; i < pixels.count; ++i) {
      const auto from = static_cast<std::ptrdiff_t>(i) * pixels.inStep;
      const auto to = static_cast<std::ptrdiff_t>(i) * pixels.outStep;
      Colour in = paper_;
      for (std::size_t plane = 0; plane < inkCount; ++plane)
        in[contents_.inks[plane]] = pixels.in[plane][from];
      // All bytes of the pixel are read before one is written. In place, an output could otherwise
      // overwrite an input that is still needed.
      const std::uint8_t whiteIn = contents_.haveWhite ? pixels.in[white][from] : 0;
      const Colour& out = colours.Find(in, convert);
      for (std::size_t plane = 0; plane < inkCount; ++plane)
        pixels.out[plane][to] = out[contents_.inks[plane]];
      if (contents_.haveWhite) pixels.out[white][to] = white_[whiteIn];
    }
    return 0;
  }

 private:
  Colour ConvertColour(const Colour& in) const {
    std::array<double, std::tuple_size_v<Colour>> inks;
    // The limiter takes 1 for no ink, so amounts are turned round here and back again below.
    std::ranges::transform(in, inks.begin(), [&](std::uint8_t byte) {
      return 1 - InkOf(byte, encoding_.noInkIn, encoding_.fullInkIn);
    });
    limiter_.Convert(inks, inks);
    Colour out{};
    for (std::size_t ink = 0; ink < limiter_.GetValues().singleLimits.size(); ++ink)
      out[ink] = ByteOf(1 - inks[ink], encoding_.noInkOut, encoding_.fullInkOut);
    return out;
  }

  // These two are references: limiter and encoding have to outlive the converter.
  const InkLimiter& limiter_;
  const InkLimiter::Encoding& encoding_;
  const RememberedColours::Owner owner_;
  const Contents contents_;
  Colour paper_;
  std::array<std::uint8_t, 256> white_;
};

void CopyPlane(const LinkPixels& pixels, std::size_t plane) {
  const std::uint8_t* in = pixels.in[plane];
  std::uint8_t* out = pixels.out[plane];
  for (std::size_t i = 0; i < pixels.count; ++i, in += pixels.inStep, out += pixels.outStep) *out = *in;
}

}  // namespace

int InkLimiter::Convert(const LinkPixels& pixels, const Encoding& encoding) const {
  const std::size_t inkCount = values_.singleLimits.size(), planeCount = pixels.in.size();
  Contents contents;
  std::vector<std::size_t> planes;
  for (std::size_t ink = 0; ink < std::min(inkCount, planeCount); ++ink) {
    // A channelOrder that isn't empty needs an entry for each ink visited here.
    const int plane = encoding.channelOrder.empty() ? static_cast<int>(ink) : encoding.channelOrder[ink];
    if (plane < 0) continue;
    contents.inks.push_back(ink);
    planes.push_back(plane);
  }
  if (encoding.whitePlane > 0) {
    contents.haveWhite = true;
    planes.push_back(encoding.whitePlane);
  }
  // Up to here the list has the inks and then white, the order in which the converter expects
  // them. What follows is only copied: with four inks, white on plane 4 and six planes, that is
  // plane 5.
  const std::size_t limited = planes.size();
  for (std::size_t plane = inkCount; plane < planeCount; ++plane)
    if (std::ranges::find(planes, plane) == planes.end()) planes.push_back(plane);

  // Those of inks and white may lie behind the counted planes.
  std::vector<const std::uint8_t*> in;
  std::vector<std::uint8_t*> out;
  for (const std::size_t plane : planes) {
    // Goes through data() because an index may exceed the size of the span; the caller has to
    // provide pointers there.
    in.push_back(pixels.in.data()[plane]);
    out.push_back(pixels.out.data()[plane]);
  }
  LinkPixels used{in, pixels.inStep, out, pixels.outStep, pixels.count};
  // Comes before the first byte is written, so a refused image stays as it was.
  if (!AreUsable(used) || !HavePlanes(out)) return -1;
  for (std::size_t plane = limited; plane < planes.size(); ++plane) CopyPlane(used, plane);
  used.in = used.in.first(limited);
  used.out = used.out.first(limited);
  ConvertPixels(PixelLimiter(*this, number_, encoding, std::move(contents)), used);
  return 0;
}
