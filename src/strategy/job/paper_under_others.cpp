#include "strategy/job/paper_under_others.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "platform/colour/labspace.h"
#include "platform/numeric/bytes.h"

namespace {

std::uint8_t ToByte(double amount) {
  return static_cast<std::uint8_t>(std::lround(std::clamp(amount, 0.0, 255.0)));
}

constexpr LinkProcesses::MostChange kAnyChange{.ofEach = 1, .addsProcessInks = true};

// What is seen of a colour when one light takes the place of another under it, or over it. Nothing is lighter
// than bare paper.
LinkPress::Lab InPlaceOf(LinkPress::Lab colour, LinkPress::Lab former, LinkPress::Lab now) {
  // Any surface reflects some light. Profiles that leave it out have dark colours without any, of which no
  // share can be told.
  constexpr double kOfSurface = 0.001;
  const auto lightOf = [](double seen) { return std::max(seen, 0.0) + kOfSurface; };
  const TLabSpace onPaper(std::array{1.0, 1.0, 1.0});
  for (auto* const lab : {&colour, &former, &now}) onPaper.LabToXYZ(*lab, *lab);
  for (std::size_t i = 0; i < colour.size(); ++i)
    colour[i] = std::min(1.0, colour[i] * lightOf(now[i]) / lightOf(former[i]));
  onPaper.XYZToLab(colour, colour);
  return colour;
}

// The light that is left of the paper where most is taken tells how much of it has no ink. Vivid solids leave
// some, too.
double FindBareShare(const LinkPress::Lab& page, const LinkPress::Lab& paper, const LinkPress::Lab& black) {
  double least = 1, most = 0;
  for (std::size_t i = 0; i < page.size(); ++i) {
    const double ofBlack = std::min(black[i], page[i]);
    const double left = paper[i] > ofBlack ? std::min((page[i] - ofBlack) / (paper[i] - ofBlack), 1.0) : 1;
    least = std::min(least, left);
    most = std::max(most, left);
  }
  const double vivid = most - least;
  return least * (1 - vivid * vivid);
}

// How much the page tells of a colour whose black on the press can't go on much further.
double FindShareOfPage(int black) {
  constexpr double kNearlySolid = 204, kSolid = 255;
  return std::clamp((black - kNearlySolid) / (kSolid - kNearlySolid), 0.0, 1.0);
}

}  // namespace

// ---- the page ----

PaperUnderOthers::PaperUnderOthers(const std::shared_ptr<const LinkPipeline>& pipeline,
                                   std::vector<std::uint8_t> paper)
    : black_(pipeline->GetProcesses().GetBlackInk()),
      blackOfPage_(pipeline->GetProcesses().GetPar().source->GetKInk()),
      inksOfPage_(pipeline->GetProcesses().GetPar().source->GetNrInks()),
      paper_(std::move(paper)),
      changes_(pipeline, 2 * paper_.size(), paper_.size()),
      ofLayers_(pipeline, 2 * paper_.size() + inksOfPage_, 2 * paper_.size()) {
  constexpr double kLight = 85, kDark = 60;
  LinkPress press(*pipeline);
  if (press.Print(paper_.data(), colourOfPaper_))
    ofColours_ = std::clamp((kLight - colourOfPaper_[0]) / (kLight - kDark), 0.0, 1.0);
  std::vector<std::uint8_t> black(inksOfPage_);
  if (blackOfPage_ >= 0) black[blackOfPage_] = 255;
  if (blackOfPage_ < 0 || !FindColourOfPage(press, black.data(), colourOfBlack_)) colourOfBlack_ = {};
}

bool PaperUnderOthers::FindColour(LinkPress& press, const std::uint8_t* lacking, const std::uint8_t* inks,
                                  Lab& lab) {
  std::vector<std::uint8_t> withLacking(press.Inks());
  for (std::size_t ink = 0; ink < withLacking.size(); ++ink)
    withLacking[ink] = static_cast<std::uint8_t>(255 - mul(255 - inks[ink], 255 - lacking[ink]));
  Lab darker;
  if (!press.Print(inks, lab) || !press.Print(withLacking.data(), darker)) return false;
  // What the lacking inks would take of the light comes back, up to that of bare paper.
  lab = InPlaceOf(lab, darker, lab);
  return true;
}

