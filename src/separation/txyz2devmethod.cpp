/*
 * Gathers what a search for inks has to know of a process: its paper, Lab on that paper, which
 * inks are known over each other, and how far their colours go. The constructor prints the bare
 * paper first, since Lab depends on it; nothing changes afterwards. The outline by hue and the
 * black point come from printing solids through ToXYZ, limited to what AreKnownTogether allows.
 */
#include "separation/txyz2devmethod.h"

#include <algorithm>
#include <cmath>
#include <numeric>

constexpr std::array<double, 3> kAnyWhite{100, 100, 100};

TXYZ2DevMethod::TXYZ2DevMethod(TXYZ2DevSetup setup) : setup_(std::move(setup)), labSpace_(kAnyWhite) {
  const std::vector<double> paper(setup_.channels, 1.0);
  isUsable_ = ToXYZ(paper, white_);
  white_ = setup_.paper.value_or(white_);
  labSpace_ = TLabSpace(white_);
  isUsable_ = isUsable_ && labSpace_.GetError() == 0;
  // Without groups, four channels become the single group {0, 1, 2, 3}, so that AreKnownTogether
  // agrees to any of them.
  if (!setup_.known.empty()) return;
  std::vector<int> all(setup_.channels);
  std::iota(all.begin(), all.end(), 0);
  setup_.known.push_back({std::move(all)});
}

TXYZ2DevMethod::~TXYZ2DevMethod() = default;

const LabSurface* TXYZ2DevMethod::GetSurface() const { return nullptr; }

// Measured against a fixed white, because in labSpace_ the paper is itself the white and would
// have lightness 100. Y 40 gives about 69.5, which is dark; Y 41 gives about 70.2, which isn't.
bool TXYZ2DevMethod::IsOnDarkPaper() const {
  std::array<double, 3> paper;
  TLabSpace(kAnyWhite).XYZToLab(white_, paper);
  return paper[0] < kDarkPaper;
}

int TXYZ2DevMethod::GetInkChannel(TQor::InkSetInk ink) const {
  const auto found = std::ranges::find(setup_.inks, ink);
  return found == setup_.inks.end() ? -1 : static_cast<int>(found - setup_.inks.begin());
}

// One group must hold all the channels, and groups with inks that stay solid don't count. With {0,
// 1} and {1, 2}, channels 0 and 2 aren't known together.
bool TXYZ2DevMethod::AreKnownTogether(std::span<const int> channels) const {
  return std::ranges::any_of(setup_.known, [&](const KnownInks& known) {
    return known.solid.empty() && std::ranges::all_of(channels, [&](int channel) {
             return std::ranges::count(known.printed, channel) > 0;
           });
  });
}

bool TXYZ2DevMethod::ToLab(std::span<const double> device, std::span<double> lab) const {
  if (setup_.toLab && setup_.toLab(device, lab)) return true;
  if (!ToXYZ(device, lab)) return false;
  labSpace_.XYZToLab(lab, lab);
  return true;
}

bool TXYZ2DevMethod::IsWhite(ColorIn xyz) const {
  constexpr double kSame = 1e-5;
  return !setup_.paper &&
         std::ranges::equal(xyz, white_, [](double a, double b) { return std::abs(a - b) < kSame; });
}

// ---- the shape of the gamut ----

namespace {

using Colour = std::array<double, 3>;

// By how often the polygon crosses the negative side of the first axis.
bool SurroundsAxis(std::span<const Colour> labs) {
  bool isInside = false;
  for (std::size_t i = 0; i < labs.size(); ++i) {
    const auto [L0, a0, b0] = labs[i];
    const auto [L1, a1, b1] = labs[(i + 1) % labs.size()];
    // Differing signs of b also keep the division from zero. From (a, b) = (-50, 20) to (-10, -50)
    // the edge meets b = 0 at a = -38.6, so it counts.
    if ((b0 < 0) != (b1 < 0) && a0 - b0 * (a1 - a0) / (b1 - b0) < 0) isInside = !isInside;
  }
  return isInside;
}

}  // namespace

std::vector<Colour> TXYZ2DevMethod::GetHueBoundary(const TLabSpace& labSpace) const {
  constexpr int kSteps = 10;
  std::vector<double> device(GetNrChannels(), 1.0);
  const auto print = [&] {
    Colour xyz{}, lhc;
    ToXYZ(device, xyz);
    labSpace.XYZToLHC(xyz, lhc);
    return lhc;
  };
  struct Solid {
    int channel;
    Colour lhc;
  };
  std::vector<Solid> solids;
  for (int channel = 0; channel < GetNrChannels(); ++channel) {
    if (channel == GetBlackChannel() || !AreKnownTogether(std::array{channel})) continue;
    device[channel] = 0;
    solids.push_back({channel, print()});
    device[channel] = 1;
  }
  std::ranges::stable_sort(solids, {}, [](const Solid& solid) { return solid.lhc[1]; });
  std::vector<Colour> labs(solids.size());
  for (std::size_t i = 0; i < solids.size(); ++i) TLabSpace::LHCToLab(solids[i].lhc, labs[i]);
  if (solids.size() < 3 || !SurroundsAxis(labs)) return {};

  std::vector<Colour> boundary;
  for (std::size_t i = 0; i < solids.size(); ++i) {
    boundary.push_back(solids[i].lhc);
    device[solids[i].channel] = 0;
    // Adding the size first keeps the unsigned index from wrapping: the first of three solids has
    // the neighbours 2 and 1. Each pair is met twice, once with either ink solid.
    for (const std::size_t neighbour : {i + solids.size() - 1, i + 1}) {
      const int other = solids[neighbour % solids.size()].channel;
      if (!AreKnownTogether(std::array{solids[i].channel, other})) continue;
      double& mixed = device[other];
      for (int step = 1; step < kSteps; ++step) {
        mixed = step / double{kSteps};
        boundary.push_back(print());
      }
      mixed = 1;
    }
    device[solids[i].channel] = 1;
  }
  return boundary;
}

Colour TXYZ2DevMethod::GetBlackPoint(const TLabSpace& labSpace) const {
  constexpr int kMostTried = 12;  // every further one doubles the overprints, and hardly darkens them
  Colour darkest{100, 0, 0};
  const auto distanceFromBlack = [](const Colour& lab) { return std::hypot(lab[0], lab[1], lab[2]); };
  std::vector<double> device(GetNrChannels(), 1.0);
  const int channels = std::min(GetNrChannels(), kMostTried);
  // Each bit is a solid channel: 5 prints channels 0 and 2, and 0 is the bare paper.
  for (unsigned solids = 0; solids < 1u << channels; ++solids) {
    std::vector<int> printed;
    for (int i = 0; i < channels; ++i) {
      device[i] = solids >> i & 1 ? 0 : 1;
      if (device[i] == 0) printed.push_back(i);
    }
    Colour lab{};
    if (!AreKnownTogether(printed) || !ToXYZ(device, lab)) continue;
    labSpace.XYZToLab(lab, lab);
    // Colour counts beside lightness: L 15 without colour beats L 10 with an a of 20, which is
    // 22.4 from black.
    if (distanceFromBlack(lab) < distanceFromBlack(darkest)) darkest = lab;
  }
  return darkest;
}
