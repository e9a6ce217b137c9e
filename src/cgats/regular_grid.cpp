#include "cgats/regular_grid.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "cgats/table_patch.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"

namespace {

// What is interpolated: spectra, or Labs in a table without any.
std::span<const double> GetValues(const TCgats& table, int row) {
  return table.ContainsWaveLengths() ? table.GetSpectrum(row) : table.GetLab(row);
}

struct Patch {
  std::array<double, 4> device;
  int row;                         // where it was measured, or -1
  std::vector<double> computed{};  // otherwise
};

// All combinations of the values that cyan, magenta and yellow have at one level of black.
class Grid {
 public:
  Grid(const TCgats& table, std::span<const int> rows) : isSpectral_(table.ContainsWaveLengths()) {
    levels_ = FindLevels(table, rows);
    cells_.resize(levels_.size() * levels_.size() * levels_.size());
    for (const int row : rows)  // of repeated patches the last one counts
      if (const int cell = FindCell(table.GetCoordinates(row)); cell >= 0) {
        const auto values = GetValues(table, row);
        cells_[cell] = {0, {values.begin(), values.end()}};
      }
  }

  // The patches that are missing, as far as there are others beside them.
  std::vector<Patch> Complete(double black) {
    for (int pass = 0; pass < kPasses; ++pass)
      for (int cell = 0; cell < std::ssize(cells_); ++cell)
        if (cells_[cell].pass == kMissing) Interpolate(cell, pass);
    std::vector<Patch> computed;
    const int count = static_cast<int>(levels_.size());
    for (int cell = 0; cell < std::ssize(cells_); ++cell)
      if (cells_[cell].pass > 0 && cells_[cell].pass != kMissing)
        computed.push_back(
            {{levels_[cell / count / count], levels_[cell / count % count], levels_[cell % count], black},
             -1,
             std::move(cells_[cell].values)});
    return computed;
  }

 private:
  static constexpr int kPasses = 3, kMissing = kPasses + 1;
  struct Cell {
    int pass = kMissing;  // 0 for a measured one, 1 for one computed in the first pass
    std::vector<double> values{};
  };

  // The values that all three inks have. Of more than ten those go first that fewest patches have, as in
  // ramps; among equals the one whose neighbours are nearest to each other.
  static std::vector<double> FindLevels(const TCgats& table, std::span<const int> rows) {
    constexpr std::size_t kMost = 10;
    std::map<double, std::array<int, 3>> uses;
    for (const int row : rows)
      for (int ink = 0; ink < 3; ++ink) ++uses[table.GetCoordinates(row)[ink]][ink];
    std::vector<double> levels;
    std::vector<int> counts;
    for (const auto& [level, count] : uses) {
      if (std::ranges::find(count, 0) != count.end()) continue;
      levels.push_back(level);
      counts.push_back(count[0] + count[1] + count[2]);
    }
    while (levels.size() > kMost) {
      std::size_t least = 1;
      for (std::size_t i = 2; i + 1 < levels.size(); ++i) {
        const double gap = levels[i + 1] - levels[i - 1], leastGap = levels[least + 1] - levels[least - 1];
        if (counts[i] < counts[least] || (counts[i] == counts[least] && gap < leastGap)) least = i;
      }
      levels.erase(levels.begin() + least);
      counts.erase(counts.begin() + least);
    }
    return levels;
  }

  int FindCell(std::span<const double> device) const {
    std::size_t cell = 0;
    for (int ink = 0; ink < 3; ++ink) {
      const auto level = std::ranges::lower_bound(levels_, device[ink]);
      if (level == levels_.end() || *level != device[ink]) return -1;
      cell = cell * levels_.size() + (level - levels_.begin());
    }
    return static_cast<int>(cell);
  }

