/*
 * Answers questions about strategies from their files, without giving out the objects. Questions
 * about one name use FindStored, and some fall back on an unsaved copy. Lists go through Select,
 * which lets GetStored read whatever has not been read yet and then puts each strategy to a test;
 * IfUsable wraps the tests that make sense only for strategies without errors. Integrity is looked
 * at afterwards, name by name, once Select has released the loading lock.
 */
#include <algorithm>
#include <array>

#include "cloud/cloud_state.h"
#include "exchange/version_record.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/ink_matching.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "strategy/file/strategy_file.h"
#include "strategy/strategy_record.h"
#include "strategy/tcoltransf_fac.h"

using TQor::ColTransfType;

namespace {

struct Names {
  std::string source, destination;
};

// Nothing is known of a strategy with errors. Without a destination that is the source.
Names GetProcesses(const TColTransf& strategy) {
  if (!strategy.IsUsable()) return {};
  const auto profiles = strategy.GetSrcDstProfileNames();
  return {profiles.source, profiles.destination.empty() ? profiles.source : profiles.destination};
}

// The destination is empty only when there is no source either, as GetProcesses puts the source in
// its place; such a strategy counts as CMYK. Without a process store the ink set stays Unknown.
TQor::InkSet GetInkSet(TColTransf& strategy, const std::string& destination, bool countsMcInks) {
  if (destination.empty()) return TQor::InkSet::CMYK;
  if (!countsMcInks) return strategy.GetDstInkSetExcludingInksMC();
  const auto processes = strategy.GetLibrary()->GetProcFac();
  return processes ? processes->GetInkSetNumber(destination) : TQor::InkSet::Unknown;
}

// Both the zero value and Unknown stand for any type.
bool IsOfType(const TColTransf& strategy, ColTransfType type) {
  return type == ColTransfType{} || type == ColTransfType::Unknown || strategy.GetType() == type;
}

// All criteria have to hold. The callers admit usable strategies only, so the empty names that
// GetProcesses gives for errors do not turn up here.
bool Matches(TColTransf& strategy, const TColTransfFac::Criteria& criteria) {
  const auto isAsked = [](const std::string& name, const std::string& asked) {
    return asked.empty() || EqualsCi(name, asked);
  };
  const Names processes = GetProcesses(strategy);
  // What has to look at a process comes last.
  if (!isAsked(processes.source, criteria.source) || !isAsked(processes.destination, criteria.destination) ||
      !IsOfType(strategy, criteria.type))
    return false;
  // With 7 inks in the destination of which 2 are in mcInks, a strategy matches inks = 5, or inks
  // = 7 when countsMcInks is set. Zero or less asks for no number.
  if (criteria.inks > 0) {
    const auto freeInks = criteria.countsMcInks ? 0 : std::ssize(strategy.GetSettings().mcInks);
    if (strategy.GetNumberOfInksInDstProc() - freeInks != criteria.inks) return false;
  }
  // A limit of 0, or from kEngineVersion upwards, counts as none and spares working out the
  // required version.
  const bool hasLimit = criteria.engineVersion != 0 && criteria.engineVersion < kEngineVersion;
  if (hasLimit && strategy.GetRequiredEngineVersion() > criteria.engineVersion) return false;
  return criteria.inkSet == TQor::InkSet::Unknown ||
         GetInkSet(strategy, processes.destination, criteria.countsMcInks) ==
             StandardizeInkSetNumber(criteria.inkSet);
}

// Leaves out the strategies with errors.
template <class Question>
auto IfUsable(Question question) {
  // The question is copied into the result, so a temporary lambda may be passed; what it captured
  // by reference has to last until Select is done. IsUsable is tested first, so the question can
  // rely on a strategy without errors.
  return [question](TColTransf& strategy) { return strategy.IsUsable() && question(strategy); };
}

}  // namespace

// ---- one strategy ----

ColTransfType TColTransfFac::GetType(std::string_view name) const {
  const auto lock = GetLibrary()->LockLoading();
  // A stored strategy answers before an unsaved copy of the same name.
  if (const Stored* const stored = FindStored(name)) return stored->strategy->GetType();
  const Strategy copy = FindCopy(name);
  return copy ? copy->GetType() : ColTransfType::Unknown;
}

// Unsaved copies are not looked up, so they give -1 like unknown names.
std::int64_t TColTransfFac::GetLastModificationDate(std::string_view name) const {
  const auto lock = GetLibrary()->LockLoading();
  const Stored* const stored = FindStored(name);
  return stored ? stored->strategy->GetLastModificationDate() : -1;
}

int TColTransfFac::GetRequiredEngineVersion(std::string_view name) const {
  // Declared outside the block so that the copy stays alive after the loading lock is released.
  // That lock must be gone before the copy's own is taken: a holder that has locked its copy and
  // waits for loading would otherwise block this thread, and this thread the holder.
  Strategy copy;
  {
    const auto lock = GetLibrary()->LockLoading();
    // The version noted when the file was read, not one worked out from the strategy.
    if (const Stored* const stored = FindStored(name)) return stored->requiredVersion;
    copy = FindCopy(name);
  }
  if (!copy) return -1;
  const auto lock = copy->Lock();  // its holder may be changing it
  return copy->GetRequiredEngineVersion();
}

