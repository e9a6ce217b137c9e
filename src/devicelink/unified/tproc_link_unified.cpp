/*
 * Sets up the tables by which a unified link turns source inks, process and spot, into printed
 * ones. ComputeTables has MakeTables choose where the colours of points come from: a given
 * function, a Lab to process table or the link's pipeline. Then it adds the corrections, which are
 * found by printing through these very tables, and last a growing table for the process inks. A
 * Lab to process table can be shared with the base link when both do the same on the same press.
 * GetInkInfo answers for single Labs, by that table or by the pipeline.
 */
#include "devicelink/unified/tproc_link_unified.h"

#include <algorithm>
#include <array>
#include <utility>

#include "devicelink/table/table_resolution.h"
#include "devicelink/unified/unified_colours.h"
#include "devicelink/unified/unified_tables.h"
#include "ink/tprocunified.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/numeric/lab_to_proc_table.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"

namespace {

TProcLinkPar WithFunction(TProcLinkPar par) {
  par.isUserDefined = par.unified = true;
  // In this mode GetInkInfo answers -1.
  par.unifiedMode = TQor::UnifiedMode::DeviceValues;
  // What the processes would make of a colour or its solids is not asked for.
  par.ucpl = 1;
  par.solids.clear();
  return par;
}

}  // namespace

// The parameters are changed on their way to TProcLink, which never sees the original ones. The
// function may be empty: MakeTables then puts one in its place that fails for any point.
TProcLinkUnified::TProcLinkUnified(TProcLinkPar par, LinkSample function)
    : TProcLink(WithFunction(std::move(par))), function_(std::move(function)) {}

// Decides the way through the class: with Lab, links that are not user-defined take their colours
// from MakeLabPoints. AddCorrections makes a cleaner, and GetInkInfo reads the table instead of
// asking the pipeline.
bool TProcLinkUnified::HasLab() const {
  return GetProcLinkPar().KeepsLabs() && !GetProcLinkPar().MayExchangeInks();
}

UnifiedGrid TProcLinkUnified::MakeGrid() const {
  const TProcLinkPar& par = GetProcLinkPar();
  return UnifiedGrid::Make(*par.source, par.isUserDefined ? UnifiedGrid::Ahead::allInks
                                                          : UnifiedGrid::Ahead::inksThatPrintTogether);
}

std::shared_ptr<UnifiedTables> TProcLinkUnified::MakeTables(UnifiedGrid grid,
                                                            std::shared_ptr<LabToProcTable> ofFile) {
  const TProcLinkPar& par = GetProcLinkPar();
  if (par.source->GetNrInks() > kMostInks) {
    error_mess_fl("TProcLinkUnified::MakeAcceleration : Too many inks");
    return nullptr;
  }
  std::optional<PointColours> colours;
  LabToProcSource labToProc;
  std::shared_ptr<const InksOfLabAndBlack> byLabAndBlack;
  if (par.isUserDefined) {
    // Without the function all points come from the file.
    const auto fail = [](auto&&...) { return -1; };
    colours = MakeInkPoints(function_ ? function_ : fail, par);
  } else if (HasLab()) {
    labToProc = ofFile ? [ofFile] { return ofFile; } : FindLabToProcTable(grid);
    // Without a table the colours stay empty, which ends in the error below.
    if (labToProc) colours = MakeLabPoints(par);
  } else if (auto pipeline = HasGrowingTable(grid) ? GetPipelineForKnown() : GetPipeline()) {
    // Needed where inks are left that are not ahead. It has to come before the next line, which
    // moves the pipeline away.
    if (grid.inksAhead < grid.channels.size()) byLabAndBlack = MakeInksOfLabAndBlack(pipeline, par);
    colours = MakeInkPoints(std::move(pipeline), par);
  }
  if (!colours) {
    error_mess_fl("TProcLinkUnified::MakeAcceleration : Filling the Lab to Profile table failed");
    return nullptr;
  }
  // Reads the setting whenever it is called, not once while the tables are made.
  const auto keepsLab = [source = par.source] {
    return GetSetting(*source->GetLibrary(), Settings::kDisableB2A) != 0;
  };
  return std::make_shared<UnifiedTables>(
      std::move(grid), std::move(*colours),
      UnifiedTables::Settings{static_cast<std::size_t>(par.destination->GetNrInks()), par.encoding,
                              std::move(labToProc), std::move(byLabAndBlack), keepsLab,
                              par.isUserDefined ? std::nullopt : std::optional<InkReduction>(par)});
}

