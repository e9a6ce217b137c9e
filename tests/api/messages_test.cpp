/*
 * Makes calls that must fail and checks that they say so and leave a text that tells what was
 * wrong. Texts gather until TQor_TakeMessages hands them over and empties the list, so a test
 * takes them once before the call and once after. The longest table pairs a callable, which
 * answers whether its call succeeded, with a part of the expected text. Further tests cover
 * damaged files, the limit on kept texts, threads and calls without a place for their answer. The
 * last one instead compares a short call with the same call written out.
 */
#include "tqor/messages.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <thread>

#include "support/library_tree.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"
#include "tqor/curve.h"
#include "tqor/curves.h"
#include "tqor/devicelink.h"
#include "tqor/illuminants.h"
#include "tqor/inkdatabase.h"
#include "tqor/inklimit.h"
#include "tqor/measured.h"
#include "tqor/process.h"
#include "tqor/refinement.h"
#include "tqor/stabilize.h"
#include "tqor/strategy.h"
#include "tqor/strategy_items.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

namespace {

using QorInkLimit::Step;
using testing::HasSubstr;
using TQor::ColTransfType;
using Library = std::shared_ptr<TQorLibrary>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";

// An unknown press gives null here, which one row below relies on; the other callers pass names
// that the library has.
std::shared_ptr<TColTransf> Between(const Library& library, const char* source, const char* destination) {
  return TQor_ColTransfNew(library, ColTransfType::Classic, "dorvu", source, destination, {});
}

// Begins a new limitation for each call, so no step is done yet: SingleInks can be chosen, and
// TotalInk is refused.
bool ChooseLimits(const Library& library, Step step, const std::vector<double>& percents) {
  return TQorIL_SetValuesFromVisual(TQorIL_InkLimitNew(library, TQor::InkSet::CMYK), step, percents) == 0;
}

// The source decides whether the link can be stored; the destination is a press that the library
// has. Saving is tried only once the name was accepted.
bool SaveLink(const Library& library, const std::shared_ptr<TProc>& source) {
  const auto link = TQor_ProcLinkNew(library, "dorvu", source, TQor_ProcDBNew(library, kCoated));
  return TQor_ProcLinkSetName(link, "Kept") == 0 && TQor_ProcLinkSaveInDB(link, 0) == 0;
}

TEST(Mistakes, LeaveATextThatHelps) {
  const TemporaryFolder folder;
  const std::string empty = folder.Path().string(), profile = (SampleLibrary() / "r/icc" / kCoated).string();
  const std::string withoutLab = (folder.Path() / "without.icc").string(),
                    saysRgb = (folder.Path() / "rgb.icc").string(),
                    cutOff = (folder.Path() / "cut off.icc").string();
  std::string bytes = ReadFile(profile).value();
  // An ICC profile begins with its own size, so one byte less is enough to show that it is cut
  // off.
  SaveFile(cutOff, std::string_view(bytes).substr(0, bytes.size() - 1));
  // Bytes 16 to 19 of an ICC header name the colour space of the device, padded with a space to
  // four letters.
  bytes.replace(16, 4, "RGB ");
  SaveFile(saysRgb, bytes);
  // Put back, so that the next profile differs from the sample in its tags alone.
  bytes.replace(16, 4, "CMYK");
  // Turns A2B0 into xyz0, and so on: the tables from inks to Lab can't be found by name, while the
  // length and the offsets stay. The sample must have all three tags, for replace throws when find
  // has no match.
  for (const std::string tag : {"A2B0", "A2B1", "A2B2"}) bytes.replace(bytes.find(tag), 3, "xyz");
  SaveFile(withoutLab, bytes);
  const std::string longName(300, 'n'), above = SampleLibrary().parent_path().string();
  // The callables turn a status of 0 or an object that isn't null into true, so that failure is
  // false for every kind of call. The text needs to be only a part of what is told.
  const struct {
    std::function<bool(const Library&)> succeeds;
    std::string text;
  } mistakes[] = {
      // A library
      {[](auto&) { return TQor_Init("/no/such") != nullptr; }, "There is no folder \"/no/such\"."},
      {[&](auto&) { return TQor_Init(empty) != nullptr; },
       "\"" + empty + "\" is no library that can be opened. To begin one, copy the empty library"},
      {[&](auto&) { return TQor_Init(above) != nullptr; },
       "\"" + above + "\" is no library; there is \"" + SampleLibrary().string() + "\"."},
      // Presses
      {[](auto& l) { return TQor_ProcDBNew(l, "Uncoated press") != nullptr; },
       "There is no process \"Uncoated press\"; there is \"Uncoated press.icc\"."},
      {[](auto& l) { return Between(l, "isocoated", kUncoated) != nullptr; },
       "There is no process \"isocoated\"; there is \"ISOCoated_v2_eci.icc\"."},
      {[](auto& l) { return TQor_ProcNewImportICC(l, "/no/such.icc", "New.icc") != nullptr; },
       "There is no file \"/no/such.icc\"."},
      {[&](auto& l) { return TQor_ProcNewImportICC(l, profile.c_str(), kUncoated) != nullptr; },
       "There is a process \"Uncoated press.icc\" already"},
      {[&](auto& l) { return TQor_ProcNewImportICC(l, withoutLab.c_str(), "New.icc") != nullptr; },
       "doesn't tell what its inks print"},
      {[&](auto& l) { return TQor_ProcNewImportICC(l, saysRgb.c_str(), "New.icc") != nullptr; },
       "doesn't tell what its inks print"},
      {[&](auto& l) { return TQor_ProcNewImportICC(l, cutOff.c_str(), "New.icc") != nullptr; },
       "is cut off: it has "},
      {[](auto& l) {
         // Device values run from 1 for no ink to 0 for a solid, so this is solid cyan. The light
         // A is found; it is the press that has no colours for it.
         const double cyan[] = {0, 1, 1, 1};
         double lab[3];
         return TQor_ProcToLAB(TQor_ProcDBNew(l, kCoated), false, cyan, lab, TQor_GetIlluminant(l, "A")) == 0;
       },
       "The colours of the process \"ISOCoated_v2_eci.icc\" are known in the light \"CIE Illuminant D50\" "
       "alone"},
      {[](auto& l) { return TQor_GetIlluminant(l, "D51") != nullptr; },
       "There is no light \"D51\"; there is \"D50\"."},
      {[](auto& l) {
         return TQor_ProcNewImportCGATS(l, TQor_CGATSOpen("/no/chart.txt"), false, "New") != nullptr;
       },
       "/no/chart.txt"},
      {[](auto& l) { return TQor_ProcNewImportCGATS(l, nullptr, false, "New") != nullptr; },
       "TQor_ProcNewImportCGATS lacks a table of measured colours."},
      {[](auto& l) { return TQorDB_ProcCopy(l, "Newspaper", "New") == 0; },
       "There is no process \"Newspaper\"."},
      {[](auto& l) { return TQorDB_ProcRem(l, "Newspaper") == 0; }, "There is no process \"Newspaper\"."},
      {[](auto& l) { return TQorDB_ProcRem(l, kCoated) == 0; },
       "The process \"ISOCoated_v2_eci.icc\" came with the library, and can't be removed."},
      {[](auto& l) {
         // The inks of one press serve as spot inks beside the process of another. This row tries
         // to store such a press, the next one a link from it, and the two after that need it to
         // find inks for colours.
         const auto inks = TQor_ProcGetInks(TQor_ProcDBNew(l, kCoated));
         return TQor_ProcSave(TQor_ProcUnifiedNew(l, inks, kUncoated, 3, "Both"), "Both") == 0;
       },
       "\"Both\" can't be stored: the library has no files for spot inks"},
      {[](auto& l) {
         const auto inks = TQor_ProcGetInks(TQor_ProcDBNew(l, kCoated));
         return SaveLink(l, TQor_ProcUnifiedNew(l, inks, kUncoated, 3, "Both"));
       },
       "The device link \"Kept\" can't be stored: the library has no files for spot inks"},
      {[](auto& l) {
         const auto inks = TQor_ProcGetInks(TQor_ProcDBNew(l, kCoated));
         const auto link = TQor_ProcLinkNew(l, "dorvu", TQor_ProcDBNew(l, kCoated),
                                            TQor_ProcUnifiedNew(l, inks, kUncoated, 3, "Both"));
         const unsigned char pixel[4] = {};
         unsigned char printed[8];
         return TQor_ProcLinkConvertAligned(link, pixel, 4, printed, 8, 1) == 0;
       },
       "\"Both\" prints spot inks together with a process. It tells their colours, but finds no inks"},
      {[](auto& l) {
         const auto inks = TQor_ProcGetInks(TQor_ProcDBNew(l, kCoated));
         const double grey[] = {50, 0, 0};
         return TQor_ProcIsInsideGamut(TQor_ProcUnifiedNew(l, inks, kUncoated, 3, "Both"), nullptr, 1, grey);
       },
       "\"Both\" prints spot inks together with a process. It tells their colours, but finds no inks"},
      {[](auto& l) {
         // The press Orange is made here and never saved, so a stored link would point to a
         // process that the library doesn't have.
         return SaveLink(l, TQor_ProcNew(l, {TIDB_GetInk(l, "ClassicColors", "Orange")}, -1, "Orange"));
       },
       "can't be stored without its process \"Orange\". Store that first."},
      {[&](auto& l) { return TQor_ProcSave(TQor_ProcDBNew(l, kCoated), longName.c_str()) == 0; },
       longName + "\", which is too long."},
      {[&](auto& l) {
         // The text shows the name with .ill added. The array lives until the call returns, so its
         // pointer holds that long.
         return TQor_IllumSave(l, longName.c_str(), 380, 730, std::array{1., 1.}.data(), 2, 0) == 0;
       },
       longName + ".ill\", which is too long."},
      // Inks
      {[](auto& l) { return TIDB_GetInk(l, "ClassicColors", "Orang") != nullptr; },
       "There is no ink \"Orang\" in the book \"ClassicColors\"; there is \"Orange\"."},
      {[](auto& l) { return TIDB_GetInk(l, "Classic", "Orange") != nullptr; },
       "There is no ink book \"Classic\"; there is \"ClassicColors\"."},
      {[](auto& l) { return TIDB_RemoveBook(l, "Classic") == 0; },
       "There is no ink book \"Classic\"; there is \"ClassicColors\"."},
      {[](auto& l) { return TIDB_CloseBook(l, "Classic") == 0; },
       "There is no ink book \"Classic\"; there is \"ClassicColors\"."},
      {[](auto& l) { return !TIDB_GetInksInBook(l, "Classic").empty(); },
       "There is no ink book \"Classic\"; there is \"ClassicColors\"."},
      {[](auto& l) {
         return !TIDB_FindClosestInks(l, "Classic", TIDB_GetInk(l, "process", "Cyan"), {}, 1).empty();
       },
       "There is no ink book \"Classic\"; there is \"ClassicColors\"."},
      {[](auto& l) { return TIDB_CreateInkBook(l, "pms1000c") == 0; },
       "There is an ink book \"pms1000c\" already"},
      {[](auto& l) {
         const double cyan[] = {0, 1, 1, 1};
         return TIDB_GetColorInk(l, "isocoated", cyan) != nullptr;
       },
       "There is no process \"isocoated\"; there is \"ISOCoated_v2_eci.icc\"."},
      // Curves
      {[](auto& l) {
         // Removing a curve reports this failure by throwing, where the other rows get a value;
         // the catch makes it a plain false. An exception of another type would still fail the
         // test.
         try {
           return TQor_RemoveCurve(l, "gain5.dgc", TQor::CurveType::DotGain) == TQor::CurveWarning::Done;
         } catch (const TQor::CurveException&) {
           return false;
         }
       },
       "There is no curve \"gain5.dgc\"."},
      // Strategies and jobs
      {[](auto& l) { return TQor_ColTransfSetIlluminantName(Between(l, kCoated, kUncoated), "D51") == 0; },
       "There is no light \"D51\"; there is \"D50\"."},
      {[](auto& l) { return TQor_ColTransfDBNew(l, "Brochure") != nullptr; },
       "There is no strategy \"Brochure\"."},
      {[](auto& l) { return TQor_ColTransfNewConvertType(l, "Brochure", ColTransfType::Proof) != nullptr; },
       "There is no strategy \"Brochure\"."},
      {[](auto& l) { return TQor_ColTransfNewConvertType(l, "Day", ColTransfType::Unknown) != nullptr; },
       "There is no such kind of strategy."},
      {[](auto& l) { return TQor_ColTransfInitConvert(Between(l, kCoated, kUncoated), {nullptr}) == 0; },
       "Could not load ink nr 0"},
      {[](auto& l) {
         // The first attempt fails on the null ink and its text is thrown away. The conversion
         // must then give that reason again, and not merely say that no job was begun.
         const auto strategy = Between(l, kCoated, kUncoated);
         TQor_ColTransfInitConvert(strategy, {nullptr});
         TQor_TakeMessages();
         std::uint8_t pixel[4] = {};
         return TQor_ColTransfConvertAligned(strategy, pixel, pixel, 1) == 0;
       },
       "Could not load ink nr 0"},
      {[](auto& l) {
         const std::vector<bool> none(4, false);
         return TQor_ColTransfInitConvert(Between(l, kCoated, kUncoated),
                                          TQor_ProcGetInks(TQor_ProcDBNew(l, kCoated)), nullptr, 0, 0, 255, 0,
                                          0, 255, 1, 0, {}, none) == 0;
       },
       "The ink mask leaves no ink of the process \"Uncoated press.icc\" to print colours with."},
      {[](auto& l) {
         // One ink over the limit of 64. The answer has a value for each ink, so device needs 65
         // places as well.
         const std::vector inks(65, TIDB_GetInk(l, "process", "Cyan"));
         const double lab[] = {50, 0, 0};
         double device[65];
         const auto press = TQor_ProcNew(l, inks, -1, "", nullptr, 0, nullptr, true);
         return TQor_ProcFromLAB(press, false, lab, device) == 0;
       },
       "The ink mask leaves more than 64 inks of the process"},
      {[](auto& l) {
         std::uint8_t pixel[4] = {};
         return TQor_ColTransfConvertAligned(Between(l, kCoated, kUncoated), pixel, pixel, 1) == 0;
       },
       "TQor_ColTransfInitConvert begins one."},
      {[](auto& l) {
         std::uint8_t pixel[4] = {};
         const auto refinement = TQor_ProcRefinementNew(l, 4, "", "6 x 6 x 6 at 4 blacks", "", kCoated);
         return TQor_ProcRefinementConvertAligned(refinement, pixel, pixel, 1) == 0;
       },
       "TQor_ProcRefinementInitConvert comes first."},
      {[](auto& l) {
         return TQor_ProcRefinementInitConvert(TQor_ProcRefinementNew(l, 4, "", "", "", kCoated)) == 0;
       },
       "There are no colours and no tone curves."},
      {[](auto& l) { return TQor_ProcRefinementDBNew(l, "Monday") != nullptr; },
       "There is no refinement \"Monday\"."},
      {[](auto& l) { return TQor_ProcRefinementRemove(l, "Monday") == 0; },
       "There is no refinement \"Monday\"."},
      // Ink limitations
      {[](auto& l) { return TQorIL_InkLimitDBNew(l, "Board") != nullptr; },
       "There is no ink limitation \"Board\"."},
      {[](auto& l) { return TQorIL_InkLimitRemove(l, "Board") == 0; },
       "There is no ink limitation \"Board\"."},
      {[](auto& l) { return TQor_InkLimitationDBNew(l, "Board") != nullptr; },
       "There is no ink limitation \"Board\"."},
      {[](auto& l) { return ChooseLimits(l, Step::TotalInk, {300}); }, "Step 1 is not done."},
      {[](auto& l) {
         return ChooseLimits(l, Step::SingleInks, {90, 90, 90});
       },
       "There are 3 limits for 4 inks."},
      {[](auto& l) {
         // Four limits pass the check on their number, so 101 is refused for its size; 100 is
         // still allowed.
         return ChooseLimits(l, Step::SingleInks, {90, 90, 90, 101});
       },
       "Each ink takes a limit of 0 to 100 %"},
      {[](auto& l) {
         const auto limit = TQorIL_InkLimitNew(l, TQor::InkSet::CMYK);
         return TQorIL_SetValuesFromCgats(limit, Step::SingleInks, nullptr) == 0;
       },
       "There is no chart."},
      {[](auto& l) {
         return TQorIL_InkLimitRevert(TQorIL_InkLimitNew(l, TQor::InkSet::CMYK), Step::Tones) == 0;
       },
       "Step 2 is not done."},
      {[](auto& l) {
         double colour[4] = {};
         return TQorIL_InkLimitConvertSample(TQorIL_InkLimitNew(l, TQor::InkSet::CMYK), colour, colour, 1, 0,
                                             1, 0, -1) == 0;
       },
       "TQorIL_SetValuesFromCgats does the first one."},
      {[](auto& l) { return TQorDB_ColTransfRemove(l, "Brochure") == 0; },
       "There is no strategy \"Brochure\"."},
      {[](auto&) { return TQor_ColTransfInitConvert(nullptr, {}) == 0; },
       "TQor_ColTransfInitConvert lacks a strategy"},
  };
  // One library serves all rows, which works because they fail: a row that did save or remove
  // something could change what later rows find.
  const Library library = TQor_Init(SampleLibrary().string());
  for (const auto& [succeeds, text] : mistakes) {
    // Without this a text left by an earlier row could match.
    TQor_TakeMessages();
    EXPECT_FALSE(succeeds(library)) << text;
    EXPECT_THAT(TQor_TakeMessages(), HasSubstr(text));
  }
}

TEST(Mistakes, AreToldFromDamagedAndLaterFiles) {
  const SampleCopy sample;
  const auto open = [&] { return TQor_Init(sample.root.string(), "", nullptr, false, true); };
  Library library = open();
  const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {90, 90, 90, 90});
  const auto refinement = TQor_ProcRefinementNew(library, 4, "", "", "", kCoated);
  TQor_ProcRefinementGenerate(refinement, std::array{1., 1., 1., 1.}.data(), std::array{95., 0., -2.}.data());
  // Dropped here, so that the empty answer further down speaks of the three saves alone.
  TQor_TakeMessages();
  ASSERT_EQ(TQor_ColTransfSave(Between(library, kCoated, kUncoated), "Day"), 0);
  ASSERT_EQ(TQor_ProcRefinementSave(refinement, "Day"), 0);
  ASSERT_EQ(TQorIL_InkLimitSave(limit, "Day"), 0);
  EXPECT_EQ(TQor_TakeMessages(), "");

