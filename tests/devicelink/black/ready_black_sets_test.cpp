/*
 * Makes links to simulated presses and checks how the ready black generation sets share dark
 * colours out among the inks. Most checks walk down a ramp in small steps and compare each step
 * with what came before, since a fault shows as a plate that draws back or a print that jumps.
 * Where the print matters, the inks go back through the link's Printed to get the Lab values that
 * the press would show.
 */
#include "devicelink/black/ready_black_sets.h"

#include <algorithm>
#include <numeric>

#include "devicelink/black/tproc_link_gcr_par_fac.h"
#include "devicelink/link_pipelines.h"
#include "measured/tprocnandk.h"
#include "support/measured_press.h"
#include "support/usual_presses.h"

namespace {

constexpr int kBlack = 3;

double InkOf(const Values& device) {
  return static_cast<double>(device.size()) - std::reduce(device.begin(), device.end());
}

struct ReadyBlackSets : LinkPipelines {
  // As it is made of a measured chart.
  std::shared_ptr<TProc> MakePress(const Press& press) const {
    return MakeMeasuredPress<TProcNAndK>(library, FourInks(), press);
  }
};

TEST_F(ReadyBlackSets, LetBlackHoldTheGreysOfUsualPresses) {
  constexpr int kFirst = 60, kLast = 20, kStep = 4;
  constexpr double kMostInk = 3, kMostMissed = 1;
  const auto medium = library->GetGCRParFac()->Find("GCR medium");
  ASSERT_TRUE(medium);
  for (const auto& [name, usual] : MakeUsualPresses()) {
    SCOPED_TRACE(name);
    const Link link = Make(library->GetProcFac()->MakeProc("lab"), MakePress(usual), {.gcr = medium});
    const auto print = [&](double L) { return link({L, 0, 0}); };
    // No press here reaches L 0, so what comes out for it is the darkest grey of this link.
    const double darkest = link.Printed(print(0))[0];
    EXPECT_GT(InkOf(print(0)), kMostInk - 0.01);
    double before = 0;
    for (int L = kFirst; L >= kLast; L -= kStep) {
      const Values inks = print(L);
      const double black = 1 - inks[kBlack];
      // Black has to grow with each step down to the darkest grey. Below that the link can only
      // repeat itself, so black may stand still but not shrink.
      EXPECT_TRUE(L > darkest ? black > before : black >= before) << "at " << L;
      EXPECT_LE(InkOf(inks), kMostInk) << "at " << L;
      // If the darkest grey were 23, L 28 would have to print as 28, but L 20 as 23.
      EXPECT_NEAR(link.Printed(inks)[0], std::max<double>(L, darkest), kMostMissed);
      before = black;
    }
  }
}

// Black that took more room than it needs would drive the others out, and let them return in the last
// shadows.
TEST_F(ReadyBlackSets, LetNoPlateFallBackInDarkGreysOfManyInks) {
  constexpr double kSome = 0.05;
  for (const char* const name : {"GCR light 260", "GCR medium", "GCR medium 260"}) {
    const Link link = Make("lab", "CMYKOGV_ClassicColors", {.gcr = library->GetGCRParFac()->Find(name)});
    const Values darkest = link({0, 0, 0});
    // Keeps the lowest value of each plate so far, which is its most ink. A plate may draw back
    // only to its amount at L 0: after 0.3, with 0.4 at the end, values below 0.45 pass.
    Values least(darkest.size(), 1.0);
    for (int L = 60; L > 0; L -= 3) {
      const Values inks = link({static_cast<double>(L), 0, 0});
      for (std::size_t ink = 0; ink < inks.size(); ++ink) {
        EXPECT_LT(inks[ink], std::max(least[ink], darkest[ink]) + kSome)
            << ink << " at " << L << ", " << name;
        least[ink] = std::min(least[ink], inks[ink]);
      }
    }
  }
}

// There the darkest grey is much lighter than other dark colours.
TEST_F(ReadyBlackSets, LetPicturesOnBrownBoardDarkenGraduallyToBlack) {
  constexpr double kMostStep = 1.5, kSame = 1;
  constexpr std::array<double, 3> kNoLight{};
  const Link link =
      Make(library->GetProcFac()->MakeProc(kScreen), MakePress(Press("cmyk", {.paper = 0.7, .brown = 0.9})),
           {.gcr = library->GetGCRParFac()->Find("GCR medium")});
  for (const Values& towards : {Values{0, 0, 1}, {0, 1, 1}, {1, 0, 0}, {1, 1, 1}}) {
    const auto print = [&](int level) {
      Values rgb = towards;
      for (double& value : rgb) value *= level / 255.0;
      return link.Printed(link(rgb));
    };
    const auto black = print(0);
    auto before = black;
    for (int level = 1; level < 60; ++level) {
      const auto printed = print(level);
      // No colour of the ramp may print darker than black itself by 1 or more.
      EXPECT_LT(Distance(black, kNoLight), Distance(printed, kNoLight) + kSame) << level;
      EXPECT_LT(Distance(printed, before), kMostStep) << level;
      before = printed;
    }
  }
}

TEST_F(ReadyBlackSets, KeepToTheirLimitInTheDarkestColours) {
  const auto press = MakePress(Press("cmyk"));
  for (const auto& set : GetReadyBlackSets()) {
    // The limit is read from the set's name: 260 percent are 2.6 inks, and the other sets may use
    // 3.
    const double most = set->GetName().ends_with(" 260") ? 2.6 : 3;
    const Link link = Make(library->GetProcFac()->MakeProc("lab"), press, {.gcr = set});
    for (const Values& lab : {Values{0, 0, 0}, {15, 10, -10}, {20, 0, -30}, {20, 25, 10}, {25, -20, 10}})
      EXPECT_LE(InkOf(link(lab)), most) << set->GetName();
  }
}

}  // namespace