bool PaperUnderOthers::TakeOut(std::span<const std::uint8_t* const> lacking,
                               std::span<std::uint8_t* const> printed, std::size_t count) const {
  return changes_.Make(
      lacking, printed, count, [this](LinkPress& press, const std::uint8_t* less, std::uint8_t* inks) {
        // Nothing shows through solid black, and text stays as it is.
        if (black_ >= 0 && inks[black_] == 255) return true;
        Lab wanted;
        return FindColour(press, less, inks, wanted) && press.Reach(wanted, inks, kAnyChange);
      });
}

// Where either is bare paper, plates tell the other one.
bool PaperUnderOthers::TakeOut(const Layers& layers, std::span<std::uint8_t* const> printed,
                               std::size_t count) const {
  const std::size_t inks = printed.size();
  const auto isPaper = [&](const std::vector<const std::uint8_t*>& layer, std::size_t i) {
    return std::ranges::equal(layer, paper_, {}, [i](const std::uint8_t* plane) { return plane[i]; });
  };
  std::vector<std::size_t> pixels;
  for (std::size_t i = 0; i < count; ++i)
    if (!isPaper(layers.before, i) && !isPaper(layers.added, i)) pixels.push_back(i);
  std::vector<std::uint8_t> colours, changes(2 * inks * pixels.size());
  colours.reserve(changes.size());
  for (const std::size_t i : pixels) {
    for (const auto* const layer : {&layers.before, &layers.added})
      for (const std::uint8_t* const plane : *layer) colours.push_back(RememberedChanges::Round(plane[i]));
    const bool isDark =
        black_ >= 0 && FindShareOfPage(RememberedChanges::Round(layers.before[black_][i])) > 0;
    for (std::size_t ink = 0; ink < inksOfPage_; ++ink)
      colours.push_back(isDark && !layers.page.empty() ? RememberedChanges::Round(layers.page[ink][i]) : 0);
  }
  const auto find = [this](LinkPress& press, const std::uint8_t* colour, std::span<std::uint8_t> change) {
    return FindChange(press, colour, change);
  };
  if (!ofLayers_.Find(colours, changes, find)) return false;
  for (std::size_t i = 0; i < pixels.size(); ++i)
    for (std::size_t ink = 0; ink < inks; ++ink) {
      const std::uint8_t* const change = &changes[2 * (inks * i + ink)];
      std::uint8_t& amount = printed[ink][pixels[i]];
      const int added = layers.added[ink][pixels[i]];
      amount =
          ToByte(added + (amount - added) * change[0] / 255.0 + change[1] - RememberedChanges::kNoChange);
    }
  return true;
}

