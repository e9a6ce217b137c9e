/*
 * Converts the inks of a part by giving the link for the whole process its planes in the order it
 * expects, with a constant plane for each ink that the part lacks.
 */
#include "devicelink/table/tproc_link_part.h"

#include <algorithm>

PartConverter::PartConverter(std::shared_ptr<const LinkConverter> whole, std::vector<int> places, int noInk)
    : whole_(std::move(whole)), places_(std::move(places)), noInk_(static_cast<std::uint8_t>(noInk)) {}

int PartConverter::Convert(const LinkPixels& pixels) const {
  constexpr std::size_t kChunk = 1024;
  // One plane stands in for all lacking inks, so a chunk must not be longer than it.
  const std::vector<std::uint8_t> lacking(kChunk, noInk_);
  std::vector<const std::uint8_t*> planes(places_.size());
  ChunkOfPixels chunks(pixels.in.size(), pixels.out.size(), kChunk);
  return chunks.ConvertAll(pixels, [&](LinkPixels chunk) {
    std::ranges::transform(places_, planes.begin(),
                           [&](int place) { return place < 0 ? lacking.data() : chunk.in[place]; });
    chunk.in = planes;
    return whole_->Convert(chunk);
  });
}

std::shared_ptr<const LinkConverter> TProcLinkPart::ComputeTables() {
  auto converter = whole_->GetConverter();
  if (!converter) return nullptr;
  const auto& inks = GetProcLinkPar().source->GetHeader().inkIds;
  std::vector<int> places;
  for (const int ink : whole_->GetProcLinkPar().source->GetHeader().inkIds) {
    // Whole inks 7, 8, 9 and a part with 9, 7 give the places 1, -1, 0.
    const auto place = std::ranges::find(inks, ink);
    places.push_back(place == inks.end() ? -1 : static_cast<int>(place - inks.begin()));
  }
  return std::make_shared<PartConverter>(std::move(converter), std::move(places),
                                         GetProcLinkPar().encoding.inNoInk);
}
