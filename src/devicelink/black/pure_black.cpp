/*
 * Makes a curve from the device value of black in the source to the one in the destination that
 * looks equally light, each printed without other inks. Both processes are sampled into curves of
 * lightness, the source's with its compensation applied. The destination's curve is then inverted
 * and read at the source's lightness. Make gives all of this or a null pointer, and At only reads
 * the finished curve.
 */
#include "devicelink/black/pure_black.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "devicelink/black/tblackpointcompensation.h"
#include "devicelink/link_processes.h"

namespace {

constexpr int kSteps = 100;

// How light black alone is, over its device value.
template <class ToLab>
std::optional<lin_interp_double> LightnessOf(int inks, int black, const ToLab& toLab) {
  // Device values are reversed: 1 is no ink and 0 is solid. The other inks stay at 1 while black
  // runs from 1 down to 0.
  std::vector<double> device(inks, 1.0);
  lin_interp_double curve;
  for (int i = 0; i <= kSteps; ++i) {
    std::array<double, 3> lab;
    device[black] = 1 - static_cast<double>(i) / kSteps;
    if (!toLab(device, lab)) return std::nullopt;
    curve.insert(device[black], lab[0]);
  }
  return curve;
}

}  // namespace

// Below 0.25 a quadratic curve replaces the ramp. It ends at 0 for a solid and meets the ramp at
// 0.25 with the same value and slope, which is what the middle point is for. A straight ramp stays
// as it is: start 0.25, slope 1 and middle 0.125 turn 0.125 into 0.0625 + 0.0625 = 0.125.
lin_interp_double EndingInSolid(const lin_interp_double& ramp) {
  constexpr double kTurn = 0.25;
  const double start = *ramp.inter(kTurn), slope = (*ramp.inter(1.5 * kTurn) - start) / (0.5 * kTurn);
  // A steep ramp would put the middle point below 0, and the curve could then leave the range of
  // device values.
  const double middle = std::max(0.0, start - slope * kTurn / 2);
  lin_interp_double ending;
  for (int i = 0; i <= kSteps; ++i) {
    const double value = static_cast<double>(i) / kSteps, t = value / kTurn;
    ending.insert(value, t >= 1 ? *ramp.inter(value) : t * t * start + 2 * t * (1 - t) * middle);
  }
  return ending;
}

std::unique_ptr<const PureBlack> PureBlack::Make(const LinkProcesses& processes, Solid solid,
                                                 const TBlackPointCompensation* compensation) {
  TProc &source = *processes.GetPar().source, &destination = *processes.GetPar().destination;
  if (source.GetKInk() < 0 || destination.GetKInk() < 0) return nullptr;
  const TLabSpace& paper = processes.GetLabSpace();
  // Black that is added to the other inks lies on what these print of the source's ground, or on that of the
  // destination where it is darker.
  std::array<double, 3> ground{100, 0, 0}, bare = ground;
  if (solid == Solid::matched) {
    if (!processes.SourceToLab(std::vector(source.GetNrInks(), 1.0), ground) ||
        !processes.PrintedToLab(std::vector(destination.GetNrInks(), 1.0), bare))
      return nullptr;
    if (bare[0] < ground[0]) ground = bare;
  }
  paper.LabToXYZ(ground, ground);
  paper.LabToXYZ(bare, bare);
  const auto referTo = [&paper](const TLabSpace& white, ColorOut lab) {
    paper.LabToXYZ(lab, lab);
    white.XYZToLab(lab, lab);
  };
  const LinkSeparation separation(processes);
  std::vector<double> unused(destination.GetNrInks());
  const auto asked = LightnessOf(source.GetNrInks(), source.GetKInk(), [&](auto& device, auto& lab) {
    if (!processes.SourceToLab(device, lab)) return false;
    referTo(TLabSpace(ground), lab);
    if (compensation) compensation->Apply(lab);
    // Greys of black alone stay among those that the table for images makes of others.
    return !IsForImages(processes.GetPar().intent) || separation.FindColourOfTable(lab, unused);
  });
  const auto printed =
      LightnessOf(destination.GetNrInks(), destination.GetKInk(), [&](auto& device, auto& lab) {
        if (!processes.PrintedToLab(device, lab)) return false;
        referTo(TLabSpace(bare), lab);
        return true;
      });
  if (!asked || !printed) return nullptr;

  const lin_interp_double black = printed->invert();
  std::unique_ptr<PureBlack> made(new PureBlack);
  double darkest = 1;
  made->printed_.insert(1, darkest);
  for (int i = 1; i <= kSteps; ++i) {
    const double value = 1 - static_cast<double>(i) / kSteps;
    // If 0.5 is as light as 60 in the source and the destination reaches 60 at 0.45, then 0.5
    // becomes 0.45. The running minimum keeps a darker source from getting less black: 0.40, 0.42,
    // 0.38 become 0.40, 0.40, 0.38.
    darkest = std::min(darkest, *black.inter(*asked->inter(value)));
    made->printed_.insert(value, darkest);
  }
  if (solid == Solid::kept) made->printed_ = EndingInSolid(made->printed_);
  return made;
}
