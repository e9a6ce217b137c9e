/*
 * Picks the reference charts that suit an ink set and loads them from the library. Ramp charts are
 * named by the count of inks and total ink charts are listed by ink set, while the overprint chart
 * is merged from several sources for one group of inks. The loading functions return null on
 * failure, so their callers must test the result.
 */
#include "inklimit/reference_charts.h"

#include <algorithm>
#include <array>
#include <boost/filesystem/operations.hpp>

#include "cgats/merge.h"
#include "inklimit/inklimit_log.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"

using TQor::InkSet;

namespace {

// By standardised ink set.
const auto& kTotalInkCharts = *new std::vector<std::pair<InkSet, std::vector<std::string>>>{
    {InkSet::CMYK, {"TIL_vis"}},
    {InkSet::CMYKR, {"TIL5o_vis"}},
    {InkSet::CMYKRG, {"TIL6og_vis_200", "TIL6og_vis_400"}},
    {InkSet::CMYKRB, {"TIL6ov_vis"}},
    {InkSet::CMYKRGB, {"TIL7ogv_vis"}}};

// On no black, on 60 % and on solid black; each of four inks.
constexpr std::array kOverprintSources{"TIL_0_0_4", "TIL_0_60_4", "TIL_0_100_4"};

}  // namespace

bool CanLimitInks(InkSet inkSet) {
  constexpr std::size_t kMostInks = 8;
  const std::string inks = GetInkAbbreviationsInInkSet(inkSet);
  // The length of the text serves as the count of inks, one letter for each.
  return inks.starts_with("cmyk") && inks.size() <= kMostInks;
}

ReferenceChart LoadReferenceChart(const TLibrary& library, const std::string& name) {
  auto chart =
      std::make_shared<TCgats>(library.GetPath("inklimit.reference", name, "ref", "r", FileName::encoded));
  // A failed load shows in the error code of the chart, and is turned into null here.
  return chart->GetErrorCode() == 0 ? chart : nullptr;
}

ReferenceChart LoadRampChart(const TLibrary& library, InkSet inkSet, RampChart kind) {
  const std::string inks = std::to_string(GetNrInksInInkSet(inkSet));
  // For six inks the names are LIN_6, SIL_6 and SIL_6_vis.
  if (kind == RampChart::tones) return LoadReferenceChart(library, "LIN_" + inks);
  return LoadReferenceChart(library, "SIL_" + inks + (kind == RampChart::singleInksForVisual ? "_vis" : ""));
}

std::vector<std::vector<int>> GetOverprintGroups(InkSet inkSet) {
  return GetExtraInkChannelSubstitutions(inkSet);
}

ReferenceChart LoadOverprintChart(const TLibrary& library, const std::vector<int>& group) {
  ILLogMessage(4, "TInkLimit::LoadCgatsStep3");
  std::vector<std::shared_ptr<TCgats>> parts;
  int columns = 0, rows = 0;
  for (const char* const name : kOverprintSources) {
    const TCgats source(library.GetPath("inklimit.reference", name, "ref", "r", FileName::encoded));
    const auto& part = parts.emplace_back(std::make_shared<TCgats>(source, group, 0.0));
    if (part->GetErrorCode() != 0) {
      ILLogError("Error in TInkLimit::LoadCgatsStep3 - cgats error: %s", part->GetErrorText());
      return nullptr;
    }
    // The parts count as stacked: three parts of 20 columns and 10 rows make 20 columns and 30
    // rows.
    columns = std::max(columns, part->GetNrOfCols());
    rows += part->GetNrOfRows();
  }
  const auto chart = MergeTables(parts, InkSet::Unknown).table;
  if (!chart) {
    ILLogError("Error in TInkLimit::LoadCgatsStep3 - cgats merge");
    return nullptr;
  }
  // Rows and columns change places in the layout: 20 columns and 30 rows are entered as 30 columns
  // and 20 rows.
  chart->AddLayoutInfo({.columns = rows, .rows = columns, .int3 = 1, .int4 = 1, .real7 = -1, .real8 = -1});
  return chart;
}

std::vector<std::string> GetTotalInkCharts(InkSet inkSet) {
  // The table holds standardised ink sets, so the given one is standardised before the search. One
  // that isn't listed gives an empty list, not an error.
  const auto found = std::ranges::find(kTotalInkCharts, StandardizeInkSetNumber(inkSet),
                                       &std::pair<InkSet, std::vector<std::string>>::first);
  return found == kTotalInkCharts.end() ? std::vector<std::string>() : found->second;
}
