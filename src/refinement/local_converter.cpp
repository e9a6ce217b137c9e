#include "refinement/local_converter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/numeric/bytes.h"

namespace {

constexpr int kWidth = CorrectedCells::kWidth, kLevels = 255 / kWidth + 1;

// Where a colour lies on one ink: on a level or between two.
struct Place {
  explicit Place(std::uint8_t byte)
      : lower(byte / kWidth), upper(lower + (byte % kWidth != 0)), distance(byte % kWidth / double(kWidth)) {}

  bool IsBetweenLevels() const { return upper > lower; }

  int lower, upper;
  double distance;
};

// The cells that have one of the colour's levels at an end.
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

}  // namespace

// The nearer levels take the larger part of the correction.
std::vector<CorrectedCorner> CorrectCorners(const RefinedColour& colour) {
  const std::vector<Place> places(colour.inks.begin(), colour.inks.end());
  const auto between = std::ranges::count_if(places, &Place::IsBetweenLevels);
  std::vector<CorrectedCorner> corners;
  std::vector<std::int32_t> levels(places.size());
  const auto add = [&](auto& add, std::size_t ink, double part) -> void {
    if (ink == places.size()) {
      corners.push_back({levels, {}});
      for (std::size_t i = 0; i < places.size(); ++i)
        corners.back().printed.push_back(levels[i] * kWidth + part * (colour.printed[i] - colour.inks[i]));
      return;
    }
    const auto& [lower, upper, distance] = places[ink];
    const double change = (distance < 0.5 ? 1.0 : -1.0) / static_cast<double>(between);
    levels[ink] = lower;
    add(add, ink + 1, upper > lower ? part + change * distance : part);
    if (upper == lower) return;
    levels[ink] = upper;
    add(add, ink + 1, part - change * (1 - distance));
  };
  add(add, 0, 1);
  return corners;
}

std::shared_ptr<const LocalConverter> LocalConverter::Make(std::span<const RefinedColour> colours,
                                                           ImageCurves curves) {
  if (colours.empty()) return nullptr;
  const std::size_t inks = colours[0].inks.size();
  auto table = md_tetrad_new_identity(static_cast<int>(inks), kLevels, 0, 255);
  if (!table) return nullptr;
  constexpr std::size_t kCellsOfColour = 81;
  CorrectedCells cells(colours.size() * kCellsOfColour);
  for (const RefinedColour& colour : colours) {
    for (const auto& [levels, printed] : CorrectCorners(colour))
      std::ranges::copy(printed, md_tetrad_vertex_get(*table, levels.data()));
    AddCells(colour, cells);
  }
  return std::shared_ptr<const LocalConverter>(
      new LocalConverter(std::move(table), std::move(cells), std::move(curves)));
}

LocalConverter::LocalConverter(std::unique_ptr<md_tetrad> table, CorrectedCells cells, ImageCurves curves)
    : table_(std::move(table)),
      cells_(std::move(cells)),
      curves_(std::move(curves)),
      flip_(FindFlip(curves_.in)) {
  for (const ByteCurve& curve : curves_.out) {
    const ByteCurve others = Join(curves_.in, curve);
    others_.push_back({others, FindFlip(others) == 0});
  }
}

// What a call works with.
struct LocalConverter::Room {
  explicit Room(std::size_t inks) : bytes(inks), values(2 * inks * CorrectedCells::kMostPixels) {
    for (std::size_t ink = 0; ink < inks; ++ink) {
      in.push_back(&values[ink * CorrectedCells::kMostPixels]);
      out.push_back(&values[(inks + ink) * CorrectedCells::kMostPixels]);
    }
  }

  std::uint16_t found[CorrectedCells::kMostPixels];
  std::vector<std::array<std::uint8_t, CorrectedCells::kMostPixels>> bytes;
  std::vector<double> values;
  std::vector<double*> in, out;  // ink bytes of the pixels that were found, and what is printed for them
};

int LocalConverter::Convert(const LinkPixels& pixels) const {
  Room room(pixels.in.size());
  for (std::size_t first = 0; first < pixels.count; first += CorrectedCells::kMostPixels)
    ConvertSome(
        PartOfPixels(pixels, first, std::min(first + CorrectedCells::kMostPixels, pixels.count)).Get(), room);
  return 0;
}

void LocalConverter::ConvertSome(const LinkPixels& pixels, Room& room) const {
  const auto& [in, inStep, out, outStep, count] = pixels;
  const std::size_t inks = in.size();
  std::vector<const std::uint8_t*> planes(in.begin(), in.end());
  const bool isReady = inStep == 1 && flip_;
  for (std::size_t ink = 0; ink < inks && !isReady; ++ink) {
    LookUpBytes(in[ink], inStep, room.bytes[ink].data(), 1, count, curves_.in.data());
    planes[ink] = room.bytes[ink].data();
  }
  const std::uint8_t flip = isReady ? *flip_ : 0;
  const std::size_t found = cells_.Find(planes, flip, count, room.found);

  // Taken over before anything is written, which may be in place.
  for (std::size_t ink = 0; ink < inks; ++ink)
    for (std::size_t i = 0; i < found; ++i) room.in[ink][i] = planes[ink][room.found[i]] ^ flip;
  for (std::size_t ink = 0; ink < inks; ++ink)
    if (out[ink] && !(others_[ink].isPlain && in[ink] == out[ink]))
      LookUpBytes(in[ink], inStep, out[ink], outStep, count, others_[ink].curve.data());

  md_tetrad_interp(*table_, room.in.data(), 1, room.out.data(), 1, found);
  for (std::size_t ink = 0; ink < inks; ++ink)
    for (std::size_t i = 0; out[ink] && i < found; ++i)
      out[ink][static_cast<std::ptrdiff_t>(room.found[i]) * outStep] =
          curves_.out[ink][static_cast<std::uint8_t>(std::clamp(room.out[ink][i] + 0.5, 0.0, 255.0))];
}
