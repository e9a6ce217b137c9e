#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"
#include "devicelink/table/fine_cells.h"
#include "platform/numeric/gradations.h"
#include "platform/numeric/tetrab.h"

// A table and its fine cells, made ready for images. Without such cells it is as fast as the table alone.
class FineTable {
 public:
  using Curves = std::span<const std::uint8_t* const>;
  // The curves go before and behind it, as md_tetrab_LUT takes them. The points of each input lie at these
  // levels, evenly without any.
  FineTable(md_tetrab table, const FineCells& fine, Curves in, Curves out,
            std::span<const Gradations> levels = {});

  // With hints, one byte for each pixel, only pixels whose hint is above the tolerance are written.
  void Convert(const LinkPixels& pixels, const std::uint8_t* hints = nullptr, double tolerance = 0) const;

 private:
  // On each input, in 255ths of a cell.
  using Places = std::array<std::uint16_t, FineCells::kMostInputs>;
  // What each byte of an input adds to the number of its cell, and where it lies there.
  struct Place {
    std::uint32_t cell;
    std::uint16_t inCell;
  };

  void ConvertFine(const LinkPixels& pixels, const std::uint8_t* marks) const;

  md_tetrab table_;  // with fine cells it has one more output, which marks their surroundings
  // The fine cells side by side, where each begins, and for each cell of the table its number among them,
  // from 1 on.
  std::unique_ptr<const md_tetrab> fine_{};
  std::vector<Places> starts_{};
  std::vector<std::uint32_t> numbers_{};
  // Of finer cells, for each fine one by the inputs on which they lie in its second half. Empty without any.
  std::vector<std::uint32_t> parts_{};
  std::vector<std::array<Place, 256>> places_{};
};
