/*
 * Trades the grey that cyan, magenta and yellow share for black, without changing the printed
 * colour. NewSmoothBlackGCR refuses links it cannot serve and prepares the destination, which
 * later printing relies on. For each colour, Separate turns device values (1 for no ink) into
 * amounts (1 for solid), prints them to Lab, lets BlackFor choose the black and has MatchLab
 * refine the other inks until the Lab fits again. The constructor already prints and matches to
 * find the black for solids.
 */
#include "devicelink/black/tsmoothblackgcr.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

#include "devicelink/black/tproc_link_gcr_par.h"

namespace {

// Where ink is saved.
constexpr TQor::BlackGenMode kEverywhere{0}, kInLightColours{1}, kInGreys{2};

constexpr TQor::RenderingIntent kIntent = TQor::RenderingIntent::Relative;

// What the range of a set stands for: the ordinary value in its middle, all at its end.
double MapRange(double range, double ordinary) {
  // With an ordinary value of 0.4, a range of 0.25 gives 0.2, 0.5 gives 0.4 and 0.75 gives 0.7:
  // both branches meet in the middle.
  return range < 0.5 ? 2 * ordinary * range : std::lerp(ordinary, 1.0, 2 * range - 1);
}

double Sum(std::span<const double> values) { return std::reduce(values.begin(), values.end()); }

TProc::CmykInks WithBlackLast(const TProc& press) {
  auto inks = press.GetCmykInks();
  // The rest of the code takes index 3 for black. The search has to succeed, as its result is
  // dereferenced: the factory asks for HasCmykBlack first.
  std::swap(*std::ranges::find(inks, press.GetKInk()), inks.back());
  return inks;
}

}  // namespace

std::unique_ptr<const TSmoothBlackGCR> NewSmoothBlackGCR(const TProcLinkPar& par) {
  const auto* const set = dynamic_cast<const TProcLinkGCRParInkSave*>(par.gcr.get());
  if (!set || set->IsEmpty() || set->GetMode() < kEverywhere || set->GetMode() > kInGreys ||
      !par.destination->HasCmykBlack() ||
      !std::ranges::all_of(par.destination->GetCmykInks(), [&](int ink) { return par.MayPrint(ink); }))
    return nullptr;
  const auto* const paper = par.destination->GetWhiteInfo(par.illuminant, &par.observer);
  if (!paper || par.destination->PrepareToXYZ(par.ToXYZ(kIntent)) != 0) return nullptr;
  return std::unique_ptr<const TSmoothBlackGCR>(new TSmoothBlackGCR(par, paper->lab));
}

// Members are initialised in the order of their declaration. BlackForSolids prints and matches, so
// blackForSolids_ has to stay behind all that it reads. The cast of the set relies on the
// dynamic_cast in the factory.
TSmoothBlackGCR::TSmoothBlackGCR(const TProcLinkPar& par, const TLabSpace& onPaper)
    : par_(par),
      onPaper_(onPaper),
      set_(static_cast<const TProcLinkGCRParInkSave&>(*par_.gcr)),
      channels_(WithBlackLast(*par_.destination)),
      start_(1 - set_.GetStart()),
      most_(par_.GetMostInk()),
      blackForSolids_(BlackForSolids()) {}

bool TSmoothBlackGCR::Separate(std::span<const double> source, std::span<double> destination) const {
  Inks inks;
  for (std::size_t i = 0; i < inks.size(); ++i) inks[i] = std::clamp(1 - source[channels_[i]], 0.0, 1.0);
  std::array<double, 3> lab;
  if (!Print(source, inks, lab)) return false;

  // The ink of all channels, further inks included. Less the present black, it is what the new
  // black has to share the sheet with.
  const double all = static_cast<double>(source.size()) - Sum(source);
  const double mostBlack = std::min(most_.GetBlackBeside(all - inks[3]), most_.all);
  const double wanted = std::min(BlackFor(inks, lab), mostBlack);
  // What further inks make too much, they have to lose, too.
  const double sum = source.size() > inks.size() ? std::numeric_limits<double>::infinity() : most_.all;
  std::ranges::copy(source, destination.begin());
  // BlackFor hands back the very same number when nothing is to be replaced, so the exact
  // comparison holds and such colours keep their device values to the last digit.
  if (wanted == inks[3] && Sum(inks) <= sum) return true;
  if (!MatchLab(destination, lab, wanted, {.last = mostBlack, .sum = sum}, inks)) return false;
  for (std::size_t i = 0; i < inks.size(); ++i) destination[channels_[i]] = 1 - inks[i];
  return true;
}

bool TSmoothBlackGCR::Print(std::span<const double> device, std::span<const double> inks,
                            std::span<double> labs) const {
  // The inks come in groups of four, and each group becomes a full device colour: two groups for a
  // press of six inks make twelve values, and six values of Lab.
  std::vector<double> devices;
  devices.reserve(device.size() * inks.size() / channels_.size());
  for (; !inks.empty(); inks = inks.subspan(channels_.size())) {
    const std::size_t first = devices.size();
    devices.insert(devices.end(), device.begin(), device.end());
    for (std::size_t i = 0; i < channels_.size(); ++i) devices[first + channels_[i]] = 1 - inks[i];
  }
  if (par_.destination->DoToXYZArray(devices, labs, par_.ToXYZ(kIntent)) != 0) return false;
  onPaper_.XYZToLab(labs, labs);
  return true;
}

