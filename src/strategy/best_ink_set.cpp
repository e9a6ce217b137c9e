/*
 * Tells how a strategy treats the inks of a job, and how far the printed colours are from the
 * wanted ones. Classify runs first: it sorts the inks into categories through Treat, fills in
 * values that the strategy already has, and picks the inks to compare. FindBestInkSet then
 * converts these one at a time, turns the shares into Lab and measures the distance. Classify may
 * also switch books of the strategy to their first table, so the conversions have to come after
 * it.
 */
#include "strategy/best_ink_set.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/job/conversion.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"

using TQor::ColTransfInkOption;
using Result = TQor::FindBestInkSetStruct;
using Lab = std::array<double, 3>;

namespace {

// ---- how a strategy treats one ink ----

struct Treatment {
  Result::Category category;
  bool isConverted = true;
  // Set only where the item itself holds the values or the table. Without a book, null tells
  // Classify that the strategy has no values for the ink.
  const AdvOptItem* item = nullptr;
  std::string book{}, table{};  // of a conversion table, the latter as people see it
};

// The conversion table that the strategy chose for the ink's book, when it holds the ink.
std::optional<std::string> FindTable(TColTransf& strategy, const TQor::InkInfo& ink) {
  const std::string& book = ink.GetBookName();
  if (strategy.GetForPantone(book) != TQor::ColTransfPantoneOption::ConversionTable) return std::nullopt;
  // names and guiNames run side by side: the chosen index finds the table for the database in one,
  // and the name that people see in the other.
  const auto tables = strategy.GetConversionTables(book);
  const int chosen = strategy.GetForPantoneGUI(book);
  const auto inks = strategy.GetLibrary()->GetInkDatabase();
  if (!inks->GetConversionTableValues(tables->names.at(chosen), book, ink.GetInkName())) return std::nullopt;
  return tables->guiNames.at(chosen);
}

std::string GetGuiNameOfTable(TColTransf& strategy, const AdvOptItem& item) {
  const auto tables = strategy.GetConversionTables(item.ink.GetBookName());
  const auto place = std::ranges::find(tables->names, item.table);
  // A table that the book does not list keeps its stored name.
  return place == tables->names.end() ? item.table : tables->guiNames.at(place - tables->names.begin());
}

Treatment TreatByItem(TColTransf& strategy, const AdvOptItem& item) {
  switch (item.option) {
    case ColTransfInkOption::ConversionTable:
      return {Result::ByConversionTable, true, &item, item.ink.GetBookName(),
              GetGuiNameOfTable(strategy, item)};
    case ColTransfInkOption::CustomValues:
      return {Result::CustomValues, true, &item};
    case ColTransfInkOption::KeepInOutput:
      return {Result::KeptInOutput, false};
    case ColTransfInkOption::DoNotProof:
      return {Result::NotPrinted, false};
    case ColTransfInkOption::RefinedOutputProfileValues:
    case ColTransfInkOption::RefinedOnThePress:
      return {item.measuredLab ? Result::RefinedAndMeasured : Result::Refined, true, &item};
    case ColTransfInkOption::StabilizedColorBuild:
      return {Result::StabilizedColorBuild};
    default:
      return {Result::Converted};
  }
}

// The order decides. An item of the ink goes before the table of its book, and both go before the
// rule for opaque inks, so an opaque ink with CustomValues is converted. Items and tables are
// looked up for the mapped ink, but the book of loose inks is tested on the ink as passed in.
Treatment Treat(TColTransf& strategy, const TInk& ink, double opacity) {
  const StrategySettings& settings = strategy.GetSettings();
  const TQor::InkInfo info = strategy.MapInk(ink.GetInkInfo());
  if (strategy.InkIsProcessInk(info)) return {Result::ProcessInk, false};
  if (EqualsCi(ink.GetBookName(), TLooseInks::kBook))
    return {Result::Unregistered, !strategy.IsOrlend() || settings.convertUnregisteredInks != 0};
  if (const AdvOptItem* const item = strategy.GetAdvItem(strategy.AdvItemFindInk(info)))
    return TreatByItem(strategy, *item);
  if (const auto table = FindTable(strategy, info))
    return {Result::ByConversionTable, true, nullptr, info.GetBookName(), *table};
  // The larger one counts: an opacity from the job can make an ink opaque, but not less so.
  const bool isOpaque = std::max(ink.GetOpacity(), opacity) > kTransparent;
  if (strategy.IsOrlend() && settings.convertOpaqueInks == 0 && isOpaque)
    return {Result::KeptInOutput, false};
  return {Result::Converted};
}

// ---- what it prints ----

// Shares of the destination's inks for the solid of an ink. Nothing when the job cannot be done.
std::optional<std::vector<double>> PrintSolid(TColTransf& strategy, const InkHandle& ink) {
  const auto printed = strategy.ConvertInkSolid(ink);
  if (!printed) {
    error_mess_fl("TQor_ColTransfFindBestInkSet : InitConvert failed for strategy " + strategy.GetName());
    return std::nullopt;
  }
  std::vector<double> solid;
  // 255 is a share of 1, and 51 one of 0.2.
  for (int channel = 0; channel < strategy.GetNumberOfInksInDstProc(); ++channel)
    solid.push_back((*printed)[channel] / 255.0);
  return solid;
}

// The colour of these shares, as the strategy compares it with the one that the ink is to have.
std::optional<Lab> GetLab(TColTransf& strategy, const std::vector<double>& solid) {
  using enum TQor::RenderingIntent;
  const auto destination = strategy.LoadDstProc();
  const TProc::ToXYZPar par{
      .intent = strategy.ComparesOnPaper() ? Relative : Absolute,
      .illuminant = strategy.GetLibrary()->GetIlluminant(strategy.GetSettings().illuminant)};
  std::vector<double> device;
  // The process counts the other way round: a share of 0.2 becomes 0.8, and full ink 0.
  for (const double share : solid) device.push_back(1 - share);
  Lab lab;
  return destination && destination->ToLab(device, lab, par) == 0 ? std::optional(lab) : std::nullopt;
}

std::vector<double> GetStoredShares(TColTransf& strategy, const AdvOptItem& item, int channels) {
  std::vector<double> shares = strategy.AdvItemGetValues(item).value_or(std::vector<double>());
  // Without values the shares are 0. There is one for each output channel, and 40 percent becomes
  // 0.4.
  shares.resize(channels);
  for (double& share : shares) share /= 100;
  return shares;
}

// An ink that is converted and compared.
struct Candidate {
  std::size_t number;
  bool isStored = false;          // whether the strategy has its values
  std::optional<Lab> measured{};  // of those values
};

// Tells what becomes of the inks, and answers those that are to be converted.
std::vector<Candidate> Classify(TColTransf& strategy, const InksToCompare& job, Result& result) {
  const std::vector<InkHandle> inks = strategy.NameInksOfJob(job.inks);
  const auto output = strategy.MakeOutputSpace(inks);
  const int channels = output ? output->GetNrChannels() : 0;
  std::vector<Candidate> candidates;
  std::set<std::string> books;
  for (std::size_t i = 0; i < job.inks.size(); ++i) {
    const double opacity = i < job.opacities.size() ? job.opacities[i] : 0;
    const Treatment treatment = Treat(strategy, *inks[i], opacity);
    result.category[i] = treatment.category;
    result.tableName[i] = treatment.table;
    if (!treatment.isConverted) continue;
    Candidate& candidate = candidates.emplace_back(Candidate{i});
    if (!treatment.book.empty()) books.insert(treatment.book);
    // Custom and refined values are stored with the item. An ink of a conversion table counts as
    // stored only with useFirstTable; else FindBestInkSet fills in the shares that it converts.
    candidate.isStored = treatment.book.empty() ? treatment.item != nullptr : job.useFirstTable;
    if (!candidate.isStored || !treatment.item) continue;
    result.outputValues[i] = GetStoredShares(strategy, *treatment.item, channels);
    if (treatment.category == Result::RefinedAndMeasured) candidate.measured = treatment.item->measuredLab;
  }
  // Comes after the loop, since FindTable reads the choice for a book: switched earlier, one ink
  // could change how the next one of its book is treated.
  if (job.useFirstTable)
    for (const std::string& book : books) strategy.SetForPantone(0, book);
  return candidates;
}

}  // namespace

