/*
 * Gives host programs the ink limitations: making them, filling them step by step from
 * measurements, reading the results, converting samples and keeping them in a library. Most
 * functions pass Run a function name, a number and a message format, then a handle and a body that
 * does the work. A body reports failure by an empty optional, which the small helpers at the top
 * produce. A host usually fetches charts for a step, passes the measured values back for that
 * step, and calls TQorIL_InkLimitInitConvert before it converts samples in bytes. Functions for
 * stored limitations first get the TInkLimitFac of the library and work on that.
 */
#include "tqor/inklimit.h"

#include "api/exported_limit.h"
#include "cloud/cloud_state.h"
#include "inklimit/overprint_limits.h"
#include "inklimit/reference_charts.h"
#include "inklimit/tinklimit.h"
#include "inklimit/tinklimitfac.h"
#include "platform/colour/tcgats.h"

using QorInkLimit::Step;
using Chart = std::shared_ptr<TCgats>;
using LimitationHandle = std::shared_ptr<const TInkLimitation>;

namespace {

// Hosts may name it, but nothing goes back there.
constexpr Step kBehindTheLast{4};

// An empty optional tells Run that the body failed, and 0 that it succeeded. Done keeps only this
// difference: Done(0) holds 0, while Done(-1) and Done(3) are both empty, so the original number
// is lost.
std::optional<int> DoneIf(bool done) { return done ? std::optional(0) : std::nullopt; }
std::optional<int> Done(int status) { return DoneIf(status == 0); }

// A null handle inside an optional would still count as a value, so it is turned into an empty
// optional here.
std::optional<LimitHandle> Found(LimitHandle limit) {
  return limit ? std::optional(std::move(limit)) : std::nullopt;
}

// The host's vector is replaced only if something was found. After a failure it keeps what it
// held, unless the caller cleared it beforehand as TQorIL_GetValues does.
std::optional<int> Give(std::optional<std::vector<double>> found, std::vector<double>& values) {
  if (!found) return std::nullopt;
  values = *std::move(found);
  return 0;
}

// Functions for tables take them like this, and may note errors there.
Chart ForHost(const TInkLimit::Chart& chart) { return chart ? std::make_shared<TCgats>(*chart) : nullptr; }

// The host gets copies, so its changes do not reach the charts that the limitation holds. Null
// entries are dropped, which means that a position in the result need not match the position in
// the input: a chart, a null and a chart give two copies. If nothing remains, the message is
// logged and the list is empty.
std::vector<Chart> ForHost(const std::vector<TInkLimit::Chart>& charts) {
  std::vector<Chart> copies;
  for (const auto& chart : charts)
    if (chart) copies.push_back(ForHost(chart));
  if (copies.empty())
    error_mess_fl("The library has no such chart for ink limits in its folder r/inklimit/reference.");
  return copies;
}

SolidBlack EndOfBlack(bool solid) { return solid ? SolidBlack::full : SolidBlack::asMeasured; }

// ---- the ink limitations that a library keeps ----

std::shared_ptr<TInkLimitFac> StoreOf(const LibraryHandle& library) {
  // The result shares ownership, so the store lives until the call that uses it is over.
  return Exported(library, std::shared_ptr<TInkLimitFac>(),
                  [](const TLibrary& tree) { return tree.GetInkLimitFac(); });
}

template <class Result, class Body, class... Values>
Result RunInStore(const Call& call, const LibraryHandle& library, Body&& body, const Values&... values) {
  // The store takes the place that the limitation has in other calls of Run. A missing library
  // arrives there as a null store.
  return Run<Result>(call, StoreOf(library), std::forward<Body>(body), values...);
}

}  // namespace

// ---- making one ----

bool TQorIL_IsInkSetSupported(LibraryHandle library, TQor::InkSet inkSet, bool hasCharts) {
  return Exported(library, false, [&](const TLibrary& tree) {
    using Charts = TInkLimit::Charts;
    // The flag only selects which charts the question is about; it does not claim that the charts
    // were found.
    return TInkLimit::IsInkSetSupported(tree, inkSet, hasCharts ? Charts::inLibrary : Charts::known);
  });
}

