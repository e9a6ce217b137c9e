#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "cgats/chart_grid.h"
#include "devicelink/link_pixels.h"
#include "platform/numeric/tetrab.h"
#include "refinement/refined_colour.h"

class TLibrary;

// Corrects all colours of many inks, by colours that make a chart of sections: in each of them three or four
// inks vary. Colours between the sections are mixed of them.
class SectionConverter : public LinkConverter {
 public:
  // Null without such a chart. Other colours beside it are left out. Without `inks` they have those of the
  // set in its order.
  static std::shared_ptr<const SectionConverter> Make(TLibrary& library, TQor::InkSet inkSet,
                                                      std::span<const TQor::InkSetInk> inks,
                                                      std::span<const RefinedColour> colours,
                                                      ImageCurves curves);

  // Which inks vary together.
  const TProcDataStructure& GetStructure() const { return chart_.grid; }

  // Joins the sections into one table, unless that would be too large.
  bool Prepare() const override;
  int Convert(const LinkPixels& pixels) const override;

 private:
  using Levels = std::vector<std::uint8_t>;
  struct Room;

  SectionConverter(ChartGrid chart, std::vector<md_tetrab> sections, ImageCurves curves);
  std::vector<Levels> CollectLevels() const;
  std::unique_ptr<md_tetrab> JoinSections() const;
  void ConvertSome(const LinkPixels& pixels, Room& room) const;
  void AddSection(std::size_t section, std::span<const double> weights, Room& room) const;

  const ChartGrid chart_;
  const std::vector<md_tetrab> sections_;  // over ink bytes, one for each series of the chart
  const ImageCurves curves_;
  mutable std::once_flag isPrepared_;
  mutable std::unique_ptr<const md_tetrab> joined_;  // over all inks; null without one
};
