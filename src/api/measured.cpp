#include "tqor/measured.h"

#include <algorithm>
#include <fstream>

#include "api/exported_store.h"
#include "inkset/inksettable.h"
#include "measured/patch_check.h"
#include "measured/tprocdata.h"
#include "measured/tprocnandk.h"
#include "platform/text/has_index.h"
#include "process/tprocfac.h"

namespace {

using Grid = TProcDataStructure;
using DataHandle = std::shared_ptr<const TProcFileData>;
using ProcHandle = std::shared_ptr<TProc>;

constexpr int kNAndK = 13;  // the number of its kind

// ---- charts as hosts have them ----

using SeriesKeys = std::vector<std::vector<int>>;
using SeriesLevels = std::vector<std::vector<double>>;
using SecondaryLevels = std::vector<std::vector<std::vector<double>>>;

std::optional<Grid> MakeGrid(int inks, const SeriesKeys& keys, const SeriesLevels& primary,
                             const SecondaryLevels& secondary) {
  if (keys.empty() || keys.size() != primary.size() || keys.size() != secondary.size()) return std::nullopt;
  std::vector<Grid::Series> all;
  for (std::size_t s = 0; s < keys.size(); ++s) {
    if (primary[s].size() != secondary[s].size()) return std::nullopt;
    Grid::Series& series = all.emplace_back(Grid::Series{keys[s], {}});
    for (std::size_t i = 0; i < primary[s].size(); ++i)
      series.levels.push_back({primary[s][i], secondary[s][i]});
  }
  return Grid::Make(inks, std::move(all));
}

// Takes lists that stand one after the other.
template <class Value>
std::vector<Value> Take(const Value*& from, int count) {
  std::vector<Value> values(from, from + std::max(count, 0));
  from += values.size();
  return values;
}

std::optional<Grid> MakeGrid(int inks, int series, const SeriesKeys& keys, const int* primaryCounts,
                             const double* primaryLevels, const int* secondaryCounts,
                             const double* secondaryLevels) {
  SeriesLevels primary;
  SecondaryLevels secondary;
  for (int s = 0; s < series; ++s) {
    primary.push_back(Take(primaryLevels, primaryCounts[s]));
    secondary.emplace_back();
    for (const int count : Take(secondaryCounts, primaryCounts[s])) {
      if (count > 0 && !secondaryLevels) return std::nullopt;
      secondary.back().push_back(Take(secondaryLevels, count));
    }
  }
  return MakeGrid(inks, keys, primary, secondary);
}

// ---- frames ----

// Runs the body on a measured process.
template <class Result, class Body>
Result Measured(const ProcHandle& proc, Result otherwise, Body&& body) {
  return Exported(proc, otherwise, [&](TProc& p) {
    auto* const measured = dynamic_cast<TProcData*>(&p);
    return measured ? body(*measured) : otherwise;
  });
}

template <class Result, class Body>
Result OfSeries(const DataHandle& data, int series, Result otherwise, Body&& body) {
  return Exported(data, otherwise, [&](const TProcFileData& d) {
    return HasIndex(d.GetStructure().GetSeries(), series) ? Result(body(d.GetStructure())) : otherwise;
  });
}

// A missing patch gives the value `otherwise`, too.
template <class Result, class Body>
Result OfPatch(const DataHandle& data, int patch, Result otherwise, Body&& body) {
  return Exported(data, otherwise, [&](const TProcFileData& d) {
    const TOneMeasurement* const measurement = d.GetMeasurement(patch);
    return measurement ? Result(body(*measurement)) : otherwise;
  });
}

template <class Result, class Body>
Result OfWhite(const DataHandle& data, Result otherwise, Body&& body) {
  return Exported(data, otherwise, [&](const TProcFileData& d) {
    return d.GetWhite() ? Result(body(*d.GetWhite())) : otherwise;
  });
}

const double* Pointer(std::span<const double> values, int* count) {
  Write(count, static_cast<int>(values.size()));
  return values.empty() ? nullptr : values.data();
}

int ToXYZ(const TProcFileData& data, const TOneMeasurement& measurement, double* xyz) {
  const TLibrary& library = *data.GetLibrary();
  return xyz ? measurement.GetXYZ(*library.GetDefaultIlluminant(), *library.GetDefaultObserver(),
                                  std::span<double, 3>(xyz, 3))
             : -1;
}

// Without wavelengths the 36 values themselves.
TSpectrum MakeSpectrum(const std::vector<double>& values, const std::vector<int>& wavelengths) {
  return wavelengths.empty() ? TSpectrum(values)
                             : TSpectrum(std::vector<double>(wavelengths.begin(), wavelengths.end()), values);
}

}  // namespace

// ---- measuring ----

