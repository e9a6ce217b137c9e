/*
 * Builds an ICC profile from a process and looks up the name of the cached one. The first entry
 * point copies the host's plain arrays and callback into an ICCProfileRequest for MakeICCDevProc.
 * The second makes the process by name through the library's factory and only reads a name from
 * it. Both do their work inside Exported, with a null process or an empty text to fall back on.
 */
#include "api/exported.h"
#include "devicelink/cached_profile.h"
#include "devicelink/computed_profile.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

// ICC profiles of any process.

namespace {

// A null array gives an empty list. Any other array must hold at least count entries, since
// nothing marks its end.
std::vector<std::string> ListOf(const char* const* names, int count) {
  std::vector<std::string> list;
  for (int i = 0; names && i < count; ++i) list.emplace_back(View(names[i]));
  return list;
}

}  // namespace

std::shared_ptr<TProc> TQor_ProcMakeICCProfile(std::shared_ptr<TProc> proc, const int* inkOrder,
                                               const char* const* dotGainCurves,
                                               const char* const* refinementCurves,
                                               TQor::GamutMapping gamutMapping, TQor::Resolution resolution,
                                               void* context, int (*progress)(void* context, float percent),
                                               int* canceled, std::shared_ptr<TProcLinkGCRPar> gcr) {
  return Exported(proc, std::shared_ptr<TProc>(), [&](TProc& source) -> std::shared_ptr<TProc> {
    // Bounds each array read below. Of a process with more inks than kMostInksOfProfile, only the
    // first ones are passed on.
    const int inks = std::min(source.GetNrInks(), kMostInksOfProfile);
    ICCProfileRequest request{.source = proc,
                              .dotGainCurves = ListOf(dotGainCurves, inks),
                              .refinementCurves = ListOf(refinementCurves, inks),
                              .gamutMapping = gamutMapping,
                              .resolution = resolution,
                              .gcr = std::move(gcr)};
    if (inkOrder) request.inkOrder.assign(inkOrder, inkOrder + inks);
    if (canceled) *canceled = 0;
    if (progress)
      request.progress = [=](float percent) {
        // The callback is called either way, but its nonzero answer stops the work only if the
        // host gave canceled, the place where it learns of the stop.
        const bool stops = progress(context, percent) != 0 && canceled;
        if (stops) *canceled = 1;
        return stops;
      };
    return MakeICCDevProc(request);
  });
}

std::string TQorDB_ProcGetCachedICCProcName(std::shared_ptr<TQorLibrary> library, const char* name) {
  return Exported(library, std::string(), [&](TLibrary& l) {
    const auto factory = l.GetProcFac();
    const auto proc = factory ? factory->MakeProc(View(name)) : nullptr;
    // Empty when there is no factory or it makes no process of that name.
    return proc ? Ostrel::ToUTF8String(GetCachedICCProcName(*proc)) : std::string();
  });
}
