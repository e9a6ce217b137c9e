#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// How the inks of a job cover and replace each other. Bytes are 0 for no ink and 255 for solid. Planes have
// no gaps, and don't overlap. `hiding` tells how much of what was printed before the new inks hide, from 0 to
// 255, and `shown` what is seen in its place; null for the paper.

// Where the next samples with ink begin, or the next without, from `first` on; `end` when there are none.
// Ink is looked for in parts of 128 samples.
enum class Find { ink, noInk };
std::size_t FindSamples(Find what, std::span<const std::uint8_t* const> inks, std::size_t first,
                        std::size_t end);

// Leaves an ink out where another one prints: more so the more of it there is, and all of it under a solid of
// strength 1.
void KnockOut(const std::uint8_t* by, double strength, std::uint8_t* ink, std::size_t count);

// Adds amounts, up to the solid.
void AddInk(const std::uint8_t* ink, std::uint8_t* sum, std::size_t count);

// Adds an ink that hides so much to those below it.
void Hide(const std::uint8_t* ink, std::uint8_t* hiding, std::size_t count);
// The same for what is seen in place of all that they hide, and of this ink.
void Show(const std::uint8_t* ofInk, const std::uint8_t* ink, const std::uint8_t* hiding, std::uint8_t* shown,
          std::size_t count);

// Prints inks over others where both bring the colour of the paper, which is to count once. Links that were
// made apart may print it with bytes of their own. Where a plate has less of it than the added inks take
// away, `lacking` tells how much.
struct PaperBytes {
  std::uint8_t ofAdded, ofOthers;
};
void PrintWithoutPaper(const std::uint8_t* added, PaperBytes paper, const std::uint8_t* hiding,
                       const std::uint8_t* shown, std::uint8_t* printed, std::uint8_t* lacking,
                       std::size_t count);

// Prints an ink that has a solid of its own. With an opacity of 0 it multiplies with what is there, with 1 it
// replaces that.
struct SolidInk {
  const std::uint8_t* ink;
  double opacity;
  std::uint8_t solid;
};
void PrintSolid(const SolidInk& ink, std::uint8_t* layer, std::size_t count);

// Prints a layer of such inks over all others. Of the paper's colour, which others have printed, it leaves as
// much as its inks don't cover: a tint is some of the solid beside some of the paper. One over the other
// would be lighter than both where the paper is dark.
struct SolidLayer {
  const std::uint8_t *layer, *hiding, *shown;
  const std::uint8_t* covered;
  std::uint8_t paper;
};
void PrintLayer(const SolidLayer& layer, std::uint8_t* printed, std::uint8_t* lacking, std::size_t count);
