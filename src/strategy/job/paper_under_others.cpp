#include "strategy/job/paper_under_others.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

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

InkChanges::InkChanges(std::shared_ptr<const LinkPipeline> pipeline, std::size_t planes)
    : pipeline_(std::move(pipeline)), known_(planes + CountInks(*pipeline_), CountInks(*pipeline_)) {}

bool InkChanges::Make(std::span<const std::uint8_t* const> asked, std::span<std::uint8_t* const> inks,
                      std::size_t count, const Change& change) const {
  std::vector<std::size_t> pixels;
  for (std::size_t i = 0; i < count; ++i)
    if (std::ranges::any_of(asked, [i](const std::uint8_t* plane) { return plane[i] != 0; }))
      pixels.push_back(i);
  if (pixels.empty()) return true;
  const std::size_t bytes = asked.size() + inks.size();
  std::vector<std::uint8_t> colours, changed(inks.size() * pixels.size());
  colours.reserve(bytes * pixels.size());
  for (const std::size_t i : pixels) {
    for (const std::uint8_t* const plane : asked) colours.push_back(Round(plane[i]));
    for (const std::uint8_t* const ink : inks) colours.push_back(Round(ink[i]));
  }
  const auto make = [&](std::size_t i, std::span<std::uint8_t> made) {
    const std::uint8_t* const colour = &colours[bytes * i];
    std::copy_n(colour + asked.size(), made.size(), made.begin());
    const auto turn = pipeline_->IsParallel() ? std::unique_lock<std::mutex>() : std::unique_lock(*turn_);
    const auto press = presses_.Take([this] { return std::make_unique<LinkPress>(*pipeline_); });
    return change(*press, colour, made.data());
  };
  if (!known_.Print(colours, changed, make)) return false;
  for (std::size_t i = 0; i < pixels.size(); ++i)
    for (std::size_t ink = 0; ink < inks.size(); ++ink) {
      std::uint8_t& amount = inks[ink][pixels[i]];
      const int more = changed[inks.size() * i + ink] - colours[bytes * i + asked.size() + ink];
      amount = static_cast<std::uint8_t>(std::clamp(amount + more, 0, 255));
    }
  return true;
}

// ---- the page ----

PaperUnderOthers::PaperUnderOthers(const std::shared_ptr<const LinkPipeline>& pipeline)
    : black_(pipeline->GetProcesses().GetBlackInk()), changes_(pipeline, CountInks(*pipeline)) {}

bool PaperUnderOthers::TakeOut(std::span<const std::uint8_t* const> lacking,
                               std::span<std::uint8_t* const> printed, std::size_t count) const {
  return changes_.Make(
      lacking, printed, count, [this](LinkPress& press, const std::uint8_t* less, std::uint8_t* inks) {
        // Nothing shows through solid black, and text stays as it is.
        if (black_ >= 0 && inks[black_] == 255) return true;
        std::vector<std::uint8_t> withLacking(press.Inks());
        for (std::size_t ink = 0; ink < withLacking.size(); ++ink)
          withLacking[ink] = static_cast<std::uint8_t>(255 - mul(255 - inks[ink], 255 - less[ink]));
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
      });
}

// ---- the inks over it ----

InksOnPaperOfPage::InksOnPaperOfPage(std::shared_ptr<const LinkConverter> inks,
                                     const std::shared_ptr<const LinkPipeline>& pipeline,
                                     std::vector<std::uint8_t> own, std::vector<std::uint8_t> ofPage)
    : inks_(std::move(inks)), own_(std::move(own)), ofPage_(std::move(ofPage)), changes_(pipeline, 1) {}

int InksOnPaperOfPage::Convert(const LinkPixels& pixels) const {
  if (inks_->Convert(pixels) != 0) return -1;
  std::vector<std::uint8_t> free(pixels.count, 255);
  for (std::size_t i = 0; i < pixels.count; ++i)
    for (const std::uint8_t* const ink : pixels.in)
      free[i] = mul(free[i], 255 - ink[static_cast<std::ptrdiff_t>(i) * pixels.inStep]);
  const std::uint8_t* const plane = free.data();
  const auto put = [this](LinkPress& press, const std::uint8_t* left, std::uint8_t* inks) {
    return PutOnPage(press, *left / 255.0, inks);
  };
  return changes_.Make({&plane, 1}, pixels.out, pixels.count, put) ? 0 : -1;
}

// As much of the other paper as the inks leave free, and then what that changes of the colour.
bool InksOnPaperOfPage::PutOnPage(LinkPress& press, double free, std::uint8_t* inks) const {
  constexpr int kMostSteps = 3;
  LinkPress::Lab wanted, own, ofPage, printed;
  if (!press.Print(inks, wanted) || !press.Print(own_.data(), own) || !press.Print(ofPage_.data(), ofPage))
    return false;
  for (std::size_t i = 0; i < wanted.size(); ++i) wanted[i] += free * (ofPage[i] - own[i]);
  for (std::size_t ink = 0; ink < own_.size(); ++ink)
    inks[ink] = static_cast<std::uint8_t>(
        std::clamp(std::lround(inks[ink] + free * (ofPage_[ink] - own_[ink])), 0L, 255L));
  for (int i = 0; i < kMostSteps; ++i) {
    if (!press.Print(inks, printed)) return false;
    if (Distance(printed, wanted) <= LinkPress::kSame) break;
    if (!press.ChangeInks(wanted, inks, {{.ofEach = 1, .addsProcessInks = true}})) return false;
  }
  return true;
}
