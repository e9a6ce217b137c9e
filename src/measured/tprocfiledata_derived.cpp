/*
 * Derives the samples that a complete chart can tell without being measured further. Complete
 * first takes the chart back to its measured series, then lets patches that occur in several
 * series share one measurement, and then adds planes of two inks. Both plane builders pick source
 * series by their keys and leave the copying to AddPlane, which adds a series to the grid and its
 * samples to samples_ in step. No colour is computed here: each new entry points to a measurement
 * that is already there.
 */
#include <algorithm>
#include <utility>

#include "inkset/inksettable.h"
#include "measured/tprocfiledata.h"

namespace {

using Grid = TProcDataStructure;

constexpr int kLeastInks = 5, kMostInksWithPlanes = 7;

// An ink is varied when its key is kPrimary or above; absent and solid inks are told by keys of
// their own.
int CountVaried(std::span<const int> keys) {
  return static_cast<int>(std::ranges::count_if(keys, [](int key) { return key >= Grid::kPrimary; }));
}

bool HasFourInks(const Grid::Series& series) {
  return CountVaried(series.keys) == 4 && std::ranges::count(series.keys, int{Grid::kSolid}) == 0;
}

// The one behind comes last.
std::vector<int> SecondaryInks(const Grid::Series& series, int behind) {
  std::vector<int> inks;
  for (int ink = 0; ink < std::ssize(series.keys); ++ink)
    if (series.keys[ink] > Grid::kPrimary && ink != behind) inks.push_back(ink);
  if (behind >= 0) inks.push_back(behind);
  return inks;
}

}  // namespace

// Needs a sample for each measured patch. The order matters: planes copy samples, so sharing comes
// before them, and BuildCmyPlanes does nothing once BuildExtraInkPlanes has added a series.
void TProcFileData::Complete() {
  while (grid_.GetNrOfExtendedSeries() > 0)
    grid_.RemoveSeries(static_cast<int>(std::ssize(grid_.GetSeries())) - 1);
  // Drops the samples of the removed series, which would otherwise stand where the new planes are
  // appended.
  samples_.resize(grid_.CountPatches());
  measured_ = std::min(measured_, grid_.CountPatches());
  ShareSeriesPatches();
  BuildExtraInkPlanes();
  BuildCmyPlanes();
}

// Else colours would step by the noise of the measurements where another ink begins to print. The earlier
// series holds.
void TProcFileData::ShareSeriesPatches() {
  const int series = static_cast<int>(std::ssize(grid_.GetSeries()));
  if (series < 2) return;
  const std::vector<double> patches = grid_.GeneratePatches();
  // The first series has no earlier one, so the walk begins with the second.
  for (int patch = grid_.GetSeriesStart(1), later = 1; patch < grid_.CountPatches(); ++patch) {
    while (patch >= grid_.GetSeriesEnd(later)) ++later;
    const auto device = std::span(patches).subspan(patch * inks_.size(), inks_.size());
    for (int earlier = 0; earlier < later; ++earlier) {
      const int same = grid_.FindPatch(earlier, device);
      if (same < 0) continue;
      // The earlier sample has already been through this loop, so a patch found in three series
      // ends with the measurement of the first.
      samples_[patch] = samples_[same];
      break;
    }
  }
}

void TProcFileData::BuildExtraInkPlanes() {
  // A copy, since AddPlane changes the series of the grid while the sections are still being read.
  const std::vector<Grid::Series> all(grid_.GetSeries().begin(), grid_.GetSeries().end());
  if (GetNrOfInks() < kLeastInks || GetNrOfInks() > kMostInksWithPlanes) return;
  const auto cmyk = FindCmykInks(*GetLibrary(), inks_);
  // Behind them stand other inks that were printed together.
  const auto isSection = [&](const Grid::Series& series) {
    return HasFourInks(series) &&
           std::ranges::count_if(cmyk, [&](int ink) { return series.keys[ink] != Grid::kAbsent; }) > 2;
  };
  // Just the run of sections at the front counts; the first series of another kind ends it, even
  // when sections follow.
  const std::vector<Grid::Series> measured(all.begin(), std::ranges::find_if_not(all, isSection));
  // The one that is neither cyan, magenta, yellow nor black; -1 for none.
  const auto findExtraInk = [&](const Grid::Series& series) {
    int ink = GetNrOfInks() - 1;
    while (ink >= 0 && (series.keys[ink] == Grid::kAbsent || std::ranges::count(cmyk, ink) > 0)) --ink;
    return ink;
  };
  const auto withoutExtra = std::ranges::count(measured, -1, findExtraInk);
  // Goes on only with at least one section that has an extra ink, and with at most one that has
  // none.
  if (measured.empty() || withoutExtra > 1 || withoutExtra == std::ssize(measured)) return;
  int ofCmyk = -1;
  for (int series = 0; series < std::ssize(measured); ++series) {
    const int extra = findExtraInk(measured[series]);
    if (extra < 0) ofCmyk = series;
    if (extra < 0 || measured[series].keys[extra] == Grid::kPrimary) continue;
    // A section has four varied inks. With one of them primary and the extra ink not, two others
    // are left at 0 and 1 and the extra ink comes last.
    const auto inks = SecondaryInks(measured[series], extra);
    AddPlane(series, inks[0], extra, -1);
    AddPlane(series, inks[1], extra, -1);
    AddPlane(series, inks[0], inks[1], extra);
  }
  if (ofCmyk < 0) return;
  const auto inks = SecondaryInks(measured[ofCmyk], -1);
  // No extra ink here, so there are three secondary inks and three pairs of them.
  AddPlane(ofCmyk, inks[0], inks[1], -1);
  AddPlane(ofCmyk, inks[0], inks[2], -1);
  AddPlane(ofCmyk, inks[1], inks[2], -1);
}

