/*
 * Separates a colour repeatedly with groups of four inks: first with as much black as the colour
 * takes, and from that answer it tells how much black to keep and whether red, green or blue ink
 * takes part. Inks are amounts inside, 0 for none and 1 for solid, and become device values, where
 * 1 is no ink, on the way out. An answer's distance is 0 for a perfect match and negative for a
 * miss, so larger is better. The older way decides by chroma alone and can fall back on the
 * caller's search.
 */
#include "separation/minimal_black.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "library/tconfig.h"
#include "separation/black_separation.h"
#include "separation/far_colours.h"
#include "separation/ink_amounts.h"

namespace {

// Places in the arrays of seven inks. The extra ink at kFirstExtra + i is the opposite of ink i,
// so red at 4 belongs to cyan at 0, and extras_ counts in the same way.
constexpr int kBlack = 3, kFirstExtra = 4;

// From 0 to 1 between the two.
double Ramp(double value, double from, double to) {
  // The two ends must differ, or this divides by zero. A value of 0.45 between 0.3 and 0.6 gives
  // 0.5.
  return std::clamp((value - from) / (to - from), 0.0, 1.0);
}

double ChromaOf(ColorIn lab) { return std::hypot(lab[1], lab[2]); }

// How much black a colour gets, told from its inks with the most black that it takes.
struct Balance {
  double black;
  double saturation, most;  // of the three colours without black. From `most` on all black stays.
};

// A light, greyish colour keeps the black that is asked for. The darker or purer it is, the
// further the result moves towards the black in `amounts`.
Balance FindBalance(std::span<const double> amounts, double askedBlack) {
  std::array<double, 4> grey;
  std::ranges::copy(amounts.first<4>(), grey.begin());
  ReplaceBlackByGrey(grey);
  const auto colours = std::span(grey).first<3>();
  const double ink = std::reduce(colours.begin(), colours.end());
  // The root of the mean square lets one strong ink count for more than a plain mean: 0.9, 0 and 0
  // give 0.52 instead of 0.3.
  const double mean = std::sqrt(std::inner_product(colours.begin(), colours.end(), colours.begin(), 0.0) / 3);
  const double darkness = 1 - (1 - mean) * (1 - grey[kBlack]);
  const double depth = Ramp(darkness, 0.3, 0.6);

  Balance balance;
  // 0 for three equal inks, 1 when one of them is missing: 0.8, 0.5 and 0.2 give 1 - 0.6 / 1.5 =
  // 0.6. Paper has no ink to divide by and counts as grey.
  balance.saturation = ink > 0 ? 1 - 3 * std::ranges::min(colours) / ink : 0;
  // Two inks in equal parts are dark by themselves.
  const auto [least, middle, largest] = SortCMYByAmount(amounts);
  const double mixture = Ramp(middle.amount / std::max(largest.amount, 0.01), 0.1, 0.6);
  // Stays between 0.5 and 1, so purity can be divided by it. A dark colour of two equal inks has
  // all its black from a saturation of 0.5 on.
  balance.most = 1 - 0.5 * mixture * depth;

  const double purity = std::min(balance.saturation / balance.most, 1.0);
  // Purity bends the curve upwards: at a depth of 0.5 the share is 0.5 for a grey and about 0.85
  // for a purity of 0.8. Full purity is handled before, since the exponent would divide by zero.
  const double share = depth <= 0 ? 0 : purity >= 1 ? 1 : 1 - std::pow(1 - depth, 1 / (1 - purity * purity));
  balance.black = std::min(std::lerp(askedBlack, amounts[kBlack], share), amounts[kBlack]);
  return balance;
}

// The two inks whose mixture has the hue of an extra one.
std::array<int, 2> BesideExtra(int extra) { return {(extra + 1) % 3, (extra + 2) % 3}; }

}  // namespace

std::unique_ptr<const MinimalBlackSeparation> MinimalBlackSeparation::Make(const TLibrary& library,
                                                                           const TXYZ2DevMethod& process) {
  using enum TQor::InkSetInk;
  if (GetSetting(library, Settings::kUseMinimalBlack) == 0 || !process.IsUsable()) return nullptr;
  Channels channels;
  std::ranges::transform(std::array{Cyan, Magenta, Yellow, Black, Red, Green, Blue}, channels.begin(),
                         [&](TQor::InkSetInk ink) { return process.GetInkChannel(ink); });
  const auto cmyk = std::span(channels).first<kFirstExtra>();
  const auto known = std::ranges::count_if(channels, [](int channel) { return channel >= 0; });
  // Fewer known inks than channels means that some channel holds an ink outside the seven, which
  // ToDevice would leave unset.
  if (known < process.GetNrChannels() || std::ranges::min(cmyk) < 0 || !process.AreKnownTogether(cmyk))
    return nullptr;
  const bool isOld = GetSetting(library, Settings::kOldBlackGeneration) >= 1;
  return std::unique_ptr<const MinimalBlackSeparation>(new MinimalBlackSeparation(process, channels, isOld));
}