  // The three callables hold library by reference. The loop assigns a new library to it, and they
  // must use that one.
  const auto changesKind = [&] {
    return TQor_ColTransfNewConvertType(library, "Day", ColTransfType::Proof) != nullptr;
  };
  const auto opensRefinement = [&] { return TQor_ProcRefinementDBNew(library, "Day") != nullptr; };
  const auto opensLimits = [&] { return TQorIL_InkLimitDBNew(library, "Day") != nullptr; };
  // The file is cut at former. An empty former cuts at 0 and leaves an empty file; an empty now
  // drops everything from former on. Otherwise now takes the place of former and the rest is kept,
  // so 999 lands before the number that follows ZelQor: a 3 there would become 9993.
  const struct {
    const char *file, *former, *now, *text;
    std::function<bool()> succeeds;
  } cases[] = {
      {"coltrfrm/Day.ctr", "", "", "Day could not be loaded: empty file", changesKind},
      {"coltrfrm/Day.ctr", "dst Process", "", "Day.ctr is damaged", changesKind},
      {"coltrfrm/Day.ctr", "ZelQor=\t", "ZelQor=\t999", "later version", changesKind},
      {"procref/Day.procref", "NrPairs", "", "\"Day\" is damaged", opensRefinement},
      {"inklimit/Day.inklimit", "Step1", "", "Day.inklimit) - error", opensLimits},
  };
  for (const auto& [name, former, now, text, succeeds] : cases) {
    const fs::path file = sample.root / "w" / name;
    const std::string whole = ReadFile(file).value();
    std::string other = whole.substr(0, whole.find(former));
    // While the right side is worked out, other still ends just before former, so the rest is
    // taken from right behind former. If former weren't in the file, other would be the whole of
    // it and substr would throw.
    if (*now) other += now + whole.substr(other.size() + std::string_view(former).size());
    SaveFile(file, other);
    // Opened after the change. What the opening itself tells is dropped by the next line, so the
    // text must come from the call.
    library = open();
    TQor_TakeMessages();
    EXPECT_FALSE(succeeds()) << text;
    EXPECT_THAT(TQor_TakeMessages(), HasSubstr(text));
    // The first three cases share Day.ctr, and each needs it whole to begin with.
    SaveFile(file, whole);
  }
}

