#include "strategy/job/paper_under_others.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "platform/colour/labspace.h"
#include "platform/numeric/bytes.h"

namespace {

constexpr int kNoChange = 128;  // as a byte

// Colours that are so near to each other change alike, which saves photographs most of the time.
std::uint8_t Round(int amount) {
  constexpr int kStep = 3;  // divides 255
  return static_cast<std::uint8_t>((amount + kStep / 2) / kStep * kStep);
}

std::uint8_t ToByte(double amount) {
  return static_cast<std::uint8_t>(std::lround(std::clamp(amount, 0.0, 255.0)));
}

std::uint8_t Mix(int under, int over, int share) {
  return static_cast<std::uint8_t>((under * (255 - share) + over * share + 127) / 255);
}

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

// How much the page tells of a colour whose black on the press can't go on much further.
double FindShareOfPage(int black) {
  constexpr double kNearlySolid = 204, kSolid = 255;
  return std::clamp((black - kNearlySolid) / (kSolid - kNearlySolid), 0.0, 1.0);
}

// Far from it, one look at the slopes doesn't do.
bool Reach(LinkPress& press, const LinkPress::Lab& wanted, std::uint8_t* inks,
           const LinkProcesses::MostChange& most = {.ofEach = 1, .addsProcessInks = true}) {
  constexpr int kMostSteps = 3;
  LinkPress::Lab printed;
  for (int i = 0; i < kMostSteps; ++i) {
    if (!press.Print(inks, printed)) return false;
    if (Distance(printed, wanted) <= LinkPress::kSame) break;
    if (!press.ChangeInks(wanted, inks, most)) return false;
  }
  return true;
}

}  // namespace

RememberedChanges::RememberedChanges(std::shared_ptr<const LinkPipeline> pipeline, std::size_t colour,
                                     std::size_t change)
    : pipeline_(std::move(pipeline)), bytes_(colour), known_(colour, change) {}

bool RememberedChanges::Find(std::span<const std::uint8_t> colours, std::span<std::uint8_t> changes,
                             const FindOne& find) const {
  return known_.Print(colours, changes, [&](std::size_t i, std::span<std::uint8_t> change) {
    const auto turn = pipeline_->IsParallel() ? std::unique_lock<std::mutex>() : std::unique_lock(*turn_);
    const auto press = presses_.Take([this] { return std::make_unique<LinkPress>(*pipeline_); });
    return find(*press, &colours[i * bytes_], change);
  });
}

bool RememberedChanges::Make(std::span<const std::uint8_t* const> asked, std::span<std::uint8_t* const> inks,
                             std::size_t count, const Change& change) const {
  std::vector<std::size_t> pixels;
  for (std::size_t i = 0; i < count; ++i)
    if (std::ranges::any_of(asked, [i](const std::uint8_t* plane) { return plane[i] != 0; }))
      pixels.push_back(i);
  if (pixels.empty()) return true;
  std::vector<std::uint8_t> colours, changed(inks.size() * pixels.size());
  colours.reserve(bytes_ * pixels.size());
  for (const std::size_t i : pixels) {
    for (const std::uint8_t* const plane : asked) colours.push_back(Round(plane[i]));
    for (const std::uint8_t* const ink : inks) colours.push_back(Round(ink[i]));
  }
  const auto find = [&](LinkPress& press, const std::uint8_t* colour, std::span<std::uint8_t> made) {
    std::copy_n(colour + asked.size(), made.size(), made.begin());
    return change(press, colour, made.data());
  };
  if (!Find(colours, changed, find)) return false;
  for (std::size_t i = 0; i < pixels.size(); ++i)
    for (std::size_t ink = 0; ink < inks.size(); ++ink) {
      std::uint8_t& amount = inks[ink][pixels[i]];
      const int more = changed[inks.size() * i + ink] - colours[bytes_ * i + asked.size() + ink];
      amount = static_cast<std::uint8_t>(std::clamp(amount + more, 0, 255));
    }
  return true;
}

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
  return changes_.Make(lacking, printed, count,
                       [this](LinkPress& press, const std::uint8_t* less, std::uint8_t* inks) {
                         // Nothing shows through solid black, and text stays as it is.
                         if (black_ >= 0 && inks[black_] == 255) return true;
                         Lab wanted;
                         return FindColour(press, less, inks, wanted) && Reach(press, wanted, inks);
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
      for (const std::uint8_t* const plane : *layer) colours.push_back(Round(plane[i]));
    const bool isDark = black_ >= 0 && FindShareOfPage(Round(layers.before[black_][i])) > 0;
    for (std::size_t ink = 0; ink < inksOfPage_; ++ink)
      colours.push_back(isDark && !layers.page.empty() ? Round(layers.page[ink][i]) : 0);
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
      amount = ToByte(added + (amount - added) * change[0] / 255.0 + change[1] - kNoChange);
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
    if (!Reach(press, wanted, printed.data())) return false;
  }
  for (std::size_t ink = 0; ink < inks; ++ink) {
    const double ofPage = byPlates[ink] - added[ink], wanted = printed[ink] - added[ink];
    const double share = ofPage == 0 ? 1 : std::clamp(wanted / ofPage, 0.0, 1.0);
    change[2 * ink] = ToByte(255 * share);
    change[2 * ink + 1] = ToByte(kNoChange + wanted - share * ofPage);
  }
  return true;
}

