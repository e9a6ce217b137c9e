/*
 * Checks the colours that come out of device links, by converting values and measuring the result
 * in Lab rather than by looking into the tables. In most tests the fixture's Make builds a Link
 * from a source, a destination and options; calling the link turns source values into destination
 * values, Asked gives the colour wanted and Printed the colour that those values make. Ink values
 * run from 1 for bare paper to 0 for a solid, so an amount of ink is 1 minus the value. The tests
 * go from plain accuracy through black point compensation, ink limits and ink masks to saved
 * refinements and use on several threads.
 */
#include <gmock/gmock.h>

#include <numeric>

#include "devicelink/link_pipelines.h"
#include "devicelink/tproc_link_refinement.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "platform/parallel/parallel_for.h"
#include "tqor/process.h"

namespace {

using testing::Each;
using TQor::RenderingIntent;

using ColoursOfLinks = LinkPipelines;

TEST_F(ColoursOfLinks, LeavePaperBare) {
  for (const char* source : {kCoated, kUncoated, kSeven, kScreen, "lab"})
    for (const char* destination : {kCoated, kUncoated, kSeven, kScreen})
      for (const auto intent : {RenderingIntent::Perceptual, RenderingIntent::Relative})
        for (const bool useB2A : {false, true}) {
          const Link link = Make(source, destination, {.intent = intent, .useB2A = useB2A});
          // White is written in two ways: a pseudo process such as "lab" takes 100, 0, 0, while
          // inks and screens take 1 in each channel. The result must be exactly 1 everywhere,
          // since even a trace of ink would show on blank paper.
          const Values paper =
              link.par.source->IsPseudoProc() ? Values{100, 0, 0} : Values(link.par.source->GetNrInks(), 1.0);
          EXPECT_THAT(link(paper), Each(1.0)) << source << " to " << destination;
        }
}

// By appearance on the paper, or as XYZ: by the absolute intent, and always where XYZ are device values. The
// perceptual table of a source has no part in it when the destination does without its own.
TEST_F(ColoursOfLinks, KeepTheirLabOrXYZ) {
  const Values ofInks{0.6, 0.7, 0.5, 0.9};
  struct {
    const char *source, *destination;
    Values colour;
    // The link is made with the first intent, but both of its ends are measured with the second.
    // They differ where a link without tables falls back to another rendering, as in the
    // perceptual row, which is measured as relative.
    RenderingIntent intent, compared;
  } cases[] = {
      {kCoated, kUncoated, ofInks, RenderingIntent::Relative, RenderingIntent::Relative},
      {kCoated, kUncoated, ofInks, RenderingIntent::Absolute, RenderingIntent::Absolute},
      {kCoated, kUncoated, ofInks, RenderingIntent::Perceptual, RenderingIntent::Relative},
      {kUncoated, "Sample press", ofInks, RenderingIntent::Saturation, RenderingIntent::Relative},
      {"lab", kCoated, {60, 20, -15}, RenderingIntent::Relative, RenderingIntent::Relative},
      {kCoated, "lab", ofInks, RenderingIntent::Relative, RenderingIntent::Relative},
      {"xyz", kCoated, {30, 28, 20}, RenderingIntent::Relative, RenderingIntent::Absolute},
      {kUncoated, "xyz", ofInks, RenderingIntent::Relative, RenderingIntent::Absolute},
  };
  for (const auto& [source, destination, colour, intent, compared] : cases) {
    SCOPED_TRACE(std::string(source) + " to " + destination);
    const Link link = Make(source, destination, {.intent = intent, .useB2A = false});
    // Starts at a value that fails the check below, so a link that never writes its quality is
    // noticed.
    double quality = -1;
    std::array<double, 3> asked, printed;
    const Values inks = link(colour, &quality);
    ASSERT_EQ(link.par.source->ToLab(colour, asked, link.par.ToXYZ(compared)), 0);
    // Source and result go through the same conversion to XYZ, so the distance holds only the
    // error of the link and not a difference between intents.
    ASSERT_EQ(link.par.destination->ToLab(inks, printed, link.par.ToXYZ(compared)), 0);
    EXPECT_LT(Distance(asked, printed), 0.05);
    EXPECT_NEAR(quality, 0, 0.05);
  }
}

TEST_F(ColoursOfLinks, TellHowFarTheyAreBeyondTheInks) {
  const Link link = Make(kScreen, kCoated, {.useB2A = false});
  double quality = 0;
  const Values green{0, 1, 0}, inks = link(green, &quality);
  // Quality is the negated distance between the wanted and the printed colour: a green that lands
  // 30 away gives about -30. Colours within reach give about 0, as the test above expects.
  EXPECT_NEAR(quality, -Distance(link.Asked(green), link.Printed(inks)), 0.01);
  EXPECT_LT(quality, -10);
}

TEST_F(ColoursOfLinks, GrowEvenlyFromPaperToSolids) {
  constexpr double kMostBend = 0.04;
  for (const auto& [source, destination] : {std::pair(kCoated, kUncoated), std::pair(kUncoated, kCoated)}) {
    const Link link = Make(source, destination, {.useB2A = false, .gcr = ClassicSet(kOrdinary)});
    // The bits of the number choose which of the first three inks grow: 5 is binary 101, so inks 0
    // and 2 run from 1 to 0 while the others stay at 1. Number 7, all three together, is left out.
    for (int solids = 1; solids < 7; ++solids) {
      std::vector<Values> ramp;
      for (int i = 0; i <= 100; ++i) {
        Values colour(4, 1.0);
        for (int ink = 0; ink < 3; ++ink)
          if (solids >> ink & 1) colour[ink] = 1 - i / 100.0;
        ramp.push_back(link(colour));
      }
      // The bend is taken over the whole ramp of 101 steps, so a sudden jump in one ink fails even
      // when each colour on its own is accurate.
      EXPECT_LT(MostBend(ramp), kMostBend) << "solids " << solids;
    }
  }
}

// Relative links show colours as they look beside the bare ground, be it kraft or white paper.
TEST_F(ColoursOfLinks, ReferToTheGroundThatTheyLieOn) {
  const auto kraft = library->GetInkDatabase()->NewColorInk("lab", Values{60, 2, 20}, 0);
  const auto coated = library->GetProcFac()->MakeProc(kCoated),
             uncoated = library->GetProcFac()->MakeProc(kUncoated);
  const auto onKraft = TQor_ProcCopyWithBackground(coated, kraft);
  // Kraft lies under the source only, under the destination only, and under both, so that a
  // mistake in handling either ground cannot cancel out.
  const Link links[] = {Make(onKraft, uncoated, {.useB2A = false}),
                        Make(uncoated, onKraft, {.useB2A = false}),
                        Make(onKraft, TQor_ProcCopyWithBackground(uncoated, kraft), {.useB2A = false})};
  for (const Link& link : links)
    for (const int ink : {0, 2})
      for (const double tint : {0.0, 0.05, 0.15, 0.4}) {
        Values source(4, 1.0);
        source[ink] -= tint;
        Values printed = link(source);
        // The exchange reads the tinted ink and puts 1 in its place, so the next check can demand
        // nearly bare values of the whole vector. A tint of 0.15 has to come back as 0.85, give or
        // take 0.15, with the other inks above 0.95.
        EXPECT_NEAR(std::exchange(printed[ink], 1), 1 - tint, 0.15);
        EXPECT_THAT(printed, Each(testing::Gt(0.95))) << "beside " << tint << " of " << ink;
      }
}

TEST_F(ColoursOfLinks, ReachTheDarkestOfTheDestinationWithCompensation) {
  const auto processes = library->GetProcFac();
  const auto spots = processes->MakeProcForInkSet(TQor::InkSet::CMYKO);
  const auto coated = processes->MakeProc(kCoated);
  auto inks = coated->GetInks();
  inks.push_back(spots->GetInks().back());
  // The last ink of the CMYKO set is added to the coated process, which makes a source of five
  // inks. Its black below therefore has a fifth value of 1, the spot ink left unprinted.
  const auto withSpotInk = processes->MakeUnifiedProc({.inks = inks, .base = coated});
  struct {
    std::shared_ptr<TProc> source;
    const char* destination;
    Values black;  // that the source's own table makes
  } cases[] = {{processes->MakeProc(kScreen), kUncoated, {0, 0, 0}},
               {coated, kUncoated, {0.17, 0.24, 0.53, 0}},
               {withSpotInk, kUncoated, {0.17, 0.24, 0.53, 0, 1}},
               {processes->MakeProc(kUncoated), kCoated, {0.18, 0.19, 0.5, 0}}};
  for (const auto& [source, destination, black] : cases) {
    SCOPED_TRACE(source->GetName() + " to " + destination);
    const Link link = Make(source, destination, {.useB2A = false, .blackPointCompensation = true});
    const auto lightnessOf = [&](const Values& colour) { return link.Printed(link(colour))[0]; };
    // Compensation moves the dark end only; the paper must stay bare as without it.
    EXPECT_THAT(link(Values(black.size(), 1.0)), Each(1.0));
    double last = lightnessOf(black);
    // The source's black must come within 1 of the lightness of all four destination inks printed
    // solid.
    EXPECT_NEAR(last, link.Printed({0, 0, 0, 0})[0], 1);
    for (int i = 1; i <= 20; ++i) {
      Values lighter = black;
      // Moves every channel towards paper by i percent of the way: at 20 %, 0.17 becomes 0.17 +
      // 0.2 * 0.83 = 0.336. Each step has to be strictly lighter than the last, so shadows neither
      // clip to one black nor turn around.
      for (double& value : lighter) value = std::lerp(value, 1.0, i / 100.0);
      EXPECT_GT(lightnessOf(lighter), last) << i << " %";
      last = lightnessOf(lighter);
    }
  }
}

// Searches for greys beyond the inks end a trace apart, and differ with the last digits of a press.
TEST_F(ColoursOfLinks, AreTheSameInShadowsWhicheverGreyComesOutATraceLighter) {
  struct TracePress : TProcInk {
    using TProcInk::TProcInk;
    // Runs the ordinary search first and then overwrites the inks for dark greys alone; the result
    // code and the quality stay those of the base class.
    int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                  const FromXYZPar& par) const override {
      const int result = TProcInk::DoFromXYZ(xyz, device, quality, par);
      constexpr double kDark = 1.8, kTrace = 1e-3;
      // 0.9642 is the X of the D50 white for a Y of 1, so a colour counts as grey when its X is
      // within 1 % of that ratio. Z is not looked at.
      const bool isGrey = std::abs(xyz[0] - 0.9642 * xyz[1]) <= 0.01 * xyz[1];
      // With lighter at 0.4, greys of Y between 0.28 and 0.52 get 0.001 in every ink and the other
      // dark greys get solid inks. The difference is far too small to see, yet enough to change
      // which grey is the darkest.
      if (isGrey && xyz[1] < kDark)
        std::ranges::fill(device, std::abs(xyz[1] - lighter) < 0.3 * lighter ? kTrace : 0);
      return result;
    }
    double lighter = 0;  // the Y of such a grey
  };
  std::vector<InkHandle> inks;
  for (const char* const ink : {"Cyan", "Magenta", "Yellow"})
    inks.push_back(library->GetInkDatabase()->NewInkByName("process", ink));
  std::vector<std::array<double, 3>> expected;
  for (const double lighter : {0.2, 0.4, 0.8}) {
    const auto press = std::make_shared<TracePress>(library, TProcInk::Inks{.inks = inks});
    // Set before the link is made, so that searches done while it is being built already meet this
    // press.
    press->lighter = lighter;
    const Link link = Make(library->GetProcFac()->MakeProc(kCoated), press, {.blackPointCompensation = true});
    std::vector<std::array<double, 3>> printed;
    for (int i = 0; i <= 20; ++i) printed.push_back(link.Printed(link({i / 40.0, 0.2, 0.5, 0.1})));
    // The first press gives the reference, and the two that follow are compared with it.
    if (expected.empty()) expected = printed;
    double most = 0;
    for (std::size_t i = 0; i < printed.size(); ++i) most = std::max(most, Distance(printed[i], expected[i]));
    EXPECT_LT(most, 0.1) << lighter;
  }
}

