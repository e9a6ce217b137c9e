#include "devicelink/limits/clean_refinement.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "devicelink/limits/color_cleaner.h"
#include "devicelink/tproc_link_par.h"

namespace {

class CleanRefinement : public LinkConverter {
 public:
  CleanRefinement(std::shared_ptr<const LinkConverter> refinement, ColorCleaner cleaner)
      : refinement_(std::move(refinement)), cleaner_(std::move(cleaner)) {}

  int Convert(const LinkPixels& pixels) const override {
    constexpr std::size_t kTogether = 1024;
    std::vector<float> asked(kTogether * pixels.in.size()), printed(pixels.out.size());
    for (std::size_t first = 0; first < pixels.count; first += kTogether)
      if (ConvertSome(PartOfPixels(pixels, first, std::min(first + kTogether, pixels.count)).Get(), asked,
                      printed) != 0)
        return -1;
    return 0;
  }

 private:
  // Planes may be converted in place.
  int ConvertSome(const LinkPixels& pixels, std::span<float> asked, std::span<float> printed) const {
    const auto& [in, inStep, out, outStep, count, end] = pixels;
    const std::size_t inks = in.size();
    for (std::size_t ink = 0; ink < inks; ++ink)
      for (std::size_t i = 0; i < count; ++i)
        asked[i * inks + ink] = in[ink][static_cast<std::ptrdiff_t>(i) * inStep];
    if (refinement_->Convert(pixels) != 0) return -1;
    for (std::size_t i = 0; i < count; ++i) {
      const std::ptrdiff_t pixel = static_cast<std::ptrdiff_t>(i) * outStep;
      for (std::size_t ink = 0; ink < inks; ++ink) printed[ink] = out[ink] ? out[ink][pixel] : 0;
      if (!cleaner_.Apply(asked.subspan(i * inks, inks), printed)) continue;
      for (std::size_t ink = 0; ink < inks; ++ink)
        if (out[ink]) out[ink][pixel] = static_cast<std::uint8_t>(std::lrint(printed[ink]));
    }
    return 0;
  }

  const std::shared_ptr<const LinkConverter> refinement_;
  const ColorCleaner cleaner_;
};

}  // namespace

std::shared_ptr<const LinkConverter> KeepCleanColours(std::shared_ptr<const LinkConverter> refinement,
                                                      const TProcLinkPar& par, BlackAlone black) {
  const int inks = par.destination->GetNrInks();
  const auto print = [&](std::span<const std::uint8_t> colours) -> std::optional<std::vector<float>> {
    std::vector<std::uint8_t> printed(colours.begin(), colours.end());
    const auto planes = PlanesOf(printed.data(), inks);
    const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
    if (refinement->Convert(
            {.in = in, .inStep = inks, .out = planes, .outStep = inks, .count = printed.size() / inks}) != 0)
      return std::nullopt;
    return std::vector<float>(printed.begin(), printed.end());
  };
  auto cleaner = ColorCleaner::Make(par, {.print = print,
                                          .mostInk = static_cast<double>(inks),
                                          .solids = ColorCleaner::Solids::kept,
                                          .hasCleanBlack = black == BlackAlone::kept});
  if (!cleaner) return nullptr;
  if (!cleaner->HasCleanColours()) return refinement;
  return std::make_shared<CleanRefinement>(std::move(refinement), *std::move(cleaner));
}
