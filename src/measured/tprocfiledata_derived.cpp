#include <algorithm>
#include <array>

#include "measured/tprocfiledata.h"

namespace {

using Grid = TProcDataStructure;

// The first inks of a press of many are cyan, magenta, yellow and black; extra ones follow.
constexpr int kFirstInks = 4, kLeastInks = 5, kMostInksWithPlanes = 7;

int CountVaried(std::span<const int> keys) {
  return static_cast<int>(std::ranges::count_if(keys, [](int key) { return key >= Grid::kPrimary; }));
}

bool HasExtraInk(const Grid::Series& series) {
  return CountVaried(std::span(series.keys).subspan(kFirstInks)) > 0;
}

bool HasFourInks(const Grid::Series& series) {
  return CountVaried(series.keys) == 4 && std::ranges::count(series.keys, int{Grid::kSolid}) == 0;
}

std::vector<int> SecondaryInks(const Grid::Series& series) {
  std::vector<int> inks;
  for (int ink = 0; ink < std::ssize(series.keys); ++ink)
    if (series.keys[ink] > Grid::kPrimary) inks.push_back(ink);
  return inks;
}

}  // namespace

void TProcFileData::Complete() {
  while (grid_.GetNrOfExtendedSeries() > 0)
    grid_.RemoveSeries(static_cast<int>(std::ssize(grid_.GetSeries())) - 1);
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
  for (int patch = grid_.GetSeriesStart(1), later = 1; patch < grid_.CountPatches(); ++patch) {
    while (patch >= grid_.GetSeriesEnd(later)) ++later;
    const auto device = std::span(patches).subspan(patch * inks_.size(), inks_.size());
    for (int earlier = 0; earlier < later; ++earlier) {
      const int same = grid_.FindPatch(earlier, device);
      if (same < 0) continue;
      samples_[patch] = samples_[same];
      break;
    }
  }
}

void TProcFileData::BuildExtraInkPlanes() {
  const std::vector<Grid::Series> measured(grid_.GetSeries().begin(), grid_.GetSeries().end());
  if (GetNrOfInks() < kLeastInks || GetNrOfInks() > kMostInksWithPlanes) return;
  const auto withExtra = std::ranges::count_if(measured, HasExtraInk);
  if (!std::ranges::all_of(measured, HasFourInks) || withExtra == 0 || std::ssize(measured) - withExtra > 1)
    return;
  for (int series = 0; series < std::ssize(measured); ++series) {
    if (!HasExtraInk(measured[series])) continue;
    const auto inks = SecondaryInks(measured[series]);
    if (inks.back() < kFirstInks) continue;  // its extra ink has the part of black
    inkSet_ = TQor::InkSet::CMYKRGB;
    AddPlane(series, inks[0], inks[2], -1);
    AddPlane(series, inks[1], inks[2], -1);
    AddPlane(series, inks[0], inks[1], inks[2]);
  }
  const auto firstInks = std::ranges::find_if_not(measured, HasExtraInk);
  if (firstInks == measured.end()) return;
  const auto inks = SecondaryInks(*firstInks);
  const int series = static_cast<int>(firstInks - measured.begin());
  AddPlane(series, inks[0], inks[1], -1);
  AddPlane(series, inks[0], inks[2], -1);
  AddPlane(series, inks[1], inks[2], -1);
}

void TProcFileData::BuildCmyPlanes() {
  if (GetNrOfInks() < kLeastInks || GetNrOfInks() > kMostInksWithPlanes || grid_.GetNrOfExtendedSeries() > 0)
    return;
  const auto isOf = [](const Grid::Series& series, std::array<bool, 3> colours, int inks) {
    for (std::size_t ink = 0; ink < colours.size(); ++ink)
      if (colours[ink] ? series.keys[ink] <= Grid::kPrimary : series.keys[ink] != Grid::kAbsent) return false;
    return series.keys[3] == Grid::kPrimary && CountVaried(series.keys) == inks &&
           std::ranges::count(series.keys, int{Grid::kSolid}) == 0;
  };
  const std::vector<Grid::Series> measured(grid_.GetSeries().begin(), grid_.GetSeries().end());
  int source = -1;
  for (int series = 0; series < std::ssize(measured); ++series)
    if (isOf(measured[series], {true, true, true}, kFirstInks)) source = series;
  if (source < 0) return;
  for (const auto& colours : {std::array{true, true, false}, {false, true, true}, {true, false, true}}) {
    const auto isPlane = [&](const Grid::Series& series) { return isOf(series, colours, 3); };
    if (std::ranges::none_of(measured, isPlane)) AddPlane(source, colours[0] ? 0 : 1, colours[2] ? 2 : 1, -1);
  }
}

void TProcFileData::AddPlane(int source, int first, int second, int solid) {
  const Grid::Series series = grid_.GetSeries()[source];
  const auto endsWithSolid = [](const Grid::Level& level) { return level.secondary.back() == 0; };
  if (solid >= 0 && !std::ranges::all_of(series.levels, endsWithSolid)) return;
  const int primary = grid_.GetPrimaryInk(source);
  std::vector<int> keys(inks_.size(), Grid::kAbsent);
  keys[primary] = Grid::kPrimary;
  keys[first] = 1;
  keys[second] = 2;
  if (solid >= 0) keys[solid] = Grid::kSolid;
  grid_.AddExtendedSeries(std::move(keys), source);

  std::vector<int> levels(inks_.size());
  for (int level = static_cast<int>(std::ssize(series.levels)); level-- > 0;) {
    const int last = static_cast<int>(std::ssize(series.levels[level].secondary)) - 1;
    levels[primary] = level;
    if (solid >= 0) levels[solid] = last;
    for (levels[second] = last; levels[second] >= 0; --levels[second])
      for (levels[first] = last; levels[first] >= 0; --levels[first])
        samples_.push_back(samples_[grid_.GetPatchIndex(source, levels)]);
  }
  CountMeasured();
}
