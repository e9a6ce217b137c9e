/*
 * Compares tables that calculate their points as pixels need them with the slow way, which looks
 * for the inks of each colour by itself. Closeness is judged by the colours that both sets of inks
 * print, as different inks can give the same colour. Other tests check that the points in a table
 * don't depend on the order of pixels or on threads, and that a table can hand its points to
 * another. That one must refuse damaged data and afterwards still take the right one.
 */
#include "devicelink/table/growing_table.h"

#include <gmock/gmock.h>

#include <cstring>
#include <functional>
#include <random>
#include <thread>

#include "devicelink/link_pipelines.h"
#include "devicelink/table/link_press.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tbackground.h"
#include "ink/tprocink.h"
#include "measured/tprocmc.h"
#include "support/measured_press.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

using testing::AllOf, testing::Each, testing::Ge, testing::Le;

constexpr int kInks = 4, kPrinted = 7, kPoints = 16;
// Four bytes for the number of the point and one for each printed ink, 11 in all.
constexpr std::size_t kBytesOfPoint = 4 + kPrinted;  // as tables tell them

class TablesOfManyInks : public LinkPipelines {
 protected:
  // Each table starts without points of its own, but all share the link and pipeline of the
  // fixture. Differences between two of them can therefore come only from how they were filled.
  std::unique_ptr<const GrowingTable> MakeTable(int points = kPoints) const {
    return std::make_unique<const GrowingTable>(link_.par, TableLayout{.points = points}, link_.pipeline);
  }

  const LinkPipeline& GetPipeline() const { return *link_.pipeline; }

 private:
  const Link link_ = Make(kCoated, kSeven, {.maxCoverage = 250});
};

TEST_F(TablesOfManyInks, PrintSingleColours) {
  // With 16 points the step is 255 / 15 = 17. The halfway values are then 8, 25 and so on up to 14
  // * 17 + 8 = 246.
  constexpr int kStep = 255 / (kPoints - 1);
  const struct {
    const char* where;
    int points;
    std::function<std::uint8_t(unsigned dice)> roll;
    double same;  // with what bytes round
    // Some pixels may miss: 20 of 400 is 5 % for the first case, 20 of 2000 is 1 % for the others.
    int pixels, mostMissed;
  } cases[]{
      {"halfway between points", kPoints, [](auto dice) { return dice % (kPoints - 1) * kStep + kStep / 2; },
       0.6, 400, 20},
      {"anywhere", kPoints, [](auto dice) { return dice % 256; }, 1, 2000, 20},
      {"with a wish for more points", 33, [](auto dice) { return dice % 256; }, 1, 2000, 20},
  };
  LinkPress press(GetPipeline());
  std::mt19937 random(1);
  for (const auto& [where, points, roll, same, pixels, mostMissed] : cases) {
    const auto table = MakeTable(points);
    int missed = 0;
    for (int i = 0; i < pixels; ++i) {
      Bytes pixel(kInks), printed(kPrinted), single(kPrinted);
      std::ranges::generate(pixel, [&] { return roll(random()); });
      std::vector<double> source(kInks);
      // Pixels have 255 for full ink, while the press takes 0 for it.
      std::ranges::transform(pixel, source.begin(), [](int ink) { return 1 - ink / 255.0; });
      LinkPress::Lab ofTable, ofSingle;
      ASSERT_TRUE(table->Convert({.in = PlanesOf<const std::uint8_t>(pixel.data(), kInks),
                                  .inStep = 1,
                                  .out = PlanesOf(printed.data(), kPrinted),
                                  .outStep = 1,
                                  .count = 1}));
      ASSERT_TRUE(press.FindInks(source, single.data()) && press.Print(single.data(), ofSingle) &&
                  press.Print(printed.data(), ofTable));
      // Compares what the inks look like when printed, not the inks themselves.
      missed += Distance(ofTable, ofSingle) > same;
    }
    EXPECT_LE(missed, mostMissed) << where;
  }
}

