/*
 * Checks the exported functions for device links: making them from two processes or from a
 * function of the host, printing pixels, storing links and asking the database about them, and
 * refusing bad requests. Tests with the fixture start from their own SampleCopy and a library
 * opened on it, and many take their link from Make, where a request changes single settings.
 * Results are often compared with those of another call, such as doubles with bytes. The last test
 * has no library and pins down the answers to null.
 */
#include <gmock/gmock.h>

#include <cfenv>
#include <cmath>
#include <random>

#include "platform/text/messages.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

using testing::ElementsAre;
using TQor::BlackGeneration;
using TQor::RenderingIntent;

namespace {

constexpr const char *kScreen = "srgb.icc", *kCoated = "ISOCoated_v2_eci.icc",
                     *kUncoated = "Uncoated press.icc";

struct LinkExports : testing::Test {
  std::shared_ptr<TProcLink> Make(const TQor::ProcLinkPar& request = {}) const {
    return TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, kScreen),
                            TQor_ProcDBNew(library, kCoated), request);
  }

  // Has to come before the library, which is opened on the folder of the sample and is destroyed
  // before it.
  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> library = TQor_Init(sample.root.string());
};

}  // namespace

// The same two pixels go through the calls for bytes, planes, words and doubles, with the first
// result as the measure. Screen values count like inks, so 0, 0, 0 is white and prints no ink.
TEST_F(LinkExports, ConvertImages) {
  const auto link = Make({.useB2A = false});
  // White, and a green; the bytes of the host end with one that no ink has.
  const std::array<std::uint8_t, 8> pixels{0, 0, 0, 0, 255, 30, 200, 0};
  std::array<std::uint8_t, 8> printed;
  ASSERT_EQ(TQor_ProcLinkConvertAligned(link, pixels.data(), 4, printed.data(), 4, 2), 0);
  EXPECT_THAT(std::vector(printed.begin(), printed.begin() + 4), ElementsAre(0, 0, 0, 0));

  std::array<std::uint8_t, 8> other;
  // The planes start at the second pixel and the step of -4 leads back to the first. Both pixels
  // are handled from the end, but their bytes still land in the usual places.
  const std::array in{&pixels[4], &pixels[5], &pixels[6]};
  const std::array out{&other[4], &other[5], &other[6], &other[7]};
  EXPECT_EQ(TQor_ProcLinkConvert(link, in.data(), -4, out.data(), -4, 2), 0);
  EXPECT_EQ(other, printed);
  // Copying the bytes keeps the layout of the pixels in memory, whatever the byte order of the
  // machine. The step now counts words, so it is 1 instead of 4.
  std::array<std::uint32_t, 2> words, printedWords;
  std::memcpy(words.data(), pixels.data(), 8);
  EXPECT_EQ(TQor_ProcLinkConvertLong(link, words.data(), 1, printedWords.data(), 1, 2), 0);
  EXPECT_EQ(std::memcmp(printedWords.data(), printed.data(), 8), 0);
  EXPECT_EQ(TQor_ProcLinkMCConvertAsCMYK(link, pixels.data(), 4, other.data(), 4, 2), 1);

  const std::array<double, 6> values{0, 0, 0, 255, 30, 200};
  std::array<double, 8> inks;
  ASSERT_EQ(TQor_ProcLinkConvertAlignedDouble(link, values.data(), 3, inks.data(), 4, 2), 0);
  for (std::size_t i = 0; i < inks.size(); ++i) EXPECT_NEAR(inks[i], printed[i], 3);
  // Without pixels there is nothing to do, which counts as success even with null for both images.
  for (const int count : {0, -1}) {
    EXPECT_EQ(TQor_ProcLinkConvertAligned(link, nullptr, 4, nullptr, 4, count), 0);
    EXPECT_EQ(TQor_ProcLinkConvertAlignedDouble(link, nullptr, 4, nullptr, 4, count), 0);
  }

  const double grey[] = {50, 0, 0};
  double black = -1;
  EXPECT_EQ(TQor_ProcLinkGetK(link, grey, &black), 0);
  EXPECT_GE(black, 0);
  EXPECT_EQ(TQor_ProcLinkMakeAcceleration(link, false), 0);
  EXPECT_EQ(TQor_ProcLinkUnloadAcceleration(link), 0);
}

