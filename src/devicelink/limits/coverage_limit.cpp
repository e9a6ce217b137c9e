#include "devicelink/limits/coverage_limit.h"

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/link_processes.h"

namespace {

LimitedInks::Press PressOf(const LinkProcesses& processes) {
  constexpr int kProcessBlack = 3;
  const TProcLinkPar& par = processes.GetPar();
  const InkLimits limits = par.GetInkLimits();
  return {.toLab = [&processes](std::span<const double> device,
                                ColorOut lab) { return processes.PrintedToLab(device, lab); },
          .limits = limits,
          .black = limits.Allows(kProcessBlack) ? processes.GetBlackInk() : -1,
          .mostBlack = 1 - par.gcr->GetMaxK()};
}

}  // namespace

CoverageLimit::CoverageLimit(const LinkProcesses& processes, double most)
    : LimitedInks(PressOf(processes), most) {}