ProcHandle TQor_ProcDataNew(LibraryHandle library, const char* name, int kind, int series, const int* keys,
                            const int* primaryCounts, const double* primaryLevels, const int* secondaryCounts,
                            const double* secondaryLevels, int count, const int* wavelengths,
                            const TQor::ProcInfo& info, bool load, int next) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) -> ProcHandle {
    const ProcHandle source = f.MakeProc(View(name));
    const bool isNAndK = kind == kNAndK;
    const bool areGiven = (keys || isNAndK) && primaryCounts && primaryLevels && secondaryCounts;
    if (!source || !areGiven) return nullptr;
    SeriesKeys keysOfSeries;
    for (int s = 0; s < series; ++s)
      keysOfSeries.push_back(isNAndK ? TProcNAndK::MakeKeys(source->GetNrInks(), source->GetKInk())
                                     : Take(keys, source->GetNrInks()));
    auto grid = MakeGrid(source->GetNrInks(), series, keysOfSeries, primaryCounts, primaryLevels,
                         secondaryCounts, secondaryLevels);
    if (!grid) {
      error_mess_fl("TQor_ProcDataNew : This is no chart of " + source->GetName());
      return nullptr;
    }
    TProcFac::Measuring measuring{
        .name = source->GetName(), .isNAndK = isNAndK, .grid = std::move(*grid), .info = info};
    if (wavelengths) measuring.wavelengths = Take(wavelengths, count);
    if (load) measuring.goesOnAt = next;
    return f.MakeProc(std::move(measuring));
  });
}

int TQor_ProcGetNextSampToMeas(ProcHandle proc) {
  return Exported(proc, -1, [](TProc& p) { return p.GetNextSampleToMeasure(); });
}

int TQor_ProcMeasSetRef(ProcHandle proc, const TOneMeasurement* measurement) {
  return TQor_ProcMeasSetSamp(std::move(proc), 0, nullptr, measurement);
}

int TQor_ProcMeasSetSamp(ProcHandle proc, int entry, const double* device,
                         const TOneMeasurement* measurement) {
  return Exported(proc, -1, [&](TProc& p) {
    if (!measurement) return -1;
    const std::span<const double> values(device, device ? p.GetNrInks() : 0);
    return entry == 0 ? p.DoMeasSetRef(*measurement) : p.DoMeasSetSamp(entry, values, *measurement);
  });
}

int TQor_ProcMeasAllSampsSet(ProcHandle proc) {
  return Measured(proc, 0, [](TProcData& p) { return p.AllSamplesSet() ? 1 : 0; });
}

int TQor_ProcMeasSave(ProcHandle proc, const char* name, int overwrite) {
  return Exported(proc, -1, [&](TProc& p) { return p.Save(View(name), overwrite != 0); });
}

int TQor_ProcGetSampList(ProcHandle proc, double* device) {
  return Measured(proc, 1, [&](TProcData& p) {
    const auto list = device ? p.GetSampleList() : std::nullopt;
    if (list) std::ranges::copy(*list, device);
    return list ? 0 : 1;
  });
}

ProcHandle TQor_ProcNewCMYKFromMC(LibraryHandle library, const char* name) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) {
    const ProcHandle press = f.MakeProc(View(name));
    return press ? TProcNAndK::MakeOfCmyk(press) : nullptr;
  });
}

// ---- what was measured ----

DataHandle TQor_ProcFileDataNew(LibraryHandle library, const char* path) {
  return Exported(library, DataHandle(), [&](TLibrary& tree) -> DataHandle {
    const fs::path file = Ostrel::FromUTF8String(View(path));
    if (!IsExistingNonDirectory(file)) return nullptr;
    std::ifstream in(file.native(), std::ios::binary);
    return TProcFileData::FromBinaryStream(tree.GetSharedPtr(), in);
  });
}

DataHandle TQor_ProcFileDataNew(LibraryHandle library, TQor::InkSet inkSet, const SeriesKeys& keys,
                                const SeriesLevels& primaryLevels, const SecondaryLevels& secondaryLevels) {
  return Exported(library, DataHandle(), [&](TLibrary& tree) -> DataHandle {
    auto inks = GetInksInInkSet(inkSet);
    auto grid = MakeGrid(static_cast<int>(inks.size()), keys, primaryLevels, secondaryLevels);
    if (inks.empty() || !grid) return nullptr;
    const int black = grid->GetPrimaryInk(0);
    return std::make_shared<TProcFileData>(tree.GetSharedPtr(),
                                           TProcFileData::Layout{.grid = std::move(*grid),
                                                                 .inks = std::move(inks),
                                                                 .kInk = black,
                                                                 .colours = TProcFileData::Colours::Lab});
  });
}

DataHandle TQor_ProcFileDataDBNew(LibraryHandle library, const char* name) {
  return WithProcesses(library, DataHandle(),
                       [&](TProcFac& f) { return TQor_ProcGetProcFileDataCopy(f.MakeProc(View(name))); });
}

