/*
 * Turns amounts of inks into colours that can be kept without the press, and tells later whether
 * the press still gives them. LookAtPrint takes the amounts and the white of the same process
 * through Look, which prefers a spectrum and falls back to Lab. IsStillPrinted looks again and
 * compares both pairs as Labs.
 */
#include "ink/printed_colour.h"

#include <algorithm>
#include <cmath>

#include "ink/book/round_to_step.h"
#include "ink/book/tint_text.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/labspace.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"

namespace {

using Colour = std::array<double, 3>;

std::optional<Colour> GetLab(const ColourHandle& colour) {
  const auto xyz = cdb_color_get_xyz(colour, nullptr, nullptr, TQor::RenderingIntent::Absolute);
  if (!xyz) return std::nullopt;
  Colour white, lab;
  // The white is asked for with the same null light and observer as the XYZ above, so that both
  // belong together.
  colour->GetLibrary()->GetWhiteXYZ(nullptr, nullptr, white);
  TLabSpace(white).XYZToLab(*xyz, lab);
  return lab;
}

// The spectrum that the press was measured with, of the colour that it shows.
ColourHandle GetSpectral(TProc& press, const ColourHandle& amounts) {
  const auto device = cdb_color_get_values_scaled(amounts, amounts->GetProcess());
  const auto measured = device ? press.ToMeasurement(*device, true) : nullptr;
  const auto shape = measured ? measured->GetUniformSpectrum() : std::span<const double>();
  const auto xyz = cdb_color_get_xyz(amounts, nullptr, nullptr, TQor::RenderingIntent::Absolute);
  Spectrum spectrum;
  // The size has to be checked before first() below, which requires that many values. Null is no
  // failure of the whole: Look then goes on with Lab.
  if (!xyz || shape.size() != spectrum.size()) return nullptr;
  const TLibrary& library = *amounts->GetLibrary();
  // The measurement gives only the shape of the spectrum; it is matched to the XYZ of the amounts
  // in the default light of the library.
  TIlluminantAndObserver(*library.GetDefaultIlluminant(), *library.GetDefaultObserver())
      .CalculateMatchingSpectrum(*xyz, shape.first<std::tuple_size_v<Spectrum>>(), spectrum);
  std::ranges::transform(spectrum, spectrum.begin(), TQor::InkBook::RoundReflectance);
  return cdbi_color_new(amounts->GetLibrary(), spectrum, "spec");
}

ColourHandle Look(TProc& press, const ColourHandle& amounts) {
  if (press.IsIlluminantIndependent())
    if (ColourHandle spectral = GetSpectral(press, amounts)) return spectral;
  auto lab = GetLab(amounts);
  if (!lab) return nullptr;
  std::ranges::transform(*lab, lab->begin(), RoundToStep);
  return cdbi_color_new(amounts->GetLibrary(), *lab, "lab");
}

}  // namespace

// Case does not matter: "LAB" gives false. Any name outside the list gives true, whether or not
// such a press exists.
bool AreAmounts(std::string_view process) {
  constexpr std::string_view kOfColours[] = {"", "spec", "lab", "xyz", "lab_wp", "calibrator"};
  return std::ranges::none_of(kOfColours, [&](std::string_view known) { return EqualsCi(known, process); });
}

std::optional<PrintedColour> LookAtPrint(const ColourHandle& amounts) {
  const auto processes = amounts->GetLibrary()->GetProcFac();
  const auto press = processes && processes->FindProc(amounts->GetProcess())
                         ? processes->MakeProc(amounts->GetProcess())
                         : nullptr;
  if (!press) return std::nullopt;
  PrintedColour printed{Look(*press, amounts), Look(*press, cdb_color_new_white(amounts))};
  return printed.solid && printed.paper ? std::optional(std::move(printed)) : std::nullopt;
}

bool IsStillPrinted(const ColourHandle& amounts, const PrintedColour& colour) {
  constexpr double kSame = 0.1;  // more than a copy of a press loses on its way
  const auto now = LookAtPrint(amounts);
  if (!now) return false;
  const auto isSame = [](const ColourHandle& a, const ColourHandle& b) {
    // Through Lab a stored spectrum can be compared even with a print that now gives only Lab.
    // Differences of 0.05 in all three values make a distance of 0.087, which is the same; 0.06 in
    // each make 0.104, which is not.
    const auto labA = GetLab(a), labB = GetLab(b);
    return labA && labB &&
           std::hypot((*labA)[0] - (*labB)[0], (*labA)[1] - (*labB)[1], (*labA)[2] - (*labB)[2]) < kSame;
  };
  return isSame(now->solid, colour.solid) && isSame(now->paper, colour.paper);
}
