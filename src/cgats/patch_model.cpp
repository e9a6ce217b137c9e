#include "cgats/patch_model.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <iterator>
#include <numeric>

#include "cgats/misread_strip.h"
#include "cgats/patch_order.h"
#include "platform/colour/labspace.h"
#include "platform/colour/tcgats.h"

namespace {

constexpr double kLab = 100;

constexpr std::size_t kCoarse = 150;  // patches

std::vector<double> ToAmounts(std::span<const double> percents) {
  std::vector<double> amounts;
  for (const double percent : percents) amounts.push_back(std::clamp(percent / 100, 0.0, 1.0));
  return amounts;
}

// Even to the eye: the cube roots of spectra, or Labs. All together they count as much as a Lab.
ScatteredValues Fit(const TCgats& table, std::span<const int> rows, bool isSpectral, double leastSlip,
                    ScatteredValues::Bends bends) {
  std::vector<double> patches, values;
  int count = 3;
  for (const int row : rows) {
    const auto patch = table.GetCoordinates(row);
    patches.insert(patches.end(), patch.begin(), patch.end());
    if (!isSpectral) {
      for (const double value : table.GetLab(row)) values.push_back(value / kLab);
      continue;
    }
    const auto spectrum = table.GetSpectrum(row);
    count = static_cast<int>(spectrum.size());
    for (const double value : spectrum) values.push_back(std::cbrt(value));
  }
  const int inks = static_cast<int>(table.GetCoordinates(0).size());
  const double least = leastSlip / kLab * std::sqrt(count / 3.0);
  constexpr int kMostPoints = ScatteredValues::kMostPoints;
  return {inks, ToAmounts(patches), count, values, least, kMostPoints, 0.01, bends};
}

// Between a Lab and the light that it tells, 1 for all of it.
const TLabSpace& GetLabSpace() {
  static const TLabSpace space(std::array{1., 1., 1.});
  return space;
}

bool FitsFromOtherEnd(const TCgats& table, std::span<const int> rows) {
  if (!table.ContainsLab()) return false;
  const TCgats sheet = ReadFromOtherEnd(table, rows);
  std::vector<int> inks(sheet.GetNrProcessColors());
  std::iota(inks.begin(), inks.end(), 0);
  return PatchModel(sheet, GetAllRows(sheet)).IsOfPress() && DarkenBy(sheet, inks);
}

}  // namespace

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

std::string TellMisreadRows(std::span<const int> rows) {
  return TellRows(rows) + " were misread, for they contradict the patches around. Measure them again.";
}

bool AreFewSlips(std::size_t slips, std::size_t patches, PatchesJudgedBy judge) {
  constexpr std::size_t kPatchesForSlip[]{50, 20, 40};
  const std::size_t patchesForSlip = kPatchesForSlip[static_cast<int>(judge)];
  return slips <= std::max<std::size_t>(1, patches / patchesForSlip);
}

std::vector<int> GetAllRows(const TCgats& table) {
  std::vector<int> rows(table.GetNrSamples());
  std::iota(rows.begin(), rows.end(), 0);
  return rows;
}

TCgats ReadFromOtherEnd(const TCgats& table, std::span<const int> rows) {
  TCgats::Samples turned{.inks = static_cast<int>(table.GetCoordinates(0).size())};
  for (std::size_t i = 0; i < rows.size(); ++i) {
    std::ranges::copy(table.GetCoordinates(rows[i]), std::back_inserter(turned.device));
    std::ranges::copy(table.GetLab(rows[rows.size() - 1 - i]), std::back_inserter(turned.lab));
  }
  return TCgats(std::move(turned));
}

std::string TellMisreading(const TCgats& table) { return TellMisreading(table, GetAllRows(table)); }

std::string TellMisreading(const TCgats& table, std::span<const int> rows) {
  if (FitsFromOtherEnd(table, rows)) return kReadFromOtherEnd;
  const PatchModel model(table, std::vector(rows.begin(), rows.end()));
  const std::vector<int> misread = model.FindMisreadRows();
  std::vector<int> others(rows.begin(), rows.end());
  std::erase_if(others, [&](int row) { return std::ranges::binary_search(misread, row); });
  const bool doOthersAgree = !misread.empty() && PatchModel(table, others).HasAgreement();
  return doOthersAgree ? TellMisreadRows(misread) : kOtherChart;
}

bool DarkenBy(const TCgats& table, std::span<const int> inks) {
  const int rows = table.GetNrSamples();
  std::vector<double> amounts, lights;
  for (int row = 0; row < rows; ++row) {
    const auto patch = table.GetCoordinates(row), spectrum = table.GetSpectrum(row);
    amounts.push_back(0);
    for (const int ink : inks) amounts.back() += patch[ink];
    lights.push_back(table.ContainsLab() ? table.GetLab(row)[0]
                                         : std::reduce(spectrum.begin(), spectrum.end()));
  }
  const double usual = std::reduce(amounts.begin(), amounts.end()) / rows;
  double together = 0;
  for (int row = 0; row < rows; ++row) together += (amounts[row] - usual) * lights[row];
  return together <= 0;
}

PatchModel::PatchModel(const TCgats& table) : PatchModel(table, PatchOrder(table).GetFirstRows()) {}

