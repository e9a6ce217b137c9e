/*
 * Predicts the colour of ink values on a press whose chart has several series. ToLabOnPaper reads
 * a fitting series directly; otherwise MixSeries blends the near ones, correcting each for inks it
 * lacks or prints solid. MixTints is the fallback and multiplies what the single inks leave of the
 * light, as Overprint computes it. That needs PrepareColours to have filled paper_, surface_ and
 * tints_ from the measurements. Device values run from 1 for no ink to 0 for solid.
 */
#include "measured/tprocmc.h"

#include <algorithm>
#include <cmath>

#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"

namespace {

using Grid = TProcDataStructure;

}  // namespace

std::shared_ptr<TProc> TProcMC::Clone() {
  Load();
  return std::make_shared<TProcMC>(*this);
}

// ---- which inks were measured together ----

bool TProcMC::IsExtendedGamutProc() {
  using enum TQor::InkSetInk;
  const auto inks = GetInkSetInks(*GetLibrary(), GetInkInfo(), false);
  const auto prints = [&](TQor::InkSetInk ink) { return std::ranges::count(inks, ink) > 0; };
  return std::ranges::all_of(std::array{Cyan, Magenta, Yellow, Black}, prints) &&
         std::ranges::any_of(std::array{Red, Green, Blue}, prints);
}

std::vector<std::vector<int>> TProcMC::GetInkOrder() {
  std::vector<std::vector<int>> orders;
  if (const Data data = GetData())
    for (const auto& series : data->GetStructure().GetSeries()) orders.push_back(series.keys);
  return orders;
}

// A series that varies every ink is passed over, since it would match any choice of inks. A chart
// with such a series alone therefore gives false.
bool TProcMC::InkCombinationIsMeasured(std::span<const double> device) {
  const Data data = GetData();
  if (!data) return false;
  const Grid& grid = data->GetStructure();
  for (int series = 0; series < std::ssize(grid.GetSeries()); ++series)
    if (grid.GetNrOfVariedInks(series) < GetNrInks() &&
        grid.IsPatchInSeries(series, device, Grid::Match::inks))
      return true;
  return false;
}

bool TProcMC::AcceptsChannelValues(std::span<const double> device) {
  const Data data = GetData();
  return data && data->GetStructure().FindSeries(device) >= 0;
}

// Wants the last of the four inks as the primary one of a series and the other three varied as
// secondaries. The ink count is checked first, because at() throws on an index past the keys.
bool TProcMC::HasCMYSeries() {
  const Data data = GetData();
  if (!data || GetNrInks() < 4) return false;
  const auto cmyk = GetCmykInks();
  return std::ranges::any_of(data->GetStructure().GetSeries(), [&](const Grid::Series& series) {
    return std::ranges::all_of(cmyk, [&](int ink) {
      const int key = series.keys.at(ink);
      return ink == cmyk.back() ? key == Grid::kPrimary : key > Grid::kPrimary;
    });
  });
}

bool TProcMC::SnapToMeasuredCombination(std::span<double> device) {
  const Data data = GetData();
  // Without data the mixture has no series, so the method returns before it uses data again.
  const auto mixture = data ? data->GetStructure().GetSeriesWeights(device) : Grid::Mixture{{}, 1};
  const auto nearest = std::ranges::max_element(mixture.series, {}, &Grid::SeriesWeight::weight);
  if (nearest == mixture.series.end()) return false;
  const auto& keys = data->GetStructure().GetSeries()[nearest->series].keys;
  // Inks that the nearest series varies keep their values. A value of 0.4 becomes 1 where the
  // series lacks the ink, and 0 where it prints it solid.
  for (std::size_t ink = 0; ink < device.size(); ++ink) {
    if (keys[ink] == Grid::kAbsent) device[ink] = 1;
    if (keys[ink] == Grid::kSolid) device[ink] = 0;
  }
  return true;
}

// ---- colours ----

void TProcMC::ToLabOnPaper(const Light& light, std::span<const double> device, ColorOut lab) const {
  const Grid& grid = Measured().GetStructure();
  const int series = grid.FindSeries(device);
  // One over all inks is coarse: series of fewer inks know more.
  const bool isOnly = grid.GetSeries().size() == 1;
  if (series >= 0 && (isOnly || series != grid.FindAllInkSeries()))
    light.patches.At(series, device, lab);
  else
    MixSeries(light, device, lab);
}

