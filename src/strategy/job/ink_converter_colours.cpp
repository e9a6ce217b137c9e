/*
 * Finds the amounts of the destination's inks that print a given spot ink or a given Lab colour.
 * Channel values here are 1.0 for no ink and 0 for a solid. GenerateColorimetricConversion takes
 * the reference Lab of an ink from the simulator and lets a TStabilizer search for a build.
 * LabToDstValues sends a Lab colour through the unified device link or, without one, through the
 * destination's profile. Both draw their options from OptionsOf, and for proofs the result of the
 * second is the start of the search in the first. An empty optional tells that nothing was found.
 */
#include "strategy/job/ink_converter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "devicelink/unified/tproc_link_unified.h"
#include "ink/database/tinkdatabase.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "measured/tprocmc.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/stabilizer/tstabilizer.h"

// The inks of the destination that print one colour.

using TQor::RenderingIntent;

namespace {

// How the strategy finds inks for colours that are not those of process inks. An empty mask is its own.
TProc::FromLabOptions OptionsOf(InkConverter& converter, const TProc& press,
                                const std::vector<bool>& inkMask) {
  constexpr TQor::Resolution kFine{2};
  const StrategySettings& settings = converter.GetSettings();
  // The choice for special colours, not the one for process inks that GetLimitsOfJobs takes from
  // the same call.
  const InkChoice choice = converter.ChooseForPress().special;
  return {.intent = converter.GetIntent(),
          .illuminant = converter.GetLibrary()->GetIlluminant(settings.illuminant),
          .resolution = kFine,
          .limits = {.mask = inkMask.empty() ? converter.GetMcChannelMask() : inkMask,
                     .maxCoverage = converter.GetMaxCoverage()},
          .prefersProfileTable = choice.useB2A,
          .cmykPolicy = choice.GetPolicyFor(press),
          .tolerance = choice.tolerance,
          .blackGeneration = choice.blackGeneration,
          .gamutMapping = choice.gamutMapping};
}

// The number of the ink in the process, or -1.
int FindInk(const TProc& proc, const TQor::InkInfo& ink) {
  const auto inks = proc.GetInkInfo();
  // The position in the list is the channel number too, so GenerateColorimetricConversion can
  // index its values with it.
  const auto found = std::ranges::find(inks, ink);
  return found == inks.end() ? -1 : static_cast<int>(found - inks.begin());
}

// When this is false, LabToDstValues goes by the destination's own profile, even where a link
// exists.
bool MayUseUnifiedLink(const TLibrary& library) {
  constexpr int kByProcess = 2;
  return GetSetting(library, Settings::kConversionMode) != kByProcess;
}

// The same colour in light that has no paper.
std::optional<std::array<double, 3>> ToAbsolute(ColorIn lab, TProc& paper, const TIlluminant* illuminant) {
  // Lab counts from a white. The colour is moved from the white of the paper to the white of the
  // light alone, so L* 100 on the paper becomes the colour of the paper itself.
  std::array<double, 3> white, light, absolute;
  if (paper.GetWhiteXYZ(illuminant, nullptr, white) != 0) return std::nullopt;
  paper.GetLibrary()->GetWhiteXYZ(illuminant, nullptr, light);
  TLabSpace::LabToLab(white, light, lab, absolute);
  return absolute;
}

}  // namespace

// The result is in percent over all inks, and 0 stands for no limit. That is why a finite limit
// close to zero is raised to 1: as 0 it would lift the limit instead of setting the strictest one.
int InkConverter::GetMaxCoverage() {
  const auto limits = GetLimitsOfJobs({});
  if (!limits) return settings_.maxCoverage;
  // The cast cuts off decimals. With the small addition, a product such as 279.9999999999 becomes
  // 280 and not 279.
  constexpr double kRounding = 1e-6;
  const double most = limits->GetMostInk().all;
  return std::isfinite(most) ? std::max(static_cast<int>(100 * most + kRounding), 1) : 0;
}

InkConverter::InkValues InkConverter::OutputProfileConversion(const TInk& ink,
                                                              const std::vector<bool>& inkMask) {
  const auto destination = LoadDstProc();
  if (!destination) return std::nullopt;
  auto options = TStabilizer::WithDefaultPolicy(OptionsOf(*this, *destination, inkMask), *destination);
  // This has to follow the call of OptionsOf, which fills in the intent of the strategy.
  options.intent = RenderingIntent::Absolute;
  auto printed = ink.GetValue(destination->GetName(), options);
  if (!printed) return std::nullopt;
  return std::move(printed->values);
}