// Calculations that follow the rounding mode of the calling thread could give other inks. The
// reference is printed with rounding to nearest, and the three other modes must give the same
// bytes.
TEST_F(LinkExports, PrintTheSameHoweverTheThreadOfTheHostRounds) {
  constexpr int kPixels = 1000, kInks = 7;
  std::vector<std::uint8_t> pixels(4 * kPixels);
  std::ranges::generate(pixels, [random = std::mt19937(1)]() mutable { return std::uint8_t(random()); });
  // The mode is set before the library is opened, so that preparing the press and making the link
  // happen under it as well as the printing. It is put back at the end, since it belongs to the
  // thread and would reach later tests.
  const auto print = [&](int mode) {
    std::fesetround(mode);
    // Of its own, as presses are prepared once.
    const auto own = TQor_Init(sample.root.string(), "", nullptr, false, true);
    const auto link = TQor_ProcLinkNew(own, "dorvu", TQor_ProcDBNew(own, kCoated),
                                       TQor_ProcDBNew(own, "CMYKOGV_ClassicColors"), {.reuse = false});
    std::vector<std::uint8_t> printed(kInks * kPixels);
    EXPECT_EQ(TQor_ProcLinkConvertAligned(link, pixels.data(), 4, printed.data(), kInks, kPixels), 0);
    EXPECT_EQ(std::fegetround(), mode) << "is the host's own";
    std::fesetround(FE_TONEAREST);
    return printed;
  };
  const auto usual = print(FE_TONEAREST);
  for (const int mode : {FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO}) EXPECT_TRUE(print(mode) == usual) << mode;
}

// They are those of another picture, and the last one would reach beyond this one.
TEST_F(LinkExports, RefusePixelsWithoutRoomForTheirInks) {
  const auto link = Make();
  const std::array<std::uint8_t, 8> pixels{};
  std::array<std::uint8_t, 8> printed{};
  // Empties the messages, so that the next text holds just the one of the refused call.
  TQor_TakeMessages();
  EXPECT_EQ(TQor_ProcLinkConvertAligned(link, pixels.data(), 2, printed.data(), 4, 2), -1);
  EXPECT_EQ(TQor_TakeMessages(), "Pixels of 3 inks side by side can't come in steps of 2\n");
  // A step of -3 is wide enough for three screen values but not for four inks; its size counts,
  // not its sign.
  EXPECT_EQ(TQor_ProcLinkConvertAligned(link, &pixels[3], -3, &printed[3], -3, 2), -1);
  const std::array in{&pixels[0], &pixels[1], &pixels[2]};
  // With these planes side by side, a step of 3 would put the first ink of pixel 2 at printed[0 +
  // 3], where the fourth ink of pixel 1 belongs.
  const std::array out{&printed[0], &printed[1], &printed[2], &printed[3]};
  EXPECT_EQ(TQor_ProcLinkConvert(link, in.data(), 3, out.data(), 3, 2), -1);
  // One null plane is enough to refuse the call. The message counts from 1, so index 1 is ink 2.
  const std::array withoutOne{&pixels[0], static_cast<const std::uint8_t*>(nullptr), &pixels[2]};
  EXPECT_EQ(TQor_ProcLinkConvert(link, withoutOne.data(), 3, out.data(), 4, 1), -1);
  EXPECT_THAT(TQor_TakeMessages(), testing::EndsWith("Ink 2 of 3 has no plane\n"));
  // Inks that share a plane.
  const std::array grey{&pixels[0], &pixels[0], &pixels[2]};
  // Each output plane has two bytes of its own, 0 and 1, then 2 and 3 and so on, so two pixels
  // with a step of 1 don't overlap.
  const std::array planes{&printed[0], &printed[2], &printed[4], &printed[6]};
  EXPECT_EQ(TQor_ProcLinkConvert(link, grey.data(), 1, planes.data(), 1, 2), 0);
  const std::array<double, 8> values{};
  std::array<double, 8> inks{};
  EXPECT_EQ(TQor_ProcLinkConvertAlignedDouble(link, values.data(), 2, inks.data(), 4, 2), -1);
  // A single pixel has no next one to run into, so a step of 0 is accepted.
  EXPECT_EQ(TQor_ProcLinkConvertAligned(link, pixels.data(), 0, printed.data(), 0, 1), 0);
}

