/*
 * Makes one byte table for each ink, which a job applies to its samples before or after they are
 * converted. An input table joins the lift of light tints, the correction of spot tints and the
 * dot gain; an output table is a tuning curve alone. No result means that a curve failed and the
 * converter has the error; an empty vector is a success without any curves to apply.
 */
#include "strategy/job/conversion_curves.h"

#include <algorithm>

#include "curve/tcorrectionpit.h"
#include "devicelink/table/table_sampling.h"
#include "strategy/job/ink_converter.h"

namespace {

using Curve = std::optional<ByteTable>;

// The name of the strategy is put behind the text, so the text has to end with the words that lead
// to it.
std::nullopt_t Fail(InkConverter& converter, const std::string& text) {
  converter.Fail("TColTransf::InitConvert : " + text + converter.GetName());
  return std::nullopt;
}

std::nullopt_t Fail(InkConverter& converter, const std::string& text, const TQor::InkInfo& ink) {
  return Fail(converter, text + " for " + ink.GetBookName() + " " + ink.GetInkName() + " in strategy ");
}

const ByteTable& Unchanged() {
  static const ByteTable unchanged = MakeByteTable({});
  return unchanged;
}

// With cutoff 0.97 and lightest 0.9, lift is 3 and end is 10: 5 percent becomes 5 + 3 * 0.5 = 6.5,
// and from 10 percent on nothing changes. Zero stays zero, so that blank areas get no ink. When
// lightest is 1, end is 0 and the first test catches every value before the division.
ByteTable LiftLightTints(const CurveInput::Bump& bump) {
  if (bump.cutoff == 1) return Unchanged();
  const double lift = 100 * (1 - bump.cutoff), end = 100 * (1 - bump.lightest);
  const auto lifted = [=](double percent) {
    return percent <= 0 || percent >= end ? percent : percent + lift * (1 - percent / end);
  };
  return MakeByteTable(lifted);
}

// What makes the tints of a spot ink look as they should, whichever way it is converted.
Curve CorrectTints(InkConverter& converter, const CurveInput& input) {
  // For a proof, optimized curves also need linearizeSpotColors. An ink with an opaque solid never
  // gets one, only the linearization; an ink that fits neither case stays unchanged.
  const StrategySettings& settings = converter.GetSettings();
  const bool optimizes = settings.useOptimizedDgc && (!converter.IsProof() || settings.linearizeSpotColors);
  Curve curve = Unchanged();
  if (optimizes && input.opaqueSolid.empty() && input.link && input.spotInk && input.spotInk->IsRealInk())
    curve = converter.MakeOptimizedInkCurve(*input.spotInk, *input.link, input.channel);
  else if (settings.linearizeSpotColors && !input.opaqueSolid.empty()) {
    // The solid comes in percent, and the curve is asked for with parts of one: 80 becomes 0.8.
    std::vector<double> solid = input.opaqueSolid;
    for (double& ink : solid) ink /= 100;
    curve = converter.MakeSpotLinearizationCurve(solid);
  }
  if (curve) return curve;
  return Fail(converter, "Dgc could not be generated", input.mapped->GetInkInfo());
}

// The curve that an ink has among these, or else the general one. Unchanged for none.
Curve FindDotGain(const TLibrary& library, const std::vector<InkCurve>& curves, const TQor::InkInfo& ink,
                  const std::optional<TCorrectionPit>& general) {
  // An entry of its own takes the ink away from the general curve even when its name is empty.
  // Only a named curve without dot gain counts as a failure.
  const auto own = std::ranges::find(curves, ink, &InkCurve::ink);
  if (own == curves.end()) return general ? general->GetByteTable() : Unchanged();
  if (own->curve.empty()) return Unchanged();
  const TCorrectionPit curve(library, own->curve);
  return curve.HasDotGain() ? Curve(curve.GetByteTable()) : std::nullopt;
}

// A job without curves runs faster.
std::vector<ByteTable> DropUnchanged(std::vector<ByteTable> tables) {
  // Tables are found by the number of the ink, so one that changes something keeps all the others
  // in place.
  if (std::ranges::count(tables, Unchanged()) == std::ssize(tables)) tables.clear();
  return tables;
}

}  // namespace

std::optional<std::vector<ByteTable>> MakeInputCurves(InkConverter& converter,
                                                      std::span<const CurveInput> inputs) {
  const StrategySettings& settings = converter.GetSettings();
  // Loaded once for all inks, and a failure here ends the job even if each ink has a curve of its
  // own.
  std::optional<TCorrectionPit> general;
  if (!settings.defaultDgc.empty()) {
    general.emplace(*converter.GetLibrary(), settings.defaultDgc);
    if (!general->HasDotGain())
      return Fail(converter, "Dgc file " + settings.defaultDgc + " could not be loaded for strategy ");
  }
  std::vector<ByteTable> tables;
  for (const CurveInput& input : inputs) {
    const TQor::InkInfo ink = input.mapped->GetInkInfo();
    const Curve tints = CorrectTints(converter, input);
    // CorrectTints has set the error already.
    if (!tints) return std::nullopt;
    const Curve dotGain = FindDotGain(*converter.GetLibrary(), settings.inkBasedDgcs, ink, general);
    if (!dotGain) return Fail(converter, "Dgc file could not be loaded", ink);
    tables.push_back(Join(Join(LiftLightTints(input.bump), *tints), *dotGain));
  }
  return DropUnchanged(std::move(tables));
}

std::optional<std::vector<ByteTable>> MakeOutputCurves(InkConverter& converter,
                                                       std::span<const TQor::InkInfo> channels) {
  std::vector<ByteTable> tables;
  for (const TQor::InkInfo& ink : channels) {
    // Without a general curve, a channel that has no tuning curve stays unchanged.
    const Curve curve = FindDotGain(*converter.GetLibrary(), converter.GetSettings().tuningCurves, ink, {});
    if (!curve) return Fail(converter, "Tuning Curve could not be loaded", ink);
    tables.push_back(*curve);
  }
  return DropUnchanged(std::move(tables));
}
