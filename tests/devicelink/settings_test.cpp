/*
 * Checks that values written to the configuration file reach the links, tables and processes of a
 * library opened on a copy of the sample files. The tests follow one path: measure with the usual
 * settings, write one setting and reload, then measure again and compare. Some objects are made
 * before the change and used after it, others are made anew, and that difference tells when a
 * setting has to take effect. In the process values of these tests 1 is no ink and 0 is full ink,
 * while in the bytes of pixels 255 is full ink.
 */
#include "library/settings.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "devicelink/tproc_link_fac.h"
#include "devicelink/unified/unified_colours.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "platform/numeric/lab_to_proc_table.h"
#include "process/tprocfac.h"
#include "support/press_tints.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/library.h"

namespace {

using TQor::OverprintModel;
using Values = std::vector<double>;

constexpr const char *kScreen = "srgb.icc", *kPress = "ISOCoated_v2_eci.icc", *kSeven = "Seven inks.icc",
                     *kInks = "";  // a process of inks

class LibrarySettings : public testing::Test {
 protected:
  // Replaces the whole file by one section with one key, so what an earlier call wrote is no
  // longer in it. The library that is already open then reads it again. A failed assertion here
  // leaves only this method, and the test itself goes on.
  void Set(const Setting& setting, int value) const {
    const std::string text = "[" + std::string(setting.topic) + "]\n" + std::string(setting.key) + "=" +
                             std::to_string(value) + "\n";
    ASSERT_TRUE(SaveFile(sample.root / "w/cmn/qor.cfg", text));
    ASSERT_EQ(TQor_ReloadConfig(handle), 0);
  }
  // An empty name, as in kInks, gives the process of the CMYK ink set. Other names are looked up
  // in the library, so one table of cases can hold both kinds.
  std::shared_ptr<TProc> Find(std::string_view name) const {
    const auto processes = library->GetProcFac();
    return name.empty() ? processes->MakeProcForInkSet(TQor::InkSet::CMYK) : processes->MakeProc(name);
  }