// The darkest that a table prints can have a hue, which would show beside the greys above it.
TEST_F(ColoursOfLinks, HaveAGreyBlackWithCompensation) {
  // Lightness may fall back by kSame between steps, and the neutral black may be up to kLostToHue
  // lighter than the darkest black of the plain link, as the price of losing its hue.
  constexpr double kSame = 0.1, kLostToHue = 3;
  for (const char* const destination : {kCoated, kUncoated, kSeven}) {
    const Link plain = Make(kScreen, destination, {}),
               link = Make(kScreen, destination, {.blackPointCompensation = true});
    const auto grey = [&](int percent) { return link.Printed(link(Values(3, percent / 100.0))); };
    EXPECT_LT(grey(0)[0], plain.Printed(plain({0, 0, 0}))[0] + kLostToHue) << destination;
    for (int i = 0; i <= 20; ++i) {
      // The length of a and b together is the chroma, so this bounds a cast of any hue.
      EXPECT_LT(std::hypot(grey(i)[1], grey(i)[2]), 0.5) << destination << ", " << i << " %";
      EXPECT_GT(grey(i + 1)[0], grey(i)[0] - kSame) << destination << ", " << i << " %";
    }
    // The steps above may each stand still within the tolerance; this one makes sure that the
    // shadows do rise out of black.
    EXPECT_GT(grey(5)[0], grey(0)[0] + kSame) << destination;
  }
}