// They don't change any more when somebody besides the process holds them.
DataHandle TQor_ProcGetProcFileDataCopy(ProcHandle proc) {
  return Measured(proc, DataHandle(), [](TProcData& p) { return p.GetData(); });
}

void TQor_ProcFileDataSeriesStructureToList(const SeriesKeys& keys, const SeriesLevels& primaryLevels,
                                            const SecondaryLevels& secondaryLevels, std::vector<int>& keyList,
                                            std::vector<int>& primaryCounts, std::vector<double>& primaryList,
                                            std::vector<int>& secondaryCounts,
                                            std::vector<double>& secondaryList) {
  const auto append = [](auto& list, const auto& values) {
    list.insert(list.end(), values.begin(), values.end());
  };
  for (auto* const list : {&keyList, &primaryCounts, &secondaryCounts}) list->clear();
  primaryList.clear();
  secondaryList.clear();
  for (const auto& ofSeries : keys) append(keyList, ofSeries);
  for (const auto& levels : primaryLevels) {
    primaryCounts.push_back(static_cast<int>(levels.size()));
    append(primaryList, levels);
  }
  for (const auto& ofSeries : secondaryLevels)
    for (const auto& levels : ofSeries) {
      secondaryCounts.push_back(static_cast<int>(levels.size()));
      append(secondaryList, levels);
    }
}

int TQor_ProcFileDataGetCompletedPart(DataHandle data, bool withExtended) {
  return Exported(data, 0, [&](const TProcFileData& d) { return d.GetCompletedPart(withExtended); });
}
int TQor_ProcFileDataGetNrOfSeries(DataHandle data) {
  return Exported(
      data, 0, [](const TProcFileData& d) { return static_cast<int>(d.GetStructure().GetSeries().size()); });
}
int TQor_ProcFileDataGetNrOfExtendedSeries(DataHandle data) {
  return Exported(data, 0, [](const TProcFileData& d) { return d.GetStructure().GetNrOfExtendedSeries(); });
}

int TQor_ProcFileDataGetNrOfInksInGamutPart(DataHandle data, int series) {
  return OfSeries(data, series, 0, [=](const Grid& grid) { return grid.GetNrOfVariedInks(series); });
}
std::vector<int> TQor_ProcFileDataGetResolutions(DataHandle data, int series) {
  return OfSeries(data, series, std::vector<int>(), [=](const Grid& grid) {
    std::vector<int> counts;
    for (const auto& level : grid.GetSeries()[series].levels)
      counts.push_back(static_cast<int>(level.secondary.size()));
    return counts;
  });
}
int TQor_ProcFileDataGetSeriesStart(DataHandle data, int series) {
  return OfSeries(data, series, 0, [=](const Grid& grid) { return grid.GetSeriesStart(series); });
}
int TQor_ProcFileDataGetSeriesEnd(DataHandle data, int series) {
  return OfSeries(data, series, 0, [=](const Grid& grid) { return grid.GetSeriesEnd(series); });
}
const std::vector<int>* TQor_ProcFileDataGetpKey(DataHandle data, int series) {
  using Keys = const std::vector<int>*;
  return OfSeries(data, series, Keys(), [=](const Grid& grid) { return &grid.GetSeries()[series].keys; });
}

const double* TQor_ProcFileDataGetDeviceCoord(DataHandle data, int patch, int* count) {
  Write(count, 0);
  return OfPatch(data, patch, static_cast<const double*>(nullptr),
                 [=](const TOneMeasurement& m) { return Pointer(m.GetCoord(), count); });
}
const TOneMeasurement* TQor_ProcFileDataGetMeasurement(DataHandle data, int patch) {
  return OfPatch(data, patch, static_cast<const TOneMeasurement*>(nullptr),
                 [](const TOneMeasurement& m) { return &m; });
}
const TOneMeasurement* TQor_ProcFileDataGetWhiteMeasurement(DataHandle data) {
  return OfWhite(data, static_cast<const TOneMeasurement*>(nullptr),
                 [](const TOneMeasurement& m) { return &m; });
}
const double* TQor_ProcFileDataGetSpectrum(DataHandle data, int patch, int* count) {
  Write(count, 0);
  return OfPatch(data, patch, static_cast<const double*>(nullptr),
                 [=](const TOneMeasurement& m) { return Pointer(m.GetUniformSpectrum(), count); });
}
const double* TQor_ProcFileDataGetWhiteSpectrum(DataHandle data, int* count) {
  Write(count, 0);
  return OfWhite(data, static_cast<const double*>(nullptr),
                 [=](const TOneMeasurement& m) { return Pointer(m.GetUniformSpectrum(), count); });
}
int TQor_ProcFileDataGetMeasurement(DataHandle data, int patch, double* xyz) {
  return OfPatch(data, patch, -1, [&](const TOneMeasurement& m) { return ToXYZ(*data, m, xyz); });
}
int TQor_ProcFileDataGetWhite(DataHandle data, double* xyz) {
  return OfWhite(data, -1, [&](const TOneMeasurement& m) { return ToXYZ(*data, m, xyz); });
}

