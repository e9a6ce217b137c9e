/*
 * Converts pixels of many inks by tables of two inks wherever no more than two print, and hands
 * the rest to the full converter. FindParts cuts the pixels into runs and Convert goes through
 * them. For each simple run Find gets a table, which Make fills from the full converter when it is
 * first wanted. Tables stay in pairs_ for later calls, so even const methods add to them.
 */
#include "devicelink/table/ink_pairs.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

using Planes = std::span<const std::uint8_t* const>;

}  // namespace

// Neighbouring pixels, with the inks that any of them has.
struct PairsOfInks::Part {
  std::size_t first, end;
  int lowest = -1, highest = -1;  // may be the same one; -1 for none
  bool isSimple = true;           // there are no others: one look-up tells what they print

  // A third ink ends the simplicity: after 2 and 5, ink 3 is unknown while the two differ. From
  // then on lowest and highest are only the extremes.
  void Add(int ink) {
    const bool isKnown = ink == lowest || ink == highest;
    if (!isKnown && lowest != highest) isSimple = false;
    if (lowest < 0 || ink < lowest) lowest = ink;
    highest = std::max(highest, ink);
  }
};

// Cuts pixels where that makes simple parts.
std::vector<PairsOfInks::Part> PairsOfInks::FindParts(Planes inks, std::size_t count) {
  // Smaller parts would not be worth the finding of their tables.
  constexpr std::size_t kLeast = 256;
  Part whole{0, count};
  std::vector<int> printing;
  // With two inks or fewer the whole is simple anyway, so their planes needn't be searched.
  for (int ink = 0; ink < std::ssize(inks); ++ink)
    if (inks.size() <= 2 || HasInk(inks[ink], count)) {
      printing.push_back(ink);
      whole.Add(ink);
    }
  if (whole.isSimple) return {whole};

  std::vector<Part> parts;
  for (std::size_t first = 0; first < count; first += kLeast) {
    Part part{first, std::min(first + kLeast, count)};
    for (const int ink : printing)
      if (part.isSimple && HasInk(inks[ink] + first, part.end - first)) part.Add(ink);
    if (!parts.empty()) {
      Part& before = parts.back();
      Part both = before;
      both.end = part.end;
      // A simple part has no inks but these two, so adding them is enough to tell whether both
      // parts stay simple together.
      if (part.lowest >= 0) both.Add(part.lowest), both.Add(part.highest);
      // Simple parts join while they stay simple, and the others join each other. A simple part
      // next to one that isn't remains apart and keeps its quick look-up.
      if (part.isSimple ? both.isSimple : !before.isSimple) {
        before = both;
        continue;
      }
    }
    parts.push_back(part);
  }
  return parts;
}

PairsOfInks::PairsOfInks(std::shared_ptr<const LinkConverter> all, std::size_t inks, std::size_t printedInks)
    : all_(std::move(all)), inks_(inks), printedInks_(printedInks), pairs_(inks * inks) {}

// Stops with -1 at the first part that fails; what earlier parts wrote remains.
int PairsOfInks::Convert(const LinkPixels& pixels) const {
  if (pixels.inStep != 1) {
    constexpr std::size_t kChunk = 4096;
    ChunkOfPixels chunks(inks_, printedInks_, kChunk);
    return chunks.ConvertAll(pixels, [this](const LinkPixels& chunk) { return Convert(chunk); });
  }
  for (const Part& part : FindParts(pixels.in, pixels.count)) {
    const PartOfPixels some(pixels, part.first, part.end);
    const LinkPixels& now = some.Get();
    if (!part.isSimple) {
      if (all_->Convert(now) != 0) return -1;
      continue;
    }
    const Pair pair = Find(pixels.in, part, pixels.GetEnd());
    if (!pair.table) return -1;
    md_tetrab_interp(*pair.table, pair.planes.data(), 1, now.out.data(), now.outStep, now.count);
  }
  return 0;
}

PairsOfInks::Pair PairsOfInks::Find(Planes inks, const Part& part, const std::stop_token& end) const {
  // A part without ink takes the table of ink 0, whose plane is all zeros there.
  const std::size_t first = std::max(part.lowest, 0), second = std::max(part.highest, 0);
  Pair pair{nullptr, {inks[first] + part.first, inks[second] + part.first}};
  const auto meet = [&] {
    std::uint8_t most = 0;
    for (std::size_t i = 0; i < part.end - part.first; ++i)
      most = std::max(most, std::min(pair.planes[0][i], pair.planes[1][i]));
    return most > 0;
  };
  auto* table = &pairs_[first * inks_ + second];
  // A whole table that is made already is taken without searching the pixels for one that has both
  // inks.
  const bool isWhole = first == second || table->IsMade() || meet();
  // The first ink is the lower one here, so whole tables never use this mirrored place.
  if (!isWhole) table = &pairs_[second * inks_ + first];
  const auto* const made = table->Get(end, [&] { return Make(first, second, isWhole, end); });
  if (made) pair.table = made->get();
  return pair;
}

// With a row of 256 for each of 256 amounts of the second ink, a whole table takes 65536 colours.
// One for pixels without both takes 256 + 255 = 511, so it mustn't be used where the inks meet.
std::unique_ptr<md_tetrab> PairsOfInks::Make(std::size_t first, std::size_t second, bool isWhole,
                                             const std::stop_token& end) const {
  constexpr std::uint8_t kNone[256]{};
  bool isDone = true;
  const auto convert = [&](const auto* const* in, auto* const* out, std::ptrdiff_t outStep) {
    std::vector<const std::uint8_t*> inks(inks_, kNone);
    inks[first] = in[0];
    if (second != first) inks[second] = in[1];
    // Only the first one of a row with the second ink is without the other.
    const bool isRow = isWhole || *in[1] == 0;
    // After a failure the remaining rows aren't converted, and the table is dropped at the end.
    isDone = isDone && all_->Convert({.in = inks,
                                      .inStep = 1,
                                      .out = {out, printedInks_},
                                      .outStep = outStep,
                                      .count = isRow ? std::size_t{256} : 1,
                                      .end = &end}) == 0;
  };
  auto pair = md_tetrab_of_pairs(first == second ? 1 : 2, static_cast<int>(printedInks_), convert);
  return isDone ? std::move(pair) : nullptr;
}