void TProcMC::MixSeries(const Light& light, std::span<const double> device, ColorOut lab) const {
  const Grid& grid = Measured().GetStructure();
  const TLabSpace& space = light.paper->lab;
  const auto [parts, residual] = grid.GetSeriesWeights(device);
  std::array<double, 3> sum{}, colour, alone;
  const auto add = [&](double weight) {
    for (int i = 0; i < 3; ++i) sum[i] += weight * colour[i];
  };
  std::array<double, kMostInks> inks;
  const auto tint = std::span(inks).first(device.size());
  std::ranges::fill(tint, 1.0);
  // What an ink leaves of the light, which the colour has once more or once less.
  const auto apply = [&](std::size_t ink, double amount, double power) {
    // Keeps the base of the power positive, and with power -1 limits the gain to 1000 times.
    constexpr double kDarkest = 1e-3;
    tint[ink] = amount;
    if (const int series = grid.FindSeries(tint); series >= 0)
      light.patches.At(series, tint, alone);
    else
      MixTints(light, tint, alone);
    tint[ink] = 1;
    space.LabToXYZ(alone, alone);
    for (int i = 0; i < 3; ++i) {
      // Light reflected at the surface does not pass through the ink, so it is taken off before
      // the ratio and added back after.
      const double surface = light.surface[i],
                   left = (alone[i] - surface) / (light.paper->white[i] - surface);
      colour[i] = surface + (colour[i] - surface) * std::pow(std::max(left, kDarkest), power);
    }
  };
  // The corrections multiply light and need XYZ, while the weighted sum is made in Lab.
  for (const auto& [series, weight] : parts) {
    light.patches.At(series, device, colour);
    space.LabToXYZ(colour, colour);
    const auto& keys = grid.GetSeries()[series].keys;
    for (std::size_t ink = 0; ink < keys.size(); ++ink) {
      if (keys[ink] == Grid::kAbsent && device[ink] != 1) apply(ink, device[ink], 1);
      // At a device value of 0.2 a series with the ink solid is too dark by a fifth. The tint of
      // that fifth, 1 - 0.2 = 0.8, is divided out: if it leaves 0.8 of the light, the colour above
      // the surface grows by 1 / 0.8 = 1.25.
      if (keys[ink] == Grid::kSolid && device[ink] != 0) apply(ink, 1 - device[ink], -1);
    }
    space.XYZToLab(colour, colour);
    add(weight);
  }
  if (residual > 0) {
    if (const int all = grid.FindAllInkSeries(); all >= 0)
      light.patches.At(all, device, colour);
    else
      MixTints(light, device, colour);
    add(residual);
  }
  std::ranges::copy(sum, lab.begin());
}

// ---- tints of single inks ----

void TProcMC::FreeLoadedData() {
  tints_.clear();
  TProcData::FreeLoadedData();
}

// The order matters: the surface starts from the paper, and MeasureTints divides by the difference
// of the two. The last patch of the first series serves as the paper.
void TProcMC::PrepareColours() {
  const Grid& grid = Measured().GetStructure();
  paper_ = ReadPatch(grid.GetSeriesEnd(0) - 1);
  constexpr double kDarkest = 0.01;
  for (double& value : paper_) value = std::max(value, kDarkest);
  surface_.resize(paper_.size());
  std::ranges::transform(paper_, surface_.begin(), GetMostOfSurface);
  // Takes the lowest reading of all patches for each value, so that no patch lies below the
  // surface when MeasureTints subtracts it.
  for (int patch = 0; patch < Measured().GetNrOfSamples(); ++patch)
    std::ranges::transform(surface_, ReadPatch(patch), surface_.begin(),
                           [](double least, double value) { return std::min(least, value); });
  tints_.clear();
  for (int ink = 0; ink < GetNrInks(); ++ink) tints_.push_back(MeasureTints(ink));
}

