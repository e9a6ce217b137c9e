/*
 * Checks when a colour strategy needs a device link between its source and destination, which link
 * it then gets, and how long that link lives. LinkOf is the common path: it loads a link for a
 * request and hands back what the strategy holds, which may be null. StoreLink puts a link into
 * the database for tests that refer to one by name. Identity of pointers tells whether a link was
 * reused, while its parameters tell what it was built from.
 */
#include <gtest/gtest.h>

#include "devicelink/tproc_link_fac.h"
#include "ink/tbackground.h"
#include "strategy/strategies.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

namespace {

using Policy = TQor::ColTransfDeviceLinkPolicy;
using TQor::ColTransfType;
using TQor::RenderingIntent;

class StrategyLinks : public testing::Test {
 protected:
  // Between the usual processes.
  void StoreLink(const std::string& name) {
    // A default strategy supplies the link. It is renamed before saving because the tests look it
    // up by that name, as in FindProcLink("dorvu", "stored").
    const auto strategy = library.New();
    ASSERT_EQ(strategy->LoadCMYKProcLink({}), 0);
    strategy->GetProcLink()->SetName(name);
    ASSERT_EQ(links->SaveProcLinkInDB(strategy->GetProcLink()), 0);
  }
  // Loading succeeds with 0 even when no link is needed, and the result is then null. EXPECT is
  // used since ASSERT can't stand in a function that returns a value.
  static std::shared_ptr<TProcLink> LinkOf(TColTransf& strategy,
                                           const TColTransf::LinkRequest& request = {}) {
    EXPECT_EQ(strategy.LoadCMYKProcLink(request), 0) << strategy.GetError().text;
    return strategy.GetProcLink();
  }