// The perceptual tables of these profiles bring black to black themselves.
TEST_F(ColoursOfLinks, AreCompensatedOnceByTablesForImages) {
  const RenderingIntent intent = RenderingIntent::Perceptual;
  for (const char* const source : {kScreen, kCoated, kSeven})
    for (const char* const destination : {kUncoated, kSeven}) {
      const Link plain = Make(source, destination, {.intent = intent}),
                 compensated = Make(source, destination, {.intent = intent, .blackPointCompensation = true});
      for (const double grey : {0.0, 0.2, 0.4, 0.6, 0.8}) {
        const Values colour(plain.par.source->GetNrInks(), grey);
        // Both results are measured through the plain link, so only the inks differ. Compensating
        // a second time would shift the dark greys, where the limit of 1.5 catches it.
        EXPECT_LT(Distance(plain.Printed(plain(colour)), plain.Printed(compensated(colour))), 1.5)
            << source << " to " << destination << ", " << grey;
      }
    }
}

// All inks of the source at so many levels each.
std::vector<Values> Grid(int inks, int levels) {
  // The power is rounded because it is computed in floating point, where a cast alone could drop a
  // result just under a whole number to one colour too few.
  std::vector<Values> colours(static_cast<std::size_t>(std::lround(std::pow(levels, inks))), Values(inks));
  for (std::size_t i = 0; i < colours.size(); ++i)
    for (std::size_t ink = 0, rest = i; ink < colours[i].size(); ++ink, rest /= levels)
      colours[i][ink] = static_cast<double>(rest % levels) / (levels - 1);
  return colours;
}