// True when the target still counts from the paper white, so that GenerateColorimetricConversion
// has to pass it through ToAbsolute before the search.
bool InkConverter::ComparesOnPaper() const {
  return settings_.match != TQor::ColTransfMatch::Solids && GetIntent() != RenderingIntent::Absolute;
}

const TIlluminant* InkConverter::FindLightFor(const TProc& press) const {
  // The press may not resolve the illuminant of the settings. It is then asked with null, and that
  // answer serves both for the paper white and for the search.
  const TIlluminant* const known = press.ResolveIlluminant(GetLibrary()->GetIlluminant(settings_.illuminant));
  return known ? known : press.ResolveIlluminant(nullptr);
}

std::optional<InkConverter::ColorBuild> InkConverter::GenerateColorimetricConversion(
    const InkHandle& ink, const std::vector<bool>& inkMask, Stabilize stabilize, Mappings mappings) {
  const auto destination = LoadDstProc();
  if (!destination || !ink) return std::nullopt;
  ColorBuild build{std::vector<double>(GetNrCustomChannels(), 1.0), false};
  // The search writes through this span straight into build.values, so the vector must not be
  // resized from here on. Channels behind the inks of the destination keep 1.0 and print nothing.
  const std::span values = std::span(build.values).first(destination->GetNrInks());

  // An ink that the press carries itself prints as its own solid: as the fifth of five channels it
  // gives 1, 1, 1, 1, 0. Inks listed in mcInks don't take this way and are matched by colour like
  // foreign ones. No wanted colour is set on this path.
  const bool mayStay = IsOrlend() && std::ranges::count(settings_.mcInks, ink->GetInkInfo()) == 0;
  if (const int own = mayStay ? FindInk(*destination, ink->GetInkInfo()) : -1;
      own >= 0 && InkLimits{.mask = inkMask}.Allows(own)) {
    values[own] = 0;
    return build;
  }

  auto target = GetInkSimulator().GetReferenceLab(ink, mappings);
  if (!target) return std::nullopt;
  auto options = OptionsOf(*this, *destination, inkMask);
  options.illuminant = FindLightFor(*destination);
  TProc::StartFunction findStart;
  if (IsProof()) {
    // The search begins with what the link prints, which takes colours by the intent.
    if (const auto start = LabToDstValues(*target, inkMask))
      findStart = [start](std::span<double> device, ColorIn) { std::ranges::copy(*start, device.begin()); };
  }
  // This must come after the start was looked up, because LabToDstValues needs the target as it
  // was before the paper is counted in.
  if (ComparesOnPaper()) target = ToAbsolute(*target, *destination, options.illuminant);
  if (!target) return std::nullopt;
  // Keeps the target in the form in which the search gets it, so a caller can compare the two on
  // equal terms.
  build.wanted = target;

  TStabilizer stabilizer(destination, TStabilizer::Inks::any);
  // The caller's yes or no goes before the setting, which counts with asSet alone.
  const bool isStable =
      stabilize == Stabilize::asSet ? settings_.useStabilizedBuilds != 0 : stabilize == Stabilize::yes;
  const int flags = GetRefineColorBuildFlags();
  // The stabilized search gets all of stabilizePar and reports whether it succeeded in
  // isStabilized. The other one needs just the difference, and isStabilized stays false.
  const auto status =
      isStable ? stabilizer.GenerateStabilizedColorBuild(settings_.stabilizePar, *target, values, options,
                                                         flags, build.isStabilized, findStart)
               : stabilizer.GenerateBestMatchColorBuild(settings_.stabilizePar.difference, *target, values,
                                                        options, flags, findStart);
  // Values that an unfinished search has written are dropped together with the build.
  if (status != TStabilizer::done) return std::nullopt;
  return build;
}

