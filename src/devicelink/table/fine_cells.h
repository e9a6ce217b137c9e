#pragma once

#include <cstdint>
#include <vector>

struct TProcLinkPar;

// Cells of a table that have points of their own between those of the table, as files hold what GrowingTable
// has found.
//
// Images change smoothly from cell to cell: two that touch print the same there. Where mixtures still miss a
// colour, parts of cells get points of their own, too.
struct FineCells {
  static constexpr int kMostInputs = 4;
  // On each input, with those of the table at both ends. Files of tables between four inks come from older
  // programs.
  static constexpr int GetPoints(int inputs, int printedInks) {
    return inputs == kMostInputs && printedInks <= 4 ? 5 : 3;
  }

  std::vector<std::uint32_t> cells{};    // by the number of their first vertex, rising
  std::vector<std::uint8_t> vertices{};  // of one cell after the other, as tables hold them
  // One or none: of cells with three points on each input, parts between two of them. They have the numbers
  // of cells in a table with as many points.
  std::vector<FineCells> finer{};
  // Of the same parts those whose colours no points tell, rising: where the press is there, it is asked for
  // each colour.
  std::vector<std::uint32_t> apart{};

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
};
