/*
 * Keeps the measurements of a chart next to its grid and takes them in patch by patch.
 * SetMeasurement checks and copies what comes in, Put stores it under its patch number, and
 * CountMeasured moves the mark measured_ past the samples that now follow without a gap. Once that
 * mark reaches the patch count of the grid, Complete derives further series from the samples.
 * Select fills a smaller chart from this one and ends with the same two steps. Device values run
 * from 0 for solid to 1 for no ink.
 */
#include "measured/tprocfiledata.h"

#include <algorithm>

#include "library/tlibrary.h"

namespace {

std::optional<TObserver> ObserverOf(std::string_view name) {
  const TObserver observer(name);
  return observer.GetError() ? std::nullopt : std::optional(observer);
}

}  // namespace

// Members are set in the order in which the class declares them: cutoffs_ takes its size from
// inks_, as layout.inks has been moved from by then.
TProcFileData::TProcFileData(std::shared_ptr<TLibrary> library, Layout layout)
    : TQorObj(std::move(library)),
      grid_(std::move(layout.grid)),
      inks_(std::move(layout.inks)),
      cutoffs_(inks_.size(), 1.0),
      kInk_(layout.kInk),
      colours_(layout.colours),
      wavelengths_(std::move(layout.wavelengths)),
      info_(std::move(layout.info)),
      date_(std::move(layout.date)) {
  if (IsSpectral())
    colourDimension_ = wavelengths_.empty() ? TSpectrum::kCount : static_cast<int>(wavelengths_.size());
  if (!info_.geometry.empty()) conditions_.geometry.emplace(info_.geometry);
  conditions_.observer = ObserverOf(info_.observer);
  if (!info_.illuminant.empty()) conditions_.illuminant = GetLibrary()->GetIlluminant(info_.illuminant);
  UseDefaultConditions();
}

// Fills just what is still open, so a second call changes nothing. GetLayout and the streams
// dereference all three conditions without asking, so this has to run before them.
void TProcFileData::UseDefaultConditions() {
  const TLibrary& library = *GetLibrary();
  if (!conditions_.geometry) conditions_.geometry = *library.GetDefaultGeometry();
  if (!conditions_.observer) conditions_.observer = *library.GetDefaultObserver();
  if (!conditions_.illuminant) conditions_.illuminant = library.GetDefaultIlluminant();
}

TProcFileData::Layout TProcFileData::GetLayout() const {
  Layout layout{grid_, inks_, kInk_, colours_, wavelengths_, date_, info_};
  while (layout.grid.GetNrOfExtendedSeries() > 0)
    layout.grid.RemoveSeries(static_cast<int>(std::ssize(layout.grid.GetSeries())) - 1);
  layout.info.geometry = conditions_.geometry->GetName();
  layout.info.observer = conditions_.observer->GetName();
  layout.info.illuminant = conditions_.illuminant->GetName();
  return layout;
}

std::vector<std::vector<double>> TProcFileData::GetInkLevels() const {
  std::vector<std::vector<double>> levels(inks_.size());
  if (grid_.GetSeries().empty()) return levels;
  const auto& series = grid_.GetSeries().front();
  // Each ink first gets the secondary levels; the list of the primary ink is then replaced. With
  // primary levels 1, 0.5, 0 and secondary levels 1, 0 the primary ink ends with three entries,
  // the others with two.
  for (auto& ofInk : levels) ofInk = series.levels.front().secondary;
  auto& ofPrimary = levels[grid_.GetPrimaryInk(0)];
  ofPrimary.clear();
  for (const auto& level : series.levels) ofPrimary.push_back(level.primary);
  return levels;
}

// ---- measurements ----

const TOneMeasurement* TProcFileData::GetMeasurement(int patch) const {
  return patch >= 0 && patch < std::ssize(samples_) ? samples_[patch].get() : nullptr;
}

int TProcFileData::GetCompletedPart(bool withExtended) const {
  const int extended = grid_.GetNrOfExtendedSeries();
  if (withExtended || extended == 0) return measured_;
  // Extended series stand last, so the start of the first one is the number of patches that had to
  // be measured.
  return std::min(measured_,
                  grid_.GetSeriesStart(static_cast<int>(std::ssize(grid_.GetSeries())) - extended));
}

bool TProcFileData::SetMeasurement(int patch, std::span<const double> device,
                                   const TOneMeasurement& measurement) {
  // In a complete chart measured_ equals the number of samples, so a negative patch is refused by
  // the next check.
  if (patch < 0) patch = measured_;
  if (patch >= GetNrOfSamples() || measurement.GetError() != 0) return false;
  if (IsSpectral() && measurement.GetUniformSpectrum().empty()) return false;
  auto copy = measurement.Copy();
  if (!device.empty()) copy->SetCoord(device);
  Put(patch, std::move(copy));
  // Also reached when a patch of a complete chart is measured again: the derived series are then
  // built anew from the changed sample.
  if (IsComplete()) Complete();
  return true;
}

