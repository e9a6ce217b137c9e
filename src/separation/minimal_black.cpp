#include "separation/minimal_black.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <utility>

#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/numeric/geometry.h"
#include "separation/ink_amounts.h"

using TQor::InkSetInk;

namespace {

constexpr int kBlack = 3;
constexpr std::array kCMY{InkSetInk::Cyan, InkSetInk::Magenta, InkSetInk::Yellow};
constexpr double kReached = -0.05;  // the distance of a colour that is printed

// From 0 to 1 between the two.
double Ramp(double value, double from, double to) {
  return std::clamp((value - from) / (to - from), 0.0, 1.0);
}

double ChromaOf(ColorIn lab) { return std::hypot(lab[1], lab[2]); }

// How much black a colour gets, told from its inks with the most black that it takes.
struct Balance {
  double black;
  double saturation, most;  // of the three colours without black. From `most` on all black stays.
};

Balance FindBalance(const std::vector<double>& amounts, double askedBlack) {
  std::vector<double> grey = amounts;
  ReplaceBlackByGrey(grey);
  const std::span colours(grey.data(), 3);
  const double ink = std::reduce(colours.begin(), colours.end());
  const double mean = std::sqrt(std::inner_product(colours.begin(), colours.end(), colours.begin(), 0.0) / 3);
  const double darkness = 1 - (1 - mean) * (1 - grey[kBlack]);
  const double depth = Ramp(darkness, 0.3, 0.6);

  Balance balance;
  balance.saturation = ink > 0 ? 1 - 3 * std::ranges::min(colours) / ink : 0;
  // Two inks in equal parts are dark by themselves.
  const auto [least, middle, largest] = SortCMYByAmount(amounts);
  const double mixture = Ramp(middle.amount / std::max(largest.amount, 0.01), 0.1, 0.6);
  balance.most = 1 - 0.5 * mixture * depth;

  const double purity = std::min(balance.saturation / balance.most, 1.0);
  const double share = depth <= 0 ? 0 : purity >= 1 ? 1 : 1 - std::pow(1 - depth, 1 / (1 - purity * purity));
  balance.black = std::min(std::lerp(askedBlack, amounts[kBlack], share), amounts[kBlack]);
  return balance;
}

}  // namespace

bool UseMinimalBlack(const TLibrary& library) { return GetSetting(library, Settings::kUseMinimalBlack) != 0; }
bool UseOldBlackGeneration(const TLibrary& library) {
  return GetSetting(library, Settings::kOldBlackGeneration) >= 1;
}

MinimalBlackSeparation::MinimalBlackSeparation(const TXYZ2DevMcMethod& method)
    : method_(method), cmyk_(method.FindSubMethod(std::array{kCMY[0], kCMY[1], kCMY[2], InkSetInk::Black})) {
  for (int i = 0; i < 3; ++i) {
    const auto find = [&](auto... inks) {
      return method.FindSubMethod(std::array{inks..., InkSetInk::Black});
    };
    cmyTriples_[i] = find(kCMY[(i + 1) % 3], kCMY[(i + 2) % 3]);
    cmyHues_[i] = InkHue(method.GetChannelOfSet(kCMY[i]));

    const auto& [ink, beside] = kExtraInks[i];
    Extra& extra = extras_[i];
    extra.triples = {find(beside[0], ink), find(beside[1], ink)};
    extra.quad = find(beside[0], beside[1], ink);
    extra.channel = extra.quad < 0 ? -1 : method.GetChannelOfSet(ink);
    extra.partners = {extra.channel, method.GetChannelOfSet(beside[0]), method.GetChannelOfSet(beside[1])};
  }
}

bool MinimalBlackSeparation::IsUsable() const {
  return cmyk_ >= 0 && std::ranges::all_of(cmyTriples_, [](int group) { return group >= 0; });
}

double MinimalBlackSeparation::InkHue(int channel) const {
  if (channel < 0) return 0;
  std::vector<double> device(method_.GetNrChannels(), 1.0);
  device[channel] = 0;
  std::array<double, 3> colour{};
  method_.ToXYZ(device, colour);
  method_.GetLabSpace().XYZToLHC(colour, colour);
  return colour[1];
}

