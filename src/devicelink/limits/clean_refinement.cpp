/*
 * Puts a clean-colour step behind a refinement that leads from a press to itself. KeepCleanColours
 * has the refinement print sample colours, from which a ColorCleaner is made, and wraps both in
 * one converter, unless there is nothing to keep clean or a colour fails. Each conversion then
 * goes block by block: the asked amounts are saved, the refinement runs, and the cleaner changes
 * just those pixels that have little ink beside the one or two that may be clean.
 */
#include "devicelink/limits/clean_refinement.h"

#include <algorithm>
#include <array>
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
    // The buffers belong to this call, not to the object, so that calls on several threads share
    // nothing that changes.
    Room room(pixels.in.size());
    for (std::size_t first = 0; first < pixels.count; first += kTogether)
      if (ConvertSome(PartOfPixels(pixels, first, std::min(first + kTogether, pixels.count)).Get(), room) !=
          0)
        return -1;
    return 0;
  }

 private:
  static constexpr std::size_t kTogether = 1024;
  using Plane = std::array<std::uint8_t, kTogether>;
  struct Room {
    explicit Room(std::size_t inks) : asked(inks), inks(inks), printed(inks) {}

    std::vector<Plane> asked;
    std::vector<float> inks, printed;  // of one pixel
  };

  int ConvertSome(const LinkPixels& pixels, Room& room) const {
    const auto& [in, inStep, out, outStep, count, end] = pixels;
    // Planes may be converted in place.
    for (std::size_t ink = 0; ink < in.size(); ++ink)
      for (std::size_t i = 0; i < count; ++i)
        room.asked[ink][i] = in[ink][static_cast<std::ptrdiff_t>(i) * inStep];
    if (refinement_->Convert(pixels) != 0) return -1;
    // This goes over whole planes even in a last, shorter block. What lies behind `count` is left
    // from before and isn't read below.
    const Plane beside = CountInksBeside(room.asked);
    for (std::size_t i = 0; i < count; ++i) {
      // ShareOf gives 0 from this much of other inks on, so such pixels keep what the refinement
      // printed.
      if (beside[i] >= ColorCleaner::kMostBeside) continue;
      const std::ptrdiff_t pixel = static_cast<std::ptrdiff_t>(i) * outStep;
      for (std::size_t ink = 0; ink < in.size(); ++ink) {
        room.inks[ink] = room.asked[ink][i];
        // An ink without an output plane counts as none and isn't written back either.
        room.printed[ink] = out[ink] ? out[ink][pixel] : 0;
      }
      if (!cleaner_.Apply(room.inks, room.printed)) continue;
      for (std::size_t ink = 0; ink < in.size(); ++ink)
        if (out[ink]) out[ink][pixel] = static_cast<std::uint8_t>(std::lrint(room.printed[ink]));
    }
    return 0;
  }

  // The most that any ink has beside the two, or the one, that may be clean together. Most pixels of images
  // are told by that alone.
  Plane CountInksBeside(const std::vector<Plane>& asked) const {
    Plane first{}, second{}, third{};
    for (const Plane& ink : asked)
      for (std::size_t i = 0; i < kTogether; ++i) {
        // Keeps the three largest amounts of each pixel without sorting. Inks of 200, 10, 90 and
        // 30 end as first 200, second 90 and third 30: with pairs 30 is beside, without them 90.
        const std::uint8_t notFirst = std::min(first[i], ink[i]), notSecond = std::min(second[i], notFirst);
        first[i] = std::max(first[i], ink[i]);
        second[i] = std::max(second[i], notFirst);
        third[i] = std::max(third[i], notSecond);
      }
    return cleaner_.HasPairs() ? third : second;
  }

  const std::shared_ptr<const LinkConverter> refinement_;
  const ColorCleaner cleaner_;
};

}  // namespace

std::shared_ptr<const LinkConverter> KeepCleanColours(std::shared_ptr<const LinkConverter> refinement,
                                                      const TProcLinkPar& par, BlackAlone black) {
  const int inks = par.destination->GetNrInks();
  // This holds `refinement` by reference, so it may only run before the pointer is moved into the
  // result below. Make calls it at once and doesn't keep it.
  const auto print = [&](std::span<const std::uint8_t> colours) -> std::optional<std::vector<float>> {
    std::vector<std::uint8_t> printed(colours.begin(), colours.end());
    const auto planes = PlanesOf(printed.data(), inks);
    const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
    if (refinement->Convert(
            {.in = in, .inStep = inks, .out = planes, .outStep = inks, .count = printed.size() / inks}) != 0)
      return std::nullopt;
    return std::vector<float>(printed.begin(), printed.end());
  };
  // As many solids as there are inks mean no limit on their sum.
  auto cleaner = ColorCleaner::Make(par, {.print = print,
                                          .mostInk = static_cast<double>(inks),
                                          .solids = ColorCleaner::Solids::kept,
                                          .hasCleanBlack = black == BlackAlone::kept});
  if (!cleaner) return nullptr;
  if (!cleaner->HasCleanColours()) return refinement;
  return std::make_shared<CleanRefinement>(std::move(refinement), *std::move(cleaner));
}
