#include "ink/backgrcorr.h"

#include <optional>

#include "ink/tbackground.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "platform/text/fold.h"
#include "process/tproc.h"

namespace {

using XYZ = std::array<double, 3>;

// What the background is beside the white of the process.
std::optional<XYZ> GetBackground(const TInk& ink, const TIlluminant* illuminant, const XYZ& white) {
  constexpr auto kAbsolute = TQor::RenderingIntent::Absolute;
  const ColourHandle colour = ink.GetInkOnWhite();
  auto xyz = cdb_color_get_xyz(colour, illuminant, nullptr, kAbsolute);
  if (!xyz) return std::nullopt;
  const auto isOf = [&](std::string_view process) { return EqualsCi(colour->GetProcess(), process); };
  if (!ink.GetPrintedColour() && (isOf("spec") || isOf("lab") || isOf("xyz"))) return xyz;
  const auto own = cdb_color_get_xyz(ink.GetWhite(), illuminant, nullptr, kAbsolute);
  if (!own) return std::nullopt;
  TLabSpace::XYZToLabToXYZ(*own, white, *xyz);
  return xyz;
}

}  // namespace

void TBackgrCorr::Correct(ColorOut xyz) const { TLabSpace::XYZToLabToXYZ(paper_, background_, xyz); }

std::unique_ptr<const TBackgrCorr> MakeBackgrCorr(TProc& proc, const TWFC& background) {
  const TIlluminant* const illuminant = proc.GetLibrary()->GetIlluminant(proc.GetHeader().illum);
  XYZ white;
  if (proc.GetWhiteXYZ(illuminant, nullptr, white) != 0 || TLabSpace(white).GetError()) return nullptr;
  const auto ground = GetBackground(*background.background->GetInk(), illuminant, white);
  if (!ground) return nullptr;
  return std::make_unique<TBackgrCorr>(*ground, white);
}