TEST(Mistakes, KeepTheFirstTextWhenManyFollow) {
  TQor_TakeMessages();
  TQor_ProcGetInks(nullptr);
  // With the call above, 201 calls fail. The first text stays and 100 lines are left, so it is
  // later ones that are dropped.
  for (int i = 0; i < 200; ++i) TQor_ColTransfInitConvert(nullptr, {});
  const std::string texts = TQor_TakeMessages();
  EXPECT_THAT(texts, testing::StartsWith("TQor_ProcGetInks lacks a process"));
  EXPECT_EQ(std::ranges::count(texts, '\n'), 100);
}

TEST(Mistakes, AreToldToTheThreadThatMakesThem) {
  TQor_TakeMessages();
  std::string other;
  // The new thread both makes the mistake and takes the text. It is joined before other is read,
  // so the two threads never use that string at the same time.
  std::thread([&] {
    TQor_ProcGetInks(nullptr);
    other = TQor_TakeMessages();
  }).join();
  EXPECT_EQ(other, "TQor_ProcGetInks lacks a process, or another thing that it needs.\n");
  EXPECT_EQ(TQor_TakeMessages(), "");
}

TEST(Answers, NeedAPlaceToGo) {
  const Library library = TQor_Init(SampleLibrary().string());
  const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  double x = 0;
  // Each call lacks a place for at least one answer, and must give -1 and a text instead of
  // writing through null.
  const std::function<int()> calls[] = {
      [&] { return TQorIL_GetValueForWhite(limit, nullptr); },
      [&] { return TQor_IllumGetChromaticityAndTemperature(library, "D50", &x, &x, nullptr); },
      [&] {
        return TQor_StabilizeParGetMaxNrInks(TQor_StabilizeParNew(ColTransfType::Proof), nullptr, nullptr,
                                             &x);
      },
  };
  for (const auto& call : calls) {
    TQor_TakeMessages();
    EXPECT_EQ(call(), -1);
    EXPECT_NE(TQor_TakeMessages(), "");
  }
}

TEST(ShortCalls, BeginAJobWithItsInksAlone) {
  const Library library = TQor_Init(SampleLibrary().string());
  const auto strategy = Between(library, kCoated, kUncoated);
  auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated));
  inks.push_back(TIDB_GetInk(library, "ClassicColors", "Orange"));
  const std::uint8_t page[2][5] = {{115, 36}, {0, 0, 0, 0, 255}};
  std::uint8_t printed[2][4], told[2][4];
  ASSERT_EQ(TQor_ColTransfInitConvert(strategy, inks), 0);
  EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, page[0], printed[0], 2), 0);
  // Writes out what the short call leaves to its defaults: 5 values a pixel come in and 4 go out,
  // both from 0 to 255. Equal results for both pixels show that the two calls begin the same job.
  ASSERT_EQ(TQor_ColTransfInitConvert(strategy, inks, nullptr, 5, 0, 255, 4, 0, 255, 1), 0);
  EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, page[0], told[0], 2), 0);
  EXPECT_THAT(printed[0], testing::ElementsAreArray(told[0]));
  EXPECT_THAT(printed[1], testing::ElementsAreArray(told[1]));
}

}  // namespace
