/*
 * Finds the percents that an opaque ink prints as a solid on the channels of the output. The
 * source names the way to get them, and each way yields percents of the destination inks, or
 * nothing. Values that need barred inks are then replaced by the nearest colour without them, and
 * the result is spread over ordinary channels, double strikes and extra inks. Later steps rely on
 * this order, as the spreading expects a value for each custom channel.
 */
#include "strategy/job/opaque_solids.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/job/ink_converter.h"
#include "strategy/job/link_settings.h"
#include "strategy/percents.h"

using TQor::CmykPolicy;
using TQor::ColTransfMatch;
using TQor::RenderingIntent;

namespace {

using By = OpaqueInkSource::By;
// Of each ink of the destination, and behind them of the extra inks with custom values.
using Percents = std::optional<std::vector<double>>;

// Returns an empty result, so that a step can report and leave in one statement.
Percents Fail(InkConverter& converter, const std::string& text) {
  converter.Fail("TColTransf::InitConvert : " + text);
  return std::nullopt;
}

Percents PercentsOf(const InkConverter::InkValues& values) {
  return values ? Percents(ToPercents(*values)) : std::nullopt;
}

Percents ConvertByColour(InkConverter& converter, const InkHandle& ink, const std::vector<bool>& inkMask) {
  auto build = converter.GenerateColorimetricConversion(ink, inkMask, InkConverter::Stabilize::asSet,
                                                        InkConverter::Mappings::ignored);
  return build ? Percents(ToPercents(build->values)) : std::nullopt;
}

// Digital output goes by colour, other output by its profile. This is also where a table without
// the ink ends up.
Percents ConvertByProfile(InkConverter& converter, const InkHandle& ink, const std::vector<bool>& inkMask) {
  return converter.IsDigital() ? ConvertByColour(converter, ink, inkMask)
                               : PercentsOf(converter.OutputProfileConversion(*ink, inkMask));
}

Percents ConvertByTable(InkConverter& converter, const OpaqueInkSource& source,
                        const std::vector<bool>& inkMask) {
  const Percents found = converter.GetTableValues(source.table, source.ink->GetInkInfo(), inkMask);
  return found ? found : ConvertByProfile(converter, source.ink, inkMask);
}

// What a link prints for the solid.
Percents ConvertByLink(InkConverter& converter, const InkHandle& ink, TProc& destination,
                       RenderingIntent intent, const std::vector<bool>& inkMask) {
  const StrategySettings& settings = converter.GetSettings();
  // Light and limits are those of the job's other links; only the intent is replaced by that of
  // the caller.
  auto request = MakeLinkPar(converter, converter.ChooseForPress().special, inkMask);
  request.intent = intent;
  // A source process of just this ink, under the same light as the link, lets the link treat the
  // spot ink like any other input.
  const auto source = converter.GetLibrary()->GetProcFac()->MakeProc(
      {.inks = {ink}, .name = converter.GetSrcDstProfileNames().source, .illuminant = request.illuminant});
  if (!source) return Fail(converter, "Error creating source profile for smallest dE algorithm");
  auto par = TProcLinkPar::Make(settings.linkProduct, source, destination.shared_from_this(), request);
  if (!par) return Fail(converter, "Error creating device link for smallest dE algorithm");
  std::vector<double> device(destination.GetNrInks());
  // The single device value 0 is the solid of the source's only ink.
  if (std::make_shared<TProcLink>(std::move(*par))->CalculateSamples(std::array{0.0}, device) != 0)
    return Fail(converter, "Error creating baseline for smallest dE algorithm");
  return ToPercents(device);
}

// Searches the destination for the inks nearest to the colour of the ink, starting from a plain
// conversion. Matching solids starts from the output profile and compares colours absolutely;
// otherwise a link gives the start, and colours are relative to the paper unless the intent is
// absolute.
Percents FindSmallestDeltaE(InkConverter& converter, const InkHandle& ink, const std::vector<bool>& inkMask) {
  const StrategySettings& settings = converter.GetSettings();
  const auto destination = converter.LoadDstProc();
  if (!destination) return std::nullopt;
  const RenderingIntent intent =
      converter.NeedsDeviceLink() ? RenderingIntent::Relative : converter.GetIntent();
  const bool matchesSolids = settings.match == ColTransfMatch::Solids;
  const TIlluminant* const light = converter.GetLibrary()->GetIlluminant(settings.illuminant);
  TProc::MatchOptions options{.relative = !matchesSolids && intent != RenderingIntent::Absolute,
                              .illuminant = converter.FindLightFor(*destination),
                              .cmykPolicy = converter.ChooseForPress().special.GetPolicyFor(*destination),
                              .start = matchesSolids
                                           ? PercentsOf(converter.OutputProfileConversion(*ink, inkMask))
                                           : ConvertByLink(converter, ink, *destination, intent, inkMask),
                              .limits = {.mask = inkMask, .maxCoverage = converter.GetMaxCoverage()}};
  // The wanted colour has to have the same reference as the search, or the white of the paper
  // would count as a difference.
  const auto lab =
      ink->GetLabValue(light, nullptr, options.relative ? TInk::RelativeTo::paper : TInk::RelativeTo::light);
  if (!options.start || !lab) return std::nullopt;
  if (options.cmykPolicy != CmykPolicy::WithinTolerance)
    return destination->FindBestMatch(*lab, options).inks;
  // Tolerance is settled by two searches. With a tolerance of 2, a first match at 1.4 is kept,
  // while one at 2.6 is dropped and the search runs again with the policy off.
  options.cmykPolicy = CmykPolicy::Always;
  TProc::Match match = destination->FindBestMatch(*lab, options);
  if (match.difference <= settings.special.tolerance) return match.inks;
  options.cmykPolicy = CmykPolicy::Off;
  return destination->FindBestMatch(*lab, options).inks;
}

// Values of a host or of a table can need inks that the job bars. The others then print what is nearest to
// their colour. Inks that the strategy itself leaves free are left by converted colours alone.
Percents WithoutBarredInks(InkConverter& converter, Percents percents, const std::vector<bool>& inkMask) {
  // A mask equal to the converter's own bars nothing for the job in particular, so the values pass
  // unchanged.
  if (!percents || inkMask.empty() || inkMask == converter.GetMcChannelMask()) return percents;
  const auto destination = converter.LoadDstProc();
  if (!destination) return std::nullopt;
  // Values of extra inks may follow those of the destination, and a short list may end before
  // them; only the common part is checked.
  const std::size_t inks = std::min<std::size_t>(destination->GetNrInks(), percents->size());
  const InkLimits limits{.mask = inkMask, .maxCoverage = converter.GetMaxCoverage()};
  bool needsBarred = false;
  for (std::size_t ink = 0; ink < inks; ++ink) needsBarred |= (*percents)[ink] > 0 && !limits.Allows(ink);
  // Values that do without barred inks stay exactly as given, rather than being moved by a new
  // match.
  if (!needsBarred) return percents;

  const StrategySettings& settings = converter.GetSettings();
  std::vector<double> device = FromPercents(std::span(*percents).first(inks));
  // 150 percent becomes a device value of -0.5, which is held at 0, the solid, before the colour
  // is calculated.
  for (double& value : device) value = std::max(value, 0.0);  // double strikes
  std::array<double, 3> lab;
  const TProc::ToXYZPar par{.intent = RenderingIntent::Absolute,
                            .illuminant = converter.GetLibrary()->GetIlluminant(settings.illuminant)};
  if (destination->ToLab(device, lab, par) != 0) return std::nullopt;
  const auto nearest =
      destination->MatchLabGuess(lab, {.limits = limits}, {.illuminant = par.illuminant}).inks;
  // Only the destination inks are overwritten; values of extra inks behind them stay.
  std::ranges::copy(nearest | std::views::take(inks), percents->begin());
  return percents;
}

Percents FindPercents(InkConverter& converter, const OpaqueInkSource& source,
                      const std::vector<bool>& inkMask) {
  switch (source.by) {
    case By::customValues: {
      const AdvOptItem* const item = converter.GetAdvItem(converter.AdvItemFindInk(source.ink->GetInkInfo()));
      // Custom values need an entry for the ink; without one there is nothing to print, and the
      // caller reports it.
      return item ? converter.AdvItemGetValues(*item) : std::nullopt;
    }
    case By::smallestDeltaE:
      return FindSmallestDeltaE(converter, source.ink, inkMask);
    case By::colorBuild:
      return ConvertByColour(converter, source.ink, inkMask);
    case By::outputProfile:
      return ConvertByProfile(converter, source.ink, inkMask);
    case By::conversionTable:
      return ConvertByTable(converter, source, inkMask);
    case By::barePaper:
      // Zero for each channel is a valid result, unlike an empty one, which means failure.
      return std::vector<double>(converter.GetNrCustomChannels());
  }
  return std::nullopt;
}

}  // namespace

