#include "refinement/section_converter.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "cgats/chart.h"
#include "platform/colour/tcgats.h"
#include "platform/numeric/bytes.h"
#include "refinement/grid_converter.h"

namespace {

template <class Planes>
std::vector<const std::uint8_t*> PointersTo(const Planes& planes) {
  std::vector<const std::uint8_t*> pointers;
  for (const auto& plane : planes) pointers.push_back(plane.data());
  return pointers;
}

}  // namespace

std::shared_ptr<const SectionConverter> SectionConverter::Make(TLibrary& library, TQor::InkSet inkSet,
                                                               std::span<const RefinedColour> colours,
                                                               ImageCurves curves) {
  if (colours.empty()) return nullptr;
  TCgats table = MakeChart(colours);
  table.SetInkSet(inkSet);
  std::string reason;
  auto chart = Chart::FindGrid(library, {.table = table, .requested = inkSet}, reason);
  if (!chart) return nullptr;
  const ImageCurves plain = ImageCurves::Plain(chart->grid.GetNrOfInks());
  std::vector<md_tetrab> sections;
  for (std::size_t series = 0; series < chart->grid.GetSeries().size(); ++series) {
    auto section = MakeChartTable(*chart, static_cast<int>(series), colours, plain);
    if (!section) return nullptr;
    sections.push_back(std::move(*section));
  }
  return std::shared_ptr<const SectionConverter>(
      new SectionConverter(std::move(*chart), std::move(sections), std::move(curves)));
}

SectionConverter::SectionConverter(ChartGrid chart, std::vector<md_tetrab> sections, ImageCurves curves)
    : chart_(std::move(chart)), sections_(std::move(sections)), curves_(std::move(curves)) {}

// What a call works with.
struct SectionConverter::Room {
  explicit Room(std::size_t inks, std::size_t sections)
      : inks(inks), mixed(inks), taken(inks), corrected(inks), members(sections) {}

  Planes inks;              // bytes: asked for at first, then corrected
  Planes mixed;             // of the pixels between the sections
  Planes taken, corrected;  // of the pixels that a section corrects
  std::vector<Pixels> members;
  Pixels others;
};

int SectionConverter::Convert(const LinkPixels& pixels) const {
  Room room(pixels.in.size(), sections_.size());
  for (std::size_t first = 0; first < pixels.count; first += kMostPixels)
    ConvertSome(PartOfPixels(pixels, first, std::min(first + kMostPixels, pixels.count)).Get(), room);
  return 0;
}

void SectionConverter::ConvertSome(const LinkPixels& pixels, Room& room) const {
  const auto& [in, inStep, out, outStep, count] = pixels;
  for (std::size_t ink = 0; ink < in.size(); ++ink)
    LookUpBytes(in[ink], inStep, room.inks[ink].data(), 1, count, curves_.in.data());

  room.others.clear();
  for (Pixels& members : room.members) members.clear();
  const std::vector<int> sections = chart_.grid.FindSeriesOfSamples(PointersTo(room.inks), count);
  for (std::size_t i = 0; i < sections.size(); ++i)
    (sections[i] < 0 ? room.others : room.members[sections[i]]).push_back(static_cast<std::uint16_t>(i));
  for (std::size_t section = 0; section < sections_.size(); ++section) {
    const Pixels& members = room.members[section];
    if (members.empty()) continue;
    Correct(section, room.inks, members, room);
    for (std::size_t ink = 0; ink < in.size(); ++ink)
      for (std::size_t i = 0; i < members.size(); ++i) room.inks[ink][members[i]] = room.corrected[ink][i];
  }
  if (!room.others.empty()) MixSections(room);

  for (std::size_t ink = 0; ink < in.size(); ++ink)
    if (out[ink]) LookUpBytes(room.inks[ink].data(), 1, out[ink], outStep, count, curves_.out[ink].data());
}

// Some pixels of the source, by the inks that the section varies.
void SectionConverter::Correct(std::size_t section, const Planes& source, const Pixels& pixels,
                               Room& room) const {
  const std::vector<int>& keys = chart_.grid.GetSeries()[section].keys;
  std::vector<const std::uint8_t*> in;
  std::vector<std::uint8_t*> out;
  for (std::size_t ink = 0; ink < keys.size(); ++ink) {
    out.push_back(room.corrected[ink].data());
    if (keys[ink] < TProcDataStructure::kPrimary) continue;
    for (std::size_t i = 0; i < pixels.size(); ++i) room.taken[ink][i] = source[ink][pixels[i]];
    in.push_back(room.taken[ink].data());
  }
  md_tetrab_interp(sections_[section], in.data(), 1, out.data(), 1, pixels.size());
}

// Pixels that no section has are corrected by those that are near. Inks that a section doesn't vary keep
// their distance from what it has of them.
void SectionConverter::MixSections(Room& room) const {
  const std::size_t inks = room.inks.size(), count = room.others.size();
  for (std::size_t ink = 0; ink < inks; ++ink)
    for (std::size_t i = 0; i < count; ++i) room.mixed[ink][i] = room.inks[ink][room.others[i]];
  const std::vector<double> weights = chart_.grid.GetSeriesWeights8(PointersTo(room.mixed), count);

  // As sums of changes, which are cut off in the end.
  std::vector<double> changes(inks * count, 0.5);
  for (std::size_t section = 0; section < sections_.size(); ++section) {
    const double* const weightOf = &weights[section * count];
    Pixels pixels;
    for (std::size_t i = 0; i < count; ++i)
      if (weightOf[i] > 0) pixels.push_back(static_cast<std::uint16_t>(i));
    if (pixels.empty()) continue;
    Correct(section, room.mixed, pixels, room);
    for (std::size_t ink = 0; ink < inks; ++ink) {
      const int key = chart_.grid.GetSeries()[section].keys[ink];
      const int held = key == TProcDataStructure::kSolid ? 255 : 0;
      const std::uint8_t* const asked = room.mixed[ink].data();
      const std::uint8_t* const corrected = room.corrected[ink].data();
      double* const change = &changes[ink * count];
      for (std::size_t i = 0; i < pixels.size(); ++i) {
        const std::size_t pixel = pixels[i];
        const int distance = key < TProcDataStructure::kPrimary ? asked[pixel] - held : 0;
        change[pixel] += weightOf[pixel] * (std::clamp(corrected[i] + distance, 0, 255) - asked[pixel]);
      }
    }
  }
  for (std::size_t ink = 0; ink < inks; ++ink)
    for (std::size_t i = 0; i < count; ++i)
      room.inks[ink][room.others[i]] =
          static_cast<std::uint8_t>(room.mixed[ink][i] + changes[ink * count + i]);
}
