/*
 * Answers a host's questions about the version record of a strategy: whether there is one, and
 * which referenced objects have changed, are in the cloud or used to be. The list queries find the
 * record afresh by the strategy's library and name, ask it, and keep nothing between calls.
 * Without a strategy the host gets false or an empty list. The integrity check takes a library and
 * a strategy name instead, so it needs no strategy handle.
 */
#include "tqor/strategy_records.h"

#include "api/exported_strategy.h"
#include "exchange/version_record.h"
#include "strategy/strategy_record.h"

namespace {

using Record = StrategyRecord;
using Infos = Record::Infos;

// An empty list has three meanings: no strategy, no record, or a record with nothing to report.
// TQor_ColTransfHasObjectsVersionInfo tells the second from the third.
template <class Question>
Infos Ask(const StrategyHandle& strategy, Question&& question) {
  return Exported(strategy, Infos(), [&](TColTransf& s) {
    const auto record = FindRecord(s.GetLibrary(), s.GetName());
    return record ? question(*record) : Infos();
  });
}

}  // namespace

bool TQor_ColTransfIsCloudCache(StrategyHandle strategy) {
  return Exported(strategy, false, [](const TColTransf& s) { return IsCloudCache(s); });
}

bool TQor_ColTransfCreateObjectsVersionInfo(StrategyHandle strategy) {
  return Exported(strategy, false, [](TColTransf& s) { return CreateRecord(s); });
}

// When there is no record this does nothing, and the host is not told.
void TQor_ColTransfDeleteObjectsVersionInfo(StrategyHandle strategy) {
  Do(strategy, [](TColTransf& s) {
    if (const auto record = FindRecord(s.GetLibrary(), s.GetName())) record->DeleteFile();
  });
}

bool TQor_ColTransfHasObjectsVersionInfo(StrategyHandle strategy) {
  return Exported(strategy, false,
                  [](TColTransf& s) { return FindRecord(s.GetLibrary(), s.GetName()) != nullptr; });
}

Infos TQor_ColTransfGetReferencedObjectsWithChanges(StrategyHandle strategy) {
  return Ask(strategy, [](Record& record) { return record.GetReferencedObjectsWithChanges(true); });
}

Infos TQor_ColTransfGetCloudReferencedObjectsWithLocalChanges(StrategyHandle strategy) {
  return Ask(strategy, [](Record& record) { return record.GetCloudReferencedObjectsWithLocalChanges(); });
}

Infos TQor_ColTransfGetNonCloudReferencedObjects(StrategyHandle strategy, bool includeUsedToBeCloud) {
  return Ask(strategy,
             [&](Record& record) { return record.GetNonCloudReferencedObjects(includeUsedToBeCloud); });
}

Infos TQor_ColTransfGetUsedToBeCloudReferencedObjects(StrategyHandle strategy) {
  return Ask(strategy, [](Record& record) { return record.GetUsedToBeCloudReferencedObjects(); });
}

Infos TQor_ColTransfGetChangedUsedToBeCloudReferencedObjects(StrategyHandle strategy) {
  return Ask(strategy, [](Record& record) { return record.GetChangedUsedToBeCloudReferencedObjects(); });
}

// The flag picks what the check looks at, the objects or the record. False also comes back without
// a library, so it does not prove that the strategy was checked.
bool TQor_ColTransfHasIntegrityIssues(LibraryHandle library, const std::string& strategy,
                                      bool looksAtObjects) {
  using enum TColTransfFac::LookAt;
  return WithStrategies(library, false, [&](TColTransfFac& strategies) {
    return strategies.StrategyHasIntegrityIssues(strategy, looksAtObjects ? objects : record);
  });
}
