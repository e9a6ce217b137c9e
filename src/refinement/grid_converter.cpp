/*
 * Builds an interpolation table that corrects image bytes, from colours that fill a regular grid
 * of inks. Make looks for such a chart among the colours, and MakeChartTable reads one Grid for
 * each level of the primary ink, brings them all to the same secondary levels, joins them and
 * resamples the whole along the primary ink. MakeTable then writes the bytes with the inks in the
 * order of the inputs, and SetLevels works the image curves in. After that Convert has only to
 * interpolate.
 */
#include "refinement/grid_converter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <utility>
#include <vector>

#include "cgats/chart_grid.h"
#include "inkset/inksettable.h"
#include "platform/colour/tcgats.h"
#include "refinement/refinement_pair.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// What is printed over a grid of inks, each of which has its own levels, from 0 to 255.
struct Grid {
  std::vector<Bytes> levels;  // of each ink
  std::size_t outputs;
  Bytes printed{};  // all outputs of the first colour, then of the second; the last ink turns fastest

  void Resample(std::size_t ink, const Bytes& wanted);
};

// Between levels the course is a cubic through the nearest four. It stays between its neighbours, so that
// ramps don't turn.
void Grid::Resample(std::size_t ink, const Bytes& wanted) {
  // The known levels have to rise strictly, and the wanted ones to lie between the first and the
  // last of them, since a level outside has a neighbour on one side only.
  const Bytes known = std::exchange(levels[ink], wanted);
  std::size_t row = outputs;  // bytes that have the same level
  for (std::size_t other = ink + 1; other < levels.size(); ++other) row *= levels[other].size();
  const auto count = std::min<std::ptrdiff_t>(4, std::ssize(known));
  Bytes resampled;
  // A block holds all levels of this ink for one choice of the inks before it. With 3, 5 and 5
  // levels and 4 outputs, ink 1 has rows of 20 bytes and blocks of 100.
  for (std::size_t block = 0; block < printed.size(); block += known.size() * row)
    for (const std::uint8_t byte : wanted) {
      const std::ptrdiff_t above = std::ranges::lower_bound(known, byte) - known.begin();
      const std::uint8_t* const upper = &printed[block + above * row];
      if (known[above] == byte) {
        resampled.insert(resampled.end(), upper, upper + row);
        continue;
      }
      // Two known levels on each side, moved inwards at the ends. With 0, 26, 51, 102 and 255
      // known, 76 takes 26 to 255, and 10 takes 0 to 102.
      const std::ptrdiff_t first = std::clamp<std::ptrdiff_t>(above - 2, 0, std::ssize(known) - count);
      // Lagrange's weights, which hold for the whole row. Two known levels give a straight line:
      // 25 between 0 and 100 weighs them by 0.75 and 0.25.
      std::array<double, 4> weights{};
      for (std::ptrdiff_t i = 0; i < count; ++i) {
        weights[i] = 1;
        for (std::ptrdiff_t k = 0; k < count; ++k)
          if (k != i) weights[i] *= double(byte - known[first + k]) / (known[first + i] - known[first + k]);
      }
      const std::uint8_t* const lower = upper - row;
      for (std::size_t i = 0; i < row; ++i) {
        // The half makes the cast below round instead of truncate.
        double value = 0.5;
        for (std::ptrdiff_t k = 0; k < count; ++k)
          value += weights[k] * printed[block + (first + k) * row + i];
        // The bounds are whole bytes, so they also take back the half where it leads too far:
        // 200.7 becomes 200 if that is the larger neighbour.
        const auto [least, most] = std::minmax(lower[i], upper[i]);
        resampled.push_back(static_cast<std::uint8_t>(std::clamp<double>(value, least, most)));
      }
    }
  printed = std::move(resampled);
}

