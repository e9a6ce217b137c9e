#include "devicelink/table/tproc_link_dirty.h"

#include <algorithm>
#include <climits>
#include <tuple>
#include <utility>
#include <vector>

#include "devicelink/limits/ink_reduction.h"
#include "devicelink/table/ink_pairs.h"
#include "devicelink/table/table_sampling.h"
#include "devicelink/unified/images_by_colour.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"

namespace {

int GetMostInks(const TLibrary& library) {
  return std::clamp(GetSetting(library, Settings::kInksTogether), 1, kMostInksOfTable);
}

// Of images in amounts. Between black alone and rich colours a mixture can have more black beside other inks
// than the link allows.
class WithLessBlack : public LinkConverter {
 public:
  WithLessBlack(std::shared_ptr<const LinkConverter> images, const TProcLinkPar& par)
      : images_(std::move(images)),
        reduction_(par),
        mostInk_(par.GetMostInk().GetBytes() > 0 ? par.GetMostInk().GetBytes() : INT_MAX),
        caller_(par.encoding) {}

  int Convert(const LinkPixels& pixels) const override {
    constexpr std::size_t kChunk = 4096;
    ChunkOfPixels chunks(pixels.in.size(), pixels.out.size(), kChunk);
    return chunks.ConvertAll(pixels, [this](const LinkPixels& chunk) {
      std::vector<int> inks(chunk.out.size());
      const int result = images_->Convert(chunk);
      for (std::size_t i = 0; result == 0 && i < chunk.count; ++i) {
        std::ranges::transform(chunk.out, inks.begin(), [i](const auto* plane) { return plane[i]; });
        reduction_.Apply(inks, mostInk_);
        for (std::size_t ink = 0; ink < inks.size(); ++ink) chunk.out[ink][i] = caller_.out[inks[ink]];
      }
      return result;
    });
  }

 private:
  const std::shared_ptr<const LinkConverter> images_;
  const InkReduction reduction_;
  const int mostInk_;  // on a spot, 255 for one solid
  const EncodingCurves caller_;
};

}  // namespace

bool TProcLinkDirty::IsNeededFor(const TProcLinkPar& par) {
  TProc& source = *par.source;
  const int inks = source.GetNrInks();
  if (par.unified || inks <= GetMostInks(*par.GetLibrary()) || EqualsCi(source.GetType(), "spec") ||
      source.IsUnifiedProc() || par.destination->IsPseudoProc())
    return false;
  return inks > kMostInksOfTable || !(source.IsICCProc() || source.IsMCProc());
}

std::shared_ptr<const LinkConverter> TProcLinkDirty::ComputeTables() {
  const TProcLinkPar& par = GetProcLinkPar();
  // Images have their colours made later: this is where a host can stop its job.
  if (!TableProgress(*this, GetProgress(), 1).Advance(0)) return nullptr;
  const bool hasLessBlack = par.GetMostInk().black < 1;
  TProcLinkPar ofImages = par;
  if (hasLessBlack) std::tie(ofImages.encoding.outNoInk, ofImages.encoding.outSolid) = std::pair(0, 255);
  auto images = MakeImagesByColour(ofImages, GetPipeline());
  // Of more inks than that takes, each colour is converted by itself.
  if (!images) return TProcLink::ComputeTables();
  if (hasLessBlack) images = std::make_shared<WithLessBlack>(std::move(images), par);
  if (par.encoding != LinkEncoding()) return images;
  return std::make_shared<PairsOfInks>(std::move(images), par.source->GetNrInks(),
                                       par.destination->GetNrInks());
}
