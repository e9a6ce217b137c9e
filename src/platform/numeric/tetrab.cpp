#include "platform/numeric/tetrab.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <optional>

namespace {

constexpr std::size_t kMostBytes = std::size_t{1} << 30;

int Coordinate(int point, int points) { return (510 * point + points - 1) / (2 * (points - 1)); }

// Where bytes lie on the grid, in 255ths of their cell.
std::array<std::uint16_t, 256> PositionsOfBytes(int points, PointsOfTable grid) {
  std::array<std::uint16_t, 256> positions;
  if (grid == PointsOfTable::even) {
    for (int byte = 0; byte < 256; ++byte) positions[byte] = byte * (points - 1);
    return positions;
  }
  int cell = 0;
  for (int byte = 0; byte < 256; ++byte) {
    while (Coordinate(cell + 1, points) < byte) ++cell;
    const int start = Coordinate(cell, points), width = Coordinate(cell + 1, points) - start;
    positions[byte] = 255 * cell + ((byte - start) * md_tetrab::Slope(width) + 128) / 256;
  }
  return positions;
}

using Curves = std::span<const std::uint8_t* const>;

int Through(Curves curves, std::size_t i, int byte) {
  return i < curves.size() && curves[i] ? curves[i][byte] : byte;
}

// Empty unless the curve is byte ^ flip.
std::optional<std::uint8_t> FlipOf(Curves curves, int i) {
  const int flip = Through(curves, i, 0);
  for (int byte = 0; byte < 256; ++byte)
    if (Through(curves, i, byte) != (byte ^ flip)) return std::nullopt;
  return flip;
}

std::size_t Vertices(int inputs, int points) {
  std::size_t vertices = 1;
  for (int i = 0; i < inputs && vertices <= kMostBytes; ++i) vertices *= points;
  return vertices;
}

// Each row has all bytes of the first input with one of the second.
std::vector<std::uint32_t> MakePairs(const md_tetrab& table, const md_tetrab_row& convert) {
  const std::size_t size = table.CountPairs();
  std::vector<std::uint32_t> pairs(size * ((table.outputs + 3) / 4));
  std::array<std::uint8_t, 256> all, second;
  std::iota(all.begin(), all.end(), 0);
  const std::array<const std::uint8_t*, 2> in{all.data(), second.data()};
  std::vector<std::uint8_t*> out(table.outputs);
  for (std::size_t row = 0; row < size; row += all.size()) {
    second.fill(static_cast<std::uint8_t>(row / all.size()));
    for (int j = 0; j < table.outputs; ++j)
      out[j] = reinterpret_cast<std::uint8_t*>(&pairs[j / 4 * size + row]) + j % 4;
    convert(in.data(), out.data(), sizeof pairs[0]);
  }
  return pairs;
}

}  // namespace

md_tetrab::md_tetrab(int inputs, int outputs, int points, PointsOfTable grid)
    : inputs(inputs),
      outputs(outputs),
      points(points),
      grid(grid),
      vertices(Vertices(inputs, points) * outputs + kSpareBytes),
      positions(inputs) {
  md_tetrab_LUT(*this, {}, {});
}

std::unique_ptr<md_tetrab> md_tetrab_new(int inputs, int outputs, int points) {
  if (inputs < 1 || inputs > 32 || outputs < 1 || outputs > 64 || points < 2 || points > 256) return nullptr;
  if (Vertices(inputs, points) * outputs > kMostBytes) return nullptr;
  return std::make_unique<md_tetrab>(inputs, outputs, points);
}

std::uint8_t* md_tetrab_vertex_get(md_tetrab& table, const std::int32_t* index, std::uint8_t* coordinates) {
  std::size_t vertex = 0;
  for (int i = 0; i < table.inputs; ++i) {
    vertex = vertex * table.points + index[i];
    if (coordinates) coordinates[i] = Coordinate(index[i], table.points);
  }
  return table.vertices.data() + vertex * table.outputs;
}

int md_tetrab_scan_vertex(const md_tetrab& table, std::int32_t* index) {
  for (int i = table.inputs - 1; i >= 0; --i) {
    if (++index[i] < table.points) return 1;
    index[i] = 0;
  }
  return 0;
}

std::size_t md_tetrab_get_nrpoints(const md_tetrab& table) { return Vertices(table.inputs, table.points); }

std::span<std::uint8_t> md_tetrab_dataptr(md_tetrab& table) {
  return std::span(table.vertices).first(table.vertices.size() - md_tetrab::kSpareBytes);
}

