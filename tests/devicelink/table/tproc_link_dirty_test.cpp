/*
 * Converts pages of process and spot inks to a press with four inks and compares the bytes with
 * other ways to the same result: links of a single ink, colours calculated one by one, or the same
 * pixels in another order, in place or after a stop. MakeLink() builds the source process from a
 * list of inks, and Convert() runs a whole page through a link. Tests that depend on what a link
 * has done before make their own TProcLinkDirty from the parameters of a finished link, so that
 * each starts afresh.
 */
#include "devicelink/table/tproc_link_dirty.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <numeric>
#include <random>
#include <stop_token>
#include <thread>

#include "devicelink/limits/clean_colors_settings.h"
#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tbackground.h"
#include "library/tlibrary.h"
#include "platform/numeric/every_target.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

using testing::Each;
using testing::ElementsAreArray;
using TQor::RenderingIntent;
using Inks = std::vector<std::shared_ptr<TInk>>;
using Bytes = std::vector<std::uint8_t>;

// Four process inks and two spot inks to a press with the first four.
struct CompositeLinks : testing::Test {
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();
  const std::shared_ptr<TInkDatabase> database = library->GetInkDatabase();

  // Some tests put another ink at index 4 before they make a link. The initialiser uses the
  // database, which therefore has to stand above it.
  Inks inks = MakeInks({{"process", "Cyan"},
                        {"process", "Magenta"},
                        {"process", "Yellow"},
                        {"process", "Black"},
                        {"ClassicColors", "Orange"},
                        {"ClassicColors", "Green"}});

  Inks MakeInks(const std::vector<TQor::InkInfo>& infos) const {
    Inks made;
    for (const auto& info : infos) made.push_back(database->NewInkByInfo(info));
    return made;
  }

  // kInk is the place of black in the list: 3 for the six inks of the fixture, and -1 for a list
  // without black.
  std::shared_ptr<TProcLink> MakeLink(const Inks& printed, int kInk, const TQor::ProcLinkPar& request = {},
                                      std::shared_ptr<const TWFC> background = {}) const {
    const auto processes = library->GetProcFac();
    return library->GetProcLinkFac()->MakeProcLink(
        "dorvu",
        processes->MakeProc(
            {.inks = printed, .kInk = kInk, .name = "spots", .background = std::move(background)}),
        processes->MakeProc("Uncoated press.icc"), request);
  }
};

Bytes Convert(TProcLink& link, const Bytes& pixels) {
  const int sourceInks = link.GetProcLinkPar().source->GetNrInks();
  // Four printed inks are taken for granted here: 600 pixels of six inks are 3600 bytes and give
  // 2400. A press with another number of inks can't be used with this function.
  Bytes printed(pixels.size() / sourceInks * 4);
  EXPECT_EQ(link.ConvertAligned(pixels.data(), sourceInks, printed.data(), 4, printed.size() / 4), 0);
  return printed;
}

// Most inks of a pixel are missing. The first pixel is bare.
Bytes RandomPixels(std::size_t count, int inks) {
  // The seed is fixed, so each call with the same number of inks gives the same pixels, and a
  // shorter page is the beginning of a longer one.
  std::mt19937 random(1);
  Bytes pixels(count * inks);
  // Of 768 remainders 256 are kept, which leaves about one ink in three.
  for (std::size_t i = inks; i < pixels.size(); ++i)
    if (const auto value = random() % 768; value < 256) pixels[i] = static_cast<std::uint8_t>(value);
  return pixels;
}

TEST_F(CompositeLinks, PrintInksAloneAsTheirOwnLinksDo) {
  const auto link = MakeLink(inks, 3), ofSpot = MakeLink({inks[4]}, -1);
  Bytes tints(256), pixels(256 * 6);
  // Tint i goes to ink 4 of pixel i on the full page and to the lone ink of the other link, so
  // both pages can be compared byte by byte.
  for (int i = 0; i < 256; ++i) tints[i] = pixels[6 * i + 4] = static_cast<std::uint8_t>(i);
  const Bytes printed = Convert(*link, pixels);
  EXPECT_THAT(std::span(printed).first(4), Each(0));
  const Bytes alone = Convert(*ofSpot, tints);
  for (std::size_t i = 0; i < alone.size(); ++i) EXPECT_NEAR(printed[i], alone[i], 2) << i;
}

