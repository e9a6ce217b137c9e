/*
 * Adds the final corrections to tables whose points are already there. Tables of Lab first get a
 * cleaner of colours; then, unless pages mark what can be printed, the tables get a correction of
 * solids. Both are worked out from what the tables themselves print, so the points have to be set
 * before, and the cleaner before the solids are measured. False or nothing passes a failed
 * conversion up to the caller.
 */
#include <algorithm>

#include "devicelink/unified/tproc_link_unified.h"
#include "devicelink/unified/unified_tables.h"
#include "ink/tprocunified.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"

// Only while the tables give their inks uncorrected.
std::optional<ColorCleaner> TProcLinkUnified::MakeCleaner(const UnifiedTables& tables) {
  const TProcLinkPar& par = GetProcLinkPar();
  const double printedInks = par.destination->GetNrInks();
  // A maxCoverage of 300 becomes 3.0 solid inks; 0 or less means no limit, so the bound is the
  // number of printed inks.
  ColorCleaner::Request request{
      .print = [&](std::span<const std::uint8_t> colours) { return tables.ConvertAmounts(colours); },
      .mostInk = par.maxCoverage > 0 ? par.maxCoverage / 100.0 : printedInks,
      .solids = ColorCleaner::Solids::kept};
  return ColorCleaner::Make(par, request);
}

std::optional<UDLSolidCorrection> TProcLinkUnified::MakeSolidCorrection(const UnifiedTables& tables) const {
  const TProcLinkPar& par = GetProcLinkPar();
  const std::size_t inks = par.source->GetNrInks(), printedInks = par.destination->GetNrInks();
  std::vector<UDLSolidCorrection::Solid> solids;
  for (std::size_t ink = 0; ink < std::min(inks, par.solids.size()); ++ink) {
    const auto& wanted = par.solids[ink];
    // An entry with fewer values than there are printed inks states no wish, and its solid stays
    // as the tables print it.
    if (wanted.size() < printedInks) continue;
    std::vector<std::uint8_t> solid(inks);
    solid[ink] = 255;
    const auto printed = tables.ConvertAmounts(solid);
    if (!printed) return std::nullopt;
    // Wanted values are device values with 1 for no ink: 0.2 gives 204, and if the tables print
    // 200, the difference is 4.
    std::vector<float> difference;
    for (std::size_t i = 0; i < printedInks; ++i)
      difference.push_back(static_cast<float>(255 * (1 - std::clamp(wanted[i], 0.0, 1.0))) - (*printed)[i]);
    solids.push_back({static_cast<int>(ink), std::move(difference)});
  }
  const auto* const unified = dynamic_cast<const TProcUnified*>(par.source.get());
  return UDLSolidCorrection(static_cast<int>(inks), std::move(solids),
                            unified ? unified->GetOpaqueSpotInks() : UDLSolidCorrection::Opacities());
}

bool TProcLinkUnified::AddCorrections(UnifiedTables& tables) {
  if (HasLab()) {
    auto cleaner = MakeCleaner(tables);
    if (!cleaner) return false;
    tables.SetCleaner(std::move(*cleaner));
  }
  // Pages that show what can be printed show it of solids, too.
  const bool isMarked = GetSetting(*GetLibrary(), Settings::kVisualizeGamut) != 0;
  return isMarked || AddSolidCorrection(tables);
}

bool TProcLinkUnified::AddSolidCorrection(UnifiedTables& tables) {
  auto solids = MakeSolidCorrection(tables);
  if (!solids) return false;
  tables.SetSolidCorrection(std::move(*solids));
  return true;
}