  // The order of these three matters, as members are initialised from top to bottom: the copy has
  // to exist before the library is opened on it, and the handle before it is asked for its
  // library.
  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(sample.root.string());
  const std::shared_ptr<TLibrary> library = handle->Get();
};

TEST_F(LibrarySettings, TellThePointsOfTables) {
  using namespace Settings;
  // Each pair of processes goes with the keys that govern the size of its table. The number of
  // source inks alone doesn't decide it: three inks to the screen go by kScreen3, but three inks
  // to the press by kPrint4.
  const struct {
    const char *source, *destination;
    const TablePoints& keys;
  } cases[] = {{kScreen, kScreen, kScreen3}, {kPress, kScreen, kScreen4}, {kSeven, kScreen, kScreen6},
               {kPress, kPress, kPrint3},    {kScreen, kPress, kPrint4},  {kPress, kSeven, kPrint4},
               {kSeven, kPress, kProfile6},  {kSeven, kInks, kPrint6}};
  for (const auto& [source, destination, keys] : cases) {
    // Makes a new link for each question, so that it is built with the settings of that moment.
    // Without a link the result is -1, which fails the comparisons with 7 and 9 instead of
    // dereferencing null.
    const auto getPoints = [&](int resolution) {
      const auto link = library->GetProcLinkFac()->MakeProcLink("dorvu", Find(source), Find(destination),
                                                                {.resolution = TQor::Resolution{resolution}});
      return link ? link->GetTableResolution() : -1;
    };
    SCOPED_TRACE(std::string(source) + " to " + destination);
    Set(keys.fast, 7);
    // Taken while the file has only the fast key, so this is the size that resolution 1 gets
    // without a setting of its own. It has to be above 7, or the fast value would have leaked into
    // it.
    const int usual = getPoints(1);
    EXPECT_EQ(getPoints(0), 7);
    EXPECT_GT(usual, 7);
    EXPECT_GT(getPoints(2), 7) << "stored links are alike in all libraries";
    // The file now has the accurate key alone. Resolutions 1 and 5 both follow it, whereas
    // resolution 0 no longer finds its 7 in the file and is held only to the usual size as its
    // upper limit.
    Set(keys.accurate, 9);
    EXPECT_EQ(getPoints(1), 9);
    EXPECT_EQ(getPoints(5), 9);
    EXPECT_LE(getPoints(0), usual);
  }
}

TEST_F(LibrarySettings, LetColoursBeyondTheInksHaveThoseOfTheNearestOne) {
  // Made once, before the setting changes. The table is prepared from it anew in each call of
  // getMiss, so the setting has to work when tables are prepared and not when the pipeline is
  // made.
  const auto pipeline = LinkPipeline::Make(*TProcLinkPar::Make("dorvu", Find(kScreen), Find(kPress), {}));
  std::vector<double> labs;
  std::array<std::vector<float>, 3> asked;
  // Three lightnesses with four values each of a and b give 3 * 4 * 4 = 48 colours. All have a and
  // b at least 50 away from grey.
  for (const int l : {18, 50, 82})
    for (const int a : {-98, -50, 50, 98})
      for (const int b : {-98, -50, 50, 98}) {
        labs.insert(labs.end(), {double(l), double(a), double(b)});
        // The same colour once more, by channel: the last three values of labs are the ones just
        // inserted, so i = 0 reads end()[-3], the lightness.
        for (int i = 0; i < 3; ++i) asked[i].push_back(static_cast<float>(labs.end()[i - 3]));
      }
  const std::size_t count = labs.size() / 3;
  std::vector<double> nearest(4 * count);
  ASSERT_TRUE(FindInksOfLabs(*pipeline, labs, nearest));
  // In bytes.
  const auto getMiss = [&] {
    std::vector<float> inks(4 * count);
    PrepareLabToProcTable(pipeline)({})->Interpolate({asked[0].data(), asked[1].data(), asked[2].data()},
                                                     inks.data(), count);
    double most = 0;
    for (std::size_t i = 0; i < inks.size(); ++i)
      most = std::max(most, std::abs(255 * (1 - nearest[i]) - inks[i]));
    return most;
  };
  // Without this first check the test would also pass if the setting changed nothing, because the
  // tables were already that close.
  EXPECT_GT(getMiss(), 1);
  Set(Settings::kTriangulatedGamutMapping, 1);
  EXPECT_LT(getMiss(), 0.1);
}

TEST_F(LibrarySettings, LeaveImagesOfUnifiedLinksInLab) {
  const auto inks = library->GetInkDatabase();
  const auto source = library->GetProcFac()->MakeUnifiedProc(
      {.inks = {inks->NewInkByName("process", "Cyan"), inks->NewInkByName("ClassicColors", "Orange")},
       .base = Find(kPress)});
  const auto link = library->GetProcLinkFac()->MakeProcLink("dorvu", source, Find(kPress), {.unified = true});
  ASSERT_TRUE(link);
  const std::array<std::uint8_t, 2> cyan{255, 0};
  std::array<std::uint8_t, 4> printed;
  const auto convert = [&] {
    // Fills the result with 7 before each conversion, so that a byte the conversion leaves alone
    // can't pass for one it wrote.
    printed.fill(7);
    return TQor_ProcLinkConvertAligned(link, cyan.data(), 2, printed.data(), 4, 1);
  };
  ASSERT_EQ(convert(), 0);
  EXPECT_GT(printed[0], 250);
  // The link stays the same object from here on. Only its conversions change, so the setting has
  // to be looked up when pixels are converted.
  Set(Settings::kDisableB2A, 1);
  ASSERT_EQ(convert(), 0);
  std::array<double, 3> lab;
  // The same colour as the pixel, told as process values: byte 255 of cyan is 0 here, and byte 0
  // of orange is 1.
  ASSERT_EQ(source->ToLab(std::vector<double>{0, 1}, lab, {.intent = TQor::RenderingIntent::Relative}), 0);
  // The first three bytes now hold Lab, with a and b as signed bytes: 216 reads as -40. The
  // tolerance of 1.5 leaves room for rounding to whole numbers.
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(static_cast<std::int8_t>(printed[i]), lab[i], 1.5);
  EXPECT_EQ(printed[3], 0);
}

// The smallest ink decides, so a single ink at 250 or below is enough for a pixel to count as
// unmarked.
bool IsMarked(const std::vector<double>& inks) { return std::ranges::min(inks) > 250; }

// Converts one pixel and returns its inks in bytes, as doubles, which is what IsMarked takes. The
// size of the result comes from the destination of the link, so the same code serves four inks as
// well as seven.
Values PrintPixel(const std::shared_ptr<TProcLink>& link, const std::vector<std::uint8_t>& colour) {
  std::vector<std::uint8_t> printed(link->GetProcLinkPar().destination->GetNrInks());
  const auto inks = static_cast<int>(colour.size()), outputs = static_cast<int>(printed.size());
  EXPECT_EQ(TQor_ProcLinkConvertAligned(link, colour.data(), inks, printed.data(), outputs, 1), 0);
  return {printed.begin(), printed.end()};
}

// Both ways, solids of all inks stand for the colours looked for, however a page gets its inks. Jobs print
// all others over the paper.
TEST_F(LibrarySettings, ShowOnPagesWhatCanBePrinted) {
  const auto inks = library->GetInkDatabase();
  const auto page = library->GetProcFac()->MakeUnifiedProc(
      {.inks = {inks->NewInkByName("process", "Cyan"), inks->NewInkByName("process", "Black"),
                inks->NewInkByName("ClassicColors", "Orange")},
       .base = Find(kPress)});
  // Three ways for a unified page to get its inks: the plain unified request, one by device
  // values, and one that gives the third ink, orange, a solid of its own. The solids follow the
  // order of the inks of the page, and the first two are left empty.
  const TQor::ProcLinkPar overLab{.unified = true},
      toInks{.unified = true, .unifiedMode = TQor::UnifiedMode::DeviceValues},
      withSolid{.unified = true, .solids = {{}, {}, {1, 0.4, 0, 1}}};
  // Both pixels have one byte for each ink of the source. The first is within what the destination
  // can print, the second beyond it.
  const struct {
    std::shared_ptr<TProc> source;
    const char* destination;
    TQor::ProcLinkPar request;
    std::vector<std::uint8_t> printable, beyond;
  } cases[] = {{Find(kPress), "Sample press", {.maxCoverage = 150}, {60, 40, 40, 0}, {0, 255, 255, 0}},
               {Find(kPress), "Uncoated press.icc", {}, {60, 40, 40, 0}, {0, 255, 255, 0}},
               {Find(kScreen), "CMYKOGV_ClassicColors", {}, {60, 70, 80}, {255, 0, 0}},
               {Find(kScreen), kInks, {}, {60, 70, 80}, {255, 0, 0}},
               {page, "Uncoated press.icc", overLab, {60, 0, 30}, {0, 0, 255}},
               {page, "Sample press", toInks, {60, 0, 30}, {0, 0, 255}},
               {page, "Sample press", withSolid, {60, 0, 30}, {0, 0, 255}}};
  // The value 0 marks neither pixel, 1 marks the one beyond the inks and 2 the printable one.
  // Links are made inside the loop, after the setting is written.
  for (const int marked : {0, 1, 2}) {
    Set(Settings::kVisualizeGamut, marked);
    for (const auto& [source, destination, request, printable, beyond] : cases) {
      SCOPED_TRACE(source->GetName() + " to " + destination + ", " + std::to_string(marked));
      const auto link = TQor_ProcLinkNew(handle, "dorvu", source, Find(destination), request);
      EXPECT_EQ(IsMarked(PrintPixel(link, printable)), marked == 2);
      EXPECT_EQ(IsMarked(PrintPixel(link, beyond)), marked == 1);
      // A pixel of zeros must stay unmarked with all three values, also with 2, which marks what
      // can be printed.
      EXPECT_FALSE(IsMarked(PrintPixel(link, std::vector<std::uint8_t>(beyond.size()))));
      // Single colours go through another converter of the same link and must keep their real
      // inks. The printable pixel shows it best with the value 2, where the page conversion above
      // marks it.
      std::vector<std::uint8_t> single(link->GetProcLinkPar().destination->GetNrInks());
      ASSERT_EQ(link->GetConverter(TProcLink::Use::singleColours)
                    ->Convert({.in = PlanesOf(printable.data(), std::ssize(printable)),
                               .inStep = 1,
                               .out = PlanesOf(single.data(), std::ssize(single)),
                               .outStep = 1,
                               .count = 1}),
                0);
      EXPECT_FALSE(IsMarked({single.begin(), single.end()}));
    }
  }
}

TEST_F(LibrarySettings, ShowItOnPagesOfStoredLinksUntilNoneIsAskedForIt) {
  for (const char* const destination : {"Uncoated press.icc", kSeven}) {
    const auto made = TQor_ProcLinkNew(handle, "dorvu", Find(kScreen), Find(destination));
    TQor_ProcLinkSetName(made, destination);
    ASSERT_EQ(TQor_ProcLinkSaveInDB(made, 0), 0);
    // The last round repeats the first, to show that marks disappear again once the setting is
    // back at 0.
    for (const int marked : {0, 1, 0}) {
      Set(Settings::kVisualizeGamut, marked);
      // A second library on the same folder, opened after the setting is written. It has to find
      // the link by what is stored, not by what the first library still holds.
      const auto next = TQor_Init(sample.root.string(), "", nullptr, false, true);
      const auto link = TQor_ProcLinkDBNew(next, "dorvu", destination);
      ASSERT_TRUE(link);
      EXPECT_EQ(IsMarked(PrintPixel(link, {255, 0, 0})), marked == 1) << destination << ", " << marked;
      // Saved again in each round, so the third round loads what was saved while marks were on. If
      // they had gone into the stored link, its pixel would still be marked there.
      EXPECT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);
    }
  }
}

