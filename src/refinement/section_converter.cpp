/*
 * Turns the ink bytes of pixels into corrected ones by mixing what the tables of one or more
 * correction sections give for them. Prepare tries to join all sections into a single table, and
 * Convert then needs just one interpolation. Without that table Convert goes block by block:
 * ConvertSome applies the input curves and weighs the sections for each pixel, AddSection adds the
 * share of one section to common sums, and the output curves come last. Working memory belongs to
 * the call, and joined_ is the one result that is set after construction.
 */
#include "refinement/section_converter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <utility>

#include "platform/numeric/bytes.h"
#include "platform/parallel/parallel_for.h"
#include "platform/text/messages.h"
#include "refinement/printed_points.h"

namespace {

// Pixels in one block. Their indices must fit the 16 bits that AddSection keeps them in.
constexpr std::size_t kMostPixels = 1024;

using Levels = std::vector<std::uint8_t>;

// Only which inks vary together is asked for; the sections have their own levels.
TProcDataStructure MakeStructure(std::span<const CorrectionSection> sections) {
  const std::vector<double> ends{1, 0};
  std::vector<TProcDataStructure::Series> series;
  for (const CorrectionSection& section : sections)
    series.push_back({section.keys, {{.primary = 1, .secondary = ends}, {.primary = 0, .secondary = ends}}});
  return TProcDataStructure::Make(static_cast<int>(sections[0].keys.size()), std::move(series)).value();
}

// For each ink those of all sections, rising.
std::vector<Levels> CollectLevels(std::span<const CorrectionSection> sections) {
  std::vector<Levels> levels(sections[0].keys.size());
  // A section has levels just for the inks that it varies, so `input` counts those while `ink`
  // counts all.
  for (const CorrectionSection& section : sections)
    for (std::size_t ink = 0, input = 0; ink < levels.size(); ++ink)
      if (section.keys[ink] >= TProcDataStructure::kPrimary) {
        // The union can't be written into a list that it reads from, so the old levels are moved
        // out first. Levels 0, 128, 255 and 0, 64, 255 become 0, 64, 128, 255.
        const Levels known = std::exchange(levels[ink], {});
        std::ranges::set_union(known, section.points.GetLevels()[input++], std::back_inserter(levels[ink]));
      }
  return levels;
}

}  // namespace

std::shared_ptr<const SectionConverter> SectionConverter::Make(const RefinedColours& refined,
                                                               ImageCurves curves) {
  std::string error;
  std::vector<CorrectionSection> sections = MakeCorrectionSections(refined, error);
  if (sections.empty()) return error_mess_fl(error), nullptr;
  const std::shared_ptr<const SectionConverter> converter(
      new SectionConverter(std::move(sections), std::move(curves)));
  // A single section needs no mixing: its table is copied at once, and Convert uses that from the
  // start.
  if (converter->sections_.size() == 1) converter->Prepare();
  return converter;
}

// The structure is made from the member, not from the parameter, which is empty by then. This
// needs sections_ to be declared before structure_, and one section at least.
SectionConverter::SectionConverter(std::vector<CorrectionSection> sections, ImageCurves curves)
    : sections_(std::move(sections)), structure_(MakeStructure(sections_)), curves_(std::move(curves)) {}

bool SectionConverter::IsSettled(std::span<const std::uint8_t> inks) const {
  // A colour that lies in no section is mixed of several, so its own measurement has no place in a
  // table.
  const auto section = std::ranges::find_if(
      sections_, [&](const CorrectionSection& section) { return HasInks(section.keys, inks); });
  return section == sections_.end() || section->points.AreAllKnownAround(inks);
}

bool SectionConverter::Prepare() const {
  // Callers that come together wait for one join. The answer is true even when the table would be
  // too large; joined_ then stays null and Convert mixes the sections.
  std::call_once(isPrepared_, [this] { joined_ = JoinSections(); });
  return true;
}

std::unique_ptr<md_tetrab> SectionConverter::JoinSections() const {
  constexpr double kMostBytes = 1 << 26;
  const std::vector<Levels> levels = CollectLevels(sections_);
  if (sections_.size() == 1) {
    // A copy, since the levels and curves are set in it while sections_ stays as it was made.
    auto table = std::make_unique<md_tetrab>(sections_[0].table);
    SetLevels(*table, levels, curves_);
    return table;
  }
  const int inks = structure_.GetNrOfInks();
  const std::size_t points = std::ranges::max(levels, {}, &Levels::size).size();
  // Each vertex has a byte for each ink. Seven inks with 9 levels take 33,480,783 bytes and pass;
  // with 10 levels they take 70,000,000, above the limit of 67,108,864. Reckoning in doubles keeps
  // large powers from overflowing.
  if (std::pow(points, inks) * inks > kMostBytes) return nullptr;

  auto table = std::make_unique<md_tetrab>(inks, inks, static_cast<int>(points));
  // This one is never prepared, so its Convert goes through the sections and doesn't join them
  // again. Its curves are plain because SetLevels puts the real ones into the finished table;
  // otherwise they would count twice.
  const SectionConverter plain(sections_, ImageCurves::Plain(inks));
  const auto fill = [&](int first, int end) {
    std::vector<std::size_t> place(inks);  // among the levels; the last ink turns fastest
    // A part can start at any vertex, so its number is taken apart into digits. With 9 points and
    // three inks, vertex 100 is at 1, 2, 1, as 1 * 81 + 2 * 9 + 1 = 100.
    for (int ink = inks, rest = first; ink-- > 0; rest /= static_cast<int>(points))
      place[ink] = rest % points;
    std::vector<std::uint8_t> colours(std::size_t(end - first) * inks);  // of the vertices, side by side
    for (std::uint8_t* colour = colours.data(); colour != colours.data() + colours.size(); colour += inks) {
      // All inks have as many points as the one with the most levels; those with fewer repeat
      // their last level.
      for (int ink = 0; ink < inks; ++ink)
        colour[ink] = levels[ink][std::min(place[ink], levels[ink].size() - 1)];
      // Counts on by one vertex: an ink that has passed its last point returns to 0 and the one
      // before it moves on.
      for (int ink = inks; ink-- > 0 && ++place[ink] == points;) place[ink] = 0;
    }
    return plain.Convert({.in = PlanesOf<const std::uint8_t>(colours.data(), inks),
                          .inStep = inks,
                          .out = PlanesOf(table->vertices.data() + std::size_t(first) * inks, inks),
                          .outStep = inks,
                          .count = static_cast<std::size_t>(end - first)});
  };
  TQor::ParallelFor(fill, static_cast<int>(md_tetrab_get_nrpoints(*table)), kMostPixels);
  SetLevels(*table, levels, curves_);
  return table;
}