TEST_F(ColoursOfLinks, NeverGetMoreInkThanTheLimit) {
  using TQor::BlackGeneration;
  struct {
    const char *source, *destination;
    BlackGeneration map;
    bool useB2A;
    std::shared_ptr<const TProcLinkGCRPar> set;
    double mostLost;  // of the colours that get less ink, on average
  } cases[] = {{kScreen, kCoated, BlackGeneration::Separation, false, nullptr, 1},
               {kScreen, kCoated, BlackGeneration::Separation, true, nullptr, 1},
               {kCoated, kUncoated, BlackGeneration::SamePure, false, nullptr, 2},
               {kCoated, kUncoated, BlackGeneration::Separation, false, ClassicSet(kOrdinary), 2},
               {kCoated, kSeven, BlackGeneration::Separation, true, nullptr, 0.2}};
  for (const auto& [source, destination, map, useB2A, set, mostLost] : cases) {
    SCOPED_TRACE(std::string(source) + " to " + destination);
    const TQor::ProcLinkPar request{.blackMap = map, .useB2A = useB2A, .gcr = set};
    auto limited = request;
    // The limit is in percent of one solid ink, so 280 means a sum of 2.8 in the amounts below.
    limited.maxCoverage = 280;
    const Link free = Make(source, destination, request), link = Make(source, destination, limited);
    double lost = 0;
    int count = 0;
    for (const Values& colour : Grid(free.par.source->GetNrInks(), 7)) {
      const Values inks = link(colour), before = free(colour);
      const auto amountOf = [](const Values& values) {
        // Values count down from paper, so the ink is the number of channels minus their sum: 0.2,
        // 0.3, 0.1 and 0.2 make 4 - 0.8 = 3.2, which is over the limit.
        return std::ssize(values) - std::accumulate(values.begin(), values.end(), 0.0);
      };
      ASSERT_LE(amountOf(inks), 2.8 + 1e-9);
      // Colours that fit without a limit are left out of the average, as they would hide the loss
      // of those that have to give up ink.
      if (amountOf(before) <= 2.8) continue;
      lost += Distance(link.Printed(inks), link.Printed(before));
      ++count;
    }
    // Without this, a limit that touched no colour would leave nothing to average.
    EXPECT_GT(count, 0);
    EXPECT_LT(lost / count, mostLost);
  }
}

