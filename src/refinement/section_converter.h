#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "colourdb/patch_grid.h"
#include "devicelink/link_pixels.h"
#include "platform/numeric/tetrab.h"
#include "refinement/correction_sections.h"

// Corrects all colours of a press, by those that were refined. Colours of more than four inks, which lie
// between the sections that were printed, are mixed of them.
class SectionConverter : public LinkConverter {
 public:
  // Null, and people are told why, when the colours make no chart that serves for all others.
  static std::shared_ptr<const SectionConverter> Make(const RefinedColours& refined, ImageCurves curves);

  // Whether other colours alone decide what is printed for one that lies beside all levels: those around it,
  // or several sections.
  bool IsSettled(std::span<const std::uint8_t> inks) const;

  // Joins the sections into one table, unless that would be too large.
  bool Prepare() const override;
  int Convert(const LinkPixels& pixels) const override;

 private:
  struct Room;

  SectionConverter(std::vector<CorrectionSection> sections, ImageCurves curves);
  std::unique_ptr<md_tetrab> JoinSections() const;
  void ConvertSome(const LinkPixels& pixels, Room& room) const;
  void AddSection(std::size_t section, std::span<const double> weights, Room& room) const;

  const std::vector<CorrectionSection> sections_;
  const TProcDataStructure structure_;  // with a series for each section
  const ImageCurves curves_;
  mutable std::once_flag isPrepared_;
  mutable std::unique_ptr<const md_tetrab> joined_;  // over all inks; null without one
};
