/*
 * Converts process and spot inks together, with the process inks first among the input planes and
 * the spots behind them. Parts of the pixels that need no more than a pair of spot inks go through
 * both tables in one interpolation. Other parts are converted by each link alone, and the two
 * prints are then multiplied. Pixels with gaps between them are first regrouped in chunks, which
 * come back to the same Convert.
 */
#include "strategy/job/joined_links.h"

#include <algorithm>
#include <array>
#include <utility>

#include "devicelink/table/ink_pairs.h"
#include "devicelink/table/link_table.h"
#include "platform/numeric/bytes.h"

namespace {

using Table = std::shared_ptr<const LinkTable>;
using Pairs = std::shared_ptr<const PairsOfInks>;

class JoinedLinks : public LinkConverter {
 public:
  JoinedLinks(Table process, Pairs spots) : process_(std::move(process)), spots_(std::move(spots)) {
    // The table is its own inverse, 255 - (255 - 40) = 40, so one serves for both directions.
    for (int byte = 0; byte < 256; ++byte) free_[byte] = static_cast<std::uint8_t>(255 - byte);
  }

  int Convert(const LinkPixels& pixels) const override {
    if (pixels.inStep != 1) return ConvertSideBySide(pixels);
    const md_tetrab* const process = process_->GetTableAlone();
    if (!process) return ConvertApart(pixels);
    const std::stop_token end = pixels.GetEnd();
    const auto spots = pixels.in.subspan(process->inputs);
    for (const PartWithInks& part : FindParts(spots, pixels.count)) {
      const PartOfPixels some(pixels, part.first, part.end);
      const LinkPixels& now = some.Get();
      // Parts are judged one by one, so a busy stretch slows down only itself.
      if (!part.isSimple) {
        if (ConvertApart(now) != 0) return -1;
        continue;
      }
      const PairsOfInks::Pair pair = spots_->Find(spots, part, end);
      // The search gets the stop token too. Parts before this one are already written when -1 is
      // returned.
      if (!pair.table) return -1;
      md_tetrab_interp(*process, now.in.data(), 1, now.out.data(), now.outStep, now.count,
                       {*pair.table, pair.planes.data(), 255});
    }
    return 0;
  }

 private:
  // Looking for the inks of a part reads each plane as a whole, which takes pixels without gaps.
  int ConvertSideBySide(const LinkPixels& pixels) const {
    constexpr std::size_t kChunk = 4096;
    ChunkOfPixels chunks(pixels.in.size(), pixels.out.size(), kChunk);
    // The chunks have to arrive with a step of 1, or Convert would come back here without end.
    return chunks.ConvertAll(pixels, [this](const LinkPixels& chunk) { return Convert(chunk); });
  }

  int ConvertApart(const LinkPixels& pixels) const {
    constexpr std::size_t kChunk = 1024, kMostInks = 4;
    const int inks = process_->CountInputs();
    std::array<std::uint8_t, kMostInks * kChunk> printed;
    std::array<std::uint8_t*, kMostInks> planes;
    // One plane of kChunk bytes for each printed ink; the output may thus have no more than four.
    for (std::size_t ink = 0; ink < planes.size(); ++ink) planes[ink] = &printed[ink * kChunk];
    for (std::size_t first = 0; first < pixels.count; first += kChunk) {
      const PartOfPixels chunk(pixels, first, std::min(first + kChunk, pixels.count));
      LinkPixels part = chunk.Get();
      const auto in = part.in;
      const auto out = part.out;
      // The spots go to the scratch planes, which have no gaps, so the step of the output is set
      // aside until the process inks are printed.
      const std::ptrdiff_t outStep = std::exchange(part.outStep, 1);
      part.in = in.subspan(inks);
      part.out = std::span(planes).first(out.size());
      if (spots_->Convert(part) != 0) return -1;
      part.in = in.first(inks);
      part.out = out;
      part.outStep = outStep;
      if (process_->Convert(part) != 0) return -1;
      // What both prints leave free is multiplied: 128 over 128 leaves 127 * 127 / 255, about 63,
      // and so prints about 192. Output planes that are null are skipped.
      for (std::size_t ink = 0; ink < out.size(); ++ink)
        if (out[ink]) BlendMul(planes[ink], 1, out[ink], outStep, nullptr, part.count, free_, free_);
    }
    return 0;
  }

  const Table process_;
  const Pairs spots_;
  std::uint8_t free_[256];  // what an ink leaves, and the other way round
};

}  // namespace

std::shared_ptr<const LinkConverter> JoinLinks(const std::shared_ptr<const LinkConverter>& process,
                                               const std::shared_ptr<const LinkConverter>& spots) {
  // The casts look at the real type of each link and also give null for a null pointer. The joined
  // link shares ownership of both.
  auto first = std::dynamic_pointer_cast<const LinkTable>(process);
  auto pairs = std::dynamic_pointer_cast<const PairsOfInks>(spots);
  return first && pairs ? std::make_shared<JoinedLinks>(std::move(first), std::move(pairs)) : nullptr;
}
