/*
 * Prepares inks for printing over a process, compares their paper with that of the process, and
 * writes out what their colours depend on. MakePrintedInk joins the steps: an ink that was not
 * measured is put on the paper of the base process, a measured spot ink may get smoother tints,
 * and a spot ink known by its solid alone gets tints in the colours asked for. Tint targets count
 * the ink, while tints count the ground left free, so an amount of 0.25 belongs to a fraction of
 * 0.75.
 */
#include <algorithm>
#include <cmath>

#include "ink/database/tinkdatabase.h"
#include "ink/tprocunified.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/labspace.h"
#include "platform/text/messages.h"
#include "platform/text/numbers.h"

namespace {

using Colour = std::array<double, 3>;

// An ink of which the solid alone is known gets tints of these colours, with spectra like its own.
InkHandle AddTintTargets(const InkHandle& ink, const std::map<double, Colour>& targets) {
  const auto measured = ink->GetRealInk();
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
    // Paper and solid come from the measurements, so targets at 0 and 1 would double them. The map
    // is sorted, which keeps the percentages rising.
    if (amount <= 0 || amount >= 1) continue;
    Colour xyz;
    space.LabToXYZ(lab, xyz);
    Spectrum spectrum = measured->GetSpectrumAtTint(1 - amount, ink->GetRealPit().get());
    light.CalculateMatchingSpectrum(xyz, spectrum, spectrum);
    add(amount, spectrum);
  }
  add(1, measured->GetSolid());
  const InkHandle changed =
      library->GetInkDatabase()->AddMeasuredInkLW(TLooseInks::kBook, percentages, colours, ink->GetOpacity());
  const auto tints = changed ? changed->GetRealInk()->GetTints() : std::span<const TRealInk::Tint>();
  // An ink with a look must keep what it does to other inks, so the new tints go into the measured
  // ink and become its look.
  if (tints.empty() || !measured->HasLook()) return changed;
  return std::make_shared<TInk>(library, changed->GetDescription(),
                                measured->WithTints({tints.begin(), tints.end()}), changed->GetRealPit());
}

using Tints = std::span<const TRealInk::Tint>;

// Between a tint and the next one, on a cubic curve that bends at a tint as its two neighbours tell.
Spectrum FollowCurve(Tints tints, Spectrum TRealInk::Tint::*ground, std::size_t tint, double fraction) {
  const auto width = [&](std::size_t i) { return tints[i + 1].fraction - tints[i].fraction; };
  Spectrum result;
  for (std::size_t k = 0; k < result.size(); ++k) {
    const auto value = [&](std::size_t i) { return (tints[i].*ground)[k]; };
    const auto slope = [&](std::size_t i) { return (value(i + 1) - value(i)) / width(i); };
    // The second derivative at a tint, from the slopes on both sides of it. An end has only one
    // side and stays straight. With three tints this gives the natural cubic spline.
    const auto bend = [&](std::size_t i) {
      const bool isEnd = i == 0 || i + 1 == tints.size();
      return isEnd ? 0 : 3 * (slope(i) - slope(i - 1)) / (width(i - 1) + width(i));
    };
    const double way = fraction - tints[tint].fraction, from = bend(tint), to = bend(tint + 1);
    // This start makes the curve meet both tints exactly. For values 0.1, 0.3 and 0.9 at 0, 0.5
    // and 1, the slopes are 0.4 and 1.2 and the middle bend is 2.4. At 0.25 the result is then
    // 0.1625, where a straight line gives 0.2.
    const double start = slope(tint) - (2 * from + to) * width(tint) / 6;
    result[k] = value(tint) + way * (start + way * (from / 2 + way * (to - from) / (6 * width(tint))));
  }
  return result;
}

