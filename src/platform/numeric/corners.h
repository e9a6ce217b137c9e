#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

// Colours on their way through an interpolation table of floats.
//
// A colour is interpolated between the n + 1 corners of its cell that are met when the inputs are taken by
// falling distance from the cell's start.
struct ColourBlock {
  static constexpr std::size_t kColours = 64;
  static constexpr int kMostInputs = 8;

  // Where a colour lies on one input: how far into its cell, in parts of kWhole, in the upper bits, and below
  // these what the cell adds to the number of its first grid point.
  using Position = std::uint64_t;
  static constexpr int kNumberBits = 40;
  static constexpr std::uint32_t kWhole = 1 << 24;
  static constexpr Position MakePosition(std::uint32_t distance, std::uint64_t number) {
    return Position{distance} << kNumberBits | number;
  }
  static constexpr std::uint32_t DistanceOf(Position position) { return position >> kNumberBits; }
  static constexpr std::uint64_t NumberOf(Position position) {
    return position & ((Position{1} << kNumberBits) - 1);
  }

  alignas(64) Position positions[kMostInputs][kColours];
  alignas(64) std::uint64_t corners[kMostInputs + 1][kColours];  // numbers of grid points
  alignas(64) float shares[kMostInputs + 1][kColours];
};

// Finds the corners around colours whose positions are known. Steps lead to the next grid point on each
// input. Corners without a share repeat the first one, so that none is read that the colour doesn't need.
void FindCorners(int inputs, const std::uint64_t* steps, std::size_t count, ColourBlock& block);

// The room that a grid point's values take for MixColour, which reads them in fours.
constexpr std::size_t InFours(std::size_t values) { return (values + 3) / 4 * 4; }

// Interpolates one colour of a block between the values of its corners.
template <class Float>
void MixColour(const ColourBlock& block, std::size_t colour, int inputs, Float* const* corners,
               std::size_t values, float* out) {
  for (std::size_t j = 0; j < values; j += 4) {
    float sums[4] = {};
    for (int k = 0; k <= inputs; ++k)
      for (int c = 0; c < 4; ++c) sums[c] += block.shares[k][colour] * corners[k][j + c];
    if (j + 4 <= values)
      std::copy_n(sums, 4, out + j);
    else
      for (std::size_t c = 0; j + c < values; ++c) out[j + c] = sums[c];
  }
}