std::vector<std::shared_ptr<TOneMeasurement>> TQor_ProcGetSamples(LibraryHandle, ProcHandle proc) {
  std::vector<std::shared_ptr<TOneMeasurement>> samples;
  return Measured(proc, samples, [&](TProcData& p) {
    const DataHandle data = p.GetData();
    for (int patch = 0; data && patch < data->GetCompletedPart(true); ++patch)
      samples.push_back(data->GetMeasurement(patch)->Copy());
    return samples;
  });
}

// ---- single patches ----

bool TQor_SanityCheckOnDensitiesAndColor(LibraryHandle library, int gridSize,
                                         const std::vector<std::shared_ptr<TInk>>& inks,
                                         const std::vector<std::vector<std::uint8_t>>& patches,
                                         std::vector<std::uint8_t>& averages, std::uint8_t maxDeviation,
                                         const std::vector<double>& spectrum, double maxDeltaE,
                                         TQor::DifferenceFunction difference,
                                         const std::vector<int>& wavelengths) {
  return Guarded(false, [&] {
    const auto patch = SampledPatch::Make(patches, gridSize, inks.size());
    if (!patch) return false;
    averages = patch->GetAverage();
    if (!patch->IsEven(maxDeviation)) return false;
    return spectrum.empty() || Exported(library, false, [&](TLibrary& tree) {
             return PrintsColour(tree, inks, averages, MakeSpectrum(spectrum, wavelengths), maxDeltaE,
                                 difference);
           });
  });
}

// ---- highlights ----

std::pair<double, double> TQor_ProcGetBump(TProc* proc, const TQor::InkInfo& ink) {
  const std::pair<double, double> none(1, 1);
  return Guarded(none, [&] { return proc ? proc->GetBump(ink) : none; });
}

bool TQor_ProcSetBump(TProc* proc, const TQor::InkInfo& ink, double cutoff) {
  return Guarded(false, [&] { return proc && proc->SetBump(ink, cutoff); });
}

// ---- measured tables and averages ----

ProcHandle TQor_ProcNewImportCGATS(LibraryHandle library, const std::shared_ptr<TCgats>& table, bool isProof,
                                   const char* name, bool replace, std::vector<int>* sourceRows,
                                   std::string* error, const TQor::ProcInfo& info, TQor::InkSet inkSet) {
  if (library && !table) {
    Explain(error, "TQor_ProcNewImportCGATS lacks a table of measured colours.");
    return nullptr;
  }
  const bool isOpen = library && library->Get()->GetProcFac();
  if (!isOpen) Write(error, "Internal error.");
  return WithProcesses(isOpen ? library : nullptr, ProcHandle(), [&](TProcFac& f) {
    std::string reason;
    auto press = f.MakeProcFromCGATS({.tables = {table.get()},
                                      .inkSet = inkSet,
                                      .name = std::string(View(name)),
                                      .isProof = isProof,
                                      .replaces = replace,
                                      .info = info},
                                     sourceRows, &reason);
    Explain(error, reason);
    return press;
  });
}

ProcHandle TQor_ProcNewImportOrlend(LibraryHandle library, const std::vector<std::shared_ptr<TCgats>>& tables,
                                    TQor::InkSet inkSet, bool isProof, const char* name, bool replace,
                                    const TQor::ProcInfo& info) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) -> ProcHandle {
    TProcFac::Charts charts{.tables = {},
                            .inkSet = inkSet,
                            .columns = GetExtraInkChannelSubstitutions(inkSet),
                            .name = std::string(View(name)),
                            .isProof = isProof,
                            .replaces = replace,
                            .info = info};
    for (const auto& table : tables) charts.tables.push_back(table.get());
    const bool areWhole = !tables.empty() && std::ranges::count(tables, nullptr) == 0;
    if (!areWhole || charts.columns.size() != tables.size()) return nullptr;
    std::string reason;
    auto press = f.MakeProcFromCGATS(charts, nullptr, &reason);
    Explain(static_cast<std::string*>(nullptr), reason);
    return press;
  });
}

int TQor_ProcAverage(const std::vector<ProcHandle>& procs, const double* weights, const char* name) {
  if (procs.empty() || !weights || std::ranges::count(procs, nullptr) != 0) return Told(-1);
  return Exported(procs.front(), -1, [&](TProc& first) {
    return WithProcesses(*first.GetLibrary(), -1, [&](TProcFac& f) {
      return f.ProcAverage(procs, {weights, procs.size()}, View(name));
    });
  });
}
