#pragma once

#include <optional>
#include <vector>

struct Ramps;

// How much of each ink to print so that colours move away from the paper evenly.
struct ToneCurves {
  std::vector<std::vector<double>> inks;  // percent, at 100 equal steps from no ink to all of it
  int reference = 0;                      // the ink whose curve ends highest
};

enum class SolidBlack { asMeasured, full };  // what the curve of black ends with

// Nothing where an ink doesn't get stronger as there is more of it. Ramps that the press has printed before,
// in amounts of these, tell which tones were misread.
std::optional<ToneCurves> FindToneCurves(const Ramps& ramps, SolidBlack solidBlack,
                                         const Ramps* before = nullptr);

// That ink among any curves.
int FindReferenceInk(const std::vector<std::vector<double>>& curves);

// As hosts get them: one behind the other.
std::vector<double> JoinCurves(const std::vector<std::vector<double>>& curves);
