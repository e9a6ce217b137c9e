#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "platform/numeric/large_table.h"

// Where a table has grid point c of K: at byte 255 c / (K - 1), rounded as in files, or exactly there,
// between bytes. Then they pass fastest.
enum class PointsOfTable { rounded, even };

// A table of bytes over a grid of equally many points on every input, through which images pass. The outputs
// of a grid point are one vertex.
//
// A pixel is interpolated between the n + 1 corners of its cell that are met when the inputs are taken by
// falling weight. All of it is integer arithmetic: the same bytes come out on every processor and however an
// image is cut. Vertices come back exactly, and a table whose vertices hold their own coordinates returns its
// input.
//
// Tables are copied like values. Reading is safe on any number of threads, writing is not.
class md_tetrab {
 public:
  // Use md_tetrab_new, which checks the numbers.
  md_tetrab(int inputs, int outputs, int points, PointsOfTable grid = PointsOfTable::rounded);

  int inputs, outputs, points;
  PointsOfTable grid;

  // Output j of the vertex at grid index i0, i1, ... is byte ((i0 K + i1) K + ...) outputs + j: the last
  // input moves fastest. Spare bytes follow, so that eight bytes can be read from any output on.
  std::vector<std::uint8_t, ZeroedMemory<std::uint8_t>> vertices;
  static constexpr std::size_t kSpareBytes = 7;

  // Where each value of an input lies on the grid, in 255ths of a cell: 255 cell + weight.
  std::vector<std::array<std::uint16_t, 256>> positions;
  // The cell of such a position. A grid point ends the cell before it, and the last one so has a cell, too.
  static constexpr std::uint32_t CellOf(std::uint32_t position) { return position * 257 >> 16; }

  // How the kernels compute that for an input whose curve is value ^ flip, that is none or 255 - value. Where
  // all cells are equally wide, each byte adds the slope. Else it adds whole[k] + part[k] / 65536 from
  // starts[k] on in cell k; of the 16 bytes from 16 s on, those up to ends[s] lie in cell atSpan[s], the
  // others in the next one. Bytes in smaller cells are looked up.
  struct Cells {
    std::uint8_t flip = 0;
    int slope = 0;
    bool areWide = false;
    using Each = std::array<std::uint8_t, 16>;
    alignas(16) Each atSpan{}, ends{}, starts{}, whole{}, partLow{}, partHigh{};
  };
  std::vector<Cells> cells;

  // The output curves of each group of four: value ^ flip for all, or four tables with each entry in the
  // place of its output, so that the sum of the entries is the group.
  struct OutputCurves {
    std::uint32_t flip;
    std::vector<std::array<std::uint32_t, 256>> shifted;
  };
  std::vector<OutputCurves> outputCurves;

  // Empty, or what every pair of input bytes gives in the end, at first + 256 second, one byte for each
  // output of a group of four; then the next group. A single input is the first one, beside zeros.
  std::vector<std::uint32_t> pairs;
  std::size_t CountPairs() const { return inputs == 2 ? 65536 : 256; }
  const std::uint32_t* GetPairs(int group) const { return &pairs[group * CountPairs()]; }
};

// A zeroed table of 1 to 32 inputs, 1 to 64 outputs and 2 to 256 points on every input. Null outside these
// limits and above 1 GiB of vertices.
std::unique_ptr<md_tetrab> md_tetrab_new(int inputs, int outputs, int points);

// The byte at which a point lies, of so many on an input.
std::uint8_t ByteOfPoint(int point, int points);

// The writable output bytes of a vertex; its coordinates on the inputs, too, where asked.
std::uint8_t* md_tetrab_vertex_get(md_tetrab& table, const std::int32_t* index,
                                   std::uint8_t* coordinates = nullptr);

// Moves a grid index, all zero at first, to the next vertex. 0 after the last one, with the index at all zero
// again.
int md_tetrab_scan_vertex(const md_tetrab& table, std::int32_t* index);

std::size_t md_tetrab_get_nrpoints(const md_tetrab& table);  // vertices

// All vertices, as files hold them.
std::span<std::uint8_t> md_tetrab_dataptr(md_tetrab& table);

// Sets the curves of 256 entries through which inputs go before and outputs after the table. They are copied.
// Where a curve is null or missing, bytes pass unchanged.
void md_tetrab_LUT(md_tetrab& table, std::span<const std::uint8_t* const> inputs,
                   std::span<const std::uint8_t* const> outputs);

// Moves the grid points of an input to the given bytes, which rise from 0 to 255. Fewer bytes than points
// leave the last points unused. It comes after md_tetrab_LUT, which puts all of them back, and takes the
// curve of the input once more.
void md_tetrab_place_points(md_tetrab& table, int input, std::span<const std::uint8_t> bytes,
                            const std::uint8_t* curve = nullptr);

// Makes a table of one or two inputs ready for images: each pixel takes one look-up for four outputs. This
// comes after the last change of the table, and does nothing for others.
void md_tetrab_expand_pairs(md_tetrab& table);

// A table of one or two inputs that holds such look-ups alone, of whatever converts 256 pixels at a time.
using md_tetrab_row =
    std::function<void(const std::uint8_t* const* in, std::uint8_t* const* out, std::ptrdiff_t outStep)>;
std::unique_ptr<md_tetrab> md_tetrab_of_pairs(int inputs, int outputs, const md_tetrab_row& convert);

// Converts pixels. Steps are the bytes between neighbouring pixels of a plane, any number, for inputs also 0.
// A null output plane is skipped. An output plane may be an input plane with the same step; otherwise it must
// not overlap any.
void md_tetrab_interp(const md_tetrab& table, const std::uint8_t* const* in, std::ptrdiff_t inStep,
                      std::uint8_t* const* out, std::ptrdiff_t outStep, std::size_t count);

// The same from places on the grid, in 255ths of a cell, for colours that bytes are too coarse for. It passes
// no curves of the inputs, and wants all outputs.
void md_tetrab_interp(const md_tetrab& table, const std::uint16_t* const* places, std::uint8_t* const* out,
                      std::size_t count);

// A table can have its vertices made when a pixel first needs them. The others hold this byte all over, as
// hardly any vertex does. One that does is told with them.
constexpr std::uint32_t kUnmadeVertex = 0x01010101;
void md_tetrab_unmake(md_tetrab& table);

// The pixels that need such vertices, in rising order: their numbers, and where they lie on each input, in
// 255ths of a cell. There is room for all pixels that are converted at once.
struct md_tetrab_missing {
  std::size_t count = 0;
  std::uint32_t* pixels;
  std::array<std::uint16_t*, 4> places;
};
// What these pixels get here means nothing.
void md_tetrab_interp(const md_tetrab& table, const std::uint8_t* const* in, std::ptrdiff_t inStep,
                      std::uint8_t* const* out, std::ptrdiff_t outStep, std::size_t count,
                      md_tetrab_missing& missing);
