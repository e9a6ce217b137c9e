#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/numeric/tetrab.h"
#include "refinement/refined_colour.h"

// What is printed all over a grid of inks, some of whose points were printed and corrected.
class PrintedPoints {
 public:
  using Levels = std::vector<std::uint8_t>;

  // Ink inks[i] has levels[i], which rise from 0 to 255. All `printed` inks may change.
  PrintedPoints(std::vector<int> inks, std::vector<Levels> levels, std::size_t printed);

  void Add(const RefinedColour& colour);  // which lies on a point
  // The other points follow from those around them. It needs one colour at least.
  void FillIn();
  md_tetrab MakeTable() const;  // over ink bytes

 private:
  struct Estimate;
  using AddLine = void (PrintedPoints::*)(std::size_t point, std::size_t input, Estimate& estimate) const;
  bool FillIn(AddLine add);
  void AddBetween(std::size_t point, std::size_t input, Estimate& estimate) const;
  void AddBeyond(std::size_t point, std::size_t input, Estimate& estimate) const;
  std::size_t GetLevel(std::size_t point, std::size_t input) const;
  std::vector<std::size_t> FindKnownLevels(std::size_t point, std::size_t input) const;
  const float* GetPrinted(std::size_t point, std::size_t input, std::size_t level) const;

  std::vector<int> inks_;
  std::vector<Levels> levels_;
  std::size_t outputs_;
  std::vector<std::size_t> steps_;  // from a point to the next one on each input; the last turns fastest
  std::vector<float> printed_;      // all inks of the first point, then of the second
  std::vector<bool> isKnown_;
};

// For images: the inputs of the table take inks in these levels, from 0 to 255.
void SetLevels(md_tetrab& table, std::span<const PrintedPoints::Levels> levels, const ImageCurves& curves);