TProcLinkUnified::LabToProcSource TProcLinkUnified::FindLabToProcTable(const UnifiedGrid& grid) {
  if (auto ofBase = TakeLabToProcTable()) return ofBase;
  // Pages without spot inks need none. For four inks and spot inks it is made while the host is told.
  const bool mayNeedNone = grid.inksAhead == grid.channels.size() && HasGrowingTable(grid);
  const auto pipeline = mayNeedNone ? GetPipelineForKnown() : GetPipeline();
  const auto make = pipeline ? PrepareLabToProcTable(pipeline) : nullptr;
  // Puts the work off until the table is asked for, and then runs it without progress. Otherwise
  // it is made at once below, where a failure can still be told by an empty source.
  if (make && mayNeedNone) return [make] { return make({}); };
  const auto made = make ? make(GetProgress()) : nullptr;
  return made ? [made] { return made; } : LabToProcSource();
}

TProcLinkUnified::LabToProcSource TProcLinkUnified::TakeLabToProcTable() const {
  const TProcLinkPar& par = GetProcLinkPar();
  const auto* const source = dynamic_cast<const TProcUnified*>(par.source.get());
  const auto base = std::dynamic_pointer_cast<TProcLinkUnified>(par.baseLink.lock());
  if (!source || !base || !base->HasLab()) return nullptr;
  // A copy of the base's parameters takes over what may differ, so that DoesTheSameAs compares the
  // rest. The exchange puts in this link's source and hands back the base's own, which is then
  // compared with the press behind the inks.
  TProcLinkPar like = base->GetProcLinkPar();
  const auto process = std::exchange(like.source, par.source), press = source->GetProcOfInks();
  // These make other things than that table.
  like.encoding = par.encoding;
  like.cleanColors = par.cleanColors;
  like.solids = par.solids;
  // Beside their grounds, colours are the same on any.
  const bool isSamePress = EqualsCi(process->GetName(), press->GetName()) &&
                           (IsAppearanceMatch(par.intent) || process->IsOnBackground(press->GetWFC().get()));
  if (!isSamePress || !like.DoesTheSameAs(par)) return nullptr;
  // Asked for after the comparisons, so that a base that doesn't fit is not troubled for its
  // converter. The function returned shares ownership of the tables, which thus outlive the base
  // link if need be.
  const auto tables = std::static_pointer_cast<const UnifiedTables>(base->GetConverter());
  if (!tables) return nullptr;
  return [tables] { return tables->GetLabToProc(); };
}

// Else they ask the press while they convert, or a profile's table, which is as fast as reading their own.
bool TProcLinkUnified::CanKeepTables() {
  const TProcLinkPar& par = GetProcLinkPar();
  // Comes first, as a growing table is reason enough even where inks may be exchanged or a
  // profile's table is used.
  if (GrowsWithImages()) return true;
  return !par.isUserDefined && !par.MayExchangeInks() && !par.UsesTableOfProfile();
}

bool TProcLinkUnified::GrowsWithImages() { return HasGrowingTable(MakeGrid()); }

std::shared_ptr<const LinkConverter> TProcLinkUnified::ComputeTables() {
  // The order matters: the corrections print through the tables before these get their growing
  // table. When any step fails, there is no converter at all.
  auto tables = MakeTables(MakeGrid(), nullptr);
  return tables && AddCorrections(*tables) && AddGrowingTable(*tables) ? tables : nullptr;
}

