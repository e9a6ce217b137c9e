/*
 * Averages repeated measurements of one chart and tells whether two tables have the same patches.
 * AverageTables first compares every table with the first one, then averages spectra if all have
 * them at the same wavelengths, or else Lab values. The device values and inks of the result come
 * from the first table. HaveSamePatches uses the same comparison with a tolerance of the caller's.
 */
#include "cgats/average.h"

#include <algorithm>
#include <cmath>

#include "cgats/column_inks.h"
#include "cgats/table_patch.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/text/messages.h"

namespace {

using Tables = std::vector<std::shared_ptr<TCgats>>;

// Whether they are the same, in the same order, by their percentages.
bool ComparePatches(const TCgats& a, const std::shared_ptr<TCgats>& table, const auto& isNear) {
  // Tables without process colours never count as the same, not even a table and itself. The
  // sample counts must agree before the loop, which reads both tables by the same index.
  if (a.GetNrProcessColors() == 0 || a.GetNrProcessColors() != table->GetNrProcessColors() ||
      a.GetNrSamples() != table->GetNrSamples())
    return false;
  // Columns are aligned before the values are compared, because the loop compares them by
  // position.
  const auto aligned = AlignColumns(table, a);
  for (int sample = 0; sample < a.GetNrSamples(); ++sample)
    if (!std::ranges::equal(a.GetCoordinates(sample), aligned->GetCoordinates(sample), isNear)) return false;
  return true;
}

void Add(std::vector<double>& sums, std::span<const double> values) {
  // On the first call this fills the empty sums with zeros; later calls with equally long values
  // leave them alone. All values added to one sum must therefore have the same length.
  sums.resize(values.size());
  for (std::size_t i = 0; i < values.size(); ++i) sums[i] += values[i];
}

TCgats::Lists AverageSpectra(TLibrary& library, const Tables& tables) {
  const TCgats& first = *tables[0];
  TCgats::Lists mean;
  // The first table can speak for all, since this function is called only when the wavelengths of
  // all are equal.
  mean.wavelengths.assign(first.GetWaveLengths().begin(), first.GetWaveLengths().end());
  for (int sample = 0; sample < first.GetNrSamples(); ++sample) {
    std::vector<double> spectrum;
    for (const auto& table : tables) Add(spectrum, table->GetSpectrum(sample));
    for (double& value : spectrum) value /= tables.size();
    // XYZ and Lab are computed from the mean spectrum rather than averaged themselves. Lab isn't
    // linear in reflectance, so a mean of Labs wouldn't match the spectrum stored beside it.
    const TReflectionSpectrum measured = MakeSpectrum(library, first, spectrum);
    std::array<double, 3> xyz;
    measured.GetXYZ(*library.GetDefaultIlluminant(), *library.GetDefaultObserver(), xyz);
    const auto lab = GetLabOfMeasurement(library, measured);
    mean.lab.emplace_back(lab.begin(), lab.end());
    mean.xyz.emplace_back(xyz.begin(), xyz.end());
    mean.spectra.push_back(std::move(spectrum));
  }
  return mean;
}

TCgats::Lists AverageLabs(TLibrary& library, const Tables& tables) {
  TCgats::Lists mean;
  for (int sample = 0; sample < tables[0]->GetNrSamples(); ++sample) {
    std::vector<double> lab;
    for (const auto& table : tables) {
      // Tables may be mixed here: a Lab in the table is taken as it is, and one is computed from
      // the spectrum only where there is none.
      if (table->ContainsLab())
        Add(lab, table->GetLab(sample));
      else
        Add(lab, GetLabOfMeasurement(library, MakeSpectrum(library, *table, table->GetSpectrum(sample))));
    }
    for (double& value : lab) value /= tables.size();
    mean.lab.push_back(std::move(lab));
  }
  return mean;
}

}  // namespace

std::shared_ptr<TCgats> AverageTables(TLibrary& library, const Tables& tables) {
  // In percent of ink: 40 and 40.05 are the same patch, 40 and 40.1 are not.
  constexpr double kTolerance = 0.09;
  if (tables.empty()) return nullptr;
  const TCgats& first = *tables[0];
  if (tables.size() == 1) return std::make_shared<TCgats>(first);
  const auto isNear = [](double a, double b) { return std::abs(a - b) < kTolerance; };
  bool haveSpectra = true;
  for (const auto& table : tables) {
    const bool isMeasured = table->ContainsLab() || table->ContainsWaveLengths();
    if (!isMeasured) return nullptr;
    if (!ComparePatches(first, table, isNear)) {
      error_mess_fl(
          "The tables have different patches, or the same in another order: TQor_CGATSResample puts them in "
          "that of one table.");
      return nullptr;
    }
    // One table without spectra, or with other wavelengths, turns the whole average to Lab.
    haveSpectra = haveSpectra && table->ContainsWaveLengths() &&
                  std::ranges::equal(table->GetWaveLengths(), first.GetWaveLengths());
  }
  if (first.GetNrSamples() == 0) return nullptr;
  TCgats::Lists mean = haveSpectra ? AverageSpectra(library, tables) : AverageLabs(library, tables);
  // The patches of the other tables differ by less than the tolerance, so those of the first are
  // used unaveraged.
  mean.device = CopyRows(first, &TCgats::GetCoordinates);
  auto average = std::make_shared<TCgats>(mean);
  average->CopyInksFrom(first);
  return average;
}

bool HaveSamePatches(const TCgats& first, const std::shared_ptr<TCgats>& second, double tolerance) {
  // The product of whole percents is exact where a difference of fractions isn't.
  return first.GetNrSamples() > 0 && ComparePatches(first, second, [=](double a, double b) {
           // The values are percents and the tolerance is a fraction: 40 and 41 differ by 1, which
           // gives 0.01 and passes a tolerance of 0.01.
           return 0.01 * std::abs(a - b) <= tolerance;
         });
}
