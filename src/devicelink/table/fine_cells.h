#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "devicelink/table/table_sampling.h"

// Cells of a table that have points of their own between those of the table.
//
// Images get a mixture of the inks at neighbouring points. Presses of more than four inks can print these
// with quite different ones, and then the mixture has another colour than either. So it is where black takes
// the place of three others within a few steps of lightness, as on brown board.
//
// Images change smoothly from cell to cell: two that touch print the same there. Where mixtures still miss a
// colour, parts of cells get points of their own, too. Only where mixtures of two sets of inks would be quite
// dull does such a part keep to one of them, and plates jump at its borders.
struct FineCells {
  static constexpr int kMostInputs = 4;
  // On each input, with those of the table at both ends. On up to four inks black takes the place of the
  // others within a part of a cell between four inks, which is large.
  static constexpr int GetPoints(int inputs, int printedInks) {
    return inputs == kMostInputs && printedInks <= 4 ? 5 : 3;
  }

  std::vector<std::uint32_t> cells{};    // by the number of their first vertex, rising
  std::vector<std::uint8_t> vertices{};  // of one cell after the other, as tables hold them
  // One or none: of cells with three points on each input, parts between two of them. They have the numbers
  // of cells in a table with as many points.
  std::vector<FineCells> finer{};

  static std::size_t CountVertices(int inputs, int printedInks);  // of a cell

  // Whether images need them often: of more than four inks, and where an ink of the press may not print.
  // Greys lie at the edge of the others then, and colours beyond it fold back.
  static bool AreUsual(const TProcLinkPar& par);

  // Whether they can be cells of a table.
  bool Fit(int inputs, int outputs, int points) const;

  // The cell that a finer one is part of, of a table with so many points, and on which inputs it lies in the
  // second half of it: the first input is the highest bit.
  struct Part {
    std::uint32_t cell, half;
  };
  static Part FindWhole(std::uint32_t part, int inputs, int points);

  // Those that the table of a layout needs. Nothing when a colour cannot be converted or the callback stops
  // the work.
  static std::optional<FineCells> Find(const md_tetrab& table, const TableLayout& layout,
                                       const LinkPipeline& pipeline, TableProgress& progress);
};