TEST_F(LinkExports, TakeLabOverItsWholeRange) {
  const auto lab = TQor_ProcLabNew(library, 5000);
  // With the same process on both sides the link must give back its input. A detour through bytes
  // would lose the half of 127.5 and miss the tolerance of 1e-6.
  const auto link = TQor_ProcLinkNew(library, "dorvu", lab, lab, {});
  const std::array<double, 3> middle{127.5, 127, 127};
  std::array<double, 3> same;
  ASSERT_EQ(TQor_ProcLinkConvertAlignedDouble(link, middle.data(), 3, same.data(), 3, 1), 0);
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(same[i], middle[i], 1e-6);
}

TEST_F(LinkExports, RefuseRequestsWithoutIntentBlackOrNumbers) {
  // Each request breaks one rule. The first four are refused by the exported function itself and
  // the solids further down, as the start of the message tells. Messages are emptied before each
  // case, so the last one belongs to it.
  const struct {
    TQor::ProcLinkPar request;
    const char* message;
  } cases[] = {{{.intent = RenderingIntent::None}, "TQor_ProcLinkNew : Illegal rendering intent"},
               {{.intent = RenderingIntent{7}}, "TQor_ProcLinkNew : Illegal rendering intent"},
               {{.maxCoverage = -50}, "TQor_ProcLinkNew : Illegal coverage limit"},
               {{.blackMap = BlackGeneration::None}, "TQor_ProcLinkNew : Illegal blackmapping parameter"},
               {{.unified = true, .solids = {{0, NAN, 1, 1}}},
                "TProcLinkFac::MakeProcLink : A value of the solids is no number"}};
  for (const auto& [request, message] : cases) {
    TakeMessages();
    EXPECT_FALSE(Make(request));
    EXPECT_EQ(TakeMessages().back().text, message);
  }
  // The bare number 1 is accepted as an intent too, and the database reports it as Absolute.
  const auto oldAbsolute = Make({.intent = RenderingIntent{1}});
  EXPECT_EQ(TQorDB_ProcLinkGetCMatch(library, "dorvu", TQor_ProcLinkGetName(oldAbsolute)),
            RenderingIntent::Absolute);
  const auto black = TQor_ProcLinkGCRNew(library, "gcr", TQor_ProcDBNew(library, kCoated), {});
  EXPECT_STREQ(TQor_ProcLinkGetSrcName(black), kCoated);
  EXPECT_STREQ(TQor_ProcLinkGetDstName(black), kCoated);
}

