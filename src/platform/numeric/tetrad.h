#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

// A table of doubles over a grid of equally many points on every input, all inputs over the same range.
//
// A colour is interpolated between the n + 1 corners of its cell that are met when the inputs are taken by
// falling distance from the cell's start. That reproduces affine functions, and corners without a share are
// never read. Inputs beyond the range count as its ends, and NaN as its start.
//
// Reading is safe on any number of threads, writing is not.
class md_tetrad {
 public:
  // Use md_tetrad_new, which checks the numbers.
  md_tetrad(int inputs, int outputs, int points, double low, double high);

  int inputs, outputs, points;
  double low, high;
  std::vector<double> coordinates;  // of the points on every input
  std::vector<double> vertices;     // outputs of every vertex, the last input moving fastest
};

// A zeroed table of 1 to 32 inputs, 1 to 64 outputs and at least 2 points on every input. Null outside these
// limits, for an empty range and above 1 GiB of vertices.
std::unique_ptr<md_tetrad> md_tetrad_new(int inputs, int outputs, int points, double low, double high);

// The writable outputs of a vertex.
double* md_tetrad_vertex_get(md_tetrad& table, const std::int32_t* index);

// Moves a grid index, all zero at first, to the next vertex. 0 after the last one, with the index at all zero
// again.
int md_tetrad_scan_vertex(const md_tetrad& table, std::int32_t* index);

// Converts colours in planes. Steps are the doubles between neighbouring colours of a plane.
void md_tetrad_interp(const md_tetrad& table, const double* const* in, std::ptrdiff_t inStep,
                      double* const* out, std::ptrdiff_t outStep, std::size_t count);

// Converts one colour.
void md_tetrad_interp(const md_tetrad& table, const double* in, double* out);
