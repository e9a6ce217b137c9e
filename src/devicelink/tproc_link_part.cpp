/*
 * Lets the link of a whole process convert pixels that hold just some of its inks. ComputeTables
 * matches the inks of both sources by their ids and wraps the converter of the whole link instead
 * of making tables of its own. For each ink of the whole, the wrapper hands on the caller's plane
 * where the part has that ink, else a constant plane of no ink.
 */
#include "devicelink/tproc_link_part.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <vector>

namespace {

class PartConverter : public LinkConverter {
 public:
  // The places tell for each ink of the whole which one of the part it is, or -1.
  PartConverter(std::shared_ptr<const LinkConverter> whole, std::vector<int> places, int noInk)
      : whole_(std::move(whole)), places_(std::move(places)), noInk_(static_cast<std::uint8_t>(noInk)) {}

  int Convert(const LinkPixels& pixels) const override {
    // Lacking inks get a plane of their own, with the steps of the others.
    constexpr std::size_t kChunk = 1024;
    const std::size_t step = std::abs(pixels.inStep);
    const std::vector<std::uint8_t> noInk(std::min(kChunk, pixels.count) * step + 1, noInk_);
    // With a negative step the plane is read from its last byte down. The one byte added to its
    // size leaves a valid start even for a step of 0.
    const std::uint8_t* const noInkStart = pixels.inStep < 0 ? &noInk.back() : noInk.data();

    std::vector<const std::uint8_t*> in(places_.size());
    for (std::size_t first = 0; first < pixels.count; first += kChunk) {
      const PartOfPixels chunk(pixels, first, std::min(first + kChunk, pixels.count));
      LinkPixels ofWhole = chunk.Get();
      std::ranges::transform(places_, in.begin(),
                             [&](int place) { return place < 0 ? noInkStart : chunk.Get().in[place]; });
      ofWhole.in = in;
      // The first failure ends the conversion, with the chunks before it already converted.
      if (const int result = whole_->Convert(ofWhole); result != 0) return result;
    }
    return 0;
  }

 private:
  const std::shared_ptr<const LinkConverter> whole_;
  const std::vector<int> places_;
  const std::uint8_t noInk_;
};

}  // namespace

std::shared_ptr<const LinkConverter> TProcLinkPart::ComputeTables() {
  auto converter = whole_->GetConverter(std::numeric_limits<std::size_t>::max());
  if (!converter) return nullptr;
  const auto& inks = GetProcLinkPar().source->GetHeader().inkIds;
  std::vector<int> places;
  // The order is that of the whole: for its inks 1, 2, 3, 4 and a part with 4, 1, the places are
  // 1, -1, -1, 0.
  for (const int ink : whole_->GetProcLinkPar().source->GetHeader().inkIds) {
    const auto place = std::ranges::find(inks, ink);
    places.push_back(place == inks.end() ? -1 : static_cast<int>(place - inks.begin()));
  }
  return std::make_shared<PartConverter>(std::move(converter), std::move(places),
                                         GetProcLinkPar().encoding.inNoInk);
}