void TProcFileData::BuildCmyPlanes() {
  if (GetNrOfInks() < kLeastInks || GetNrOfInks() > kMostInksWithPlanes || grid_.GetNrOfExtendedSeries() > 0)
    return;
  const auto cmyk = FindCmykInks(*GetLibrary(), inks_);
  const int cyan = cmyk[0], magenta = cmyk[1], yellow = cmyk[2], black = cmyk[3];
  // Whether black is its primary ink, and these are all others.
  const auto isOf = [black](const Grid::Series& series, const std::vector<int>& colours) {
    return series.keys[black] == Grid::kPrimary && CountVaried(series.keys) == 1 + std::ssize(colours) &&
           std::ranges::count(series.keys, int{Grid::kSolid}) == 0 &&
           std::ranges::all_of(colours, [&](int ink) { return series.keys[ink] > Grid::kPrimary; });
  };
  const std::vector<Grid::Series> measured(grid_.GetSeries().begin(), grid_.GetSeries().end());
  int source = -1;
  for (int series = 0; series < std::ssize(measured); ++series)
    if (isOf(measured[series], {cyan, magenta, yellow})) source = series;
  if (source < 0) return;
  for (const auto& [first, second] : {std::pair(cyan, magenta), {magenta, yellow}, {cyan, yellow}}) {
    const std::vector<int> colours{first, second};
    // Just the missing pairs are added: when cyan and magenta were measured with black alone, the
    // planes of magenta with yellow and cyan with yellow remain.
    if (std::ranges::none_of(measured, [&](const Grid::Series& series) { return isOf(series, colours); }))
      AddPlane(source, first, second, -1);
  }
}

void TProcFileData::AddPlane(int source, int first, int second, int solid) {
  if (first > second) std::swap(first, second);
  // Copied before the grid grows, as the levels are still needed afterwards.
  const Grid::Series series = grid_.GetSeries()[source];
  const auto endsWithSolid = [](const Grid::Level& level) { return level.secondary.back() == 0; };
  // The solid ink is taken from the last secondary level, which must therefore be 0 at each
  // primary level.
  if (solid >= 0 && !std::ranges::all_of(series.levels, endsWithSolid)) return;
  const int primary = grid_.GetPrimaryInk(source);
  std::vector<int> keys(inks_.size(), Grid::kAbsent);
  keys[primary] = Grid::kPrimary;
  keys[first] = 1;
  keys[second] = 2;
  if (solid >= 0) keys[solid] = Grid::kSolid;
  grid_.AddExtendedSeries(std::move(keys), source);

  std::vector<int> levels(inks_.size());
  // Samples are appended in the order of the new series' patches: the primary ink changes slowest,
  // the first ink fastest, each from its last level down. With three secondary levels a primary
  // level gives nine patches, from (2, 2), (1, 2), (0, 2) on to (0, 0) for first and second. An
  // ink left out stays at level index 0.
  for (int level = static_cast<int>(std::ssize(series.levels)); level-- > 0;) {
    const int last = static_cast<int>(std::ssize(series.levels[level].secondary)) - 1;
    levels[primary] = level;
    if (solid >= 0) levels[solid] = last;
    for (levels[second] = last; levels[second] >= 0; --levels[second])
      for (levels[first] = last; levels[first] >= 0; --levels[first])
        samples_.push_back(samples_[grid_.GetPatchIndex(source, levels)]);
  }
  // The grid has grown by the same patches, so the mark must follow or the chart would no longer
  // count as complete.
  CountMeasured();
}
