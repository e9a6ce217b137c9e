#pragma once

#include <optional>
#include <span>
#include <vector>

#include "colourdb/patch_grid.h"

class TCgats;

// The grids that stand in a table of measured patches, beside whatever else was printed.
struct ChartGrid {
  TProcDataStructure grid;
  std::vector<int> rows;  // of the table, in the order of the grid's patches; -1 for one that wasn't printed

  // A series for each list of keys, which has one for every column. At each level of the primary ink it has
  // the values of which all combinations were printed. Of a patch that was printed twice the first row
  // counts; percentages match within 0.09. Nothing unless every series reaches from no ink to solid.
  static std::optional<ChartGrid> Find(const TCgats& table, std::span<const std::vector<int>> keys);

  // The same for patches that lie anywhere: there are levels where many patches are, and others between them
  // wherever these are far from each other, by more than `widest` percent, and twice that in the dark. Every
  // series must vary two inks or more; one of more than four has their solids alone.
  static ChartGrid Place(const TCgats& table, std::span<const std::vector<int>> keys, double widest);

  // Each series has three levels or more, and as many values at the lightest one.
  bool IsFine() const;

  // For the whole grid the paper comes first.
  std::vector<int> GetRows(TProcDataStructure::Patches which) const;

  // Removes levels and values, those first that matter least, until less than `limit` patches are counted, or
  // just as many when there is nothing between. False when that can't be reached: nothing changes then.
  // Patches between levels can't be counted, since there are more of them the coarser the grid is.
  bool ThinOut(int limit, TProcDataStructure::Patches counted);
};
