/*
 * Turns measured charts, or choices made by eye, into limits, curves and totals. A new chart has
 * its columns arranged, is judged for misreadings and exchanged inks, and only then are numbers
 * read from it. The setters work on a copy of the values, raise its version where older rules
 * would convert differently, and pass it with the charts to TakeOver, which puts all in place or
 * refuses and changes nothing. Restore starts from stored values and uses the same finders on
 * stored charts for what those values lack.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "cgats/column_inks.h"
#include "cgats/judged_sheet.h"
#include "cgats/patch_order.h"
#include "cgats/ramps.h"
#include "cgats/table_patch.h"
#include "inklimit/inklimit_log.h"
#include "inklimit/overprint_limits.h"
#include "inklimit/reference_charts.h"
#include "inklimit/single_limits.h"
#include "inklimit/tinklimit.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/numeric/finite.h"
#include "platform/text/has_index.h"
#include "platform/text/messages.h"

namespace {

using QorInkLimit::Step;

constexpr int kRefused = 1;
constexpr const char* kRanges =
    "Each ink takes a limit of 0 to 100 %, white too, two together 0 to 200 %, and all 100 to 400 %.";
constexpr int kBlack = 3;

int Refuse(std::string_view why) {
  ILLogError("%s", why);
  return kRefused;
}

TCgats Arrange(TLibrary& library, const TCgats& chart, TQor::InkSet inkSet) {
  // Puts the columns in the order of the ink set, so that the code after this can use the number
  // of a column as the number of an ink.
  return WithLabs(library, OrderColumns(chart, GetNamedInks(chart), GetInkSetInksInInkSet(inkSet)));
}

SolidsOnPaper FindSolidsOf(const TCgats& chart) {
  const PatchOrder order(chart);
  return FindSolids(chart.GetNrProcessColors(), [&](int ink) -> std::optional<std::array<double, 3>> {
    std::vector<double> patch(chart.GetNrProcessColors());
    // A negative ink leaves all amounts at 0, which looks up the bare paper.
    if (ink >= 0) patch[ink] = 100;
    const auto rows = order.Find(patch);
    // A missing patch is no error here: FindSolids is told that there is nothing. Of several equal
    // patches the first counts.
    if (rows.empty()) return std::nullopt;
    std::array<double, 3> lab;
    std::ranges::copy(chart.GetLab(rows[0]), lab.begin());
    return lab;
  });
}

// The chart as it counts, so that it says the same when it is opened again. Null for a misread sheet.
TInkLimit::Chart TakeSheet(JudgedSheet sheet, TQor::InkSet inkSet) {
  const auto inks = GetInkSetInksInInkSet(inkSet);
  // With a fault there may be no chart to look at, so the solids are only compared while there is
  // none.
  if (sheet.fault.empty())
    sheet.fault = TellExchangedInks(inks, GetUsualLooks(inks), FindSolidsOf(*sheet.chart));
  // Refuse is called for its message; the comma drops its number and null is returned. Slips that
  // come this far don't refuse the sheet, they are just told.
  if (!sheet.fault.empty()) return Refuse(sheet.fault), nullptr;
  if (!sheet.slips.empty()) reuse_warn(kWarning, TellSlips(sheet.slips));
  return sheet.chart;
}

// Without its solid, as when measuring was broken off, an ink would end where its ramp does.
std::string TellMissingSolids(const TCgats& chart, TQor::InkSet inkSet) {
  constexpr double kSolid = 95;
  const auto inks = GetInkSetInksInInkSet(inkSet);
  const auto ramps = ReadRamps(chart, static_cast<int>(inks.size()));
  // The last patch of a ramp stands for its greatest amount. A ramp that stops at 80 is refused,
  // one that reaches 95 will do.
  for (std::size_t ink = 0; ramps && ink < inks.size(); ++ink)
    if (ramps->inks[ink].back().amount < kSolid)
      return "The chart has no solid " + GetInkNameFromInkSetInk(inks[ink]) + ". Measure all of it.";
  return {};
}

// Spot colours are none of the inks that are limited.
TInkLimit::Chart TakeRamps(TLibrary& library, const TCgats& chart, TQor::InkSet inkSet) {
  // The checks form a chain in which each runs only while no fault is found. So the first fault is
  // the one that is told, and later checks can rely on earlier ones, as TellMissingSolids does on
  // the chart from JudgeSheet.
  JudgedSheet sheet{.chart = nullptr, .fault = TellOtherScale(chart)};
  const TCgats arranged = Arrange(library, chart, inkSet);
  // Spot colours are looked for in the chart as it came, ramps in the arranged one, where the
  // columns are those of the ink set.
  if (sheet.fault.empty() && (chart.IsSpotColorDefined() || !ReadRamps(arranged, GetNrInksInInkSet(inkSet))))
    sheet.fault = "The chart lacks the paper, or a measured ramp of each process ink.";
  if (sheet.fault.empty()) sheet = JudgeSheet(arranged);
  if (sheet.fault.empty()) sheet.fault = TellMissingSolids(*sheet.chart, inkSet);
  if (sheet.fault.empty()) sheet.fault = TellDecisiveSlips(sheet);
  return TakeSheet(std::move(sheet), inkSet);
}

TInkLimit::Chart TakeOverprints(TLibrary& library, const TCgats& chart, InkLimitValues values,
                                std::span<const int> places) {
  JudgedSheet sheet{.chart = nullptr, .fault = TellOtherScale(chart)};
  const TCgats arranged = Arrange(library, chart, values.inkSet);
  if (sheet.fault.empty() && !FindReach(arranged, places))
    sheet.fault = "The chart lacks patches of the one to print, or their colours.";
  // When the third step is set again, the total it found before must not count in what was
  // printed. Only this copy of the values is changed.
  values.step = std::min(values.step, Step::Tones);  // it was printed through the steps before
  const auto limiter = InkLimiter::Make(values);
  const auto limit = [&](std::span<const double> in, std::span<double> out) { limiter->Convert(in, out); };
  if (sheet.fault.empty()) sheet = JudgeSheet(arranged, limit);
  return TakeSheet(std::move(sheet), values.inkSet);
}

// Several rules may each ask for a version; the highest wins, and none lowers it.
void RaiseVersion(InkLimitValues& values, int version) { values.version = std::max(values.version, version); }

// A step that is set takes back the tones and the total: they were measured with what it changes.
InkLimitValues BeginStep(Step step, InkLimitValues values) {
  // Limits, white and the version are carried over from the values given. 400 and 200 are the most
  // that SetTotal lets through.
  values.step = step;
  values.curves.clear();
  values.referenceInk = 0;
  values.total = 400;
  values.secondaries = 200;
  values.reach.reset();
  return values;
}

// What the chart of the first step tells of inks that are limited since.
std::optional<Ramps> ReadLimitedInks(const TInkLimit::Chart& singleInks, std::span<const double> limits) {
  // Without a chart, as when the limits were chosen by eye, there is nothing to tell, and
  // FindToneCurves has to do without.
  auto ramps = singleInks ? ReadRamps(*singleInks, static_cast<int>(limits.size())) : std::nullopt;
  // Puts the old amounts on the scale that holds since the limits. With a limit of 0.8 the patch
  // of 40 % is what 50 % prints now, as 40 / 0.8 = 50, and one of 90 % becomes 112.5, more than
  // can be printed any longer.
  for (std::size_t ink = 0; ramps && ink < limits.size(); ++ink)
    for (Ramps::Patch& tone : ramps->inks[ink]) tone.amount /= limits[ink];
  return ramps;
}

// Near grey the first three inks share the highest limit of them and the curve that ends highest. Of several
// that end alike it is one that was measured with that limit.
void LetInksWithMostRefer(ToneCurves& curves, std::span<const double> limits) {
  constexpr double kLess = 0.01;  // percent of ink, which nobody sees
  const auto most = std::ranges::max_element(limits.first(kBlack)) - limits.begin();
  // With limits 0.8, 1 and 0.9 and all three curves ending at 100, the first and third are capped
  // at 99.99, so the second is the highest. This has to happen before FindReferenceInk. As the
  // difference is in the curves themselves, Restore finds the same ink again from stored ones.
  for (int ink = 0; ink < kBlack; ++ink)
    if (limits[ink] < limits[most] && curves.inks[ink].back() == curves.inks[most].back())
      for (double& amount : curves.inks[ink]) amount = std::min(amount, curves.inks[most].back() - kLess);
  curves.reference = FindReferenceInk(curves.inks);
}

std::optional<ToneCurves> ReadToneCurves(const TCgats& chart, SolidBlack solidBlack,
                                         const TInkLimit::Chart& singleInks, std::span<const double> limits) {
  const auto ramps = ReadRamps(chart, static_cast<int>(limits.size()));
  const auto before = ReadLimitedInks(singleInks, limits);
  auto curves = ramps ? FindToneCurves(*ramps, solidBlack, before ? &*before : nullptr) : std::nullopt;
  if (curves) LetInksWithMostRefer(*curves, limits);
  return curves;
}

void SetTotal(InkLimitValues& values, double total, double secondaries) {
  values.step = Step::TotalInk;
  // Larger totals are cut to the maximum and not refused. Totals that are too small pass here and
  // are left to the check in TakeOver.
  values.total = std::min(total, 400.0);
  values.secondaries = std::min(secondaries, 200.0);
}

// Where black prints fully, too.
double TotalOf(const MeasuredReach& reach) { return (3 * reach[kAllThreeInks].back() + 1) * 100; }

// How far each colour goes only counts with four inks.
void SetReach(InkLimitValues& values, const MeasuredReach& reach) {
  const auto isLimited = [](const auto& onBlacks) { return std::ranges::min(onBlacks) < 1; };
  // Cleared first, so that nothing stays from an earlier chart when the new one has no limit to
  // tell.
  values.reach.reset();
  if (values.singleLimits.size() == 4 && std::ranges::any_of(reach, isLimited)) values.reach = reach;
}

// By the rules before, all colours without black are greys, and those print with the highest limit of the
// three colours: the others would hardly count.
void RaiseVersionForSingleLimits(InkLimitValues& values) {
  if (std::ranges::min(std::span(values.singleLimits).first(kBlack)) < 1) RaiseVersion(values, 3);
}

// Programs that know only the rules before would convert differently.
void RaiseVersionForTotal(InkLimitValues& values) {
  // Black and any inks after it. With four inks only the limit of black can raise the version
  // here; with more, the limits of extra inks do so as well, and so do curves.
  const auto fromBlack = std::span(values.singleLimits).subspan(kBlack);
  const bool haveExtraInks = fromBlack.size() > 1;
  if (std::ranges::min(fromBlack) < 1 || (haveExtraInks && !values.curves.empty())) RaiseVersion(values, 6);
}

// How much the step takes away or changes, as a part of the ink.
double GetStrength(const InkLimitValues& values, Step step) {
  // All three steps are measured on one scale from 0: a lowest limit of 0.7 gives 0.3, a total of
  // 300 gives 0.25, and a curve that has 60 at its middle gives at least 0.1.
  if (step == Step::SingleInks) return 1 - std::ranges::min(values.singleLimits);
  if (step == Step::TotalInk) return 1 - values.total / 400;
  double most = 0;
  for (const auto& curve : values.curves)
    for (std::size_t i = 0; i < curve.size(); ++i)
      most = std::max(most, std::abs(curve[i] / 100 - static_cast<double>(i) / (curve.size() - 1)));
  return most;
}

// A chart that was printed through what its own step had found asks for nothing more, and the press would go
// on without both.
void TellLostCorrection(Step step, const InkLimitValues& before, const InkLimitValues& found) {
  // If the step took away 0.4 before, anything below 0.2 is reported. This needs the values from
  // before, so callers come here ahead of TakeOver. It only warns, and the new result is still
  // used.
  if (before.step >= step && GetStrength(found, step) < GetStrength(before, step) / 2)
    reuse_warn(
        kWarning,
        "The chart asks for much less than this step of the ink limitation had found before. If it was "
        "printed through that, go back to the step before it, and print it again.");
}

}  // namespace

int TInkLimit::TakeOver(InkLimitValues values, InkLimitContent::Charts charts) {
  // Done before the check, so that the numbers that are checked are the ones that are kept and
  // converted with.
  for (double& limit : values.singleLimits) limit = WithoutBlur(limit);
  for (double* const limit : {&values.total, &values.secondaries, &values.white})
    *limit = WithoutBlur(*limit);
  // Nothing of the object has changed up to here, which is what lets every setter promise that a
  // refusal leaves all as it was.
  if (!values.AreSound()) return Refuse(kRanges);
  // Made before the members are replaced and outside the lock, so converting threads wait only for
  // the exchange of a pointer. Those that hold the old limiter finish with it.
  auto limiter = InkLimiter::Make(values);
  values_ = std::move(values);
  measured_ = std::move(charts);
  const std::lock_guard lock(lock_);
  limiter_ = std::move(limiter);
  return 0;
}

int TInkLimit::SetStep1fromCgats(const TCgats& chart) {
  const Chart measured = TakeRamps(*library_, chart, values_.inkSet);
  // Ramps are read from the chart as it was judged, which is also the one that is kept, and not
  // from the one passed in.
  const auto ramps = measured ? ReadRamps(*measured, InkCount()) : std::nullopt;
  if (!ramps) return kRefused;
  InkLimitValues found = BeginStep(Step::SingleInks, values_);
  found.singleLimits = FindSingleLimits(*ramps);
  RaiseVersionForSingleLimits(found);
  TellLostCorrection(Step::SingleInks, values_, found);
  // Charts that aren't named here become null, so those of tones and overprints go together with
  // their results.
  return TakeOver(std::move(found), {.singleInks = measured});
}

int TInkLimit::SetStep1fromVisual(std::span<const double> limits) {
  // The copy below writes one limit for each percent into a list that has room for InkCount of
  // them, so the numbers must agree first.
  if (std::cmp_not_equal(limits.size(), InkCount()))
    return Refuse("There are " + std::to_string(limits.size()) + " limits for " + std::to_string(InkCount()) +
                  " inks.");
  InkLimitValues found = BeginStep(Step::SingleInks, values_);
  std::ranges::transform(limits, found.singleLimits.begin(), [](double percent) { return percent / 100; });
  RaiseVersionForSingleLimits(found);
  // The chart of the first step stays although the eye has decided: ReadLimitedInks can still use
  // it when tones are measured.
  return TakeOver(std::move(found), {.singleInks = measured_.singleInks});
}

int TInkLimit::SetStep2fromCgats(const TCgats& chart, SolidBlack solidBlack) {
  if (!HasDone(Step::SingleInks)) return kRefused;
  const Chart measured = TakeRamps(*library_, chart, values_.inkSet);
  // While all limits are 1 nothing was cut off between the two steps, and one chart may serve for
  // both. Once an ink is limited, a second print must differ from the first, so equal measurements
  // mean that the wrong chart was given.
  if (measured && measured_.singleInks && std::ranges::min(values_.singleLimits) < 1 &&
      measured->HasSameMeasurementsAs(*measured_.singleInks))
    return Refuse(
        "This is the chart of the first step, which was printed without the limits of single inks.");
  auto curves = measured ? ReadToneCurves(*measured, solidBlack, measured_.singleInks, values_.singleLimits)
                         : std::nullopt;
  if (!curves) return kRefused;
  InkLimitValues found = BeginStep(Step::Tones, values_);
  found.curves = std::move(curves->inks);
  found.referenceInk = curves->reference;
  // By the rules before, all colours without black are greys, and those print by one curve.
  RaiseVersion(found, 3);
  TellLostCorrection(Step::Tones, values_, found);
  return TakeOver(std::move(found), {.singleInks = measured_.singleInks, .tones = measured});
}

std::optional<std::vector<double>> TInkLimit::SimulateStep2(const TCgats& chart,
                                                            SolidBlack solidBlack) const {
  // The same way to the curves as in SetStep2fromCgats, with the limits as they stand. Nothing is
  // stored, and neither a finished first step nor a different chart is asked for.
  const Chart measured = TakeRamps(*library_, chart, values_.inkSet);
  const auto curves = measured
                          ? ReadToneCurves(*measured, solidBlack, measured_.singleInks, values_.singleLimits)
                          : std::nullopt;
  if (!curves) return std::nullopt;
  return JoinCurves(curves->inks);
}

int TInkLimit::SetStep3fromCgats(const TCgats& chart, int group) {
  const auto groups = GetOverprintGroups(values_.inkSet);
  if (!HasDone(Step::SingleInks)) return kRefused;
  if (!HasIndex(groups, group)) return Refuse("There is no such group of inks.");
  const Chart measured = TakeOverprints(*library_, chart, values_, groups[group]);
  const auto reach = measured ? FindReach(*measured, groups[group]) : std::nullopt;
  if (!reach) return kRefused;
  // Starts from the present values and not from BeginStep, since the single limits and curves were
  // in use when this chart was printed and must stay.
  InkLimitValues found = values_;
  // For the other groups the values and the step remain as they are, and just the chart is added.
  if (group == 0) {
    SetReach(found, *reach);
    // If the three colours reach 0.6 where black is full, the total is (3 * 0.6 + 1) * 100 = 280
    // %. Two inks together are not limited by a chart, hence 200.
    SetTotal(found, TotalOf(*reach), 200);
    RaiseVersionForTotal(found);
    TellLostCorrection(Step::TotalInk, values_, found);
  }
  // A copy with one group replaced, so charts of the other groups and of earlier steps are kept.
  auto charts = measured_;
  charts.overprints[group] = measured;
  return TakeOver(std::move(found), std::move(charts));
}

int TInkLimit::SetStep3fromVisual(std::span<const double> totals) {
  if (!HasDone(Step::SingleInks)) return kRefused;
  // This has to come before SetTotal, whose cap would make an acceptable 400 of infinity.
  if (totals.empty() || !AllFinite(totals)) return Refuse(kRanges);
  InkLimitValues found = values_;
  // The second number may be left out; two inks together are then not limited.
  SetTotal(found, totals[0], totals.size() > 1 ? totals[1] : 200);
  RaiseVersionForTotal(found);
  return TakeOver(std::move(found), measured_);
}

int TInkLimit::Revert(Step step) {
  // HasDone lets this go back or stay, but not ahead to a step that wasn't reached.
  if (step < Step::None || !HasDone(step)) return kRefused;
  InkLimitValues reverted = values_;
  reverted.step = step;
  // The step alone would not keep the curves out: a total that is set next lifts it past Tones,
  // and SingleInks would then apply them again.
  if (step < Step::Tones) reverted.curves.clear(), reverted.referenceInk = 0;
  return TakeOver(std::move(reverted), measured_);
}

int TInkLimit::SetValueForWhite(double percent) {
  // The step isn't touched, so white can be changed between steps, and BeginStep carries it on to
  // later ones.
  InkLimitValues changed = values_;
  changed.white = percent / 100;
  if (percent != 100) RaiseVersion(changed, 4);
  return TakeOver(std::move(changed), measured_);
}

// What the file tells counts; its charts tell what is missing.
bool TInkLimit::Restore(const InkLimitContent& content, std::string_view file) {
  const auto fail = [file](std::string_view where) {
    ILLogError("TInkLimit::TInkLimit(%s) - error in %s", file, where);
    return false;
  };
  const InkLimitContent::Charts& charts = content.charts;
  InkLimitValues values = content.values;
  // Members may be written before all checks are through, because Make drops the whole object when
  // this returns false.
  referenceProfile_ = content.referenceProfile;
  // The constructor has already set the least version for this number of inks, and a lower one in
  // the file is lifted to it.
  RaiseVersion(values, values_.version);
  if (values.white != 1) RaiseVersion(values, 4);

  if (values.singleLimits.empty() && charts.singleInks) {
    const auto ramps = ReadRamps(*charts.singleInks, InkCount());
    if (!ramps) return fail("InitIL_SinglefromMeas");
    values.singleLimits = FindSingleLimits(*ramps);
  }
  // With neither limits nor a chart of single inks no step is done. Version and white are kept,
  // limits remain at 1, and as TakeOver is not called there is no limiter yet. Charts of later
  // steps are not looked at.
  if (values.singleLimits.empty()) {
    values_.version = values.version;
    values_.white = values.white;
    return values_.AreSound() || fail("White");
  }
  if (std::cmp_not_equal(values.singleLimits.size(), InkCount())) return fail("InitIL_Single");
  // Limits imply their step, even if the file tells a lower one. A higher one stays.
  values.step = std::max(values.step, Step::SingleInks);

  if (values.curves.empty() && charts.tones) {
    auto curves =
        ReadToneCurves(*charts.tones, SolidBlack::asMeasured, charts.singleInks, values.singleLimits);
    if (!curves) return fail("CreateLin");
    values.curves = std::move(curves->inks);
  }
  if (!values.curves.empty()) {
    // Found anew from the curves, whether they were stored or just read from the chart, so a
    // number in the content doesn't count.
    values.referenceInk = FindReferenceInk(values.curves);
    values.step = std::max(values.step, Step::Tones);
  }

  const auto reach = charts.overprints[0]
                         ? FindReach(*charts.overprints[0], GetOverprintGroups(values.inkSet)[0])
                         : std::nullopt;
  // How far the colours go is read from the chart even when the file tells the total; the total
  // itself is only worked out when that step is missing.
  if (reach) SetReach(values, *reach);
  if (values.step < Step::TotalInk && reach) SetTotal(values, TotalOf(*reach), 200);
  // SetTotal would have raised the step, so being here with a chart means that it could not be
  // read.
  if (values.step < Step::TotalInk && charts.overprints[0]) return fail("SetStep3fromCgats");
  // Stored numbers pass the same check of ranges as those of a new step, and the limiter is made
  // here.
  return TakeOver(std::move(values), charts) == 0 || fail("InitIL_Single");
}