LimitHandle TQorIL_InkLimitNew(LibraryHandle library, TQor::InkSet inkSet) {
  // TInkLimit::Make takes a shared pointer to the library and not the reference that the body
  // receives. The ink set is cast because the placeholder %d in the message needs an int.
  return Run<LimitHandle>(
      {__func__, 1, "API - Creating new ink limitation for ink set %d"}, library,
      [&](TLibrary& tree) { return Found(TInkLimit::Make(tree.GetSharedPtr(), inkSet)); },
      static_cast<int>(inkSet));
}

// ---- charts ----

std::vector<Chart> TQorIL_GetDevCoord(ConstLimitHandle limit, Step step, int group) {
  // The arguments after the body fill the placeholders of the message in order, here the step and
  // then the group. Their number and types must fit the format, so a change to one needs a change
  // to the other.
  return Run<std::vector<Chart>>(
      {__func__, 2, "API - Get device coordinates for step %d, group %d"}, limit,
      [&](const TInkLimit& l) {
        return ForHost(l.GetDevCoord(step, group, TInkLimit::ChartFor::instrument));
      },
      static_cast<int>(step), group);
}

// Charts for the eye are requested with group 0, so the host has no group to choose and the
// message has no placeholder for one.
std::vector<Chart> TQorIL_GetDevCoordForVisual(ConstLimitHandle limit, Step step) {
  return Run<std::vector<Chart>>(
      {__func__, 2, "API - Get (visual) device coordinates for step %d"}, limit,
      [&](const TInkLimit& l) { return ForHost(l.GetDevCoord(step, 0, TInkLimit::ChartFor::eye)); },
      static_cast<int>(step));
}

int TQorIL_GetTotalInkLimitFormat(ConstLimitHandle limit, int* groups, int* width, int* levels,
                                  int* blackLevels, int* seriesLength, int* one) {
  return Run<int>({__func__, 2, "API - getting format for step 3"}, limit, [&](const TInkLimit& l) {
    // All six pointers are tested before the first write, so a call with one null pointer fails
    // and leaves the other five numbers untouched. Only the number of groups depends on the ink
    // set; the rest are constants.
    if (!groups || !width || !levels || !blackLevels || !seriesLength || !one) return Done(-1);
    *groups = static_cast<int>(GetOverprintGroups(l.GetInkSetNumber()).size());
    *width = 4;
    *levels = kOverprints.size();
    *blackLevels = kOverprintBlacks.size();
    *seriesLength = kOverprintLevels.size();
    *one = 1;
    return Done(0);
  });
}

// ---- the steps ----

int TQorIL_SetValuesFromCgats(LimitHandle limit, Step step, const Chart& chart, int group, bool solidBlack) {
  return Run<int>(
      {__func__, 2, "API - Setting values from cgats for step %d, group %d"}, limit,
      [&](TInkLimit& l) {
        // The comma operator logs the message and then yields the failed status, which keeps both
        // in one return.
        if (!chart) return ILLogError("There is no chart."), Done(-1);
        // Each step reads the chart in its own way. The group matters only for Step::TotalInk and
        // solidBlack only for Step::Tones; they are ignored elsewhere.
        if (step == Step::SingleInks) return Done(l.SetStep1fromCgats(*chart));
        if (step == Step::Tones) return Done(l.SetStep2fromCgats(*chart, EndOfBlack(solidBlack)));
        // A step other than the three handled here changes nothing and counts as done, because
        // Done(0) is a success.
        return Done(step == Step::TotalInk ? l.SetStep3fromCgats(*chart, group) : 0);
      },
      static_cast<int>(step), group);
}