// The steps build on what earlier ones left in the database, so their order matters: the link is
// saved as Press, asked about, given another press, copied and at last removed.
TEST_F(LinkExports, StoreLinksAndTellOfThem) {
  const auto link = Make({.blackPointCompensation = true});
  EXPECT_EQ(TQor_ProcLinkSetName(link, "Press"), 0);
  ASSERT_EQ(TQor_ProcLinkSaveInDB(link, 1), 0);
  EXPECT_STREQ(TQor_ProcLinkGetName(link), "Press");
  EXPECT_STREQ(TQor_ProcLinkGetProd(link), "dorvu");
  // Both lookups give the object itself, not a copy. In the list an empty destination and None for
  // black and intent leave these open, so a link with Relative and Separation still matches.
  EXPECT_EQ(TQor_ProcLinkDBNew(library, "dorvu", "Press", 0, 255, 0, 255), link);
  EXPECT_THAT(TQorDB_ProcLinkList(library, "dorvu", kScreen, "", BlackGeneration::None, RenderingIntent::None,
                                  true, nullptr),
              ElementsAre(link));

  const auto ask = [&](auto get) { return get(library, "dorvu", "Press"); };
  EXPECT_EQ(ask(TQorDB_ProcLinkGetIlluminant), "CIE Illuminant D50");
  EXPECT_EQ(ask(TQorDB_ProcLinkGetCMatch), RenderingIntent::Relative);
  EXPECT_EQ(ask(TQorDB_ProcLinkGetBlackMap), BlackGeneration::Separation);
  EXPECT_EQ(ask(TQorDB_ProcLinkGetCMYKPolicy), TQor::CmykPolicy::Always);
  EXPECT_EQ(ask(TQorDB_ProcLinkGetGamutMappingTechnique), TQor::GamutMapping::Default);
  EXPECT_TRUE(ask(TQorDB_ProcLinkGetGCRParam));
  EXPECT_TRUE(ask(TQorDB_ProcLinkGetBlackPointCompensation));
  EXPECT_TRUE(ask(TQorDB_ProcLinkGetUseB2A));
  EXPECT_EQ(ask(TQorDB_ProcLinkGetUCPL), 0);
  EXPECT_EQ(TQorDB_ProcLinkSetUCPL(library, "dorvu", "Press", 1), 0);
  EXPECT_EQ(ask(TQorDB_ProcLinkGetUCPL), 1);
  std::string source, destination;
  EXPECT_EQ(TQorDB_ProcLinkGetProcNames(library, "dorvu", "Press", &source, &destination), 0);
  EXPECT_THAT((std::array{source, destination}), ElementsAre(kScreen, kCoated));

  // Starts as true, so that false shows the call has written it.
  bool failed = true;
  const std::string hash = TQor_ProcLinkGetContentHash(link, failed);
  EXPECT_EQ(hash.size(), 32u);
  EXPECT_FALSE(failed);

  TQor::ProcReferences references;
  EXPECT_TRUE(TQorDB_ProcIsReferenced(library, kScreen, &references));
  EXPECT_THAT(references.procLinks, ElementsAre("Press"));
  EXPECT_THAT(references.products, ElementsAre("dorvu"));
  EXPECT_FALSE(TQorDB_ProcIsReferenced(library, kUncoated, nullptr));
  EXPECT_EQ(TQorDB_ProcLinkGCRParIsReferenced(library, "My black"), 0);

  // By a process of the same content alone.
  ASSERT_EQ(TQorDB_ProcCopy(library, kCoated, "Same press.icc", false), 0);
  const auto replace = [&](const char* press) {
    return TQorDB_ProcLinkReplaceProcesses(library, "dorvu", "Press", TQor_ProcDBNew(library, kScreen),
                                           TQor_ProcDBNew(library, press));
  };
  // The uncoated press is refused. When the copied press is accepted, the link held here changes
  // along, as its destination name and its hash show.
  EXPECT_FALSE(replace(kUncoated));
  EXPECT_TRUE(replace("Same press.icc"));
  EXPECT_STREQ(TQor_ProcLinkGetDstName(link), "Same press.icc");
  EXPECT_NE(TQor_ProcLinkGetContentHash(link, failed), hash) << "it names the processes";
  EXPECT_TRUE(TQorDB_ProcLinkRecalculate(library, "dorvu", "Press"));

  EXPECT_EQ(TQor_ProcLinkDBNewProduct(library, "shop"), 0);
  EXPECT_EQ(TQorDB_ProcLinkCopy(library, "dorvu", "Press", "Other", "shop"), 0);
  testing::internal::CaptureStdout();
  EXPECT_EQ(TQor_DumpProcLinks(library), 0);
  EXPECT_THAT(testing::internal::GetCapturedStdout(),
              testing::HasSubstr("Press\tsrc: srgb.icc\tdst: Same press.icc\n"));
  EXPECT_EQ(TQorDB_ProcLinkRemove(library, "dorvu", "Press"), 0);

  // Each call sets a switch and returns the value from before. The first one turns on the switches
  // for processes and for links, as both then answer true. The last one answers false because the
  // switch for links was just turned off, although the one for processes was left on.
  EXPECT_FALSE(TQor_DisableDBSearch(library, true));
  EXPECT_TRUE(TQor_ProcFacDisableDBSearch(library, true));
  EXPECT_TRUE(TQor_ProcLinkFacDisableDBSearch(library, false));
  EXPECT_FALSE(TQor_DisableDBSearch(library, false));
}

