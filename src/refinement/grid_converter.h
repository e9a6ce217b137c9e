#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"
#include "platform/numeric/tetrab.h"
#include "refinement/refined_colour.h"

class TCgats;
struct ChartGrid;

// The inks of the colours, a row for each.
TCgats MakeChart(std::span<const RefinedColour> colours, std::span<const TQor::InkSetInk> inks = {});

// What the colours of a chart's series print, as a table over the inks that it varies, in the order of the
// inks. `colours` are the rows of the chart. Nothing when it would be too large.
std::optional<md_tetrab> MakeChartTable(const ChartGrid& chart, int series,
                                        std::span<const RefinedColour> colours, const ImageCurves& curves);

// For images: the inputs of the table take inks in these levels, from 0 to 255.
void SetLevels(md_tetrab& table, std::span<const std::vector<std::uint8_t>> levels,
               const ImageCurves& curves);

// Corrects all colours of three or four inks, by colours that make a whole chart.
class GridConverter : public LinkConverter {
 public:
  // Null for other inks, and without such a chart: all combinations of the first inks, from none to solid, at
  // several levels of the last one. Other colours beside them are left out.
  static std::shared_ptr<const GridConverter> Make(std::span<const RefinedColour> colours,
                                                   const ImageCurves& curves);

  int Convert(const LinkPixels& pixels) const override;

 private:
  explicit GridConverter(md_tetrab table) : table_(std::move(table)) {}

  const md_tetrab table_;
};
