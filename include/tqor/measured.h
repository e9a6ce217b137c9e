#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "tqor/colour.h"
#include "tqor/inkinfo.h"
#include "tqor/library.h"
#include "tqor/procinfo.h"

// Presses that are measured: a run through a chart, patch by patch, and what was measured.
//
// Device values are 1.0 for no ink and 0.0 for solid. A chart has series of patches. Each prints some of the
// inks, for which it has a list of keys, one for each ink: 0 for the primary ink, mostly black, 1 and more
// for the others, -1 for an ink that it does not print, and -2 for one that is always solid. At each level of
// the primary ink, the others have levels of their own. Levels fall from 1.0. The patches of a series stand
// in order from the last level of the primary ink to the first, within that with the lowest ink changing
// fastest, from the last level to the first.
//
// For an empty process or measurements, and a wrong number, the answer is in brackets.

class TCgats;
class TInk;
class TProc;
class TProcFileData;

// ---- measuring ----
//
// A run begins with TQor_ProcDataNew. Then the host measures whatever TQor_ProcGetNextSampToMeas asks for,
// and hands it over, until TQor_ProcMeasAllSampsSet. TQor_ProcMeasSave can be called at any time; a run goes
// on after it, also in another program.

// Over a process that the library lists, whose inks and black ink it takes. Kind 13 has a single series of
// all inks, whose keys are known; any other has the given keys. All numbers stand one after the other: keys
// by series, the count of primary levels of each series, these levels, the count of other levels at each of
// them, and these levels. `wavelengths` are those of the instrument, `count` in number; null for 380 to 730
// nm in steps of 10.
//
// With `load` the run goes on with what was saved of the same chart: `next` is the entry to go on with, or
// negative to measure what is missing. The library has the former process until the new one is saved. Empty
// for an unknown name, another chart, and over a complete process of another kind.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcDataNew(std::shared_ptr<TQorLibrary> library, const char* name,
                                                    int kind, int series, const int* keys,
                                                    const int* primaryCounts, const double* primaryLevels,
                                                    const int* secondaryCounts, const double* secondaryLevels,
                                                    int count = 0, const int* wavelengths = nullptr,
                                                    const TQor::ProcInfo& info = {}, bool load = false,
                                                    int next = 0);
// The entry to measure: 0 for the paper, 1 for the first patch. Behind the last one when all are there (-1).
TQOR_EXPORT int TQor_ProcGetNextSampToMeas(std::shared_ptr<TProc> proc);
// Sets the paper, or any entry; `device` may be null when the measurement tells its device values. 0, or 1
// for a measurement without the spectrum that is needed, or with one in percent (-1).
TQOR_EXPORT int TQor_ProcMeasSetRef(std::shared_ptr<TProc> proc, const TOneMeasurement* measurement);
TQOR_EXPORT int TQor_ProcMeasSetSamp(std::shared_ptr<TProc> proc, int entry, const double* device,
                                     const TOneMeasurement* measurement);
// Whether none is missing: 1 or 0 (0).
TQOR_EXPORT int TQor_ProcMeasAllSampsSet(std::shared_ptr<TProc> proc);
// Into the library, as TQor_ProcSave does (-1).
TQOR_EXPORT int TQor_ProcMeasSave(std::shared_ptr<TProc> proc, const char* name, int overwrite = 0);
// Writes the device values of all entries, one after the other: as many as TQor_ProcGetNextSampToMeas tells
// times the number of inks. 0, or 1 while some are missing (1).
TQOR_EXPORT int TQor_ProcGetSampList(std::shared_ptr<TProc> proc, double* device);

// Cyan, magenta, yellow and black of a press that has more inks, as a press of its own with another name. It
// is in the library once it is saved. Empty for a press of fewer inks.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcNewCMYKFromMC(std::shared_ptr<TQorLibrary> library,
                                                          const char* name);

// ---- what was measured ----

