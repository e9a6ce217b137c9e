#include "refinement/local_converter.h"

#include <algorithm>
#include <array>
#include <boost/unordered/unordered_flat_map.hpp>
#include <optional>
#include <utility>

#include "platform/numeric/bytes.h"
#include "platform/numeric/corners.h"
#include "refinement/corrected_cells.h"

namespace {

constexpr int kWidth = CorrectedCells::kWidth, kLevels = 255 / kWidth + 1;
constexpr std::size_t kInksOfGrid = 7;  // whose points can be numbered
constexpr std::size_t kMostPixels = CorrectedCells::kMostPixels;

// Where a colour lies on one ink: on a level or between two.
struct Place {
  explicit Place(std::uint8_t byte)
      : lower(byte / kWidth), upper(lower + (byte % kWidth != 0)), distance(byte % kWidth / double(kWidth)) {}

  bool IsBetweenLevels() const { return upper > lower; }

  int lower, upper;
  double distance;
};

// By how much the printed inks change at the points of the grid.
class Changes {
 public:
  explicit Changes(std::size_t inks) : inks_(inks), steps_(inks) {
    std::uint64_t step = 1;
    for (std::size_t ink = inks; ink-- > 0; step *= kLevels) steps_[ink] = step;
    for (std::size_t ink = 0; ink < inks; ++ink)
      for (std::size_t byte = 0; byte < 256; ++byte)
        positions_[ink][byte] = ColourBlock::MakePosition(
            static_cast<std::uint32_t>(byte % kWidth * ColourBlock::kWhole / kWidth),
            byte / kWidth * steps_[ink]);
  }

  void Add(const CorrectedPoint& point) {
    std::uint64_t number = 0;
    for (std::size_t ink = 0; ink < inks_; ++ink) number += point.inks[ink] / kWidth * steps_[ink];
    std::ranges::copy(point.change, changes_[number].begin());
  }

  // Changes ink bytes, of all inks of the first pixel, then of the second.
  void Apply(std::span<std::uint8_t> pixels) const {
    ColourBlock block;
    for (std::size_t size; !pixels.empty(); pixels = pixels.subspan(size * inks_)) {
      size = std::min(pixels.size() / inks_, ColourBlock::kColours);
      for (std::size_t ink = 0; ink < inks_; ++ink)
        for (std::size_t i = 0; i < size; ++i)
          block.positions[ink][i] = positions_[ink][pixels[i * inks_ + ink]];
      const int inks = static_cast<int>(inks_);
      FindCorners(inks, steps_.data(), size, block);
      for (std::size_t i = 0; i < size; ++i) {
        const float* corners[kInksOfGrid + 1];
        for (int k = 0; k <= inks; ++k) corners[k] = Find(block.corners[k][i]);
        Change change;
        MixColour(block, i, inks, corners, change.size(), change.data());
        for (std::size_t ink = 0; ink < inks_; ++ink) {
          std::uint8_t& byte = pixels[i * inks_ + ink];
          byte = static_cast<std::uint8_t>(std::clamp(byte + change[ink] + 0.5F, 0.0F, 255.0F));
        }
      }
    }
  }

 private:
  using Change = std::array<float, InFours(kInksOfGrid)>;

  const float* Find(std::uint64_t point) const {
    static constexpr Change kNone{};
    const auto found = changes_.find(point);
    return (found == changes_.end() ? kNone : found->second).data();
  }