TEST_F(LibrarySettings, TellHowSpotInksArePrinted) {
  const auto inks = library->GetInkDatabase();
  // Measures one mixture of cyan and orange over the press. The process is made anew in each call,
  // so it follows the settings of that moment.
  const auto print = [&](std::vector<double> device, OverprintModel model = OverprintModel::Generic) {
    const auto proc = library->GetProcFac()->MakeUnifiedProc(
        {.inks = {inks->NewInkByName("process", "Cyan"), inks->NewInkByName("ClassicColors", "Orange")},
         .base = Find(kPress),
         .inkModel = model});
    std::array<double, 3> xyz{};
    EXPECT_EQ(proc->ToXYZ(device, xyz, {}), 0);
    return xyz;
  };
  // How far a colour is from that of light through both inks.
  const auto getMiss = [&] {
    const auto both = print({0.3, 0.2}), cyan = print({0.3, 1}), orange = print({1, 0.2}),
               paper = print({1, 1});
    // Light that passes both inks is weakened by each in turn, so both * paper equals cyan *
    // orange. With a paper of 0.8, cyan of 0.4 and orange of 0.5, both should be 0.25, as 0.25 *
    // 0.8 / (0.4 * 0.5) = 1. Only Y is compared.
    return std::abs(both[1] * paper[1] / (cyan[1] * orange[1]) - 1);
  };
  EXPECT_GT(getMiss(), 0.001);
  Set(Settings::kXYZBlend, 1);
  EXPECT_LT(getMiss(), 1e-9);

  const Press press("o");
  // The mean difference between the library's orange and the simulated press over 20 tints, from
  // 0.025 to 0.975 in steps of 0.05. Cyan stays at 1, which is no ink.
  const auto getTintMiss = [&] {
    double sum = 0;
    for (double free = 0.025; free < 1; free += 0.05)
      sum += TLabSpace(WhiteOfD50())
                 .CalcDeltaE(print({1, free}), press.XYZ({&free, 1}), TQor::DifferenceFunction::CIE2000);
    return sum / 20;
  };
  // Written as 0 instead of being left out, so the comparison doesn't depend on the default. It
  // also takes kXYZBlend out of the file.
  Set(Settings::kSpectralSpline, 0);
  const double straight = getTintMiss();
  Set(Settings::kSpectralSpline, 1);
  EXPECT_LT(getTintMiss(), straight);

  const std::filesystem::path log = "AbsorptionCorrection.log";
  for (const bool isAsked : {false, true}) {
    // Removed before each pass, so that a file found afterwards was written in this pass. The path
    // is relative, so the log is looked for in the working directory.
    std::filesystem::remove(log);
    Set(Settings::kLogAbsorptionCorrection, isAsked);
    print({0.3, 0.2}, OverprintModel::Gravure);
    EXPECT_EQ(std::filesystem::exists(log), isAsked);
  }
  std::filesystem::remove(log);
}