// Also by the absolute intent, which prints the colour of the ground once. Inks on white paper are then
// lighter than that of the press.
TEST_F(CompositeLinks, PrintInksOverEachOther) {
  const auto ground = database->NewColorInk("lab", std::vector{80.0, 3.0, 12.0}, 0);
  const auto onGround = std::make_shared<TWFC>(std::make_shared<TBackground>(ground));
  const auto cleanCyan = std::make_shared<TCleanColorsSettings>();
  cleanCyan->AddPrimary(0);
  Inks hiding = inks;
  // The last number is 0 for the ground, 0.5 for this ink that hides in part, and 1 for the opaque
  // inks in the tests below.
  hiding[4] = database->NewColorInk("lab", std::vector{70.0, 20.0, 30.0}, 0.5);
  const struct {
    std::string_view what;
    // A reference to inks or hiding, both of which outlive the array.
    const Inks& inks;
    TQor::ProcLinkPar request{.useB2A = false};
    std::shared_ptr<const TWFC> ground{};
  } cases[] = {
      {"relative", inks, {.useB2A = false}, onGround},
      {"absolute", inks, {.intent = RenderingIntent::Absolute, .useB2A = false}, onGround},
      {"absolute, on white", inks, {.intent = RenderingIntent::Absolute, .useB2A = false}},
      {"as much black", inks, {.blackMap = TQor::BlackGeneration::SameAmount, .useB2A = false}, onGround},
      {"black apart", inks, {.blackMap = TQor::BlackGeneration::Black, .useB2A = false}, onGround},
      {"clean cyan", inks, {.useB2A = false, .cleanColors = cleanCyan}, onGround},
      {"an ink that hides", hiding, {.useB2A = false}, onGround},
  };
  constexpr int kPixels = 600;
  const Bytes pixels = RandomPixels(kPixels, 6);
  // Within the loop, ground is the background of the case and hides the ink of that name above. It
  // is null for the case on white.
  for (const auto& [what, printedInks, request, ground] : cases) {
    const auto link = MakeLink(printedInks, 3, request, ground);
    ASSERT_TRUE(link) << what;
    const Bytes printed = Convert(*link, pixels);
    std::vector<double> differences;
    for (int i = 0; i < kPixels; ++i) {
      std::array<double, 6> source;
      std::array<double, 4> composite, exact;
      std::array<double, 3> lab, expected;
      // Device values run the other way from these bytes: 1 is no ink and 0 is solid, so byte 51
      // becomes 1 - 0.2 = 0.8.
      for (int ink = 0; ink < 6; ++ink) source[ink] = 1 - pixels[6 * i + ink] / 255.0;
      for (int ink = 0; ink < 4; ++ink) composite[ink] = 1 - printed[4 * i + ink] / 255.0;
      // The same source colour without the rounding to bytes. Both sets of inks then go through
      // the same destination, so that what is compared is the printed colour and not the inks,
      // which may differ for one colour.
      ASSERT_EQ(link->CalculateSamples(source, exact), 0);
      const auto& destination = link->GetProcLinkPar().destination;
      ASSERT_EQ(destination->ToLab(composite, lab, {}), 0);
      ASSERT_EQ(destination->ToLab(exact, expected, {}), 0);
      differences.push_back(std::hypot(lab[0] - expected[0], lab[1] - expected[1], lab[2] - expected[2]));
    }
    // Has to be read before the sort below, while the first difference is still that of the bare
    // pixel.
    EXPECT_LT(differences.front(), 0.5) << what;  // of the ground
    EXPECT_LT(std::reduce(differences.begin(), differences.end()) / kPixels, 0.5) << what;
    std::ranges::sort(differences);
    // Index 600 * 99 / 100 = 594 of the sorted differences leaves five pixels behind it that may
    // be further off.
    EXPECT_LT(differences[kPixels * 99 / 100], 4) << what;
  }
}

