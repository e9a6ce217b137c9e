/*
 * Turns the solid and the paper of an ink into XYZ, Lab and the device values of a process. The
 * Lab methods take XYZ first and set it against a white, that of the light or that of the paper.
 * GetValue goes the shortest way open to it: values that are already known, then a conversion
 * table, and last a search by the process itself, fed with Lab for intents relative to the paper
 * and with XYZ for the absolute one. Light asked for by the caller counts in that search only if
 * the colour follows it.
 */
#include "ink/database/tinkdatabase.h"
#include "ink/tink.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"

using TQor::RenderingIntent;

namespace {

TInk::Colour GetLightXYZ(const TLibrary& library, const TIlluminant* illuminant, const TObserver* observer) {
  std::array<double, 3> white;
  library.GetWhiteXYZ(illuminant, observer, white);
  return white;
}

TInk::Colour XYZToLab(const TInk::Colour& xyz, const TInk::Colour& white) {
  // The white is tried first: one that TLabSpace refuses gives nothing rather than a Lab without
  // meaning.
  if (!xyz || !white || TLabSpace(*white).GetError()) return std::nullopt;
  std::array<double, 3> lab;
  TLabSpace(*white).XYZToLab(*xyz, lab);
  TLabSpace::ClampLab(lab);
  return lab;
}

// Intents other than the absolute one keep how a colour looks on its paper.
bool IsRelativeToPaper(RenderingIntent intent) { return intent != RenderingIntent::Absolute; }

// None and OfProcess leave the map as the process made it.
void SetBlack(TMap& map, TQor::BlackGeneration blackGeneration) {
  using enum TQor::BlackGeneration;
  if (blackGeneration == None || blackGeneration == OfProcess) return;
  map.blackValue = blackGeneration == Maximum ? 0 : 1;
}

}  // namespace

TInk::Colour TInk::GetXYZ(const TIlluminant* illuminant, const TObserver* observer,
                          RenderingIntent intent) const {
  return cdb_color_get_xyz(GetInkOnWhite(), illuminant, observer, intent);
}

TInk::Colour TInk::GetWhiteXYZ(const TIlluminant* illuminant, const TObserver* observer,
                               RenderingIntent intent) const {
  return cdb_color_get_xyz(GetWhite(), illuminant, observer, intent);
}

TInk::Colour TInk::GetReferenceWhite(const TIlluminant* illuminant, const TObserver* observer,
                                     RelativeTo white, RenderingIntent intent) const {
  if (!IsIlluminantIndependent()) {  // its numbers are meant for the library's light
    illuminant = nullptr;
    observer = nullptr;
  }
  return white == RelativeTo::paper ? GetWhiteXYZ(illuminant, observer, intent)
                                    : GetLightXYZ(*GetLibrary(), illuminant, observer);
}

TInk::Colour TInk::GetLabValue(const TIlluminant* illuminant, const TObserver* observer, RelativeTo white,
                               RenderingIntent intent) const {
  // The stored numbers come back as they are, whatever light or intent was asked for, without the
  // way through XYZ and the clamping at its end.
  if (white == RelativeTo::light && IsLabInk()) {
    const auto lab = given_->GetStoredValues();
    return std::array{lab[0], lab[1], lab[2]};
  }
  return XYZToLab(GetXYZ(illuminant, observer, intent),
                  GetReferenceWhite(illuminant, observer, white, intent));
}

// Set against the light, so that the tone of the paper shows. Set against itself, a paper would be
// 100, 0, 0.
TInk::Colour TInk::GetWhiteLab(const TIlluminant* illuminant, const TObserver* observer) const {
  return XYZToLab(GetWhiteXYZ(illuminant, observer, RenderingIntent::Absolute),
                  GetLightXYZ(*GetLibrary(), illuminant, observer));
}

