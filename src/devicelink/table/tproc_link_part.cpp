#include "devicelink/table/tproc_link_part.h"

#include <algorithm>

PartConverter::PartConverter(std::shared_ptr<const LinkConverter> whole, std::vector<int> places, int noInk)
    : whole_(std::move(whole)), places_(std::move(places)), noInk_(static_cast<std::uint8_t>(noInk)) {}

int PartConverter::Convert(const LinkPixels& pixels) const {
  // All inks get planes of their own: those that are lacking must have the step of the others.
  constexpr std::size_t kChunk = 1024;
  std::vector<std::uint8_t> inks(places_.size() * kChunk, noInk_);
  std::vector<const std::uint8_t*> planes(places_.size());
  for (std::size_t ink = 0; ink < planes.size(); ++ink) planes[ink] = &inks[ink * kChunk];

  for (std::size_t first = 0; first < pixels.count; first += kChunk) {
    const PartOfPixels chunk(pixels, first, std::min(first + kChunk, pixels.count));
    const auto& [in, inStep, out, outStep, count, end] = chunk.Get();
    for (std::size_t ink = 0; ink < planes.size(); ++ink) {
      if (places_[ink] < 0) continue;
      const std::uint8_t* from = in[places_[ink]];
      for (std::size_t i = 0; i < count; ++i, from += inStep) inks[ink * kChunk + i] = *from;
    }
    const int result = whole_->Convert(
        {.in = planes, .inStep = 1, .out = out, .outStep = outStep, .count = count, .end = end});
    if (result != 0) return result;
  }
  return 0;
}

std::shared_ptr<const LinkConverter> TProcLinkPart::ComputeTables() {
  auto converter = whole_->GetConverter();
  if (!converter) return nullptr;
  const auto& inks = GetProcLinkPar().source->GetHeader().inkIds;
  std::vector<int> places;
  for (const int ink : whole_->GetProcLinkPar().source->GetHeader().inkIds) {
    const auto place = std::ranges::find(inks, ink);
    places.push_back(place == inks.end() ? -1 : static_cast<int>(place - inks.begin()));
  }
  return std::make_shared<PartConverter>(std::move(converter), std::move(places),
                                         GetProcLinkPar().encoding.inNoInk);
}
