#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "platform/numeric/tetrab.h"
#include "refinement/refined_colour.h"

// What is printed all over a grid of inks, some of whose points were printed and corrected.
class PrintedPoints {
 public:
  using Levels = std::vector<std::uint8_t>;

  // An ink without levels stays as `held` has it; the others take theirs, which rise from 0 to 255.
  PrintedPoints(std::vector<std::uint8_t> held, std::vector<Levels> levels);

  const std::vector<Levels>& GetLevels() const { return levels_; }  // of the inks that have some

  // A colour that lies on a point is printed there as it was refined; others are left out.
  void Add(const RefinedColour& colour);
  bool AreAllKnown() const;
  // Of a colour that lies anywhere on the grid.
  bool AreAllKnownAround(std::span<const std::uint8_t> inks) const;
  // Tells the other points whose inks are asked for, by refined colours that lie anywhere. Between points of
  // a chart, which is given by its levels of each ink with levels, it goes evenly from what is printed at one
  // to what is printed at the next: neighbours may be corrected by quite other inks.
  using Choice = std::function<bool(std::span<const std::uint8_t> inks)>;
  void FillIn(std::span<const RefinedColour> colours, std::span<const Levels> ofChart, const Choice& isAsked);
  // Where a press prints a solid ink too light, other inks stand in for what it can't print more of. Colours
  // with a little less of it just get more: they change as at the last level that was printed before, which
  // is given for each ink with levels.
  void GoOnBelowSolids(const Levels& lastLevels);

  md_tetrab MakeTable() const;  // over ink bytes

 private:
  void SpreadBetween(std::span<const Levels> ofChart, std::span<float> values) const;
  void GoOnFrom(std::uint8_t last, std::size_t point, std::size_t input);
  std::size_t GetLevel(std::size_t point, std::size_t input) const;

  std::vector<std::uint8_t> held_;
  std::vector<int> inks_;  // that have levels
  std::vector<Levels> levels_;
  std::vector<std::size_t> steps_;     // from a point to the next one on each input; the last turns fastest
  std::vector<std::uint8_t> printed_;  // all inks of the first point, then of the second
  std::vector<bool> isKnown_;
};

// For images: the inputs of the table take inks in these levels, from 0 to 255.
void SetLevels(md_tetrab& table, std::span<const PrintedPoints::Levels> levels, const ImageCurves& curves);
