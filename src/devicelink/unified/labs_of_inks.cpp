#include "devicelink/unified/labs_of_inks.h"

#include <algorithm>

namespace {

constexpr std::size_t kLab = 3;
constexpr std::array<float, kLab> kLowest{0, -128, -128};

// Where bytes lie among the gradations, which rise from 0 to 255. Of equal ones the first stands for all.
std::array<SparsePoints::Place, 256> PlacesOn(const Gradations& gradations) {
  std::array<SparsePoints::Place, 256> places{};
  int next = 0;
  for (int byte = 0; byte < 256; ++byte) {
    while (gradations[next] < byte) ++next;
    int part = 0;
    if (gradations[next] > byte) {
      const int start = gradations[next - 1], width = gradations[next] - start;
      part = ((byte - start) * SparsePoints::kParts + width / 2) / width;
    }
    places[byte] = static_cast<SparsePoints::Place>((next - (part > 0)) * SparsePoints::kParts + part);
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
  return std::unique_ptr<const LabsOfInks>(new LabsOfInks(grid, points, mostMemory, counts));
}

LabsOfInks::LabsOfInks(const UnifiedGrid& grid, const GridPoints& points, std::size_t mostMemory,
                       std::span<const int> counts)
    : grid_(grid),
      points_(points),
      mostMemory_(mostMemory),
      table_(counts, kLab, PagesOfTable::small, mostMemory / 2) {
  for (const Gradations& list : grid.gradations) places_.push_back(PlacesOn(list));
}

bool LabsOfInks::MakePoint(std::uint32_t point) const {
  std::array<double, SparsePoints::kMostInputs> device;
  const std::size_t inks = places_.size();
  for (std::size_t ink = 0; ink < inks; ++ink)
    device[grid_.channels[ink]] =
        1 - grid_.gradations[ink][table_.GetIndex(point, static_cast<int>(ink))] / 255.0;
  std::array<float, kLab> lab;
  if (!points_.CalculateOne(std::span(device).first(inks), lab)) return false;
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
    if (!table_.Interpolate(colours,
                            [&](std::uint32_t point) { return !end.stop_requested() && MakePoint(point); }))
      return false;
    table_.TakePlanes(colours, {labs[0] + first, labs[1] + first, labs[2] + first}, kLowest);
  }
  return true;
}
