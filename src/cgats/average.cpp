#include <algorithm>
#include <cmath>

#include "cgats/column_inks.h"
#include "cgats/exported_tables.h"
#include "cgats/table_patch.h"
#include "tqor/cgats.h"

namespace {

using Tables = std::vector<std::shared_ptr<TCgats>>;
using Rows = std::vector<std::vector<double>>;

// The same patches in the same order, within so many percent of ink.
bool HaveSamePatches(const TCgats& a, TableHandle table, const auto& isNear) {
  if (a.GetNrProcessColors() == 0 || a.GetNrProcessColors() != table->GetNrProcessColors() ||
      a.GetNrSamples() != table->GetNrSamples())
    return false;
  const auto aligned = AlignColumns(table, a);
  for (int sample = 0; sample < a.GetNrSamples(); ++sample)
    if (!std::ranges::equal(a.GetCoordinates(sample), aligned->GetCoordinates(sample), isNear)) return false;
  return true;
}

void Add(std::vector<double>& sums, std::span<const double> values) {
  sums.resize(values.size());
  for (std::size_t i = 0; i < values.size(); ++i) sums[i] += values[i];
}

TCgats::Lists AverageSpectra(TLibrary& library, const Tables& tables) {
  const TCgats& first = *tables[0];
  TCgats::Lists mean;
  mean.wavelengths.assign(first.GetWaveLengths().begin(), first.GetWaveLengths().end());
  for (int sample = 0; sample < first.GetNrSamples(); ++sample) {
    std::vector<double> spectrum;
    for (const auto& table : tables) Add(spectrum, table->GetSpectrum(sample));
    for (double& value : spectrum) value /= tables.size();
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

std::shared_ptr<TCgats> TQor_CGATSAverage(LibraryHandle library, const Tables& tables) {
  if (tables.empty() || std::ranges::find(tables, nullptr) != tables.end()) return nullptr;
  return Exported(library, std::shared_ptr<TCgats>(), [&](TLibrary& tree) -> std::shared_ptr<TCgats> {
    constexpr double kTolerance = 0.09;
    const TCgats& first = *tables[0];
    if (tables.size() == 1) return std::make_shared<TCgats>(first);
    const auto isNear = [](double a, double b) { return std::abs(a - b) < kTolerance; };
    bool haveSpectra = true;
    for (const auto& table : tables) {
      const bool isMeasured = table->ContainsLab() || table->ContainsWaveLengths();
      if (!isMeasured || !HaveSamePatches(first, table, isNear)) return nullptr;
      haveSpectra = haveSpectra && table->ContainsWaveLengths() &&
                    std::ranges::equal(table->GetWaveLengths(), first.GetWaveLengths());
    }
    if (first.GetNrSamples() == 0) return nullptr;
    TCgats::Lists mean = haveSpectra ? AverageSpectra(tree, tables) : AverageLabs(tree, tables);
    for (int sample = 0; sample < first.GetNrSamples(); ++sample) {
      const auto patch = first.GetCoordinates(sample);
      mean.device.emplace_back(patch.begin(), patch.end());
    }
    auto average = std::make_shared<TCgats>(mean);
    average->CopyInksFrom(first);
    return average;
  });
}

std::vector<double> TQor_CGATSAverageAndCompare(LibraryHandle library, const Tables& tables) {
  if (tables.size() < 2) return std::vector<double>(tables.size());
  return Guarded(std::vector<double>(), [&] {
    Rows average;
    std::vector<Rows> colours;
    TQor_CGATSResampleToHighestSampling(library, tables, &average, &colours, {});
    std::vector<double> differences;
    for (const Rows& labs : colours) {
      double sum = 0;
      for (std::size_t i = 0; i < labs.size(); ++i)
        sum += std::hypot(labs[i][0] - average[i][0], labs[i][1] - average[i][1], labs[i][2] - average[i][2]);
      differences.push_back(sum / labs.size());
    }
    return differences;
  });
}

bool TQor_CGATSCompareSamples(TableHandle first, TableHandle second, double tolerance) {
  if (!first || !second || first->GetNrSamples() == 0) return false;
  // The product of whole percents is exact where a difference of fractions isn't.
  return HaveSamePatches(*first, second,
                         [=](double a, double b) { return 0.01 * std::abs(a - b) <= tolerance; });
}
