#pragma once

#include <array>
#include <cstdint>
#include <memory>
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
  // Null without such a chart. Other colours beside it are left out.
  static std::shared_ptr<const SectionConverter> Make(TLibrary& library, TQor::InkSet inkSet,
                                                      std::span<const RefinedColour> colours,
                                                      ImageCurves curves);

  // Which inks vary together.
  const TProcDataStructure& GetStructure() const { return chart_.grid; }

  int Convert(const LinkPixels& pixels) const override;

 private:
  static constexpr std::size_t kMostPixels = 1024;
  using Planes = std::vector<std::array<std::uint8_t, kMostPixels>>;
  using Pixels = std::vector<std::uint16_t>;  // by number
  struct Room;

  SectionConverter(ChartGrid chart, std::vector<md_tetrab> sections, ImageCurves curves);
  void ConvertSome(const LinkPixels& pixels, Room& room) const;
  void Correct(std::size_t section, const Planes& source, const Pixels& pixels, Room& room) const;
  void MixSections(Room& room) const;

  const ChartGrid chart_;
  const std::vector<md_tetrab> sections_;  // over ink bytes, one for each series of the chart
  const ImageCurves curves_;
};
