#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "tqor/inkinfo.h"
#include "tqor/inkset.h"
#include "tqor/library.h"

// Tables of measured patches, as CGATS.17 files hold them: how much of each ink was printed, and the Lab,
// the XYZ or the spectrum that was measured. Without Lab, XYZ count as the Lab that they have in their light.
// Lab of another light than D50 for 2 degrees counts as if it were of that, which a warning tells; where
// there are spectra, too, they tell the Lab instead.
//
// To make a press of a chart, see TQor_ProcNewImportCGATS in measured.h, which tells what charts will do.
//
// The inks of the columns, which may stand in any order, are named
//   by fields like CMYKOG_O: behind "_" the letter of the ink, before it those of all, beginning with CMY;
//     K is black, and R, O, G, B and V are red, orange, green, blue and violet;
//   by colorants, the keywords TQOR_COLORANT_1 and so on under TQOR_COLORANTS "custom": "Cyan", "Magenta",
//     "Yellow", "Black", "Red", "Orange", "Green", "Blue", "Violet", or "book/ink" for any other.
// Fields like 6CLR_1, and SPOT_1 beside those with letters, only count them. Then they are the inks of the
// table's ink set, as the colours of the solids tell them apart; four that are only counted are CMYK.
//
// A text for people goes to `error` when a function fails, unless that is null; otherwise it stays as it was.
// Texts and paths are UTF-8. No function changes a table that it is given. Tables are used by one thread at a
// time.

class TCgats;
class TInk;

// ---- files ----

// The first table of the file; empty when it can't be read or has none.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSOpen(const char* path, std::string* error = nullptr);
// 0, or 1 for a failure.
TQOR_EXPORT int TQor_CGATSSave(const std::shared_ptr<TCgats>& table, const char* path,
                               std::string* error = nullptr);
// Lets go of the table, which is freed with its last holder.
TQOR_EXPORT void TQor_CGATSKill(std::shared_ptr<TCgats>& table);

// ---- what a table holds; empty lists for what it lacks ----

// Also 1 for a failure, which only `error` tells from a table of one sample.
TQOR_EXPORT int TQor_CGATSGetNrSamples(const std::shared_ptr<TCgats>& table, std::string* error = nullptr);
// 0, or 1 for a failure.
TQOR_EXPORT int TQor_CGATSGetInkSetNumber(const std::shared_ptr<TCgats>& table, TQor::InkSet& inkSet,
                                          std::string* error = nullptr);
// The inks of the library that the columns have, an empty one for each that it lacks; without names or an ink
// set, inks of the colours of the solids. Four unnamed inks are CMYK, unless the table's own ink set is asked
// for.
TQOR_EXPORT std::vector<std::shared_ptr<TInk>> TQor_CGATSGetInks(std::shared_ptr<TQorLibrary> library,
                                                                 const std::shared_ptr<TCgats>& table,
                                                                 bool ownInkSet = false);
// For each sample its device values, from 1.0 for no ink to 0.0 for solid.
TQOR_EXPORT std::vector<std::vector<double>> TQor_CGATSGetSampleList(const std::shared_ptr<TCgats>& table);
TQOR_EXPORT std::vector<std::vector<double>> TQor_CGATSGetLabList(const std::shared_ptr<TCgats>& table);
TQOR_EXPORT std::vector<std::string> TQor_CGATSGetSampleNames(const std::shared_ptr<TCgats>& table);
// Reflectance from 0 to 1; the wavelengths in nm, unless null.
TQOR_EXPORT std::vector<std::vector<double>> TQor_CGATSGetSpectra(const std::shared_ptr<TCgats>& table,
                                                                  std::vector<double>* wavelengths = nullptr);

// ---- new tables (an empty one after a failure) ----
// Where tables name the same inks, their columns may stand in any order. Otherwise they are taken as they
// come.

// All samples so many times over.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSDuplicate(std::shared_ptr<TQorLibrary> library,
                                                        const std::shared_ptr<TCgats>& table, int count,
                                                        std::string* error = nullptr);
// The colours of a CIO or CSV file that are known by amounts of ink, with their names. Those in processes
// that the library lacks are left out. 101 percent in a CSV file stand for amounts that were not given, and
// come as such into the table.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSNewFromCIO(std::shared_ptr<TQorLibrary> library,
                                                         const char* path, std::string* error = nullptr);
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSNewFromCSV(const char* path, std::string* error = nullptr);
// Spot colours. Each list has one entry for each sample or is empty; of the device values `full` is solid and
// `none` no ink.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSNewSpot(std::shared_ptr<TQorLibrary> library, double full,
                                                      double none, const std::vector<TQor::InkInfo>& inks,
                                                      const std::vector<std::vector<double>>& device,
                                                      const std::vector<std::vector<double>>& lab,
                                                      const std::vector<std::vector<double>>& xyz = {},
                                                      const std::vector<std::vector<double>>& spectra = {},
                                                      const std::vector<double>& wavelengths = {});

