#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/colour/tcgats.h"
#include "support/measuring.h"
#include "support/press.h"

// Charts as they come from a measuring device: patches printed on the synthetic press.

// For each patch the percent of each ink of the press, in its order.
using Patches = std::vector<std::vector<double>>;

// What charts of four inks look like: another grid at each level of black, from 9 values of the other inks on
// paper down to 3 on solid black, then finer ramps of each ink, greys, and some patches once more.
Patches StandardChart();
constexpr int kStandardGridPatches = 729 + 216 + 125 + 125 + 64 + 27;

// For presses with black and more than three other inks, letters as in Press: such a chart of cyan, magenta,
// yellow and black, and one for each extra ink in the place of its complement. The paper and others repeat.
Patches ExtendedChart(std::string_view inks);
constexpr int kExtendedGridPatches = 216 + 125 + 64 + 27;  // of each

// The least that makes a press: each ink in three or four amounts, with those that it prints with.
Patches SmallChart(std::string_view inks);

// Without a grid: the paper, ramps, solids over each other, and patches that are far from all others. Up to
// four inks print together, which are at most so many percent.
Patches ScatteredChart(std::string_view inks, std::size_t count, double mostInk = 400);
// Colours of such inks to judge a press by.
Patches AnyPatches(std::string_view inks, std::size_t count, double mostInk = 400);

// Every combination of the given percentages.
Patches FullGrid(int inks, const std::vector<double>& values);

struct Measuring {
  int wavelengths = 0;  // 31 from 400 nm or 36 from 380 nm; 0 for Lab
  Scatter::Amount scatter = Scatter::none;
  unsigned seed = 1;
};
TCgats::Lists Measure(const Press& press, const Patches& patches, const Measuring& measuring = {});

// The file of some program. Numbers have as many digits as usual: two for inks and Lab, four for
// XYZ and spectra.
struct FileStyle {
  std::string_view inks{};  // letters that name the fields; otherwise they only count
  int keywords = 3;
  std::string_view lineEnd = "\n";
  bool startsWithTab = false;
  bool hasDecimalCommas = false;
  bool hasPercentSpectra = false;
  bool hasXyz = false;  // in the place of Lab
};
std::string WriteFile(const TCgats::Lists& chart, const FileStyle& style = {});
