/*
 * Runs conversion jobs for a host, from the start with inks and steps through the calls for pixels
 * to the end, and tells beforehand what needs converting. The start packs its arguments into a
 * ConversionRequest for the strategy, which then holds the job, so the pixel calls carry just
 * pointers, counts and steps. Tables of samples take a path of their own, with a TableStatus as
 * the result. Host callbacks are wrapped before they are passed on.
 */
#include "tqor/strategy_jobs.h"

#include "api/exported_strategy.h"
#include "platform/files/paths.h"
#include "strategy/job/table_through_strategy.h"

using ProcHandle = std::shared_ptr<TProc>;
using Inks = std::vector<InkHandle>;

// ---- the job ----

int TQor_ColTransfInitConvert(StrategyHandle strategy, const Inks& inks, const double* opacities, int inStep,
                              int inNoInk, int inSolid, int outStep, int outNoInk, int outSolid,
                              int isInterleaved, int count,
                              std::function<int(void* link, int total, int done)> progress,
                              const std::vector<bool>& inkMask, const char* refinement, void* context,
                              TQorFinishConversion finish, bool withoutTables) {
  const auto listener = FromHost(ConversionRequest::Progress(std::move(progress)));
  return Exported(strategy, -1, [&](TColTransf& s) {
    // Interleaved pixels take one byte for each ink, so their step follows from the inks: 5 inks
    // give a step of 5, even if the host passed 3. For planes the step of the host counts.
    ConversionRequest request{.inks = inks,
                              .encoding = {inNoInk, inSolid, outNoInk, outSolid},
                              .inStep = isInterleaved != 0 ? std::ssize(inks) : inStep,
                              .outStep = outStep,
                              .fixedCount = count,
                              .progress = listener,
                              .inkMask = inkMask,
                              .makesTables = !withoutTables,
                              .refinement = std::string(View(refinement))};
    // There must be one opacity for each ink, as the length is taken from the inks. Without the
    // array the request keeps its list empty.
    if (opacities) request.opacities.assign(opacities, opacities + inks.size());
    if (finish)
      request.finish = [=](const LinkPixels& output) {
        // Callback and context are captured by value, since the parameters are gone when this
        // function returns. The context is still a bare pointer, so the host must keep its target
        // alive as long as the callback can be called.
        finish(context, output.in.data(), static_cast<int>(output.inStep), output.out.data(),
               static_cast<int>(output.outStep), static_cast<int>(output.count));
      };
    // Hosts that convert planes, too, pass the step of these.
    if (isInterleaved == 0 || inStep <= std::ssize(inks)) return s.InitConvert(request);
    // Reached with interleaved pixels whose step exceeds the number of inks: 4 inks with a step of
    // 5 are refused, with a step of 4 they are not. The job is ended and its spot links released
    // before the failure is reported.
    s.EndConvert(TColTransf::SpotLinks::release);
    return s.Fail("TColTransf::InitConvert : Interleaved pixels have " + std::to_string(inks.size()) +
                  " bytes, one for each ink. Those with " + std::to_string(inStep) +
                  " begin without interleaving, and with that step.");
  });
}

int TQor_ColTransfConvert(StrategyHandle strategy, const std::uint8_t* const* in, std::uint8_t* const* out,
                          int count, int inStep, int outStep) {
  // Both arrays of planes must be given, otherwise the call is treated as one without a strategy
  // and no pixel is touched.
  return Running(in && out ? strategy : nullptr,
                 [&](TColTransf& s) { return s.Convert(in, out, count, inStep, outStep); });
}

int TQor_ColTransfConvertAligned(StrategyHandle strategy, const std::uint8_t* in, std::uint8_t* out,
                                 int count) {
  return Running(in && out ? strategy : nullptr,
                 [&](TColTransf& s) { return s.ConvertAligned(in, out, count); });
}

int TQor_ColTransfEndConvert(StrategyHandle strategy, bool keepSpotLinks) {
  return Running(strategy, [&](TColTransf& s) {
    return s.EndConvert(keepSpotLinks ? TColTransf::SpotLinks::keep : TColTransf::SpotLinks::release);
  });
}