// The samples of one table after the other. The tables have the same number of inks; Lab, XYZ and spectra
// stay when all have them, spectra of the same wavelengths. An unknown ink set means that of the first table.
// Spectra alone, of different wavelengths, cannot be merged.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSMerge(const std::vector<std::shared_ptr<TCgats>>& tables,
                                                    std::string* error = nullptr,
                                                    TQor::InkSet inkSet = TQor::InkSet::Unknown);
// Without the samples whose device values an earlier one has.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSRemoveDuplicates(const std::shared_ptr<TCgats>& table,
                                                               std::string* error = nullptr);
// For each sample of the first table those of the second with exactly its device values.
TQOR_EXPORT std::vector<std::set<int>> TQor_CGATSCreateMapping(const std::shared_ptr<TCgats>& first,
                                                               const std::shared_ptr<TCgats>& second,
                                                               std::string* error = nullptr);
// The samples that print no other inks than these, and only their device values.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CgatsGetSubSpace(const std::shared_ptr<TCgats>& table,
                                                          std::vector<unsigned> inks);

// For each sample of the reference the first one of the source that differs by less than 0.09 percent in each
// ink. An empty table when one is missing.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSResample(const std::shared_ptr<TCgats>& source,
                                                       const std::shared_ptr<TCgats>& reference,
                                                       std::string* error = nullptr);
// The grids of a chart with less than `limit` patches, or just as many. Patches that stand in several grids
// can be counted and listed once. An empty table for a chart without a grid, which needs all its patches.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSDownSample(std::shared_ptr<TQorLibrary> library,
                                                         const std::shared_ptr<TCgats>& table, int limit,
                                                         int withoutRepeats);
// A press of the library in the place of a table.
struct TResamplingReference {
  std::string processName{};
  std::vector<std::uint32_t>
      channelMap{};  // for each ink of the patches its place among those of the process
};
// Tables of different charts for one chart, that of the table with the most samples: what presses made of the
// tables print there, or those of `references`. One table comes back as it is. `average` and `colours`,
// unless null, receive the mean Lab of each patch, and for each table the Lab of each patch (no tables).
TQOR_EXPORT std::vector<std::shared_ptr<TCgats>> TQor_CGATSResampleToHighestSampling(
    std::shared_ptr<TQorLibrary> library, const std::vector<std::shared_ptr<TCgats>>& tables,
    std::vector<std::vector<double>>* average = nullptr,
    std::vector<std::vector<std::vector<double>>>* colours = nullptr,
    const std::vector<TResamplingReference>& references = {});
// How far each of the tables is from the mean of all on such a chart, as the mean difference of colours by
// CIE 1976 (no values).
TQOR_EXPORT std::vector<double> TQor_CGATSAverageAndCompare(
    std::shared_ptr<TQorLibrary> library, const std::vector<std::shared_ptr<TCgats>>& tables);
// A chart of CMYK with all combinations of the values that cyan, magenta and yellow have at each level of
// black. All measured patches together tell the colours of those that weren't printed, also beyond the most
// ink that was. The given table when none is missing.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSExtendToRegularGrid(std::shared_ptr<TQorLibrary> library,
                                                                  const std::shared_ptr<TCgats>& table);
// The mean of several measurements of the same patches in the same order.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSAverage(std::shared_ptr<TQorLibrary> library,
                                                      const std::vector<std::shared_ptr<TCgats>>& tables);
// Whether two tables have the same patches in the same order; 0.01 allows for one percent of ink.
TQOR_EXPORT bool TQor_CGATSCompareSamples(const std::shared_ptr<TCgats>& first,
                                          const std::shared_ptr<TCgats>& second, double tolerance);
// As if printed on another paper, whose Lab the first three values are. The darkest colour stays.
TQOR_EXPORT std::shared_ptr<TCgats> TQorCGatsApplySCCACorrection(std::shared_ptr<TQorLibrary> library,
                                                                 const std::shared_ptr<TCgats>& table,
                                                                 const std::vector<double>& paper);
// In an order that looks random and is always the same for so many samples. `positions`, unless null, tells
// where each sample went.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSScrambledCopy(const std::shared_ptr<TCgats>& table,
                                                            std::string* error = nullptr,
                                                            std::vector<std::int32_t>* positions = nullptr);

// ---- extended gamuts ----

// A chart of CMYK for an ink set with extra inks: as it is, and once with each extra ink in the place of the
// ink opposite.
TQOR_EXPORT std::shared_ptr<TCgats> TQor_CGATSCMYKToOrlend(const std::shared_ptr<TCgats>& table,
                                                           TQor::InkSet inkSet);
// The other way: a table for each four inks that print together, with the samples that print no other ink.
// Cyan, magenta, yellow and black come first, then the same with each extra ink, in the order in which
// TQor_ProcNewImportOrlend takes them. Those of which no press can be made can be left out.
TQOR_EXPORT std::vector<std::shared_ptr<TCgats>> TQor_CGATSSplitIntoOrlendSections(
    std::shared_ptr<TQorLibrary> library, const std::shared_ptr<TCgats>& table, bool onlyCharts);
