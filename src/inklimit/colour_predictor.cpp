/*
 * Turns a measured chart into a process of newly made inks, one for each process colour, and asks
 * that process for the colour of a combination. TInkLimit keeps the last predictor together with
 * its chart, so the inks are made again only when another chart has taken its place.
 */
#include "inklimit/colour_predictor.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "colourdb/tcolorrep.h"
#include "ink/database/tinkdatabase.h"
#include "inklimit/tinklimit.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "process/tproc.h"
#include "process/tprocfac.h"

namespace {

// What one ink prints alone, by its percentage; the first of equal patches counts.
std::map<double, TSpectrum> ReadTones(const TCgats& chart, int ink) {
  const std::vector<double> wavelengths(chart.GetWaveLengths().begin(), chart.GetWaveLengths().end());
  std::map<double, TSpectrum> tones;
  for (int sample = 0; sample < chart.GetNrSamples(); ++sample) {
    std::vector<double> inks(chart.GetCoordinates(sample).begin(), chart.GetCoordinates(sample).end());
    // Takes out the ink's own percentage and leaves 0 there, so the test below concerns the other
    // inks only. A patch of bare paper thus becomes the tone at 0 for each ink.
    const double percent = std::exchange(inks[ink], 0);
    if (std::ranges::all_of(inks, [](double other) { return other <= 0; }))
      tones.try_emplace(percent, wavelengths, chart.GetSpectrum(sample));
  }
  return tones;
}

InkHandle MakeInk(const std::shared_ptr<TLibrary>& library, const std::map<double, TSpectrum>& tones) {
  std::vector<double> percents;
  std::vector<ColourHandle> colours;
  // The map goes by rising percentage, and entry i of one list belongs to entry i of the other.
  for (const auto& [percent, spectrum] : tones) {
    percents.push_back(percent);
    colours.push_back(cdbi_color_new(library, spectrum.GetUniformSpectrum(), "spec"));
  }
  return library->GetInkDatabase()->AddMeasuredInkLW(TLooseInks::kBook, percents, colours);
}

}  // namespace

std::shared_ptr<const TInkLimitColorPredictor> TInkLimitColorPredictor::Make(
    const std::shared_ptr<TLibrary>& library, const TCgats& chart) {
  if (!chart.ContainsWaveLengths()) return nullptr;
  constexpr int kBlack = 3;
  TProcFac::Inks inks{.inks = {}, .kInk = kBlack, .alwaysNew = true};
  for (int ink = 0; ink < chart.GetNrProcessColors(); ++ink) {
    inks.inks.push_back(MakeInk(library, ReadTones(chart, ink)));
    if (!inks.inks.back()) return nullptr;
  }
  auto press = library->GetProcFac()->MakeProc(inks);
  if (!press) return nullptr;
  return std::shared_ptr<const TInkLimitColorPredictor>(new TInkLimitColorPredictor(std::move(press)));
}

std::shared_ptr<TOneMeasurement> TInkLimitColorPredictor::Predict(std::span<const double> percents) const {
  const std::size_t inks = press_->GetNrInks();
  // Has to come before first(inks), which needs that many values. Surplus ones are ignored.
  if (percents.size() < inks) return nullptr;
  std::vector<double> device(inks);
  // The press counts the other way round: 30 % becomes 0.7, and no ink becomes 1.
  std::ranges::transform(percents.first(inks), device.begin(),
                         [](double percent) { return 1 - percent / 100; });
  return press_->ToMeasurement(device, false);
}

std::shared_ptr<TOneMeasurement> TInkLimit::GetPredictedColorFromSingleInkLimit(
    std::span<const double> percents) const {
  const Chart& chart = measured_.singleInks;
  if (!chart) return nullptr;
  // Compares which chart it is, not what it contains. A failed Make is remembered too, so an
  // unsuitable chart isn't tried again at each call.
  if (prediction_.chart != chart) prediction_ = {chart, TInkLimitColorPredictor::Make(library_, *chart)};
  return prediction_.predictor ? prediction_.predictor->Predict(percents) : nullptr;
}