// Tables are linear between their points, so wide steps get one in the middle.
Bytes WithMiddles(const Bytes& levels) {
  constexpr int kWidest = 52;
  Bytes all;
  for (const std::uint8_t level : levels) {
    // A step gets one middle at most, however wide it is: 102 to 255 gets 178. A step of exactly
    // 52 stays whole.
    if (!all.empty() && level - all.back() > kWidest)
      all.push_back(static_cast<std::uint8_t>((level + all.back()) / 2));
    all.push_back(level);
  }
  return all;
}

// The colours at one level of the primary ink, over the secondary ones.
Grid MakeLevelGrid(const ChartGrid& chart, int series, int level, std::span<const RefinedColour> colours) {
  const std::vector<int>& keys = chart.grid.GetSeries()[series].keys;
  const Bytes values = InkBytes(chart.grid.GetSeries()[series].levels[level].secondary);
  Grid grid{.levels = std::vector(chart.grid.GetNrOfVariedInks(series) - 1, values),
            .outputs = colours[0].printed.size()};
  // Only the entries of secondary inks change below; the others stay at `level`.
  std::vector<int> levelOfInk(keys.size(), level);
  const auto add = [&](auto& add, std::size_t ink) -> void {
    if (ink == keys.size()) {
      // The patch index counts in the order of the chart, and `rows` tells which of the colours
      // that patch is.
      const auto printed = colours[chart.rows[chart.grid.GetPatchIndex(series, levelOfInk)]].printed;
      grid.printed.insert(grid.printed.end(), printed.begin(), printed.end());
    } else if (keys[ink] <= TProcDataStructure::kPrimary) {
      add(add, ink + 1);
    } else {
      // The entry itself is the counter, so the innermost call sees the current choice of all
      // inks. Later inks run in the inner loops, which gives the order that Grid needs.
      for (levelOfInk[ink] = 0; levelOfInk[ink] < std::ssize(values); ++levelOfInk[ink]) add(add, ink + 1);
    }
  };
  add(add, 0);
  return grid;
}

// Of a grid whose first ink is the given input of the table.
md_tetrab MakeTable(const Grid& grid, std::size_t inputOfFirst) {
  const std::size_t inks = grid.levels.size();
  // One number of points holds for all inputs, so the ink with the most levels sets it.
  const auto points = std::ranges::max(grid.levels, {}, &Bytes::size).size();
  md_tetrab table(static_cast<int>(inks), static_cast<int>(grid.outputs), static_cast<int>(points));
  std::vector<std::int32_t> index(inks);
  auto printed = grid.printed.begin();
  // The bytes are read in one pass, so the loops have to nest in the order of the grid; only the
  // index is rearranged.
  const auto write = [&](auto& write, std::size_t ink) -> void {
    if (ink == inks) {
      std::copy_n(printed, grid.outputs, md_tetrab_vertex_get(table, index.data()));
      printed += static_cast<std::ptrdiff_t>(grid.outputs);
      return;
    }
    // The others keep their order.
    std::int32_t& point = index[ink == 0 ? inputOfFirst : ink <= inputOfFirst ? ink - 1 : ink];
    // For four inks and an `inputOfFirst` of 3, inks 0, 1, 2 and 3 go to inputs 3, 0, 1 and 2.
    for (point = 0; point < std::ssize(grid.levels[ink]); ++point) write(write, ink + 1);
  };
  write(write, 0);
  return table;
}

}  // namespace

TCgats MakeChart(std::span<const RefinedColour> colours, std::span<const TQor::InkSetInk> inks) {
  TCgats::Lists lists{.full = 255, .processColorants = true};
  std::ranges::transform(inks, std::back_inserter(lists.colorants), GetInkNameFromInkSetInk);
  for (const RefinedColour& colour : colours)
    lists.device.emplace_back(colour.inks.begin(), colour.inks.end());
  return TCgats(lists);
}

