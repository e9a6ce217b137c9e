#include "devicelink/black/tspotcolortoblackconverter.h"

#include <cstdlib>

#include "devicelink/link_pipelines.h"
#include "ink/database/tinkdatabase.h"

namespace {

using TQor::BlackGeneration;

constexpr int kBlack = 3;

struct BlackOfSpotInks : LinkPipelines {
  // Cyan, magenta, yellow and black as on coated paper, with orange and blue over them.
  Link Make(const char* destination, BlackGeneration map) const {
    const auto ink = [&](const char* book, const char* name) {
      return library->GetInkDatabase()->NewInkByName(book, name);
    };
    const auto source = library->GetProcFac()->MakeUnifiedProc(
        {.inks = {ink("process", "Cyan"), ink("process", "Magenta"), ink("process", "Yellow"),
                  ink("process", "Black"), ink("ClassicColors", "Orange"), ink("ClassicColors", "Blue")},
         .base = library->GetProcFac()->MakeProc(kCoated),
         .kInk = kBlack});
    return LinkPipelines::Make(source, destination, {.blackMap = map, .useB2A = false});
  }
};

TEST_F(BlackOfSpotInks, LeavesTextAsItIs) {
  const Link link = Make(kUncoated, BlackGeneration::SamePure);
  for (const double tint : {1.0, 0.99, 0.9, 0.7}) {
    const Values text = link({1, 1, 1, 0, tint, 1});
    EXPECT_EQ(text[kBlack], 0) << tint;
    for (int ink = 0; ink < kBlack; ++ink) EXPECT_GT(text[ink], 0.6) << tint;
  }
}

TEST_F(BlackOfSpotInks, ComesWithTheGreyThatTheyMake) {
  const Values ofProcess{0.8, 0.8, 0.8, 0.7, 1, 1}, tinted{0.8, 0.8, 0.8, 0.7, 0.6, 1},
      grey{0.8, 0.8, 0.8, 0.7, 0.5, 0.5};
  const auto blackOf = [](const Link& link, const Values& colour) { return 1 - link(colour)[kBlack]; };
  const Link link = Make(kCoated, BlackGeneration::SameAmount);
  EXPECT_NEAR(blackOf(link, ofProcess), 0.3, 0.001);
  EXPECT_NEAR(blackOf(link, tinted), 0.3, 0.1);
  EXPECT_GT(blackOf(link, grey), 0.5);
  EXPECT_LT(Distance(link.Printed(link(grey)), link.Asked(grey)), 0.1);

  setenv("TQOR_USENEWBLACKGENERATION", "1", 1);
  const Link plain = Make(kCoated, BlackGeneration::SameAmount);
  unsetenv("TQOR_USENEWBLACKGENERATION");
  EXPECT_NEAR(blackOf(plain, grey), 0.3, 0.001);
}

TEST_F(BlackOfSpotInks, GrowsWithoutSteps) {
  const Values grounds[] = {{1, 1, 1, 1, 1, 1},
                            {0.7, 0.75, 0.75, 0.8, 1, 1},
                            {1, 1, 1, 0.5, 1, 1},
                            {1, 1, 1, 0, 1, 1},
                            {1, 1, 0.2, 1, 1, 1}};
  for (const char* destination : {kCoated, kUncoated})
    for (const auto map : {BlackGeneration::SameAmount, BlackGeneration::SamePure}) {
      const Link link = Make(destination, map);
      for (const Values& ground : grounds)
        for (int spots = 1; spots < 4; ++spots) {
          std::vector<Values> ramp;
          for (int i = 0; i <= 100; ++i) {
            Values colour = ground;
            for (int ink = 0; ink < 2; ++ink)
              if (spots >> ink & 1) colour[4 + ink] = 1 - i / 100.0;
            ramp.push_back(link(colour));
          }
          EXPECT_LT(MostBend(ramp), 0.06)
              << destination << ", " << testing::PrintToString(ground) << ", " << spots;
        }
    }
}

}  // namespace
