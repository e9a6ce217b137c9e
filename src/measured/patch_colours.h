#pragma once

#include <span>
#include <vector>

#include "colourdb/patch_grid.h"
#include "tqor/colour.h"

// The Labs of the patches of a chart, and those between them. Good for millions of questions: nothing is
// allocated.
class PatchColours {
 public:
  // Three values for each patch.
  PatchColours(const TProcDataStructure& grid, std::vector<double> labs);

  // What the inks that a series varies print, whatever the device values of the others are. Beyond its levels
  // the colour goes on as between the last two.
  void At(int series, std::span<const double> device, ColorOut lab) const;

 private:
  struct Level {
    double primary;
    std::vector<double> values;  // of each secondary ink, from the lightest
    int lightest;                // where the Lab of the patch without secondary inks begins
    std::vector<int> steps;      // from there to the next value of each secondary ink
  };
  struct Series {
    int primaryInk;
    std::vector<int> inks;  // the secondary ones
    std::vector<Level> levels;
  };
  void AtLevel(const Series& series, const Level& level, std::span<const double> device, ColorOut lab) const;

  std::vector<double> labs_;
  std::vector<Series> series_;
};