TEST_F(CompositeLinks, LetOpaqueInksCoverWhatWasPrintedBefore) {
  inks[4] = database->NewColorInk("lab", std::vector{70.0, 20.0, 30.0}, 1);
  const TQor::ProcLinkPar request{.inNoInk = 255, .inSolid = 0, .outNoInk = 255, .outSolid = 0};
  const auto link = MakeLink(inks, 3, request), ofSpot = MakeLink({inks[4]}, -1, request);
  Bytes pixels = RandomPixels(200, 6), expected;
  // One solid pixel of the opaque ink alone, as 0 is solid in this request. Its four bytes are
  // expected for each pixel of the page.
  const Bytes covered = Convert(*ofSpot, {0});
  for (std::size_t i = 0; i < pixels.size(); i += 6) {
    pixels[i + 4] = 0;
    // This ink is printed after the opaque one and would show on top of it, so it has to be
    // absent, while the four inks below keep their random amounts.
    pixels[i + 5] = 255;
    expected.insert(expected.end(), covered.begin(), covered.end());
  }
  const Bytes printed = Convert(*link, pixels);
  for (std::size_t i = 0; i < printed.size(); ++i) EXPECT_NEAR(printed[i], expected[i], 1) << i;
}

TEST_F(CompositeLinks, TakeBytesBeyondNoInkAndSolidForThese) {
  inks[4] = database->NewColorInk("lab", std::vector{70.0, 20.0, 30.0}, 1);
  const auto link = MakeLink(inks, 3, {.inNoInk = 240, .inSolid = 20});
  // Two pixels of six bytes. 255, 250 and 241 lie beyond no ink and count as 240; 0 lies beyond
  // solid and counts as 20.
  const Bytes within{20, 240, 240, 240, 240, 240, 20, 240, 240, 240, 20, 240},
      beyond{20, 240, 240, 240, 255, 250, 20, 240, 240, 240, 0, 241};
  EXPECT_EQ(Convert(*link, beyond), Convert(*link, within));
}

TEST_F(CompositeLinks, KeepAllGroupsTogetherToTheMostInkThatIsAllowed) {
  for (const auto& [noInk, solid] : {std::pair(0, 255), {255, 0}}) {
    const auto link = MakeLink(inks, 3, {.outNoInk = noInk, .outSolid = solid, .maxCoverage = 240});
    const Bytes printed = Convert(*link, RandomPixels(5000, 6));
    int most = 0;
    // The distance from four bytes without ink is the coverage in either encoding. If 255 is no
    // ink, bytes that add up to 408 give |408 - 1020| = 612.
    for (std::size_t i = 0; i < printed.size(); i += 4)
      most = std::max(most, std::abs(std::accumulate(&printed[i], &printed[i] + 4, 0) - 4 * noInk));
    // The limit is 2.4 * 255 = 612. It must be reached as well as kept, so a link that prints too
    // little fails here too.
    EXPECT_NEAR(most, 2.4 * 255, 3);
  }
}