TEST_F(LinkExports, TakeColoursFromAFunctionOfTheHost) {
  const auto like = Make();
  int calls = 0;
  // Colours come and go as parts of one, where 1 is no ink: the 1 for the fourth ink prints as
  // byte 0. Screen byte 10 arrives as 1 - 10 / 255 and, copied unchanged, prints as 10.
  const auto print = [](void* data, void*, const double* screen, double* inks, double*) {
    ++*static_cast<int*>(data);
    std::copy_n(screen, 3, inks);
    inks[3] = 1;
    return 0;
  };
  const auto link =
      TQor_ProcLinkNewUserDefined(like, &calls, print, BlackGeneration::Separation, nullptr, nullptr);
  ASSERT_TRUE(link);
  // The function is asked while the link is made. The count starts again from 0 here and is still
  // 0 further down, which shows that printing, also from a second library, uses stored values.
  const int asked = std::exchange(calls, 0);
  EXPECT_GT(asked, 0);
  EXPECT_EQ(TQor_ProcLinkSetName(link, "Host"), 0);
  EXPECT_EQ(TQor_ProcLinkSaveInDB(link, 1), 0);
  // An ordinary request still gives the ordinary link, although one from a function with the same
  // processes is now stored too.
  EXPECT_EQ(Make(), like);

  const auto again = TQor_Init(sample.root.string(), "", nullptr, false, true);
  for (const auto& stored : {link, TQor_ProcLinkDBNew(again, "dorvu", "Host", 0, 255, 0, 255)}) {
    const std::array<std::uint8_t, 3> screen{10, 200, 30};
    std::array<std::uint8_t, 4> inks;
    EXPECT_EQ(TQor_ProcLinkUnloadAcceleration(stored), 0);
    EXPECT_EQ(TQor_ProcLinkConvertAligned(stored, screen.data(), 3, inks.data(), 4, 1), 0);
    EXPECT_THAT(inks, ElementsAre(10, 200, 30, 0));
  }
  EXPECT_FALSE(TQorDB_ProcLinkRecalculate(again, "dorvu", "Host"));
  EXPECT_EQ(calls, 0);

  EXPECT_TRUE(TQor_ProcLinkNewUserDefinedMC(like, &calls, print, false));
  // A function that fails while the link is made gives no link at all, and neither does a missing
  // choice of black.
  const auto fail = [](void*, void*, const double*, double*, double*) { return -1; };
  EXPECT_FALSE(TQor_ProcLinkNewUserDefinedMC(like, nullptr, fail, false));
  EXPECT_FALSE(TQor_ProcLinkNewUserDefined(like, &calls, print, BlackGeneration::None, nullptr, nullptr));
}

TEST_F(LinkExports, GiveSingleColoursTheInksOfImages) {
  const auto halve = [](const double* screen, double* inks, double*) {
    for (int i = 0; i < 4; ++i) inks[i] = screen[i % 3] / 2;
    return 0;
  };
  // The host's function is a plain pointer, to which a lambda without captures converts; the
  // callable itself travels through the data pointer.
  const auto call = [](void* data, void*, const double* screen, double* inks, double* unused) {
    return (*static_cast<decltype(halve)*>(data))(screen, inks, unused);
  };
  // A copy that isn't const, as its address is passed as void*. It must outlive the calls that the
  // link makes to it.
  auto function = halve;
  const struct {
    const char* name;
    std::shared_ptr<TProcLink> link;
    // Half of a full value is 127.5, which no byte holds, so a tolerance of 1e-9 demands that
    // single colours are rounded just as in images.
    double apart = 1e-9;
  } cases[] = {{"function", TQor_ProcLinkNewUserDefinedMC(Make(), &function, call, false)},
               {"unified function", TQor_ProcLinkUnifiedNewUserDefined(Make(), halve)},
               // Images lose a little between points.
               {"solids", Make({.unified = true, .solids = {{0, 0.5, 1, 1}, {}, {}}}), 2}};
  const std::array<std::uint8_t, 6> pixels{255, 0, 0, 10, 200, 30};
  const std::vector<double> colours(pixels.begin(), pixels.end());
  for (const auto& [name, link, apart] : cases) {
    std::array<std::uint8_t, 8> printed;
    std::array<double, 8> inks;
    ASSERT_EQ(TQor_ProcLinkConvertAligned(link, pixels.data(), 3, printed.data(), 4, 2), 0) << name;
    ASSERT_EQ(TQor_ProcLinkConvertAlignedDouble(link, colours.data(), 3, inks.data(), 4, 2), 0) << name;
    for (std::size_t i = 0; i < inks.size(); ++i) EXPECT_NEAR(inks[i], printed[i], apart) << name;
  }
}

TEST_F(LinkExports, HandColoursToAFunctionAsPartsOfTheirRange) {
  for (const auto& space : {TQor_ProcLabNew(library, 5000), TQor_ProcXYZNew(library, 5000)}) {
    // Starts the wrong way round, with the least at 1 and the most at 0, so that colours in
    // between move both.
    std::pair range{1.0, 0.0};
    const auto copy = [](void* data, void*, const double* in, double* out, double*) {
      auto& [least, most] = *static_cast<std::pair<double, double>*>(data);
      least = std::min({least, in[0], in[1], in[2]});
      most = std::max({most, in[0], in[1], in[2]});
      std::copy_n(in, 3, out);
      return 0;
    };
    const auto link =
        TQor_ProcLinkNewUserDefined(TQor_ProcLinkNew(library, "dorvu", space, space, {}), &range, copy,
                                    BlackGeneration::Separation, nullptr, nullptr);
    EXPECT_GE(range.first, -1e-9);
    EXPECT_LE(range.second, 1 + 1e-9);
    // Without this check a function that is not called would pass, as the starting values 1 and 0
    // satisfy the two checks before.
    EXPECT_GT(range.second, 0.8);
    const std::array<std::uint8_t, 3> colour{100, 120, 140};
    std::array<std::uint8_t, 3> same;
    ASSERT_EQ(TQor_ProcLinkConvertAligned(link, colour.data(), 3, same.data(), 3, 1), 0);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(same[i], colour[i], 1);
  }
}

