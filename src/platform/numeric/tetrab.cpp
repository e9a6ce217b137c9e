/*
 * Sets up tables that take bytes to bytes: the grid of vertices, the position of each input byte
 * on it, and what output curves need. A position is 255 for each cell passed plus the way into the
 * next, and has the input curve folded in. Answers for all bytes of two inputs can also be kept as
 * pairs. Setting positions drops these, so curves have to be set before pairs are made.
 */
#include "platform/numeric/tetrab.h"

#include <algorithm>
#include <numeric>
#include <optional>

namespace {

constexpr std::size_t kMostBytes = std::size_t{1} << 30;

using Curves = std::span<const std::uint8_t* const>;

const std::uint8_t* CurveOf(Curves curves, std::size_t i) { return i < curves.size() ? curves[i] : nullptr; }

int Through(const std::uint8_t* curve, int byte) { return curve ? curve[byte] : byte; }

// Empty unless the curve is byte ^ flip.
std::optional<std::uint8_t> FlipOf(const std::uint8_t* curve) {
  const int flip = Through(curve, 0);
  for (int byte = 0; byte < 256; ++byte)
    if (Through(curve, byte) != (byte ^ flip)) return std::nullopt;
  return flip;
}

// Takes where bytes lie on the grid behind the curve of an input, and the cells that tell the same.
void SetPositions(md_tetrab& table, int input, const std::array<std::uint16_t, 256>& positions,
                  const md_tetrab::Cells& cells, const std::uint8_t* curve) {
  table.pairs.clear();
  // An even grid starts at 0 and rises by the same slope for each byte, 16 with 17 points. This is
  // judged before the curve; a slope of 0 stands for uneven grids.
  const int slope = positions[1];
  bool isEven = true;
  for (int byte = 0; byte < 256; ++byte) {
    table.positions[input][byte] = positions[Through(curve, byte)];
    isEven = isEven && positions[byte] == slope * byte;
  }
  table.cells[input] = {};
  if (const auto flip = FlipOf(curve)) {
    table.cells[input] = cells;
    table.cells[input].flip = *flip;
    table.cells[input].slope = isEven ? slope : 0;
  }
}

// Stops once past kMostBytes, so that the product can't overflow: 32 inputs of 2 points give 2^31
// and not 2^32, which is still too many for md_tetrab_new.
std::size_t Vertices(int inputs, int points) {
  std::size_t vertices = 1;
  for (int i = 0; i < inputs && vertices <= kMostBytes; ++i) vertices *= points;
  return vertices;
}

// Each row has all bytes of the first input with one of the second.
std::vector<std::uint32_t> MakePairs(const md_tetrab& table, const md_tetrab_row& convert) {
  // Outputs go in blocks of four, each in one byte of a word. Bytes 10 and 3 have their answer at
  // 3 * 256 + 10 = 778, and output 5 is in byte 1 of word size + 778.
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
      positions(inputs),
      cells(inputs) {
  md_tetrab_LUT(*this, {}, {});
}

std::uint8_t ByteOfPoint(int point, int points) {
  // This is 255 * point / (points - 1) with halves rounded up: the middle one of 3 points is (510
  // + 2) / 4 = 128.
  return static_cast<std::uint8_t>((510 * point + points - 1) / (2 * (points - 1)));
}

std::unique_ptr<md_tetrab> md_tetrab_new(int inputs, int outputs, int points) {
  // More than 256 points would put two on the same byte, and md_tetrab_place_points would divide
  // by a width of 0.
  if (inputs < 1 || inputs > 32 || outputs < 1 || outputs > 64 || points < 2 || points > 256) return nullptr;
  if (Vertices(inputs, points) * outputs > kMostBytes) return nullptr;
  return std::make_unique<md_tetrab>(inputs, outputs, points);
}

std::uint8_t* md_tetrab_vertex_get(md_tetrab& table, const std::int32_t* index, std::uint8_t* coordinates) {
  std::size_t vertex = 0;
  for (int i = 0; i < table.inputs; ++i) {
    vertex = vertex * table.points + index[i];
    if (coordinates) coordinates[i] = ByteOfPoint(index[i], table.points);
  }
  return table.vertices.data() + vertex * table.outputs;
}

int md_tetrab_scan_vertex(const md_tetrab& table, std::int32_t* index) {
  // Carries from the last input to the first. After the last vertex the index is all 0 again, and
  // so is the answer.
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
  std::vector<std::uint8_t> bytes(table.points);
  for (int point = 0; point < table.points; ++point) bytes[point] = ByteOfPoint(point, table.points);
  std::array<std::uint16_t, 256> even;
  for (int byte = 0; byte < 256; ++byte) even[byte] = byte * (table.points - 1);
  for (int i = 0; i < table.inputs; ++i) {
    const std::uint8_t* const curve = CurveOf(inputs, i);
    if (table.grid == PointsOfTable::even)
      SetPositions(table, i, even, {}, curve);
    else
      md_tetrab_place_points(table, i, bytes, curve);
  }

  table.outputCurves.assign((table.outputs + 3) / 4, {});
  for (int j = 0; j < table.outputs; ++j) {
    auto& group = table.outputCurves[j / 4];
    if (const auto flip = FlipOf(CurveOf(outputs, j)))
      group.flip |= *flip << 8 * (j % 4);
    else
      group.shifted.resize(4);
  }
  // Runs once all curves are known: a single one that is no flip gives its whole group tables, in
  // which the flips of the others need entries too.
  for (int j = 0; j < table.outputs; ++j)
    if (auto& shifted = table.outputCurves[j / 4].shifted; !shifted.empty())
      for (int byte = 0; byte < 256; ++byte)
        shifted[j % 4][byte] = std::uint32_t(Through(CurveOf(outputs, j), byte)) << 8 * (j % 4);
}

void md_tetrab_place_points(md_tetrab& table, int input, std::span<const std::uint8_t> bytes,
                            const std::uint8_t* curve) {
  std::array<std::uint16_t, 256> positions{};
  md_tetrab::Cells cells;
  for (std::size_t cell = 0; cell + 1 < bytes.size(); ++cell) {
    const int start = bytes[cell], width = bytes[cell + 1] - start;
    // The end of a cell, 255, is the start of the next. In cell 1 from 64 to 128, byte 32 gives
    // 255 + (16320 + 64) / 128 = 383.
    for (int byte = 1; byte <= width; ++byte)
      positions[start + byte] = static_cast<std::uint16_t>(255 * cell + (510 * byte + width) / (2 * width));
    if (cell >= cells.starts.size()) continue;
    // Together with whole this is 255 / width, the part in 65536ths: a width of 50 gives 5 and
    // 6554.
    const int part = (65536 * (255 % width) + width - 1) / width;  // rounded up, which keeps halves
    cells.starts[cell] = bytes[cell];
    cells.whole[cell] = static_cast<std::uint8_t>(255 / width);
    cells.partLow[cell] = static_cast<std::uint8_t>(part);
    cells.partHigh[cell] = static_cast<std::uint8_t>(part >> 8);
  }
  const std::size_t count = bytes.size() - 1;
  cells.areWide = count <= cells.starts.size();
  // Finds the cell with the first byte of each span of 16, and where that cell ends: with bytes
  // {0, 20, 255}, span 1 starts in cell 0, which ends at 19. A third cell that starts within a
  // span clears areWide.
  for (std::size_t span = 0, cell = 0; span < cells.atSpan.size(); ++span) {
    while (bytes[cell + 1] <= 16 * span) ++cell;
    cells.atSpan[span] = static_cast<std::uint8_t>(cell);
    cells.ends[span] = cell + 1 < count ? bytes[cell + 1] - 1 : 255;
    cells.areWide &= cell + 2 >= count || bytes[cell + 2] >= 16 * (span + 1);
  }
  SetPositions(table, input, positions, cells, curve);
}

void md_tetrab_unmake(md_tetrab& table) {
  std::ranges::fill(md_tetrab_dataptr(table), static_cast<std::uint8_t>(kUnmadeVertex));
}

void md_tetrab_expand_pairs(md_tetrab& table) {
  if (table.inputs > 2) return;
  // Empty while md_tetrab_interp runs, so that no older pairs can answer. Writing vertices doesn't
  // clear pairs, so this has to be called again afterwards.
  table.pairs.clear();
  table.pairs = MakePairs(table, [&](const auto* const* in, auto* const* out, std::ptrdiff_t outStep) {
    md_tetrab_interp(table, in, 1, out, outStep, 256);
  });
}

std::unique_ptr<md_tetrab> md_tetrab_of_pairs(int inputs, int outputs, const md_tetrab_row& convert) {
  // The grid is the smallest allowed, and its vertices are not set here. md_tetrab_LUT would clear
  // the pairs, and with them all that was converted.
  auto table = md_tetrab_new(inputs, outputs, 2);
  table->pairs = MakePairs(*table, convert);
  return table;
}