// Strategies with errors give an empty hash, just as unknown ones do.
std::string TColTransfFac::GetContentHash(std::string_view name) const {
  const auto lock = GetLibrary()->LockLoading();
  const Stored* const stored = FindStored(name);
  return stored && stored->strategy->IsUsable() ? stored->strategy->GetContentHash() : std::string();
}

bool TColTransfFac::StrategyHasIntegrityIssues(std::string_view name, LookAt what) const {
  const auto& library = GetLibrary();
  // The lock covers the lookup only; the cloud state and the record are asked for after it is
  // released.
  const bool isStored = [&] {
    const auto lock = library->LockLoading();
    return FindStored(name) != nullptr;
  }();
  if (!isStored) {
    error_mess_fl("TColTransfFac::StrategyHasIntegrityIssues : Strategy " + std::string(name) +
                  " is not found in the database.");
    return false;
  }
  TQor::CloudState& state = GetCloudState(*library, name);
  // An edited copy is no longer what was published, so it is not judged, and the answer is no. The
  // same goes for strategies that never came from a repository.
  if (!state.IsCopy() || state.HasLocalChanges()) return false;
  const auto record = FindRecord(library, name);
  if (!record) return false;
  return what == LookAt::record ? record->HasIntegrityIssues()
                                : !record->GetReferencedObjectsWithChanges(true).empty();
}

// ---- lists ----

std::vector<TColTransfFac::Strategy> TColTransfFac::GetStored() const {
  // The caller holds the loading lock. Names are gathered first because Read changes stored_, and
  // passing them in one call lets the files be parsed in parallel.
  std::vector<std::string> unread;
  for (const auto& [name, file] : files_)
    if (!stored_.contains(name)) unread.push_back(name);
  Read(unread);
  std::vector<Strategy> strategies;
  // Files that could not be loaded are left out here. The order is that of the map, by name in any
  // letter case, and the lists built on this keep it.
  for (const auto& [name, stored] : stored_)
    if (stored.strategy) strategies.push_back(stored.strategy);
  return strategies;
}

// The test runs under the loading lock. Strategies with errors reach it as well, so a test that
// needs sound settings must check IsUsable itself or be wrapped in IfUsable.
std::vector<std::string> TColTransfFac::Select(const std::function<bool(TColTransf&)>& fits) const {
  const auto lock = GetLibrary()->LockLoading();
  std::vector<std::string> names;
  for (const Strategy& strategy : GetStored())
    if (fits(*strategy)) names.push_back(strategy->GetName());
  return names;
}

std::vector<std::string> TColTransfFac::Without(IntegrityIssues issues,
                                                std::vector<std::string> names) const {
  // Works on names that Select has already returned; the lock is taken anew for each one.
  if (issues == IntegrityIssues::excluded)
    std::erase_if(names, [&](const auto& name) { return StrategyHasIntegrityIssues(name, LookAt::objects); });
  return names;
}

std::vector<std::string> TColTransfFac::List(const Criteria& criteria, IntegrityIssues issues) const {
  return Without(issues, Select(IfUsable([&](TColTransf& strategy) { return Matches(strategy, criteria); })));
}

// Goes through the strategies across several calls. The position belongs to this object, so all
// callers share a single scan.
const std::string* TColTransfFac::Scan(bool restart, const Criteria& criteria) {
  const auto lock = GetLibrary()->LockLoading();
  const auto strategies = GetStored();
  if (restart) scanned_ = 0;
  while (scanned_ < strategies.size()) {
    // The position moves on before the test, so the next call starts behind a match. With five
    // strategies and matches at 1 and 3, the calls leave scanned_ at 2 and 4, and the third
    // returns null with it at 5.
    TColTransf& strategy = *strategies[scanned_++];
    // The name is kept in a set because the strategy may be dropped after the call. Elements of a
    // set stay where they are when others are added, so earlier pointers remain valid, and a
    // repeated name gives the same one.
    if (strategy.IsUsable() && Matches(strategy, criteria))
      return &*scannedNames_.insert(strategy.GetName()).first;
  }
  return nullptr;
}

std::vector<std::string> TColTransfFac::ListAll(ColTransfType type, IntegrityIssues issues) const {
  return Without(issues, Select([&](TColTransf& strategy) { return IsOfType(strategy, type); }));
}

std::vector<std::string> TColTransfFac::ListAllWithIntegrityIssues(ColTransfType type) const {
  std::vector<std::string> names = ListAll(type);
  // Keeps exactly what Without removes. The check is by the objects themselves, as it is there.
  std::erase_if(names, [&](const auto& name) { return !StrategyHasIntegrityIssues(name, LookAt::objects); });
  return names;
}

// Needs no IfUsable: a strategy with errors has two empty names and so fits only an empty process.
std::vector<std::string> TColTransfFac::ListForProfile(std::string_view process) const {
  return Select([&](TColTransf& strategy) {
    const Names processes = GetProcesses(strategy);
    return EqualsCi(processes.source, process) || EqualsCi(processes.destination, process);
  });
}