// Black makes no room for them.
TEST_F(ColoursOfLinks, LosePureColoursToTheLimitNoMoreThanNeeded) {
  constexpr double kLimit = 1.5, kAlike = 1;
  const TQor::ProcLinkPar request{.useB2A = false};
  auto limited = request;
  limited.maxCoverage = 150;
  const Link free = Make(kCoated, kUncoated, request), link = Make(kCoated, kUncoated, limited);
  for (const Values& colour : {Values{0, 0, 1, 1}, {0, 1, 0, 1}, {1, 0, 0, 1}}) {
    const Values inks = free(colour);
    Values less = inks;
    const double amount = 4 - std::accumulate(inks.begin(), inks.end(), 0.0);
    // The yardstick is the same inks all thinned by one factor to a sum of 1.5. From a total of 2,
    // a solid 0 becomes 1 - 0.75 = 0.25. The link may be at most kAlike further from the unlimited
    // colour than this.
    for (double& value : less) value = 1 - (1 - value) * kLimit / amount;
    EXPECT_LT(Distance(link.Printed(link(colour)), link.Printed(inks)),
              Distance(link.Printed(less), link.Printed(inks)) + kAlike)
        << testing::PrintToString(link(colour));
  }
}

// Where there is room for an extra ink alone, it prints all colours there, not only some.
TEST_F(ColoursOfLinks, HaveNeighboursThatTakeTheSameInksAtTheLimit) {
  constexpr int kSteps = 20;
  constexpr double kMostStep = 5;
  const Link link = Make(kCoated, kSeven, {.maxCoverage = 150});
  // Pairs of close colours as ink amounts from 0 to 255. The loop divides by 255 and turns them
  // round, so 227 becomes about 0.11.
  const std::pair<Values, Values> cases[] = {{{227, 225, 46, 34}, {229, 227, 47, 29}},
                                             {{211, 249, 55, 0}, {223, 246, 57, 0}},
                                             {{249, 7, 224, 0}, {246, 9, 214, 0}}};
  for (const auto& [from, to] : cases) {
    std::array<double, 3> last{};
    for (int step = 0; step <= kSteps; ++step) {
      Values colour;
      for (std::size_t ink = 0; ink < from.size(); ++ink)
        colour.push_back(1 - std::lerp(from[ink], to[ink], static_cast<double>(step) / kSteps) / 255);
      // Compares printed colours rather than inks, since a switch to other inks is harmless only
      // as long as the eye sees no step.
      const auto printed = link.Printed(link(colour));
      if (step > 0) {
        EXPECT_LT(Distance(printed, last), kMostStep) << testing::PrintToString(colour);
      }
      last = printed;
    }
  }
}

