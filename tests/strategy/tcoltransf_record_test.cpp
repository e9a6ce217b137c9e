/*
 * Checks the record that a strategy keeps of the objects it depends on, and what changes once the
 * strategy is shared. StoredStrategy builds a strategy on a press, an ink book and a curve made
 * for it, and saves it. The tests then create the record, call Share and alter something: the
 * strategy, the press or the edit rights. What they look at afterwards is the reported changes,
 * listings, refused saves and exports, the content hash and the engine version.
 */
#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "curve/tcurvefactory.h"
#include "exchange/version_record.h"
#include "strategies.h"
#include "strategy/tcoltransf_fac.h"
#include "tqor/strategy_archives.h"
#include "tqor/strategy_records.h"
#include "tqor/tqor_db.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Infos = std::set<TQor::ReferencedObjectInfo>;

// Made by StoredStrategy itself, so these are the objects reported as not shared, unlike those
// that come with every library.
constexpr const char *kName = "Day", *kPress = "House press", *kSpots = "House colours",
                     *kCurve = "House gain.dgc";

// Keeps the order of the set, which sorts by ReferencedObjectInfo and not by the time of adding;
// the lists expected below rely on it.
std::vector<std::string> NamesOf(const Infos& infos) {
  std::vector<std::string> names;
  for (const auto& info : infos) names.push_back(info.qorName);
  return names;
}

// A stored strategy that depends on a press, a spot ink and a curve of this library alone.
struct StoredStrategy : StrategyLibrary {
  // The press, the book and the curve have to exist before the strategy that names them is made
  // and saved. A constructor cannot use ASSERT macros, which return from the function, so failures
  // are noted with EXPECT and the set-up goes on.
  StoredStrategy() {
    EXPECT_EQ(Get()->GetProcFac()->ProcCopy("crom_offs", kPress, false), 0);
    const auto inks = Get()->GetInkDatabase();
    EXPECT_TRUE(inks->CreateBook(kSpots, {1, 2, 2}, TQor::InkBookType::Local));
    EXPECT_TRUE(inks->AddInk(kSpots, {}, *Ink("goec", "Brick"), "Brick"));
    EXPECT_TRUE(inks->SaveBook(kSpots));
    std::istringstream gain(R"({"type":"dgc","pairs":[[50,65]]})");
    EXPECT_TRUE(Get()->GetCurveFactory()->WriteCurveFromStream(kCurve, TQor::CurveType::DotGain, gain));
    strategy = New(kCoated, kPress);
    strategy->SetName(kName);
    strategy->AdvItemAdd(-1, {.ink = {kSpots, "Brick"}}, TQor::ColTransfInkOption::Default);
    // The curve is named without the ending that it was written with.
    strategy->SetDefaultDGC("House gain");
    EXPECT_EQ(Save(), 0);
  }
  int Save() const { return Strategies().SaveColTransf(strategy, {}, TColTransfFac::Existing::replace); }
  TColTransfFac& Strategies() const { return *Get()->GetColTransfFac(); }
  // As if it had been published.
  void Share() const {
    // Needs a record, so CreateObjectsVersionInfo has to come first. The local state is brought up
    // to date before it is taken over as the cloud state; otherwise the strategy would seem
    // changed as soon as it is shared.
    auto record = strategy->GetObjectsVersionInfo();
    record->UpdateProperties();
    record->SetCloudStateFromLocalState();
    EXPECT_TRUE(record->WriteFile());
    TQor::TCloudColorObjectMetaData copy;
    copy.nodeId = "node";
    EXPECT_TRUE(strategy->GetCloudState().SetRecord(std::make_shared<TQor::TCloudColorObjectMetaData>(copy)));
    strategy->GetCloudState().SetEditRights(true);
  }

  // As a member of the derived struct this handle is let go before the library in the base.
  std::shared_ptr<TColTransf> strategy;
};

TEST(StrategyRecords, TellWhatTheStrategyDependsOn) {
  const StoredStrategy site;
  const auto& strategy = site.strategy;
  EXPECT_FALSE(TQor_ColTransfHasObjectsVersionInfo(strategy));
  EXPECT_THAT(TQor_ColTransfGetReferencedObjectsWithChanges(strategy), IsEmpty());
  ASSERT_TRUE(TQor_ColTransfCreateObjectsVersionInfo(strategy));
  // A second call makes no new record and says so with false.
  EXPECT_FALSE(TQor_ColTransfCreateObjectsVersionInfo(strategy));
  // What every library has is no hindrance.
  EXPECT_THAT(NamesOf(TQor_ColTransfGetNonCloudReferencedObjects(strategy, true)),
              ElementsAre(kPress, kSpots, kCurve));

  site.Share();
  EXPECT_TRUE(TQor_ColTransfIsCloudCache(strategy));
  EXPECT_THAT(NamesOf(TQor_ColTransfGetReferencedObjectsWithChanges(strategy)), IsEmpty());
  // A save brings the record up to date, also under the eyes of another program.
  const auto elsewhere = TQor_Init(site.copy.root.string(), "", nullptr, false, true);
  // The same strategy, read through a second library that was opened on the same folder.
  const auto other = elsewhere->Get()->GetColTransfFac()->GetColTransf(kName);
  EXPECT_THAT(TQor_ColTransfGetReferencedObjectsWithChanges(other), IsEmpty());
  strategy->SetDefaultDGC({});
  EXPECT_EQ(site.Save(), 0);
  // Makes the second library take up what was saved through the first.
  elsewhere->Get()->Synchronize();
  // The strategy itself is what has changed, by losing its curve; the press and the book are as
  // they were shared.
  EXPECT_THAT(NamesOf(TQor_ColTransfGetReferencedObjectsWithChanges(other)), ElementsAre(kName));
  EXPECT_THAT(
      other->GetObjectsVersionInfo()->GetReferencedObjectsInfo(TQor::ReferencedObjectType::DotGainCurve),
      IsEmpty());

  TQor_ColTransfDeleteObjectsVersionInfo(strategy);
  // The other library has to notice the deletion without being synchronized again.
  EXPECT_FALSE(TQor_ColTransfHasObjectsVersionInfo(other));
}

