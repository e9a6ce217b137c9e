#include "strategy/job/paper_under_others.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "platform/colour/labspace.h"
#include "platform/numeric/bytes.h"

namespace {

int CountInks(const LinkPipeline& pipeline) {
  return pipeline.GetProcesses().GetPar().destination->GetNrInks();
}

// Colours that are so near to each other change alike, which saves photographs most of the time.
std::uint8_t Round(int amount) {
  constexpr int kStep = 3;  // divides 255
  return static_cast<std::uint8_t>((amount + kStep / 2) / kStep * kStep);
}

}  // namespace

PaperUnderOthers::PaperUnderOthers(std::shared_ptr<const LinkPipeline> pipeline)
    : pipeline_(std::move(pipeline)), known_(2 * CountInks(*pipeline_), CountInks(*pipeline_)) {}

bool PaperUnderOthers::TakeOut(LinkPress& press, const std::uint8_t* lacking, std::uint8_t* inks) const {
  // Nothing shows through solid black, and text stays as it is.
  const int black = pipeline_->GetProcesses().GetBlackInk();
  if (black >= 0 && inks[black] == 255) return true;
  std::vector<std::uint8_t> withLacking(press.Inks());
  for (std::size_t ink = 0; ink < withLacking.size(); ++ink)
    withLacking[ink] = static_cast<std::uint8_t>(255 - mul(255 - inks[ink], 255 - lacking[ink]));
  LinkPress::Lab wanted, darker;
  if (!press.Print(inks, wanted) || !press.Print(withLacking.data(), darker)) return false;
  // What the lacking inks would take of the light comes back, up to that of bare paper.
  const TLabSpace onPaper(std::array{1.0, 1.0, 1.0});
  onPaper.LabToXYZ(wanted, wanted);
  onPaper.LabToXYZ(darker, darker);
  for (std::size_t i = 0; i < wanted.size(); ++i)
    wanted[i] = std::min(1.0, wanted[i] * wanted[i] / darker[i]);
  onPaper.XYZToLab(wanted, wanted);
  return press.ChangeInks(wanted, inks, {{.ofEach = 1, .addsProcessInks = true}});
}

bool PaperUnderOthers::TakeOut(std::span<const std::uint8_t* const> lacking,
                               std::span<std::uint8_t* const> printed, std::size_t count) const {
  const std::size_t inks = printed.size();
  std::vector<std::size_t> pixels;
  for (std::size_t i = 0; i < count; ++i)
    if (std::ranges::any_of(lacking, [i](const std::uint8_t* plane) { return plane[i] != 0; }))
      pixels.push_back(i);
  if (pixels.empty()) return true;
  std::vector<std::uint8_t> colours(2 * inks * pixels.size()), changed(inks * pixels.size());
  for (std::size_t i = 0; i < pixels.size(); ++i)
    for (std::size_t ink = 0; ink < inks; ++ink) {
      colours[2 * inks * i + ink] = Round(lacking[ink][pixels[i]]);
      colours[2 * inks * i + inks + ink] = Round(printed[ink][pixels[i]]);
    }
  const auto make = [&](std::size_t i, std::span<std::uint8_t> made) {
    const std::uint8_t* const colour = &colours[2 * inks * i];
    std::copy_n(colour + inks, inks, made.begin());
    const auto turn = pipeline_->IsParallel() ? std::unique_lock<std::mutex>() : std::unique_lock(*turn_);
    const auto press = presses_.Take([this] { return std::make_unique<LinkPress>(*pipeline_); });
    return TakeOut(*press, colour, made.data());
  };
  if (!known_.Print(colours, changed, make)) return false;
  for (std::size_t i = 0; i < pixels.size(); ++i)
    for (std::size_t ink = 0; ink < inks; ++ink) {
      std::uint8_t& amount = printed[ink][pixels[i]];
      const int change = changed[inks * i + ink] - colours[2 * inks * i + inks + ink];
      amount = static_cast<std::uint8_t>(std::clamp(amount + change, 0, 255));
    }
  return true;
}
