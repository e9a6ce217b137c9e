#include "devicelink/black/tspotcolortoblackconverter.h"

#include <algorithm>
#include <cmath>

#include "devicelink/black/tblackpointcompensation.h"
#include "devicelink/link_processes.h"
#include "platform/files/paths.h"
#include "platform/text/numbers.h"

bool TSpotColorToBlackConverter::IsNeeded(const LinkProcesses& processes) {
  const TProc& source = *processes.GetPar().source;
  if (!source.IsUnifiedProc() || source.GetKInk() < 0 || processes.GetBlackInk() < 0) return false;
  const std::string setting = lognam("TQOR_USENEWBLACKGENERATION");
  std::string_view text = setting;
  if (ScanNumber<int>(text).value_or(0) > 0) return false;
  for (int ink = 0; ink < source.GetNrInks(); ++ink)
    if (!source.IsInkUsable(ink)) return true;
  return false;
}

std::unique_ptr<const TSpotColorToBlackConverter> TSpotColorToBlackConverter::Make(
    const LinkProcesses& processes, const TBlackPointCompensation* compensation) {
  const TProc& source = *processes.GetPar().source;
  const TProc& destination = *processes.GetPar().destination;
  const int black = processes.GetBlackInk();
  const auto cmyk = destination.GetCmykInks();
  const LinkSeparation separation(processes);
  std::vector<double> colour(source.GetNrInks(), 1.0), printed(destination.GetNrInks());
  std::unique_ptr<TSpotColorToBlackConverter> made(new TSpotColorToBlackConverter);
  made->sourceBlack_ = source.GetKInk();
  for (int ink = 0; ink < source.GetNrInks(); ++ink) {
    if (ink == made->sourceBlack_) continue;
    std::array<double, 3> lab;
    double distance = 0;
    colour[ink] = 0;
    if (!processes.SourceToLab(colour, lab)) return nullptr;
    colour[ink] = 1;
    if (compensation) compensation->Apply(lab);
    if (!separation.FindInks(lab, printed, distance)) return nullptr;
    Solid solid{.channel = ink, .isSpot = !source.IsInkUsable(ink), .black = 1 - printed[black]};
    int other = 0;
    for (const int i : cmyk)
      if (i != black) solid.others[other++] = 1 - printed[i];
    made->solids_.push_back(solid);
  }
  return made;
}

double TSpotColorToBlackConverter::PredictBlack(std::span<const double> source, double least) const {
  double black = source[sourceBlack_], bareOfSpots = 1;
  // What the other inks leave of the paper.
  std::array<double, 3> ofProcess{1, 1, 1}, ofAll{1, 1, 1};
  for (const Solid& solid : solids_) {
    const double amount = 1 - source[solid.channel];
    if (amount == 0) continue;
    if (solid.isSpot) {
      black *= 1 - amount * solid.black;
      bareOfSpots *= 1 - amount;
    }
    for (std::size_t i = 0; i < ofAll.size(); ++i) {
      const double left = 1 - amount * solid.others[i];
      ofAll[i] *= left;
      if (!solid.isSpot) ofProcess[i] *= left;
    }
  }
  // The inks have in common what the weakest one has. Greys of spot inks are mostly black: it counts twice.
  const double withoutGrey = 1 - (std::ranges::max(ofProcess) - std::ranges::max(ofAll));
  black *= withoutGrey * withoutGrey;
  return std::lerp(std::min(black, least), black, bareOfSpots);
}
