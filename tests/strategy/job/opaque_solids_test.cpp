/*
 * Checks which percents FindOpaqueSolid gives for the solid of an opaque ink, by the source it is
 * asked to use: custom values, a conversion table or the smallest colour difference. Each test
 * sets up a strategy, makes an output space for the ink from it and passes both on, with a mask of
 * the channels that may print. Strategies and tables count the other way round than solids do: 1.0
 * is no ink and 0.0 is full ink, so a value v becomes 100 - 100 * v percent.
 */
#include "strategy/job/opaque_solids.h"

#include <gmock/gmock.h>

#include "strategy/strategies.h"

using testing::DoubleNear;
using testing::Pointwise;

namespace {

using By = OpaqueInkSource::By;
using Percents = std::vector<double>;

TEST(OpaqueSolids, PrintCustomValuesInAllTheirChannels) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  const TQor::InkInfo red("ClassicColors", "Red"), green("ClassicColors", "Green");
  strategy->AddExtraOutputInk(red);
  // Red takes the place after the four process inks, so the custom values below have five entries.
  ASSERT_EQ(strategy->AddExtraOutputInkToCustomValues(0), 4);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = green, .values = std::array{-0.3, 0.8, 1.0, 0.0, 0.4}},
                                 TQor::ColTransfInkOption::CustomValues),
            0);

  const InkHandle ink = library.Ink("ClassicColors", "Green");
  const auto output = strategy->MakeOutputSpace(std::array{ink});
  ASSERT_TRUE(output);
  const auto all = FindOpaqueSolid(*strategy, {By::customValues, ink}, *output, {});
  ASSERT_TRUE(all);
  // The first value, -0.3, is 30 percent beyond full ink: its channel stops at 100 and the surplus
  // comes last, as a sixth entry. Red's 0.4 gives the 60 before it.
  EXPECT_THAT(*all, Pointwise(DoubleNear(1e-9), {100, 20, 0, 100, 60, 30}));
  const auto beside =
      FindOpaqueSolid(*strategy, {.by = By::customValues, .ink = ink, .onlyExtraInks = true}, *output, {});
  ASSERT_TRUE(beside);
  // The process channels are emptied, while the extra ink and the surplus stay.
  EXPECT_THAT(*beside, Pointwise(DoubleNear(1e-9), {0, 0, 0, 0, 60, 30}));
}

TEST(OpaqueSolids, TakeTheValuesOfATableForTheInksThatAreFree) {
  const StrategyLibrary library;
  const auto inks = library.Get()->GetInkDatabase();
  const std::string book = "pms1000c", table = inks->GetConversionTables(book, TQor::InkSet::CMYK).at(0).name;
  const InkHandle ink = inks->GetBook(book)->GetInks().at(0);
  Percents percents = inks->GetConversionTableValues(table, book, ink->GetName()).value();
  // From the table's scale, where 1 is no ink, to percents of ink.
  for (double& value : percents) value = 100 - 100 * value;
  const double c = percents[0], m = percents[1], y = percents[2], k = percents[3];

  struct {
    const char* destination;
    std::vector<bool> inkMask;
    Percents solid;
  } const cases[] = {{kUncoated, {}, {c, m, y, k}},
                     {kSevenInks, {}, {c, m, y, k, 0, 0, 0}},
                     {kSevenInks, {true, false, true, true, false, true, false}, {c, 0, m, y, 0, k, 0}}};
  for (const auto& [destination, inkMask, solid] : cases) {
    const auto strategy = library.New(kCoated, destination);
    const auto output = strategy->MakeOutputSpace(std::array{ink});
    ASSERT_TRUE(output);
    EXPECT_EQ(FindOpaqueSolid(*strategy, {By::conversionTable, ink, table}, *output, inkMask), solid);
    // Without such a table the ink is converted by its colour.
    const auto byProfile = strategy->OutputProfileConversion(*ink, inkMask);
    // No table has this name, so the result must agree with the conversion by the output profile
    // under the same mask.
    const auto converted =
        FindOpaqueSolid(*strategy, {By::conversionTable, ink, "missing"}, *output, inkMask);
    ASSERT_TRUE(byProfile && converted);
    for (std::size_t channel = 0; channel < converted->size(); ++channel)
      EXPECT_NEAR((*converted)[channel], 100 - 100 * (*byProfile)[channel], 1e-9);
  }
}

// The host's own values, those of a table, and those that a strategy found before it knew of the mask.
TEST(OpaqueSolids, PrintWithTheInksThatMayPrintInTheJob) {
  const StrategyLibrary library;
  const InkHandle green = library.Ink("ClassicColors", "Green"), brick = library.Ink("pms1000c", "Brick");
  const std::string table =
      library.Get()->GetInkDatabase()->GetConversionTables("pms1000c", TQor::InkSet::CMYK).at(0).name;
  // Bars the second channel only.
  const std::vector<bool> inkMask{true, false, true, true};
  const struct {
    const char* what;
    OpaqueInkSource source;
    TQor::ColTransfInkOption option;
    Percents values;
  } cases[] = {{"values of the host",
                {By::customValues, green},
                TQor::ColTransfInkOption::CustomValues,
                {1.0, 0.6, 0.2, 1.0}},
               {"found by colour", {By::customValues, brick}, TQor::ColTransfInkOption::BestMatch, {}},
               {"table", {By::conversionTable, brick, table}, TQor::ColTransfInkOption::Default, {}}};
  for (const auto& [what, source, option, values] : cases) {
    const auto strategy = library.New(kCoated, kUncoated, TQor::ColTransfType::Orlend);
    // The strategy gets its item before any mask is given. For BestMatch, without values, it has
    // to find them itself here.
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = source.ink->GetInkInfo(), .values = values}, option), 0);
    const auto output = strategy->MakeOutputSpace(std::array{source.ink});
    ASSERT_TRUE(output);
    const auto free = FindOpaqueSolid(*strategy, source, *output, {}),
               barred = FindOpaqueSolid(*strategy, source, *output, inkMask);
    ASSERT_TRUE(free && barred) << what;
    // Without this the zero under the mask would prove nothing, as the channel might have been
    // empty anyway.
    EXPECT_GT((*free)[1], 30) << what;
    EXPECT_EQ((*barred)[1], 0) << what;
    EXPECT_GT((*barred)[2], 30) << what;
  }
}

TEST(OpaqueSolids, ComeAsNearToTheColourAsTheInksCan) {
  const StrategyLibrary library;
  const auto processes = library.Get()->GetProcFac();
  // The colour is made from inks of a press, so there is a known answer: 0.3 and 0.6 are 70 and 40
  // percent of the first two inks.
  const InkHandle ink = processes->MakeInkFromProcessValues(kUncoated, std::array{0.3, 0.6, 1.0, 1.0});
  for (const auto match : {TQor::ColTransfMatch::Inks, TQor::ColTransfMatch::Solids}) {
    const auto strategy = library.New();
    strategy->SetInksOrSolidsMatch(match);
    const auto output = strategy->MakeOutputSpace(std::array{ink});
    ASSERT_TRUE(output);
    const auto solid = FindOpaqueSolid(*strategy, {By::smallestDeltaE, ink}, *output, {});
    ASSERT_TRUE(solid);
    EXPECT_THAT(*solid, Pointwise(DoubleNear(1), {70, 40, 0, 0}));
  }
}

}  // namespace