  std::size_t inks_;
  std::vector<std::uint64_t> steps_;  // in the numbers of points, to the next one on each ink
  std::array<std::array<ColourBlock::Position, 256>, kInksOfGrid> positions_;
  boost::unordered_flat_map<std::uint64_t, Change> changes_;
};

// The cells that have one of the points around the colour at an end.
void AddCells(const RefinedColour& colour, CorrectedCells& cells) {
  const std::size_t inks = std::min<std::size_t>(colour.inks.size(), CorrectedCells::kInks);
  std::vector<int> cell(inks);
  const auto add = [&](auto& add, std::size_t ink) -> void {
    if (ink == inks) return cells.Add(cell);
    const Place place(colour.inks[ink]);
    for (cell[ink] = std::max(0, place.lower - 1); cell[ink] <= place.upper; ++cell[ink]) add(add, ink + 1);
  };
  add(add, 0);
}

// What a byte is combined with by exclusive or, when that is all that the curve does.
std::optional<std::uint8_t> FindFlip(const ByteCurve& curve) {
  for (int byte = 0; byte < 256; ++byte)
    if (curve[byte] != (byte ^ curve[0])) return std::nullopt;
  return curve[0];
}

// The colours of a call, each printed once: images repeat theirs.
class Palette {
 public:
  explicit Palette(std::size_t inks) : inks_(inks) {}

  // Where the printed inks of a colour will stand. Its ink bytes are those of the number, the last one
  // lowest.
  std::size_t Add(std::uint64_t colour) {
    colour |= std::uint64_t{1} << 63;  // not that of a free slot
    known_.resize(std::size_t{1} << kSlotBits);
    auto& [known, place] = known_[colour * 0x9E3779B97F4A7C15 >> (64 - kSlotBits)];
    if (known != colour) {
      known = colour;
      place = bytes_.size();
      for (std::size_t ink = inks_; ink-- > 0;)
        bytes_.push_back(static_cast<std::uint8_t>(colour >> 8 * ink));
    }
    return place;
  }

  // Prints the colours that were added since the last time.
  void Print(const Changes& changes, const std::vector<ByteCurve>& curves) {
    changes.Apply(std::span(bytes_).subspan(printed_));
    for (; printed_ < bytes_.size(); ++printed_)
      bytes_[printed_] = curves[printed_ % inks_][bytes_[printed_]];
  }
  const std::uint8_t* GetPrinted() const { return bytes_.data(); }

  // Forgets all of them before they leave the cache.
  void Limit() {
    constexpr std::size_t kMostBytes = 1 << 16;
    if (bytes_.size() > kMostBytes) *this = Palette(inks_);
  }

 private:
  static constexpr int kSlotBits = 10;

  std::size_t inks_, printed_ = 0;
  // By a hash of the colour. Where two have the same one, each takes the place of the other.
  std::vector<std::pair<std::uint64_t, std::size_t>> known_{};
  std::vector<std::uint8_t> bytes_{};  // all inks of the first colour, then of the second
};

class LocalConverter : public LinkConverter {
 public:
  LocalConverter(std::span<const RefinedColour> colours, ImageCurves curves);

  int Convert(const LinkPixels& pixels) const override;

 private:
  // What a call works with.
  struct Room {
    std::vector<std::array<std::uint8_t, kMostPixels>> bytes;  // ink bytes, unless the image has them
    Palette palette;
    std::array<std::uint16_t, kMostPixels> found{};  // pixels that may have a corrected colour ...
    std::array<std::size_t, kMostPixels> places{};   // ... and their places in the palette
  };
  void ConvertSome(const LinkPixels& pixels, Room& room) const;