// What takes light from the paper takes as much from the page. What is lighter than the paper shows as far as
// the page is: black stays black under it.
PaperUnderOthers::Lab PaperUnderOthers::ShowUnder(Lab added, Lab page) const {
  Lab paper = colourOfPaper_, black = colourOfBlack_;
  const TLabSpace onPaper(std::array{1.0, 1.0, 1.0});
  for (auto* const lab : {&added, &page, &paper, &black}) onPaper.LabToXYZ(*lab, *lab);
  Lab seen;
  for (std::size_t i = 0; i < seen.size(); ++i) {
    const double least = added[i] > paper[i] ? std::min(black[i], page[i]) : 0;
    const double free = paper[i] > least ? (page[i] - least) / (paper[i] - least) : 1;
    seen[i] = std::clamp(std::lerp(least, added[i], free), 0.0, 1.0);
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
  return Reach(press, wanted, inks);
}

// ---- inks that hide a part ----

VeiledPrints::VeiledPrints(const std::shared_ptr<const LinkPipeline>& pipeline)
    : inks_(pipeline->GetProcesses().GetPar().destination->GetNrInks()),
      changes_(pipeline, 1 + 2 * inks_, inks_) {}

bool VeiledPrints::Put(std::span<const std::uint8_t* const> over, const std::uint8_t* shares,
                       std::span<std::uint8_t* const> under, std::size_t count) const {
  std::vector<std::size_t> pixels;
  std::vector<std::uint8_t> colours;
  for (std::size_t i = 0; i < count; ++i) {
    if (shares[i] == 0 || shares[i] == 255) continue;
    pixels.push_back(i);
    for (std::size_t ink = 0; ink < inks_; ++ink) colours.push_back(Round(under[ink][i]));
    for (std::size_t ink = 0; ink < inks_; ++ink) colours.push_back(Round(over[ink][i]));
    colours.push_back(shares[i]);  // of black under white, each step is seen
  }
  for (std::size_t channel = 0; channel < under.size(); ++channel)
    for (std::size_t i = 0; i < count; ++i)
      under[channel][i] = Mix(under[channel][i], over[channel][i], shares[i]);
  std::vector<std::uint8_t> changes(inks_ * pixels.size());
  const auto find = [this](LinkPress& press, const std::uint8_t* colour, std::span<std::uint8_t> change) {
    return FindChange(press, colour, change);
  };
  if (!changes_.Find(colours, changes, find)) return false;
  for (std::size_t i = 0; i < pixels.size(); ++i)
    for (std::size_t ink = 0; ink < inks_; ++ink) {
      std::uint8_t& amount = under[ink][pixels[i]];
      amount = ToByte(amount + changes[inks_ * i + ink] - kNoChange);
    }
  return true;
}

bool VeiledPrints::FindChange(LinkPress& press, const std::uint8_t* prints,
                              std::span<std::uint8_t> change) const {
  const std::uint8_t *const over = prints + inks_, share = prints[2 * inks_];
  LinkPress::Lab wanted, ofOver;
  if (!press.Print(prints, wanted) || !press.Print(over, ofOver)) return false;
  const TLabSpace onPaper(std::array{1.0, 1.0, 1.0});
  for (auto* const lab : {&wanted, &ofOver}) onPaper.LabToXYZ(*lab, *lab);
  for (std::size_t i = 0; i < wanted.size(); ++i) wanted[i] = std::lerp(wanted[i], ofOver[i], share / 255.0);
  onPaper.XYZToLab(wanted, wanted);
  std::vector<std::uint8_t> mixed(inks_);
  for (std::size_t ink = 0; ink < inks_; ++ink) mixed[ink] = Mix(prints[ink], over[ink], share);
  std::vector<std::uint8_t> printed = mixed;
  if (!Reach(press, wanted, printed.data(), {.ofEach = 1, .isOfAnyBlack = true, .addsProcessInks = true}))
    return false;
  for (std::size_t ink = 0; ink < inks_; ++ink) change[ink] = ToByte(kNoChange + printed[ink] - mixed[ink]);
  return true;
}