int FindBestInkSet(TColTransf& strategy, const InksToCompare& job, Result& result) {
  const std::size_t count = job.inks.size();
  // An ink that is not converted, or that comes after a failure, keeps the -1.
  result = {.deltaE = std::vector(count, -1.0),
            .category = std::vector<std::int32_t>(count, Result::NotAnalysed),
            .tableName = std::vector<std::string>(count),
            .outputValues = std::vector<std::vector<double>>(count)};
  for (const auto& [number, isStored, measured] : Classify(strategy, job, result)) {
    // Beside others it could take another road.
    const InkHandle& ink = job.inks[number];
    // Converted even when a measured colour then takes the place of the printed one, so an ink
    // that cannot be converted still ends the work.
    const auto solid = PrintSolid(strategy, ink);
    const auto printed = solid ? GetLab(strategy, *solid) : std::nullopt;
    if (!printed) return -1;
    const Lab wanted =
        strategy.GetInkSimulator().GetReferenceLab(ink, TColTransf::Mappings::applied).value_or(Lab());
    const double deltaE = std::sqrt(
        TLabSpace::CalcSquareDeltaEConvertedStatic(wanted, measured.value_or(*printed), job.difference));
    result.deltaE[number] = deltaE;
    if (!isStored) result.outputValues[number] = *solid;
    // Negated so that a NaN counts as out of tolerance.
    if (!(deltaE <= job.maxDeltaE)) result.withinTolerance = false;
  }
  return 0;
}
