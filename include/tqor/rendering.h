#pragma once

#include <cstdint>

#include "tqor/export.h"

// How colours go from one printing condition to another. The numbers stand in stored files.
namespace TQor {

enum class RenderingIntent : std::int32_t {
  None = -1,
  Perceptual = 2,
  Relative = 3,  // to the paper
  Saturation = 4,
  Absolute = 5
};

// What is printed for a colour beyond the inks: the nearest one, which keeps only the hue of colours that are
// far off, or one of the same hue.
enum class GamutMapping : std::int32_t { OfProcess = -1, Default = 0, AlongHue = 1 };

// Where the black of a converted colour comes from.
enum class BlackGeneration : std::int32_t {
  None = -1,
  Separation = 0,  // from the separation, by a set of black-generation values
  Black = 1,       // from the black of the source alone, whose other inks make no black
  SameAmount = 2,  // there is as much black as in the source
  SamePure = 3,    // the same, and what is printed with black alone stays so, refined or not: for text
  Maximum = 4,
  OfProcess = 5
};

// The kinds of ink saving, from 0 to 2.
enum class BlackGenMode : std::int32_t { None = -1 };

// When cyan, magenta, yellow and black, or the first four where the inks of a press don't tell, are preferred
// to further ones: where they meet the colour, or always. WithinTolerance, a vignette passes from these to
// quite different inks within a few steps: each colour is right, but a press that drifts shows an edge there.
enum class CmykPolicy : std::int32_t { Off = 0, WithinTolerance = 1, Always = 2 };

// How inks print on one another: each on what lies under it, by what was measured of it alone, or by how all
// of them print together. Gravure is for spot colours over a process.
enum class OverprintModel : std::int32_t { Classic = 0, Generic = 1, Gravure = 2 };

// How fine the tables are, from 0 to 5, as the kind of process or link tells.
enum class Resolution : std::int32_t { Coarsest = 0 };

}  // namespace TQor

// The name that people know; null, with a message, for another number. 0 and 1 are the relative and absolute
// intent of older hosts.
TQOR_EXPORT const char* TQor_MatchId2MatchName(TQor::RenderingIntent intent);
// In any letter case. "Background" is the absolute intent, "No Background" the relative one; None, with a
// message, for another name.
TQOR_EXPORT TQor::RenderingIntent TQor_MatchName2MatchId(const char* name);

// The intents that every process has, and those of ICC profiles; their names stand in the same order.
TQOR_EXPORT void TQor_GetZelQorMatches(int* count, const TQor::RenderingIntent** intents);
TQOR_EXPORT void TQor_GetZelQorMatchNames(int* count, const char* const** names);
TQOR_EXPORT void TQor_GetICCMatches(int* count, const TQor::RenderingIntent** intents);
TQOR_EXPORT void TQor_GetICCMatchNames(int* count, const char* const** names);
