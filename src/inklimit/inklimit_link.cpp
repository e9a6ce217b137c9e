/*
 * Turns a finished ink limitation into something other code can apply to inks: a device link
 * between two processes, or a function on the inks of a print. Both go through Limit, which
 * gathers the limited inks by their places, converts them together and writes them to their places
 * in the output. Without a limiter, or when the inks don't fit those of the limitation, the result
 * is empty.
 */
#include <utility>

#include "cgats/printed_inks.h"
#include "devicelink/table/tproc_link_pl.h"
#include "devicelink/tproc_link_fac.h"
#include "inklimit/inklimit_log.h"
#include "inklimit/tinklimit.h"
#include "inklimit/tinklimitfac.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "process/gamut_surface.h"
#include "process/tproc.h"
#include "process/tprocfac.h"

namespace {

using Places = std::vector<std::size_t>;  // of the inks that are limited

// The function owns a share of the limiter, so it may be called after the limitation is gone.
// `asked` and `printed` must name the same inks in the same order: with asked {3, 0} and printed
// {0, 1}, in[3] is limited as the first ink and goes to out[0]. Other places of `out` stay as they
// were.
PrintedInks Limit(std::shared_ptr<const InkLimiter> limiter, Places asked, Places printed) {
  return [limiter = std::move(limiter), asked = std::move(asked), printed = std::move(printed)](
             std::span<const double> in, std::span<double> out) {
    std::vector<double> device;
    for (const std::size_t place : asked) device.push_back(in[place]);
    // All inks are gathered before anything is written, so `in` and `out` may be the same memory.
    limiter->Convert(device, device);
    for (std::size_t ink = 0; ink < device.size(); ++ink) out[printed[ink]] = device[ink];
  };
}

}  // namespace

std::shared_ptr<TProcLink> TInkLimit::ToProcLink(std::string_view source,
                                                 std::string_view destination) const {
  // Returns a bare nullptr, which becomes an empty link in each return, also in the conditional at
  // the end.
  const auto fail = [](std::string_view why) {
    ILLogError("API - Error in TQorIL_InkLimitToProcLink: %s", why);
    return nullptr;
  };
  const auto limiter = GetLimiter();
  if (!limiter) return fail("no step is done");
  const auto processes = library_->GetProcFac();
  const auto from = processes->MakeProc(source), to = processes->MakeProc(destination);
  if (!from || !to) return fail("cannot load source or destination process");
  const int inks = static_cast<int>(limiter->GetValues().singleLimits.size());
  for (const auto& process : {from, to})
    if (const std::string others = TellOtherInks(*process, inks, values_.inkSet); !others.empty())
      return fail("the processes have other inks: " + others);

  const auto links = library_->GetProcLinkFac();
  const auto reference = links->MakeProcLink("dorvu", from, to, TQor::ProcLinkPar{});
  if (!reference) return fail("error creating reference device link");
  // The inks are read at their places in the source and written at those in the destination, so
  // the two processes may order them differently.
  const PrintedInks print = Limit(limiter, FindPlacesOfSet(GetStandardInks(*from), values_.inkSet),
                                  FindPlacesOfSet(GetStandardInks(*to), values_.inkSet));
  const LinkSample limit = [print](std::span<const double> in, std::span<double> out, double* quality) {
    if (quality) *quality = 0;
    print(in, out);
    return 0;
  };
  // Of more inks a unified link is a little more exact, but can't be stored.
  constexpr int kMostInksOfUnified = 4;
  const auto link =
      inks <= kMostInksOfUnified
          ? links->MakeUnifiedUserDefinedProcLink(*reference, limit)
          : links->MakeUserDefinedProcLink(*reference, reference->GetProcLinkPar().blackMap, limit, {});
  return link ? link : fail("error creating ink limitation device link");
}

PrintedInks FindPrintedInks(const TLibrary& library, std::string_view inkLimitation,
                            std::span<const TQor::InkInfo> inks) {
  const auto limit = inkLimitation.empty() ? nullptr : library.GetInkLimitFac()->OpenInkLimit(inkLimitation);
  const auto limiter = limit ? limit->GetLimiter() : nullptr;
  // Without a limitation there is no limiter either, so the first test keeps a null `limit` from
  // being followed.
  if (!limiter || std::cmp_not_equal(inks.size(), limit->InkCount())) return {};
  const Places places = FindPlacesOfSet(GetInkSetInks(library, inks, false), limit->GetValues().inkSet);
  return Limit(limiter, places, places);
}