TEST_F(LibrarySettings, LetProcessInksUnderSpotInksPrintOneOverTheOther) {
  const auto inks = library->GetInkDatabase();
  const auto orange = inks->NewInkByName("ClassicColors", "Orange");
  const auto press = Find(kPress);
  const auto print = [](TProc& proc, const Values& device) {
    std::array<double, 3> lab{};
    EXPECT_EQ(proc.ToLab(device, lab, {}), 0);
    return lab;
  };
  const auto unified = [&](OverprintModel model) {
    return library->GetProcFac()->MakeUnifiedProc(
        {.inks = {inks->NewInkByName("process", "Cyan"), inks->NewInkByName("process", "Magenta"), orange},
         .base = press,
         .inkModel = model});
  };
  const auto miss = [&](const std::array<double, 3>& a, const std::array<double, 3>& b) {
    return TLabSpace(WhiteOfD50()).CalcDeltaE(a, b, TQor::DifferenceFunction::CIE2000);
  };
  const auto ofPress = press->ToInks();
  // The first two inks of the press itself with orange, as a process of three single inks. It is
  // the model for how the unified process should print once the setting is on.
  const auto overprint = library->GetProcFac()->MakeProc({.inks = {ofPress[0], ofPress[1], orange}});
  // All three have the same cyan and magenta. Orange is solid at 0, almost absent at 0.999 and
  // absent at 1.
  const Values strong{0.1, 0.2, 0}, light{0.1, 0.2, 0.999}, none{0.1, 0.2, 1};
  // Both are taken before the setting changes: one to show that the Classic model differs from the
  // overprint at first, the other to show later that the Generic model is left exactly as it was.
  const auto asPressed = print(*unified(OverprintModel::Classic), strong),
             asGeneric = print(*unified(OverprintModel::Generic), strong);
  Set(Settings::kClassicProcess, 1);
  const auto changed = unified(OverprintModel::Classic);
  const auto expected = print(*overprint, strong);
  EXPECT_GT(miss(asPressed, expected), 1);
  EXPECT_LT(miss(print(*changed, strong), expected), 0.1);
  // Without orange the unified process must give exactly the colour of the press with its other
  // two inks empty, whatever the setting does to mixtures.
  EXPECT_EQ(print(*changed, none), print(*press, {0.1, 0.2, 1, 1}));
  // A trace of orange may not make the colour jump, as it would if mixtures with the spot ink were
  // calculated from a different starting point than those without it.
  EXPECT_LT(miss(print(*changed, light), print(*changed, none)), 0.1);
  EXPECT_EQ(print(*unified(OverprintModel::Generic), strong), asGeneric);
}

}  // namespace
