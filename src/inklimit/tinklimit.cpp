/*
 * Keeps the state of an ink limitation and answers from it: what to store, what converts, which
 * charts to print and which were measured. Conversion takes the constant limiter and a copy of the
 * encoding under the lock and works on them after letting go of it. The other state is read
 * without the lock, so it belongs to the thread that does the steps. Both ways to make an object
 * go through the private constructor; the one for stored content then fills it by Restore and
 * gives null when that fails.
 */
#include "inklimit/tinklimit.h"

#include <algorithm>
#include <cmath>

#include "cgats/column_inks.h"
#include "devicelink/tproc_link_par.h"
#include "inklimit/inklimit_log.h"
#include "inklimit/reference_charts.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/text/has_index.h"
#include "platform/text/messages.h"

using TQor::InkSet;

namespace {

constexpr double kTolerance = 0.01;  // of limits and of curves

bool AreClose(const std::vector<double>& a, const std::vector<double>& b) {
  // Lists of different length are unequal. Limits run from 0 to 1 but curves are in percent, so
  // the tolerance is one percent of ink for a limit and a hundredth of a percent for a curve.
  return std::ranges::equal(a, b, [](double x, double y) { return std::abs(x - y) <= kTolerance; });
}

bool HoldTheSame(const TInkLimit::Chart& a, const TInkLimit::Chart& b) {
  // Two missing charts are the same, but a missing one differs from one that is there.
  return a && b ? a->HasSameMeasurementsAs(*b) : a == b;
}

}  // namespace

TInkLimit::TInkLimit(std::shared_ptr<TLibrary> library, InkSet inkSet)
    : library_(std::move(library)), inkCount_(GetNrInksInInkSet(inkSet)) {
  constexpr int kVersionOfSevenInks = 5;
  values_.inkSet = inkSet;
  values_.singleLimits.assign(inkCount_, 1.0);
  // Later steps and Restore only move the version up, so seven inks stay at 5 or above.
  if (inkCount_ == 7) values_.version = kVersionOfSevenInks;
}

std::shared_ptr<TInkLimit> TInkLimit::Make(std::shared_ptr<TLibrary> library, InkSet inkSet) {
  ILLogMessage(4, "TInkLimit::TInkLimit(%d)", static_cast<int>(inkSet));
  if (!CanLimitInks(inkSet)) return nullptr;
  // The constructor is private, which std::make_shared could not call.
  return std::shared_ptr<TInkLimit>(new TInkLimit(std::move(library), inkSet));
}

std::shared_ptr<TInkLimit> TInkLimit::Make(std::shared_ptr<TLibrary> library, const InkLimitContent& content,
                                           std::string_view file) {
  ILLogMessage(4, "TInkLimit::TInkLimit(%s)", file);
  auto limit = Make(std::move(library), content.values.inkSet);
  if (!limit) ILLogError("TInkLimit::TInkLimit(%s) - unknown ink set", file);
  return limit && limit->Restore(content, file) ? limit : nullptr;
}

InkLimitContent TInkLimit::GetContent() {
  constexpr int kWithSecondaries = 2;
  // This changes the object and not just the copy that is returned, so GetVersionNumber agrees
  // with the file afterwards.
  if (values_.secondaries < 200) values_.version = std::max(values_.version, kWithSecondaries);
  InkLimitContent content{values_, referenceProfile_, measured_};
  // Charts of steps that are not in use would bring them back.
  if (GetCurrentStep() < Step::SingleInks) content.charts.singleInks = nullptr;
  // The step would not do as the test here. After going back to single inks the old chart of tones
  // is kept, and a total may then be set without curves: the step is past Tones, yet that chart
  // doesn't count.
  if (values_.curves.empty()) content.charts.tones = nullptr;
  if (GetCurrentStep() < Step::TotalInk) content.charts.overprints = {};
  return content;
}

std::shared_ptr<const InkLimiter> TInkLimit::GetLimiter() const {
  const std::lock_guard lock(lock_);
  if (!limiter_) error_mess_fl("TInkLimit : No step is done. TQorIL_SetValuesFromCgats does the first one.");
  return limiter_;
}

int TInkLimit::InitConvert(InkLimiter::Encoding encoding) {
  if (!LinkEncoding{encoding.noInkIn, encoding.fullInkIn, encoding.noInkOut, encoding.fullInkOut}.TellsInks())
    return -1;
  // Encodings that don't tell inks are refused before this, so the one in use stays.
  const std::lock_guard lock(lock_);
  encoding_ = std::move(encoding);
  return 0;
}

int TInkLimit::Convert(const LinkPixels& pixels) const {
  const auto limiter = GetLimiter();
  // A copy, so that InitConvert on another thread can't change the encoding in the middle of an
  // image.
  const auto encoding = [this] {
    const std::lock_guard lock(lock_);
    return encoding_;
  }();
  return limiter ? limiter->Convert(pixels, encoding) : -1;
}