// From the stream of a file; of a chart without measurements, for Labs; of a process. Empty when that fails.
TQOR_EXPORT std::shared_ptr<const TProcFileData> TQor_ProcFileDataNew(std::shared_ptr<TQorLibrary> library,
                                                                      const char* path);
// For each series its keys, its primary levels, and the other levels at each of them.
TQOR_EXPORT std::shared_ptr<const TProcFileData> TQor_ProcFileDataNew(
    std::shared_ptr<TQorLibrary> library, TQor::InkSet inkSet, const std::vector<std::vector<int>>& keys,
    const std::vector<std::vector<double>>& primaryLevels,
    const std::vector<std::vector<std::vector<double>>>& secondaryLevels);
TQOR_EXPORT std::shared_ptr<const TProcFileData> TQor_ProcFileDataDBNew(std::shared_ptr<TQorLibrary> library,
                                                                        const char* name);
TQOR_EXPORT std::shared_ptr<const TProcFileData> TQor_ProcGetProcFileDataCopy(std::shared_ptr<TProc> proc);
// Puts such lists one after the other, as TQor_ProcDataNew takes them.
TQOR_EXPORT void TQor_ProcFileDataSeriesStructureToList(
    const std::vector<std::vector<int>>& keys, const std::vector<std::vector<double>>& primaryLevels,
    const std::vector<std::vector<std::vector<double>>>& secondaryLevels, std::vector<int>& keyList,
    std::vector<int>& primaryCounts, std::vector<double>& primaryList, std::vector<int>& secondaryCounts,
    std::vector<double>& secondaryList);

// Behind the measured series stand extended ones, which are made of them once the chart is complete.
TQOR_EXPORT int TQor_ProcFileDataGetCompletedPart(std::shared_ptr<const TProcFileData> data,
                                                  bool withExtended);                       // patches (0)
TQOR_EXPORT int TQor_ProcFileDataGetNrOfSeries(std::shared_ptr<const TProcFileData> data);  // (0)
TQOR_EXPORT int TQor_ProcFileDataGetNrOfExtendedSeries(std::shared_ptr<const TProcFileData> data);  // (0)
TQOR_EXPORT int TQor_ProcFileDataGetNrOfInksInGamutPart(std::shared_ptr<const TProcFileData> data,
                                                        int series);  // (0)
// How many levels there are at each level of the primary ink (none).
TQOR_EXPORT std::vector<int> TQor_ProcFileDataGetResolutions(std::shared_ptr<const TProcFileData> data,
                                                             int series);
// Its first patch, and that behind its last (0).
TQOR_EXPORT int TQor_ProcFileDataGetSeriesStart(std::shared_ptr<const TProcFileData> data, int series);
TQOR_EXPORT int TQor_ProcFileDataGetSeriesEnd(std::shared_ptr<const TProcFileData> data, int series);
// What is pointed to belongs to the measurements (null).
TQOR_EXPORT const std::vector<int>* TQor_ProcFileDataGetpKey(std::shared_ptr<const TProcFileData> data,
                                                             int series);
TQOR_EXPORT const double* TQor_ProcFileDataGetDeviceCoord(std::shared_ptr<const TProcFileData> data,
                                                          int patch, int* count);
TQOR_EXPORT const TOneMeasurement* TQor_ProcFileDataGetMeasurement(std::shared_ptr<const TProcFileData> data,
                                                                   int patch);
TQOR_EXPORT const TOneMeasurement* TQor_ProcFileDataGetWhiteMeasurement(
    std::shared_ptr<const TProcFileData> data);
TQOR_EXPORT const double* TQor_ProcFileDataGetSpectrum(std::shared_ptr<const TProcFileData> data, int patch,
                                                       int* count);
TQOR_EXPORT const double* TQor_ProcFileDataGetWhiteSpectrum(std::shared_ptr<const TProcFileData> data,
                                                            int* count);
