/*
 * Records which profiles, device link, ink books and curves a strategy depends on, and finds the
 * cloud state that belongs to its name. CreateRecord makes sure that FindRecord finds nothing, has
 * FillRecord collect the needs, and writes the file only when nothing is lacking. FillRecord takes
 * the books from GetReferencedBooks, which relies on NeedsColourOf for inks that the database
 * doesn't know.
 */
#include "strategy/strategy_record.h"

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "cloud/cloud_state.h"
#include "exchange/version_record.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "strategy/job/referenced_inks.h"
#include "strategy/tcoltransf.h"

using Policy = TQor::ColTransfDeviceLinkPolicy;
using Record = StrategyRecord;
using enum TQor::ReferencedObjectType;

TQor::CloudState& GetCloudState(const TLibrary& library, std::string_view strategy) {
  const auto isIn = [&](std::string_view area) {
    return IsExistingNonDirectory(library.GetPath("coltrfrm", strategy, "ctr", area, FileName::encoded));
  };
  // A file in "w" hides one in "r": only a strategy found in "r" alone gets 1. One found in
  // neither gets 0.
  const bool isShipped = !isIn("w") && isIn("r");
  return library.GetCloudStates().Get(strategy, isShipped ? 1 : 0, TQor::CloudMetaDataObjectKind::Strategy);
}

bool IsCloudCache(const TColTransf& strategy) {
  const std::string& name = strategy.GetName();
  // A strategy without a name is answered before any state is looked up.
  return !name.empty() && GetCloudState(*strategy.GetLibrary(), name).IsCopy();
}

std::shared_ptr<Record> FindRecord(const std::shared_ptr<TLibrary>& library, std::string_view strategy) {
  const auto loadFrom = [&](TQor::Branch area) {
    return Record::Load(library, strategy, Record::TopObjectType::Strategy, area);
  };
  const auto own = loadFrom(TQor::Branch::w);
  // The record in r is loaded only when w has none.
  return own ? own : loadFrom(TQor::Branch::r);
}

bool CreateRecord(TColTransf& strategy) {
  const auto& library = strategy.GetLibrary();
  const std::string& name = strategy.GetName();
  if (FindRecord(library, name)) return false;
  Record record(library, name, Record::TopObjectType::Strategy, TQor::Branch::w, nlohmann::json());
  // The order matters: when FillRecord names something missing, WriteFile is not reached and no
  // incomplete record is stored.
  return FillRecord(strategy, record).empty() && record.WriteFile();
}

// ---- what it depends on ----

bool NeedsColourOf(const TColTransf& strategy, const TQor::InkInfo& ink) {
  const StrategySettings& settings = strategy.GetSettings();
  const auto isConverted = [&](const AdvOptItem& item) { return item.ink == ink && item.LacksValues(); };
  // Only the goal of a mapping counts here, not the ink that it replaces.
  return settings.substrate == ink || std::ranges::count(settings.inkMappings, ink, &InkMapping::to) > 0 ||
         std::ranges::any_of(settings.items, isConverted);
}

namespace {

using Books = std::map<std::string, std::vector<TQor::InkInfo>, LessCi>;
// Groups inks by book, ignoring case, so spellings that differ only in case share one entry. A
// book of which no ink passes the test is left out.
Books GetReferencedBooks(TColTransf& strategy) {
  const auto database = strategy.GetLibrary()->GetInkDatabase();
  Books books;
  for (const TQor::InkInfo& ink : strategy.GetReferencedInks())
    if ((database->NewInkByInfo(ink) || NeedsColourOf(strategy, ink)) && PrintsByColourOf(ink, strategy))
      books[ink.GetBookName()].push_back(ink);
  return books;
}

}  // namespace

std::string FillRecord(TColTransf& strategy, Record& record) {
  const auto profiles = strategy.GetSrcDstProfileNames().WithDefaults();
  std::vector<Record::Need> needs{{InputProfile, profiles.source}, {OutputProfile, profiles.destination}};
  // A link that is made from the settings each time is none.
  const StrategySettings& settings = strategy.GetSettings();
  if (settings.linkPolicy != Policy::FromSettings && !settings.linkName.empty())
    needs.push_back({DeviceLink, settings.linkName, settings.linkProduct});
  // The loop keeps the returned map alive, so the ink lists can be moved out of it.
  for (auto& [book, inks] : GetReferencedBooks(strategy))
    needs.push_back({InkBook, book, {}, std::move(inks)});
  for (const std::string& curve : strategy.GetDGCs()) needs.push_back({DotGainCurve, curve});
  return record.SetNeeds(needs);
}