std::array<int, 3> MinimalBlackSeparation::NearestHues(ColorIn xyz) const {
  std::array<double, 3> lhc;
  method_.GetLabSpace().XYZToLHC(xyz, lhc);
  std::array inks{0, 1, 2};
  std::ranges::sort(inks, {}, [&](int ink) {
    return std::abs(std::remainder(lhc[1] - cmyHues_[ink], 2 * std::numbers::pi));
  });
  return inks;
}

std::array<double, 3> MinimalBlackSeparation::Print(std::vector<double> amounts) const {
  for (double& value : amounts) value = 1 - value;
  std::array<double, 3> lab{};
  method_.ToLab(amounts, lab);
  return lab;
}

bool MinimalBlackSeparation::Finish(const Answer& answer, std::span<double> device, double& distance) {
  std::ranges::fill(device, 1.0);
  std::ranges::transform(answer.amounts, device.begin(), [](double amount) { return 1 - amount; });
  distance = answer.amounts.empty() ? 0 : answer.distance;
  return !answer.amounts.empty();
}

MinimalBlackSeparation::Answer MinimalBlackSeparation::ConvertWith(int group, const TMap& options,
                                                                   ColorIn xyz) const {
  Answer answer{std::vector<double>(method_.GetNrChannels())};
  if (!method_.ConvertWithSubMethod(group, options, xyz, answer.amounts, answer.distance)) return {};
  for (double& value : answer.amounts) value = 1 - value;
  return answer;
}

MinimalBlackSeparation::Answer MinimalBlackSeparation::BestOf(std::span<const int> groups,
                                                              const TMap& options, ColorIn xyz) const {
  Answer best;
  for (const int group : groups) {
    if (best.distance >= kReached) break;
    Answer answer = ConvertWith(group, options, xyz);
    if (answer.distance > best.distance) best = std::move(answer);
  }
  return best;
}

// With all the black that the colour takes.
MinimalBlackSeparation::Answer MinimalBlackSeparation::SeparateCMYK(const TMap& options, ColorIn xyz) const {
  constexpr double kMuchBlack = 0.8;
  const auto [nearest, second, farthest] = NearestHues(xyz);
  Answer best =
      BestOf(std::array{cmyTriples_[farthest], cmyTriples_[second], cmyTriples_[nearest]}, options, xyz);
  if (best.distance >= kReached || best.amounts.empty() || best.amounts[kBlack] <= kMuchBlack) return best;

  // Too dark for two colours and black.
  TMap dark = options;
  dark.blackValue = 0;
  dark.blackReach = 1 - kMuchBlack;
  Answer darker = ConvertWith(cmyk_, dark, xyz);
  return darker.distance > best.distance ? darker : best;
}

MinimalBlackSeparation::Answer MinimalBlackSeparation::SeparateWithBlack(double black, const TMap& options,
                                                                         ColorIn xyz) const {
  TMap asked = options;
  asked.blackValue = 1 - black;
  return ConvertWith(cmyk_, asked, xyz);
}

// With all of the extra ink that the colour takes.
MinimalBlackSeparation::Answer MinimalBlackSeparation::SeparateWithExtraInk(const Extra& extra,
                                                                            const TMap& options,
                                                                            ColorIn xyz) const {
  Answer best = BestOf(extra.triples, options, xyz);
  if (best.distance >= kReached) return best;
  Answer darker = SeparateWithAmount(extra, 1, options, xyz);
  return darker.distance > best.distance - kReached ? darker : best;
}

// With that much of the extra ink, or the nearest amount that allows the colour.
MinimalBlackSeparation::Answer MinimalBlackSeparation::SeparateWithAmount(const Extra& extra, double amount,
                                                                          const TMap& options,
                                                                          ColorIn xyz) const {
  TMap asked = options;
  asked.blackValue = 1 - amount;
  return ConvertWith(extra.quad, asked, xyz);
}