InkConverter::InkValues InkConverter::LabToDstValues(ColorIn lab, const std::vector<bool>& inkMask) {
  const auto destination = LoadDstProc();
  if (!destination) return std::nullopt;
  std::vector<double> values(destination->GetNrInks(), 1.0);
  int result;
  // The order matters: LoadCMYKProcLink also returns 0 when no link is needed, and then there may
  // be none to ask. So NeedsDeviceLink comes first, and GetProcLink() is dereferenced last.
  if (MayUseUnifiedLink(*GetLibrary()) && NeedsDeviceLink() && LoadCMYKProcLink({.inkMask = inkMask}) == 0 &&
      GetProcLink()->IsUnified()) {
    const auto link = std::static_pointer_cast<TProcLinkUnified>(GetProcLink());
    result = link->GetInkInfo(lab, values, GetSubstrateWfc().get());
    // Tables mix inks that never printed together.
    if (const auto measured = std::dynamic_pointer_cast<TProcMC>(destination); measured && result == 0)
      result = measured->SnapToMeasuredCombination(values) || measured->AcceptsChannelValues(values) ? 0 : -1;
  } else {
    // Here the inkMask goes in with the options, while in the other branch it is part of the
    // request for the link.
    result = destination->FromLab(lab, values, {}, OptionsOf(*this, *destination, inkMask));
  }
  if (result != 0) return std::nullopt;
  return values;
}

// The values cover the inks of the destination only, so callers that need the custom channels
// extend them. Without a unified link they come from the profile.
InkConverter::InkValues InkConverter::GetUnifiedConversion(const InkHandle& ink, Mappings mappings) {
  const auto lab = GetInkSimulator().GetReferenceLab(ink, mappings);
  return lab ? LabToDstValues(*lab) : std::nullopt;
}

// Goes there and back: the values are turned into Lab, Lab into values again, and each channel may
// differ by 0.3 at most. 0.50 against 0.75 passes, 0.20 against 0.60 fails, and one such channel
// is enough to refuse all.
bool InkConverter::ValidateCustomValues(std::span<const double> values, const std::vector<bool>& inkMask) {
  constexpr double kTolerance = 0.3;
  const auto press = LoadDstProc();
  // The number of values has to be checked before ToLab reads them as channels of this press.
  if (!press || std::cmp_not_equal(values.size(), press->GetNrInks()) || !press->AcceptsChannelValues(values))
    return false;
  std::array<double, 3> lab;
  const TProc::ToXYZPar par{.intent = GetIntent(),
                            .illuminant = GetLibrary()->GetIlluminant(settings_.illuminant)};
  const InkValues found = press->ToLab(values, lab, par) == 0 ? LabToDstValues(lab, inkMask) : std::nullopt;
  return found &&
         std::ranges::equal(*found, values, [](double a, double b) { return std::abs(a - b) <= kTolerance; });
}

TColTransfInkSimulator& InkConverter::GetInkSimulator() {
  // Made at the first use and kept, so later calls share one simulator.
  if (!simulator_) simulator_ = std::make_unique<TColTransfInkSimulator>(*this);
  return *simulator_;
}

InkHandle InkConverter::AdjustInkWhitePointToSource(const TInk& ink) {
  // Beside its paper an ink looks the same on any.
  if (IsAppearanceMatch(GetIntent())) return nullptr;
  // Null means that there is no adjusted ink: without a source process or a database, too.
  const auto source = LoadSrcProc();
  const auto inks = GetLibrary()->GetInkDatabase();
  return source && inks ? inks->AdjustInkWhitePointToProfile(ink, *source) : nullptr;
}

// A press whose own profile prints spot colours best.
bool IsGlossPress(const TProc& press) { return EqualsCi(press.GetName(), "HpIndigoGlossExp05_EPMv1.icc"); }

int InkConverter::GetRefineColorBuildFlags() {
  constexpr int kRefine = 1;
  switch (type_) {
    case TQor::ColTransfType::Orlend:
      return kRefine | TStabilizer::keepInksOfCmyk;
    case TQor::ColTransfType::Digital: {
      const auto press = LoadDstProc();
      // A destination that can't be loaded counts as an ordinary press and gets the refining
      // flags.
      return press && IsGlossPress(*press) ? TStabilizer::dontRefine
                                           : kRefine | TStabilizer::keepInksOfCmyk | TStabilizer::avoidTraces;
    }
    case TQor::ColTransfType::Proof:
      return kRefine | TStabilizer::keepInks | TStabilizer::avoidTraces;
    default:
      return TStabilizer::dontRefine;
  }
}