TEST_F(CompositeLinks, GiveTheSameBytesOnEveryTargetHoweverAnImageIsCut) {
  const auto link = MakeLink(inks, 3);
  constexpr std::size_t kPixels = 50'000;
  const Bytes pixels = RandomPixels(kPixels, 6);
  const Bytes printed = Convert(*link, pixels);

  Bytes onOneThread = pixels;  // converted in place
  std::vector<const std::uint8_t*> in;
  std::vector<std::uint8_t*> out;
  for (int ink = 0; ink < 6; ++ink) in.push_back(&onOneThread[ink]);
  for (int ink = 0; ink < 4; ++ink) out.push_back(&onOneThread[ink]);
  const auto converter = link->GetConverter();
  // Both steps are 6, so pixel i is written over the first four bytes of its own source and never
  // over one that is still to be read. The last two bytes keep the source.
  ASSERT_EQ(converter->Convert({.in = in, .inStep = 6, .out = out, .outStep = 6, .count = kPixels}), 0);
  for (std::size_t i = 0; i < kPixels; ++i)
    ASSERT_THAT(std::span(&onOneThread[6 * i], 4), ElementsAreArray(&printed[4 * i], 4)) << i;
  // The bytes have to be equal and not just near: a page may be cut differently or converted on
  // another machine from one time to the next.
  OnEveryTarget([&] { EXPECT_TRUE(Convert(*link, pixels) == printed); });
}

// Tables grow with what pages need: first each ink alone, then those of pairs that meet.
TEST_F(CompositeLinks, PrintTheSameWhateverTheyPrintedBefore) {
  const Inks spots = MakeInks({{"ClassicColors", "Orange"},
                               {"ClassicColors", "Green"},
                               {"ClassicColors", "Red"},
                               {"ClassicColors", "Blue"}});
  constexpr std::size_t kPixels = 3000;
  std::mt19937 random(2);
  Bytes apart(4 * kPixels), together = RandomPixels(kPixels, 4);
  // One ink for each pixel. Below 1000 it changes every 20 pixels, so pixel 45 has ink 45 / 20 % 4
  // = 2; from there it changes every 500, so pixel 1500 has ink 3.
  for (std::size_t i = 0; i < kPixels; ++i)  // stripes, then parts of their own
    apart[4 * i + (i < 1000 ? i / 20 % 4 : i / 500 % 4)] = static_cast<std::uint8_t>(random());
  const TProcLinkPar par = MakeLink(spots, -1)->GetProcLinkPar();
  // Two links with equal parameters but separate histories: one prints the single inks first, the
  // other the mixtures. Each then gets the page of the other.
  const auto first = std::make_shared<TProcLinkDirty>(par), second = std::make_shared<TProcLinkDirty>(par);
  const Bytes printedApart = Convert(*first, apart), printedTogether = Convert(*second, together);
  EXPECT_TRUE(Convert(*first, together) == printedTogether);
  EXPECT_TRUE(Convert(*second, apart) == printedApart);
  for (std::size_t i = 0; i < kPixels; i += 100) {
    const auto* const pixel = &apart[4 * i];
    // A page of a single pixel has to give the same bytes as that pixel amid 3000.
    const Bytes alone = Convert(*first, Bytes(pixel, pixel + 4));
    EXPECT_THAT(std::span(&printedApart[4 * i], 4), ElementsAreArray(alone)) << i;
  }
}

TEST_F(CompositeLinks, PrintTheSameAfterJobsThatEndedEarly) {
  constexpr std::size_t kPixels = 3000;
  const TProcLinkPar par = MakeLink(inks, 3)->GetProcLinkPar();
  const Bytes pixels = RandomPixels(kPixels, 6);
  const auto link = std::make_shared<TProcLinkDirty>(par);
  const auto converter = link->GetConverter();
  Bytes printed(4 * kPixels);
  // The pauses double so that stops fall at different stages of the work, perhaps before it begins
  // or after its end. What a stopped job returns or prints isn't looked at; what counts is the
  // state it leaves in the link.
  for (const int milliseconds : {0, 1, 2, 4, 8, 16}) {
    std::stop_source job;
    const std::stop_token end = job.get_token();
    // Declared after the source of the stop, so the thread is joined before that source goes, and
    // before the next round begins.
    const std::jthread ending([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
      job.request_stop();
    });
    ConvertPixels(*converter, {.in = PlanesOf(pixels.data(), 6),
                               .inStep = 6,
                               .out = PlanesOf(printed.data(), 4),
                               .outStep = 4,
                               .count = kPixels,
                               .end = &end});
  }
  // The link with the stopped jobs behind it is compared with one that has never printed.
  EXPECT_TRUE(Convert(*link, pixels) == Convert(*std::make_shared<TProcLinkDirty>(par), pixels));
}

