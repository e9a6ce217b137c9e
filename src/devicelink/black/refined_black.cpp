/*
 * Lets black alone pass through a refinement of images without other inks joining it. RefinedBlack
 * refines each level of black alone once and stores, for each ink, the difference between the
 * wanted and the refined value. BlackKeepingConverter turns these differences into bytes when it
 * is made. For each image it first notes the pixels with black, then runs the refinement, and last
 * adds the differences in proportion to the share of black.
 */
#include "devicelink/black/refined_black.h"

#include <array>
#include <iterator>
#include <utility>

#include "devicelink/black/pure_black.h"
#include "ink/tprocunified.h"

InksBesideBlack::InksBesideBlack(const TProc& process) {
  for (int ink = 0; ink < process.GetNrInks(); ++ink)
    if (ink != process.GetKInk() && (!process.IsUnifiedProc() || process.IsInkUsable(ink)))
      inks_.push_back(ink);
}

// Fills one row for each level from 0 to levels, so levels + 1 rows, with one change for each ink.
// The first loop collects what the refinement gives. The second needs the complete tone curve,
// since its end is reshaped.
RefinedBlack::RefinedBlack(const TProc& press, int levels, const Refine& refine)
    : black_(press.GetKInk()), levels_(levels), besideBlack_(press) {
  // What is printed on bare paper fades out under light tints.
  constexpr double kLightTint = 0.1;
  const std::size_t inks = press.GetNrInks();
  std::vector<double> refined;
  lin_interp_double tone;
  for (int level = 0; level <= levels_; ++level) {
    std::vector<double> device(inks, 1.0);
    device[black_] = 1 - static_cast<double>(level) / levels_;
    // Read before the refinement overwrites the device values.
    const double black = device[black_];
    refine(device);
    tone.insert(black, device[black_]);
    std::ranges::copy(device, std::back_inserter(refined));
  }
  tone = EndingInSolid(tone);
  for (int level = 0; level <= levels_; ++level) {
    const double amount = static_cast<double>(level) / levels_;
    // The weight falls from 1 on bare paper to 0.25 at 5 percent of black and to 0 from 10 percent
    // on. An ink refined to 0.98 at 5 percent is thus kept at 1 - 0.25 * 0.02 = 0.995.
    const double paper = std::pow(std::max(0.0, 1 - amount / kLightTint), 2);
    for (std::size_t ink = 0; ink < inks; ++ink) {
      const double kept =
          std::cmp_equal(ink, black_) ? *tone.inter(1 - amount) : 1 - paper * (1 - refined[ink]);
      changes_.push_back(kept - refined[level * inks + ink]);
    }
  }
}

double RefinedBlack::GetChange(int ink, double amountOfBlack) const {
  const double place = std::clamp(amountOfBlack, 0.0, 1.0) * levels_;
  // The last level has no row above it, so full black uses the pair below: with 255 levels, place
  // 255 gives row 254 and a weight of 1 for row 255.
  const int below = std::min(static_cast<int>(place), levels_ - 1);
  const std::size_t inks = changes_.size() / (levels_ + 1);
  return std::lerp(changes_[below * inks + ink], changes_[(below + 1) * inks + ink], place - below);
}

namespace {

constexpr int kSolid = 255;

class BlackKeepingConverter : public LinkConverter {
 public:
  BlackKeepingConverter(std::shared_ptr<const LinkConverter> refinement, const TProc& press)
      : refinement_(std::move(refinement)),
        black_(press, kSolid, [this](std::span<double> device) { RefineColour(device); }) {
    // Bytes grow with ink while device values fall, hence the minus: a change of 0.02 becomes
    // -5.1.
    for (int byte = 0; byte < 256; ++byte) {
      amounts_[byte] = static_cast<double>(byte) / kSolid;
      for (int ink = 0; ink < press.GetNrInks(); ++ink)
        changes_.push_back(static_cast<float>(-kSolid * black_.GetChange(ink, amounts_[byte])));
    }
  }

  int Convert(const LinkPixels& pixels) const override {
    // Must come before the conversion, which may write to the same planes that are read here.
    const std::vector<Kept> kept = FindBlack(pixels);
    if (refinement_->Convert(pixels) != 0) return -1;
    for (std::size_t ink = 0; ink < pixels.out.size(); ++ink) {
      if (!pixels.out[ink]) continue;
      for (const auto& [pixel, share, black] : kept) {
        std::uint8_t& byte = pixels.out[ink][pixel * pixels.outStep];
        // A byte of 10 with a share of 0.5 and a change of -5.1 becomes 7.45, which is stored as
        // 7.
        const float value = byte + share * changes_[black * pixels.out.size() + ink];
        byte = static_cast<std::uint8_t>(std::lrint(std::clamp(value, 0.0F, 255.0F)));
      }
    }
    return 0;
  }

 private:
  struct Kept {
    std::uint32_t pixel;
    float share;
    std::uint8_t black;
  };

  // Before planes are converted in place.
  std::vector<Kept> FindBlack(const LinkPixels& pixels) const {
    std::vector<Kept> kept;
    const int black = black_.GetBlack();
    for (std::size_t pixel = 0; pixel < pixels.count; ++pixel) {
      const auto byteOf = [&](int ink) { return pixels.in[ink][pixel * pixels.inStep]; };
      const double share = black_.GetShare([&](int ink) { return amounts_[byteOf(ink)]; });
      if (share > 0)
        kept.push_back({static_cast<std::uint32_t>(pixel), static_cast<float>(share), byteOf(black)});
    }
    return kept;
  }

  // Refines a single colour as an image of one pixel. As black has 255 levels, each level falls on
  // exactly one byte, and rounding removes the small errors of the division.
  void RefineColour(std::span<double> device) const {
    std::vector<std::uint8_t> bytes;
    for (const double value : device)
      bytes.push_back(static_cast<std::uint8_t>(std::lround((1 - value) * kSolid)));
    const auto inks = PlanesOf(bytes.data(), static_cast<int>(bytes.size()));
    const std::vector<const std::uint8_t*> in(inks.begin(), inks.end());
    refinement_->Convert({.in = in, .inStep = 1, .out = inks, .outStep = 1, .count = 1});
    for (std::size_t ink = 0; ink < bytes.size(); ++ink)
      device[ink] = 1 - static_cast<double>(bytes[ink]) / kSolid;
  }

  // Has to be declared before black_, whose constructor already calls RefineColour and so uses the
  // refinement.
  const std::shared_ptr<const LinkConverter> refinement_;
  const RefinedBlack black_;
  std::array<double, 256> amounts_{};
  std::vector<float> changes_{};  // of all inks, for each byte of black
};

}  // namespace

std::shared_ptr<const LinkConverter> KeepBlackAlone(std::shared_ptr<const LinkConverter> refinement,
                                                    const TProc& press) {
  return std::make_shared<BlackKeepingConverter>(std::move(refinement), press);
}
