#pragma once

#include <string>
#include <vector>

// Libraries that share colours through one repository, while their hosts do anything at random: they make,
// replace, rename and remove inks, presses, curves and strategies, publish and fetch them, or send them in
// archives. Now and then all of them meet: they publish what they changed, and fetch what the others did.
//
// From then on a strategy prints the same bytes everywhere, or one of the calls has named what is different.
struct TwinSites {
  // A number tells all about an operation, whichever others are left out.
  using Operations = std::vector<int>;
  static Operations First(int count);

  struct Run {
    std::string difference{};         // that nobody was told of; empty for none
    std::vector<std::string> road{};  // what was done until then, and what was answered
    int operations = 0;               // until then
    int compared = 0;                 // strategies at two sites
    int told = 0;                     // of these, different ones
  };
  // In new libraries, which meet at the end, too.
  static Run Do(unsigned seed, const Operations& operations);

  // The fewest of these operations that still end in a difference.
  static Operations Shorten(unsigned seed, Operations operations);
};
