#pragma once

#include <vector>

#include "support/press.h"

struct UsualPress {
  const char* name;
  Press press;
};

// What most pages are printed on: offset on three papers, and newsprint.
inline std::vector<UsualPress> MakeUsualPresses() {
  return {{"glossy paper", Press("cmyk")},
          {"coated, with more gain", Press("cmyk", {.gain = 0.12, .paper = 0.97, .density = 1.05})},
          {"uncoated", Press("cmyk", {.gain = 0.15, .paper = 0.93, .density = 0.65})},
          {"newsprint", Press("cmyk", {.gain = 0.2, .paper = 0.72, .brown = 0.15, .density = 0.55})}};
}