// Nothing when the colour needs no extra ink.
MinimalBlackSeparation::Answer MinimalBlackSeparation::AddExtraInk(
    const Answer& most, double saturation, const TMap& options, ColorIn xyz,
    const TXYZ2DevMethod::InkChoice& inks) const {
  const bool isReached = most.distance >= kReached;
  const auto sorted = SortCMYByAmount(most.amounts);
  const Extra* extra = nullptr;
  Answer pure;
  // A colour beyond a single ink may lie on either side of it.
  for (const InkAmount& missing : std::span(sorted).first(isReached ? 1 : 2)) {
    const Extra& candidate = extras_[missing.channel];
    const int channel = candidate.channel;
    if (channel < 0 || (channel < std::ssize(inks.mask) && !inks.mask[channel])) continue;
    Answer answer = SeparateWithExtraInk(candidate, options, xyz);
    if (answer.distance <= pure.distance - (extra ? kReached : 0)) continue;
    pure = std::move(answer);
    extra = &candidate;
  }
  if (!extra) return {};

  // The extra ink grows with the chroma, from the purest colour without it on.
  std::vector<double> without = most.amounts, with = pure.amounts;
  BalanceTowardsGrey(without, saturation);
  RemoveBlackProportionally(with, extra->partners);
  std::array<double, 3> lab;
  method_.GetLabSpace().XYZToLab(xyz, lab);
  const double first = ChromaOf(Print(without));
  const double last = first + std::max(0.7 * (ChromaOf(Print(with)) - first), 1.0);
  const double way = Ramp(ChromaOf(lab), first, last);
  const double share = way * way * (3 - 2 * way) * Ramp(1 - most.amounts[kBlack], 0, 0.1);
  if (share <= 0 && isReached) return {};
  if (share >= 1) return pure;
  return SeparateWithAmount(*extra, pure.amounts[extra->channel] * share, options, xyz);
}

bool MinimalBlackSeparation::MinimalBlack(const TMap& options, ColorIn xyz, std::span<double> device,
                                          double& distance, const TXYZ2DevMethod::InkChoice& inks) const {
  constexpr double kWorse = 0.5;  // by how much an answer with extra ink may miss the colour
  const Answer most = SeparateCMYK(options, xyz);
  if (most.amounts.empty()) return Finish(most, device, distance);

  const Balance balance = FindBalance(most.amounts, 1 - options.blackValue.value_or(1));
  Answer answer;
  if (most.distance < kReached || balance.saturation >= balance.most)
    answer = AddExtraInk(most, balance.most, options, xyz, inks);
  if (answer.distance < most.distance - kWorse)
    answer = balance.black < most.amounts[kBlack] ? SeparateWithBlack(balance.black, options, xyz) : most;
  return Finish(answer, device, distance);
}

bool MinimalBlackSeparation::MinimalBlackOld(const TMap& options, ColorIn xyz, std::span<double> device,
                                             double& distance, const TetraVol::TTetraVolume& gamut,
                                             const Search& search) const {
  constexpr double kBeyondAll = 200, kAsked = 0.5, kBlackest = 0.75;
  std::array<double, 3> lhc;
  method_.GetLabSpace().XYZToLHC(xyz, lhc);
  const auto ofChroma = [&](double chroma) {
    std::array<double, 3> lab;
    TLabSpace::LHCToLab(std::array{lhc[0], lhc[1], chroma}, lab);
    return lab;
  };
  const auto edge = tetra_volume_line_intersect(gamut, ofChroma(0), ofChroma(kBeyondAll));
  const double purest = edge ? ChromaOf(*edge) : 0;
  const double askedBlack = 1 - options.blackValue.value_or(1);
  if (!edge || lhc[2] <= kAsked * purest)
    return Finish(SeparateWithBlack(askedBlack, options, xyz), device, distance);
  if (lhc[2] > purest) return search(options, xyz, device, distance);

  const auto at = [&](double part) {
    std::array<double, 3> other = ofChroma(part * purest);
    method_.GetLabSpace().LabToXYZ(other, other);
    return other;
  };
  const double part = lhc[2] / purest;
  if (part < kBlackest) {
    const Answer asked = SeparateWithBlack(askedBlack, options, at(kAsked));
    const Answer blackest = SeparateCMYK(options, at(kBlackest));
    if (asked.amounts.empty() || blackest.amounts.empty()) return Finish({}, device, distance);
    const double black =
        std::lerp(asked.amounts[kBlack], blackest.amounts[kBlack], Ramp(part, kAsked, kBlackest));
    return Finish(SeparateWithBlack(black, options, xyz), device, distance);
  }

  std::vector<double> pure(device.size());
  if (!search(options, at(1), pure, distance)) return Finish({}, device, distance);
  for (const Extra& extra : extras_) {
    if (extra.channel < 0 || pure[extra.channel] >= 1) continue;
    const double amount = (1 - pure[extra.channel]) * Ramp(part, kBlackest, 1);
    return Finish(SeparateWithAmount(extra, amount, options, xyz), device, distance);
  }
  return Finish(SeparateCMYK(options, xyz), device, distance);
}
