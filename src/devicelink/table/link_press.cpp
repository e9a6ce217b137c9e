#include "devicelink/table/link_press.h"

#include <algorithm>
#include <cmath>

#include "separation/txyz2devmethod.h"

namespace {

constexpr double kWhitePaper = 90;  // the least lightness that it has

// Mixtures of few inks miss hardly more between their points than at these, and may miss more on any board.
// Those of many may do so from dark board on.
constexpr double kFewFrom = 95, kManyFrom = 65;

// How much larger Lab tells the same difference than on a lighter paper. It grows with the cube root of the
// light.
double FindTimesOnPaper(double lightness, double lighter) {
  constexpr double kNoLight = -16;
  return std::max(1.0, (lighter - kNoLight) / (lightness - kNoLight));
}

// Of 255: the darker the paper is, the less a mixture misses, and the more it may.
int FindMostAlike(double lightness) {
  constexpr double kAlike = 10;  // next to white paper
  return static_cast<int>(kAlike * std::pow(FindTimesOnPaper(lightness, kManyFrom), 2));
}

}  // namespace

double Distance(const LinkPress::Lab& a, const LinkPress::Lab& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

LinkPress::LinkPress(const LinkPipeline& pipeline)
    : processes_(pipeline.GetProcesses()),
      destination_(*processes_.GetPar().destination),
      findInks_(pipeline.MakeSample()),
      findColour_(pipeline.MakeColourSample()),
      device_(destination_.GetNrInks()),
      isOnDarkPaper_(processes_.GetLightnessOfPaper() < kDarkPaper),
      isOnBoard_(processes_.GetLightnessOfPaper() < kWhitePaper),
      timesOnPaper_(FindTimesOnPaper(processes_.GetLightnessOfPaper(), HasFewInks() ? kFewFrom : kManyFrom)),
      mostAlike_(FindMostAlike(processes_.GetLightnessOfPaper())) {}

bool LinkPress::FindColour(std::span<const double> source, Lab& lab) {
  if (!NeedsSingleColours()) return findColour_(source, lab);
  return findInks_(source, device_, nullptr) != -1 && processes_.PrintedToLab(device_, lab);
}

bool LinkPress::FindInks(std::span<const double> source, std::uint8_t* inks) {
  if (findInks_(source, device_, nullptr) == -1) return false;
  destination_.DeviceToBytes(device_, 0, 255, std::span(inks, Inks()));
  return true;
}

bool LinkPress::Print(const std::uint8_t* inks, Lab& lab) {
  for (std::size_t ink = 0; ink < Inks(); ++ink) device_[ink] = 1 - inks[ink] / 255.0;
  return processes_.PrintedToLab(device_, lab);
}

void LinkPress::Mix(const std::uint8_t* a, const std::uint8_t* b, std::span<std::uint8_t> mixture) {
  for (std::size_t ink = 0, halves = 0; ink < mixture.size(); ++ink, halves %= 2) {
    halves += a[ink] + b[ink];
    mixture[ink] = static_cast<std::uint8_t>(halves / 2);
  }
}

int LinkPress::FindMostChange(const std::uint8_t* a, const std::uint8_t* b) const {
  int most = 0;
  for (std::size_t ink = 0; ink < Inks(); ++ink) most = std::max(most, std::abs(a[ink] - b[ink]));
  return most;
}

bool LinkPress::AreAlikeOnDarkPaper(const std::uint8_t* a, const std::uint8_t* b) const {
  return IsOnDarkPaper() && !Differ(a, b, mostAlike_);
}

double LinkPress::Colour::Off() const { return Distance(asked, printed); }

bool LinkPress::FindColour(std::span<const double> source, const std::uint8_t* point, Colour& colour) {
  return FindColour(source, colour.asked) && Print(point, colour.printed);
}

std::optional<bool> LinkPress::Correct(std::span<const double> source, double mostOff, double mostChange,
                                       std::uint8_t* point) {
  Colour colour;
  if (!FindColour(source, point, colour)) return std::nullopt;
  return colour.Off() <= mostOff ? false : Correct(source, colour.printed, mostOff, mostChange, point);
}

std::optional<bool> LinkPress::Correct(std::span<const double> source, const Lab& printed, double mostOff,
                                       double mostChange, std::uint8_t* point) {
  // Of 255: an ink that is more by so little doesn't make plates jump.
  const int littleMore = static_cast<int>(std::lround(255 * mostChange / 4));
  // Beyond the inks, and where black or a limit counts for more, only the single colour tells.
  std::vector<std::uint8_t> single(Inks());
  Lab expected;
  if (!FindInks(source, single.data()) || !Print(single.data(), expected)) return std::nullopt;
  if (Distance(expected, printed) <= mostOff) return false;
  // Up to four inks change steadily, and those of a profile's table. Else a single colour may get others than
  // its neighbours: it has more of these then.
  int more = 0;
  for (std::size_t ink = 0; ink < Inks(); ++ink) more = std::max(more, single[ink] - point[ink]);
  const bool isSteady = HasFewInks() || HasTableOfProfile() || more <= littleMore;
  if (isSteady)
    std::ranges::copy(single, point);
  else if (!ChangeInks(expected, point, ChangeTowards(single.data(), point, mostChange)))
    return std::nullopt;
  return true;
}

bool LinkPress::Approach(std::span<const double> source, double mostOff, double mostChange,
                         std::uint8_t* pixel) {
  // Of 255: inks that differ by less are those of the single colour, and by more they stay.
  constexpr double kLike = 8, kOther = 24;
  // Where single colours exchange their inks, those of the pixel are as far from both sides. So nearer ones
  // may change that much, however steep plates are.
  constexpr double kExchanged = 100, kNearChange = 0.25;
  Colour colour;
  if (!FindColour(source, pixel, colour)) return false;
  if (colour.Off() <= mostOff) return true;
  std::vector<std::uint8_t> single(Inks());
  if (!FindInks(source, single.data())) return false;
  const int most = FindMostChange(single.data(), pixel);
  const double share = std::clamp((kOther - most) / (kOther - kLike), 0.0, 1.0);
  for (std::size_t ink = 0; ink < Inks(); ++ink)
    pixel[ink] = static_cast<std::uint8_t>(std::lround(std::lerp(pixel[ink], single[ink], share)));
  Lab wanted, printed;
  if (!Print(single.data(), wanted) || !Print(pixel, printed)) return false;
  const double off = Distance(wanted, printed);
  mostChange =
      std::max(mostChange, kNearChange * std::clamp((kExchanged - most) / (kExchanged - kOther), 0.0, 1.0));
  if (off <= mostOff || mostChange <= 0) return true;
  // All the way would jump where this begins.
  for (std::size_t i = 0; i < wanted.size(); ++i) wanted[i] = std::lerp(wanted[i], printed[i], mostOff / off);
  return ChangeInks(wanted, pixel, ChangeTowards(single.data(), pixel, mostChange));
}

bool LinkPress::MatchOverprint(std::span<const double> source, const Over& over, std::uint8_t* inks) {
  constexpr double kMostChange = 0.25;  // of each ink in a step
  std::vector<std::uint8_t> single(Inks());
  std::vector<double> lows, highs;
  Lab wanted;
  if (!FindInks(source, single.data())) return false;
  for (std::size_t ink = 0; ink < single.size(); ++ink) {
    const int now = inks[ink], least = std::min<int>(over.least[ink], now),
              most = std::max<int>(over.most[ink], now);
    const int seen = over.most[ink] - over.least[ink];
    single[ink] = static_cast<std::uint8_t>(
        std::clamp(now + (single[ink] - over.ofLink[ink]) * seen / 255, least, most));
    lows.push_back(least / 255.0);
    highs.push_back((over.ofLink[ink] == 0 ? now : most) / 255.0);
  }
  if (HasFewInks()) {  // these change steadily
    std::ranges::copy(single, inks);
    return true;
  }
  return Print(single.data(), wanted) &&
         Reach(wanted, inks, {.ofEach = kMostChange, .lows = lows, .highs = highs});
}

LinkProcesses::MostChange LinkPress::ChangeTowards(const std::uint8_t* single, const std::uint8_t* point,
                                                   double ofEach) const {
  const int black = destination_.GetKInk();
  return {.ofEach = ofEach, .isOfAnyBlack = black >= 0 && single[black] != point[black]};
}

bool LinkPress::ChangeInks(const Lab& lab, std::uint8_t* point,
                           std::optional<LinkProcesses::MostChange> most) {
  for (std::size_t ink = 0; ink < Inks(); ++ink) device_[ink] = 1 - point[ink] / 255.0;
  if (!processes_.ChangeInks(lab, device_, most)) return false;
  for (std::size_t ink = 0; ink < Inks(); ++ink)
    point[ink] = static_cast<std::uint8_t>(std::lround(255 * (1 - device_[ink])));
  return true;
}

bool LinkPress::Reach(const Lab& lab, std::uint8_t* point, const LinkProcesses::MostChange& most) {
  constexpr int kMostSteps = 3;
  Lab printed;
  for (int i = 0; i < kMostSteps; ++i) {
    if (!Print(point, printed)) return false;
    if (Distance(printed, lab) <= kSame) break;
    if (!ChangeInks(lab, point, most)) return false;
  }
  return true;
}
