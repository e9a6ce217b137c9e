#pragma once

#include <optional>
#include <string>
#include <vector>

#include "strategy/job/conversion.h"

class InkConverter;

// Where the solid of an ink comes from that is printed over all others, past the device links.
struct OpaqueInkSource {
  enum class By { customValues, smallestDeltaE, colorBuild, outputProfile, conversionTable, barePaper } by;
  InkHandle ink;
  std::string table{};  // the conversion table of the ink's book, with that source alone
  // With custom values: the inks of the destination are printed by a unified link.
  bool onlyExtraInks = false;

  // By somebody. Others come from the colour of the ink.
  bool IsChosen() const { return by == By::customValues || by == By::conversionTable; }
};

// Percent of ink of the solid in every output channel; what is above 100 goes to the double strike. An empty
// mask leaves all inks of the destination free. Nothing, with the strategy's error set, when a process or
// link is missing.
std::optional<std::vector<double>> FindOpaqueSolid(InkConverter& converter, const OpaqueInkSource& source,
                                                   const OutputSpace& output,
                                                   const std::vector<bool>& inkMask);