TEST_F(CompositeLinks, LetHostsStopThem) {
  const auto link = MakeLink(inks, 3);
  TProcLink* told = nullptr;
  {
    // Listens as long as the block lasts. The second call below therefore runs without it and can
    // finish.
    const TProcLink::Listening listening(*link, [&](TProcLink* working, int, int) {
      told = working;
      return 1;
    });
    EXPECT_EQ(link->MakeAcceleration(), -1);
  }
  EXPECT_EQ(told, link.get());
  // A stop isn't final: the same link can still build what was broken off.
  EXPECT_EQ(link->MakeAcceleration(), 0);
}

// They print solid orange 27 off, and half of it much less.
TEST_F(CompositeLinks, KeepToFourInksWithinTheTolerance) {
  constexpr int kPrinted = 7;
  const auto processes = library->GetProcFac();
  const auto link = library->GetProcLinkFac()->MakeProcLink(
      "dorvu", processes->MakeProc({.inks = inks, .kInk = 3, .name = "spots"}),
      processes->MakeProc("CMYKOGV_ClassicColors"),
      {.cmykPolicy = TQor::CmykPolicy::WithinTolerance, .tolerance = 15});
  ASSERT_TRUE(link);
  // Alone, and with traces of others.
  for (const std::uint8_t trace : {0, 20})
    for (const std::uint8_t orange : {255, 130}) {
      const Bytes pixel{0, trace, 0, 0, orange, trace};
      std::array<std::uint8_t, kPrinted> printed;
      ASSERT_EQ(link->ConvertAligned(pixel.data(), 6, printed.data(), kPrinted, 1), 0);
      // Index 4 is the orange of the press. Solid orange would be off by more than 15 without it
      // and needs it; byte 130 stays within the tolerance with the first four.
      EXPECT_EQ(printed[4] > 0, orange == 255) << testing::PrintToString(pixel);
    }
}

// Inks that lie on one another in the same order, as part of several lists.
TEST_F(CompositeLinks, PrintPixelsByTheirOwnInksAlone) {
  const std::string_view all = "cmykogvr";
  const Inks known = MakeInks({{"process", "Cyan"},
                               {"process", "Magenta"},
                               {"process", "Yellow"},
                               {"process", "Black"},
                               {"ClassicColors", "Orange"},
                               {"ClassicColors", "Green"},
                               {"ClassicColors", "Violet"},
                               {"ClassicColors", "Red"}});
  library->GetProcFac()->DisableDBSearch(true);
  constexpr std::size_t kPixels = 150;
  const Bytes pixels = RandomPixels(kPixels, 6);
  std::vector<Bytes> printed;
  // Each list keeps c, m, y, k, o and g in this order and differs in where v and r stand between
  // them, or whether they are there at all.
  for (const std::string_view list : {"cmykog", "vcmykrog", "cvmrykog"}) {
    Inks listed;
    for (const char letter : list) listed.push_back(known[all.find(letter)]);
    Bytes ofList(kPixels * list.size());
    // Bytes are moved by letter. In "vcmykrog", byte 9 belongs to pixel 1 and letter c, so it
    // takes byte 1 * 6 + 0 of the page. The inks v and r are at index 6 and 7 of all and stay at
    // 0.
    for (std::size_t i = 0; i < ofList.size(); ++i)
      if (const std::size_t ink = all.find(list[i % list.size()]); ink < 6)
        ofList[i] = pixels[i / list.size() * 6 + ink];
    // Black moves with the list: its index is 3, then 4, then 5.
    printed.push_back(Convert(*MakeLink(listed, static_cast<int>(list.find('k'))), ofList));
    for (std::size_t i = 0; i < printed[0].size(); ++i)
      ASSERT_NEAR(printed.back()[i], printed[0][i], 1) << list << " pixel " << i / 4;
  }
}

}  // namespace
