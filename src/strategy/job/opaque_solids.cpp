#include "strategy/job/opaque_solids.h"

#include <algorithm>
#include <array>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/job/link_settings.h"
#include "strategy/percents.h"
#include "strategy/tcoltransf.h"

using TQor::CmykPolicy;
using TQor::ColTransfMatch;
using TQor::RenderingIntent;

namespace {

using By = OpaqueInkSource::By;
// Of each ink of the destination, and behind them of the extra inks with custom values.
using Percents = std::optional<std::vector<double>>;

Percents Fail(TColTransf& strategy, const std::string& text) {
  strategy.Fail("TColTransf::InitConvert : " + text);
  return std::nullopt;
}

Percents PercentsOf(const TColTransf::InkValues& values) {
  return values ? Percents(ToPercents(*values)) : std::nullopt;
}

Percents ConvertByColour(TColTransf& strategy, const InkHandle& ink, const std::vector<bool>& inkMask) {
  auto build = strategy.GenerateColorimetricConversion(ink, inkMask);
  return build ? Percents(ToPercents(build->values)) : std::nullopt;
}

Percents ConvertByProfile(TColTransf& strategy, const InkHandle& ink, const std::vector<bool>& inkMask) {
  return strategy.IsDigital() ? ConvertByColour(strategy, ink, inkMask)
                              : PercentsOf(strategy.OutputProfileConversion(*ink, inkMask));
}

Percents ConvertByTable(TColTransf& strategy, const OpaqueInkSource& source,
                        const std::vector<bool>& inkMask) {
  const Percents found = strategy.GetTableValues(source.table, source.ink->GetInkInfo(), inkMask);
  return found ? found : ConvertByProfile(strategy, source.ink, inkMask);
}

// What a link prints for the solid.
Percents ConvertByLink(TColTransf& strategy, const InkHandle& ink, TProc& destination, RenderingIntent intent,
                       const std::vector<bool>& inkMask) {
  const StrategySettings& settings = strategy.GetSettings();
  auto request = MakeLinkPar(strategy, settings.special, {}, inkMask);
  request.intent = intent;
  const auto source = strategy.GetLibrary()->GetProcFac()->MakeProc(
      {.inks = {ink}, .name = strategy.GetSrcDstProfileNames().source, .illuminant = request.illuminant});
  if (!source) return Fail(strategy, "Error creating source profile for smallest dE algorithm");
  auto par = TProcLinkPar::Make(settings.linkProduct, source, destination.shared_from_this(), request);
  if (!par) return Fail(strategy, "Error creating device link for smallest dE algorithm");
  std::vector<double> device(destination.GetNrInks());
  if (std::make_shared<TProcLink>(std::move(*par))->CalculateSamples(std::array{0.0}, device) != 0)
    return Fail(strategy, "Error creating baseline for smallest dE algorithm");
  return ToPercents(device);
}

Percents FindSmallestDeltaE(TColTransf& strategy, const InkHandle& ink, const std::vector<bool>& inkMask) {
  const StrategySettings& settings = strategy.GetSettings();
  const auto destination = strategy.LoadDstProc();
  if (!destination) return std::nullopt;
  const RenderingIntent intent = strategy.NeedsDeviceLink() ? RenderingIntent::Relative : settings.intent;
  const bool matchesSolids = settings.match == ColTransfMatch::Solids;
  TProc::MatchOptions options{.relative = !matchesSolids && intent != RenderingIntent::Absolute,
                              .cmykPolicy = settings.special.GetPolicyFor(*destination),
                              .start = matchesSolids
                                           ? PercentsOf(strategy.OutputProfileConversion(*ink, inkMask))
                                           : ConvertByLink(strategy, ink, *destination, intent, inkMask),
                              .limits = {.mask = inkMask, .maxCoverage = settings.maxCoverage}};
  const auto lab = ink->GetLabValue(strategy.GetLibrary()->GetIlluminant(settings.illuminant), nullptr,
                                    options.relative ? TInk::RelativeTo::paper : TInk::RelativeTo::light);
  if (!options.start || !lab) return std::nullopt;
  if (options.cmykPolicy != CmykPolicy::WithinTolerance)
    return destination->FindBestMatch(*lab, options).inks;
  options.cmykPolicy = CmykPolicy::Always;
  TProc::Match match = destination->FindBestMatch(*lab, options);
  if (match.difference <= settings.special.tolerance) return match.inks;
  options.cmykPolicy = CmykPolicy::Off;
  return destination->FindBestMatch(*lab, options).inks;
}

Percents Find(TColTransf& strategy, const OpaqueInkSource& source, const std::vector<bool>& inkMask) {
  switch (source.by) {
    case By::customValues: {
      const AdvOptItem* const item = strategy.GetAdvItem(strategy.AdvItemFindInk(source.ink->GetInkInfo()));
      return item ? strategy.AdvItemGetValues(*item) : std::nullopt;
    }
    case By::smallestDeltaE:
      return FindSmallestDeltaE(strategy, source.ink, inkMask);
    case By::colorBuild:
      return ConvertByColour(strategy, source.ink, inkMask);
    case By::outputProfile:
      return ConvertByProfile(strategy, source.ink, inkMask);
    case By::conversionTable:
      return ConvertByTable(strategy, source, inkMask);
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::vector<double>> FindOpaqueSolid(TColTransf& strategy, const OpaqueInkSource& source,
                                                   const OutputSpace& output,
                                                   const std::vector<bool>& inkMask) {
  Percents percents = Find(strategy, source, inkMask);
  if (!percents) {
    // Unless a step has told why.
    if (strategy.IsUsable())
      Fail(strategy, "Error converting spotcolor " + source.ink->GetBookName() + " " + source.ink->GetName());
    return std::nullopt;
  }
  percents->resize(strategy.GetNrCustomChannels());

  std::vector<double> channels(output.GetNrChannels());
  for (int ink = 0; ink < output.destinationInks; ++ink) {
    const double percent = (*percents)[ink];
    if (!source.onlyExtraInks) channels[ink] = std::min(percent, 100.0);
    if (const int again = output.doubleStrikes[ink]; again >= 0)
      channels[again] = std::max(percent - 100, 0.0);
  }
  for (const ExtraOutputInk& extra : strategy.GetSettings().extraOutputInks) {
    const auto found = std::ranges::find(output.extraInks, extra.ink);
    if (extra.customValue >= 0 && found != output.extraInks.end())
      channels[output.destinationInks + (found - output.extraInks.begin())] =
          (*percents)[output.destinationInks + extra.customValue];
  }
  return channels;
}