// MakeGroup reads the process, and the function it hands out reads the channels as well, so both
// members have to be declared before cmyk_.
MinimalBlackSeparation::MinimalBlackSeparation(const TXYZ2DevMethod& process, const Channels& channels,
                                               bool isOld)
    : process_(process), channels_(channels), isOld_(isOld), cmyk_(MakeGroup({0, 1, 2, kBlack})) {
  for (int i = 0; i < 3; ++i) {
    const auto [first, second] = BesideExtra(i);
    const int extra = kFirstExtra + i;
    if (channels[extra] >= 0 && process.AreKnownTogether(std::array{channels[first], channels[second],
                                                                    channels[kBlack], channels[extra]}))
      extras_[i] = MakeGroup({first, second, kBlack, extra});
  }
  // Two extra inks enclose the ink that is the opposite of neither: for cyan at 0 these are green
  // and blue. Both must already have a group of their own.
  for (int between = 0; isOld && between < 3; ++between) {
    const auto [first, second] = BesideExtra(between);
    if (extras_[first].method && extras_[second].method &&
        process.AreKnownTogether(std::array{channels[kFirstExtra + first], channels[kFirstExtra + second],
                                            channels[between], channels[kBlack]}))
      betweenExtras_.push_back(MakeGroup({kFirstExtra + first, kFirstExtra + second, between, kBlack}));
  }
}

MinimalBlackSeparation::~MinimalBlackSeparation() = default;

MinimalBlackSeparation::Group MinimalBlackSeparation::MakeGroup(const std::array<int, 4>& inks) const {
  constexpr int kGridLevels = 9;
  // Takes several colours at once, four values for each, and spreads them over the channels of the
  // process with the other inks left at 1. It captures `this`, so the separation must not move
  // once its groups exist.
  const auto print = [this, inks](std::span<const double> values, std::span<double> xyz) {
    std::vector<double> devices;
    for (; !values.empty(); values = values.subspan(inks.size())) {
      devices.resize(devices.size() + process_.GetNrChannels(), 1.0);
      for (std::size_t i = 0; i < inks.size(); ++i)
        *(devices.end() - process_.GetNrChannels() + channels_[inks[i]]) = values[i];
    }
    return process_.ToXYZ(devices, xyz) ? 0 : -1;
  };
  // The last ink of the group plays the part of black, whatever it is. In the groups of extras_
  // that is the extra ink, so asking for black there asks for extra ink.
  TXYZ2DevSetup setup{.channels = 4, .blackChannel = 3, .toXYZ = print};
  setup.paper.emplace();
  std::ranges::copy(process_.GetWhite(), setup.paper->begin());
  return {inks, std::make_unique<TXYZ2DevS2SMethod>(std::move(setup), kGridLevels)};
}

MinimalBlackSeparation::Amounts MinimalBlackSeparation::AmountsOf(std::span<const double> device) const {
  Amounts amounts{};
  for (std::size_t ink = 0; ink < amounts.size(); ++ink)
    if (channels_[ink] >= 0) amounts[ink] = 1 - device[channels_[ink]];
  return amounts;
}

void MinimalBlackSeparation::ToDevice(const Amounts& amounts, std::span<double> device) const {
  for (std::size_t ink = 0; ink < amounts.size(); ++ink)
    if (channels_[ink] >= 0) device[channels_[ink]] = 1 - amounts[ink];
}

double MinimalBlackSeparation::PrintedChroma(const Amounts& amounts) const {
  std::vector<double> device(process_.GetNrChannels());
  ToDevice(amounts, device);
  std::array<double, 3> lab{};
  process_.ToLab(device, lab);
  return ChromaOf(lab);
}

