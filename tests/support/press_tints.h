#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "ink/trealink.h"
#include "support/press.h"

// What an ink of the press prints on its white paper, on grey and on a black backing. The fractions stay
// without ink.
inline std::vector<TRealInk::Tint> PrintTints(std::string_view letter, std::span<const double> fractions,
                                              double gain = 0) {
  const Press onWhite(letter, {.gain = gain}), onGrey(letter, {.gain = gain, .paper = 0.2}),
      onBlack(letter, {.gain = gain, .paper = 0.02});
  std::vector<TRealInk::Tint> tints;
  for (const double& free : fractions) {
    const std::span device(&free, 1);
    tints.push_back({free, onWhite.Print(device), onGrey.Print(device), onBlack.Print(device)});
  }
  return tints;
}