int TQorIL_SetValuesFromVisual(LimitHandle limit, Step step, const std::vector<double>& values) {
  return Run<int>(
      {__func__, 2, "API - Setting values from visual for step %d"}, limit,
      [&](TInkLimit& l) {
        // Only the single inks and the total ink take values judged by eye. Step::Tones is
        // accepted with status 0 and leaves the limitation as it is.
        if (step == Step::SingleInks) return Done(l.SetStep1fromVisual(values));
        return Done(step == Step::TotalInk ? l.SetStep3fromVisual(values) : 0);
      },
      static_cast<int>(step));
}

int TQorIL_SimulateLinearizationFromCgats(ConstLimitHandle limit, const Chart& chart,
                                          std::vector<double>& values, bool solidBlack) {
  return Run<int>({__func__, 2, "API - simulating step 2 values"}, limit, [&](const TInkLimit& l) {
    // Works on a const limitation, so the curves are computed for the host without being stored as
    // step 2. Without a chart the optional stays empty, the call fails and values keeps its
    // content.
    auto curves = chart ? l.SimulateStep2(*chart, EndOfBlack(solidBlack)) : std::nullopt;
    return Give(std::move(curves), values);
  });
}

int TQorIL_SetValueForWhite(LimitHandle limit, double percent) {
  return Run<int>({__func__, 2, "API - setting values for white"}, limit,
                  [&](TInkLimit& l) { return Done(l.SetValueForWhite(percent)); });
}

void TQorIL_InkLimitSetReferenceProfile(LimitHandle limit, const char* name) {
  // The function returns nothing, so the 0 from the body only gives Run a result of the type it
  // asks for.
  Run<int>({__func__, 2, "API - Set reference profile"}, limit, [&](TInkLimit& l) {
    l.SetReferenceProfile(View(name));
    return 0;
  });
}

int TQorIL_InkLimitRevert(LimitHandle limit, Step step) {
  return Run<int>(
      {__func__, 2, "API - reverting to step %d"}, limit,
      [&](TInkLimit& l) {
        if (l.Revert(step) == 0) return 0;
        // Runs only after Revert has refused, and decides nothing but the wording. Both ends are
        // included: step 4 is logged without the remark about an invalid step, while 5 gets it.
        const bool isStep = step >= Step::None && step <= kBehindTheLast;
        ILLogError("API - Error in TQorIL_InkLimitRevert%s", isStep ? "" : ": invalid step");
        // Failure is a plain 1 here and not an empty optional, so Run receives it as an ordinary
        // result.
        return 1;
      },
      static_cast<int>(step));
}

// ---- what was found ----

Step TQorIL_InkLimitGetCurrentStep(ConstLimitHandle limit) {
  return Run<Step>({__func__, 2, "API - Get current step"}, limit,
                   [](const TInkLimit& l) { return l.GetCurrentStep(); });
}

// Answers a question and so gives 1 for yes, unlike the status functions around it, where 0 is the
// good result.
int TQorIL_InkLimitIsComplete(ConstLimitHandle limit) {
  return Run<int>({__func__, 2, "API - Check if complete"}, limit,
                  [](const TInkLimit& l) { return l.IsComplete() ? 1 : 0; });
}

int TQorIL_InkLimitGetVersionNumber(ConstLimitHandle limit) {
  return Run<int>({__func__, 2, "API - Get version number"}, limit,
                  [](const TInkLimit& l) { return l.GetVersionNumber(); });
}

TQor::InkSet TQorIL_InkLimitGetInkSetNumber(ConstLimitHandle limit, bool actual) {
  return Run<TQor::InkSet>({__func__, 2, "API - Get inkset number"}, limit, [&](const TInkLimit& l) {
    return actual ? l.GetActualInkSetNumber() : l.GetInkSetNumber();
  });
}

std::string TQorIL_InkLimitGetReferenceProfile(ConstLimitHandle limit) {
  return Run<std::string>({__func__, 2, "API - Get reference profile"}, limit,
                          [](const TInkLimit& l) { return l.GetReferenceProfile(); });
}

