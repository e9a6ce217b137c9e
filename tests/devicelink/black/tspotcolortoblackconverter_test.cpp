/*
 * Checks how much black a link gives to colours made of process inks with orange and blue spot
 * inks. The fixture builds a source of six inks over a coated base and links it to a destination.
 * Tests then call the link as a function from device values to device values, where 1 is bare
 * paper and 0 a solid. They look at text, at greys mixed with spots, at another order of inks on
 * the press, and at the smoothness of ramps.
 */
#include "devicelink/black/tspotcolortoblackconverter.h"

#include <cstdlib>

#include "devicelink/link_pipelines.h"
#include "ink/database/tinkdatabase.h"

namespace {

using TQor::BlackGeneration;

constexpr int kBlack = 3;

struct BlackOfSpotInks : LinkPipelines {
  // Cyan, magenta, yellow and black as on coated paper, with orange and blue over them.
  Link Make(std::shared_ptr<TProc> destination, BlackGeneration map) const {
    const auto source = library->GetProcFac()->MakeUnifiedProc(
        {.inks = {cyan, magenta, yellow, black, orange, MakeInk("ClassicColors", "Blue")},
         .base = library->GetProcFac()->MakeProc(kCoated),
         .kInk = kBlack});
    return LinkPipelines::Make(source, std::move(destination),
                               {.blackMap = map, .useB2A = false, .cmykPolicy = TQor::CmykPolicy::Always});
  }
  Link Make(const char* destination, BlackGeneration map) const {
    return Make(library->GetProcFac()->MakeProc(destination), map);
  }
  InkHandle MakeInk(const char* book, const char* name) const {
    return library->GetInkDatabase()->NewInkByName(book, name);
  }

  // The base class is constructed before these members, so the library that MakeInk reads exists
  // by then. The order in which Make lists them sets the channels of the test colours: orange is 4
  // and blue 5.
  const InkHandle cyan = MakeInk("process", "Cyan"), magenta = MakeInk("process", "Magenta"),
                  yellow = MakeInk("process", "Yellow"), black = MakeInk("process", "Black"),
                  orange = MakeInk("ClassicColors", "Orange");
};

TEST_F(BlackOfSpotInks, LeavesTextAsItIs) {
  const Link link = Make(kUncoated, BlackGeneration::SamePure);
  for (const double tint : {1.0, 0.99, 0.9, 0.7}) {
    // Solid black with up to 30 percent orange. Black must stay fully solid, and the other inks
    // below 40 percent.
    const Values text = link({1, 1, 1, 0, tint, 1});
    EXPECT_EQ(text[kBlack], 0) << tint;
    for (int ink = 0; ink < kBlack; ++ink) EXPECT_GT(text[ink], 0.6) << tint;
  }
}

TEST_F(BlackOfSpotInks, ComesWithTheGreyThatTheyMake) {
  // The three share their process part, with 30 percent black, and differ in orange and blue
  // alone. Half of both spots has to raise black above 0.5.
  const Values ofProcess{0.8, 0.8, 0.8, 0.7, 1, 1}, tinted{0.8, 0.8, 0.8, 0.7, 0.6, 1},
      grey{0.8, 0.8, 0.8, 0.7, 0.5, 0.5};
  const auto blackOf = [](const Link& link, const Values& colour) { return 1 - link(colour)[kBlack]; };
  const Link link = Make(kCoated, BlackGeneration::SameAmount);
  EXPECT_NEAR(blackOf(link, ofProcess), 0.3, 0.001);
  EXPECT_NEAR(blackOf(link, tinted), 0.3, 0.1);
  EXPECT_GT(blackOf(link, grey), 0.5);
  EXPECT_LT(Distance(link.Printed(link(grey)), link.Asked(grey)), 0.1);

  // The variable is set just while the link is made, and the link keeps its effect after it is
  // unset: black then stays at the 0.3 of the source.
  setenv("TQOR_USENEWBLACKGENERATION", "1", 1);
  const Link plain = Make(kCoated, BlackGeneration::SameAmount);
  unsetenv("TQOR_USENEWBLACKGENERATION");
  EXPECT_NEAR(blackOf(plain, grey), 0.3, 0.001);
}

TEST_F(BlackOfSpotInks, IsTheSameWhereverBlackStandsOnThePress) {
  const auto processes = library->GetProcFac();
  const Link usual = Make(processes->MakeProc({.inks = {cyan, magenta, yellow, black, orange}, .kInk = 3}),
                          BlackGeneration::SameAmount),
             turned = Make(processes->MakeProc({.inks = {orange, cyan, magenta, yellow, black}, .kInk = 4}),
                           BlackGeneration::SameAmount);
  // Black is output 4 on the turned press and output 3 on the usual one; the channels of the
  // source are the same for both.
  for (const Values& colour : {Values{0.8, 0.8, 0.8, 0.7, 0.5, 0.5}, {1, 1, 1, 0.5, 0.3, 1}})
    EXPECT_NEAR(turned(colour)[4], usual(colour)[3], 0.02) << testing::PrintToString(colour);
}

TEST_F(BlackOfSpotInks, GrowsWithoutSteps) {
  const Values grounds[] = {{1, 1, 1, 1, 1, 1},
                            {0.7, 0.75, 0.75, 0.8, 1, 1},
                            {1, 1, 1, 0.5, 1, 1},
                            {1, 1, 1, 0, 1, 1},
                            {1, 1, 0.5, 1, 1, 1}};
  for (const char* destination : {kCoated, kUncoated})
    for (const auto map : {BlackGeneration::SameAmount, BlackGeneration::SamePure}) {
      const Link link = Make(destination, map);
      for (const Values& ground : grounds)
        for (int spots = 1; spots < 4; ++spots) {
          std::vector<Values> ramp;
          for (int i = 0; i <= 100; ++i) {
            Values colour = ground;
            // The bits of spots choose the inks: 1 is orange, 2 is blue and 3 is both. With spots
            // 2 and i 40, colour[5] becomes 0.6.
            for (int ink = 0; ink < 2; ++ink)
              if (spots >> ink & 1) colour[4 + ink] = 1 - i / 100.0;
            ramp.push_back(link(colour));
          }
          EXPECT_LT(MostBend(ramp), 0.08)
              << destination << ", " << testing::PrintToString(ground) << ", " << spots;
        }
    }
}

}  // namespace