// What a call works with.
struct SectionConverter::Room {
  explicit Room(std::size_t inks) : asked(inks), taken(inks), corrected(inks), sums(inks) {}

  template <class Value>
  using Planes = std::vector<std::array<Value, kMostPixels>>;
  Planes<std::uint8_t> asked;             // ink bytes
  Planes<std::uint8_t> taken, corrected;  // of the pixels that belong to a section
  Planes<double> sums;
};

int SectionConverter::Convert(const LinkPixels& pixels) const {
  if (joined_) {
    md_tetrab_interp(*joined_, pixels.in.data(), pixels.inStep, pixels.out.data(), pixels.outStep,
                     pixels.count);
    return 0;
  }
  Room room(pixels.in.size());
  for (std::size_t first = 0; first < pixels.count; first += kMostPixels)
    ConvertSome(PartOfPixels(pixels, first, std::min(first + kMostPixels, pixels.count)).Get(), room);
  return 0;
}

void SectionConverter::ConvertSome(const LinkPixels& pixels, Room& room) const {
  const auto& [in, inStep, out, outStep, count, end] = pixels;
  std::vector<const std::uint8_t*> planes;
  for (std::size_t ink = 0; ink < in.size(); ++ink) {
    LookUpBytes(in[ink], inStep, room.asked[ink].data(), 1, count, curves_.in.data());
    planes.push_back(room.asked[ink].data());
  }
  // The weights of the first section for all pixels come first, then those of the second, and so
  // on.
  const std::vector<double> weights = structure_.GetSeriesWeights8(planes, count);
  // What no section corrects stays as it is. Sums are cut off in the end.
  constexpr double kRounding = 0.5;
  // With weights 0.25 and 0.5 a quarter is left. An ink asked for as 200 that the sections correct
  // to 180 and 190 gives 50 + 45 + 95 + 0.5 = 190.5, which is cut off to 190.
  for (std::size_t i = 0; i < count; ++i) {
    double left = 1;
    for (std::size_t section = 0; section < sections_.size(); ++section) left -= weights[section * count + i];
    for (std::size_t ink = 0; ink < in.size(); ++ink)
      room.sums[ink][i] = left * room.asked[ink][i] + kRounding;
  }
  for (std::size_t section = 0; section < sections_.size(); ++section)
    AddSection(section, std::span(weights).subspan(section * count, count), room);
  // A null output plane is skipped.
  for (std::size_t ink = 0; ink < in.size(); ++ink)
    for (std::size_t i = 0; out[ink] && i < count; ++i)
      out[ink][static_cast<std::ptrdiff_t>(i) * outStep] =
          curves_.out[ink][static_cast<std::uint8_t>(room.sums[ink][i])];
}

// Inks that the section doesn't vary keep their distance from what it has of them.
void SectionConverter::AddSection(std::size_t section, std::span<const double> weights, Room& room) const {
  // Just the pixels in which the section has a part are packed together and interpolated; `pixels`
  // leads back to their places in the block.
  std::vector<std::uint16_t> pixels;
  for (std::size_t i = 0; i < weights.size(); ++i)
    if (weights[i] > 0) pixels.push_back(static_cast<std::uint16_t>(i));
  if (pixels.empty()) return;

  const std::vector<int>& keys = sections_[section].keys;
  std::vector<const std::uint8_t*> in;
  std::vector<std::uint8_t*> out;
  for (std::size_t ink = 0; ink < keys.size(); ++ink) {
    // The table gives all inks but takes only the varied ones, so the output is added before the
    // others are skipped.
    out.push_back(room.corrected[ink].data());
    if (keys[ink] < TProcDataStructure::kPrimary) continue;
    for (std::size_t i = 0; i < pixels.size(); ++i) room.taken[ink][i] = room.asked[ink][pixels[i]];
    in.push_back(room.taken[ink].data());
  }
  md_tetrab_interp(sections_[section].table, in.data(), 1, out.data(), 1, pixels.size());
  for (std::size_t ink = 0; ink < keys.size(); ++ink) {
    const bool isVaried = keys[ink] >= TProcDataStructure::kPrimary;
    const int held = keys[ink] == TProcDataStructure::kSolid ? 255 : 0;
    for (std::size_t i = 0; i < pixels.size(); ++i) {
      // Where an ink is held solid and 240 is asked for, the distance is -15: if the table gives
      // 250, the result is 235.
      const int distance = isVaried ? 0 : room.asked[ink][pixels[i]] - held;
      room.sums[ink][pixels[i]] += weights[pixels[i]] * std::clamp(out[ink][i] + distance, 0, 255);
    }
  }
}
