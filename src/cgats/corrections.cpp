/*
 * Makes changed copies of a table: one whose colours are stretched so that its paper gets a wanted
 * Lab, and one with its patches shuffled in a repeatable order. The correction turns each patch
 * into XYZ, finds the paper and the darkest values, stretches X, Y and Z separately between them,
 * and writes the results as Lab.
 */
#include <algorithm>
#include <limits>
#include <numeric>
#include <random>

#include "cgats/exported_tables.h"
#include "cgats/table_patch.h"
#include "platform/colour/labspace.h"
#include "tqor/cgats.h"

namespace {

using XYZ = std::array<double, 3>;

struct Extremes {
  XYZ paper{};    // the mean of all patches without ink
  XYZ darkest{};  // the least X, the least Y and the least Z
  int papers = 0;
};

// Expects one colour per sample. Without any paper patch the mean is 0 divided by 0, so callers
// must look at `papers` before they use it.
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
  for (double& value : found.paper) value /= found.papers;
  return found;
}

}  // namespace

std::shared_ptr<TCgats> TQorCGatsApplySCCACorrection(LibraryHandle library, TableHandle table,
                                                     const std::vector<double>& paper) {
  if (!table || paper.size() < 3 || (!table->ContainsLab() && !table->ContainsWaveLengths())) return nullptr;
  return Exported(library, std::shared_ptr<TCgats>(), [&](TLibrary& tree) -> std::shared_ptr<TCgats> {
    XYZ white, target;
    tree.GetWhiteXYZ(nullptr, nullptr, white);
    // One space converts both the wanted paper to XYZ and the results back to Lab, so both rest on
    // the same white.
    const TLabSpace space(white);
    space.LabToXYZ(std::span(paper).first(3), target);

    std::vector<XYZ> colours(table->GetNrSamples());
    for (int sample = 0; sample < table->GetNrSamples(); ++sample)
      GetMeasurementOfRow(tree, *table, sample)
          ->GetXYZ(*tree.GetDefaultIlluminant(), *tree.GetDefaultObserver(), colours[sample]);
    const auto [measured, darkest, papers] = FindExtremes(*table, colours);
    // Has to come before the stretch: a mean that is not a number differs from any darkest value,
    // so the test below would let it through.
    if (papers == 0) return nullptr;

    TCgats::Lists lists;
    for (int k = 0; k < 3; ++k) {
      if (measured[k] == darkest[k]) return nullptr;
      // The darkest value stays and the paper lands on the target. With darkest 2, paper 80 and
      // target 86 the stretch is 84 / 78, and 41 becomes 44.
      const double stretch = (target[k] - darkest[k]) / (measured[k] - darkest[k]);
      for (XYZ& colour : colours) colour[k] = darkest[k] + stretch * (colour[k] - darkest[k]);
    }
    for (int sample = 0; sample < table->GetNrSamples(); ++sample) {
      const auto patch = table->GetCoordinates(sample);
      lists.device.emplace_back(patch.begin(), patch.end());
      lists.lab.emplace_back(3);
      space.XYZToLab(colours[sample], lists.lab.back());
    }
    auto corrected = std::make_shared<TCgats>(lists);
    corrected->CopyInksFrom(*table);
    corrected->CopyLayoutInfoFrom(*table);
    return corrected;
  });
}

std::shared_ptr<TCgats> TQor_CGATSScrambledCopy(TableHandle table, std::string* error,
                                                std::vector<std::int32_t>* positions) {
  if (!IsSound(table, error)) return nullptr;
  return Guarded(std::shared_ptr<TCgats>(), [&] {
    std::vector<int> order(table->GetNrSamples());
    std::iota(order.begin(), order.end(), 0);
    // The library's own shuffle differs between compilers.
    std::mt19937 random(20'240'917);
    // Swaps the last open place with a random one up to and including itself. The fixed seed gives
    // tables with equally many samples the same order each time.
    for (std::size_t left = order.size(); left > 1; --left)
      std::swap(order[left - 1], order[random() % left]);
    auto copy = std::make_shared<TCgats>(*table, order);
    if (positions) {
      positions->resize(order.size());
      // The inverse of the order, telling where each row of the source went: the order 2, 0, 1
      // gives the positions 1, 2, 0.
      for (std::size_t place = 0; place < order.size(); ++place)
        (*positions)[order[place]] = static_cast<int>(place);
    }
    return copy;
  });
}
