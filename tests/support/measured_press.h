/*
 * Turns a simulated Press into the measured data that a process is built from. A layout says which
 * channels take part in each series and at which levels. MeasureChart prints every patch of that
 * layout, the bare paper first, and stores the spectra; MakeMeasuredPress joins them with a header
 * that names the same inks. The letters in a layout have to stand in the channel order of the
 * press that prints it.
 */
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "measured/tprocfiledata.h"
#include "process/proc_header.h"
#include "support/press.h"

// Charts of grids, and what an instrument reads when a press has printed them.

using Grid = TProcDataStructure;
using Levels = std::vector<double>;

// Of four of the inks of a press, by their letters: black comes last.
inline Grid::Series SeriesOf(std::string_view press, std::string_view inks, const Levels& black,
                             const Levels& colours) {
  // Keys follow the channels of the press, not the order in `inks`. For "cmykog" and "omyk", c and
  // g are absent, m, y and o get 1, 2 and 3, and k, the last letter of `inks`, is the primary.
  Grid::Series series;
  int next = 1;
  for (const char ink : press)
    series.keys.push_back(inks.find(ink) == std::string_view::npos ? int{Grid::kAbsent}
                          : ink == inks.back()                     ? int{Grid::kPrimary}
                                                                   : next++);
  for (const double level : black) series.levels.push_back({level, colours});
  return series;
}

inline TProcFileData::Layout LayoutOf(TQor::InkSet set, std::vector<Grid::Series> series) {
  // Black has to be the fourth ink of the set, since kInk is fixed at 3; the strings given to
  // SeriesOf below keep to that.
  const int inks = GetNrInksInInkSet(set);
  return {.grid = Grid::Make(inks, std::move(series)).value(), .inks = GetInksInInkSet(set), .kInk = 3};
}

// Device values, from bare paper at 1 down to solid at 0.
inline const Levels kFiveLevels{1, 0.75, 0.5, 0.25, 0}, kSixLevels{1, 0.8, 0.6, 0.4, 0.2, 0};

// Five levels of black times 6^3.
inline TProcFileData::Layout FourInks() {
  return LayoutOf(TQor::InkSet::CMYK, {SeriesOf("cmyk", "cmyk", kFiveLevels, kSixLevels)});
}

// Orange and green, each in the place of its complement.
inline TProcFileData::Layout SixInks() {
  // One series for each group of four inks, so orange never meets cyan, nor green magenta, nor
  // orange green.
  std::vector<Grid::Series> series;
  for (const char* const inks : {"cmyk", "omyk", "cgyk"})
    series.push_back(SeriesOf("cmykog", inks, kFiveLevels, kFiveLevels));
  return LayoutOf(TQor::InkSet::CMYKOG, std::move(series));
}

// Violet, too.
inline TProcFileData::Layout SevenInks(const Levels& black = kFiveLevels,
                                       const Levels& colours = kFiveLevels) {
  std::vector<Grid::Series> series;
  for (const char* const inks : {"cmyk", "omyk", "cgyk", "cmvk"})
    series.push_back(SeriesOf("cmykogv", inks, black, colours));
  return LayoutOf(TQor::InkSet::CMYKOGV, std::move(series));
}

inline std::unique_ptr<TOneMeasurement> MeasurePatch(const Press& press, std::span<const double> device) {
  return std::make_unique<TReflectionSpectrum>(TSpectrum(press.Print(device)), TMeasGeom(0), device);
}

// The whole chart.
inline std::shared_ptr<TProcFileData> MeasureChart(std::shared_ptr<TLibrary> library,
                                                   TProcFileData::Layout layout, const Press& press) {
  auto data = std::make_shared<TProcFileData>(std::move(library), std::move(layout));
  // One flat list, with as many values for each patch as there are inks.
  const std::vector<double> patches = data->GetStructure().GeneratePatches();
  const int inks = data->GetNrOfInks();
  data->SetWhite(*MeasurePatch(press, std::vector(inks, 1.0)));
  for (std::size_t i = 0; i < patches.size(); i += inks)
    data->SetMeasurement(-1, {}, *MeasurePatch(press, std::span(patches).subspan(i, inks)));
  return data;
}

// What is known of the press then.
template <class Kind>
std::shared_ptr<Kind> MakeMeasuredPress(std::shared_ptr<TLibrary> library, TProcFileData::Layout layout,
                                        const Press& press, std::string name = {}) {
  // The header takes its inks from the layout first, because the layout is moved into the chart at
  // the end.
  ProcHeader header = MakeHeaderOfKind("print");
  header.name = std::move(name);
  header.kInk = layout.kInk;
  for (const auto& ink : layout.inks) header.inks.push_back({ink.GetInkName(), ink.GetBookName()});
  return std::make_shared<Kind>(std::move(header),
                                MeasureChart(std::move(library), std::move(layout), press));
}
