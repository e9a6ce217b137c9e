/*
 * Makes measured inks from the tints of a simulated press and tells how far apart two spectra
 * look, so that tests can hold predicted colours against printed ones.
 */
#pragma once

#include "ink/tink.h"
#include "ink/tpit.h"
#include "library/tlibrary.h"
#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "support/press_tints.h"

// An ink of the press, measured on white, grey and black paper, with the dot gain that its tints show.
inline InkHandle MeasureInk(const std::shared_ptr<TLibrary>& library, char letter,
                            const std::vector<double>& fractions, double gain = 0,
                            TInk::Description description = {}) {
  auto measured = TRealInk::Make(PrintTints({&letter, 1}, fractions, gain));
  // The gain is derived from the tints themselves, not copied from the argument. It must be worked
  // out before the next statement moves the tints into the ink.
  auto dotGain =
      MakePitFromTints(*measured, *library->GetDefaultIlluminant(), *library->GetDefaultObserver());
  return std::make_shared<TInk>(library, std::move(description), std::move(measured), std::move(dotGain));
}

// Under D50.
inline double Difference(const Spectrum& a, const Spectrum& b,
                         TQor::DifferenceFunction function = TQor::DifferenceFunction::CIE2000) {
  // The weights are made at the first call and shared by later ones. Both spectra must be seen
  // under the same light as the white given to TLabSpace, or the difference would be wrong.
  static const ObserverWeights d50 = StandardIlluminants().front().GetWeights(TObserver("2 degree"));
  std::array<double, 3> xyzA, xyzB;
  d50.GetXYZ(a, xyzA);
  d50.GetXYZ(b, xyzB);
  return TLabSpace(WhiteOfD50()).CalcDeltaE(xyzA, xyzB, function);
}
