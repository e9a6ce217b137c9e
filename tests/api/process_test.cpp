/*
 * Checks the process functions of the API against a sample library: converting between inks and
 * colours, gamut, matching, profile data, export and import, storage and removal, and the answers
 * to senseless input. Each test of the fixture opens its own copy of that library and one press
 * from it, so it can write and delete there. Several tests hold a result against the fixture's
 * Lab(), which converts inks of that press. Device values run from 1 for bare paper to 0 for solid
 * ink, while the matching functions speak in percent of ink.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <cstdlib>
#include <fstream>

#include "support/sample_library.h"
#include "tqor/illuminants.h"
#include "tqor/inkdatabase.h"
#include "tqor/library.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

namespace {

using Colour = std::array<double, 3>;
using Inks = std::array<double, 4>;

constexpr const char* kPress = "ISOCoated_v2_eci.icc";

// Straight-line distance in Lab, the unit of the tolerances below: a difference of (3, 4, 0) gives
// 5.
double Distance(const Colour& a, const Colour& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

// What a host program calls, over a library of its own.
class HostProcesses : public testing::Test {
 protected:
  // The order matters: members are built from top to bottom, so the copy exists before the library
  // opens it, and the library before the press is looked up. They go in reverse, the press first.
  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> library = TQor_Init(sample.root.string());
  const std::shared_ptr<TProc> press = TQor_ProcDBNew(library, kPress);

  Colour Lab(const Inks& device, bool relative) const {
    Colour lab{};
    // EXPECT and not ASSERT, which cannot be used in a function that returns a value; a failed
    // conversion is reported and the test goes on.
    EXPECT_EQ(TQor_ProcToLAB(press, relative, device.data(), lab.data(), nullptr, 1), 0);
    return lab;
  }
};

}  // namespace

TEST_F(HostProcesses, PrintPaperAndSolids) {
  ASSERT_TRUE(press);
  EXPECT_LT(Distance(Lab({1, 1, 1, 1}, true), {100, 0, 0}), 0.01) << "paper is white to itself";
  EXPECT_LT(Distance(Lab({0, 1, 1, 1}, false), {55, -37, -50}), 1) << "solid cyan";
  EXPECT_LT(Distance(Lab({1, 1, 1, 0}, false), {16, 0, 0}), 1) << "solid black";
}

TEST_F(HostProcesses, FindTheInksOfAColour) {
  const Colour skin{70, 18, 20}, glow{60, 120, 20};
  for (const auto& [lab, isPrintable] : {std::pair(skin, true), std::pair(glow, false)}) {
    Inks device;
    double quality;
    // The call succeeds for both colours: one that cannot be printed is still given inks, and the
    // three checks below must agree on telling it apart. A negative quality marks it as out of
    // reach.
    ASSERT_EQ(TQor_ProcFromLAB(press, false, lab.data(), device.data(), &quality, nullptr, {}, {}, 1, nullptr,
                               {}, 0, TQor::BlackGeneration::OfProcess, true),
              0);
    EXPECT_EQ(Distance(Lab(device, false), lab) < 2, isPrintable);
    EXPECT_EQ(quality >= 0, isPrintable);
    EXPECT_EQ(TQor_ProcIsInsideGamut(press, nullptr, 0, lab.data()), isPrintable);
  }
}

// Also as people write it down.
TEST_F(HostProcesses, CanPrintTheColourOfTheirPaper) {
  for (const char* const name :
       {kPress, "Uncoated press.icc", "Sample press", "CMYKOGV_ClassicColors", "Seven inks.icc"}) {
    const auto any = TQor_ProcDBNew(library, name);
    const std::vector<double> noInk(TQor_ProcGetNrInks(any), 1);
    Colour paper{};
    ASSERT_EQ(TQor_ProcToLAB(any, false, noInk.data(), paper.data(), nullptr, 1), 0) << name;
    EXPECT_TRUE(TQor_ProcIsInsideGamut(any, nullptr, 0, paper.data())) << name;
    // Rounding to one decimal, such as 94.97 to 95, can push the paper up to 0.05 outside the
    // gamut in each value; the gamut test must leave room for that.
    for (double& value : paper) value = std::round(10 * value) / 10;
    EXPECT_TRUE(TQor_ProcIsInsideGamut(any, nullptr, 0, paper.data())) << name;
  }
}

TEST_F(HostProcesses, PrintNothingButNumbers) {
  char text[256];
  std::vector<std::shared_ptr<TInk>> inks;
  for (const char* const name : {"Cyan", "Magenta", "Yellow", "Black"})
    inks.push_back(TIDB_GetInk(library, "process", name));
  // A process computed from four inks, with black at index 3, beside the press that rests on a
  // profile: both kinds have to refuse.
  const auto ofInks =
      TQor_ProcNew(library, inks, 3, "inks", text, sizeof text, nullptr, TQor::OverprintModel::Classic);
  const Inks device{std::nan(""), 1, 1, 1};
  Colour colour;
  for (const auto& proc : {press, ofInks}) {
    EXPECT_NE(TQor_ProcToLAB(proc, false, device.data(), colour.data(), nullptr, 1), 0);
    EXPECT_NE(TQor_ProcToXYZ(proc, device.data(), colour.data(), nullptr, 1), 0);
    EXPECT_FALSE(TQor_ProcToMeasurement(proc, device.data(), false));
  }
}

TEST_F(HostProcesses, MatchAColourByPrintingIt) {
  const Colour skin{70, 18, 20};
  Inks percent;
  // The inks come back in percent and the return value is the remaining distance; -1 stands for
  // failure, as the last call shows.
  EXPECT_LT(TQor_ProcMatchLab(library, kPress, skin.data(), false, percent.data()), 0.5);
  Inks device;
  // From percent to device values: 30 percent of ink becomes 1 - 0.3 = 0.7.
  std::ranges::transform(percent, device.begin(), [](double ink) { return 1 - ink / 100; });
  EXPECT_LT(Distance(Lab(device, false), skin), 0.5);

  const Inks asked = percent, start{20, 30, 30, 0};
  // The search starts without black, and its answer has to stay without it even though maximum
  // black generation is asked for.
  const double nearest = TQor_ProcMatchLabGuess(press, skin.data(), false, percent.data(), start.data(),
                                                false, true, 0, {}, {}, 0, TQor::BlackGeneration::Maximum);
  EXPECT_LT(nearest, 1);
  EXPECT_EQ(percent[3], 0);
  // The guess has overwritten percent, so the first answer is put back to show that a call that
  // fails leaves the array alone.
  percent = asked;
  EXPECT_EQ(TQor_ProcMatchLab(library, "none", skin.data(), false, percent.data()), -1);
  EXPECT_EQ(percent, asked);
}

TEST_F(HostProcesses, MatchAColourInTheirOwnLight) {
  std::vector<std::shared_ptr<TInk>> inks;
  for (const Colour& solid : {Colour{55, -37, -50}, {48, 74, -3}, {89, -5, 93}})
    inks.push_back(TIDB_GetColorInk(library, "lab", solid.data()));
  // There is no black among these inks, hence -1 as its index, and the process is set to
  // illuminant A, unlike the press, which answers for D50.
  const auto inShop = TQor_ProcNew(library, inks, -1, "In the shop", nullptr, 0,
                                   TQor_GetIlluminant(library, "CIE Illuminant A"), true);
  const Colour device{0.8, 0.4, 0.6};
  Colour lab, percent, printed;
  // The wanted colour is itself a print, of 20, 60 and 40 percent ink, so inks that match it are
  // known to exist.
  ASSERT_EQ(TQor_ProcToLAB(inShop, false, device.data(), lab.data()), 0);
  EXPECT_LT(TQor_ProcMatchLabGuess(inShop, lab.data(), false, percent.data()), 0.5);
  for (double& value : percent) value = 1 - value / 100;
  ASSERT_EQ(TQor_ProcToLAB(inShop, false, percent.data(), printed.data()), 0);
  EXPECT_LT(Distance(printed, lab), 0.5);
}

TEST_F(HostProcesses, RefuseAnotherLightThanTheirOwn) {
  const Inks paper{1, 1, 1, 1};
  struct {
    const char* light;
    int result;
  } cases[] = {{"D50", 0}, {"CIE Illuminant D50", 0}, {"D65", 1}};
  for (const auto& [light, result] : cases) {
    Colour xyz;
    EXPECT_EQ(TQor_ProcToXYZ(press, paper.data(), xyz.data(), TQor_GetIlluminant(library, light), 1), result)
        << light;
  }
}

TEST_F(HostProcesses, TellWhatTheyAre) {
  EXPECT_STREQ(TQor_ProcGetName(press), kPress);
  EXPECT_STREQ(TQor_ProcGetType(press), "print");
  EXPECT_EQ(TQor_ProcGetNrInks(press), 4);
  EXPECT_EQ(TQor_ProcGetKInk(press), 3);
  EXPECT_EQ(TQor_ProcGetInkInfo(press).at(2), TQor::InkInfo("process", "Yellow"));
  EXPECT_EQ(TQor_ProcGetInkSet(press, true), TQor::InkSet::CMYK);
  EXPECT_TRUE(TQor_ProcIsICCProc(press));
  EXPECT_FALSE(TQor_ProcIsVanuICCProc(press));
  EXPECT_TRUE(TQor_ProcIsReadOnly(press, false));
  // Starts as true so that the check below proves that the call clears it.
  bool failed = true;
  EXPECT_EQ(TQor_ProcGetContentHash(press, failed).size(), 32u);
  EXPECT_FALSE(failed);
}

TEST_F(HostProcesses, TellOfTheirProfiles) {
  char text[256];
  EXPECT_EQ(TQor_ProcICCGetProfileDescriptionTag(press, text), 0);
  EXPECT_STRNE(text, "");
  EXPECT_EQ(TQor_ProcICCGetCopyRightTag(press, text), 0);
  Colour white;
  ASSERT_EQ(TQor_ProcICCGetMediaWhitePointTag(press, white.data()), 0);
  EXPECT_NEAR(white[1], 0.9, 0.1);
  unsigned char major, minor, month, day, hour, minute;
  unsigned int year = 0;
  ASSERT_EQ(TQor_ProcICCGetHeaderData(press, &major, &minor, &month, &day, &hour, &minute, &year), 0);
  EXPECT_EQ(major, 2);
  EXPECT_GT(year, 2000u);
  EXPECT_EQ(TQor_ProcICCGetNrOfGridPointsA2B(press), 9);
  EXPECT_EQ(TQor_ProcICCGetNrOfGridPointsB2A(press), 33);
  EXPECT_FALSE(TQor_ProcIsICCProcWithPrivateTag(press));
  const char* blackGeneration = nullptr;
  EXPECT_EQ(TQor_ProcICCGetGCRName(press, &blackGeneration), 0);
  EXPECT_TRUE(blackGeneration);

  int size = 0;
  // The caller owns the buffer and releases it with free; size tells its length, as a profile
  // contains zero bytes and cannot be read as a C string.
  const std::unique_ptr<char, decltype(&std::free)> profile(TQor_ProcICCToBinaryStream(press, &size),
                                                            std::free);
  ASSERT_TRUE(profile);
  EXPECT_EQ(std::string(profile.get(), size), ReadFile(sample.root / "r" / "icc" / kPress));

  const auto lab = TQor_ProcDBNew(library, "lab");
  EXPECT_EQ(TQor_ProcICCGetCopyRightTag(press, nullptr), -1);
  EXPECT_EQ(TQor_ProcICCGetCopyRightTag(lab, text), -1);
  EXPECT_EQ(TQor_ProcICCGetNrOfGridPointsA2B(lab), -1);
  EXPECT_EQ(TQor_ProcICCGetGamutMappingTechnique(lab), TQor::GamutMapping::OfProcess);
}

TEST_F(HostProcesses, GoThroughAFileIntoAnotherLibrary) {
  const std::string file = (sample.root / "w" / "press.exported").string();
  ASSERT_EQ(TQor_ProcExport(press, file.c_str(), {{"note", {'a', 'b'}}}, {}), 0);

  const SampleCopy otherSample;
  const auto other = TQor_Init(otherSample.root.string());
  std::map<std::string, std::vector<char>> streams;
  EXPECT_FALSE(TQor_ProcNewImport(other, file.c_str(), 0, kPress, &streams)) << "the name is taken";
  const auto imported = TQor_ProcNewImport(other, file.c_str(), 0, "New press.icc", &streams);
  ASSERT_TRUE(imported);
  EXPECT_EQ(streams.at("note"), (std::vector<char>{'a', 'b'}));
  ASSERT_EQ(TQor_ProcSave(imported, "New press.icc", false, nullptr, nullptr), 0);

  const auto listed = TQorDB_ProcScan(other, "print");
  EXPECT_NE(std::ranges::find(listed, "New press.icc"), listed.end());
  const Inks device{0.3, 0.5, 0.8, 0.9};
  Colour lab;
  ASSERT_EQ(TQor_ProcToLAB(imported, false, device.data(), lab.data(), nullptr, 1), 0);
  // Compared without tolerance: the file must carry the process exactly, so that both libraries
  // compute the same numbers.
  EXPECT_EQ(lab, Lab(device, false));

  std::string changed = ReadFile(file).value();
  // Flips the lowest bit of the byte in the middle, for instance 0x61 to 0x60; the length of the
  // file stays the same.
  changed[changed.size() / 2] ^= 1;
  SaveFile(file, changed);
  EXPECT_FALSE(TQor_ProcNewImport(other, file.c_str(), 1, kPress, nullptr));
}

TEST_F(HostProcesses, StayWhileSomebodyHoldsThem) {
  ASSERT_EQ(TQorDB_ProcCopy(library, kPress, "Copy.icc", false), 0);
  auto copy = TQor_ProcDBNew(library, "Copy.icc");
  ASSERT_TRUE(copy);
  // The handle in copy keeps the process in use, and -2 tells that apart from other failures. Once
  // reset drops it, the same call succeeds.
  EXPECT_EQ(TQorDB_ProcRem(library, "Copy.icc", false), -2);
  copy.reset();
  EXPECT_EQ(TQorDB_ProcRem(library, "Copy.icc", false), 0);
  EXPECT_FALSE(TQor_ProcDBNew(library, "Copy.icc"));
  EXPECT_EQ(TQorDB_ProcRem(library, kPress, false), -1) << "it lies in the read area";
}

TEST_F(HostProcesses, RefuseToBeStoredWhereNobodyCouldReadThem) {
  // Written past the library, into its resource file, so the library has to synchronize before it
  // knows the process.
  std::ofstream(sample.root / "w/cmn/zelqor_proc.res")
      << "[proc_global]\n[proc_Foreign]\ntype=print\nsubtype=nandk\nnrinks=4\n";
  ASSERT_EQ(TQor_Synchronize(library), TQor::SynchronizationResult::Synchronized);
  const std::string file = (sample.root / "w" / "press.exported").string();
  const std::vector cyan{TIDB_GetInk(library, "process", "Cyan")};
  const std::vector tooMany(65, cyan.front());
  const auto unified = TQor_ProcUnifiedNew(library, cyan, kPress, -1, "", nullptr, nullptr, 0, {});
  const struct {
    const char* what;
    std::shared_ptr<TProc> proc;
    bool hasHash;
  } cases[] = {{"unified", unified, false},
               {"measured", TQor_ProcDBNew(library, "Foreign"), false},
               {"colours themselves", TQor_ProcDBNew(library, "lab"), true},
               {"65 inks", TQor_ProcNew(library, tooMany, -1, "", nullptr, 0, nullptr, true), true}};
  for (const auto& [what, proc, hasHash] : cases) {
    ASSERT_TRUE(proc) << what;
    EXPECT_EQ(TQor_ProcExport(proc, file.c_str(), {}, {}), -1) << what;
    EXPECT_EQ(TQor_ProcSave(proc, "Stored", true, nullptr, nullptr), -1) << what;
    EXPECT_FALSE(fs::exists(file)) << what;
    bool failed = false;
    TQor_ProcGetContentHash(proc, failed);
    EXPECT_EQ(failed, !hasHash) << what;
  }
  // Copying inside the library is held to the same rule, and no half-made copy may turn up under
  // the new name.
  EXPECT_EQ(TQorDB_ProcCopy(library, "Foreign", "Copy", false), -1);
  EXPECT_FALSE(TQor_ProcDBNew(library, "Copy"));
}

TEST_F(HostProcesses, AreFoundWhateverTheNameOfTheirProfileLooksLike) {
  // In the file name a tilde and two hexadecimal digits stand for one character: ~20 is a space,
  // ~41 an A and ~25 a percent sign. The library knows the process by the decoded name.
  const std::pair<const char*, const char*> names[] = {
      {"a~20b.icc", "a b.icc"}, {"~41.icc", "A.icc"}, {"50~25 K.icc", "50% K.icc"}};
  const fs::path folder = sample.root / "w/icc";
  for (const auto& [file, name] : names) fs::copy_file(sample.root / "r/icc" / kPress, folder / file);
  // The profiles were put into the folder behind the library's back; it finds them when it
  // synchronizes.
  ASSERT_EQ(TQor_SynchronizeICCProfiles(library), TQor::SynchronizationResult::Synchronized);
  const Inks solid{};
  for (const auto& [file, name] : names) {
    Colour lab{};
    EXPECT_EQ(TQor_ProcToLAB(TQor_ProcDBNew(library, name), false, solid.data(), lab.data(), nullptr, 1), 0)
        << name;
    EXPECT_EQ(lab, Lab(solid, false)) << name;
    EXPECT_EQ(TQorDB_ProcRem(library, name, true), 0) << name;
    EXPECT_FALSE(fs::exists(folder / file)) << name;
  }
}

TEST_F(HostProcesses, RefuseWhatMakesNoSense) {
  const Inks paper{1, 1, 1, 1};
  Colour lab;
  Inks device;
  EXPECT_EQ(TQor_ProcToXYZ(press, nullptr, lab.data(), nullptr, 1), 1);
  // A count of 200 with no output array is refused, while a count of 0 makes null arrays
  // acceptable.
  EXPECT_EQ(TQor_ProcToLAB(press, true, paper.data(), nullptr, nullptr, 200), 1);
  EXPECT_EQ(TQor_ProcToLAB(press, true, nullptr, nullptr, nullptr, 0), 0) << "no colours, no arrays";
  EXPECT_EQ(TQor_ProcFromXYZ(press, nullptr, device.data(), nullptr, nullptr, {}, 1, nullptr), -1);
  EXPECT_FALSE(TQor_ProcIsInsideGamut(press, nullptr, 0, nullptr));
  EXPECT_FALSE(TQor_ProcToMeasurement(press, nullptr, false));
  EXPECT_EQ(TQor_GetGamutData(press, nullptr, 0, nullptr, nullptr, {}), 1);
  EXPECT_EQ(TQor_GetProcFromInk(library, "process", "Cyan", nullptr), -1);

  // One ink fails here as its name and book are null; the same call with both given succeeds in
  // the next test. A million is refused as well.
  for (const int inks : {1, 1'000'000})
    EXPECT_EQ(
        TQorDB_ProcAdd(library, "Planned", "print", 0, 200, inks, 0, nullptr, nullptr, nullptr, -1, 0, 0, {}),
        -1);
  // An index past the last ink is no error: the call returns 0 and the process then has no black
  // ink.
  EXPECT_EQ(TQor_ProcSetKInk(press, 4), 0);
  EXPECT_EQ(TQor_ProcGetKInk(press), -1) << "there is no fifth ink";
}

TEST_F(HostProcesses, HaveNoColoursBeforeTheyAreMeasured) {
  const char *const ink = "Cyan", *const book = "process";
  ASSERT_EQ(TQorDB_ProcAdd(library, "Planned", "print", 0, 200, 1, 0, nullptr, &ink, &book, -1, 0, 0, {}), 0);
  const auto planned = TQor_ProcDBNew(library, "Planned");
  ASSERT_TRUE(planned);
  double paper = 1;
  Colour lab{};
  EXPECT_EQ(TQor_ProcToLAB(planned, false, &paper, lab.data(), nullptr, 1), -1);
  EXPECT_EQ(TQor_ProcFromXYZ(planned, lab.data(), &paper, nullptr, nullptr, {}, 1, nullptr), -1);
}

TEST(EmptyProcesses, AreAnsweredAndNotCrashedOn) {
  double values[4] = {1, 1, 1, 1};
  // Starts at 7 so that the 0 below shows that the call writes its output even when it fails.
  int triangles = 7;
  bool failed = false;
  EXPECT_EQ(TQor_ProcGetName(nullptr), nullptr);
  EXPECT_EQ(TQor_ProcGetNrInks(nullptr), 0);
  EXPECT_EQ(TQor_ProcGetKInk(nullptr), -1);
  EXPECT_EQ(TQor_ProcGetInkSet(nullptr, true), TQor::InkSet::Unknown);
  EXPECT_EQ(TQor_ProcGetContentHash(nullptr, failed), "error getting content hash");
  EXPECT_TRUE(failed);
  EXPECT_EQ(TQor_ProcToXYZ(nullptr, values, values, nullptr, 1), 1);
  EXPECT_EQ(TQor_ProcToLAB(nullptr, true, values, values, nullptr, 1), 1);
  EXPECT_EQ(TQor_ProcFromXYZ(nullptr, values, values, nullptr, nullptr, {}, 1, nullptr), -1);
  EXPECT_EQ(TQor_GetGamutData(nullptr, nullptr, 0, &triangles, nullptr, {}), -1);
  EXPECT_EQ(triangles, 0);
  EXPECT_EQ(TQor_ProcSetInkType(nullptr, "UV"), -1);
  EXPECT_EQ(TQor_ProcSave(nullptr, "name", true, nullptr, nullptr), -1);
  EXPECT_FALSE(TQor_ProcDBNew(nullptr, kPress));
  EXPECT_EQ(TQorDB_ProcFlush(nullptr), -1);
  TQor_ProcSetIsEditedProc(nullptr, true);
}
