#include "devicelink/tproc_link_fac.h"
#include "inklimit/inklimit_log.h"
#include "inklimit/tinklimit.h"
#include "library/tlibrary.h"
#include "process/tproc.h"
#include "process/tprocfac.h"

std::shared_ptr<TProcLink> TInkLimit::ToProcLink(std::string_view source,
                                                 std::string_view destination) const {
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
  if (from->GetNrInks() != inks || to->GetNrInks() != inks) return fail("the processes have other inks");

  const auto links = library_->GetProcLinkFac();
  const auto reference = links->MakeProcLink("dorvu", from, to, TQor::ProcLinkPar{});
  if (!reference) return fail("error creating reference device link");
  auto link = links->MakeUnifiedUserDefinedProcLink(
      *reference, [limiter](std::span<const double> in, std::span<double> out, double* quality) {
        if (quality) *quality = 0;
        limiter->Convert(in, out);
        return 0;
      });
  return link ? link : fail("error creating ink limitation device link");
}