int TQorIL_GetValueForWhite(ConstLimitHandle limit, double* percent) {
  return Run<int>({__func__, 2, "API - getting values for white"}, limit, [&](const TInkLimit& l) {
    if (percent) *percent = l.GetValueForWhite();
    // A null pointer converts to false, so a call without a place for the result is reported as
    // failed and nothing is written.
    return DoneIf(percent);
  });
}

int TQorIL_GetValues(ConstLimitHandle limit, Step step, std::vector<double>& values) {
  // Cleared before Run, so the host finds an empty vector, not old values, even if the body never
  // runs.
  values.clear();
  return Run<int>(
      {__func__, 2, "API - Get ink limitation values for step %d"}, limit,
      [&](const TInkLimit& l) {
        // Both ends are excluded, unlike in TQorIL_InkLimitRevert. Step::None and 4 have no values
        // of their own, so they give status 0 with an empty vector; a real step without values
        // fails through Give.
        const bool isStep = step > Step::None && step < kBehindTheLast;
        return isStep ? Give(l.GetStepValues(step), values) : Done(0);
      },
      static_cast<int>(step));
}

Chart TQorIL_GetMeasuredLab(ConstLimitHandle limit, Step step, int group) {
  // A step that was not measured gives a null chart, which ForHost passes through. What the host
  // gets otherwise is a copy.
  return Run<Chart>(
      {__func__, 2, "API - Get measured Lab for step %d"}, limit,
      [&](const TInkLimit& l) { return ForHost(l.GetMeasuredLab(step, group)); }, static_cast<int>(step));
}

std::shared_ptr<TOneMeasurement> TQorIL_GetPredictedColorFromSingleInkLimit(
    ConstLimitHandle limit, const std::vector<double>& percents) {
  return Run<std::shared_ptr<TOneMeasurement>>(
      {__func__, 2, "API - Get predicted Lab from step 1"}, limit,
      [&](const TInkLimit& l) { return l.GetPredictedColorFromSingleInkLimit(percents); });
}

bool TQorIL_InkLimitEquals(ConstLimitHandle first, ConstLimitHandle second) {
  // The second handle is tested here because Exported is only given the first. A null second
  // handle means not equal.
  return Exported(first, false, [&](const TInkLimit& limit) { return second && limit.Equals(*second); });
}

// ---- converting ----

int TQorIL_InkLimitInitConvert(LimitHandle limit, std::uint8_t noInkIn, std::uint8_t fullInkIn,
                               std::uint8_t noInkOut, std::uint8_t fullInkOut, int /*count*/,
                               const int* channelOrder, int whitePlane) {
  return Run<int>({__func__, 2, "API - initializing conversion"}, limit, [&](TInkLimit& l) {
    // The four bytes say which values stand for no ink and full ink, first on input and then on
    // output. Input with 255 for no ink and 0 for full ink is thus described by noInkIn 255 and
    // fullInkIn 0.
    InkLimiter::Encoding encoding{noInkIn, fullInkIn, noInkOut, fullInkOut, {}, whitePlane};
    // The length comes from the limitation and not from the host's count, so the array must hold
    // one entry for each ink. A null pointer leaves the order empty.
    if (channelOrder) encoding.channelOrder.assign(channelOrder, channelOrder + l.InkCount());
    return Done(l.InitConvert(std::move(encoding)));
  });
}

int TQorIL_InkLimitConvert(ConstLimitHandle limit, const std::uint8_t* const* in, int inStep,
                           std::uint8_t* const* out, int outStep, int count) {
  // Has to be read before the next line moves the handle away. Written as an argument beside
  // std::move(limit), it could be evaluated after the handle was emptied. A null limitation gives
  // 0 planes and is left for the called function to deal with.
  const int inks = limit ? limit->InkCount() : 0;
  return TQorIL_InkLimitConvertExt(std::move(limit), in, inStep, out, outStep, count, inks);
}