void md_tetrab_LUT(md_tetrab& table, Curves inputs, Curves outputs) {
  table.pairs.clear();
  table.placed.clear();
  const auto positions = PositionsOfBytes(table.points, table.grid);
  table.inputFlip = FlipOf(inputs, 0).value_or(0);
  // On some other grids the arithmetic of the kernels rounds a coordinate differently. Where all cells are
  // equally wide, nothing is rounded.
  table.hasComputablePositions = table.grid == PointsOfTable::even || table.points <= 22 ||
                                 table.points == 33 || 255 % (table.points - 1) == 0;
  for (int i = 0; i < table.inputs; ++i) {
    for (int byte = 0; byte < 256; ++byte) table.positions[i][byte] = positions[Through(inputs, i, byte)];
    table.hasComputablePositions &= FlipOf(inputs, i) == table.inputFlip;
  }

  table.outputCurves.assign((table.outputs + 3) / 4, {});
  for (int j = 0; j < table.outputs; ++j) {
    auto& group = table.outputCurves[j / 4];
    if (const auto flip = FlipOf(outputs, j))
      group.flip |= *flip << 8 * (j % 4);
    else
      group.shifted.resize(4);
  }
  for (int j = 0; j < table.outputs; ++j)
    if (auto& shifted = table.outputCurves[j / 4].shifted; !shifted.empty())
      for (int byte = 0; byte < 256; ++byte)
        shifted[j % 4][byte] = std::uint32_t(Through(outputs, j, byte)) << 8 * (j % 4);
}

void md_tetrab_place_points(md_tetrab& table, int input, std::span<const std::uint8_t> bytes,
                            const std::uint8_t* curve) {
  table.hasComputablePositions = false;
  table.pairs.clear();
  table.placed.resize(table.inputs);
  std::array<std::uint16_t, 256> positions{};
  md_tetrab::PlacedCells cells;
  for (std::size_t cell = 0; cell + 1 < bytes.size(); ++cell) {
    const int start = bytes[cell], width = bytes[cell + 1] - start;
    for (int byte = 1; byte <= width; ++byte)
      positions[start + byte] = static_cast<std::uint16_t>(255 * cell + (510 * byte + width) / (2 * width));
    if (cell >= cells.starts.size()) continue;
    const int part = (65536 * (255 % width) + width - 1) / width;  // rounded up, which keeps halves
    cells.starts[cell] = bytes[cell];
    cells.whole[cell] = static_cast<std::uint8_t>(255 / width);
    cells.partLow[cell] = static_cast<std::uint8_t>(part);
    cells.partHigh[cell] = static_cast<std::uint8_t>(part >> 8);
  }
  const Curves curves(&curve, 1);
  for (int byte = 0; byte < 256; ++byte) table.positions[input][byte] = positions[Through(curves, 0, byte)];
  if (const auto flip = FlipOf(curves, 0); flip && bytes.size() <= cells.starts.size() + 1) {
    cells.flip = *flip;
    cells.cells = static_cast<int>(bytes.size()) - 1;
  }
  const int slope = cells.whole[0];
  bool isEven = true;
  for (int byte = 0; byte < 256; ++byte) isEven = isEven && positions[byte] == slope * byte;
  if (isEven) cells.slope = slope;
  table.placed[input] = cells;
}

void md_tetrab_unmake(md_tetrab& table) {
  const std::span<std::uint8_t> all = md_tetrab_dataptr(table);
  const std::size_t outputs = table.outputs;
  for (std::size_t first = 0; first < all.size(); first += outputs)
    std::memcpy(&all[first], &kUnmadeVertex, std::min(outputs, sizeof kUnmadeVertex));
}

void md_tetrab_expand_pairs(md_tetrab& table) {
  if (table.inputs > 2) return;
  table.pairs.clear();
  table.pairs = MakePairs(table, [&](const auto* const* in, auto* const* out, std::ptrdiff_t outStep) {
    md_tetrab_interp(table, in, 1, out, outStep, 256);
  });
}

std::unique_ptr<md_tetrab> md_tetrab_of_pairs(int inputs, int outputs, const md_tetrab_row& convert) {
  auto table = md_tetrab_new(inputs, outputs, 2);
  table->pairs = MakePairs(*table, convert);
  return table;
}

md_tetrab_wedge md_tetrab_wedge::At(const md_tetrab& table, std::span<const std::uint16_t> places) {
  std::uint32_t part = 0;
  std::array<std::uint16_t, 4> weights;
  for (std::size_t input = 0; input < places.size(); ++input) {
    const std::uint32_t place = 2 * places[input], half = md_tetrab::CellOf(place);
    part = part * (2 * table.points - 1) + half;
    weights[input] = static_cast<std::uint16_t>(place - 255 * half);
  }
  return {part, FindOrder(std::span(weights).first(places.size()))};
}

std::uint32_t md_tetrab_wedge::FindOrder(std::span<const std::uint16_t> weights) {
  std::uint32_t order = 0;
  for (std::size_t i = 0; i < weights.size(); ++i) {
    order *= static_cast<std::uint32_t>(weights.size() - i);
    for (std::size_t k = i + 1; k < weights.size(); ++k) order += weights[k] > weights[i];
  }
  return order;
}
