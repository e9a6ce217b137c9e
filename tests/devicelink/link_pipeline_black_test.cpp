/*
 * Checks where black goes in the pipelines of device links: how much of it is printed, which inks
 * stand in for it, and whether the colour stays right. A test makes a Link for two processes and a
 * request, calls it with source values to get the inks, and compares the Lab colour that these
 * print with the one asked for. Values are 1 for no ink and 0 for full ink, so less means more
 * ink. Tests with ramps walk in small steps and limit the change between neighbours, which finds
 * jumps that single colours would hide.
 */
#include <gmock/gmock.h>

#include <numeric>
#include <random>

#include "devicelink/link_pipelines.h"
#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "process/tproc_iccdev.h"
#include "support/profiles.h"
#include "tqor/black_generation.h"
#include "tqor/process.h"

namespace {

using testing::Each;
using TQor::BlackGeneration;

using BlackOfLinks = LinkPipelines;

// Index of black among the inks. The presses built here keep cyan, magenta and yellow before it
// and further inks behind it.
constexpr int kBlack = 3;

// A press that knows each of them by itself.
std::shared_ptr<TProc> MakeSevenInks(const std::shared_ptr<TQorLibrary>& library) {
  const auto database = library->Get()->GetInkDatabase();
  std::vector<InkHandle> inks;
  for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
    inks.push_back(database->NewInkByName("process", ink));
  for (const char* const ink : {"Orange", "Green", "Violet"})
    inks.push_back(database->NewInkByName("ClassicColors", ink));
  // The order in which the inks were added puts black at the index given here.
  return TQor_ProcNew(library, inks, kBlack, "");
}

// 40 % becomes {1, 1, 1, 0.6}.
Values BlackAlone(int percent) { return {1, 1, 1, 1 - percent / 100.0}; }

// On whatever paper.
std::array<double, 3> LabInLight(const Link& link, TProc& proc, const Values& device) {
  std::array<double, 3> lab{};
  // Takes the settings of the link and not the defaults of the process, so source and destination
  // are seen in the same way. The absolute intent keeps the colour of the paper in the result.
  EXPECT_EQ(proc.ToLab(device, lab, link.par.ToXYZ(TQor::RenderingIntent::Absolute)), 0);
  return lab;
}

TEST_F(BlackOfLinks, KeepsWhatIsPrintedWithBlackAlone) {
  struct {
    const char *source, *destination;
    bool useB2A;
  } cases[] = {{kCoated, kUncoated, false},
               {kUncoated, kCoated, false},
               {kCoated, kUncoated, true},
               {kCoated, kSeven, true}};
  for (const auto& [source, destination, useB2A] : cases) {
    SCOPED_TRACE(std::string(source) + " to " + destination);
    const Link link = Make(source, destination, {.blackMap = BlackGeneration::SamePure, .useB2A = useB2A});
    // Black starts at none, must grow with each percent and has to end at exactly 0, which is
    // solid.
    double last = 1;
    for (int percent = 0; percent <= 100; ++percent) {
      Values inks = link(BlackAlone(percent));
      // Takes black out and puts 1 in its place, so that one check can ask that all inks are
      // unprinted.
      const double black = std::exchange(inks[kBlack], 1);
      EXPECT_THAT(inks, Each(1.0)) << percent << " %";
      EXPECT_TRUE(percent == 0 ? black == 1 : black < last) << percent << " %";
      last = black;
    }
    EXPECT_EQ(last, 0);

    // A trace of another ink is no other colour.
    for (const double black : {0.0, 0.4}) {
      // Cyan grows from none to solid over solid black and over 60 % black. The first steps leave
      // the special case of black alone, and a sudden change of the inks there would show as a
      // bend.
      std::vector<Values> ramp;
      for (int percent = 0; percent <= 100; ++percent)
        ramp.push_back(link({1 - percent / 100.0, 1, 1, black}));
      EXPECT_LT(MostBend(ramp), 0.06) << "over " << black;
    }
    // Tinted greys are as light as the source's, however much of them is black alone.
    for (int percent = 0; percent <= 40; percent += 4) {
      const Values grey{1, 1, 1 - percent / 100.0, 0.25};
      // Compares lightness alone, the first of the three Lab values.
      EXPECT_NEAR(link.Printed(link(grey))[0], link.Asked(grey)[0], 1) << "yellow " << percent << " %";
    }
  }
}

TEST_F(BlackOfLinks, HasNoLimitAloneAndThatOfItsSetBesideOtherInks) {
  constexpr int kBlack = 3;
  constexpr int kInkSteps = 50;
  constexpr double kMost = 0.4, kMostStep = 0.05, kMostInk = 0.1;
  // maxK is a device value, so an amount of at most 0.4 is written as 0.6.
  const auto set = ClassicSet({.strength = 1, .start = 0.7, .maxK = 1 - kMost});
  for (const char* const destination : {kUncoated, kSeven}) {
    const Link link = Make(kCoated, destination, {.blackMap = BlackGeneration::SamePure, .gcr = set});
    // Black alone may pass the limit of the set: 99 % in the source must give over 90 %. With a
    // few percent of other inks beside it the limit holds, and the value stays near 0.6 or above.
    EXPECT_LT(link({1, 1, 1, 0.01})[kBlack], 0.1) << destination;
    EXPECT_GT(link({0.988, 0.961, 0.878, 0.008})[kBlack], 1 - kMost - 0.01) << destination;
    double before = link({1, 1, 1, 0.01})[kBlack];
    // The other inks grow by 0.002 a step, up to 0.098. Black may change by 0.05 a step at most,
    // so the way from below 0.1 to 0.6 has to be spread over about ten steps.
    for (int step = 1; step < kInkSteps; ++step) {
      const double others = kMostInk * step / kInkSteps;
      const double black = link({1 - others, 1 - others, 1 - others, 0.01})[kBlack];
      EXPECT_NEAR(black, before, kMostStep) << destination << " beside " << others;
      before = black;
    }
  }
}

TEST_F(BlackOfLinks, FollowsTheLightnessOfTheSourcesBlack) {
  for (const char* destination : {kUncoated, kSeven}) {
    const Link link = Make(kCoated, destination, {.blackMap = BlackGeneration::Black});
    const Values colour = link({0.6, 0.7, 0.8, 1});
    for (const int percent : {0, 20, 50, 75}) {
      const Values inks = link(BlackAlone(percent));
      EXPECT_LT(Distance(link.Printed(inks), link.Asked(BlackAlone(percent))), 0.3) << percent << " %";
      // A colour with black is the colour without it, with the black of both multiplied: values of
      // 0.9 and 0.5 give 0.45. The other inks must stay exactly as they were.
      Values expected = colour;
      expected[kBlack] *= inks[kBlack];
      EXPECT_EQ(link({0.6, 0.7, 0.8, 1 - percent / 100.0}), expected) << percent << " %";
    }
  }
}

// With one ink more than a page has, four print the colour, but not the four of a page. A second black is no
// exception.
TEST_F(BlackOfLinks, LeavesColoursToAllOtherInksWhereItGoesItsOwnWay) {
  const auto database = library->GetInkDatabase();
  const auto processes = library->GetProcFac();
  const std::pair<InkHandle, Values> cases[] = {
      {database->NewInkByName("ClassicColors", "Orange"), {1, 0.25, 0, 1}},
      {database->NewInkByName("ClassicColors", "Green"), {0.25, 1, 0.1, 1}},
      {database->NewInkByName("ClassicColors", "Violet"), {0.15, 0.1, 1, 1}},
      {database->NewInkByName("process", "Black"), {0, 0.3, 0, 1}}};
  for (const auto& [ink, colour] : cases) {
    // Keeps the first four inks of the seven and adds the one under test as the fifth.
    auto inks = MakeSevenInks(handle)->GetInks();
    inks.resize(4);
    inks.push_back(ink);
    const auto press = processes->MakeProc({.inks = inks, .kInk = kBlack, .alwaysNew = true});
    // Built by hand, since the press exists just for this test and comes from no profile.
    const auto par = TProcLinkPar::Make("dorvu", processes->MakeProc(kCoated), press,
                                        {.blackMap = BlackGeneration::Black});
    const Link link{*par, LinkPipeline::Make(*par)};
    const Values found = link(colour);
    EXPECT_LT(Distance(link.Printed(found), link.Asked(colour)), 1.3) << testing::PrintToString(found);
  }
}

// A perceptual table prints greys lighter or darker than the source's, those of black alone included.
TEST_F(BlackOfLinks, FollowsThePerceptualTable) {
  const auto intent = TQor::RenderingIntent::Perceptual;
  for (const auto& [destination, map] : {std::pair(kUncoated, BlackGeneration::SamePure),
                                         {kSeven, BlackGeneration::SamePure},
                                         {kSeven, BlackGeneration::Black}}) {
    // The two links differ in the map of black alone. Both results are judged by the plain link,
    // so a difference comes from the inks and not from the way of measuring.
    const Link plain = Make(kCoated, destination, {.intent = intent}),
               keeping = Make(kCoated, destination, {.intent = intent, .blackMap = map});
    for (const int percent : {20, 50, 75}) {
      const Values grey = BlackAlone(percent);
      EXPECT_NEAR(plain.Printed(keeping(grey))[0], plain.Printed(plain(grey))[0], 1.5)
          << destination << " " << percent << " %";
    }
  }
}

TEST_F(BlackOfLinks, LiesOnTheGroundThatIsPrinted) {
  // A brownish ground of Lab 65, 8, 20 in place of white paper.
  const auto kraft = library->GetInkDatabase()->NewColorInk("lab", Values{65, 8, 20}, 1);
  const auto coated = library->GetProcFac()->MakeProc(kCoated);
  const auto onKraft = TQor_ProcCopyWithBackground(coated, kraft);
  struct {
    std::shared_ptr<TProc> source, destination;
    BlackGeneration map;
  } cases[] = {{onKraft, coated, BlackGeneration::Black},
               {onKraft, onKraft, BlackGeneration::Black},
               {onKraft, coated, BlackGeneration::SamePure},
               {onKraft, library->GetProcFac()->MakeProc(kSeven), BlackGeneration::SamePure},
               {library->GetProcFac()->MakeProc(kUncoated), coated, BlackGeneration::SamePure}};
  for (const auto& [source, destination, map] : cases) {
    SCOPED_TRACE(destination->GetName() + ", map " + std::to_string(static_cast<int>(map)));
    const Link link = Make(source, destination, {.intent = TQor::RenderingIntent::Absolute, .blackMap = map});
    for (const int percent : {0, 1, 2, 5, 10, 20, 30}) {
      const Values inks = link(BlackAlone(percent));
      // The tolerance grows with the amount of black, from 1 on bare paper to 4 at 30 %.
      EXPECT_LT(Distance(LabInLight(link, *link.par.destination, inks),
                         LabInLight(link, *source, BlackAlone(percent))),
                1 + percent / 10.0)
          << percent << " %";
    }
    // Solid black must stay pure where the map asks for pure black. For the other map nothing is
    // claimed about it.
    Values solid = link(BlackAlone(100));
    if (map == BlackGeneration::SamePure) {
      EXPECT_EQ(std::exchange(solid[kBlack], 1), 0);
      EXPECT_THAT(solid, Each(1.0));
    }
  }
}

// Black alone is brown on kraft, where greys of a white page ask for other inks.
TEST_F(BlackOfLinks, IsLeftSteadilyAndSoonByColoursOnAnotherPaper) {
  // Up to 12 % of cyan the colour may still be on its way from the brown of black alone to what is
  // asked for. From 13 % on it has to be within 1 of the source. No step on the way may be 2.5 or
  // more.
  constexpr int kMostPercent = 30, kPassed = 12;
  constexpr double kMostStep = 2.5, kMostOff = 1;
  const auto kraft = library->GetInkDatabase()->NewColorInk("lab", Values{65, 8, 20}, 1);
  const auto coated = library->GetProcFac()->MakeProc(kCoated);
  for (const auto& press : {coated, MakeSevenInks(handle)}) {
    const Link link =
        Make(coated, TQor_ProcCopyWithBackground(press, kraft),
             {.intent = TQor::RenderingIntent::Absolute, .blackMap = BlackGeneration::SamePure});
    for (const double black : {0.2, 0.1, 0.0}) {
      std::array<double, 3> last{};
      for (int percent = 0; percent <= kMostPercent; ++percent) {
        const Values colour{1 - percent / 100.0, 1, 1, black};
        const auto printed = LabInLight(link, *link.par.destination, link(colour));
        // The number of inks tells in a message which of the two presses failed.
        const auto what = testing::PrintToString(colour) + " to " + std::to_string(press->GetNrInks());
        // The first colour has no neighbour to be compared with.
        if (percent > 0) {
          EXPECT_LT(Distance(printed, last), kMostStep) << what;
        }
        if (percent > kPassed) {
          EXPECT_LT(Distance(printed, LabInLight(link, *coated, colour)), kMostOff) << what;
        }
        last = printed;
      }
    }
  }
}

TEST_F(BlackOfLinks, HasAsMuchAsIsAskedFor) {
  const Values colour{0.5, 0.6, 0.6, 0.7};
  // Amounts of black. The source has 1 - 0.7 = 0.3 of it: the same amount must be met almost
  // exactly, the separation may print 0.05 at most, and the maximum has to reach 0.55. The colour
  // must be the same for all three.
  struct {
    BlackGeneration map;
    double least, most;
  } cases[] = {{BlackGeneration::Separation, 0, 0.05},
               {BlackGeneration::SameAmount, 0.2999, 0.3001},
               {BlackGeneration::Maximum, 0.55, 1}};
  for (const auto& [map, least, most] : cases) {
    const Link link = Make(kCoated, kUncoated, {.blackMap = map, .useB2A = false});
    const Values inks = link(colour);
    EXPECT_GE(1 - inks[kBlack], least);
    EXPECT_LE(1 - inks[kBlack], most);
    EXPECT_LT(Distance(link.Printed(inks), link.Asked(colour)), 0.1);
  }
}

// Though a further ink and black could take the place of the others.
TEST_F(BlackOfLinks, IsThatOfTheSourceOnPressesOfManyInksToo) {
  const Values colours[] = {
      {0.94, 0.76, 0.72, 1}, {0.4, 0.5, 0.5, 1}, {0.7, 0.4, 0.5, 0.8}, {0.8, 0.8, 0.6, 0.4}};
  for (const char* const destination : {kSeven, "CMYKOGV_ClassicColors"})
    for (const bool useB2A : {false, true})
      for (const auto map : {BlackGeneration::SameAmount, BlackGeneration::SamePure}) {
        // The plain link has the same request without a map. Black has to follow the source within
        // 0.02, while the printed colour stays within 0.5 of what the plain link prints.
        const Link link = Make(kCoated, destination, {.blackMap = map, .useB2A = useB2A}),
                   plain = Make(kCoated, destination, {.useB2A = useB2A});
        for (const Values& colour : colours) {
          const Values inks = link(colour);
          EXPECT_NEAR(inks[kBlack], colour[kBlack], 0.02)
              << destination << useB2A << testing::PrintToString(inks);
          EXPECT_LT(Distance(link.Printed(inks), plain.Printed(plain(colour))), 0.5)
              << destination << useB2A << testing::PrintToString(inks);
        }
      }
}

// Whoever looks at the plates of a picture finds its greys, skin and browns where a page of four inks has
// them.
TEST_F(BlackOfLinks, LeavesTonesToCyanMagentaAndYellowOnPressesOfManyInks) {
  // Less than 5 % of a further ink counts as not printed.
  constexpr double kPrinted = 0.05, kMostOff = 1;
  const std::shared_ptr<TProc> presses[]{MakeSevenInks(handle),
                                         library->GetProcFac()->MakeProc("CMYKOGV_ClassicColors")};
  const TQor::ProcLinkPar requests[]{{.blackMap = BlackGeneration::SameAmount},
                                     {.gcr = ClassicSet(kOrdinary)}};
  for (const auto& press : presses)
    for (const auto& request : requests) {
      const Link link = Make(library->GetProcFac()->MakeProc(kCoated), press, request);
      for (const double cyan : {0.1, 0.3, 0.5})
        for (const double magenta : {0.2, 0.4, 0.6})
          for (const double yellow : {0.2, 0.4, 0.6})
            for (const double black : {0.0, 0.3}) {
              const Values tone{1 - cyan, 1 - magenta, 1 - yellow, 1 - black}, printed = link(tone);
              const auto what = testing::PrintToString(tone) + ": " + testing::PrintToString(printed);
              // Starts behind black, so it covers whatever inks the press has beyond the four.
              for (std::size_t ink = kBlack + 1; ink < printed.size(); ++ink)
                EXPECT_GT(printed[ink], 1 - kPrinted) << what;
              EXPECT_LT(Distance(link.Asked(tone), link.Printed(printed)), kMostOff) << what;
            }
    }
}

// Of a page with one ink the same holds as of one with four.
TEST_F(BlackOfLinks, LeavesASingleSpotColourThatTheyPrintToCyanMagentaAndYellow) {
  // Reads the Lab colour of a known mix of the press and makes an ink of that colour. The source
  // process has this ink alone, and -1 says that none of its inks is black.
  const auto press = MakeSevenInks(handle);
  const Link ofPress = Make(press, press, {});
  for (const Values& inks : {Values{0.2, 0.6, 1, 1, 1, 1, 1}, Values{1, 0.2, 0.2, 1, 1, 1, 1}}) {
    const auto lab = ofPress.Printed(inks);
    const auto spot = library->GetInkDatabase()->NewColorInk("lab", Values(lab.begin(), lab.end()), 0);
    const Link link = Make(TQor_ProcNew(handle, {spot}, -1, ""), press, {.gcr = ClassicSet(kOrdinary)});
    // Solid spot ink must lead back to the mix it was made from, such as 80 % cyan with 40 %
    // magenta, and to none of the further inks.
    EXPECT_THAT(link({0}), testing::Pointwise(testing::DoubleNear(0.02), inks));
  }
}

// Violets and greens among them, which cyan, magenta and yellow print duller than the press can.
TEST_F(BlackOfLinks, LeavesVividColoursOfPicturesToTheInksThatPrintThem) {
  constexpr int kColours = 400;
  constexpr double kWithin = 1, kMostOff = 5;
  const auto screen = library->GetProcFac()->MakeProc(kScreen), press = MakeSevenInks(handle);
  // The free link has no set and shows what the press can reach. The other must come close to it
  // although its set prefers the usual inks.
  const Link free = Make(screen, press, {}), link = Make(screen, press, {.gcr = ClassicSet(kOrdinary)});
  // A fixed seed gives the same numbers from the generator in each run.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  int within = 0;
  for (int i = 0; i < kColours; ++i) {
    const Values colour{anyValue(random), anyValue(random), anyValue(random)};
    const auto asked = free.Asked(colour);
    // Colours that even the free link misses by more than 1 are beyond the press and say nothing
    // about the set.
    if (Distance(asked, free.Printed(free(colour))) > kWithin) continue;
    ++within;
    EXPECT_LT(Distance(asked, link.Printed(link(colour))), kMostOff) << testing::PrintToString(colour);
  }
  // Guards against a test that skips nearly everything: at least 134 of the 400 colours must have
  // been compared.
  EXPECT_GT(within, kColours / 3);
}

// These colours are just within and beyond what cyan, magenta and yellow print.
TEST_F(BlackOfLinks, LetsFurtherInksJoinCyanMagentaAndYellowWithoutJumps) {
  constexpr int kSteps = 60;
  constexpr double kMostStep = 0.1;
  const Link link = Make(library->GetProcFac()->MakeProc(kCoated), MakeSevenInks(handle),
                         {.blackMap = BlackGeneration::SameAmount});
  // Ends of the gradients as amounts of ink from 0 to 255, the other way round from device values.
  // 232 becomes 1 - 232 / 255, about 0.09.
  const std::pair<Values, Values> gradients[]{{{232, 29, 182, 5}, {249, 20, 178, 0}},
                                              {{188, 21, 199, 50}, {175, 4, 208, 74}},
                                              {{17, 156, 184, 17}, {0, 144, 174, 32}}};
  for (const auto& [from, to] : gradients) {
    // Empty at first, so the comparison below has nothing to do in the first step.
    Values last;
    for (int step = 0; step <= kSteps; ++step) {
      Values colour;
      for (std::size_t ink = 0; ink < from.size(); ++ink)
        colour.push_back(1 - std::lerp(from[ink], to[ink], static_cast<double>(step) / kSteps) / 255);
      const Values printed = link(colour);
      // With 60 steps along a short gradient no ink may move by more than 0.1 at once, neither the
      // further ones nor those they relieve.
      for (std::size_t ink = 0; ink < last.size(); ++ink)
        EXPECT_NEAR(printed[ink], last[ink], kMostStep) << ink << " at " << testing::PrintToString(colour);
      last = printed;
    }
  }
}

// There isn't room for as much cyan, magenta and yellow as these take, but for other inks.
TEST_F(BlackOfLinks, KeepsDarkColoursWhereCyanMagentaAndYellowNeedTooMuchInk) {
  constexpr double kMostOff = 5;
  const auto press = MakeSevenInks(handle), profile = library->GetProcFac()->MakeProc(kSeven);
  // One request is short of black, as maxK 0.3 stops it at 70 %. The other is short of ink in
  // total.
  const TQor::ProcLinkPar littleBlack{.useB2A = false,
                                      .gcr = ClassicSet({.strength = 0.5, .start = 0.3, .maxK = 0.3})},
      limited{.blackMap = BlackGeneration::SameAmount, .maxCoverage = 220};
  for (const auto& [destination, request] : {std::pair{profile, littleBlack}, {press, limited}}) {
    const Link link = Make(library->GetProcFac()->MakeProc(kCoated), destination, request);
    // All of these take more than 220 % in the source. The first has 0.62 + 0 + 0.9 + 0.98 = 2.5,
    // so the limited link can't simply carry the inks over.
    for (const Values& colour : {Values{0.38, 1, 0.1, 0.02}, {0.1, 0.2, 0.2, 0.16}, {0.12, 0.94, 0.31, 0.24}})
      EXPECT_LT(Distance(link.Asked(colour), link.Printed(link(colour))), kMostOff)
          << testing::PrintToString(link(colour));
  }
}

TEST_F(BlackOfLinks, ReplacesMoreGreyWhereAProfileOfManyInksIsAskedForTheMost) {
  const Link link = Make(kCoated, kSeven, {.blackMap = BlackGeneration::Maximum}),
             plain = Make(kCoated, kSeven, {});
  for (const Values& colour : {Values{0.4, 0.5, 0.5, 1}, {0.7, 0.4, 0.5, 0.8}, {0.9, 0.9, 0.9, 0.6}}) {
    const Values inks = link(colour), ofTable = plain(colour);
    // At least 10 % more black than the table has, for a colour that looks the same within 0.5.
    EXPECT_LT(inks[kBlack], ofTable[kBlack] - 0.1) << testing::PrintToString(ofTable);
    EXPECT_LT(Distance(link.Printed(inks), plain.Printed(ofTable)), 0.5);
  }
}

// Its dots would show there.
TEST_F(BlackOfLinks, StaysOutOfLightCleanColoursThoughTheMostIsAskedFor) {
  const Link link = Make(kCoated, "CMYKOGV_ClassicColors", {.blackMap = BlackGeneration::Maximum});
  // Less than 2 % of black is allowed in the clean colours. The greys below show that the maximum
  // still works: with 50 % of cyan in the source, black has to exceed 45 %.
  for (const Values& clean : {Values{0.88, 0.7, 0.65, 1}, {0.92, 0.92, 0.65, 0.96}, {0.88, 0.76, 1, 1}})
    EXPECT_GT(link(clean)[kBlack], 0.98) << testing::PrintToString(link(clean));
  for (const Values& grey : {Values{0.5, 0.6, 0.6, 1}, {0.76, 0.82, 0.82, 1}})
    EXPECT_LT(link(grey)[kBlack], grey[0] + 0.05) << testing::PrintToString(link(grey));
}

TEST_F(BlackOfLinks, IsThatOfTheSeparationWhereItCannotGoItsOwnWay) {
  const auto processes = library->GetProcFac();
  const auto coated = processes->MakeProc(kCoated);
  // A process with black as its single ink, which therefore has the index 0. No other ink is there
  // to share the colour, so the map can't be followed and lightness is what counts.
  const auto grey = processes->MakeProc({.inks = {coated->GetInks()[kBlack]}, .kInk = 0, .alwaysNew = true});
  const auto par = TProcLinkPar::Make("dorvu", coated, grey, {.blackMap = BlackGeneration::Black});
  const Link toGrey{*par, LinkPipeline::Make(*par)};
  for (const Values& colour : {Values{0.5, 0.6, 0.6, 1}, {0.5, 0.6, 0.6, 0.7}, {1, 1, 1, 0.5}})
    EXPECT_NEAR(toGrey.Printed(toGrey(colour))[0], toGrey.Asked(colour)[0], 0.5);

  // The screen has no black that could be mapped. Both maps must therefore give exactly the same
  // inks.
  const auto set = ClassicSet(kOrdinary);
  const Values colour{0.3, 0.35, 0.3};
  EXPECT_EQ(Make(kScreen, kCoated, {.blackMap = BlackGeneration::Black, .gcr = set})(colour),
            Make(kScreen, kCoated, {.blackMap = BlackGeneration::Separation, .gcr = set})(colour));
}

// The profile's own table has but one black. Its colours stay.
TEST_F(BlackOfLinks, IsWhatTheRequestAsksForByDefaultToo) {
  const Values colour{0.5, 0.6, 0.6, 0.7};
  auto strong = kOrdinary;
  strong.start = 0.95;
  struct {
    TQor::ProcLinkPar request;
    double least, most;
    // How far the colour may move from that of the profile's table, unless a case sets more.
    double mostMoved = 0.2;
  } cases[] = {{{.blackMap = BlackGeneration::SameAmount}, 0.299, 0.301},
               {{.blackMap = BlackGeneration::SamePure}, 0.299, 0.301},
               {{.blackMap = BlackGeneration::Maximum}, 0.55, 1},
               {{.gcr = ClassicSet(strong)}, 0.2, 0.35},
               // It brings the black points together, too.
               {{.inkMask = {true, true, true, false}}, 0, 0, 10}};
  for (const auto intent : {TQor::RenderingIntent::Perceptual, TQor::RenderingIntent::Relative}) {
    const Link ofTable = Make(kCoated, kUncoated, {.intent = intent});
    // The total amount of ink, counted for the four inks of the uncoated press.
    const auto amountFor = [](const Link& link, const Values& source) {
      const Values inks = link(source);
      return 4 - std::accumulate(inks.begin(), inks.end(), 0.0);
    };
    // The darkest source with all inks solid shows the most ink that the table prints. A request
    // that changes black may exceed it by less than 0.05.
    const double mostInk = amountFor(ofTable, {0, 0, 0, 0});
    for (auto& [request, least, most, mostMoved] : cases) {
      // The cases are changed in place, so each one runs with both intents.
      request.intent = intent;
      const Link link = Make(kCoated, kUncoated, request);
      const Values inks = link(colour);
      // For the request that masks black, least and most are both 0, so not even a trace of it may
      // be printed.
      EXPECT_GE(1 - inks[kBlack], least);
      EXPECT_LE(1 - inks[kBlack], most);
      EXPECT_LT(Distance(link.Printed(inks), ofTable.Printed(ofTable(colour))), mostMoved);
      EXPECT_LT(amountFor(link, {0, 0, 0, 0}), mostInk + 0.05);
    }
  }
}

TEST_F(BlackOfLinks, IsReplacedWhereItMayNotBePrinted) {
  const std::pair<const char*, Values> presses[] = {{kUncoated, {0, 0, 0, 1}},
                                                    {kSeven, {0, 0, 0, 1, 1, 1, 1}}};
  for (const auto& [press, solid] : presses) {
    // The mask has one entry for each ink of the press, and false forbids an ink.
    std::vector<bool> mask(solid.size(), true);
    mask[kBlack] = false;
    const Link link = Make(kCoated, press, {.useB2A = false, .inkMask = mask});
    Values last(solid.size(), 1.0);
    for (int percent = 0; percent <= 100; ++percent) {
      const Values inks = link(BlackAlone(percent));
      EXPECT_EQ(inks[kBlack], 1);
      // More black in the source may not lead to less of cyan, magenta or yellow. Values fall or
      // stay from one percent to the next.
      for (int ink = 0; ink < kBlack; ++ink) EXPECT_LE(inks[ink], last[ink]) << percent << " %";
      last = inks;
    }
    // Solid black ends as solid cyan, magenta and yellow, with no further ink on the press of
    // seven.
    EXPECT_EQ(last, solid) << "solid text stays solid";
    EXPECT_EQ(link({0.2, 0.3, 0.4, 0.3})[kBlack], 1);
  }
  // Cyan and yellow alone would be green.
  for (const auto blackMap : {BlackGeneration::Separation, BlackGeneration::Black}) {
    // Magenta is forbidden along with black, so the further inks have to bring the grey back to
    // neutral.
    const Link others =
        Make(kCoated, kSeven, {.blackMap = blackMap, .useB2A = false, .inkMask = {1, 0, 1, 0, 1, 1, 1}});
    for (const int percent : {30, 60, 85}) {
      const Values grey = BlackAlone(percent);
      EXPECT_LT(Distance(others.Printed(others(grey)), others.Asked(grey)), 1) << percent << " %";
    }
  }
}

// Many inks print a dark grey in several ways. Half of two of them can be a red.
TEST_F(BlackOfLinks, StaysAGreyWhereOthersReplaceItBesideATint) {
  constexpr double kOfSolids = 12;  // cyan, magenta and yellow aren't quite grey together
  // Leaves cyan, magenta, yellow and the green at index 5. These can make dark greys in more than
  // one way, and a change between such ways beside a slight tint must not lead to a strong colour.
  const Link link = Make(library->GetProcFac()->MakeProc(kCoated), MakeSevenInks(handle),
                         {.inkMask = {true, true, true, false, false, true, false}});
  for (const double black : {0.1, 0.04, 0.02, 0.0})
    for (int tinted = 0; tinted < kBlack; ++tinted)
      for (const double tint : {1.0, 0.96, 0.88, 0.84}) {
        // Starts from nearly solid or solid black and tints it with one ink at a time. A tint of
        // 1.0 is black alone.
        Values colour{1, 1, 1, black};
        colour[tinted] = tint;
        const Values inks = link(colour);
        EXPECT_EQ(inks[kBlack], 1);
        EXPECT_LT(Distance(link.Printed(inks), link.Asked(colour)), kOfSolids)
            << testing::PrintToString(colour);
      }
}

// As much of cyan, magenta and yellow as there was black would not fit.
TEST_F(BlackOfLinks, IsReplacedWithinALimitByWhateverPrintsItsColour) {
  std::vector<bool> mask(7, true);
  mask[kBlack] = false;
  // At 85 % the same amounts of cyan, magenta and yellow would add up to 255, above the limit of
  // 200. At 50 % they take 150 and would fit.
  const Link link = Make(kCoated, kSeven, {.useB2A = false, .inkMask = mask, .maxCoverage = 200});
  for (const int percent : {50, 70, 85}) {
    const Values grey = BlackAlone(percent);
    EXPECT_LT(Distance(link.Printed(link(grey)), link.Asked(grey)), 1) << percent << " %";
  }
}

TEST_F(BlackOfLinks, IsSmoothedWhereTheSetAsksForIt) {
  const auto set = TProcLinkGCRPar::NewDefault({.smoothBlack = true});
  const Link link = Make(kCoated, kCoated, {.useB2A = false, .gcr = set});
  const Values light{0.7, 0.75, 0.75, 0.8}, dark{0.4, 0.5, 0.5, 0.3};
  // The 20 % of black in the light grey have to go into the other inks entirely. The dark grey
  // keeps a little over half.
  EXPECT_NEAR(link(light)[kBlack], 1, 0.001) << "light greys do without";
  EXPECT_NEAR(link(dark)[kBlack], 0.46, 0.05);
}

TEST_F(BlackOfLinks, FollowsAClassicSet) {
  const Link link = Make(kScreen, kCoated, {.useB2A = false, .gcr = ClassicSet(kOrdinary)});
  const auto blackOf = [&](double L, double a) {
    // GetK takes a Lab colour and gives the device value of black, or nothing for a destination
    // without black. The amount is 1 minus that value.
    return 1 - link.pipeline->GetK(std::array{L, a, 0.0}).value();
  };
  EXPECT_LT(blackOf(85, 0), 0.001);
  EXPECT_GT(blackOf(40, 0), 0.15);
  EXPECT_GT(blackOf(20, 0), 0.5);
  // At the same lightness a strong red may have less than half the black of a neutral grey.
  EXPECT_LT(blackOf(50, 60), blackOf(50, 0) / 2) << "a pure colour needs none";
  for (int i = 0; i <= 100; ++i) {
    const double grey = i / 100.0;
    EXPECT_GE(link({grey, grey, grey})[kBlack], 0.05) << "more than the maximum";
  }
  // A screen has no black to ask for, so the result is empty.
  EXPECT_FALSE(Make(kCoated, kScreen, {}).pipeline->GetK(std::array{50.0, 0.0, 0.0}));
}

TEST_F(BlackOfLinks, IsTakenOverFromLinksToTheSamePressWithTheSameSet) {
  const auto set = ClassicSet(kOrdinary);
  // The first three share press and set and differ in their source. The others have no set,
  // another press or both another source and press.
  const Link links[] = {Make(kCoated, kUncoated, {.gcr = set}), Make(kSeven, kUncoated, {.gcr = set}),
                        Make(kScreen, kUncoated, {.gcr = set}), Make(kCoated, kUncoated, {}),
                        Make(kUncoated, kCoated, {.gcr = set}), Make(kCoated, kSeven, {.gcr = set})};
  constexpr std::array kGrey{40.0, 0.0, 0.0};
  for (const Link& link : links)
    for (const Link& base : links)
      EXPECT_EQ(LinkPipeline::MakeForKnown(link.par, base.pipeline)->GetK(kGrey), link.pipeline->GetK(kGrey))
          << &base - links << " for " << &link - links;
}

TEST_F(BlackOfLinks, LeavesRampsOfGreyWithoutSteps) {
  constexpr double kMostBend = 0.045;
  auto strong = kOrdinary, ending = kOrdinary;
  // An early start and no upper limit make black grow over nearly the whole ramp. The other set
  // stops cyan, magenta and yellow at 0.3, so its greys end sooner.
  strong.start = 0.9;
  strong.maxK = 0;
  ending.endCMY = {0.3, 0.3, 0.3};
  for (const char* destination : {kCoated, kUncoated})
    for (const auto& values : {TProcLinkGCRParClassic::Values(), kOrdinary, strong, ending})
      for (const bool compensated : {false, true}) {
        SCOPED_TRACE(std::string(destination) + ", start " + std::to_string(values.start) +
                     (compensated ? ", compensated" : ""));
        const Link link =
            Make(kScreen, destination,
                 {.useB2A = false, .gcr = ClassicSet(values), .blackPointCompensation = compensated});
        // Beyond the darkest grey, all become one.
        const double mostMissed = values.endCMY[0] > 0 ? 1.5 : 0.1;
        std::vector<Values> ramp;
        for (int i = 100; i >= 0; --i) {
          const double grey = i / 100.0;
          double quality = -1;
          Values inks = link({grey, grey, grey}, &quality);
          // The quality is the negative of how far the colour is missed: -0.3 is a miss of 0.3 and
          // ends a ramp that allows 0.1. The ramp runs from white to black, so what is left out is
          // its dark end.
          if (-quality > mostMissed) break;
          ramp.push_back(std::move(inks));
        }
        // At least 71 of the 101 greys must be left, or a ramp that broke off early would pass as
        // smooth.
        EXPECT_GT(ramp.size(), 70);
        EXPECT_LT(MostBend(ramp), kMostBend);
      }
}

TEST_F(BlackOfLinks, IsMadeAnewForOneProcess) {
  const auto process = library->GetProcFac()->MakeProc(kCoated);
  const auto make = [&](const std::shared_ptr<TProc>& source, const TQor::ProcLinkPar& request) {
    // Source and destination are the same process object in the links that succeed.
    return library->GetProcLinkFac()->MakeProcLink("gcr", source, process, request);
  };
  const Values grey{0.35, 0.4, 0.4, 1};
  struct {
    double start, least, most;  // amounts of black
  } cases[] = {{0.5, 0, 0.05}, {0.8, 0.15, 0.3}};
  for (const auto& [start, least, most] : cases) {
    const auto link = make(process, {.gcr = ClassicSet({.strength = 1, .start = start})});
    // The link is dereferenced next, so the test has to stop here without one.
    ASSERT_TRUE(link);
    const Link single{link->GetProcLinkPar(), link->GetPipeline()};
    const Values inks = single(grey);
    EXPECT_GE(1 - inks[kBlack], least);
    EXPECT_LE(1 - inks[kBlack], most);
    EXPECT_LT(Distance(single.Printed(inks), single.Asked(grey)), 0.1);
  }
  // With a screen as its source no such link is made.
  EXPECT_FALSE(make(library->GetProcFac()->MakeProc(kScreen), {}));
}

// As some profiles have it: black is printed with little more than black, and other dark colours with more.
std::string WithSparseBlack(const std::string& profile) {
  const Profile opened = Open(profile);
  // The pipeline belongs to the opened profile and isn't freed here.
  auto* const table = static_cast<cmsPipeline*>(cmsReadTag(opened.get(), cmsSigBToA1Tag));
  // The table must contain a lookup grid, as the search has no other end.
  cmsStage* stage = cmsPipelineGetPtrToFirstStage(table);
  while (cmsStageType(stage) != cmsSigCLutElemType) stage = cmsStageNext(stage);
  const auto change = [](const cmsUInt16Number* lab, cmsUInt16Number* inks, void*) -> cmsInt32Number {
    // Values have 16 bits. Black is what lies in the lowest sixteenth of lightness and within a
    // sixteenth of the range around neutral on both other axes.
    constexpr int kGrey = 0x8000, kNear = 0x1000, kDark = 0x1000;
    // About 9 % cyan, no magenta, 64 % yellow and solid black.
    constexpr cmsUInt16Number kSparse[]{0x1700, 0, 0xa400, 0xffff};
    const bool isBlack =
        lab[0] < kDark && std::abs(lab[1] - kGrey) < kNear && std::abs(lab[2] - kGrey) < kNear;
    if (isBlack) std::ranges::copy(kSparse, inks);
    // Anything but 0 lets the sampling go on. Grid points that aren't black keep the inks they
    // had.
    return 1;
  };
  EXPECT_TRUE(cmsStageSampleCLut16bit(stage, change, nullptr, 0));
  // The sampling changed the table inside the profile. Writing the tag replaces that very object,
  // so it is given a copy, which is freed here.
  const std::unique_ptr<cmsPipeline, decltype(&cmsPipelineFree)> changed(cmsPipelineDup(table),
                                                                         cmsPipelineFree);
  EXPECT_TRUE(cmsWriteTag(opened.get(), cmsSigBToA1Tag, changed.get()));
  return BytesOf(opened);
}

TEST_F(BlackOfLinks, LeavesColoursTheInkThatTheTableOfTheirProfileHasForThem) {
  const std::string profile = ReadFile(SampleLibrary() / "r/icc" / kUncoated).value();
  const TQor::ProcLinkPar request{.gcr = TQor_ProcLinkGCRParFind(handle, "GCR medium")};
  const auto screen = library->GetProcFac()->MakeProc(kScreen);
  // Both presses come from the same bytes except for the black entries of one table, and they get
  // the same set. Each link is judged by its own press.
  const Link usual = Make(screen, std::make_shared<TProcICCDev>(library, profile), request),
             sparse = Make(screen, std::make_shared<TProcICCDev>(library, WithSparseBlack(profile)), request);
  // Dark but coloured sources. The sparse black of the altered grid must not spread to them and
  // change how they print.
  for (const Values& colour : {Values{0, 0.25, 0.1}, {0.25, 0, 0.1}, {0, 0, 0.25}})
    EXPECT_LT(Distance(usual.Printed(usual(colour)), sparse.Printed(sparse(colour))), 1);
}

}  // namespace