// A strategy without a destination is found under its source, which GetProcesses gives in its
// place.
std::vector<std::string> TColTransfFac::ListForDstProcess(std::string_view process) const {
  return Select(
      IfUsable([&](TColTransf& strategy) { return EqualsCi(GetProcesses(strategy).destination, process); }));
}

// An empty product and link ask for the strategies without a link. Those with errors are counted
// among them and fit no other question.
std::vector<std::string> TColTransfFac::ListForPL(std::string_view product, std::string_view link) const {
  return Select([&](TColTransf& strategy) {
    const StrategySettings& settings = strategy.GetSettings();
    return strategy.IsUsable() ? EqualsCi(settings.linkProduct, product) && EqualsCi(settings.linkName, link)
                               : product.empty() && link.empty();
  });
}

std::vector<std::string> TColTransfFac::ListWithOwnPL(std::string_view product, std::string_view link) const {
  return Select([&](TColTransf& strategy) { return strategy.HasOwnLink(product, link); });
}

// A strategy names two sets, and either will do. Both pointers are followed untested, which relies
// on IfUsable having ruled out strategies with errors.
std::vector<std::string> TColTransfFac::ListForGCRPar(std::string_view set) const {
  return Select(IfUsable([&](TColTransf& strategy) {
    const StrategySettings& settings = strategy.GetSettings();
    return EqualsCi(settings.process.gcr->GetName(), set) || EqualsCi(settings.special.gcr->GetName(), set);
  }));
}

std::vector<std::string> TColTransfFac::ListForPreset(std::string_view ofBlack) const {
  return Select(IfUsable([&](TColTransf& strategy) {
    const StrategySettings& settings = strategy.GetSettings();
    // The kind is tested along with the name, since a set of another kind may bear the same name.
    return std::ranges::any_of(std::array{settings.process.gcr, settings.special.gcr}, [&](const auto& set) {
      return set->GetKind() == TProcLinkGCRPar::Kind::Preset && EqualsCi(set->GetName(), ofBlack);
    });
  }));
}

std::vector<std::string> TColTransfFac::ListForDGC(std::string_view curve) const {
  return Select(IfUsable([&](TColTransf& strategy) { return strategy.UsesDGC(curve); }));
}

// An empty name finds the usable strategies that have no refinement.
std::vector<std::string> TColTransfFac::ListForProcLinkRefinementFile(std::string_view refinement) const {
  return Select(IfUsable(
      [&](TColTransf& strategy) { return EqualsCi(strategy.GetSettings().linkRefinement, refinement); }));
}

std::vector<std::string> TColTransfFac::ListForInk(const TQor::InkInfo& ink,
                                                   WithProcessInks processInks) const {
  // Completed once, before the search, because the inks used are compared with the whole of it.
  const TQor::InkInfo known = CompleteInk(*GetLibrary(), ink);
  return Select(IfUsable([&](TColTransf& strategy) {
    return AnyReferencedInk(strategy, processInks, [&](const TQor::InkInfo& used) { return used == known; });
  }));
}

std::vector<std::string> TColTransfFac::ListForInkBook(std::string_view book,
                                                       WithProcessInks processInks) const {
  const auto inks = GetLibrary()->GetInkDatabase();
  // Without an ink database, or when it does not resolve the name, the name is taken as given.
  const std::string known = (inks ? inks->ResolveBookName(book) : std::nullopt).value_or(std::string(book));
  return Select(IfUsable([&](TColTransf& strategy) {
    const auto isOfBook = [&](const TQor::InkInfo& used) { return EqualsCi(used.GetBookName(), known); };
    // A book can also be used through a mapping alone, so the mappings are asked before the single
    // inks.
    return strategy.InkBookMappingsUseBook(known) || AnyReferencedInk(strategy, processInks, isOfBook);
  }));
}

// The ink is compared as it was passed, not completed as in ListForInk. Mappings by book that
// concern it count as naming it.
std::vector<std::string> TColTransfFac::ListNamingInk(const TQor::InkInfo& ink) const {
  return Select(IfUsable([&](TColTransf& strategy) {
    const auto inks = ListNamedInks(strategy.GetSettings());
    return std::ranges::any_of(inks, [&](const TQor::InkInfo* named) { return *named == ink; }) ||
           !strategy.FindMappingsByBook(ink).empty();
  }));
}

// ---- for the strategies themselves ----

std::shared_ptr<const ConversionTableNames> TColTransfFac::CollectConversionTableNames(
    std::string_view book, TQor::InkSet inkSet) const {
  auto tables = std::make_shared<ConversionTableNames>();
  const auto inks = GetLibrary()->GetInkDatabase();
  // Without an ink database the result is an empty object and not null, so callers can go through
  // the lists untested.
  if (!inks) return tables;
  // Each table adds one entry to both lists, which keeps them equally long and lets one index
  // serve for both names.
  for (auto& [name, guiName] : inks->GetConversionTables(book, inkSet)) {
    tables->names.push_back(std::move(name));
    tables->guiNames.push_back(std::move(guiName));
  }
  return tables;
}
