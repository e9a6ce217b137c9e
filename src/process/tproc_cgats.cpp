/*
 * Tabulates an ICC process for CGATS: a regular grid of ink combinations is made as one flat list,
 * converted to Lab in a single call, and cut into rows.
 */
#include <cmath>

#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "process/tproc.h"

namespace {

// Every combination of inks in steps of a tenth. Six inks make 1.8 million rows; seven would take gigabytes.
constexpr int kLevels = 11, kMostTableInks = 6;

// The row number is read in base 11 with the first ink as its lowest digit: with two inks, row 13
// gives 0.2 and 0.1.
std::vector<double> TenthStepCombinations(int inks) {
  const int count = static_cast<int>(std::pow(kLevels, inks));
  std::vector<double> device;
  device.reserve(static_cast<std::size_t>(count) * inks);
  for (int row = 0; row < count; ++row)
    for (int ink = 0, rest = row; ink < inks; ++ink, rest /= kLevels) device.push_back(rest % kLevels / 10.0);
  return device;
}

std::vector<std::vector<double>> Rows(std::span<const double> values, std::size_t width) {
  std::vector<std::vector<double>> rows;
  rows.reserve(values.size() / width);
  // The size has to be a multiple of the width, or the last step would reach past the end.
  for (; !values.empty(); values = values.subspan(width))
    rows.emplace_back(values.begin(), values.begin() + width);
  return rows;
}

}  // namespace

std::shared_ptr<TCgats> TProc::ToCgats(bool) {
  if (!IsICCProc() || GetNrInks() < 1 || GetNrInks() > kMostTableInks) return nullptr;
  const std::vector<double> device = TenthStepCombinations(GetNrInks());
  std::vector<double> lab(device.size() / GetNrInks() * 3);
  if (ToLab(device, lab, {}) != 0) return nullptr;
  auto table = std::make_shared<TCgats>(
      TCgats::Lists{.full = 0, .none = 1, .device = Rows(device, GetNrInks()), .lab = Rows(lab, 3)});
  table->AddLayoutInfo(
      {.real7 = -1, .real8 = -1, .inkSet = GetInkSet(true), .name = GetHeader().meascondition});
  return table;
}
