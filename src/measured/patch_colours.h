#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "colourdb/patch_grid.h"
#include "tqor/colour.h"

// The Labs of the patches of a chart, and those between them. Good for millions of questions: nothing is
// allocated.
class PatchColours {
 public:
  // Three values for each patch, relative to the paper.
  PatchColours(const TProcDataStructure& grid, std::vector<double> labs);

  // What the inks that a series varies print, whatever the device values of the others are. Beyond its levels
  // the colour goes on as between the last two, and to that of the paper where all inks end.
  void At(int series, std::span<const double> device, ColorOut lab) const;

 private:
  struct Level {
    double primary;
    std::vector<double> values;  // of each secondary ink, from the lightest
    int lightest;                // where the Lab of the patch without secondary inks begins
    std::vector<int> steps;      // from there to the next value of each secondary ink
    bool isAsBefore;             // whether the level before has the same values and steps
  };
  struct Series {
    int primaryInk;
    std::vector<int> inks;  // the secondary ones
    std::vector<Level> levels;
    // What the paper lacks when the series has no patch of it: then colours beyond the lightest patch get
    // their share.
    std::optional<std::array<double, 3>> missingOnPaper{};
  };
  void AtPatches(const Series& series, std::span<const double> device, ColorOut lab) const;
  // From patch to patch along the simplex that holds a value: the ink that is farthest on its way first.
  struct Step {
    double share;
    int offset;
  };
  // Answers the patch where they begin.
  static int FindSteps(const Series& series, const Level& level, std::span<const double> device, Step* steps);
  void Go(int patch, std::span<const Step> steps, ColorOut lab) const;

  std::vector<double> labs_;
  std::vector<Series> series_;
};