// For each ink, how much of what the page changes of the plate is seen, and what is lacking then: so colours
// between those that are known change steadily.
bool PaperUnderOthers::FindChange(LinkPress& press, const std::uint8_t* layers,
                                  std::span<std::uint8_t> change) const {
  const std::size_t inks = press.Inks();
  const std::uint8_t *const before = layers, *const added = layers + inks;
  std::vector<std::uint8_t> byPlates, lacking;
  for (std::size_t ink = 0; ink < inks; ++ink) {
    // As strips print them. On a solid the lighter of both stays.
    const int ofPaper = 255 - paper_[ink], ofPage = 255 - before[ink], ofAdded = 255 - added[ink];
    const double free = ofPaper > 0 ? 1.0 * ofAdded * ofPage / ofPaper : std::max(ofAdded, ofPage);
    byPlates.push_back(ToByte(255 - free));
    lacking.push_back(ToByte(255 - 255 * 255 / std::max(255.0, free)));
  }
  std::vector<std::uint8_t> printed = byPlates;
  const std::uint8_t* const page = added + inks;
  const bool knowsPage = std::any_of(page, page + inksOfPage_, [](std::uint8_t ink) { return ink > 0; });
  const double shareOfPage = knowsPage && black_ >= 0 ? FindShareOfPage(before[black_]) : 0;
  // Text stays as it is, and so does black of which nothing else is known.
  const bool staysBlack = black_ >= 0 && before[black_] == 255 &&
                          (!knowsPage || (blackOfPage_ >= 0 && page[blackOfPage_] == 255));
  if (!staysBlack) {
    Lab wanted, under, ofAdded;
    if (!FindColour(press, lacking.data(), printed.data(), wanted) || !press.Print(added, ofAdded) ||
        !press.Print(before, under))
      return false;
    if (Lab asked; shareOfPage > 0) {
      if (!FindColourOfPage(press, page, asked)) return false;
      for (std::size_t i = 0; i < asked.size(); ++i) under[i] = std::lerp(under[i], asked[i], shareOfPage);
    }
    const Lab seen = ShowUnder(ofAdded, under);
    for (std::size_t i = 0; i < seen.size(); ++i) wanted[i] = std::lerp(wanted[i], seen[i], ofColours_);
    if (!press.Reach(wanted, printed.data(), kAnyChange)) return false;
  }
  for (std::size_t ink = 0; ink < inks; ++ink) {
    const double ofPage = byPlates[ink] - added[ink], wanted = printed[ink] - added[ink];
    const double share = ofPage == 0 ? 1 : std::clamp(wanted / ofPage, 0.0, 1.0);
    change[2 * ink] = ToByte(255 * share);
    change[2 * ink + 1] = ToByte(RememberedChanges::kNoChange + wanted - share * ofPage);
  }
  return true;
}

// What takes light from the paper takes as much from the page. What is lighter than the paper shows where
// that is bare: it lights up no inks of the page.
PaperUnderOthers::Lab PaperUnderOthers::ShowUnder(Lab added, Lab page) const {
  Lab paper = colourOfPaper_, black = colourOfBlack_;
  const TLabSpace onPaper(std::array{1.0, 1.0, 1.0});
  for (auto* const lab : {&added, &page, &paper, &black}) onPaper.LabToXYZ(*lab, *lab);
  const double bare = FindBareShare(page, paper, black);
  Lab seen;
  for (std::size_t i = 0; i < seen.size(); ++i) {
    const double free = paper[i] > 0 ? std::min(page[i] / paper[i], 1.0) : 1;
    seen[i] = added[i] > paper[i] ? page[i] + bare * (added[i] - paper[i]) : free * added[i];
    seen[i] = std::clamp(seen[i], 0.0, 1.0);
  }
  onPaper.XYZToLab(seen, seen);
  return seen;
}

bool PaperUnderOthers::FindColourOfPage(LinkPress& press, const std::uint8_t* page, Lab& lab) const {
  std::vector<double> device;
  for (std::size_t ink = 0; ink < inksOfPage_; ++ink) device.push_back(1 - page[ink] / 255.0);
  return press.FindColour(device, lab);
}

// ---- the inks over it ----

InksOnPaperOfPage::InksOnPaperOfPage(std::shared_ptr<const LinkConverter> inks,
                                     const std::shared_ptr<const LinkPipeline>& pipeline,
                                     std::vector<std::uint8_t> own, std::vector<std::uint8_t> ofPage)
    : inks_(std::move(inks)),
      own_(std::move(own)),
      ofPage_(std::move(ofPage)),
      changes_(pipeline, 1 + own_.size(), own_.size()) {}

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
  LinkPress::Lab wanted, own, ofPage;
  if (!press.Print(inks, wanted) || !press.Print(own_.data(), own) || !press.Print(ofPage_.data(), ofPage))
    return false;
  for (std::size_t i = 0; i < wanted.size(); ++i) wanted[i] += free * (ofPage[i] - own[i]);
  for (std::size_t ink = 0; ink < own_.size(); ++ink)
    inks[ink] = static_cast<std::uint8_t>(
        std::clamp(std::lround(inks[ink] + free * (ofPage_[ink] - own_[ink])), 0L, 255L));
  return press.Reach(wanted, inks, kAnyChange);
}