TEST_F(LinkExports, AskAFunctionOfTheHostForNewColours) {
  // The second one has a spot ink as well, for which the library finds no amounts itself.
  auto five = TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated));
  five.push_back(TIDB_GetInk(library, "pms1000c", "Petrol"));
  const auto withSpot = TQor_ProcUnifiedNew(library, five, kCoated, 3, "Both");
  const std::pair<std::shared_ptr<TProcLink>, int> links[] = {
      {Make(), 4}, {TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, kScreen), withSpot, {}), 5}};
  for (const auto& [like, count] : links) {
    int calls = 0;
    const auto link = TQor_ProcLinkUnifiedNewUserDefined(
        like, [&, others = count - 3](const double* screen, double* inks, double*) {
          ++calls;
          // copy_n returns the place after the third ink, so the remaining one or two inks get
          // 0.6. As 1 is no ink, that prints as 255 * (1 - 0.6) = 102.
          std::fill_n(std::copy_n(screen, 3, inks), others, 0.6);
          return 0;
        });
    const std::array<std::uint8_t, 3> screen{10, 200, 30};
    std::vector<std::uint8_t> inks(count), expected{10, 200, 30};
    expected.resize(count, 102);
    // Prints the same colour twice: by the first time the function has been asked, and the second
    // time the inks come from what was kept, without a call.
    for (const bool isNew : {true, false}) {
      ASSERT_EQ(TQor_ProcLinkConvertAligned(link, screen.data(), 3, inks.data(), count, 1), 0);
      EXPECT_EQ(inks, expected);
      EXPECT_EQ(std::exchange(calls, 0) > 0, isNew);
    }
  }

  // Fails for part of the colours only: first screen bytes from 230 up, as 1 - 230 / 255 is about
  // 0.098. The hash and the save need the whole content and so report the failure.
  const auto failing = TQor_ProcLinkUnifiedNewUserDefined(
      Make(), [](const double* screen, double*, double*) { return screen[0] < 0.1 ? -1 : 0; });
  bool failed = false;
  TQor_ProcLinkGetContentHash(failing, failed);
  EXPECT_TRUE(failed);
  EXPECT_EQ(TQor_ProcLinkSaveInDB(failing, 0), -1);
}

