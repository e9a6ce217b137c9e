#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tqor/colour.h"
#include "tqor/inkinfo.h"
#include "tqor/library.h"
#include "tqor/rendering.h"

// What single inks and colours look like. Functions that answer an int answer 0 when done and -1 when not, as
// for an empty ink. An illuminant that is null is the library's default.

class TInk;
class TCOLOR;

// Its book and its name there, by which TIDB_GetInk finds it again; both empty for an empty ink.
TQOR_EXPORT TQor::InkInfo TInk_GetInkInfo(std::shared_ptr<const TInk> ink);
// Of the solid, relative to the paper or to the white of the light. Without an answer it is 100, 0, 0.
TQOR_EXPORT int TInk_GetLabValue(std::shared_ptr<TInk> ink, bool relative, double* lab,
                                 const TIlluminant* illuminant = nullptr);
// What prints the solid on a process: a value for each of its inks, from 1.0 for none to 0.0. Of "lab", "xyz"
// and "spec" it is the colour itself. `inGamut`, unless it is null, tells whether the process can print it.
// An empty mask means all inks. By the policy WithinTolerance, further inks join the first four only where
// those miss by more than the tolerance. The coverage limit is the most ink in all, in percent of one solid;
// 0 for any amount. Profiles made elsewhere are asked by their own tables, and for the inverse of their
// colours where another gamut mapping than the default is asked for.
TQOR_EXPORT int TInk_GetValue(std::shared_ptr<const TInk> ink, const char* process, double* values,
                              int* inGamut = nullptr,
                              TQor::RenderingIntent intent = TQor::RenderingIntent::Relative,
                              const TIlluminant* illuminant = nullptr,
                              TQor::GamutMapping gamutMapping = TQor::GamutMapping::Default,
                              TQor::Resolution resolution = {},
                              TQor::CmykPolicy cmykPolicy = TQor::CmykPolicy::Off, double tolerance = 0,
                              const std::vector<bool>& inkMask = {}, int coverageLimit = 0);
// The condition under which it was measured ("").
TQOR_EXPORT std::string TInk_GetMeasurementCondition(std::shared_ptr<TInk> ink);

// How the ink is known: by one colour, which is a Lab, that of a screen, or a spectrum;
TQOR_EXPORT bool TInk_IsLabInk(std::shared_ptr<TInk> ink);
TQOR_EXPORT bool TInk_IsRGBInk(std::shared_ptr<TInk> ink);
TQOR_EXPORT bool TInk_IsSingleMeasurementInk(std::shared_ptr<TInk> ink);
// or measured in print: at all, as solid and paper alone, or with tints on white paper alone.
TQOR_EXPORT bool TInk_IsProfiledInk(std::shared_ptr<TInk> ink);
TQOR_EXPORT bool TInk_IsSolidAndSubstrateInk(std::shared_ptr<TInk> ink);
TQOR_EXPORT bool TInk_IsSolidAndTintsInk(std::shared_ptr<TInk> ink);
// Whether its book comes from the colour library of an outside service.
TQOR_EXPORT bool TInk_IsPantoneLiveInk(std::shared_ptr<TInk> ink);

// The squared differences of so many pairs of Labs, three numbers each. The colour space is a number of
// TQor_GetColorSpaceList; the function counts in the first of them, Lab. `progress`, unless it is null, is
// called after each pair, with null, the count and the pairs done; its answer does not matter.
TQOR_EXPORT int TInk_GetSquareDeltaEConverted(std::shared_ptr<TQorLibrary> library, const double* first,
                                              const double* second, int colourSpace,
                                              TQor::DifferenceFunction difference, double* results, int count,
                                              int (*progress)(void* context, int total, int done) = nullptr);

// The values of a colour in a process, as people see them: 0 to 200 for an ink.
TQOR_EXPORT int TCOLOR_GetValue(std::shared_ptr<TCOLOR> colour, const char* process, double* values);