// What the tables print without is known by now.
bool TProcLinkUnified::AddCorrections(UnifiedTables& tables) {
  const TProcLinkPar& par = GetProcLinkPar();
  const auto print = [&](std::span<const std::uint8_t> colours) { return tables.ConvertAmounts(colours); };
  if (HasLab()) {
    // The limit is in solids: a coverage of 320 becomes 3.2. With 0 it is the number of printed
    // inks, which is all of them solid, and so no limit.
    auto cleaner = ColorCleaner::Make(
        par, {.print = print,
              .mostInk = par.maxCoverage > 0 ? par.maxCoverage / 100.0 : par.destination->GetNrInks(),
              .solids = ColorCleaner::Solids::kept});
    if (!cleaner) return false;
    tables.SetCleaner(std::move(*cleaner));
  }
  // Pages that show what can be printed show it of solids, too.
  if (GetSetting(*GetLibrary(), Settings::kVisualizeGamut) != 0) return true;
  auto solids = UDLSolidCorrection::Make(par, print);
  if (solids) tables.SetSolidCorrection(std::move(*solids));
  return solids.has_value();
}

// Whether images have the process inks converted by a table that asks the press where pixels lie.
bool TProcLinkUnified::HasGrowingTable(const UnifiedGrid& grid) const {
  const TProcLinkPar& par = GetProcLinkPar();
  const int inks = static_cast<int>(grid.inksAhead);
  return !par.isUserDefined && GrowingTable::Suits(inks, par.destination->GetNrInks());
}

bool TProcLinkUnified::AddGrowingTable(UnifiedTables& tables) {
  const UnifiedGrid& grid = tables.GetGrid();
  // True means that nothing failed, also where no such table is wanted.
  if (!HasGrowingTable(grid)) return true;
  auto pipeline = GetPipelineForKnown();
  if (!pipeline) return false;
  TProcLinkPar ofAmounts = GetProcLinkPar();
  TableLayout layout{.points = GetTablePoints(ofAmounts, static_cast<int>(grid.inksAhead))};
  // Tells for each channel of the source which input of the table it feeds. With channels 2, 0, 1
  // and two inks ahead, channel 2 feeds input 0, channel 0 feeds input 1, and channel 1 is held at
  // no ink.
  layout.inputs.assign(grid.channels.size(), kHeldAtNoInk);
  for (std::size_t ink = 0; ink < grid.inksAhead; ++ink)
    layout.inputs[grid.channels[ink]] = static_cast<int>(ink);
  // Cleared after GetTablePoints, which still gets the link's own encoding.
  ofAmounts.encoding = {};
  tables.UseProcessTable(std::make_unique<const GrowingTable>(ofAmounts, layout, std::move(pipeline)));
  return true;
}

int TProcLinkUnified::GetInkInfo(ColorIn lab, std::span<double> device, const TWFC* background) {
  const TProcLinkPar& par = GetProcLinkPar();
  if (par.unifiedMode != TQor::UnifiedMode::Lab) return -1;
  // A copy, since moving to the ground of the source changes it. Without a background the Lab is
  // taken as it is.
  std::array<double, 3> colour{lab[0], lab[1], lab[2]};
  if (background && !MoveToGroundOfSource(par, *background, colour)) return -1;
  if (!HasLab()) {
    const auto pipeline = GetPipeline();
    return pipeline && FindInksOfLabs(*pipeline, colour, device) ? 0 : -1;
  }
  const auto converter = std::static_pointer_cast<const UnifiedTables>(GetConverter());
  const auto table = converter ? converter->GetLabToProc() : nullptr;
  if (!table) return -1;
  const auto l = static_cast<float>(colour[0]), a = static_cast<float>(colour[1]),
             b = static_cast<float>(colour[2]);
  std::vector<float> inks(device.size());
  table->Interpolate({&l, &a, &b}, inks.data(), 1);
  // Turns amounts up to 255 into device values, where 1 is no ink: 51 gives 0.8. Tiny remainders
  // of the interpolation count as none.
  std::ranges::transform(inks, device.begin(), [](float ink) { return ink < 0.01 ? 1.0 : 1 - ink / 255.0; });
  return 0;
}