std::optional<TInk::ProcessValues> TInk::GetValue(std::string_view process,
                                                  const TProc::FromLabOptions& options) const {
  // Values that are looked up rather than searched for count as in gamut. An empty list counts as
  // no answer.
  const auto stored = [&](std::optional<std::vector<double>> values) -> std::optional<ProcessValues> {
    if (!values || values->empty()) return std::nullopt;
    return ProcessValues{std::move(*values), true};
  };
  // Comes before the amounts are looked at: for them, the spectrum is that of the printed solid.
  if (EqualsCi(process, "spec")) return stored(cdb_color_get_values(GetInkOnWhite(), process));
  const PrintedColour* const printed = GetPrintedColour();
  // Amounts are good for as long as the press prints the remembered look with them. After that the
  // code goes on, and the search below finds new amounts for the old look.
  if (given_ && EqualsCi(process, given_->GetProcess()) && (!printed || IsStillPrinted(given_, *printed)))
    return stored(cdb_color_get_values_scaled(given_, process));

  const auto processes = GetLibrary()->GetProcFac();
  const auto proc = processes ? TProcFac::AddProcReference(processes->FindProc(process)) : nullptr;
  if (!proc) {
    error_mess_fl("TInkRep::GetValue : Profile " + std::string(process) + " could not be made");
    return std::nullopt;
  }
  // A table is looked up by book and name first. An ink that it does not list gets the values of
  // its solid, and the options play no part.
  if (proc->GetHeader().isTable) {
    const auto inks = GetLibrary()->GetInkDatabase();
    auto given = inks ? inks->GetConversionTableValues(process, GetBookName(), GetName()) : std::nullopt;
    return stored(given ? std::move(given) : cdb_color_get_values_scaled(GetInkOnWhite(), process));
  }

  TMap map = proc->MakeConversionMap(options.intent, options.gamutMapping, TQor::BlackGeneration::None);
  SetBlack(map, options.blackGeneration);
  // A colour that does not follow the light gets null here, the library's default, just as
  // GetReferenceWhite does it. Colour and white so belong to the same light.
  TProc::FromXYZPar par{.map = &map,
                        .illuminant = IsIlluminantIndependent() ? options.illuminant : nullptr,
                        .resolution = options.resolution,
                        // A table has a mapping of its own.
                        .prefersProfileTable = options.gamutMapping <= TQor::GamutMapping::Default,
                        .limits = proc->KeepToPolicy(options.cmykPolicy, options.limits)};
  const bool isRelative = IsRelativeToPaper(options.intent);
  // Against its paper, an ink that looks like the bare paper becomes 100, 0, 0, however yellow the
  // paper is. The absolute way keeps that yellow in the XYZ.
  const Colour colour = isRelative ? GetLabValue(par.illuminant, nullptr, RelativeTo::paper, options.intent)
                                   : GetXYZ(par.illuminant, nullptr, options.intent);
  if (!colour) return std::nullopt;

  ProcessValues found{std::vector<double>(proc->GetNrInks()), false};
  double quality = 0;
  // Takes `par` by reference, so limits changed between two calls count in the second one.
  const auto convert = [&] {
    const int result = isRelative ? proc->FromLabMWP(*colour, found.values, quality, par)
                                  : proc->FromXYZOneInit(*colour, found.values, quality, par);
    if (result != 0)
      error_mess_fl(isRelative ? "TInkRep::GetValue : Problem in FromLabMWP"
                               : "TInkRep::GetValue : Problem in FromXYZ");
    return result == 0;
  };
  if (!convert()) return std::nullopt;
  // The first search kept to the policy. If it misses by more than the tolerance, a second one
  // runs with the caller's own limits. With a tolerance of 2, a quality of -1.5 keeps the first
  // result, though it is told as out of gamut below, and -3 searches again.
  if (options.cmykPolicy == TQor::CmykPolicy::WithinTolerance && proc->KnowsCmykAlone() &&
      quality < -options.tolerance) {
    par.limits = options.limits;
    if (!convert()) return std::nullopt;
  }
  found.isInGamut = quality >= 0;
  return found;
}