int TQor_ColTransfInitOutputSpace(StrategyHandle strategy, const Inks& inks) {
  return Exported(strategy, -1, [&](TColTransf& s) { return s.InitOutputSpace(inks); });
}

// ---- what there is to convert ----

TQor::ColTransfNeedsConvert TQor_ColTransfNeedsConvert(StrategyHandle strategy, const Inks& inks,
                                                       const std::vector<bool>& inkMask) {
  // Without a strategy nothing can be converted, so the answer is None. It has to be given here,
  // because the fallback below is the opposite one.
  if (!strategy) return TQor::ColTransfNeedsConvert::None;
  // A failure must not let inks pass as they are.
  return Exported(strategy, TQor::ColTransfNeedsConvert::All,
                  [&](TColTransf& s) { return s.NeedsConvert(inks, inkMask); });
}

int TQor_ColTransfSampleNeedsConvert(StrategyHandle strategy, const int* sample) {
  return Running(sample ? strategy : nullptr,
                 [&](TColTransf& s) { return int{s.SampleNeedsConvert(sample)}; });
}

int TQor_ColTransfInitGetUseCurves(StrategyHandle strategy) {
  return Exported(strategy, 0, [](TColTransf& s) { return int{s.InitGetUseCurves()}; });
}

bool TQor_ColTransfNeedsDeviceLink(StrategyHandle strategy) {
  return Exported(strategy, false, [](TColTransf& s) { return s.NeedsDeviceLink(); });
}

bool TQor_GetUseUnifiedDeviceLinkForProcessAndSpot(StrategyHandle strategy, const Inks&) {
  return Exported(strategy, false, [](TColTransf& s) { return s.UseUnifiedDeviceLinkForProcessAndSpot(); });
}

bool TQor_GetUseUnifiedDeviceLinkForProcessAndSpot(TQor::ColTransfType type, ProcHandle source,
                                                   ProcHandle destination) {
  // Exported takes one handle, so the source stands in for both. A missing destination passes null
  // instead, and is thus never dereferenced.
  return Exported(destination ? source : nullptr, false, [&](TProc& s) {
    return TColTransf::UseUnifiedDeviceLinkForProcessAndSpot(type, s, *destination);
  });
}

// ---- tables of samples ----

int TQor_ColTransfConvertCgats(StrategyHandle strategy, const std::shared_ptr<TCgats>& table,
                               std::shared_ptr<TCgats>& converted, int converts, int valuesOnly,
                               const char* refinement,
                               const std::function<int(void* link, int total, int done)>& progress,
                               StrategyHandle before) {
  // Leaves before the output is cleared, so without a strategy the host keeps the table it had
  // there.
  if (!strategy) return Told(static_cast<int>(TableStatus::noStrategy));
  // The host may give the same handle for both.
  const std::shared_ptr<TCgats> given = table;
  // Cleared early, so that no old table remains beside a status of failure. If both parameters are
  // the same handle, this clears the input too, and the copy above is what keeps the table alive.
  converted = nullptr;
  if (!given) return static_cast<int>(TableStatus::tableInError);
  const auto listener = FromHost(ConversionRequest::Progress(progress));
  // The strategy was checked above and goes in as a reference. The strategy before it is optional
  // and goes in as a pointer that may be null.
  const TableStatus status = Guarded(TableStatus::notConverted, [&] {
    return ConvertTableThroughStrategy({.table = *given,
                                        .strategy = *strategy,
                                        .before = before.get(),
                                        .refinement = View(refinement),
                                        .progress = listener,
                                        .converts = converts != 0,
                                        .valuesOnly = valuesOnly != 0},
                                       converted);
  });
  return static_cast<int>(status);
}

// ---- the log ----

void TQor_ColTransfSetLogging(StrategyHandle strategy, bool log) {
  Do(strategy, [&](TColTransf& s) { s.SetLogging(log); });
}

std::string TQor_ColTransfGetLogPath(StrategyHandle strategy) {
  // The path is turned into UTF-8 for the host, and is empty without a strategy.
  return Exported(strategy, std::string(),
                  [](TColTransf& s) { return Ostrel::ToUTF8String(s.GetLogPath()); });
}
