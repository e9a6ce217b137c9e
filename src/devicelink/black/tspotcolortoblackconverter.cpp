/*
 * Estimates black from ink amounts by multiplying what each ink leaves uncovered, instead of
 * running a separation for each pixel. Make does the costly part once: it separates a solid of
 * every ink that is not black and keeps the amounts found. PredictBlack then only reads these, for
 * one colour or for planes of pixels. IsNeeded comes first, since Make uses the black inks of both
 * processes as given.
 */
#include "devicelink/black/tspotcolortoblackconverter.h"

#include <algorithm>

#include "devicelink/black/tblackpointcompensation.h"
#include "devicelink/link_processes.h"
#include "ink/tprocunified.h"
#include "platform/files/paths.h"
#include "platform/text/numbers.h"

bool TSpotColorToBlackConverter::IsNeeded(const LinkProcesses& processes) {
  const TProc& source = *processes.GetPar().source;
  if (!source.IsUnifiedProc() || source.GetKInk() < 0 || processes.GetBlackInk() < 0) return false;
  // The string has to outlive the view that is scanned. A setting without a number at its start
  // counts as 0.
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
  // An ink whose main channel is the source's black counts as black itself and gets no solid.
  const auto mainChannels = TProcUnified::FindMainChannels(source);
  for (int ink = 0; ink < source.GetNrInks(); ++ink) {
    if (mainChannels[ink] == source.GetKInk()) {
      made->blacks_.push_back(ink);
      continue;
    }
    std::array<double, 3> lab;
    double distance = 0;
    colour[ink] = 0;
    if (!processes.SourceToLab(colour, lab)) return nullptr;
    // Back to no ink, so that the next solid is printed alone on the paper.
    colour[ink] = 1;
    if (compensation) compensation->Apply(lab);
    if (!separation.FindInks(lab, printed, distance)) return nullptr;
    Solid solid{
        .channel = ink, .isSpot = !source.IsInkUsable(ink), .black = static_cast<float>(1 - printed[black])};
    // There is room for three, so black has to be one of the four. Their order does not matter
    // later, as long as it is the same for all solids.
    int other = 0;
    for (const int i : cmyk)
      if (i != black) solid.others[other++] = static_cast<float>(1 - printed[i]);
    made->solids_.push_back(solid);
  }
  return made;
}

double TSpotColorToBlackConverter::PredictBlack(std::span<const double> source, double least) const {
  std::vector<double> amounts;
  for (const double device : source) amounts.push_back(1 - device);
  std::vector<const double*> planes;
  // The planes point into the amounts, which therefore have to be complete before. The colour is
  // then treated as a row of one pixel.
  for (const double& amount : amounts) planes.push_back(&amount);
  PredictBlack<double>(planes, {&least, 1});
  return least;
}

template <class Number>
void TSpotColorToBlackConverter::PredictBlack(std::span<const Number* const> amounts,
                                              std::span<Number> black) const {
  constexpr std::size_t kBlock = 64;
  // Works in blocks, so that the intermediate values fit in small arrays on the stack however long
  // the row is.
  for (std::size_t first = 0; first < black.size(); first += kBlock) {
    const std::size_t count = std::min(kBlock, black.size() - first);
    // What the inks leave of black, of the paper without spot inks, and of the paper by their colours.
    Number own[kBlock], bare[kBlock], ofProcess[3][kBlock], ofAll[3][kBlock];
    for (std::size_t i = 0; i < count; ++i) {
      own[i] = bare[i] = ofProcess[0][i] = ofProcess[1][i] = ofProcess[2][i] = 1;
    }
    for (const int ink : blacks_)
      for (std::size_t i = 0; i < count && amounts[ink]; ++i) own[i] *= 1 - amounts[ink][first + i];
    const auto print = [&](const Solid& solid, Number(&left)[3][kBlock]) {
      // Overprints multiply: an ink at 0.5 whose solid needs 0.8 of cyan leaves 0.6 of what was
      // there.
      const Number* const amount = amounts[solid.channel] + first;
      for (std::size_t k = 0; k < solid.others.size(); ++k)
        for (std::size_t i = 0; i < count; ++i) left[k][i] *= 1 - amount[i] * solid.others[k];
    };
    for (const Solid& solid : solids_)
      if (!solid.isSpot && amounts[solid.channel]) print(solid, ofProcess);
    // The spot inks go on top of a copy. The difference between both states is the grey that they
    // add, while grey of the process inks alone brings no black.
    std::copy_n(ofProcess[0], 3 * kBlock, ofAll[0]);
    for (const Solid& solid : solids_) {
      if (!solid.isSpot || !amounts[solid.channel]) continue;
      print(solid, ofAll);
      const Number* const amount = amounts[solid.channel] + first;
      for (std::size_t i = 0; i < count; ++i) {
        own[i] *= 1 - amount[i] * solid.black;
        bare[i] *= 1 - amount[i];
      }
    }
    const auto mostOf = [](const Number(&left)[3][kBlock], std::size_t i) {
      return std::max(std::max(left[0][i], left[1][i]), left[2][i]);
    };
    // These are device values: lower means more black. A spot ink at 0.5 that leaves 0.6 of each
    // of the three and has no black of its own gives 0.6 * 0.6 = 0.36. If the colour needs 0.2,
    // half of the paper is bare of spot ink and the result lies halfway, at 0.28. A solid spot ink
    // would give 0.2.
    for (std::size_t i = 0; i < count; ++i) {
      // The inks have in common what the weakest one has. Greys of spot inks are mostly black: it counts
      // twice.
      const Number withoutGrey = 1 - (mostOf(ofProcess, i) - mostOf(ofAll, i)),
                   predicted = own[i] * withoutGrey * withoutGrey,
                   least = std::min(predicted, black[first + i]);
      // Where no spot ink prints, that is the page's own black to the last digit.
      black[first + i] = predicted - (1 - bare[i]) * (predicted - least);
    }
  }
}

// The template is defined here, out of sight of its callers, so each type of number they use needs
// such a line. The overload for one colour brings in double itself.
template void TSpotColorToBlackConverter::PredictBlack(std::span<const float* const>, std::span<float>) const;