TEST(StrategyRecords, TellWhichSharedStrategiesPrintWithOtherObjects) {
  const StoredStrategy site;
  const auto& library = site.handle;
  ASSERT_TRUE(site.strategy->CreateObjectsVersionInfo());
  EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(library, kName, true)) << "nobody shares it";
  site.Share();
  EXPECT_FALSE(TQor_ColTransfHasIntegrityIssues(library, kName, true));
  EXPECT_THAT(TQorDB_ColTransfListAllWithIntegrityIssues(library, {}), IsEmpty());

  // Puts another press under the same name, so the strategy still finds its press but would print
  // differently from what was shared.
  EXPECT_EQ(site.Get()->GetProcFac()->ProcCopy("Sample press", kPress, true), 0);
  EXPECT_TRUE(TQor_ColTransfHasIntegrityIssues(library, kName, true));
  // The call with true has left its finding in the record, where the call with false can read it.
  EXPECT_TRUE(TQor_ColTransfHasIntegrityIssues(library, kName, false)) << "now that it is recorded";
  EXPECT_THAT(TQorDB_ColTransfListAllWithIntegrityIssues(library, {}), ElementsAre(kName));
  EXPECT_THAT(TQorDB_ColTransfListAll(library, {}), ElementsAre(kName));
  // The last argument leaves out strategies with such issues, so the only one there is disappears.
  EXPECT_THAT(TQorDB_ColTransfListAll(library, {}, true), IsEmpty());
  EXPECT_THAT(TQorDB_ColTransfList(library, 0, false, "", "", 0, {}, TQor::InkSet::Unknown, true), IsEmpty());
}

TEST(StrategyRecords, GoWithTheStrategy) {
  const StoredStrategy site;
  ASSERT_TRUE(site.strategy->CreateObjectsVersionInfo());
  site.Share();
  auto& shared = site.strategy->GetCloudState();
  EXPECT_FALSE(shared.HasLocalChanges());
  // Saving is enough to count as a local change, even with no setting touched.
  EXPECT_EQ(site.Save(), 0);
  EXPECT_TRUE(shared.HasLocalChanges());

  // Who may not edit the shared one may not replace its copy either.
  shared.SetEditRights(false);
  EXPECT_TRUE(site.Strategies().IsWriteProtected(kName));
  EXPECT_EQ(site.Save(), -1);
  const auto another = site.New();
  another->SetName("Night");
  // Another strategy may not take the protected name either, and it is that one, not the protected
  // one, that carries the error.
  EXPECT_EQ(site.Strategies().SaveColTransf(another, kName, TColTransfFac::Existing::replace), -1);
  EXPECT_THAT(another->GetError().text, testing::HasSubstr("write protected"));
}

TEST(StrategyRecords, KeepCopiesOfSharedStrategiesOutOfArchives) {
  const StoredStrategy site;
  ASSERT_TRUE(site.strategy->CreateObjectsVersionInfo());
  const fs::path archive = site.copy.root / "archive";
  // Makes the same export before and after sharing, so that sharing alone can account for the
  // different result.
  const auto exported = [&] {
    return TQor_ColTransfExport(site.strategy, archive.c_str(), nullptr, nullptr, 31, {}, {});
  };
  EXPECT_EQ(exported(), 0) << "nobody shares it";
  // True shows that the first export wrote a file. Removing it lets the last check prove that the
  // refused one writes nothing.
  EXPECT_TRUE(fs::remove(archive));
  site.Share();
  EXPECT_EQ(exported(), -1);
  EXPECT_EQ(site.strategy->GetError().text, "TColTransf::Export : Cannot export cloud color strategies");
  EXPECT_FALSE(fs::exists(archive));
}

TEST(StrategyRecords, ChangeNoHashAndNameTheEngineThatKnowsSharing) {
  const StoredStrategy site;
  // Taken before there is a record, so that the comparisons below show that neither the record nor
  // the mark on the curve enters the hash.
  const std::string hash = site.strategy->GetContentHash();
  EXPECT_LT(site.strategy->GetRequiredEngineVersion(), 23000);
  ASSERT_TRUE(site.strategy->CreateObjectsVersionInfo());
  EXPECT_EQ(site.strategy->GetRequiredEngineVersion(), 23000);
  EXPECT_EQ(site.strategy->GetContentHash(), hash);
  const auto curve = site.Get()->GetCurveFactory()->GetCurve(kCurve, TQor::CurveType::DotGain);
  // Only the curve is marked, yet the strategy that uses it now asks for the higher engine
  // version.
  EXPECT_TRUE(curve->SetUsedToBeCloud(true));
  EXPECT_EQ(site.strategy->GetRequiredEngineVersion(), 26200);
  EXPECT_EQ(site.strategy->GetContentHash(), hash);
}

}  // namespace
