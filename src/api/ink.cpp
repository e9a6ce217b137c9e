/*
 * Answers what hosts ask about a single ink or colour: its description, its kind, its Lab value
 * and its values in a process; it also compares lists of colours. The bodies run inside Exported,
 * which gets the answer for a missing object or a failure along with them. Required output
 * pointers are checked before anything is written through them, and functions with a status return
 * 0 for success and -1 otherwise.
 */
#include "tqor/ink.h"

#include <algorithm>

#include "api/exported.h"
#include "ink/tink.h"
#include "library/rendering_intents.h"
#include "platform/colour/labspace.h"

namespace {

// The shared body of the yes-or-no questions below. `what` is the method to ask; without an ink
// the answer is false.
bool Is(const InkHandle& ink, bool (TInk::*what)() const) {
  return Exported(ink, false, [=](const TInk& i) { return (i.*what)(); });
}

}  // namespace

TQor::InkInfo TInk_GetInkInfo(std::shared_ptr<const TInk> ink) {
  return Exported(ink, TQor::InkInfo(), [](const TInk& i) { return i.GetInkInfo(); });
}

// `relative` measures against the paper, otherwise against the light.
int TInk_GetLabValue(InkHandle ink, bool relative, double* lab, const TIlluminant* illuminant) {
  if (!lab) return Told(-1);
  const TInk::Colour found = Exported(ink, TInk::Colour(), [&](const TInk& i) {
    return i.GetLabValue(illuminant, nullptr, relative ? TInk::RelativeTo::paper : TInk::RelativeTo::light);
  });
  // `lab` is filled even on failure, with 100, 0, 0. Only the returned status tells this apart
  // from an ink that really has that colour.
  std::ranges::copy(found.value_or(std::array{100.0, 0.0, 0.0}), lab);
  return found ? 0 : -1;
}

// Hosts must provide room in `values` for as many numbers as the process yields, because the
// function is not told the size.
int TInk_GetValue(std::shared_ptr<const TInk> ink, const char* process, double* values, int* inGamut,
                  TQor::RenderingIntent intent, const TIlluminant* illuminant,
                  TQor::GamutMapping gamutMapping, TQor::Resolution resolution, TQor::CmykPolicy cmykPolicy,
                  double tolerance, const std::vector<bool>& inkMask, int coverageLimit) {
  // Missing `values` are treated like a missing ink, so GetValue is not even asked.
  return Exported(values ? ink : nullptr, -1, [&](const TInk& i) {
    const auto found = i.GetValue(View(process), {.intent = NormalizeRenderingIntent(intent),
                                                  .illuminant = illuminant,
                                                  .resolution = resolution,
                                                  .limits = {.mask = inkMask, .maxCoverage = coverageLimit},
                                                  .cmykPolicy = cmykPolicy,
                                                  .tolerance = tolerance,
                                                  .gamutMapping = gamutMapping});
    // On failure both `values` and `inGamut` keep their old content.
    if (!found) return -1;
    std::ranges::copy(found->values, values);
    // Optional: a host that does not care about the gamut passes null.
    if (inGamut) *inGamut = found->isInGamut;
    return 0;
  });
}

std::string TInk_GetMeasurementCondition(InkHandle ink) {
  return Exported(ink, std::string(), [](const TInk& i) { return i.GetDescription().measurementCondition; });
}

bool TInk_IsLabInk(InkHandle ink) { return Is(ink, &TInk::IsLabInk); }
bool TInk_IsRGBInk(InkHandle ink) { return Is(ink, &TInk::IsRGBInk); }
bool TInk_IsSingleMeasurementInk(InkHandle ink) { return Is(ink, &TInk::IsSingleMeasurementInk); }
// Asks IsRealInk; the exported name and that of the method differ.
bool TInk_IsProfiledInk(InkHandle ink) { return Is(ink, &TInk::IsRealInk); }
bool TInk_IsSolidAndSubstrateInk(InkHandle ink) { return Is(ink, &TInk::IsSolidAndSubstrateInk); }
bool TInk_IsSolidAndTintsInk(InkHandle ink) { return Is(ink, &TInk::IsSolidAndTintsInk); }
bool TInk_IsPantoneLiveInk(InkHandle ink) { return Is(ink, &TInk::IsOfColourLibrary); }

// Compares the colours pairwise, three numbers each, and writes squared differences: a distance of
// 3 appears as 9.
int TInk_GetSquareDeltaEConverted(LibraryHandle library, const double* first, const double* second,
                                  int colourSpace, TQor::DifferenceFunction difference, double* results,
                                  int count, int (*progress)(void*, int, int)) {
  return Exported(library, -1, [&](const TLibrary& tree) {
    std::array<double, 3> white;
    tree.GetWhiteXYZ(nullptr, nullptr, white);
    const TColorSpace space(white, colourSpace);
    // Checked before the loop, so nothing is written for missing arrays or a colour space that
    // reports an error. A count of 0 passes and returns 0.
    if (!first || !second || !results || space.GetError()) return -1;
    for (int i = 0; i < count; ++i) {
      // Pair i starts at number 3 * i: the third pair, i = 2, uses numbers 6 to 8 of both lists.
      results[i] = space.CalcSquareDeltaE(ColorIn(first + 3 * i, 3), ColorIn(second + 3 * i, 3), difference);
      // Told after each pair, at last with count of count. The result is ignored, so a host cannot
      // stop the loop this way.
      if (progress) progress(nullptr, count, i + 1);
    }
    return 0;
  });
}

// The body ignores the object it gets, since cdb_color_get_values wants the handle itself;
// Exported still deals with a missing colour.
int TCOLOR_GetValue(ColourHandle colour, const char* process, double* values) {
  return Exported(values ? colour : nullptr, -1, [&](const TCOLOR&) {
    const auto found = cdb_color_get_values(colour, View(process));
    if (!found) return -1;
    std::ranges::copy(*found, values);
    return 0;
  });
}
