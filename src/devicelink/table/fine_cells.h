#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

struct TProcLinkPar;
class md_tetrab;

// Points of a cell, or of a part of one, on a grid of three on each input.
struct PartGrid {
  explicit PartGrid(int inputs);

  // By the corners between which a point lies halfway.
  std::vector<std::pair<std::size_t, std::size_t>> ends{};
  std::vector<std::size_t> corners;

  // Some of the corners, by their numbers, and the points at them and halfway between any two.
  struct Section {
    std::vector<std::size_t> corners, points{};
  };
  Section whole{};
  std::vector<Section> wedges{};  // by the order of md_tetrab_wedge
};
const PartGrid& GetPartGrid(int inputs);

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
  // In the place of vertices, as files hold them: images need few. Cells and finer ones share them.
  struct Packed {
    std::shared_ptr<const std::string> points{};
    std::vector<std::size_t> places{};  // of each cell
  };
  Packed packed{};
  // Of the same parts those whose colours no points tell, rising: where the press is there, it is asked for
  // each colour.
  std::vector<std::uint32_t> apart{};

  static std::size_t CountVertices(int inputs, int printedInks);  // of a cell

  // Whether images need them often: of more than four inks, and where an ink of the press may not print.
  // Greys lie at the edge of the others then, and colours beyond it fold back.
  static bool AreUsual(const TProcLinkPar& par);

  // The points as files hold them: only those that aren't mixtures of the coarser ones around them. Of cells
  // with three points on each input.
  std::string PackPoints(const md_tetrab& table) const;
  // Of the cells, and of the finer ones, whose numbers Fit judges. False for anything else.
  bool TakePoints(const md_tetrab& table, std::string packed);

  using Points = std::vector<std::uint8_t>;
  // Nothing for a cell, or a part of one, that has none of its own.
  Points FindPoints(const md_tetrab& table, std::uint32_t cell) const;
  Points FindPointsOfPart(const md_tetrab& table, std::uint32_t part) const;

  // Whether they can be cells of a table.
  bool Fit(int inputs, int outputs, int points) const;

  // The cell that a finer one is part of, of a table with so many points, and on which inputs it lies in the
  // second half of it: the first input is the highest bit.
  struct Part {
    std::uint32_t cell, half;
  };
  static Part FindWhole(std::uint32_t part, int inputs, int points);

 private:
  // What the table prints at the points of a cell, and these cells at those of a part.
  static Points MixCell(const md_tetrab& table, std::uint32_t cell);
  Points MixPart(const md_tetrab& table, std::uint32_t part) const;
  bool HaveAllPoints(int inputs, int outputs) const;
  // `mix` tells what coarser points give.
  template <class Mix>
  Points FindPoints(const md_tetrab& table, std::uint32_t cell, const Mix& mix) const;
};
