/*
 * Ink limitations leave their own module here and become part of device links, strategies and
 * presses made from charts. Links must convert as the limitation did, survive its change and being
 * stored, and use the order of inks of the press they print on. Strategies that rebuild a link
 * from its processes must say that the limitation is lost. The last test runs the other way: it
 * finds the press behind a chart that was printed through a limitation.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "cgats/table_patch.h"
#include "library/tlibrary.h"
#include "measured/press_of_charts.h"
#include "platform/colour/tcgats.h"
#include "process/tproc.h"
#include "support/charts.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/inklimit.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_jobs.h"

namespace {

using QorInkLimit::Step;

TEST(InkLimitLink, ConvertsAsTheInkLimitationDidWhenItWasMade) {
  constexpr int kInks = 4, kColours = 20'000;
  const auto library = TQor_Init(SampleLibrary().string());
  auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  const char* const press = "ISOCoated_v2_eci.icc";
  TQorIL_SetLogCallBacks(nullptr, [](const char*) {});
  // A link can only be made once the first step has its values.
  EXPECT_FALSE(TQorIL_InkLimitToProcLink(limit, press, press)) << "before the first step";

  ASSERT_EQ(TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {90, 95, 100, 95}), 0);
  ASSERT_EQ(TQorIL_SetValuesFromVisual(limit, Step::TotalInk, {300}), 0);
  // The target is no press with these inks, so there is nothing to limit.
  EXPECT_FALSE(TQorIL_InkLimitToProcLink(limit, press, "srgb.icc"));
  EXPECT_FALSE(TQorIL_InkLimitToProcLink(limit, "unknown", press));
  const auto link = TQorIL_InkLimitToProcLink(limit, press, "Uncoated press.icc");
  ASSERT_TRUE(link);

  std::mt19937 random(1);
  std::vector<std::uint8_t> colours(kInks * kColours), direct(colours.size()), linked(colours.size());
  for (auto& byte : colours) byte = static_cast<std::uint8_t>(random());
  // One pointer for each ink into interleaved pixels, so the step is the number of inks.
  const std::uint8_t* const in[] = {&colours[0], &colours[1], &colours[2], &colours[3]};
  std::uint8_t* const out[] = {&direct[0], &direct[1], &direct[2], &direct[3]};
  ASSERT_EQ(TQorIL_InkLimitInitConvert(limit, 0, 255, 0, 255, 0, nullptr, 0), 0);  // as links have it
  ASSERT_EQ(TQorIL_InkLimitConvert(limit, in, kInks, out, kInks, kColours), 0);

  // The limitation is emptied and released before the link converts, so the link must have values
  // of its own.
  ASSERT_EQ(TQorIL_InkLimitRevert(limit, Step::None), 0);
  limit.reset();
  ASSERT_EQ(TQor_ProcLinkConvertAligned(link, colours.data(), kInks, linked.data(), kInks, kColours), 0);
  double sum = 0;
  // Bytes are subtracted as int, so negative differences are kept. The mean over 80,000 bytes may
  // be at most 1.5 of 255 levels.
  for (std::size_t i = 0; i < direct.size(); ++i) sum += std::abs(direct[i] - linked[i]);
  EXPECT_LT(sum / static_cast<double>(direct.size()), 1.5);
  TQorIL_SetLogCallBacks(nullptr, nullptr);
}

TEST(InkLimitLink, LimitsTheInksOfAPressInAnyOrderAndIsStored) {
  // This press has violet, green, orange in the last places, while the ink set of the limitation
  // ends in orange, green, violet.
  constexpr std::string_view kInks = "cmykvgo";
  const SampleCopy sample;
  const auto library = TQor_Init(sample.root.string());
  const TCgats chart(Measure(Press(kInks), ExtendedChart(kInks)));
  const auto press = MakePressOfCharts(library->Get(), {.tables = {&chart}}, nullptr, nullptr);
  ASSERT_TRUE(press);
  // The link below asks for the press by name, so it has to be stored first.
  ASSERT_EQ(press->Save("Violet first", false), 0);

  const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYKOGV);
  ASSERT_EQ(TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {100, 100, 100, 100, 60, 100, 100}), 0);
  const auto link = TQorIL_InkLimitToProcLink(limit, "Seven inks.icc", "Violet first");
  ASSERT_TRUE(link);
  ASSERT_EQ(TQor_ProcLinkSetName(link, "Limited"), 0);
  ASSERT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);

  // A library opened anew on the same folder can know the link only from what was saved.
  const auto restarted = TQor_Init(sample.root.string(), "", nullptr, false, true);
  const auto stored = TQor_ProcLinkDBNew(restarted, "dorvu", "Limited", 0, 255, 0, 255);
  ASSERT_TRUE(stored);
  // Solid orange is in the fifth place as the source has it, and must come out in the seventh,
  // limited to 255 * 0.6 = 153. Limits applied by place instead of by ink would hit another one.
  const std::vector<std::uint8_t> orange{0, 0, 0, 0, 255, 0, 0};
  std::vector<std::uint8_t> printed(orange.size());
  for (const auto& way : {link, stored}) {
    ASSERT_EQ(TQor_ProcLinkConvertAligned(way, orange.data(), 7, printed.data(), 7, 1), 0);
    EXPECT_THAT(printed, testing::ElementsAre(0, 0, 0, 0, 0, 0, 153));
  }
}

// They take the processes of a link, and what it does beside would be lost without a word.
TEST(InkLimitLink, IsToldWhereStrategiesMakeLinksOfTheirOwn) {
  using TQor::ColTransfType;
  const SampleCopy sample;
  const auto library = TQor_Init(sample.root.string());
  const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  ASSERT_EQ(TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {100, 60, 100, 100}), 0);
  const auto link = TQorIL_InkLimitToProcLink(limit, "Uncoated press.icc", "Uncoated press.icc");
  ASSERT_TRUE(link);
  ASSERT_EQ(TQor_ProcLinkSetName(link, "Limited"), 0);
  ASSERT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);

  const std::vector<std::uint8_t> magenta{0, 255, 0, 0};
  for (const auto type :
       {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof}) {
    // Taking the messages also empties them, so those of the round before cannot be mistaken for
    // new ones.
    TQor_TakeMessages();
    const auto strategy = TQor_ColTransfNew(library, type, "dorvu", "Limited", {});
    ASSERT_TRUE(strategy);
    // The classic strategy uses the stored link itself, so magenta is limited to 255 * 0.6 = 153
    // and no message is due. The other three print the full 255 and must say so.
    const bool keepsLink = type == ColTransfType::Classic;
    EXPECT_EQ(TQor_TakeMessages().find("an ink limitation") == std::string::npos, keepsLink);
    std::vector<std::uint8_t> printed(magenta.size());
    ASSERT_EQ(
        TQor_ColTransfInitConvert(strategy, TQor_ProcGetInks(TQor_ProcDBNew(library, "Uncoated press.icc"))),
        0);
    ASSERT_EQ(TQor_ColTransfConvertAligned(strategy, magenta.data(), printed.data(), 1), 0);
    TQor_ColTransfEndConvert(strategy);
    EXPECT_EQ(printed[1], keepsLink ? 153 : 255) << static_cast<int>(type);
    // Without a link there are no processes, either.
    EXPECT_EQ(TQor_ColTransfNew(library, type, "dorvu", "Lost", {}) != nullptr, keepsLink);
    // The message has to name the link that was not found, whether or not a strategy came back.
    EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("Lost"));
  }
}

// As an inkjet press is set up: limits first, and then the chart through them, with its columns in any order.
TEST(PrintedInks, MakeAPressOfAChartThatWasLimited) {
  constexpr std::string_view kInks = "kymc";
  const SampleCopy sample;
  const auto library = TQor_Init(sample.root.string());
  const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  ASSERT_EQ(TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {70, 65, 80, 60}), 0);
  // The single limits add up to 275, so the total of 160 still takes away a good part of the
  // darkest patches.
  ASSERT_EQ(TQorIL_SetValuesFromVisual(limit, Step::TotalInk, {160}), 0);
  ASSERT_EQ(TQorIL_InkLimitSave(limit, "Inkjet"), 0);

  // Plays the part of the printer: the press gets the limited inks, but the sheet lists the values
  // before limiting, as a chart measured in practice does. The limitation expects cyan first and
  // the press black first, so each patch is turned round for the conversion and back again.
  const auto measure = [&](const Patches& patches, Scatter::Amount scatter) {
    Patches printed = patches;
    for (auto& patch : printed) {
      std::ranges::reverse(patch);
      TQorIL_InkLimitConvertSample(limit, patch.data(), patch.data(), 0, 100, 0, 100, -1);
      std::ranges::reverse(patch);
    }
    auto sheet = Measure(Press(kInks, {.gain = 0.15}), printed, {.scatter = scatter});
    sheet.device = patches;
    sheet.inks = kInks;
    return sheet;
  };
  auto chart = measure(FullGrid(4, {0, 20, 40, 70, 100}), Scatter::usual);
  const TCgats wanted(measure(AnyPatches(kInks, 300), Scatter::none));
  std::string error;
  // The table is built anew in each call, because the chart is replaced and shuffled further down.
  const auto make = [&](const char* inkLimitation) {
    const TCgats table(chart);
    return MakePressOfCharts(library->Get(), {.tables = {&table}, .info = {.inklimit = inkLimitation}},
                             nullptr, &error);
  };
  // The mean distance in Lab between the press that was made and patches measured without scatter.
  // If no press could be made, 100 stands for a miss beyond any limit used here.
  const auto miss = [&](const char* inkLimitation) {
    const auto press = make(inkLimitation);
    if (!press) return 100.0;
    double sum = 0;
    for (int row = 0; row < wanted.GetNrSamples(); ++row) {
      std::array<double, 3> lab;
      press->ToLab(GetDeviceOfRow(wanted, row), lab, {.intent = TQor::RenderingIntent::Absolute});
      sum += std::hypot(lab[0] - wanted.GetLab(row)[0], lab[1] - wanted.GetLab(row)[1],
                        lab[2] - wanted.GetLab(row)[2]);
    }
    return sum / wanted.GetNrSamples();
  };
  EXPECT_LT(miss("Inkjet"), 1);
  EXPECT_THAT(error, testing::IsEmpty());

  // This time the chart is printed without the limitation, and naming one all the same must give
  // exactly the press that comes out without a name.
  chart = Measure(Press(kInks), chart.device, {.scatter = Scatter::usual});
  chart.inks = kInks;
  EXPECT_EQ(miss("Inkjet"), miss("")) << "a wrong name does no harm";

  // Shuffled colours no longer belong to their inks, so no press fits. The error suggests naming
  // an ink limitation only if none was named.
  std::ranges::shuffle(chart.lab, std::mt19937(1));
  EXPECT_FALSE(make(""));
  EXPECT_THAT(error, testing::HasSubstr("ProcInfo::inklimit"));
  EXPECT_FALSE(make("Inkjet"));
  EXPECT_THAT(error, testing::Not(testing::HasSubstr("ProcInfo::inklimit")));
}

}  // namespace