// Black takes turns with cyan under orange there. Half of both is much lighter than either.
TEST_F(TablesOfManyInks, PassThroughBlackToTheInksOfDarkColours) {
  // The mask leaves out the third and the sixth ink, so that dark colours have to be made from the
  // others.
  const Link link = Make(kCoated, kSeven,
                         {.blackMap = TQor::BlackGeneration::SameAmount,
                          .useB2A = false,
                          .inkMask = {true, true, false, true, true, false, true}});
  LinkPress press(*link.pipeline);
  const std::vector<double> dark{1, 1, 1, 0.1};
  // A start between the two solutions, with about half of black and half of the first and fifth
  // inks. Small steps from there could get stuck on a colour that is too light, so the correction
  // has to find its way to one side.
  Bytes single(kPrinted), mixture{120, 0, 0, 130, 120, 0, 0};
  LinkPress::Lab wanted, printed;
  ASSERT_TRUE(press.FindInks(dark, single.data()) && press.Print(single.data(), wanted));
  EXPECT_TRUE(press.Correct(dark, mixture.data()));
  ASSERT_TRUE(press.Print(mixture.data(), printed));
  EXPECT_LT(Distance(printed, wanted), 2);
}

// Colours that don't adapt to the board lie far beyond its inks: points tell less of what is between them.
TEST_F(TablesOfManyInks, PrintSingleColoursByAbsoluteIntentOnDarkBoard) {
  constexpr int kPixels = 1500;
  // At most 4 % may miss, which is fewer than 60 of the 1500 pixels.
  constexpr double kSame = 1, kMostMissed = 0.04;
  const auto onDarkBoard = MakeMeasuredPress<TProcMC>(library, SixInks(), Press("cmykog", {.paper = 0.17}));
  const Link link = Make(library->GetProcFac()->MakeProc(kCoated), onDarkBoard,
                         {.intent = TQor::RenderingIntent::Absolute});
  const GrowingTable table(link.par, TableLayout{.points = kPoints}, link.pipeline);
  LinkPress press(*link.pipeline);
  // This press has another number of inks than the fixture's, so buffers are sized by what the
  // press itself tells.
  const std::size_t inks = press.Inks();
  Bytes page(kInks * kPixels), printed(inks * kPixels), single(inks);
  std::ranges::generate(page, [random = std::mt19937(1)]() mutable { return std::uint8_t(random() % 200); });
  ASSERT_TRUE(table.Convert({.in = PlanesOf<const std::uint8_t>(page.data(), kInks),
                             .inStep = kInks,
                             .out = PlanesOf(printed.data(), inks),
                             .outStep = static_cast<std::ptrdiff_t>(inks),
                             .count = kPixels}));
  int missed = 0;
  for (int i = 0; i < kPixels; ++i) {
    std::vector<double> source(kInks);
    std::transform(&page[i * kInks], &page[i * kInks] + kInks, source.begin(),
                   [](int ink) { return 1 - ink / 255.0; });
    LinkPress::Lab ofTable, ofSingle;
    ASSERT_TRUE(press.FindInks(source, single.data()) && press.Print(single.data(), ofSingle) &&
                press.Print(&printed[i * inks], ofTable));
    missed += Distance(ofTable, ofSingle) > kSame;
  }
  EXPECT_LT(missed, kMostMissed * kPixels);
}

TEST_F(TablesOfManyInks, CalculateOnlyThePointsAroundTheirPixels) {
  const Bytes pixel{200, 100, 0, 50};
  Bytes printed(kPrinted);
  const auto table = MakeTable();
  ASSERT_TRUE(table->Convert({.in = PlanesOf(pixel.data(), kInks),
                              .inStep = kInks,
                              .out = PlanesOf(printed.data(), kPrinted),
                              .outStep = kPrinted,
                              .count = 1}));
  // It lies between five, and each of these halfway between two at most.
  EXPECT_THAT(table->TellGrowth().value_or("").size() / kBytesOfPoint, AllOf(Ge(5U), Le(15U)));
}