// Under the library's defaults; 0 (-1).
TQOR_EXPORT int TQor_ProcFileDataGetMeasurement(std::shared_ptr<const TProcFileData> data, int patch,
                                                double* xyz);
TQOR_EXPORT int TQor_ProcFileDataGetWhite(std::shared_ptr<const TProcFileData> data, double* xyz);

// All measured patches, and the extended ones (none).
TQOR_EXPORT std::vector<std::shared_ptr<TOneMeasurement>> TQor_ProcGetSamples(
    std::shared_ptr<TQorLibrary> library, std::shared_ptr<TProc> proc);

// ---- single patches ----

// Whether a patch of these inks is fit to be measured. It was sampled as a square of so many rows, with a
// byte for each ink, 255 for solid; what lies outside the circle in that square does not count. `averages`
// gets the mean of the others, from which none may differ by more than `maxDeviation`. With a spectrum the
// inks must print its colour, too, within the difference; without wavelengths it has 36 values, from 380 to
// 730 nm. False for whatever has the wrong size, and for a spectrum that is none.
TQOR_EXPORT bool TQor_SanityCheckOnDensitiesAndColor(
    std::shared_ptr<TQorLibrary> library, int gridSize, const std::vector<std::shared_ptr<TInk>>& inks,
    const std::vector<std::vector<std::uint8_t>>& patches, std::vector<std::uint8_t>& averages,
    std::uint8_t maxDeviation, const std::vector<double>& spectrum, double maxDeltaE,
    TQor::DifferenceFunction difference, const std::vector<int>& wavelengths);

// ---- highlights ----

// Up to which device value an ink prints, and its lightest measured level. Both are 1 for an ink that prints
// no lighter than it was measured, and for a process that is not measured.
TQOR_EXPORT std::pair<double, double> TQor_ProcGetBump(TProc* proc, const TQor::InkInfo& ink);
TQOR_EXPORT bool TQor_ProcSetBump(TProc* proc, const TQor::InkInfo& ink, double cutoff);  // (false)

// ---- measured tables and averages ----

// A saved press of a table. Any chart will do that has the paper, each ink alone, tints of it, and many
// patches of inks that print together; a whole grid of them is kept as it is. Repeated patches count by their
// mean. `sourceRows` gets the row of each patch of the press, -1 for one that was computed from those around
// it. `error` tells why the answer is empty, or else which rows were left out, since all patches around
// contradict them, which inks print nothing or have no tints, and in which other light the colours were
// measured. Both may be null.
//
// A chart that was printed through an ink limitation needs its name in the library as `inklimit` of `info`,
// or it may look misread. The press then stands for both: pages that are separated for it go through the ink
// limitation, too.
//
// The press has the inks that the columns name, as cgats.h tells: three colours; or black and three colours;
// or cyan, magenta, yellow, black, and one each of red or orange, green, and blue or violet, or other inks of
// such hues. `inkSet` counts for columns without names, unless the colours of their solids contradict it.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcNewImportCGATS(
    std::shared_ptr<TQorLibrary> library, const std::shared_ptr<TCgats>& table, bool isProof,
    const char* name, bool replace = false, std::vector<int>* sourceRows = nullptr,
    std::string* error = nullptr, const TQor::ProcInfo& info = {}, TQor::InkSet inkSet = TQor::InkSet::CMYK);
// The same for a set of many inks, with one table for each group of four that it separates into: the first
// four, and then each extra ink with three of them, in its order.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcNewImportOrlend(
    std::shared_ptr<TQorLibrary> library, const std::vector<std::shared_ptr<TCgats>>& tables,
    TQor::InkSet inkSet, bool isProof, const char* name, bool replace = false,
    const TQor::ProcInfo& info = {});
// The weighted mean of presses with the same chart, saved under a name that is free; 0 (-1).
TQOR_EXPORT int TQor_ProcAverage(const std::vector<std::shared_ptr<TProc>>& procs, const double* weights,
                                 const char* name);