PatchModel::PatchModel(const TCgats& table, std::vector<int> rows, Values values, double leastSlip)
    : isSpectral_(values == Values::best && table.ContainsWaveLengths()),
      count_(isSpectral_ ? static_cast<int>(table.GetSpectrum(0).size()) : 3),
      rows_(std::move(rows)),
      isCoarse_(values == Values::best && rows_.size() <= kCoarse),
      values_(values == Values::best
                  ? Fit(table, rows_, isSpectral_, kLeastSlipOfCoarse, ScatteredValues::Bends::little)
                  : Fit(table, rows_, isSpectral_, leastSlip, ScatteredValues::Bends::much)) {
  for (const int slip : values_.GetSlips()) slips_.push_back(rows_[slip]);
  constexpr double kShareOfDarkest = 0.5;
  leastLight_.assign(count_, 1);
  std::vector<double> light(count_);
  for (const int row : rows_) {
    if (std::ranges::binary_search(slips_, row)) continue;
    if (isSpectral_)
      std::ranges::copy(table.GetSpectrum(row), light.begin());
    else
      GetLabSpace().LabToXYZ(table.GetLab(row), light);
    for (int i = 0; i < count_; ++i) leastLight_[i] = std::min(leastLight_[i], kShareOfDarkest * light[i]);
  }
  if (values == Values::best) KeepTurn(table);
}

// Much ink may lose colour again. Then most patches with the most ink are lighter than the others tell.
void PatchModel::KeepTurn(const TCgats& table) {
  constexpr std::ptrdiff_t kFewest = 3;
  const auto getInk = [&](int row) {
    const auto patch = table.GetCoordinates(row);
    return std::reduce(patch.begin(), patch.end());
  };
  const auto isLighter = [&](int row) {
    const std::vector<double> told = At(table.GetCoordinates(row));
    if (!isSpectral_) return table.GetLab(row)[0] > told[0];
    const auto spectrum = table.GetSpectrum(row);
    return std::reduce(spectrum.begin(), spectrum.end()) > std::reduce(told.begin(), told.end());
  };
  std::vector<int> turned;
  std::ranges::copy_if(slips_, std::back_inserter(turned), isLighter);
  std::ranges::stable_sort(turned, std::greater(), getInk);
  for (; std::ssize(turned) >= kFewest; turned.pop_back()) {
    const double least = getInk(turned.back());
    const auto asMuch = std::ranges::count_if(rows_, [&](int row) { return getInk(row) >= least; });
    if (2 * std::ssize(turned) > asMuch) break;
  }
  if (std::ssize(turned) < kFewest) return;
  std::erase_if(slips_, [&](int slip) { return std::ranges::find(turned, slip) != turned.end(); });
}

bool PatchModel::HasAgreement() const {
  constexpr double kLeast = 0.85;  // presses have more than 0.95
  return values_.GetAgreement() >= kLeast;
}

std::vector<int> PatchModel::FindMisreadRows() const {
  // Charts of more inks have colours that nobody prints, and few of each kind.
  constexpr int kMostInks = 4;
  constexpr double kSame = 1 / kLab;
  std::vector<int> misread;
  if (values_.GetDimensions() <= kMostInks && rows_.size() <= ScatteredValues::kMostPoints) {
    const ScatteredValues::Evidence evidence = values_.GetEvidence();
    const Eigen::VectorXd lights = evidence.values.leftCols(isSpectral_ ? count_ : 1).rowwise().mean();
    misread = FindMisreadStrip(evidence, lights, kSame * std::sqrt(count_ / 3.0));
  }
  for (int& row : misread) row = rows_[row];
  // Among few patches a strip that was read backwards shows as some slips beside each other.
  const auto areNext = [](int row, int next) { return next == row + 1; };
  const bool areFew = AreFewSlips(slips_.size(), rows_.size(),
                                  isCoarse_ ? PatchesJudgedBy::fewNeighbours : PatchesJudgedBy::neighbours) &&
                      !(isCoarse_ && std::ranges::adjacent_find(slips_, areNext) != slips_.end());
  if (misread.empty() && areFew) return misread;
  std::vector<int> all;
  std::ranges::set_union(misread, slips_, std::back_inserter(all));
  return all;
}

std::shared_ptr<TCgats> PatchModel::Mend(const TCgats& table, std::span<const int> slips) const {
  const auto copy = [](std::span<const double> values) {
    return std::vector<double>(values.begin(), values.end());
  };
  TCgats::Lists lists;
  std::ranges::copy(table.GetWaveLengths(), std::back_inserter(lists.wavelengths));
  for (int row = 0; row < table.GetNrSamples(); ++row) {
    lists.device.push_back(copy(table.GetCoordinates(row)));
    if (table.ContainsLab()) lists.lab.push_back(copy(table.GetLab(row)));
    if (table.ContainsWaveLengths()) lists.spectra.push_back(copy(table.GetSpectrum(row)));
    if (table.ContainsSampleNames()) lists.sampleNames.emplace_back(table.GetSampleName(row));
  }
  for (const int slip : slips) (isSpectral_ ? lists.spectra : lists.lab)[slip] = At(lists.device[slip]);
  auto mended = std::make_shared<TCgats>(lists);
  mended->CopyInksFrom(table);
  mended->CopyLayoutInfoFrom(table);
  return mended;
}

std::vector<double> PatchModel::At(std::span<const double> patches) const {
  std::vector<double> values(patches.size() / values_.GetDimensions() * count_);
  values_.At(ToAmounts(patches), values);
  for (double& value : values) value = isSpectral_ ? std::pow(std::max(value, 0.0), 3) : value * kLab;
  if (!isSpectral_) GetLabSpace().LabToXYZ(values, values);
  for (std::size_t i = 0; i < values.size(); ++i) values[i] = std::max(values[i], leastLight_[i % count_]);
  if (!isSpectral_) GetLabSpace().XYZToLab(values, values);
  return values;
}