// The amount is a wish: it goes in as the black value of the group, and the colour may force
// another one. A failure gives an empty answer with kNothing.
MinimalBlackSeparation::Answer MinimalBlackSeparation::Separate(const Group& group, double amount,
                                                                const TMap& options, ColorIn xyz) const {
  TMap asked = options;
  asked.backProjection = kToNearest;
  asked.blackValue = 1 - amount;
  std::array<double, 4> values;
  std::array<double, 3> lab, printed;
  Answer answer;
  if (!group.method->Convert(asked, xyz, values, answer.distance) || !group.method->ToLab(values, printed))
    return {};
  process_.GetLabSpace().XYZToLab(xyz, lab);
  // Measured anew from what the inks print, so that answers of different groups can be compared: a
  // miss by 2 in Lab becomes -2.
  answer.distance = -std::hypot(printed[0] - lab[0], printed[1] - lab[1], printed[2] - lab[2]);
  for (std::size_t i = 0; i < values.size(); ++i) answer.amounts[group.inks[i]] = 1 - values[i];
  return answer;
}

// Nothing when the colour needs no extra ink.
MinimalBlackSeparation::Answer MinimalBlackSeparation::AddExtraInk(const Answer& most, double saturation,
                                                                   const TMap& options, ColorIn xyz) const {
  // If the four inks reach the colour, just the opposite of the weakest ink is tried. Otherwise
  // the opposites of the two weakest compete.
  const bool isReached = most.distance >= kReachedDistance;
  const auto sorted = SortCMYByAmount(most.amounts);
  int extra = -1;
  Answer pure;
  // A colour beyond a single ink may lie on either side of it.
  for (const InkAmount& missing : std::span(sorted).first(isReached ? 1 : 2)) {
    const int candidate = missing.channel;
    if (!extras_[candidate].method) continue;
    const Answer answer = Separate(extras_[candidate], 1, options, xyz);
    // The first answer need only exist. The second has to beat it by the margin of
    // kReachedDistance, so that near ties do not change the ink.
    if (answer.distance <= pure.distance - (extra < 0 ? 0 : kReachedDistance)) continue;
    pure = answer;
    extra = candidate;
  }
  if (extra < 0) return {};

  // The extra ink grows with the chroma, from the purest colour without it on.
  const auto [beside, other] = BesideExtra(extra);
  Amounts without = most.amounts, with = pure.amounts;
  BalanceTowardsGrey(without, saturation);
  RemoveBlackProportionally(with, {kFirstExtra + extra, beside, other});
  std::array<double, 3> lab;
  process_.GetLabSpace().XYZToLab(xyz, lab);
  const double first = PrintedChroma(without);
  // At least 1 above `first`, so that the ramp has a length even if the extra ink gains no chroma.
  // From 60 to 80 the ramp ends at 74, and a chroma of 67 is halfway.
  const double last = first + std::max(0.7 * (PrintedChroma(with) - first), 1.0);
  const double way = Ramp(ChromaOf(lab), first, last);
  // An S-curve, flat at both ends, avoids a visible start: a quarter of the way gives a share of
  // 0.16. The last factor takes the extra ink away again as black goes from 0.9 to solid.
  const double share = way * way * (3 - 2 * way) * Ramp(1 - most.amounts[kBlack], 0, 0.1);
  if (share <= 0 && isReached) return {};
  if (share >= 1) return pure;
  return Separate(extras_[extra], pure.amounts[kFirstExtra + extra] * share, options, xyz);
}

MinimalBlackSeparation::Answer MinimalBlackSeparation::MinimalBlack(const TMap& options, ColorIn xyz) const {
  constexpr double kWorse = 0.5;  // by how much an answer with extra ink may miss the colour
  const Answer most = Separate(cmyk_, 1, options, xyz);
  if (most.distance == kNothing) return most;

  const Balance balance = FindBalance(most.amounts, 1 - options.blackValue.value_or(1));
  Answer answer;
  // Extra ink is tried where the four inks fail or where the colour is pure enough to hold all its
  // black. An empty answer loses the comparison below, and the four inks go on alone.
  if (most.distance < kReachedDistance || balance.saturation >= balance.most)
    answer = AddExtraInk(most, balance.most, options, xyz);
  if (answer.distance >= most.distance - kWorse) return answer;
  return balance.black < most.amounts[kBlack] ? Separate(cmyk_, balance.black, options, xyz) : most;
}

