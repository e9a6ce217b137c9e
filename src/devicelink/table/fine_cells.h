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
// Images change smoothly from cell to cell: two that touch print the same there. Only where no mixture prints
// the colours between two sets of inks does a cell keep to one of them, and plates jump at its borders.
struct FineCells {
  static constexpr int kMostInputs = 4;
  // On each input, with those of the table at both ends. On up to four inks black takes the place of the
  // others within a part of a cell between four inks, which is large.
  static constexpr int GetPoints(int inputs, int printedInks) {
    return inputs == kMostInputs && printedInks <= 4 ? 5 : 3;
  }

  std::vector<std::uint32_t> cells{};    // by the number of their first vertex, rising
  std::vector<std::uint8_t> vertices{};  // of one cell after the other, as tables hold them

  static std::size_t CountVertices(int inputs, int printedInks);  // of a cell

  // Whether they can be cells of that table.
  bool Fit(const md_tetrab& table) const;

  // Those that the table of a layout needs. Nothing when a colour cannot be converted or the callback stops
  // the work.
  static std::optional<FineCells> Find(const md_tetrab& table, const TableLayout& layout,
                                       const LinkPipeline& pipeline, TableProgress& progress);
};
