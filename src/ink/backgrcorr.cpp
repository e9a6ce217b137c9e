/*
 * Carries colours from the paper of a process over to another background, by a conversion through
 * Lab with those two as references, and works out both references from the process and the ink of
 * the background.
 */
#include "ink/backgrcorr.h"

#include <algorithm>

#include "ink/tbackground.h"
#include "platform/colour/labspace.h"
#include "platform/text/fold.h"
#include "process/tproc.h"

void TBackgrCorr::Correct(ColorOut xyz) const { TLabSpace::XYZToLabToXYZ(paper_, background_, xyz); }

std::unique_ptr<const TBackgrCorr> MakeBackgrCorr(TProc& proc, const TWFC& background,
                                                  const TIlluminant* illuminant, const TObserver* observer) {
  constexpr auto kAbsolute = TQor::RenderingIntent::Absolute;
  const TInk& ink = *background.background->GetInk();
  // If either depends on the light, both are taken in the one that the process resolves to, since
  // colours in different lights can't be compared.
  if (!proc.IsIlluminantIndependent() || !ink.IsIlluminantIndependent()) {
    illuminant = proc.ResolveIlluminant(nullptr);
    observer = nullptr;
  }
  const TInk::Colour ground = ink.GetXYZ(illuminant, observer, kAbsolute);
  TBackgrCorr::XYZ white;
  if (!ground || proc.GetWhiteXYZ(illuminant, observer, white) != 0 || TLabSpace(white).GetError())
    return nullptr;
  TInk::Colour paper = white;
  // The colour of a device is what it is beside the white of that.
  const auto isOfGround = [&](const char* process) {
    return EqualsCi(ink.GetInkOnWhite()->GetProcess(), process);
  };
  // The white of the process gives way to the ink's own when the ink has a printed colour or its
  // process is none of these three.
  if (ink.GetPrintedColour() || std::ranges::none_of(std::array{"spec", "lab", "xyz"}, isOfGround))
    paper = ink.GetWhiteXYZ(illuminant, observer, kAbsolute);
  return paper ? std::make_unique<const TBackgrCorr>(*ground, *paper) : nullptr;
}