int TQorIL_InkLimitConvertExt(ConstLimitHandle limit, const std::uint8_t* const* in, int inStep,
                              std::uint8_t* const* out, int outStep, int count, int planes) {
  // The name is spelled out because __func__ would give the longer name. Calls through either
  // function therefore carry the same one.
  return Run<int>(
      {"TQorIL_InkLimitConvert", 5, "API - converting %d samples"}, limit,
      [&](const TInkLimit& l) {
        // Must come before the conversion to std::size_t, where -1 would turn into the largest
        // possible size. Zero samples or planes pass.
        if (count < 0 || planes < 0) return Done(-1);
        // Named variables of the right type are needed because the braces below do not accept a
        // narrowing conversion from int.
        const std::size_t planeCount = planes, samples = count;
        return Done(l.Convert({{in, planeCount}, inStep, {out, planeCount}, outStep, samples}));
      },
      count);
}

int TQorIL_InkLimitConvertSample(ConstLimitHandle limit, const double* in, double* out, double noInkIn,
                                 double fullInkIn, double noInkOut, double fullInkOut, int white) {
  return Run<int>({__func__, 5, "API - converting 1 sample"}, limit, [&](const TInkLimit& l) {
    // The ranges travel with the call as pairs, no ink first and full ink second, so in and out
    // may use different scales, such as 0 to 1 and 0 to 100.
    return Done(l.ConvertSample(in, {noInkIn, fullInkIn}, out, {noInkOut, fullInkOut}, white));
  });
}

std::shared_ptr<TProcLink> TQorIL_InkLimitToProcLink(ConstLimitHandle limit, const char* source,
                                                     const char* destination) {
  return Run<std::shared_ptr<TProcLink>>(
      {__func__, 2, "API - creating device link from ink limitation"}, limit,
      [&](const TInkLimit& l) { return l.ToProcLink(View(source), View(destination)); });
}

// ---- keeping them ----

LimitHandle TQorIL_InkLimitDBNew(LibraryHandle library, const char* name) {
  // The name is used twice: by the body to open the limitation and as the argument for %s in the
  // message.
  return RunInStore<LimitHandle>(
      {__func__, 1, "API - Opening ink limitation %s"}, library,
      [&](const TInkLimitFac& store) { return Found(store.OpenInkLimit(View(name))); }, View(name));
}

int TQorIL_InkLimitSave(LimitHandle limit, const char* name) {
  return Run<int>(
      {__func__, 1, "API - saving ink limitation as %s"}, limit,
      [&](TInkLimit& l) {
        // The limitation knows its library, so the host names only the target. The store can be
        // missing, and that is tested before it is used and ends in a failed status.
        const auto store = l.GetLibrary()->GetInkLimitFac();
        return DoneIf(store && store->SaveInkLimit(l, View(name)));
      },
      View(name));
}

int TQorIL_InkLimitRemove(LibraryHandle library, const char* name) {
  const int status = RunInStore<int>(
      {__func__, 1, "API - Removing ink limitation %s"}, library,
      [&](TInkLimitFac& store) { return DoneIf(store.RemoveInkLimitation(View(name))); }, View(name));
  // Reduces whatever Run reports to two numbers: 0 stays 0, and a failure such as -1 becomes 1.
  // TQorIL_InkLimitExport does the same.
  return status == 0 ? 0 : 1;
}

std::vector<std::string> TQorIL_ListAll(LibraryHandle library, bool includeUnsupported) {
  using enum TInkLimitFac::Versions;
  return RunInStore<std::vector<std::string>>(
      {__func__, 2, "API - Listing Ink Limitations"}, library,
      [&](const TInkLimitFac& store) { return store.ListAll(includeUnsupported ? all : known); });
}

bool TQorIL_InkLimitIsReadOnly(LibraryHandle library, const char* name) {
  // Uses Exported and not RunInStore, so this question comes without a message for the log.
  return Exported(StoreOf(library), false, [&](TInkLimitFac& store) { return store.IsReadOnly(View(name)); });
}

bool TQorIL_InkLimitIsSupported(LibraryHandle library, const char* name) {
  return RunInStore<bool>(
      {__func__, 1, "API - checking version of ink limitation %s"}, library,
      [&](const TInkLimitFac& store) { return store.IsSupported(View(name)); }, View(name));
}

