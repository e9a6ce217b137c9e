#include <algorithm>
#include <cmath>

#include "ink/database/tinkdatabase.h"
#include "ink/tprocunified.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/labspace.h"
#include "platform/text/messages.h"

namespace {

using Colour = std::array<double, 3>;

// An ink of which the solid alone was measured gets tints of these colours, with spectra like its own.
InkHandle AddTintTargets(const InkHandle& ink, const std::map<double, Colour>& targets) {
  const auto measured = ink->GetRealInk();
  if (!measured || measured->GetTints().size() != 2) return ink;
  const auto library = ink->GetLibrary();
  const TIlluminantAndObserver light(*library->GetDefaultIlluminant(), *library->GetDefaultObserver());
  Colour white;
  light.GetXYZWhite(white);
  const TLabSpace space(white);

  std::vector<double> percentages;
  std::vector<ColourHandle> colours;
  const auto add = [&](double amount, const Spectrum& spectrum) {
    percentages.push_back(100 * amount);
    colours.push_back(cdbi_color_new(library, spectrum, "spec"));
  };
  add(0, measured->GetWhite());
  for (const auto& [amount, lab] : targets) {
    if (amount <= 0 || amount >= 1) continue;
    Colour xyz;
    space.LabToXYZ(lab, xyz);
    Spectrum spectrum = measured->GetSpectrumAtTint(1 - amount, ink->GetRealPit().get());
    light.CalculateMatchingSpectrum(xyz, spectrum, spectrum);
    add(amount, spectrum);
  }
  add(1, measured->GetSolid());
  return library->GetInkDatabase()->AddMeasuredInkLW(TLooseInks::kBook, percentages, colours,
                                                     ink->GetOpacity());
}

}  // namespace

std::optional<Spectrum> TProcUnified::CalculateStartBackground(TProc& proc) {
  const auto paper = proc.ToMeasurement(std::vector<double>(proc.GetNrInks(), 1.0), true);
  Spectrum spectrum;
  if (!paper || paper->GetUniformSpectrum().size() != spectrum.size()) {
    error_mess_fl("TProcUnified::CalculateStartBackground : Error initializing starting background!");
    return std::nullopt;
  }
  std::ranges::copy(paper->GetUniformSpectrum(), spectrum.begin());
  return spectrum;
}

TProcUnified::Papers TProcUnified::MatchInkColour(const TInk* ink, TProc* proc, double threshold,
                                                  TQor::DifferenceFunction difference) {
  constexpr double kSame = 0.1, kUsualThreshold = 10;
  if (!ink || !proc) return Papers::Different;
  if (!ink->IsRealInk()) return Papers::Same;
  if (threshold <= kSame) {
    threshold = kUsualThreshold;
    difference = TQor::DifferenceFunction::CIE1976;
  }
  Colour ofProcess;
  const auto ofInk = ink->GetWhiteLab(nullptr, nullptr);
  if (!ofInk || proc->ToLab(std::vector<double>(proc->GetNrInks(), 1.0), ofProcess, {}) != 0)
    return Papers::Different;
  const double distance =
      std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(ofProcess, *ofInk, difference));
  return distance <= kSame ? Papers::Same : distance < threshold ? Papers::Alike : Papers::Different;
}

InkHandle TProcUnified::MakeAdjustedInk(const TInk& ink, TProc& proc) {
  const auto database = proc.GetLibrary()->GetInkDatabase();
  if (!database) return nullptr;
  return ink.IsRealInk() ? database->AdjustInkWhitePointToProfile(ink, proc)
                         : database->MakeInkOnProfilePaper(ink, proc);
}

InkHandle TProcUnified::MakePrintedInk(std::size_t number) const {
  const InkHandle& ink = request_.inks[number];
  const InkHandle printed = ink->IsRealInk() ? ink : MakeAdjustedInk(*ink, *request_.base);
  const bool hasTargets = inkFlags_[number] < 0 && number < request_.tintTargets.size();
  return printed && hasTargets && !request_.tintTargets[number].empty()
             ? AddTintTargets(printed, request_.tintTargets[number])
             : printed;
}
