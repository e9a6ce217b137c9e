#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/numeric/tetrab.h"
#include "refinement/printed_points.h"
#include "refinement/refined_colour.h"

// A grid on which the corrections of single colours become those of all others.
struct CorrectionSection {
  std::vector<int> keys;  // what it does with each ink, as in TProcDataStructure
  PrintedPoints points;   // over the inks that it varies
  md_tetrab table;        // what is printed there of all inks, over ink bytes
};

// What a group does with each of these inks, by the places that those of the set take in it.
std::vector<int> MakeKeys(TQor::InkSet inkSet, std::span<const TQor::InkSetInk> inks,
                          std::span<const int> places);
// Whether a colour has no other inks than the section.
bool HasInks(std::span<const int> keys, std::span<const std::uint8_t> inks);

// Up to four inks are one section. More are sections of four or three inks that print together, as their set
// tells. Colours may lie anywhere: what lies between them follows from all. Empty when they leave too much
// open: `error` tells people what lacks.
std::vector<CorrectionSection> MakeCorrectionSections(const RefinedColours& refined, std::string& error);
