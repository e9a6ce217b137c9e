/*
 * Checks that a stored strategy can carry a record of the objects it depends on, and that this
 * record shows when they no longer match. The first test follows one record from creation through
 * a save to deletion, watched by a second handle on the same library. The second test exchanges a
 * press under the strategy and expects the strategy to be listed as one with integrity issues.
 * Both create the record before they share the strategy.
 */
#include "tqor/strategy_records.h"

#include <gmock/gmock.h>

#include "strategy/stored_strategy.h"
#include "tqor/tqor_db.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Infos = std::set<TQor::ReferencedObjectInfo>;

// The names come in the sort order of ReferencedObjectInfo, since a set is walked in that order.
std::vector<std::string> NamesOf(const Infos& infos) {
  std::vector<std::string> names;
  for (const auto& info : infos) names.push_back(info.qorName);
  return names;
}

TEST(StrategyRecords, TellWhatTheStrategyDependsOn) {
  const StoredStrategy site;
  const auto& strategy = site.strategy;
  EXPECT_FALSE(TQor_ColTransfHasObjectsVersionInfo(strategy));
  EXPECT_THAT(TQor_ColTransfGetReferencedObjectsWithChanges(strategy), IsEmpty());
  ASSERT_TRUE(TQor_ColTransfCreateObjectsVersionInfo(strategy));
  EXPECT_FALSE(TQor_ColTransfCreateObjectsVersionInfo(strategy));
  // What every library has is no hindrance.
  EXPECT_THAT(NamesOf(TQor_ColTransfGetNonCloudReferencedObjects(strategy, true)),
              ElementsAre(kPress, kSpots, kCurve));

  site.Share();
  EXPECT_TRUE(TQor_ColTransfIsCloudCache(strategy));
  EXPECT_THAT(NamesOf(TQor_ColTransfGetReferencedObjectsWithChanges(strategy)), IsEmpty());
  // A save brings the record up to date, also under the eyes of another program.
  const auto elsewhere = TQor_Init(site.copy.root.string(), "", nullptr, false, true);
  // Fetched before the change, so the later checks show what an already open handle learns of the
  // save.
  const auto other = elsewhere->Get()->GetColTransfFac()->GetColTransf(kName);
  EXPECT_THAT(TQor_ColTransfGetReferencedObjectsWithChanges(other), IsEmpty());
  strategy->SetDefaultDGC({});
  EXPECT_EQ(site.Save(), 0);
  elsewhere->Get()->Synchronize();
  EXPECT_THAT(NamesOf(TQor_ColTransfGetReferencedObjectsWithChanges(other)), ElementsAre(kName));
  EXPECT_THAT(FindRecord(other->GetLibrary(), kName)
                  ->GetReferencedObjectsInfo(TQor::ReferencedObjectType::DotGainCurve),
              IsEmpty());

  // Deleted through one handle, the record is gone for the other too, here without another
  // Synchronize.
  TQor_ColTransfDeleteObjectsVersionInfo(strategy);
  EXPECT_FALSE(TQor_ColTransfHasObjectsVersionInfo(other));
}

TEST(StrategyRecords, TellWhichSharedStrategiesPrintWithOtherObjects) {
  const StoredStrategy site;
  const auto& library = site.handle;
  ASSERT_TRUE(CreateRecord(*site.strategy));
  EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(library, kName, true)) << "nobody shares it";
  site.Share();
  EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(library, kName, true));
  EXPECT_THAT(TQorDB_ColTransfListAllWithIntegrityIssues(library, {}), IsEmpty());

  // From here on kPress names a copy of "Sample press", which differs from the press that was
  // recorded.
  EXPECT_EQ(site.Get()->GetProcFac()->ProcCopy("Sample press", kPress, true), 0);
  EXPECT_TRUE(TQor_ColTransfHasIntegrityIssues(library, kName, true));
  EXPECT_TRUE(TQor_ColTransfHasIntegrityIssues(library, kName, false)) << "now that it is recorded";
  EXPECT_THAT(TQorDB_ColTransfListAllWithIntegrityIssues(library, {}), ElementsAre(kName));
  EXPECT_THAT(TQorDB_ColTransfListAll(library, {}), ElementsAre(kName));
  // With true as the last argument the lists leave out strategies with integrity issues.
  EXPECT_THAT(TQorDB_ColTransfListAll(library, {}, true), IsEmpty());
  EXPECT_THAT(TQorDB_ColTransfList(library, 0, false, "", "", 0, {}, TQor::InkSet::Unknown, true), IsEmpty());
}

}  // namespace
