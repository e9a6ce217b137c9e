#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/numeric/tetrab.h"
#include "refinement/refined_colour.h"

// A grid on which the corrections of single colours become those of all others.
struct CorrectionSection {
  std::vector<int> keys;                          // what it does with each ink, as in TProcDataStructure
  std::vector<std::vector<std::uint8_t>> levels;  // of each ink that it varies, rising from 0 to 255
  md_tetrab table;                                // all inks that are printed, over ink bytes
};

// Up to four inks are one section. More are sections of four or three inks that print together, as their set
// tells. Other colours beside the grids are left out. Empty when the colours leave too much open: `error`
// tells people what lacks.
std::vector<CorrectionSection> MakeCorrectionSections(const RefinedColours& refined, std::string& error);