int TInkLimit::ConvertSample(const double* in, Scale scaleIn, double* out, Scale scaleOut, int white) const {
  const auto limiter = GetLimiter();
  // Equal ends of the input scale would divide by zero in amountOf.
  if (!limiter || scaleIn.noInk == scaleIn.fullInk || scaleOut.noInk == scaleOut.fullInk) return -1;
  const auto amountOf = [&](int ink) {
    // The scale may run either way: with 255 for no ink and 0 for full ink, 51 is -204 / -255 =
    // 0.8.
    return (in[ink] - scaleIn.noInk) / (scaleIn.fullInk - scaleIn.noInk);
  };
  const auto write = [&](int ink, double amount) {
    out[ink] = std::lerp(scaleOut.noInk, scaleOut.fullInk, amount);
  };
  const InkLimitValues& values = limiter->GetValues();
  std::vector<double> device;
  // The limiter is given values that run the other way, 1 for no ink and 0 for full ink. They are
  // turned back when the results are written.
  for (std::size_t ink = 0; ink < values.singleLimits.size(); ++ink) device.push_back(1 - amountOf(ink));
  // Before the inks are written: both may be one place.
  const double whiteAmount = white < 0 ? 0 : amountOf(white) * values.white;
  limiter->Convert(device, device);
  for (std::size_t ink = 0; ink < device.size(); ++ink) write(ink, 1 - device[ink]);
  if (white >= 0) write(white, whiteAmount);
  return 0;
}

bool TInkLimit::Equals(const TInkLimit& other) const {
  const InkLimitValues &a = values_, &b = other.values_;
  if (StandardizeInkSetNumber(a.inkSet) != StandardizeInkSetNumber(b.inkSet) || a.step != b.step)
    return false;
  // For overprints this compares the first group alone, which is the one that tells the total.
  const auto haveSameCharts = [&](Step step) {
    return HoldTheSame(GetMeasuredLab(step, 0), other.GetMeasuredLab(step, 0));
  };
  // From here on values are compared for steps that are done. What is left from a step that was
  // taken back makes no difference.
  if (a.step >= Step::SingleInks &&
      (referenceProfile_ != other.referenceProfile_ || a.white != b.white ||
       !AreClose(a.singleLimits, b.singleLimits) || !haveSameCharts(Step::SingleInks)))
    return false;
  if (a.step >= Step::Tones &&
      (!std::ranges::equal(a.curves, b.curves, AreClose) || !haveSameCharts(Step::Tones)))
    return false;
  return a.step < Step::TotalInk ||
         (a.total == b.total && a.secondaries == b.secondaries && haveSameCharts(Step::TotalInk));
}

InkSet TInkLimit::GetActualInkSetNumber() const {
  // The chart of the first step goes before that of tones. Without either, or when its inks can't
  // be told, the ink set given to Make is the answer.
  const Chart& chart = measured_.singleInks ? measured_.singleInks : measured_.tones;
  if (!chart) return values_.inkSet;
  std::string error;
  const auto inks = FindTableInks(*library_, *chart, InkSet::Unknown, error);
  return inks ? inks->inkSet : values_.inkSet;
}

bool TInkLimit::HasDone(Step step) const {
  if (GetCurrentStep() >= step) return true;
  ILLogError("TInkLimit : Step %d is not done.", static_cast<int>(step));
  return false;
}

std::optional<std::vector<double>> TInkLimit::GetStepValues(Step step) const {
  if (!HasDone(step)) return std::nullopt;
  if (step == Step::Tones) return JoinCurves(values_.curves);
  if (step == Step::TotalInk) return std::vector{values_.total, values_.secondaries};
  std::vector<double> cutOff;
  // A limit of 0.8 is told as 0.2, the part that is taken away.
  for (const double limit : values_.singleLimits) cutOff.push_back(1 - limit);
  return cutOff;
}

std::vector<TInkLimit::Chart> TInkLimit::GetDevCoord(Step step, int group, ChartFor reader) const {
  const bool isForEye = reader == ChartFor::eye;
  if (step == Step::SingleInks)
    return {LoadRampChart(*library_, values_.inkSet,
                          isForEye ? RampChart::singleInksForVisual : RampChart::singleInks)};
  if (step == Step::Tones) return {LoadRampChart(*library_, values_.inkSet, RampChart::tones)};
  if (step != Step::TotalInk) return {};
  // The group only matters for charts to measure. Those for the eye show all inks together, so it
  // is ignored for them.
  if (!isForEye) {
    const auto groups = GetOverprintGroups(values_.inkSet);
    if (!HasIndex(groups, group)) return {};
    return {LoadOverprintChart(*library_, groups[group])};
  }
  std::vector<Chart> charts;
  // Charts that the library lacks are left out of this list, while the single ones above are
  // returned as null.
  for (const std::string& name : GetTotalInkCharts(values_.inkSet))
    if (auto chart = LoadReferenceChart(*library_, name)) charts.push_back(std::move(chart));
  return charts;
}

TInkLimit::Chart TInkLimit::GetMeasuredLab(Step step, int group) const {
  if (step == Step::SingleInks) return measured_.singleInks;
  if (step == Step::Tones) return measured_.tones;
  return step == Step::TotalInk && HasIndex(measured_.overprints, group) ? measured_.overprints[group]
                                                                         : nullptr;
}

bool TInkLimit::IsInkSetSupported(const TLibrary& library, InkSet inkSet, Charts charts) {
  const auto names = GetTotalInkCharts(inkSet);
  // The first name stands for all of them when the library is asked, and it is only looked up once
  // the list is known to have one.
  return !names.empty() && (charts == Charts::known || LoadReferenceChart(library, names[0]));
}