// The chroma up to which the four inks print a lightness and hue.
double MinimalBlackSeparation::FindPurest(ColorIn lhc) const {
  // Halves the range from 0 to 200 down to about 0.012. `printed` is 0 or a chroma that passed the
  // test, so the result lies on the inner side of the edge.
  constexpr int kHalvings = 14;
  double printed = 0, beyond = 200;
  for (int i = 0; i < kHalvings; ++i) {
    const double chroma = (printed + beyond) / 2;
    (cmyk_.method->IsInGamut({}, ToXYZ(lhc, chroma)) ? printed : beyond) = chroma;
  }
  return printed;
}

std::array<double, 3> MinimalBlackSeparation::ToXYZ(ColorIn lhc, double chroma) const {
  std::array<double, 3> colour;
  TLabSpace::LHCToLab(std::array{lhc[0], lhc[1], chroma}, colour);
  process_.GetLabSpace().LabToXYZ(colour, colour);
  return colour;
}

MinimalBlackSeparation::Answer MinimalBlackSeparation::MinimalBlackOld(const TMap& options, ColorIn xyz,
                                                                       const Search& search) const {
  constexpr double kAsked = 0.5, kBlackest = 0.75;
  std::array<double, 3> lhc;
  process_.GetLabSpace().XYZToLHC(xyz, lhc);
  const double purest = FindPurest(lhc);
  const double askedBlack = 1 - options.blackValue.value_or(1);
  // Also catches a hue and lightness that the four inks do not print, before `part` divides by
  // `purest`.
  if (purest <= 0 || lhc[2] <= kAsked * purest) return Separate(cmyk_, askedBlack, options, xyz);

  // By the groups of the colours inside, as far as these reach, so that the inks stay the same at the edge.
  const auto searchAll = [&](ColorIn colour) {
    Answer best;
    for (const Group& extra : extras_)
      if (extra.method)
        if (const Answer answer = Separate(extra, 1, options, colour); answer.distance > best.distance)
          best = answer;
    for (const Group& group : betweenExtras_) {
      if (best.distance >= kReachedDistance) return best;
      const Answer answer = Separate(group, 1, options, colour);
      if (answer.distance > best.distance - kReachedDistance) best = answer;
    }
    if (best.distance >= kReachedDistance) return best;
    std::vector<double> device(process_.GetNrChannels());
    double distance;
    // The search runs as the last resort, and `distance` has a value only once it succeeded, so
    // the order of the two conditions matters.
    const bool isBetter =
        search(options, colour, device, distance) && distance > best.distance - kReachedDistance;
    return isBetter ? Answer{AmountsOf(device), distance} : best;
  };
  if (lhc[2] > purest) return searchAll(xyz);

  const double part = lhc[2] / purest;
  if (part < kBlackest) {
    // Both ends are taken at the same lightness and hue, so the black joins its neighbours without
    // a step. With 0 at half and 0.6 at three quarters, a part of 0.625 gets 0.3.
    const Answer asked = Separate(cmyk_, askedBlack, options, ToXYZ(lhc, kAsked * purest));
    const Answer blackest = Separate(cmyk_, 1, options, ToXYZ(lhc, kBlackest * purest));
    if (asked.distance == kNothing || blackest.distance == kNothing) return {};
    const double black =
        std::lerp(asked.amounts[kBlack], blackest.amounts[kBlack], Ramp(part, kAsked, kBlackest));
    return Separate(cmyk_, black, options, xyz);
  }

  const Answer pure = searchAll(ToXYZ(lhc, purest));
  if (pure.distance == kNothing) return pure;
  // Even if the edge colour has two extra inks, the stronger one alone leads inwards. It grows
  // from nothing at 0.75 to its full amount at the edge, so a part of 0.875 gets half.
  const auto extra = std::max_element(pure.amounts.begin() + kFirstExtra, pure.amounts.end());
  const auto& group = extras_[extra - pure.amounts.begin() - kFirstExtra];
  if (!group.method || *extra <= 0) return Separate(cmyk_, 1, options, xyz);
  return Separate(group, *extra * Ramp(part, kBlackest, 1), options, xyz);
}

bool MinimalBlackSeparation::Convert(const TMap& options, ColorIn xyz, std::span<double> device,
                                     double& distance, const Search& search) const {
  const Answer answer = isOld_ ? MinimalBlackOld(options, xyz, search) : MinimalBlack(options, xyz);
  // Without an answer the amounts are 0, so the device becomes bare paper, and the caller sees a
  // distance of 0 instead of kNothing.
  ToDevice(answer.amounts, device);
  const bool isFound = answer.distance != kNothing;
  distance = isFound ? answer.distance : 0;
  return isFound;
}
