/*
 * Turns the library's black settings from percent into fractions, so 35 becomes 0.35. Only the
 * start depends on the mode; a nonzero maximum means true.
 */
#include "devicelink/black/b2a_black_settings.h"

#include "library/tconfig.h"
#include "library/tlibrary.h"

B2ABlackSettings GetB2ABlackSettings(const TLibrary& library, int mode) {
  return {.start = GetSetting(library, Settings::kBlackStart.at(mode)) / 100.0,
          .end = GetSetting(library, Settings::kBlackEnd) / 100.0,
          .maximumBlack = GetSetting(library, Settings::kMaximumBlack) != 0,
          .multiComponentTransitionStart = GetSetting(library, Settings::kExtraInkTransition) / 100.0};
}
