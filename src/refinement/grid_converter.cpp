#include "refinement/grid_converter.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "cgats/chart_grid.h"
#include "platform/colour/tcgats.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Series = TProcDataStructure::Series;

std::uint8_t ToInkByte(double device) { return static_cast<std::uint8_t>(std::lround((1 - device) * 255)); }

// The values that the secondary inks have at any level.
Bytes CollectValues(const Series& series) {
  Bytes values;
  for (const auto& level : series.levels)
    std::ranges::transform(level.secondary, std::back_inserter(values), ToInkByte);
  std::ranges::sort(values);
  values.erase(std::unique(values.begin(), values.end()), values.end());
  return values;
}

std::vector<const std::uint8_t*> PointersTo(const std::vector<ByteCurve>& curves) {
  std::vector<const std::uint8_t*> pointers;
  for (const ByteCurve& curve : curves) pointers.push_back(curve.data());
  return pointers;
}

// The grid of the secondary inks at one level of the primary one.
md_tetrab MakeLevelTable(const ChartGrid& chart, int series, int level,
                         std::span<const RefinedColour> colours) {
  const auto& [keys, levels] = chart.grid.GetSeries()[series];
  const auto& values = levels[level].secondary;
  const int inks = chart.grid.GetNrOfVariedInks(series) - 1;
  md_tetrab table(inks, static_cast<int>(colours[0].printed.size()), static_cast<int>(values.size()));
  std::vector<std::int32_t> index(inks);
  std::vector<int> levelOfInk(keys.size());
  do {
    for (std::size_t ink = 0, input = 0; ink < keys.size(); ++ink) {
      if (keys[ink] == TProcDataStructure::kPrimary) levelOfInk[ink] = level;
      if (keys[ink] > TProcDataStructure::kPrimary) levelOfInk[ink] = index[input++];
    }
    const int patch = chart.grid.GetPatchIndex(series, levelOfInk);
    std::ranges::copy(colours[chart.rows[patch]].printed, md_tetrab_vertex_get(table, index.data()));
  } while (md_tetrab_scan_vertex(table, index.data()));
  Bytes points;
  std::ranges::transform(values, std::back_inserter(points), ToInkByte);
  for (int input = 0; input < inks; ++input) md_tetrab_place_points(table, input, points);
  return table;
}

// Fills one level of the table over all varied inks, where its secondary inks have these values.
void FillLevel(const md_tetrab& source, int primary, int level, const Bytes& values, md_tetrab& table) {
  std::vector<Bytes> in(source.inputs);
  std::vector<std::uint8_t*> vertices;
  std::vector<std::int32_t> index(table.inputs);
  const auto addVertices = [&](auto& addVertices, int input) -> void {
    if (input == table.inputs) {
      vertices.push_back(md_tetrab_vertex_get(table, index.data()));
      for (int i = 0, plane = 0; i < table.inputs; ++i)
        if (i != primary) in[plane++].push_back(values[index[i]]);
      return;
    }
    const int first = input == primary ? level : 0;
    const int end = input == primary ? level + 1 : static_cast<int>(values.size());
    for (index[input] = first; index[input] < end; ++index[input]) addVertices(addVertices, input + 1);
  };
  addVertices(addVertices, 0);

  std::vector<const std::uint8_t*> planes;
  for (const Bytes& plane : in) planes.push_back(plane.data());
  Bytes printed(vertices.size() * table.outputs);
  md_tetrab_interp(source, planes.data(), 1, PlanesOf(printed.data(), table.outputs).data(), table.outputs,
                   vertices.size());
  for (std::size_t i = 0; i < vertices.size(); ++i)
    std::copy_n(&printed[i * table.outputs], table.outputs, vertices[i]);
}

}  // namespace

TCgats MakeChart(std::span<const RefinedColour> colours) {
  TCgats::Lists lists{.full = 255};
  for (const RefinedColour& colour : colours)
    lists.device.emplace_back(colour.inks.begin(), colour.inks.end());
  return TCgats(lists);
}

std::optional<md_tetrab> MakeChartTable(const ChartGrid& chart, int series,
                                        std::span<const RefinedColour> colours, const ImageCurves& curves) {
  constexpr double kMostBytes = 1 << 26;
  const auto& [keys, levels] = chart.grid.GetSeries()[series];
  const Bytes values = CollectValues(chart.grid.GetSeries()[series]);
  const int inks = chart.grid.GetNrOfVariedInks(series);
  const auto outputs = static_cast<int>(colours[0].printed.size());
  const auto points = static_cast<int>(std::max(values.size(), levels.size()));
  if (std::pow(points, inks) * outputs > kMostBytes) return std::nullopt;

  md_tetrab table(inks, outputs, points);
  const auto isVaried = [](int key) { return key >= TProcDataStructure::kPrimary; };
  const auto primary = static_cast<int>(
      std::count_if(keys.begin(), keys.begin() + chart.grid.GetPrimaryInk(series), isVaried));
  Bytes primaryValues;
  for (std::size_t level = 0; level < levels.size(); ++level) {
    primaryValues.push_back(ToInkByte(levels[level].primary));
    const auto number = static_cast<int>(level);
    FillLevel(MakeLevelTable(chart, series, number, colours), primary, number, values, table);
  }
  md_tetrab_LUT(table, {}, PointersTo(curves.out));
  for (int input = 0; input < inks; ++input)
    md_tetrab_place_points(table, input, input == primary ? primaryValues : values, curves.in.data());
  return table;
}

std::shared_ptr<const GridConverter> GridConverter::Make(std::span<const RefinedColour> colours,
                                                         const ImageCurves& curves) {
  if (colours.empty()) return nullptr;
  const std::size_t inks = colours[0].inks.size();
  if (inks != 3 && inks != 4) return nullptr;
  std::vector<int> keys;
  for (std::size_t ink = 1; ink < inks; ++ink) keys.push_back(static_cast<int>(ink));
  keys.push_back(TProcDataStructure::kPrimary);
  const auto grid = ChartGrid::Find(MakeChart(colours), {&keys, 1});
  auto table = grid ? MakeChartTable(*grid, 0, colours, curves) : std::nullopt;
  if (!table) return nullptr;
  return std::shared_ptr<const GridConverter>(new GridConverter(std::move(*table)));
}

int GridConverter::Convert(const LinkPixels& pixels) const {
  md_tetrab_interp(table_, pixels.in.data(), pixels.inStep, pixels.out.data(), pixels.outStep, pixels.count);
  return 0;
}
