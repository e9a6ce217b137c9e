#include "cgats/judged_sheet.h"

#include <algorithm>
#include <iterator>
#include <numeric>

#include "cgats/patch_model.h"
#include "cgats/patch_order.h"
#include "platform/colour/tcgats.h"

namespace {

TCgats ReadFromOtherEnd(const TCgats& table) {
  std::vector<double> labs;
  for (int row = table.GetNrSamples(); row-- > 0;)
    std::ranges::copy(table.GetLab(row), std::back_inserter(labs));
  TCgats turned = table;
  turned.SetLabs(std::move(labs));
  return turned;
}

// Whether patches with more black, or with more of all inks without it, are darker on average. Colours follow
// each other as smoothly from either end of a grid that lies in order, and only that tells which.
bool DarkensWithInk(const TCgats& table, int black) {
  const int rows = table.GetNrSamples();
  std::vector<double> amounts, lights;
  for (int row = 0; row < rows; ++row) {
    const auto patch = table.GetCoordinates(row), spectrum = table.GetSpectrum(row);
    amounts.push_back(black >= 0 ? patch[black] : std::reduce(patch.begin(), patch.end()));
    lights.push_back(table.ContainsLab() ? table.GetLab(row)[0]
                                         : std::reduce(spectrum.begin(), spectrum.end()));
  }
  const double usual = std::reduce(amounts.begin(), amounts.end()) / rows;
  double together = 0;
  for (int row = 0; row < rows; ++row) together += (amounts[row] - usual) * lights[row];
  return together <= 0;
}

std::string FindFaultAsRead(const TCgats& sheet, const PatchModel& model, int black) {
  constexpr std::size_t kPatchesForSlip = 40;
  std::string fault = TellMisreadRows(model.GetSlips(), sheet.GetNrSamples(), kPatchesForSlip);
  return fault.empty() && !DarkensWithInk(sheet, black) ? kOfOtherChart : fault;
}

}  // namespace

JudgedSheet JudgeSheet(const TCgats& chart) { return JudgeSheet(chart, chart, -1); }

JudgedSheet JudgeSheet(const TCgats& chart, const TCgats& printed, int black) {
  const PatchModel model(printed, PatchModel::Values::labs);
  if (std::string fault = FindFault(printed, model, black); !fault.empty())
    return {.chart = nullptr, .fault = std::move(fault)};
  auto mended = std::make_shared<TCgats>(chart);
  for (const int slip : model.GetSlips()) mended->SetLab(slip, model.At(printed.GetCoordinates(slip)));
  if (chart.ContainsWaveLengths() && !model.GetSlips().empty()) {
    const PatchModel ofSpectra(printed);
    for (const int slip : model.GetSlips())
      mended->SetSpectrum(slip, ofSpectra.At(printed.GetCoordinates(slip)));
  }
  return {.chart = std::move(mended), .slips = model.GetSlips()};
}

std::string FindFault(const TCgats& sheet, const PatchModel& model, int black) {
  std::string fault = FindFaultAsRead(sheet, model, black);
  if (fault.empty() || !sheet.ContainsLab()) return fault;
  const TCgats turned = ReadFromOtherEnd(sheet);
  const PatchModel ofTurned(turned, PatchModel::Values::labs);
  return FindFaultAsRead(turned, ofTurned, black).empty() ? kReadFromOtherEnd : fault;
}

std::vector<int> FindUnknown(const TCgats& sheet, std::span<const int> slips) {
  const PatchOrder order(sheet);
  const auto isSlip = [&](int row) { return std::ranges::binary_search(slips, row); };
  std::vector<int> unknown;
  std::ranges::copy_if(slips, std::back_inserter(unknown), [&](int slip) {
    return std::ranges::all_of(order.Find(sheet.GetCoordinates(slip)), isSlip);
  });
  return unknown;
}

std::string TellRows(std::span<const int> rows) {
  constexpr std::size_t kMost = 20;
  std::vector<std::string> parts;
  for (std::size_t i = 0; i < rows.size(); ++i) {
    const std::size_t first = i;
    while (i + 1 < rows.size() && rows[i + 1] == rows[i] + 1) ++i;
    parts.push_back(std::to_string(rows[first] + 1));
    if (i > first) parts.back() += (i > first + 1 ? " to " : ", ") + std::to_string(rows[i] + 1);
  }
  std::string text = rows.size() == 1 ? "Row " : "Rows ";
  for (std::size_t i = 0; i < std::min(parts.size(), kMost); ++i)
    text.append(i == 0 ? "" : ", ").append(parts[i]);
  if (parts.size() > kMost) text.append(" and others");
  return text;
}

std::string TellSlips(std::span<const int> rows) {
  if (rows.empty()) return {};
  return TellRows(rows) + " contradict" + (rows.size() == 1 ? "s" : "") + " the patches around: left out.";
}

std::string TellMisreadRows(std::span<const int> rows, std::size_t patches, std::size_t patchesForSlip) {
  // Two beside each other are seldom misread by chance: so a strip ends.
  const auto pair = std::ranges::adjacent_find(rows, [](int row, int next) { return next == row + 1; });
  if (pair == rows.end() && rows.size() <= std::max<std::size_t>(1, patches / patchesForSlip)) return {};
  if (ScatteredValues::kPointsForSlip * rows.size() >= patches) return kOfOtherChart;
  return TellRows(rows) + " were misread, for they contradict the patches around. Measure them again.";
}