int TQorIL_InkLimitExport(LibraryHandle library, const char* name, const char* archive,
                          const ExtraBlocks& blocks) {
  const int status = RunInStore<int>(
      {__func__, 1, "API - Exporting ink limitation %s"}, library,
      [&](const TInkLimitFac& store) {
        // The extra blocks are written along with the limitation; TQorIL_InkLimitImport hands such
        // blocks back.
        return DoneIf(store.Export(View(name), Ostrel::FromUTF8String(View(archive)), blocks));
      },
      View(name));
  return status == 0 ? 0 : 1;
}

LimitHandle TQorIL_InkLimitImport(LibraryHandle library, const char* archive, int* status,
                                  ExtraBlocks* blocks) {
  // Set before the import, so the host has a defined value even if the store is missing and the
  // body never runs.
  Write(status, 0);
  return RunInStore<LimitHandle>(
      {__func__, 1, "API - Importing ink limitation %s"}, library,
      [&](const TInkLimitFac& store) {
        auto imported = store.Import(Ostrel::FromUTF8String(View(archive)));
        // The status tells only whether the archive is of a later version. Whether the import
        // worked shows in the returned handle, so a null handle can come with status 0.
        Write(status, imported.isLaterVersion);
        // Comes before the test in Found, so the host receives the blocks even when no limitation
        // could be made from the archive.
        if (blocks) *blocks = std::move(imported.blocks);
        return Found(std::move(imported.inkLimit));
      },
      View(archive));
}

// From here on the handles are to const TInkLimitation, the stored entry, and not to the TInkLimit
// that the steps work on.
LimitationHandle TQor_InkLimitationDBNew(LibraryHandle library, const char* name) {
  return Exported(StoreOf(library), LimitationHandle(), [&](TInkLimitFac& store) {
    return store.GetInkLimitation(View(name), ReportMissing::yes);
  });
}

std::vector<LimitationHandle> TQor_InkLimitationList(LibraryHandle library) {
  return Exported(StoreOf(library), std::vector<LimitationHandle>(),
                  [](TInkLimitFac& store) { return store.GetInkLimitations(); });
}

// Makes the same store call as TQorIL_InkLimitRemove but answers in the opposite sense: true is
// success here, while there 0 is.
bool TQor_InkLimitationRemove(LibraryHandle library, const char* name) {
  return Exported(StoreOf(library), false,
                  [&](TInkLimitFac& store) { return store.RemoveInkLimitation(View(name)); });
}

bool TQor_InkLimitationIsCloudCache(LimitationHandle limitation) {
  return Exported(limitation, false, [](const TInkLimitation& l) { return l.GetCloudState().IsCopy(); });
}

bool TQor_InkLimitationHasCloudEditRights(LimitationHandle limitation) {
  return Exported(limitation, false, [](const TInkLimitation& l) { return l.GetCloudState().MayEdit(); });
}

bool TQor_InkLimitationUpdateCloudLocalModificationDate(LimitationHandle limitation) {
  return Exported(limitation, false, [](const TInkLimitation& l) {
    // The order matters: MarkChanged runs only for a copy from the cloud. False can therefore mean
    // that it is no copy or that marking failed.
    return l.GetCloudState().IsCopy() && l.GetCloudState().MarkChanged();
  });
}

// ---- the log ----

int TQorIL_OpenLogFile(const char* path) {
  // There is no handle to check here, so Guarded is used directly, with -1 as the result to fall
  // back on.
  return Guarded(-1, [&] { return InkLimitLog::Open(std::string(View(path))) ? 0 : -1; });
}

int TQorIL_CloseLogFile() {
  return Guarded(-1, [] {
    InkLimitLog::Close();
    return 0;
  });
}

void TQorIL_SetLogCallBacks(void (*message)(const char* text), void (*error)(const char* text)) {
  // Both functions are set in one call, so a host that wants to change one of them has to pass the
  // other again.
  InkLimitLog::SetSinks(message, error);
}