// Tables have only the points that pixels lie between.
TEST_F(TablesOfManyInks, PrintTheSameInWhateverOrderPixelsCome) {
  constexpr int kPixels = 3000;
  Bytes page(kInks * kPixels), together(kPrinted * kPixels), oneByOne(together.size());
  std::ranges::generate(page, [random = std::mt19937(2)]() mutable { return std::uint8_t(random()); });
  const auto print = [&](const GrowingTable& table, int pixel, std::size_t count, Bytes& printed) {
    return table.Convert({.in = PlanesOf<const std::uint8_t>(&page[pixel * kInks], kInks),
                          .inStep = kInks,
                          .out = PlanesOf(&printed[pixel * kPrinted], kPrinted),
                          .outStep = kPrinted,
                          .count = count});
  };
  // The first table gets the page in one call, the second pixel by pixel from the end, so their
  // points come into being in opposite orders.
  const auto table = MakeTable(), other = MakeTable();
  ASSERT_TRUE(print(*table, 0, kPixels, together));
  for (int pixel = kPixels; pixel-- > 0;) ASSERT_TRUE(print(*other, pixel, 1, oneByOne));
  EXPECT_TRUE(oneByOne == together);
  // By now the table has the points for this page. Printing from them must give the same as
  // printing while they were made.
  ASSERT_TRUE(print(*table, 0, kPixels, oneByOne));
  EXPECT_TRUE(oneByOne == together) << "once more";

  constexpr int kThreads = 4, kAtOnce = 50;
  const auto shared = MakeTable();
  std::vector<Bytes> byThreads(kThreads, Bytes(together.size()));
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread)
      threads.emplace_back([&, thread] {
        // Threads start a quarter of the page apart, at pixels 0, 750, 1500 and 2250, and go
        // round. They ask for the same points at different times. As 750 and 3000 are multiples of
        // 50, no group runs past the end of the page.
        for (int done = 0; done < kPixels; done += kAtOnce)
          print(*shared, (done + thread * kPixels / kThreads) % kPixels, kAtOnce, byThreads[thread]);
      });
  }
  EXPECT_THAT(byThreads, Each(together));
}

// A file can be right by its digest and tell something else than this program keeps.
TEST_F(TablesOfManyInks, TakeOnlyWhatTheyHaveTold) {
  constexpr int kPixels = 50;
  Bytes page(kInks * kPixels);
  std::ranges::generate(page, [random = std::mt19937(1)]() mutable { return std::uint8_t(random()); });
  const auto print = [&](const GrowingTable& table) {
    Bytes printed(kPrinted * kPixels);
    const auto in = PlanesOf<const std::uint8_t>(page.data(), kInks);
    const auto out = PlanesOf(printed.data(), kPrinted);
    EXPECT_TRUE(
        table.Convert({.in = in, .inStep = kInks, .out = out, .outStep = kPrinted, .count = kPixels}));
    return printed;
  };
  const auto table = MakeTable();
  const Bytes printed = print(*table);
  const std::string told = table->TellGrowth().value();
  // The cases below change the first, second and last point, which must be different ones.
  ASSERT_GT(told.size(), 2 * kBytesOfPoint);

  const auto next = MakeTable();
  const auto with = [&](std::size_t at, std::uint32_t number) {
    std::string damaged = told;
    std::memcpy(&damaged[at], &number, sizeof number);
    return damaged;
  };
  // The number of the second point, at the start of its 11 bytes. Written over the first one it
  // gives a duplicate, and one more than it makes the first point come after the second.
  std::uint32_t second = 0;
  std::memcpy(&second, &told[kBytesOfPoint], sizeof second);
  // Points halfway between two count as well, so an input has 2 * 16 - 1 = 31 places and four
  // inputs have 31^4 = 923521. Numbers start at 0, which makes this the first one behind the
  // table.
  constexpr std::uint32_t kOnInput = 2 * kPoints - 1, kAll = kOnInput * kOnInput * kOnInput * kOnInput;
  const std::pair<const char*, std::string> cases[]{
      {"nothing", ""},
      {"cut", told.substr(0, told.size() - 1)},
      {"longer", told + '\0'},
      {"a point twice", with(0, second)},
      {"points in another order", with(0, second + 1)},
      {"a point behind the last one", with(told.size() - kBytesOfPoint, kAll)},
  };
  // All cases go to the same table, so anything kept from a refused one would show in the checks
  // that follow.
  for (const auto& [what, damaged] : cases) EXPECT_FALSE(next->Take(damaged)) << what;
  EXPECT_FALSE(next->TellGrowth()) << "nothing was taken";
  EXPECT_TRUE(next->Take(told));
  EXPECT_EQ(print(*next), printed);
  // The points it took were enough for the whole page. Had it calculated one itself, there would
  // be growth to tell.
  EXPECT_FALSE(next->TellGrowth()) << "nothing was made";
}

}  // namespace
