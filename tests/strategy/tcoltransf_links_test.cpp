#include <gtest/gtest.h>

#include <new>

#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "strategy/strategies.h"

namespace {

using Policy = TQor::ColTransfDeviceLinkPolicy;
using TQor::ColTransfType;
using TQor::RenderingIntent;

class StrategyLinks : public testing::Test {
 protected:
  // A link in the library, between the usual processes.
  void StoreLink(const std::string& name) {
    const auto strategy = library.New();
    ASSERT_EQ(strategy->LoadCMYKProcLink({}), 0);
    strategy->GetProcLink()->SetName(name);
    ASSERT_EQ(library.Get()->GetProcLinkFac()->SaveProcLinkInDB(strategy->GetProcLink()), 0);
  }

  const StrategyLibrary library;
};

TEST_F(StrategyLinks, AreNeededWhereProcessesDiffer) {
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
    EXPECT_EQ(strategy->LoadCMYKProcLink({}), 0) << strategy->GetError().text;
    EXPECT_EQ(strategy->GetProcLink() != nullptr, isNeeded);
  }
}

}  // namespace
