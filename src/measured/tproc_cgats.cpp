/*
 * Writes what a press prints into a CGATS table. ToCgats lets ListColours compute a regular grid
 * for an ICC profile, or ListMeasurements collect the patches of a measured press; other presses,
 * and a list that fails, give null. The chosen columns decide which inks are listed, and the same
 * order serves to name them afterwards.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "cgats/column_inks.h"
#include "library/tlibrary.h"
#include "measured/tprocdata.h"
#include "platform/colour/tcgats.h"
#include "process/tproc.h"

namespace {

// Every combination of inks in steps of a tenth. Six inks make 1.8 million rows; seven would take gigabytes.
constexpr int kLevels = 11, kMostTableInks = 6;

std::vector<double> TenthStepCombinations(int inks) {
  const int count = static_cast<int>(std::pow(kLevels, inks));
  std::vector<double> device;
  device.reserve(static_cast<std::size_t>(count) * inks);
  // Reads the row number as digits to base 11, the first ink fastest: row 13 of two inks is 2 and
  // 1, so 0.2 and 0.1. The caller's limit of six inks keeps the count within an int.
  for (int row = 0; row < count; ++row)
    for (int ink = 0, rest = row; ink < inks; ++ink, rest /= kLevels) device.push_back(rest % kLevels / 10.0);
  return device;
}

std::vector<std::vector<double>> Rows(std::span<const double> values, std::size_t width) {
  std::vector<std::vector<double>> rows;
  rows.reserve(values.size() / width);
  // The length must be a multiple of the width, or the last subspan would reach past the end.
  for (; !values.empty(); values = values.subspan(width))
    rows.emplace_back(values.begin(), values.begin() + width);
  return rows;
}

std::optional<TCgats::Lists> ListColours(TProc& profile) {
  if (profile.GetNrInks() < 1 || profile.GetNrInks() > kMostTableInks) return std::nullopt;
  const std::vector<double> device = TenthStepCombinations(profile.GetNrInks());
  std::vector<double> lab(device.size() / profile.GetNrInks() * 3);
  if (profile.ToLab(device, lab, {}) != 0) return std::nullopt;
  return TCgats::Lists{
      .full = 0, .none = 1, .device = Rows(device, profile.GetNrInks()), .lab = Rows(lab, 3)};
}

// The paper and all patches that print with these inks alone.
std::optional<TCgats::Lists> ListMeasurements(TProcData& press, const std::vector<int>& inks) {
  const auto data = press.GetData();
  if (!data || !data->GetWhite()) return std::nullopt;
  const TLibrary& library = *press.GetLibrary();
  std::array<double, 3> white;
  library.GetWhiteXYZ(nullptr, nullptr, white);
  TCgats::Lists lists{.full = 0, .none = 1};
  for (int i = 0; data->IsSpectral() && i < TSpectrum::kCount; ++i)
    lists.wavelengths.push_back(TSpectrum::kFirst + i * TSpectrum::kStep);
  for (int entry = 0; entry <= data->GetCompletedPart(false); ++entry) {
    const TOneMeasurement& measured = *press.GetMeasurementPart(entry);
    std::vector<double> device(measured.GetCoord().begin(), measured.GetCoord().end());
    // Where a measurement has fewer coordinates than the press has inks, those left count as
    // unprinted.
    device.resize(press.GetNrInks(), 1.0);
    std::vector<double> ofInks;
    // Takes out the wanted inks and leaves 1 in their place, so that another value still there
    // belongs to a further ink. For the first four of five inks, 0.5, 1, 1, 1, 0.8 leaves 0.8, and
    // the patch is skipped.
    for (const int ink : inks) ofInks.push_back(std::exchange(device[ink], 1));
    if (std::ranges::count(device, 1.0) != std::ssize(device)) continue;
    lists.device.push_back(std::move(ofInks));
    if (data->IsSpectral()) {
      const auto spectrum = measured.GetUniformSpectrum();
      lists.spectra.emplace_back(spectrum.begin(), spectrum.end());
    } else {
      lists.lab.emplace_back(3);
      measured.GetLAB(*library.GetDefaultIlluminant(), *library.GetDefaultObserver(), white,
                      std::span<double, 3>(lists.lab.back()));
    }
  }
  return lists;
}

}  // namespace

std::shared_ptr<TCgats> TProc::ToCgats(bool fourInksOnly) {
  std::vector<int> columns(GetNrInks());
  std::iota(columns.begin(), columns.end(), 0);
  std::optional<TCgats::Lists> lists;
  if (IsICCProc()) {
    lists = ListColours(*this);
  } else if (auto* const press = dynamic_cast<TProcData*>(this)) {
    // Only a press with more inks than these is cut down; otherwise its columns keep their order.
    if (const auto cmyk = GetCmykInks(); fourInksOnly && columns.size() > cmyk.size())
      columns.assign(cmyk.begin(), cmyk.end());
    lists = ListMeasurements(*press, columns);
  }
  if (!lists) return nullptr;
  const auto all = GetInkInfo();
  std::vector<TQor::InkInfo> inks;
  for (const int ink : columns) inks.push_back(all[ink]);
  lists->colorants = NameColorants(*GetLibrary(), inks, GetInkSet(true));
  lists->processColorants = !lists->colorants.empty();
  auto table = std::make_shared<TCgats>(*lists);
  table->AddLayoutInfo(
      {.real7 = -1, .real8 = -1, .inkSet = GetInkSet(true), .name = GetHeader().meascondition});
  return table;
}