std::optional<md_tetrab> MakeChartTable(const ChartGrid& chart, int series,
                                        std::span<const RefinedColour> colours, const ImageCurves& curves) {
  constexpr double kMostBytes = 1 << 26;
  const auto& [keys, levels] = chart.grid.GetSeries()[series];
  const int inks = chart.grid.GetNrOfVariedInks(series);
  Bytes blacks, values;  // of the primary ink and of all others
  // Each primary level may have secondary levels of its own. The table needs one set for all, so
  // they are united here.
  for (const auto& [primary, secondary] : levels) {
    std::ranges::copy(InkBytes({&primary, 1}), std::back_inserter(blacks));
    std::ranges::copy(InkBytes(secondary), std::back_inserter(values));
  }
  std::ranges::sort(values);
  values.erase(std::unique(values.begin(), values.end()), values.end());
  values = WithMiddles(values);
  const Bytes allBlacks = WithMiddles(blacks);
  const auto points = static_cast<double>(std::max(values.size(), allBlacks.size()));
  // Reckoned in doubles, as the power may exceed an integer. Four inks with four outputs fit up to
  // 64 points each, which make exactly 2^26 bytes.
  if (std::pow(points, inks) * static_cast<double>(colours[0].printed.size()) > kMostBytes)
    return std::nullopt;

  // The primary ink comes first.
  Grid grid{.levels = std::vector(inks, values), .outputs = colours[0].printed.size()};
  grid.levels[0] = blacks;
  for (int level = 0; level < std::ssize(levels); ++level) {
    Grid ofLevel = MakeLevelGrid(chart, series, level, colours);
    // The grids need the same shape before they are joined. Appending them level by level makes
    // the primary ink turn slowest, as the first ink of a Grid must.
    for (std::size_t ink = 0; ink < ofLevel.levels.size(); ++ink) ofLevel.Resample(ink, values);
    grid.printed.insert(grid.printed.end(), ofLevel.printed.begin(), ofLevel.printed.end());
  }
  // This has to wait until all levels are joined, because it interpolates from one to the next.
  grid.Resample(0, allBlacks);

  const auto isVaried = [](int key) { return key >= TProcDataStructure::kPrimary; };
  // Inks that don't vary have no input, so only the varied ones ahead of the primary ink count
  // towards its place.
  const auto primary = std::count_if(keys.begin(), keys.begin() + chart.grid.GetPrimaryInk(series), isVaried);
  md_tetrab table = MakeTable(grid, primary);
  std::vector<Bytes> levelsOfInputs(inks, values);
  levelsOfInputs[primary] = allBlacks;
  SetLevels(table, levelsOfInputs, curves);
  return table;
}

void SetLevels(md_tetrab& table, std::span<const Bytes> levels, const ImageCurves& curves) {
  std::vector<const std::uint8_t*> outputs;
  for (const ByteCurve& curve : curves.out) outputs.push_back(curve.data());
  // Convert passes pixel bytes straight to the interpolation, so the output curves and the input
  // curve, which all inputs share, have to be in the table before.
  md_tetrab_LUT(table, {}, outputs);
  for (int input = 0; input < table.inputs; ++input)
    md_tetrab_place_points(table, input, levels[input], curves.in.data());
}

std::shared_ptr<const GridConverter> GridConverter::Make(std::span<const RefinedColour> colours,
                                                         const ImageCurves& curves) {
  if (colours.empty()) return nullptr;
  const std::size_t inks = colours[0].inks.size();
  if (inks != 3 && inks != 4) return nullptr;
  std::vector<int> keys;
  for (std::size_t ink = 1; ink < inks; ++ink) keys.push_back(static_cast<int>(ink));
  // The last ink is the primary one; four inks get the keys 1, 2, 3 and kPrimary.
  keys.push_back(TProcDataStructure::kPrimary);
  const auto grid = ChartGrid::Find(MakeChart(colours), {&keys, 1});
  auto table = grid ? MakeChartTable(*grid, 0, colours, curves) : std::nullopt;
  if (!table) return nullptr;
  // The constructor is private, out of reach for std::make_shared.
  return std::shared_ptr<const GridConverter>(new GridConverter(std::move(*table)));
}

int GridConverter::Convert(const LinkPixels& pixels) const {
  md_tetrab_interp(table_, pixels.in.data(), pixels.inStep, pixels.out.data(), pixels.outStep, pixels.count);
  return 0;
}
