#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// A set of cells, which are ranges of five bytes on each ink, to find the pixels of an image that lie in
// them. Only the first four inks count, and about one pixel in a thousand is found that lies in none.
class CorrectedCells {
 public:
  static constexpr int kInks = 4;
  static constexpr int kWidth = 5;  // cell c of an ink begins at byte 5 c
  static constexpr std::size_t kMostPixels = 1024;

  explicit CorrectedCells(std::size_t mostCells);
  void Add(std::span<const int> cell);

  // Writes the numbers of such pixels and answers how many there are. Planes have no gaps, and their bytes
  // ^ flip are ink bytes.
  std::size_t Find(std::span<const std::uint8_t* const> planes, std::uint8_t flip, std::size_t count,
                   std::uint16_t* found) const;

 private:
  static constexpr int kNearShift = 20;

  // Bits of hashes, of which the second ones have room for all cells.
  std::vector<std::uint64_t> near_, exact_;
  int shift_;
};