// An ink with several measured tints gets more between them.
InkHandle SmoothTints(const InkHandle& ink) {
  constexpr double kSteps = 32, kLeastStep = 0.001;
  const auto measured = ink->GetRealInk();
  if (!measured || measured->GetTints().size() <= 2) return ink;
  const Tints tints = measured->GetTints();
  std::vector<TRealInk::Tint> smooth(tints.begin(), tints.end());
  // Adds the multiples of 1/32 that lie between two tints, but none within 0.001 of the next one:
  // between 0.5 and 0.6, steps 17, 18 and 19. They are appended out of order, as TRealInk sorts
  // its tints.
  for (std::size_t i = 0; i + 1 < tints.size(); ++i)
    for (int step = static_cast<int>(tints[i].fraction * kSteps) + 1;
         step / kSteps < tints[i + 1].fraction - kLeastStep; ++step) {
      const double fraction = step / kSteps;
      smooth.push_back({.fraction = fraction,
                        .onWhite = FollowCurve(tints, &TRealInk::Tint::onWhite, i, fraction),
                        .onGrey = FollowCurve(tints, &TRealInk::Tint::onGrey, i, fraction),
                        .onBlack = FollowCurve(tints, &TRealInk::Tint::onBlack, i, fraction)});
    }
  return std::make_shared<TInk>(ink->GetLibrary(), ink->GetDescription(),
                                measured->WithTints(std::move(smooth)), ink->GetRealPit());
}

}  // namespace

std::optional<Spectrum> TProcUnified::CalculateStartBackground(TProc& proc) {
  // A device value of 1 leaves a channel without ink, so ones throughout give the bare paper.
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
  // So small a threshold would leave no room for Alike, so it is replaced together with the
  // formula. With threshold 0, a distance of 4 is then Alike, and one of exactly 10 is Different.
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
  return database ? database->MakeInkOnProfilePaper(ink, proc) : nullptr;
}

std::optional<std::string> TProcUnified::TellInks() const {
  std::string text = std::to_string(static_cast<int>(request_.inkModel));
  const auto tell = [&](double value) { text += " " + FormatNumber(value); };
  tell(request_.kInk);
  if (request_.illuminant)
    for (const double value : request_.illuminant->GetSpectrum()->GetUniformSpectrum()) tell(value);
  for (std::size_t ink = 0; ink < request_.inks.size(); ++ink) {
    bool failed = false;
    text += "\n" + request_.inks[ink]->GetContentHash(failed);
    // One ink without a hash leaves them all without a text, as a partial one could be the same
    // for different inks.
    if (failed) return std::nullopt;
    tell(inkFlags_[ink]);
    // The tints of such an ink show its look, not what it does to other inks, so the solid behind
    // the look is told as well.
    if (const auto measured = request_.inks[ink]->GetRealInk(); measured && measured->HasLook())
      std::ranges::for_each(measured->WithoutLook().GetSolid(), tell);
    if (ink >= request_.tintTargets.size()) continue;
    for (const auto& [amount, lab] : request_.tintTargets[ink]) {
      tell(amount);
      std::ranges::for_each(lab, tell);
    }
  }
  return text;
}

InkHandle TProcUnified::MakePrintedInk(std::size_t number) const {
  const InkHandle& ink = request_.inks[number];
  const bool isSpot = inkFlags_[number] < 0, hasTargets = isSpot && number < request_.tintTargets.size();
  const bool isSmooth = isSpot && GetSetting(*GetLibrary(), Settings::kSpectralSpline) > 0;
  const InkHandle printed = !ink->IsRealInk() ? MakeAdjustedInk(*ink, *request_.base)
                            : isSmooth        ? SmoothTints(ink)
                                              : ink;
  // Asked of the ink as it was given: one that was not measured counts as a solid alone, whatever
  // tints it got on the paper of the process.
  const bool isSolidAlone = !ink->IsRealInk() || ink->IsSolidAndSubstrateInk();
  return printed && isSolidAlone && hasTargets && !request_.tintTargets[number].empty()
             ? AddTintTargets(printed, request_.tintTargets[number])
             : printed;
}