bool TProcFileData::SetWhite(const TOneMeasurement& measurement) {
  if (measurement.GetError() != 0 || (IsSpectral() && measurement.GetUniformSpectrum().empty())) return false;
  auto copy = measurement.Copy();
  copy->SetCoord(std::vector(inks_.size(), 1.0));
  white_ = std::move(copy);
  return true;
}

// The list grows with what is measured: a layout alone may tell of millions of patches.
void TProcFileData::Put(int patch, Measurement measurement) {
  // Patches skipped on the way become null entries, at which CountMeasured stops.
  if (patch >= std::ssize(samples_)) samples_.resize(patch + 1);
  samples_[patch] = std::move(measurement);
  CountMeasured();
}

// With patches 0, 1 and 3 given the mark stands at 2; patch 2 then takes it to 4.
void TProcFileData::CountMeasured() {
  while (measured_ < std::ssize(samples_) && samples_[measured_]) ++measured_;
}

std::shared_ptr<TProcFileData> TProcFileData::Select(std::span<const int> inks, bool needsAll) const {
  std::vector<int> kept;
  auto grid = grid_.AssignInks(inks, needsAll, &kept);
  if (!grid) return nullptr;
  auto copy = std::make_shared<TProcFileData>(*this);
  copy->grid_ = std::move(*grid);
  copy->inks_.clear();
  copy->cutoffs_.clear();
  copy->samples_.clear();
  // The copy brought the old mark along, and CountMeasured only moves forward from where it
  // stands.
  copy->measured_ = 0;
  for (const int ink : inks) {
    copy->inks_.push_back(inks_[ink]);
    if (!cutoffs_.empty()) copy->cutoffs_.push_back(cutoffs_[ink]);
  }
  // The place of an ink in the list is its new number: for inks 3, 0 and black 3, black becomes 0.
  const auto black = std::ranges::find(inks, kInk_);
  copy->kInk_ = black == inks.end() ? -1 : static_cast<int>(black - inks.begin());

  const auto selected = [&](const TOneMeasurement* source) -> Measurement {
    if (!source) return nullptr;
    std::vector<double> device;
    for (const int ink : inks)
      device.push_back(ink < std::ssize(source->GetCoord()) ? source->GetCoord()[ink] : 1.0);
    auto measurement = source->Copy();
    measurement->SetCoord(device);
    return measurement;
  };
  copy->white_ = selected(white_.get());
  // In another order of inks the patches stand in another order, too.
  const TProcDataStructure& selection = copy->grid_;
  const std::vector<double> patches = selection.GeneratePatches();
  std::vector<double> device(inks_.size(), 1.0);
  for (std::size_t series = 0; series < kept.size(); ++series)
    for (int patch = selection.GetSeriesStart(series); patch < selection.GetSeriesEnd(series); ++patch) {
      // The patches have the new order of inks, device the old one. Inks that were not selected
      // stay at 1, so the patch sought is the one printed without them.
      for (std::size_t i = 0; i < inks.size(); ++i) device[inks[i]] = patches[patch * inks.size() + i];
      // A patch that isn't found is added as null, so that those behind it keep their index.
      copy->samples_.push_back(selected(GetMeasurement(grid_.FindPatch(kept[series], device))));
    }
  copy->CountMeasured();
  if (copy->IsComplete()) copy->Complete();
  return copy;
}

// ---- highlights ----

namespace {

// The lightest level that prints at all.
double LightestOf(std::span<const double> levels) {
  double lightest = 0;
  for (const double level : levels)
    if (level != 1) lightest = std::max(lightest, level);
  return lightest;
}

}  // namespace

std::pair<double, double> TProcFileData::GetBump(const TQor::InkInfo& ink) const {
  const auto levels = GetInkLevels();
  // Without cutoffs the loop ends at once. For levels 1, 0.9, 0.5 a cutoff of 0.95 gives 0.95 and
  // 0.9, while a cutoff of 0.9 gives 1 and 1.
  for (std::size_t i = 0; i < cutoffs_.size(); ++i)
    if (const double lightest = LightestOf(levels[i]); inks_[i] == ink && cutoffs_[i] > lightest)
      return {cutoffs_[i], lightest};
  return {1, 1};
}

bool TProcFileData::SetBump(const TQor::InkInfo& ink, double cutoff) {
  const auto found = std::ranges::find(inks_, ink);
  const bool isDeviceValue = cutoff >= 0 && cutoff <= 1;
  if (found == inks_.end() || !isDeviceValue) return false;
  cutoffs_.resize(inks_.size(), 1.0);
  cutoffs_[found - inks_.begin()] = cutoff;
  return true;
}