  // The order of these two matters: links is initialized from library, and members are built in
  // the order of declaration.
  const StrategyLibrary library;
  const std::shared_ptr<TProcLinkFac> links = library.Get()->GetProcLinkFac();
};

// Under FromSettings a link is needed when the processes differ; the other spelling in the second
// row counts as the same process, and an empty destination needs none. Under Cached, equal
// processes need none until an ink is freed, here Black. Under Named the link is needed even
// between equal processes.
TEST_F(StrategyLinks, AreNeededWhereProcessesDiffer) {
  // The row with Policy::Named loads this link, so it has to exist before the loop.
  StoreLink("stored");
  const struct {
    Policy policy;
    const char *source, *destination;
    std::vector<TQor::InkInfo> freeInks;
    bool isNeeded;
  } cases[] = {{Policy::FromSettings, kCoated, kUncoated, {}, true},
               {Policy::FromSettings, kCoated, "isocoated_V2_eci.icc", {}, false},
               {Policy::FromSettings, kCoated, "", {}, false},
               {Policy::Cached, kCoated, kCoated, {}, false},
               {Policy::Cached, kCoated, kCoated, {{"process", "Black"}}, true},
               {Policy::Named, kCoated, kCoated, {}, true}};
  for (const auto& [policy, source, destination, freeInks, isNeeded] : cases) {
    const auto strategy = library.New(source, destination);
    strategy->SetDeviceLinkPolicy(policy, "dorvu", "stored");
    strategy->SetInksForMC(freeInks, {}, {});
    EXPECT_EQ(strategy->NeedsDeviceLink(), isNeeded) << static_cast<int>(policy) << source << destination;
    // The prediction of NeedsDeviceLink must agree with what loading really yields.
    EXPECT_EQ(LinkOf(*strategy) != nullptr, isNeeded);
  }
}

// Strategies always have a policy. Those that nobody asked for one print with all inks of a profile.
TEST_F(StrategyLinks, KeepToFourInksOfAProfileWhenThatIsChosen) {
  constexpr const char* kOtherSeven = "Other seven.icc";
  // A copy under another name makes source and destination different processes. With the same
  // profile on both sides the strategy could do without a link, and there would be nothing to
  // calculate with.
  ASSERT_EQ(TQorDB_ProcCopy(library.handle, kSevenInks, kOtherSeven, false), 0);
  using TQor::CmykPolicy;
  // Samples run from 1 for no ink down to 0 for full ink, and index 4 is orange. The input is
  // therefore pure orange, and a result of 0.95 still counts as none printed, one of 0.5 as
  // printed.
  const auto printsOrange = [](const std::shared_ptr<TColTransf>& strategy) {
    std::vector<double> printed(7), orange(7, 1.0);
    orange[4] = 0;
    EXPECT_EQ(LinkOf(*strategy)->CalculateSamples(orange, printed), 0);
    return printed[4] < 0.9;
  };
  // WithinTolerance serves as a mark for "write back what was read" and is never set itself. The
  // policy for special inks and the tolerance go back unchanged in either case, so only the
  // process policy can make a difference.
  const auto choose = [](const std::shared_ptr<TColTransf>& strategy, CmykPolicy policy) {
    CmykPolicy process{}, special{};
    double tolerance = 0;
    TQor_ColTransfGetCMYKPolicy(strategy, &process, &special, &tolerance);
    TQor_ColTransfSetCMYKPolicy(strategy, policy == CmykPolicy::WithinTolerance ? process : policy, special,
                                tolerance);
  };
  for (const ColTransfType type :
       {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof}) {
    SCOPED_TRACE(static_cast<int>(type));
    const auto strategy = library.New(kSevenInks, kOtherSeven, type);
    EXPECT_TRUE(printsOrange(strategy));
    // Writing back the policy a strategy already has must not count as choosing it, or orange
    // would vanish here although nothing was changed.
    choose(strategy, CmykPolicy::WithinTolerance);  // what it has
    EXPECT_TRUE(printsOrange(strategy));
    choose(strategy, CmykPolicy::Always);
    EXPECT_FALSE(printsOrange(strategy));

    // A second object that reads the saved file shows that the choice itself is stored, not just
    // remembered by the first one. It needs its name before ReloadFromFile, which without an
    // argument reads the file of that name.
    const auto again = std::make_shared<TColTransf>(library.Get(), type);
    ASSERT_EQ(strategy->Save("four", "w"), 0) << strategy->GetError().text;
    again->SetName("four");
    again->ReloadFromFile();
    EXPECT_FALSE(printsOrange(again));
    // Going to another press and back drops the choice, even though the final pair of profiles is
    // the same as before.
    strategy->SetSrcDstProfiles(kSevenInks, kCoated, {}, {}, {});
    strategy->SetSrcDstProfiles(kSevenInks, kOtherSeven, {}, {}, {});
    EXPECT_TRUE(printsOrange(strategy)) << "another press";
  }
}

TEST_F(StrategyLinks, AreSharedWithSpotInksByProofs) {
  // Both conditions have to hold: the kind is a proof and the processes differ. Each of the last
  // three rows breaks one of them.
  const struct {
    ColTransfType type;
    const char *source, *destination;
    bool isShared;
  } cases[] = {{ColTransfType::Proof, kCoated, kUncoated, true},
               {ColTransfType::Proof, kCoated, kCoated, false},
               {ColTransfType::Classic, kCoated, kUncoated, false},
               {ColTransfType::Digital, kCoated, kUncoated, false}};
  for (const auto& [type, source, destination, isShared] : cases)
    EXPECT_EQ(library.New(source, destination, type)->UseUnifiedDeviceLinkForProcessAndSpot(), isShared);
}

TEST_F(StrategyLinks, FollowWhatIsAskedFor) {
  const auto strategy = library.New();
  // Comparing pointers shows that a repeated request returns the very same link instead of an
  // equal new one.
  const auto usual = LinkOf(*strategy);
  EXPECT_EQ(LinkOf(*strategy), usual);
  // They stay at hand for the next job.
  const TColTransf::LinkRequest withoutBlack{.inkMask = {true, true, true, false}};
  const auto coloured = LinkOf(*strategy, withoutBlack);
  EXPECT_EQ(coloured->GetProcLinkPar().inkMask, withoutBlack.inkMask);
  EXPECT_EQ(LinkOf(*strategy), usual);
  EXPECT_EQ(LinkOf(*strategy, withoutBlack), coloured);

  // Changing a setting drops the current link at once. The next load then provides one with the
  // new black.
  strategy->SetBlackGeneration(TQor::BlackGeneration::Maximum);
  EXPECT_EQ(strategy->GetProcLink(), nullptr);
  EXPECT_EQ(LinkOf(*strategy)->GetProcLinkPar().blackMap, TQor::BlackGeneration::Maximum);
}

// A stored link is used as it is until the substrate is overruled. From then on the strategy needs
// a link made for that substrate, which keeps the processes of the stored one.
TEST_F(StrategyLinks, OfThePaperGiveWayToASubstrate) {
  StoreLink("stored");
  const auto strategy = TColTransf::New(library.Get(), ColTransfType::Classic, "dorvu", "stored", {});
  EXPECT_EQ(LinkOf(*strategy), links->FindProcLink("dorvu", "stored"));
  strategy->SetRenderingIntent(RenderingIntent::Absolute);
  ASSERT_EQ(strategy->SetOverruleSubstrateColor("pms1000c", "Sand"), 0);
  const TProcLinkPar& par = LinkOf(*strategy)->GetProcLinkPar();
  EXPECT_EQ(par.source->GetName(), kCoated);
  EXPECT_EQ(par.destination->GetName(), kUncoated);
  EXPECT_EQ(par.intent, RenderingIntent::Absolute);
  // ASSERT rather than EXPECT, because the next line dereferences the result.
  ASSERT_TRUE(par.source->GetWFC());
  EXPECT_EQ(par.source->GetWFC()->background->GetInk()->GetName(), "Sand");
}

TEST_F(StrategyLinks, ThatAreCachedGoWithTheirStrategy) {
  const auto strategy = library.New();
  strategy->SetName("Press");
  // Taken before the policy changes, to compare its parameters with those of the cached link at
  // the end.
  const auto fromSettings = LinkOf(*strategy);
  strategy->SetDeviceLinkPolicy(Policy::Cached, {}, {});
  ASSERT_EQ(strategy->Save("Press", "w"), 0) << strategy->GetError().text;
  const std::string product = strategy->GetSettings().linkProduct;
  const auto stored = links->FindProcLink(product, "Press");
  ASSERT_TRUE(stored);
  // The strategy uses the stored link itself, not a second one with equal parameters.
  EXPECT_EQ(LinkOf(*strategy), stored);
  EXPECT_TRUE(stored->GetProcLinkPar().DoesTheSameAs(fromSettings->GetProcLinkPar()));

  // Settings of another strategy don't make its link one's own.
  const auto other = library.New();
  other->SetName("Other");
  other->ReloadFromFile("Press");
  // This strategy has read the settings of "Press" but is called "Other", so deleting its cached
  // link must leave the one of "Press" alone. The owner deletes second, otherwise there would be
  // nothing left to spare.
  other->DeleteCachedDeviceLink();
  EXPECT_TRUE(links->FindProcLink(product, "Press"));
  strategy->DeleteCachedDeviceLink();
  EXPECT_FALSE(links->IsProcLinkPresent(product, "Press"));
}

}  // namespace
