/*
 * Computes the XYZ of each row, stretches X, Y and Z separately between their darkest values and
 * the paper, and stores the result as Labs. FindExtremes gives both ends of the stretch. The same
 * white turns the wanted paper into XYZ and the results back into Lab, so that the mean of the
 * paper patches lands on the colour asked for.
 */
#include "cgats/paper_correction.h"

#include <algorithm>
#include <array>
#include <limits>
#include <vector>

#include "cgats/table_patch.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "platform/colour/tcgats.h"
#include "platform/numeric/finite.h"

namespace {

using XYZ = std::array<double, 3>;

struct Extremes {
  XYZ paper{};    // the mean of all patches without ink
  XYZ darkest{};  // the least X, the least Y and the least Z
  int papers = 0;
};

Extremes FindExtremes(const TCgats& table, const std::vector<XYZ>& colours) {
  constexpr double kMostInkOnPaper = 0.001;
  Extremes found;
  found.darkest.fill(std::numeric_limits<double>::infinity());
  for (int sample = 0; sample < table.GetNrSamples(); ++sample) {
    const auto isNone = [](double percent) { return percent <= kMostInkOnPaper; };
    const bool isPaper = std::ranges::all_of(table.GetCoordinates(sample), isNone);
    found.papers += isPaper;
    for (int k = 0; k < 3; ++k) {
      if (isPaper) found.paper[k] += colours[sample][k];
      found.darkest[k] = std::min(found.darkest[k], colours[sample][k]);
    }
  }
  // Without paper this is 0 / 0, not a number: callers look at the count of papers first.
  for (double& value : found.paper) value /= found.papers;
  return found;
}

}  // namespace

std::shared_ptr<TCgats> CorrectForPaper(TLibrary& library, const TCgats& table, ColorIn paperLab) {
  if (!AllFinite(paperLab) || (!table.ContainsLab() && !table.ContainsWaveLengths())) return nullptr;
  XYZ white, target;
  library.GetWhiteXYZ(nullptr, nullptr, white);
  const TLabSpace space(white);
  space.LabToXYZ(paperLab, target);

  std::vector<XYZ> colours(table.GetNrSamples());
  for (int sample = 0; sample < table.GetNrSamples(); ++sample)
    GetMeasurementOfRow(library, table, sample)
        ->GetXYZ(*library.GetDefaultIlluminant(), *library.GetDefaultObserver(), colours[sample]);
  const auto [measured, darkest, papers] = FindExtremes(table, colours);
  if (papers == 0) return nullptr;

  for (int k = 0; k < 3; ++k) {
    // The stretch would divide by zero where the paper is no lighter than the darkest value.
    if (measured[k] == darkest[k]) return nullptr;
    // From paper 0.8 to 0.7 with the darkest at 0.1 the stretch is 0.6 / 0.7: 0.45 becomes 0.4,
    // and 0.1 stays.
    const double stretch = (target[k] - darkest[k]) / (measured[k] - darkest[k]);
    for (XYZ& colour : colours) colour[k] = darkest[k] + stretch * (colour[k] - darkest[k]);
  }
  // Only amounts of ink and Labs go into the new table; spectra would still tell of the old paper.
  TCgats::Lists lists{.device = CopyRows(table, &TCgats::GetCoordinates)};
  for (const XYZ& colour : colours) space.XYZToLab(colour, lists.lab.emplace_back(3));
  auto corrected = std::make_shared<TCgats>(lists);
  corrected->CopyInksFrom(table);
  corrected->CopyLayoutInfoFrom(table);
  return corrected;
}