TEST_F(ColoursOfLinks, StayInOrderAtTheLimitOfInk) {
  constexpr double kMostBend = 0.1, kLightest = 0.2;
  for (const int limit : {240, 300}) {
    const Link link =
        Make(kCoated, kCoated,
             {.blackMap = TQor::BlackGeneration::SameAmount, .useB2A = false, .maxCoverage = limit});
    for (const double ofBlack : {0.0, 0.5, 1.0}) {
      std::vector<Values> ramp;
      double last = 100;
      for (int i = 0; i <= 100; ++i) {
        const double value = 1 - i / 100.0;
        // The first three inks grow together and black follows at its share. With a share of 0.5
        // the ramp ends at 350 %, beyond both limits, so it passes through the point where the
        // limit sets in.
        ramp.push_back(link({value, value, value, 1 - ofBlack * i / 100.0}));
        const double lightness = link.Printed(ramp.back())[0];
        // Adding ink in the source must not print lighter; kLightest allows for small unevenness
        // as the limit starts to act.
        EXPECT_LT(lightness, last + kLightest) << i << " %";
        last = lightness;
      }
      EXPECT_LT(MostBend(ramp), kMostBend) << limit << " %, black " << ofBlack;
    }
  }
}

TEST_F(ColoursOfLinks, DoWithoutInksThatMayNotBeUsed) {
  // One flag for each ink of the destination, true where it may print. The cases drop extra inks,
  // black as well, or the first of four.
  const std::pair<const char*, std::vector<bool>> cases[] = {
      {kSeven, {true, true, true, true, false, false, false}},
      {kSeven, {true, true, true, true, true, false, false}},
      {kSeven, {true, true, true, false, false, false, false}},
      {kCoated, {false, true, true, true}}};
  for (const auto& [destination, mask] : cases)
    for (const int limit : {0, 240}) {
      const Link link = Make(kScreen, destination, {.inkMask = mask, .maxCoverage = limit});
      for (const Values& colour : Grid(3, 6)) {
        const Values inks = link(colour);
        double sum = 0;
        for (std::size_t ink = 0; ink < inks.size(); ++ink) {
          sum += 1 - inks[ink];
          // A barred ink has to be exactly 1, without a tolerance, because any trace would still
          // need that ink on the press.
          ASSERT_TRUE(mask[ink] || inks[ink] == 1) << testing::PrintToString(colour);
        }
        // A limit of 0 stands for none, so the sum is checked only for 240.
        ASSERT_TRUE(limit == 0 || sum <= limit / 100.0 + 1e-9) << testing::PrintToString(colour);
      }
    }
  const Link link = Make(kScreen, kSeven, {.inkMask = cases[0].second});
  // Muted colours that four inks can reach, so barring the other three must not cost accuracy.
  for (const Values& colour : {Values{0.8, 0.6, 0.4}, {0.5, 0.7, 0.5}, {0.5, 0.4, 0.6}})
    EXPECT_LT(Distance(link.Printed(link(colour)), link.Asked(colour)), 2);
}