  // From the neighbours on both sides in each ink, the nearer ones more. Without near ones the cell stays.
  void Interpolate(int cell, int pass) {
    const int count = static_cast<int>(levels_.size());
    std::vector<double> sums;
    double weights = 0;
    for (const int stride : {count * count, count, 1}) {
      const int level = cell / stride % count;
      const auto findNeighbour = [&](int step) {
        int at = level + step;
        while (at >= 0 && at < count && cells_[cell + (at - level) * stride].pass > pass) at += step;
        return at;
      };
      const int lower = findNeighbour(-1), upper = findNeighbour(1);
      if (lower < 0 || upper == count) continue;
      const double shareOfLower = (levels_[level] - levels_[upper]) / (levels_[lower] - levels_[upper]);
      const double weight = 50 / (levels_[upper] - levels_[level]);
      const auto& below = cells_[cell + (lower - level) * stride].values;
      const auto& above = cells_[cell + (upper - level) * stride].values;
      sums.resize(below.size());
      for (std::size_t i = 0; i < sums.size(); ++i)
        sums[i] += weight * (Limit(below[i]) * shareOfLower + Limit(above[i]) * (1 - shareOfLower));
      weights += weight;
    }
    if (weights < 1) return;
    for (double& sum : sums) sum /= weights;
    cells_[cell] = {pass + 1, std::move(sums)};
  }

  // Reflectance is never below 0; a* and b* are.
  double Limit(double value) const { return isSpectral_ ? std::max(value, 0.0) : value; }

  bool isSpectral_;
  std::vector<double> levels_;  // percent
  std::vector<Cell> cells_;     // yellow turns fastest
};

// Sorted by device values, without repeats.
std::vector<Patch> ListPatches(const TCgats& table, std::vector<Patch> computed) {
  std::vector<Patch> patches = std::move(computed);
  for (int row = table.GetNrSamples(); row-- > 0;) {
    patches.push_back({{}, row});
    std::ranges::copy(table.GetCoordinates(row), patches.back().device.begin());
  }
  std::ranges::stable_sort(patches, {}, &Patch::device);
  const auto repeats = std::ranges::unique(patches, {}, &Patch::device);
  patches.erase(repeats.begin(), repeats.end());
  return patches;
}

std::shared_ptr<TCgats> MakeTable(TLibrary& library, const TCgats& source,
                                  const std::vector<Patch>& patches) {
  TCgats::Lists lists;
  lists.wavelengths.assign(source.GetWaveLengths().begin(), source.GetWaveLengths().end());
  for (const auto& [device, row, computed] : patches) {
    lists.device.emplace_back(device.begin(), device.end());
    const auto values = row < 0 ? std::span<const double>(computed) : GetValues(source, row);
    if (source.ContainsWaveLengths()) lists.spectra.emplace_back(values.begin(), values.end());
    if (!source.ContainsLab()) continue;
    // Of a table with both, the Lab follows the spectrum in every patch.
    std::array<double, 3> lab;
    if (source.ContainsWaveLengths())
      lab = GetLabOfMeasurement(library, MakeSpectrum(library, source, values));
    else
      std::ranges::copy(values, lab.begin());
    lists.lab.emplace_back(lab.begin(), lab.end());
  }
  auto table = std::make_shared<TCgats>(lists);
  table->CopyInksFrom(source);
  TQor::TLayoutInfo layout = source.GetLayoutInfo();
  const int count = static_cast<int>(patches.size());
  layout.columns = static_cast<int>(std::sqrt(count));
  layout.rows = (count + layout.columns - 1) / layout.columns;
  table->AddLayoutInfo(layout);
  return table;
}

}  // namespace

std::shared_ptr<TCgats> ExtendToRegularGrid(TLibrary& library, const TCgats& table) {
  if (table.GetNrProcessColors() != 4) return nullptr;
  std::map<double, std::vector<int>> rowsOfBlack;
  for (int row = 0; row < table.GetNrSamples(); ++row)
    rowsOfBlack[table.GetCoordinates(row)[3]].push_back(row);
  std::vector<Patch> computed;
  for (const auto& [black, rows] : rowsOfBlack)
    std::ranges::move(Grid(table, rows).Complete(black), std::back_inserter(computed));
  return computed.empty() ? nullptr : MakeTable(library, table, ListPatches(table, std::move(computed)));
}