// Gives one percent for each channel of the output, or nothing after a failure. The converter has
// then been told why, either by the step that failed or by the general message here.
std::optional<std::vector<double>> FindOpaqueSolid(InkConverter& converter, const OpaqueInkSource& source,
                                                   const OutputSpace& output,
                                                   const std::vector<bool>& inkMask) {
  Percents percents = WithoutBarredInks(converter, FindPercents(converter, source, inkMask), inkMask);
  if (!percents) {
    // Unless a step has told why.
    if (converter.IsUsable())
      Fail(converter,
           "Error converting spotcolor " + source.ink->GetBookName() + " " + source.ink->GetName());
    return std::nullopt;
  }
  // Conversions may fill only the destination inks. With 4 of them and 2 custom extras, a list of
  // 4 grows to 6 with zeros, so that the lookups below stay within it.
  percents->resize(converter.GetNrCustomChannels());

  std::vector<double> channels(output.GetNrChannels());
  // Percents above 100 are split: 130 prints 100 on the ink's own channel and 30 on its double
  // strike, while 80 leaves the double strike at 0. Without a second channel the rest is lost.
  for (int ink = 0; ink < output.destinationInks; ++ink) {
    const double percent = (*percents)[ink];
    if (!source.onlyExtraInks) channels[ink] = std::min(percent, 100.0);
    if (const int again = output.doubleStrikes[ink]; again >= 0)
      channels[again] = std::max(percent - 100, 0.0);
  }
  // Extras have one position among the output channels and another among the custom values. With 4
  // destination inks, the second extra ink with customValue 0 fills channel 5 from percent 4.
  // Extras without a custom value, or not in this output, are passed over.
  for (const ExtraOutputInk& extra : converter.GetSettings().extraOutputInks) {
    const auto found = std::ranges::find(output.extraInks, extra.ink);
    if (extra.customValue >= 0 && found != output.extraInks.end())
      channels[output.destinationInks + (found - output.extraInks.begin())] =
          (*percents)[output.destinationInks + extra.customValue];
  }
  return channels;
}
