/*
 * Converts between inks, Lab and XYZ with TProcICCDev and holds the results against Little CMS,
 * against the way back and against fixed colours. RandomDevice supplies inks and PeerLab the
 * second opinion; profiles come from the installed ones through Make, or from the sample library
 * through its TProcFac. Further tests take tables out of a profile or darken its white, then
 * expect either another way to the result or a refusal with a message. The message log is shared,
 * so they empty it with TakeMessages before the call whose message they check.
 */
#include <cmath>
#include <limits>
#include <random>
#include <thread>

#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/icc/iccmake.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/messages.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"
#include "support/found_inks.h"
#include "support/library_tree.h"
#include "support/profiles.h"
#include "support/sample_library.h"
#include "tqor/library.h"
#include "tqor/process.h"

namespace {

using TQor::RenderingIntent;
using Colour = std::array<double, 3>;

constexpr int kColours = 10'000;

const std::string kPress = "ghostscript/default_cmyk.icc", kDisplay = "sRGB.icc";

std::shared_ptr<TLibrary> GetLibrary() {
  // Opened on the first call and held until the program ends, so all tests here share one library.
  static const auto library = TQor_Init(SampleLibrary().string());
  return library->Get();
}

std::shared_ptr<TProcICCDev> Make(const std::string& profile) {
  return std::make_shared<TProcICCDev>(GetLibrary(), ReadProfile(profile));
}

std::vector<double> RandomDevice(int inks) {
  // The fixed seed gives the same inks on each call, so separate calls for the same number of inks
  // can be compared. The values lie colour by colour, not ink by ink.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  std::vector<double> device(kColours * inks);
  for (double& value : device) value = anyValue(random);
  return device;
}

double Difference(const double* a, const double* b) {
  // For Lab this is the colour difference of 1976; some tests below use it for XYZ too, where a
  // limit means something else.
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

class IccConversion : public InstalledProfiles {};

// Lab by Little CMS alone, asked with its own numbers.
std::vector<double> PeerLab(const std::string& name, int inks, std::vector<double> device, int intent) {
  const auto profile = Open(ReadProfile(name));
  const Profile lab(cmsCreateLab2Profile(nullptr));
  // Little CMS takes CMYK doubles as percent of ink, while here 1 is bare paper and 0 full ink:
  // 0.8 becomes 100 * (1 - 0.8) = 20 percent. RGB doubles run from 0 to 1 on both sides and stay
  // as they are.
  if (inks == 4)
    for (double& value : device) value = 100 * (1 - value);
  const cmsHTRANSFORM transform = cmsCreateTransform(profile.get(), inks == 4 ? TYPE_CMYK_DBL : TYPE_RGB_DBL,
                                                     lab.get(), TYPE_Lab_DBL, intent, 0);
  // Divided first, then multiplied: 40000 values of four inks are 10000 colours, which need 30000
  // numbers of Lab.
  std::vector<double> result(device.size() / inks * 3);
  cmsDoTransform(transform, device.data(), result.data(), device.size() / inks);
  cmsDeleteTransform(transform);
  return result;
}

TEST_F(IccConversion, AgreesWithLittleCmsByEveryIntent) {
  for (const std::string& name : {kPress, kDisplay}) {
    const auto proc = Make(name);
    const auto device = RandomDevice(proc->GetNrInks());
    std::vector<double> lab(3 * kColours);
    for (int intent = 0; intent < 4; ++intent) {
      // Little CMS counts its intents from 0 for perceptual to 3 for absolute; the values of
      // RenderingIntent lie two higher, so 0 to 3 become 2 to 5.
      ASSERT_EQ(proc->ToLab(device, lab, {.intent = RenderingIntent{intent + 2}}), 0);
      const auto expected = PeerLab(name, proc->GetNrInks(), device, intent);
      double worst = 0;
      for (int i = 0; i < 3 * kColours; i += 3) worst = std::max(worst, Difference(&lab[i], &expected[i]));
      EXPECT_LT(worst, 0.1) << name << ", intent " << intent;
    }
  }
}

TEST_F(IccConversion, MayBeginOnManyThreadsAtOnce) {
  const fs::path file = ProfilePath(kPress);
  ProcHeader header = MakeProcHeader(TICCDeviceProf(file));
  header.name = header.fileName = file.filename().native();
  header.profile = file;
  const auto device = RandomDevice(4);
  const auto convert = [&](TProc& proc) {
    std::vector<double> lab(3 * kColours), back(4 * kColours), quality(kColours);
    EXPECT_EQ(proc.ToLab(device, lab, {.intent = RenderingIntent::Relative}), 0);
    EXPECT_EQ(proc.FromLab(lab, back, quality, RenderingIntent::Relative, {}), 0);
    // Lab, inks and quality go into one list of 3 + 4 + 1 = 8 numbers per colour, so a single
    // comparison covers both directions.
    for (const auto& more : {back, quality}) lab.insert(lab.end(), more.begin(), more.end());
    return lab;
  };
  // Converts alone, on one thread, and gives the result that the others must reach.
  const auto first = std::make_shared<TProcICCDev>(GetLibrary(), header);
  first->SetAdaptWhite(true);
  const auto expected = convert(*first);
  // Equal to the first process but not used before the threads start, so that its very first
  // conversion is asked for by all of them at once. Converting with it earlier would take the
  // point from the test.
  const auto fresh = std::make_shared<TProcICCDev>(GetLibrary(), header);
  fresh->SetAdaptWhite(true);
  std::array<std::vector<double>, 8> results;
  std::vector<std::thread> threads;
  // Each thread writes only to its own element of results, as the captured name is itself a
  // reference to that element. They are read after all threads have been joined.
  for (auto& result : results) threads.emplace_back([&] { result = convert(*fresh); });
  for (auto& thread : threads) thread.join();
  // Compared exactly: no thread may see a half-made state, not even one that changes the last
  // digits.
  for (const auto& result : results) EXPECT_EQ(result, expected);
}

TEST_F(IccConversion, FindsTheInksOfPrintedColours) {
  for (const char* const name : {"ISOCoated_v2_eci.icc", "srgb.icc"}) {
    const auto proc = GetLibrary()->GetProcFac()->MakeProc(name);
    TMap map = proc->MakeConversionMap(RenderingIntent::Absolute, TQor::GamutMapping::OfProcess,
                                       TQor::BlackGeneration::None);
    for (const double black : {1.0, 0.7, 0.0}) {
      // The map is made once and only this value changes between the rounds. For the greys below,
      // 1.0 and 0.7 both go with None and only 0.0 with Maximum.
      map.blackValue = black;
      const Missed missed = PrintThereAndBack(*proc, {.map = &map});
      EXPECT_LT(missed.average, 0.1) << name << " " << black;
      EXPECT_LT(missed.nearlyWorst, 0.5) << name << " " << black;
      EXPECT_EQ(missed.unprintable, 0) << name << " " << black;
      EXPECT_LT(LargestStepOfGreys(*proc, {.blackGeneration = black > 0 ? TQor::BlackGeneration::None
                                                                        : TQor::BlackGeneration::Maximum}),
                0.05);
    }
    // The profile's own table gets wider limits: an average of 1 instead of 0.1, and a few colours
    // may count as unprintable.
    const Missed byTable = PrintThereAndBack(*proc, {.prefersProfileTable = true});
    EXPECT_LT(byTable.average, 1) << name;
    EXPECT_LT(byTable.unprintable, 0.06) << name;
  }
}

// By the reverse of its colours a profile prints them nearly exactly, by its own table only nearly.
TEST_F(IccConversion, GoesBackByTheTableWhereThatIsWanted) {
  const auto press = GetLibrary()->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc"),
             sevenInks = GetLibrary()->GetProcFac()->MakeProc("Seven inks.icc");
  std::string ownProfile = ReadFile(SampleLibrary() / "r/icc/ISOCoated_v2_eci.icc").value();
  // Replaces as many bytes as it puts in, so everything behind keeps its place in the profile.
  // This mark alone turns the profile into one for which IsHouseICCProc is true.
  ownProfile.replace(kCreatorPlace, kOwnCreator.size(), kOwnCreator);
  const auto own = std::make_shared<TProcICCDev>(GetLibrary(), ownProfile),
             forced = std::make_shared<TProcICCDev>(GetLibrary(), ownProfile);
  ASSERT_TRUE(own->IsHouseICCProc());
  EXPECT_EQ(TQor_ProcICCSetForceB2A(forced, true), 0);
  // A process of another kind has no such setting and is answered with -1.
  EXPECT_EQ(TQor_ProcICCSetForceB2A(TQor_ProcLabNew(nullptr, 5000), true), -1);
  // An ordinary profile follows the wish of the caller. One with the own creator ignores the wish
  // and uses its table only when forced, and then also without being asked.
  const struct {
    std::shared_ptr<TProc> proc;
    bool prefersTable, usesTable;
  } cases[] = {{press, false, false}, {press, true, true},       {own, false, false},    {own, true, false},
               {forced, false, true}, {sevenInks, false, false}, {sevenInks, true, true}};
  for (const auto& [proc, prefersTable, usesTable] : cases) {
    SCOPED_TRACE(proc->GetName() + (prefersTable ? ", by the table" : ""));
    const TProc::FromXYZPar par{.prefersProfileTable = prefersTable};
    // The average tells which way was taken: the reverse search stays below 0.1, as the test
    // before this one demands, and the table does not.
    EXPECT_EQ(PrintThereAndBack(*proc, par).average > 0.1, usesTable);

    auto& profile = dynamic_cast<TProcICCDev&>(*proc);
    EXPECT_EQ(profile.UsesProfileB2A(par), usesTable);
    if (!usesTable) continue;
    std::vector<double> device(proc->GetNrInks()), withoutQuality(device);
    double quality = 0;
    const Colour xyz{30, 20, 10};
    EXPECT_EQ(profile.FromXYZOneInit(xyz, device, quality, par), 0);
    // Must give exactly the inks of FromXYZOneInit, only without judging them.
    EXPECT_EQ(profile.FindInksByTable(xyz, withoutQuality, par), 0);
    EXPECT_EQ(withoutQuality, device);
  }
}

// Also where black is so steep that nobody finds all inks.
TEST_F(IccConversion, CallsOnlyPrintedWhatIsPrinted) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  std::vector<double> lab;
  // L runs from 0 to 100, a and b from -60 to 60, so many colours lie beyond what the profiles
  // reach. A braced list is evaluated from left to right, which fixes the order in which the
  // random numbers are used.
  for (int i = 0; i < kColours; ++i)
    lab.insert(lab.end(), {100 * anyValue(random), 120 * anyValue(random) - 60, 120 * anyValue(random) - 60});
  const auto processes = GetLibrary()->GetProcFac();
  const std::shared_ptr<TProc> profiles[] = {
      processes->MakeProc("ISOCoated_v2_eci.icc"), processes->MakeProc("Seven inks.icc"),
      Make("ghostscript/ps_cmyk.icc"), Make("ghostscript/gray_to_k.icc"), Make("Gray.icc")};
  for (const auto& profile : profiles)
    for (const bool byTable : {false, true}) {
      SCOPED_TRACE(profile->GetName() + (byTable ? ", by the table" : ""));
      std::vector<double> device(kColours * profile->GetNrInks()), quality(kColours), printed(lab.size());
      ASSERT_EQ(
          profile->FromLab(lab, device, quality, RenderingIntent::Relative, {.prefersProfileTable = byTable}),
          0);
      ASSERT_EQ(profile->ToLab(device, printed, {.intent = RenderingIntent::Relative}), 0);
      double worst = 0;
      // A quality of 0 or more claims that the colour is printed, and only such colours are
      // measured again. A negative one admits a miss, so its distance does not count.
      for (int i = 0; i < kColours; ++i)
        if (quality[i] >= 0) worst = std::max(worst, Difference(&lab[3 * i], &printed[3 * i]));
      EXPECT_LT(worst, 1.01);
    }
}

TEST_F(IccConversion, HasAnAnswerForEveryColour) {
  constexpr double kNone = std::numeric_limits<double>::quiet_NaN(),
                   kEndless = std::numeric_limits<double>::infinity();
  // Five colours: one with NaN, the printable 30, 30, 25, one with infinity, and two that are
  // finite but far from any print.
  const std::vector<double> xyz{kNone, 20, 20, 30, 30, 25, 1, kEndless, 1, 1e300, 0, 0, -50, 900, 3};
  const auto press = GetLibrary()->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  for (const bool byTable : {false, true}) {
    // Filled with 7, which is no ink value, so an ink that is never written fails the range check
    // below. NaN fails it as well, as it compares false with both limits.
    std::vector<double> device(20, 7), quality(5);
    ASSERT_EQ(press->FromXYZ(xyz, device, quality, {.prefersProfileTable = byTable}), 0);
    for (const double value : device) EXPECT_TRUE(value >= 0 && value <= 1);
    // Colours 0 and 2 hold a number that is not finite. They get bare paper, four times 1, and the
    // lowest quality there is, so a caller can tell them from a near miss.
    for (const int none : {0, 2}) {
      EXPECT_EQ(quality[none], -kEndless);
      EXPECT_EQ(std::ranges::count(std::span(device).subspan(4 * none, 4), 1), 4) << none;
    }
    EXPECT_EQ(quality[1], 0);
    // The first ink of colour 1. It must not be bare paper, or the fallback of the colours without
    // an answer could pass for a result.
    EXPECT_LT(device[4], 1);
    EXPECT_LT(quality[3], 0);
    EXPECT_LT(quality[4], 0);
  }
}

TEST_F(IccConversion, AdaptsAColouredWhiteWhenAsked) {
  const auto proc = Make(kPress);
  const std::vector<double> paper(4, 1.0), grey(4, 0.8);
  std::array<double, 3> own, white, expected, colour;
  ASSERT_EQ(proc->GetWhiteXYZ(nullptr, nullptr, own), 0);
  GetLibrary()->GetWhiteXYZ(nullptr, nullptr, white);
  // The paper must be clearly away from the white of the library, otherwise the checks below would
  // hold without any adapting.
  ASSERT_GT(Difference(own.data(), white.data()), 5);

  proc->SetAdaptWhite(true);
  const auto copy = std::static_pointer_cast<TProcICCDev>(proc->Copy("copy"));
  // The setting must survive both ways of copying, the constructor and Copy.
  for (const auto& adapted : {std::make_shared<TProcICCDev>(*proc), copy}) {
    ASSERT_EQ(adapted->ToXYZOneInit(paper, colour, {}), 0);
    EXPECT_LT(Difference(colour.data(), white.data()), 1e-9);
    ASSERT_EQ(adapted->GetWhiteXYZ(nullptr, nullptr, colour), 0);
    EXPECT_LT(Difference(colour.data(), white.data()), 1e-9) << "the white of relative Labs";
    // This variant leaves the adapting out and still gives the profile's own white.
    ASSERT_EQ(adapted->DoToXYZVariant(paper, colour, {}), 0);
    EXPECT_LT(Difference(colour.data(), own.data()), 1e-9);

    std::vector<double> back(4);
    double quality = -1;
    ASSERT_EQ(adapted->ToXYZOneInit(grey, expected, {}), 0);
    // The way back has to undo the adapting before it looks for inks; if it did not, the colour
    // printed from them would miss the expected one.
    ASSERT_EQ(adapted->FromXYZOneInit(expected, back, quality, {}), 0);
    ASSERT_EQ(adapted->ToXYZOneInit(back, colour, {}), 0);
    EXPECT_LT(Difference(colour.data(), expected.data()), 1);
  }
}

TEST_F(IccConversion, DoWithoutTheTablesThatAProfileLacks) {
  const auto without = [](std::initializer_list<cmsTagSignature> tags) {
    const auto profile = Open(ReadProfile(kPress));
    // Writing a null pointer makes Little CMS remove the tag.
    for (const auto tag : tags) cmsWriteTag(profile.get(), tag, nullptr);
    return std::make_shared<TProcICCDev>(GetLibrary(), BytesOf(profile));
  };
  std::vector<double> device(4, 0.5), lab(3);
  TakeMessages();
  // Without this table the conversion still succeeds and only leaves a message, so a caller who
  // looks at the return value alone learns nothing of it.
  EXPECT_EQ(without({cmsSigAToB1Tag})->ToLab(device, lab, {}), 0);
  EXPECT_EQ(
      TakeMessages().back().text,
      "TProcICCDev::CreateToXYZMethod : Cannot get absolute rendering intent method for dev->XYZ method");
  // With no table to inks left, they are found by reversing the table to colours. Preferring the
  // profile's table then changes nothing, and the inks are equal to the last digit.
  const auto oneWay = without({cmsSigBToA0Tag, cmsSigBToA1Tag, cmsSigBToA2Tag});
  EXPECT_EQ(oneWay->ToLab(device, lab, {}), 0);
  EXPECT_EQ(oneWay->FromLab(lab, device, {}, RenderingIntent::Absolute, {}), 0);
  std::vector<double> preferred(4);
  EXPECT_EQ(oneWay->FromLab(lab, preferred, {}, RenderingIntent::Absolute, {.prefersProfileTable = true}), 0);
  EXPECT_EQ(preferred, device);
}

TEST_F(IccConversion, RefusesAProfileWhosePaperHasNoColour) {
  const auto blackTable = Open(ReadProfile(kPress));
  const auto pipeline = cmsPipelineAlloc(nullptr, 4, 3);
  // Without values the table is filled with zeros, so each mixture of inks, bare paper included,
  // has no lightness.
  cmsPipelineInsertStage(pipeline, cmsAT_END, cmsStageAllocCLut16bit(nullptr, 2, 4, 3, nullptr));
  for (const auto tag : {cmsSigAToB0Tag, cmsSigAToB1Tag}) cmsWriteTag(blackTable.get(), tag, pipeline);
  // Writing a tag stores a copy, so one pipeline serves both tags and is freed here.
  cmsPipelineFree(pipeline);
  const auto withWhite = [](const std::string& profile, double share) {
    const auto changed = Open(ReadProfile(profile));
    // The white of D50 scaled by the share: 0.0005 leaves a Y of 0.0005, which a press may not
    // have, while 0.01 is still taken.
    const cmsCIEXYZ white{0.9642 * share, share, 0.8249 * share};
    cmsWriteTag(changed.get(), cmsSigMediaWhitePointTag, &white);
    return BytesOf(changed);
  };
  constexpr double kNearlyNothing = 0.0005, kBlackBoard = 0.01;
  // The same nearly black white is refused for a press but taken for a screen, so the rule depends
  // on the kind of profile.
  const struct {
    const char* name;
    std::string profile;
    bool isTaken;
  } cases[]{{"Black table", BytesOf(blackTable), false},
            {"Nearly black", withWhite(kPress, kNearlyNothing), false},
            {"Black board", withWhite(kPress, kBlackBoard), true},
            {"Relative", withWhite(kPress, 1), true},
            {"Screen", withWhite("sRGB.icc", kNearlyNothing), true}};
  const LibraryTree tree;
  const auto library = tree.Open();
  TProcFac& processes = *library->Get()->GetProcFac();
  for (const auto& [name, profile, isTaken] : cases) {
    SCOPED_TRACE(name);
    EXPECT_TRUE(SaveFile(tree.root / "new.icc", profile));
    std::ostringstream stream;
    // The process itself can be made and written; only the factory refuses it. Both ways in, from
    // a buffer and from a file, must decide alike.
    TProcICCDev(library->Get(), profile).ForBinaryStream(stream);
    TakeMessages();
    EXPECT_EQ(processes.MakeProcFromBuffer(stream.view()) != nullptr, isTaken);
    EXPECT_EQ(processes.ImportICCProfile(tree.root / "new.icc", name) != nullptr, isTaken);
    if (isTaken) continue;
    EXPECT_EQ(
        TakeMessages().back().text,
        "\"" + std::string(name) + "\" has no colour for the bare paper, to which all others are compared.");
  }
}

TEST_F(IccConversion, OpensAStoredProfileWhosePaperIsNearlyBlackAndExportsNone) {
  const LibraryTree tree;
  const auto profile = Open(ReadProfile(kPress));
  const cmsCIEXYZ white{0.0005, 0.0005, 0.0004};
  cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, &white);
  fs::create_directories(tree.root / "w/icc");
  // Put in its folder before the library is opened, so it passes none of the checks of an import.
  // Such a profile must stay usable.
  EXPECT_TRUE(SaveFile(tree.root / "w/icc/Stored.icc", BytesOf(profile)));
  const auto library = tree.Open();
  const auto stored = library->Get()->GetProcFac()->MakeProc("Stored.icc");
  ASSERT_TRUE(stored);
  EXPECT_EQ(stored->Load(), 0);
  stored->Unload();
  TakeMessages();
  // Handing the profile on is refused, and before anything is written: not even an empty target
  // may be left behind.
  EXPECT_EQ(stored->Export(tree.root / "exported", {}), -1);
  EXPECT_FALSE(fs::exists(tree.root / "exported"));
  EXPECT_EQ(TakeMessages().back().text,
            "\"Stored.icc\" has no colour for the bare paper, to which all others are compared.");
}

}  // namespace