// Brings the inks to the colour, with the black wanted where that allows it.
bool TSmoothBlackGCR::MatchLab(std::span<const double> device, ColorIn lab, double wanted,
                               const ValueLimits& limits, Inks& inks) const {
  constexpr int kMostRounds = 10;
  constexpr double kStill = 0.001;
  const auto others = std::span(inks).first<3>();
  // A first guess for the refinement: each of the three loses what black gains. Amounts of 0.6,
  // 0.5 and 0.4 become 0.3, 0.2 and 0.1 when black rises by 0.3. When black has to fall, they
  // stay.
  const double replaced = std::max(wanted - inks[3], 0.0);
  for (double& ink : others) ink = std::max(ink - replaced, 0.0);
  // If they still exceed the limit, all three shrink in proportion: with a sum of 3, black at 0.9
  // and 2.4 of the others, each is multiplied by 2.1 / 2.4.
  const double room = limits.sum - wanted, taken = Sum(others);
  if (taken > room)
    for (double& ink : others) ink *= room / taken;
  inks[3] = wanted;

  const auto print = [&](auto amounts, auto labs) { return Print(device, amounts, labs); };
  for (int round = 0; round < kMostRounds; ++round) {
    const Inks before = inks;
    if (!std::isfinite(RefineInks(print, lab, inks, wanted, limits))) return false;
    // Ends early once no ink moves by 0.001 or more. After the last round the inks are taken as
    // they are, and that counts as success.
    if (std::ranges::equal(inks, before, [](double a, double b) { return std::abs(a - b) < kStill; })) break;
  }
  return true;
}

// The least with which cyan, magenta and yellow, all solid, are no more ink than there may be.
double TSmoothBlackGCR::BlackForSolids() const {
  constexpr double kStep = 0.05;
  constexpr Inks kSolids{1, 1, 1, 0};
  const std::vector<double> paper(par_.destination->GetNrInks(), 1.0);
  std::array<double, 3> lab;
  if (!Print(paper, kSolids, lab)) return 0;
  Inks inks = kSolids;
  double black = 0;
  // Not entered when three solids are allowed anyway, which gives 0. Each step starts from the
  // solids again, so that no result depends on the step before.
  while (Sum(inks) > most_.all && black < most_.black) {
    black = std::min(black + kStep, most_.black);
    inks = kSolids;
    if (!MatchLab(paper, lab, black, {.last = black}, inks)) break;
  }
  return black;
}

// How much of the grey beyond the start becomes black. Nothing, when the limits leave room for all inks.
double TSmoothBlackGCR::Gain(ColorIn lab) const {
  // The share that has to, by the amounts of ink alone, for the darkest colour.
  const double grey = 1 - std::max(start_ - most_.black, 0.0);
  // Each unit of grey that turns into black saves three units and costs one. With black up to 1, a
  // limit of 3 in all and a start below 1, the share is (3 + 1 - 3) / 3, a third.
  const double share = grey > 0 ? std::clamp((3 + most_.black - most_.all) / (3 * grey), 0.0, 1.0) : 0;
  if (set_.GetMode() == kInGreys) {
    constexpr double kOrdinary = 0.4;
    constexpr double kLeastChroma = 10;  // with less, black would change at once between greys
    const double limit = std::max(100 * MapRange(set_.GetRange(), kOrdinary), kLeastChroma);
    const double chroma = std::min(std::hypot(lab[1], lab[2]) / limit, 1.0);
    // Falls smoothly from the whole share for neutral colours to nothing at the limit: with a
    // limit of 40, a chroma of 20 gets half.
    return share * (0.5 + 0.5 * std::cos(std::numbers::pi * chroma));
  }
  constexpr double kFullShare = 0.25, kDark = 25, kLight = 60;
  const double more =
      set_.GetMode() == kInLightColours
          ? MapRange(set_.GetRange(), 0.55) * std::clamp((lab[0] - kDark) / (kLight - kDark), 0.0, 1.0)
          : MapRange(set_.GetRange(), 0.7);
  // A share of 0 stays 0, and below a quarter the extra comes in gradually. A share of a third
  // with 0.7 more gives 0.8.
  return std::lerp(share, 1.0, more * std::min(share / kFullShare, 1.0));
}

double TSmoothBlackGCR::BlackFor(const Inks& inks, ColorIn lab) const {
  const double grey = std::min({inks[0], inks[1], inks[2]}), room = most_.black - inks[3];
  // Black that is there already counts towards the start, so that less grey has to stay.
  const double replaced = (grey - std::max(start_ - inks[3], 0.0)) * Gain(lab);
  // It nears its limit slowly.
  const double black = replaced > 0 && room > 0 ? inks[3] - room * std::expm1(-replaced / room) : inks[3];
  if (grey <= start_) return black;
  // Grey beyond the start implies a start below 1, so the divisor is not 0. With a start of 0.2, a
  // grey of 0.6 asks for a quarter of the black for solids, and full grey for all of it.
  return std::max(black, blackForSolids_ * std::pow((grey - start_) / (1 - start_), 2));
}
