/*
 * Follows a strategy through sharing: it gets a record, is shared, and is then saved, exported or
 * asked for its engine version and hash. In the tests that share, CreateRecord has to succeed
 * before Share is called. Each test works on a StoredStrategy of its own, so no record carries
 * over into the next test.
 */
#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>

#include "stored_strategy.h"
#include "tqor/strategy_archives.h"

namespace {

TEST(StrategyRecords, GoWithTheStrategy) {
  const StoredStrategy site;
  ASSERT_TRUE(CreateRecord(*site.strategy));
  site.Share();
  auto& shared = GetCloudState(*site.Get(), kName);
  // Sharing by itself counts as no change; the save that follows sets the mark.
  EXPECT_FALSE(shared.HasLocalChanges());
  EXPECT_EQ(site.Save(), 0);
  EXPECT_TRUE(shared.HasLocalChanges());

  // Who may not edit the shared one may not replace its copy either.
  shared.SetEditRights(false);
  EXPECT_TRUE(site.Strategies().IsWriteProtected(kName));
  EXPECT_EQ(site.Save(), -1);
  const auto another = site.New();
  another->SetName("Night");
  EXPECT_EQ(site.Strategies().SaveColTransf(another, kName, TColTransfFac::Existing::replace), -1);
  EXPECT_THAT(another->GetError().text, testing::HasSubstr("write protected"));
}

TEST(StrategyRecords, KeepCopiesOfSharedStrategiesOutOfArchives) {
  const StoredStrategy site;
  ASSERT_TRUE(CreateRecord(*site.strategy));
  const fs::path archive = site.copy.root / "archive";
  const auto exported = [&] {
    return TQor_ColTransfExport(site.strategy, archive.c_str(), nullptr, nullptr, 31, {}, {});
  };
  EXPECT_EQ(exported(), 0) << "nobody shares it";
  // remove gives true just for a file that was there, so this proves that the first export wrote
  // one, and the last check can then show that the refused export didn't.
  EXPECT_TRUE(fs::remove(archive));
  site.Share();
  EXPECT_EQ(exported(), -1);
  EXPECT_EQ(site.strategy->GetError().text, "TColTransf::Export : Cannot export cloud color strategies");
  EXPECT_FALSE(fs::exists(archive));
}

TEST(StrategyRecords, ChangeNoHashAndNameTheEngineThatKnowsSharing) {
  const StoredStrategy site;
  const std::string hash = site.strategy->GetContentHash();
  EXPECT_LT(site.strategy->GetRequiredEngineVersion(), 23000);
  ASSERT_TRUE(CreateRecord(*site.strategy));
  EXPECT_EQ(site.strategy->GetRequiredEngineVersion(), 23000);
  EXPECT_EQ(site.strategy->GetContentHash(), hash);
  const auto curve = site.Get()->GetCurveFactory()->GetCurve(kCurve, TQor::CurveType::DotGain);
  EXPECT_TRUE(curve->SetUsedToBeCloud(true));
  EXPECT_EQ(site.strategy->GetRequiredEngineVersion(), 26200);
  EXPECT_EQ(site.strategy->GetContentHash(), hash);
}

}  // namespace
