/*
 * Turns planes of ink bytes into planes of L, a and b by interpolating in one sparse table with an
 * input for each ink of the grid. Make checks the size and has FindPlaces work out where the bytes
 * lie between the table's points. Find then looks these places up block by block and interpolates,
 * while MakePoint calculates the points that the table asks for.
 */
#include "devicelink/unified/labs_of_inks.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr std::size_t kLab = 3;
// MakePoint stores Labs counted from here, so an a of -20 is kept as 108, and Find passes the same
// offsets to TakePlanes. Both must change together.
constexpr std::array<float, kLab> kLowest{0, -128, -128};

using Labs = std::span<const float>;

// How far the colour of a tint has come on the way from one to another.
float PartOfWay(Labs from, Labs tint, Labs to) {
  // Projects the tint onto the straight line between both colours. From L 100 to L 50, with equal
  // a and b, a tint of L 80 has along = 1000 and squares = 2500, which is 0.4 of the way. Ends of
  // the same colour give 0 instead of a division by zero.
  float squares = 0, along = 0;
  for (std::size_t i = 0; i < kLab; ++i) {
    squares += (to[i] - from[i]) * (to[i] - from[i]);
    along += (to[i] - from[i]) * (tint[i] - from[i]);
  }
  return squares > 0 ? std::clamp(along / squares, 0.0F, 1.0F) : 0;
}

// Where bytes lie among the gradations, which rise from 0 to 255, as their tints show it: other inks hardly
// change that. Of equal gradations the first stands for all.
std::array<SparsePoints::Place, 256> PlacesOn(const Gradations& gradations, Labs tints) {
  const auto labOf = [&](int byte) { return tints.subspan(byte * kLab, kLab); };
  std::array<SparsePoints::Place, 256> places{};
  int next = 0;
  for (int byte = 1; byte < 256; ++byte) {
    while (gradations[next] < byte) ++next;
    // Byte 0 keeps place 0, so next is at least 1 here. With gradations 0, 64 and 255, byte 64
    // ends cell 0 and byte 65 lies in cell 1. A byte that is a gradation takes the whole cell, as
    // PartOfWay would put it at the start where both ends look alike. The list must reach 255, or
    // the search runs past it.
    const int cell = next - 1;
    const float part = PartOfWay(labOf(gradations[cell]), labOf(byte), labOf(gradations[next]));
    places[byte] = static_cast<SparsePoints::Place>(
        cell * SparsePoints::kParts +
        (gradations[next] == byte ? SparsePoints::kParts : std::lround(part * SparsePoints::kParts)));
  }
  return places;
}

void LookUpPlaces(const std::array<SparsePoints::Place, 256>& places, const std::uint8_t* plane,
                  std::size_t count, SparsePoints::Place* found) {
  const SparsePoints::Place* const ofByte = places.data();
  std::size_t p = 0;
  // Compilers don't take four at a time by themselves.
  for (; p + 4 <= count; p += 4) {
    const SparsePoints::Place four[] = {ofByte[plane[p]], ofByte[plane[p + 1]], ofByte[plane[p + 2]],
                                        ofByte[plane[p + 3]]};
    std::copy_n(four, 4, found + p);
  }
  for (; p < count; ++p) found[p] = ofByte[plane[p]];
}

}  // namespace

std::unique_ptr<const LabsOfInks> LabsOfInks::Make(const UnifiedGrid& grid, const GridPoints& points,
                                                   std::size_t mostMemory) {
  std::vector<int> counts;
  for (const Gradations& list : grid.gradations) counts.push_back(static_cast<int>(list.size()));
  if (!SparsePoints::CanHold(counts, kLab)) return nullptr;
  std::unique_ptr<LabsOfInks> labs(new LabsOfInks(grid, points, mostMemory, counts));
  return labs->FindPlaces() ? std::move(labs) : nullptr;
}

LabsOfInks::LabsOfInks(const UnifiedGrid& grid, const GridPoints& points, std::size_t mostMemory,
                       std::span<const int> counts)
    : grid_(grid),
      points_(points),
      mostMemory_(mostMemory),
      table_(counts, kLab, PagesOfTable::small, mostMemory / 2) {}

bool LabsOfInks::FindPlaces() {
  constexpr std::size_t kBytes = 256;
  const std::size_t inks = grid_.channels.size();
  std::vector<double> tints(inks * kBytes * inks, 1.0);
  for (std::size_t i = 0; i < inks * kBytes; ++i) tints[i * inks + i / kBytes] = 1 - (i % kBytes) / 255.0;
  std::vector<float> labs(inks * kBytes * kLab);
  if (!points_.Calculate(tints, labs)) return false;
  for (std::size_t ink = 0; ink < inks; ++ink)
    places_.push_back(
        PlacesOn(grid_.gradations[ink], Labs(labs).subspan(ink * kBytes * kLab, kBytes * kLab)));
  return true;
}

bool LabsOfInks::MakePoint(std::uint32_t point) const {
  // Bytes rise from no ink to solid and device values fall, so gradation 51 becomes 0.8. The array
  // starts without values, so the channels must cover 0 to inks - 1.
  std::array<double, SparsePoints::kMostInputs> device;
  const std::size_t inks = places_.size();
  for (std::size_t ink = 0; ink < inks; ++ink)
    device[grid_.channels[ink]] =
        1 - grid_.gradations[ink][table_.GetIndex(point, static_cast<int>(ink))] / 255.0;
  std::array<float, kLab> lab;
  if (!points_.CalculateSome(std::span(device).first(inks), lab)) return false;
  for (std::size_t i = 0; i < kLab; ++i) lab[i] -= kLowest[i];
  table_.Set(point, lab);
  return true;
}

bool LabsOfInks::Find(std::span<const std::uint8_t* const> planes, std::size_t count,
                      std::array<float*, 3> labs, const std::stop_token& end) const {
  if (table_.GetMemory() > mostMemory_) table_.Forget();
  SparsePoints::Colours colours;
  for (std::size_t first = 0; first < count; first += colours.count) {
    colours.count = std::min(count - first, SparsePoints::kColours);
    for (std::size_t ink = 0; ink < places_.size(); ++ink)
      LookUpPlaces(places_[ink], planes[ink] + first, colours.count, colours.places[ink]);
    // A wish to end counts as a failed point, so it takes effect when a point has to be made.
    // Earlier blocks are already in labs by then.
    if (!table_.Interpolate(colours,
                            [&](std::uint32_t point) { return !end.stop_requested() && MakePoint(point); }))
      return false;
    table_.TakePlanes(colours, {labs[0] + first, labs[1] + first, labs[2] + first}, kLowest);
  }
  return true;
}