// The darkest colour of a spot ink is not the black that a press without black makes as dark as it can.
TEST_F(ColoursOfLinks, KeepSpotInksOnAPressWithoutBlack) {
  const auto spot = library->GetInkDatabase()->NewColorInk("lab", Values{70, 20, 30}, 0);
  const Link link = Make(library->GetProcFac()->MakeProc({.inks = {spot}, .name = "spot"}), kUncoated,
                         {.useB2A = false, .inkMask = {true, true, true, false}});
  // The solid, 0.0, is the case at risk: it is the darkest value of this source, yet it has to
  // print as its own light colour and not as a black.
  for (const double value : {0.0, 0.3, 0.8})
    EXPECT_LT(Distance(link.Printed(link({value})), link.Asked({value})), 1) << value;
}

TEST(RefinedLinks, CorrectTheInksThatTheyFind) {
  // Declared before the library handle and so destroyed after it, which keeps the directory there
  // for as long as the library is open. The test opens its own library because it saves a
  // refinement into it.
  const SampleCopy tree;
  const auto handle = TQor_Init(tree.root.string());
  const auto library = handle->Get();
  // One block of kRegions corrections for each of the four inks, so index kRegions - 1 is the last
  // region of the first ink.
  std::vector<int> corrections(4 * TProcLinkRefinement::kRegions);
  corrections[TProcLinkRefinement::kRegions - 1] = 10;  // cyan in dark colours
  const auto refinement = TProcLinkRefinement::Make(TQor::InkSet::CMYK, corrections);
  ASSERT_EQ(library->GetProcLinkRefinementFactory()->Save(refinement.value(), "More cyan"), 0);

  const auto convert = [&](const char* destination, const char* name) {
    const auto processes = library->GetProcFac();
    const auto par = TProcLinkPar::Make("dorvu", processes->MakeProc(kCoated),
                                        processes->MakeProc(destination), {.refinement = name});
    Values inks(par->destination->GetNrInks());
    // Goes straight to the pipeline instead of through the fixture's Make, with no quality asked
    // for. The colour is dark enough to fall under the correction.
    EXPECT_EQ(LinkPipeline::Make(*par)->MakeSample()(Values{0.5, 0.5, 0.5, 0.2}, inks, nullptr), 0);
    return inks;
  };
  const Values before = convert(kUncoated, ""), after = convert(kUncoated, "More cyan");
  EXPECT_LT(after[0], before[0] - 0.05);
  // Exact equality shows that a correction of one ink leaves its neighbour untouched.
  EXPECT_EQ(after[1], before[1]);
  EXPECT_EQ(convert(kSeven, "More cyan"), convert(kSeven, "")) << "it is for four inks";
}

TEST_F(ColoursOfLinks, AreTheSameOnAllThreads) {
  const Link link = Make(kCoated, kUncoated,
                         {.blackMap = TQor::BlackGeneration::SamePure, .useB2A = false, .maxCoverage = 300});
  const auto colours = Grid(4, 6);
  // Every result has its place before the threads start, so each one writes to its own elements
  // and the vector never grows under them.
  std::vector<Values> onAll(colours.size(), Values(4));
  const auto convert = [&](int first, int end) {
    // Each range makes a sample of its own from the shared pipeline, so no sample is used by two
    // ranges at once.
    const LinkSample sample = link.pipeline->MakeSample();
    for (int i = first; i < end; ++i)
      if (sample(colours[i], onAll[i], nullptr) != 0) return -1;
    return 0;
  };
  ASSERT_EQ(TQor::ParallelFor(convert, static_cast<int>(colours.size()), 1), 0);
  // The values must match to the last bit, since the result may not depend on how the colours were
  // divided among threads.
  for (std::size_t i = 0; i < colours.size(); ++i) ASSERT_EQ(link(colours[i]), onAll[i]);
}

}  // namespace
