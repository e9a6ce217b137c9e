#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"
#include "platform/numeric/tetrad.h"
#include "refinement/corrected_cells.h"
#include "refinement/refined_colour.h"

// The colour itself or, where it lies between the levels of the grid that takes corrections, the levels
// around it. Between their printed inks lie those of the colour.
struct CorrectedCorner {
  std::vector<std::int32_t> levels;  // of each ink
  std::vector<double> printed;       // ink bytes, which may lie beyond solid and none
};
std::vector<CorrectedCorner> CorrectCorners(const RefinedColour& colour);

// Corrects single colours, and with them those that are a few bytes away. All others stay as they are.
class LocalConverter : public LinkConverter {
 public:
  // Null for more inks than a grid over them can number.
  static std::shared_ptr<const LocalConverter> Make(std::span<const RefinedColour> colours,
                                                    ImageCurves curves);

  int Convert(const LinkPixels& pixels) const override;

 private:
  struct Room;

  LocalConverter(std::unique_ptr<md_tetrad> table, CorrectedCells cells, ImageCurves curves);
  void ConvertSome(const LinkPixels& pixels, Room& room) const;

  const std::unique_ptr<const md_tetrad> table_;  // over ink bytes
  const CorrectedCells cells_;                    // around its written vertices
  const ImageCurves curves_;
  const std::optional<std::uint8_t> flip_;  // when curves_.in only flips bits
  struct Others {
    ByteCurve curve;
    bool isPlain;  // bytes stay as they are
  };
  std::vector<Others> others_;  // what becomes of each ink where no colour is corrected
};
