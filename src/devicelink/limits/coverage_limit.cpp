#include "devicelink/limits/coverage_limit.h"

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/link_processes.h"

namespace {

LimitedInks::Press PressOf(const LinkProcesses& processes) {
  const TProcLinkPar& par = processes.GetPar();
  return {.toLab = [&processes](std::span<const double> device,
                                ColorOut lab) { return processes.PrintedToLab(device, lab); },
          .limits = par.GetInkLimits(),
          .black = processes.GetBlackInk(),
          .mostBlack = 1 - par.gcr->GetMaxK()};
}

}  // namespace

CoverageLimit::CoverageLimit(const LinkProcesses& processes, double most)
    : LimitedInks(PressOf(processes), most) {}
