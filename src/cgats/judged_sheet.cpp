/*
 * Judges a measured table by a model fitted to its own Labs. JudgeSheet asks FindFault first,
 * which looks at the sheet as it stands and, if that has a fault, at the same sheet with its Labs
 * reversed. Only a sheet without a fault goes on: in a copy, its slips get the colours of the
 * model. TellMisread decides how many contradicting rows are too many, and TellRows puts them into
 * words.
 */
#include "cgats/judged_sheet.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "cgats/patch_model.h"
#include "platform/colour/tcgats.h"

namespace {

// Only the Labs change places, the amounts of ink stay. Spectra keep their rows, so a model of the
// result has to use the Labs.
TCgats ReadFromOtherEnd(const TCgats& table) {
  TCgats turned = table;
  const int last = table.GetNrSamples() - 1;
  for (int row = 0; row <= last; ++row) turned.SetLab(row, table.GetLab(last - row));
  return turned;
}

// Colours may follow each other as smoothly in another order. But all inks together are no lighter than the
// paper, and no solid lies back towards it from its tints: then the ramp of that ink was misread.
std::string FindFaultAsRead(const TCgats& sheet, const PatchModel& model) {
  constexpr double kTint = 25, kSolid = 100;  // percent
  constexpr double kNoise = 1e-3;             // of the paper, as a square
  std::vector<double> distances = model.GetDistances();
  if (std::string fault = TellMisread(model.GetError(), distances); !fault.empty()) return fault;
  const auto at = [&](const std::vector<double>& patch) {
    const std::vector<double> colour = model.At(patch);
    return Eigen::VectorXd(Eigen::Map<const Eigen::VectorXd>(colour.data(), std::ssize(colour)));
  };
  const std::vector<double> none(sheet.GetCoordinates(0).size());
  const Eigen::VectorXd paper = at(none);
  // The product is positive when the change from the paper points along the paper's own colour,
  // which means lighter.
  if (paper.dot(at(std::vector(none.size(), kSolid)) - paper) > 0) return kOfOtherChart;
  for (std::size_t ink = 0; ink < none.size(); ++ink) {
    std::vector<double> light = none, full = none;
    light[ink] = kTint;
    full[ink] = kSolid;
    const Eigen::VectorXd tint = at(light);
    // With lightness alone, paper 95, tint 80 and solid 85 give 5 * -15 = -75, below the limit of
    // about -9: the ramp turns back.
    if ((at(full) - tint).dot(tint - paper) >= -kNoise * paper.squaredNorm()) continue;
    // Infinity makes TellMisread report these rows however few they are.
    for (int row = 0; row < sheet.GetNrSamples(); ++row)
      if (sheet.GetCoordinates(row)[ink] > 0) distances[row] = INFINITY;
  }
  return TellMisread(model.GetError(), distances);
}

}  // namespace

JudgedSheet JudgeSheet(const TCgats& chart, const PrintedInks& printed) {
  const PatchModel model(chart, printed, PatchModel::Values::labs);
  if (std::string fault = FindFault(chart, model, printed); !fault.empty())
    return {.chart = nullptr, .fault = std::move(fault)};
  auto mended = std::make_shared<TCgats>(chart);
  for (const int slip : model.GetSlips()) mended->SetLab(slip, model.At(chart.GetCoordinates(slip)));
  // The slips are those of the Labs here too, so that both kinds of values are replaced in the
  // same rows.
  if (chart.ContainsWaveLengths() && !model.GetSlips().empty()) {
    const PatchModel ofSpectra(chart, printed);
    for (const int slip : model.GetSlips())
      mended->SetSpectrum(slip, ofSpectra.At(chart.GetCoordinates(slip)));
  }
  return {.chart = std::move(mended), .slips = model.GetSlips()};
}

std::string FindFault(const TCgats& sheet, const PatchModel& model, const PrintedInks& printed) {
  std::string fault = FindFaultAsRead(sheet, model);
  if (fault.empty() || !sheet.ContainsLab()) return fault;
  const TCgats turned = ReadFromOtherEnd(sheet);
  const PatchModel ofTurned(turned, printed, PatchModel::Values::labs);
  // Reversal is told only if it removes the fault altogether; else the fault of the sheet as it
  // stands remains.
  return FindFaultAsRead(turned, ofTurned).empty() ? kReadFromOtherEnd : fault;
}

// Takes rising rows that count from 0: 2, 6, 7, 8 become "Rows 3, 7 to 9", but two neighbours such
// as 4, 5 "Rows 5, 6".
std::string TellRows(std::span<const int> rows) {
  constexpr std::size_t kMost = 20;
  std::string text = rows.size() == 1 ? "Row " : "Rows ";
  for (std::size_t i = 0, parts = 0; i < rows.size(); ++i, ++parts) {
    // A run counts as one part, so more than 20 rows may be named.
    if (parts == kMost) return text + " and others";
    const std::size_t first = i;
    while (i + 1 < rows.size() && rows[i + 1] == rows[i] + 1) ++i;
    text += (parts > 0 ? ", " : "") + std::to_string(rows[first] + 1);
    if (i > first) text += (i > first + 1 ? " to " : ", ") + std::to_string(rows[i] + 1);
  }
  return text;
}

std::string TellSlips(std::span<const int> rows) {
  if (rows.empty()) return {};
  return TellRows(rows) + " contradict" + (rows.size() == 1 ? "s" : "") + " the patches around: left out.";
}

std::string TellMisread(double error, std::span<const double> distances) {
  constexpr double kOfThisChart = 3;
  constexpr int kPatchesForSlip = 50;
  if (error > kOfThisChart) return kOfOtherChart;
  std::vector<int> misread;
  for (int row = 0; row < std::ssize(distances); ++row)
    if (distances[row] > ScatteredValues::kImpossible) misread.push_back(row);
  const bool hasStrip = std::ranges::count(distances, INFINITY) > 0;
  // Of 200 patches 4 may contradict the others, of 30 just one; a row more is a fault.
  if (!hasStrip && misread.size() <= std::max<std::size_t>(1, distances.size() / kPatchesForSlip)) return {};
  return TellRows(misread) + " were misread, for they contradict the patches around. Measure them again.";
}