std::vector<double> TProcMC::ReadPatch(int patch) const {
  const TProcFileData& data = Measured();
  const TOneMeasurement& measurement = *data.GetMeasurement(patch);
  const auto spectrum = measurement.GetUniformSpectrum();
  if (data.IsSpectral()) return {spectrum.begin(), spectrum.end()};
  std::vector<double> xyz(3);
  measurement.GetXYZ(*data.GetConditions().illuminant, *data.GetConditions().observer,
                     std::span<double, 3>(xyz));
  return xyz;
}

// Reads the ink from the first series that varies it and prints none solid, with the other inks at
// 1. Without such a series the list stays empty, and Overprint passes over the ink as if it did
// not print.
std::vector<TProcMC::Tint> TProcMC::MeasureTints(int ink) const {
  const TProcFileData& data = Measured();
  const Grid& grid = data.GetStructure();
  const auto varies = [&](const Grid::Series& series) {
    return series.keys[ink] >= Grid::kPrimary && std::ranges::count(series.keys, int{Grid::kSolid}) == 0;
  };
  const auto series = std::ranges::find_if(grid.GetSeries(), varies);
  std::vector<Tint> tints;
  if (series == grid.GetSeries().end()) return tints;
  // A secondary ink has its steps within a primary level, while a primary ink has one step for
  // each level.
  std::vector<double> levels = series->levels.front().secondary;
  if (series->keys[ink] == Grid::kPrimary) {
    levels.clear();
    for (const auto& level : series->levels) levels.push_back(level.primary);
  }
  for (const double level : levels) {
    std::vector<double> device(GetNrInks(), 1.0);
    device[ink] = level;
    const int patch = grid.FindPatch(static_cast<int>(series - grid.GetSeries().begin()), device);
    if (patch < 0) continue;
    std::vector<double> left = ReadPatch(patch);
    for (std::size_t i = 0; i < left.size(); ++i)
      left[i] = (left[i] - surface_[i]) / (paper_[i] - surface_[i]);
    tints.push_back({level, std::move(left)});
  }
  return tints;
}

TProcMC::Spectrum TProcMC::Overprint(std::span<const double> device) const {
  Spectrum printed{};
  const std::size_t count = paper_.size();
  for (std::size_t i = 0; i < count; ++i) printed[i] = paper_[i] - surface_[i];
  for (std::size_t ink = 0; ink < tints_.size(); ++ink) {
    const auto& tints = tints_[ink];
    if (device[ink] >= 1 || tints.empty()) continue;
    // With tints at 1, 0.5 and 0, a value of 0.7 lies between 1 and 0.5, and share is (0.7 - 1) /
    // (0.5 - 1) = 0.6. Values beyond either end take the end tint, with share 0 to avoid dividing
    // zero by zero.
    const auto darker = std::ranges::find_if(tints, [&](const Tint& t) { return t.device <= device[ink]; });
    const Tint& to = darker == tints.end() ? tints.back() : *darker;
    const Tint& from = darker == tints.begin() || darker == tints.end() ? to : *std::prev(darker);
    const double share = &from == &to ? 0 : (device[ink] - from.device) / (to.device - from.device);
    // Several at once, which std::lerp prevents.
    for (std::size_t i = 0; i < count; ++i) printed[i] *= from.left[i] + share * (to.left[i] - from.left[i]);
  }
  for (std::size_t i = 0; i < count; ++i) printed[i] += surface_[i];
  return printed;
}

// Empty without spectra, as Overprint then holds X, Y and Z in its first three places.
std::vector<double> TProcMC::MixSpectrum(std::span<const double> device) const {
  if (!Measured().IsSpectral()) return {};
  const Spectrum printed = Overprint(device);
  return {printed.begin(), printed.end()};
}

// Without spectra the white of the light is scaled by the ratio of print to paper, so unprinted
// paper gives exactly that white. Until the last step lab holds XYZ, which is converted in place.
void TProcMC::MixTints(const Light& light, std::span<const double> device, ColorOut lab) const {
  const Spectrum printed = Overprint(device);
  if (Measured().IsSpectral())
    TIlluminantAndObserver(*light.paper->illuminant, light.paper->observer).GetXYZ(printed, lab);
  else
    for (int i = 0; i < 3; ++i) lab[i] = light.paper->white[i] * printed[i] / paper_[i];
  light.paper->lab.XYZToLab(lab, lab);
}
