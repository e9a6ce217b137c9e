/*
 * Makes the ink limit of a link's press, or nothing where its total is unlimited and each ink may
 * print, or where it isn't a print process.
 */
#include "devicelink/limits/coverage_limit.h"

#include <cmath>

#include "devicelink/link_processes.h"

std::optional<LimitedInks> MakeCoverageLimit(const LinkProcesses& processes) {
  const TProcLinkPar& par = processes.GetPar();
  const int inks = par.destination->GetNrInks();
  const auto [all, black] = processes.GetMostInk();
  bool isLimited = std::isfinite(all);
  for (int ink = 0; ink < inks; ++ink) isLimited |= !par.MayPrint(ink);
  if (!isLimited || !par.destination->IsPrintProc()) return std::nullopt;
  const auto toLab = [&processes](std::span<const double> device, ColorOut lab) {
    return processes.PrintedToLab(device, lab);
  };
  // Amounts count 1 for a solid, so without a finite total the number of inks is the limit.
  return LimitedInks(
      {.toLab = toLab, .limits = par.GetInkLimits(), .black = processes.GetBlackInk(), .mostBlack = black},
      std::isfinite(all) ? all : inks);
}