// Uses TEST without the fixture, so no library is opened. Calls that make a link give null, and
// those that print with a missing link give -1, here with a count of 1, as a count of 0 is a
// success with a valid link.
TEST(LinkExportsWithout, LibraryOrLinkAnswerSo) {
  EXPECT_FALSE(TQor_ProcLinkNew(nullptr, "dorvu", nullptr, nullptr, {}));
  EXPECT_FALSE(TQor_ProcLinkGCRNew(nullptr, "dorvu", nullptr, {}));
  EXPECT_FALSE(TQor_ProcLinkNewUserDefined(nullptr, nullptr, nullptr, {}, nullptr, nullptr));
  EXPECT_FALSE(TQor_ProcLinkNewUserDefinedMC(nullptr, nullptr, nullptr, true));
  EXPECT_FALSE(TQor_ProcLinkUnifiedNewUserDefined(nullptr, {}));
  EXPECT_FALSE(TQor_ProcLinkDBNew(nullptr, "dorvu", "Press", 0, 255, 0, 255));
  EXPECT_FALSE(TQor_ProcLinkFacDisableDBSearch(nullptr, true));
  EXPECT_FALSE(TQor_DisableDBSearch(nullptr, true));
  EXPECT_EQ(TQor_ProcLinkDBNewProduct(nullptr, "shop"), -1);
  EXPECT_EQ(TQor_DumpProcLinks(nullptr), 0);

  EXPECT_EQ(TQor_ProcLinkConvert(nullptr, nullptr, 1, nullptr, 1, 1), -1);
  EXPECT_EQ(TQor_ProcLinkConvertAligned(nullptr, nullptr, 1, nullptr, 1, 1), -1);
  EXPECT_EQ(TQor_ProcLinkConvertLong(nullptr, nullptr, 1, nullptr, 1, 1), -1);
  EXPECT_EQ(TQor_ProcLinkMCConvertAsCMYK(nullptr, nullptr, 1, nullptr, 1, 1), -1);
  EXPECT_EQ(TQor_ProcLinkConvertAlignedDouble(nullptr, nullptr, 1, nullptr, 1, 1), -1);
  EXPECT_EQ(TQor_ProcLinkMakeAcceleration(nullptr, true), -1);
  EXPECT_EQ(TQor_ProcLinkUnloadAcceleration(nullptr), -1);
  EXPECT_EQ(TQor_ProcLinkGetK(nullptr, nullptr, nullptr), -1);
  EXPECT_EQ(TQor_ProcLinkSetName(nullptr, "Press"), -1);
  EXPECT_EQ(TQor_ProcLinkSaveInDB(nullptr, 1), -1);
  EXPECT_EQ(TQor_ProcLinkAddPrivateTag(nullptr, "a", "b"), -1);
  const char* value = nullptr;
  EXPECT_EQ(TQor_ProcLinkGetPrivateTag(nullptr, "a", &value), -1);
  for (const auto text :
       {TQor_ProcLinkGetName, TQor_ProcLinkGetProd, TQor_ProcLinkGetSrcName, TQor_ProcLinkGetDstName})
    EXPECT_EQ(text(nullptr), nullptr);

  bool failed = false;
  // A text takes the place of the hash, so a caller has to look at the flag to tell them apart.
  EXPECT_EQ(TQor_ProcLinkGetContentHash(nullptr, failed), "device link not valid");
  EXPECT_TRUE(failed);

  // Without a library the answers are fixed, and they differ in part from those for the stored
  // link above: the CMYK policy is Off instead of Always, and the use of B2A is false instead of
  // true.
  const auto ask = [](auto get) { return get(nullptr, "dorvu", "Press"); };
  EXPECT_EQ(ask(TQorDB_ProcLinkGetIlluminant), "");
  EXPECT_EQ(ask(TQorDB_ProcLinkGetCMatch), RenderingIntent::Relative);
  EXPECT_EQ(ask(TQorDB_ProcLinkGetBlackMap), BlackGeneration::Separation);
  EXPECT_EQ(ask(TQorDB_ProcLinkGetCMYKPolicy), TQor::CmykPolicy::Off);
  EXPECT_EQ(ask(TQorDB_ProcLinkGetGamutMappingTechnique), TQor::GamutMapping::Default);
  EXPECT_FALSE(ask(TQorDB_ProcLinkGetGCRParam));
  EXPECT_FALSE(ask(TQorDB_ProcLinkGetBlackPointCompensation));
  EXPECT_FALSE(ask(TQorDB_ProcLinkGetUseB2A));
  EXPECT_FALSE(ask(TQorDB_ProcLinkRecalculate));
  EXPECT_EQ(ask(TQorDB_ProcLinkGetUCPL), 0);
  EXPECT_EQ(ask(TQorDB_ProcLinkRemove), -1);
  EXPECT_EQ(TQorDB_ProcLinkSetUCPL(nullptr, "dorvu", "Press", 1), 1);
  EXPECT_EQ(TQorDB_ProcLinkCopy(nullptr, "dorvu", "Press", "Other", ""), -1);
  EXPECT_FALSE(TQorDB_ProcLinkReplaceProcesses(nullptr, "dorvu", "Press", nullptr, nullptr));
  // Starts with a text, so that the check shows the failing call empties it. The other name may be
  // null.
  std::string name = "before";
  EXPECT_EQ(TQorDB_ProcLinkGetProcNames(nullptr, "dorvu", "Press", &name, nullptr), -1);
  EXPECT_EQ(name, "");
  EXPECT_TRUE(
      TQorDB_ProcLinkList(nullptr, "", "", "", BlackGeneration::None, RenderingIntent::None, false, nullptr)
          .empty());
  EXPECT_FALSE(TQorDB_ProcIsReferenced(nullptr, kScreen, nullptr));
  EXPECT_EQ(TQorDB_ProcLinkGCRParIsReferenced(nullptr, "My black"), 0);
}