  Changes changes_;
  CorrectedCells cells_;  // where they are found
  const ImageCurves curves_;
  const std::optional<std::uint8_t> flip_;  // when curves_.in only flips bits
  struct Others {
    ByteCurve curve;
    bool isPlain;  // bytes stay as they are
  };
  std::vector<Others> others_;  // what becomes of each ink where no colour is corrected
};

constexpr std::size_t kCellsOfColour = 81;

LocalConverter::LocalConverter(std::span<const RefinedColour> colours, ImageCurves curves)
    : changes_(curves.out.size()),
      cells_(colours.size() * kCellsOfColour),
      curves_(std::move(curves)),
      flip_(FindFlip(curves_.in)) {
  for (const RefinedColour& colour : colours) {
    for (const CorrectedPoint& point : CorrectPoints(colour)) changes_.Add(point);
    AddCells(colour, cells_);
  }
  for (const ByteCurve& curve : curves_.out) {
    const ByteCurve others = Join(curves_.in, curve);
    others_.push_back({others, FindFlip(others) == 0});
  }
}

int LocalConverter::Convert(const LinkPixels& pixels) const {
  const bool hasInkBytes = pixels.inStep == 1 && flip_;
  Room room{.bytes = decltype(Room::bytes)(hasInkBytes ? 0 : pixels.in.size()),
            .palette = Palette(pixels.in.size())};
  for (std::size_t first = 0; first < pixels.count; first += kMostPixels)
    ConvertSome(PartOfPixels(pixels, first, std::min(first + kMostPixels, pixels.count)).Get(), room);
  return 0;
}

void LocalConverter::ConvertSome(const LinkPixels& pixels, Room& room) const {
  const auto& [in, inStep, out, outStep, count, end] = pixels;
  const std::size_t inks = in.size();
  std::array<const std::uint8_t*, kInksOfGrid> planes;
  std::ranges::copy(in, planes.begin());
  for (std::size_t ink = 0; ink < room.bytes.size(); ++ink) {
    LookUpBytes(in[ink], inStep, room.bytes[ink].data(), 1, count, curves_.in.data());
    planes[ink] = room.bytes[ink].data();
  }
  const std::uint8_t flip = room.bytes.empty() ? *flip_ : 0;
  const std::size_t found = cells_.Find(std::span(planes).first(inks), flip, count, room.found.data());

  // Taken over before anything is written, which may be in place.
  room.palette.Limit();
  for (std::size_t i = 0; i < found; ++i) {
    std::uint64_t colour = 0;
    for (std::size_t ink = 0; ink < inks; ++ink) colour = colour << 8 | (planes[ink][room.found[i]] ^ flip);
    room.places[i] = room.palette.Add(colour);
  }
  for (std::size_t ink = 0; ink < inks; ++ink)
    if (out[ink] && !(others_[ink].isPlain && in[ink] == out[ink]))
      LookUpBytes(in[ink], inStep, out[ink], outStep, count, others_[ink].curve.data());

  if (found == 0) return;
  room.palette.Print(changes_, curves_.out);
  for (std::size_t ink = 0; ink < inks; ++ink) {
    // Written bytes may alias everything but these.
    std::uint8_t* const plane = out[ink];
    const std::uint8_t* const printed = room.palette.GetPrinted() + ink;
    const std::ptrdiff_t step = outStep;
    for (std::size_t i = 0; plane && i < found; ++i) plane[room.found[i] * step] = printed[room.places[i]];
  }
}

}  // namespace

std::shared_ptr<const LinkConverter> MakeLocalConverter(std::span<const RefinedColour> colours,
                                                        ImageCurves curves) {
  if (colours.empty() || curves.out.size() > kInksOfGrid) return nullptr;
  return std::make_shared<LocalConverter>(colours, std::move(curves));
}

// The nearer points take the larger part of the change.
std::vector<CorrectedPoint> CorrectPoints(const RefinedColour& colour) {
  const std::vector<Place> places(colour.inks.begin(), colour.inks.end());
  const auto between = std::ranges::count_if(places, &Place::IsBetweenLevels);
  std::vector<CorrectedPoint> points;
  std::vector<int> inks(places.size());
  const auto add = [&](auto& add, std::size_t ink, double part) -> void {
    if (ink == places.size()) {
      points.push_back({inks, {}});
      for (std::size_t i = 0; i < places.size(); ++i)
        points.back().change.push_back(part * (colour.printed[i] - colour.inks[i]));
      return;
    }
    const auto& [lower, upper, distance] = places[ink];
    const double more = (distance < 0.5 ? 1.0 : -1.0) / static_cast<double>(between);
    inks[ink] = lower * kWidth;
    add(add, ink + 1, upper > lower ? part + more * distance : part);
    if (upper == lower) return;
    inks[ink] = upper * kWidth;
    add(add, ink + 1, part - more * (1 - distance));
  };
  add(add, 0, 1);
  return points;
}
