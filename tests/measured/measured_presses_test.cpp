/*
 * Tests presses built from measured charts against a simulated Press that can tell the true colour
 * of any inks. A chart is printed on the Press, its measurements become a TProcNAndK or TProcMC,
 * and the predictions of that process are compared with the Press or with its own way back from
 * colour to inks. Further tests derive other processes from these: of four inks, on other paper,
 * averaged, or read from bytes. Device values run from 1 for no ink to 0 for solid, in the order
 * of the inks, and colours lie in flat arrays of three values each.
 */
#include <gtest/gtest.h>

#include <map>
#include <numbers>
#include <sstream>

#include "devicelink/cached_profile.h"
#include "ink/tbackground.h"
#include "measured/press_of_charts.h"
#include "measured/tprocmc.h"
#include "measured/tprocnandk.h"
#include "platform/files/files.h"
#include "platform/icc/iccprofile.h"
#include "process/minimal_tag.h"
#include "process/tprocempty.h"
#include "process/tprocfac.h"
#include "support/charts.h"
#include "support/found_inks.h"
#include "support/library_tree.h"
#include "support/measured_press.h"
#include "support/measurements.h"
#include "tqor/process.h"

namespace {

// Plain Euclidean distance, used for Lab as well as XYZ. It reads three values from either span
// without looking at their sizes.
double Difference(std::span<const double> a, std::span<const double> b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

// Tells colours, but not what was measured.
class ProfileOfSeven : public TProcEmpty {
 public:
  // Keeps a reference, so the press must outlive this object. Preparing it here lets DoToXYZ pass
  // its calls straight on.
  explicit ProfileOfSeven(TProcMC& press) : TProcEmpty(press.GetLibrary(), press.GetHeader()), press_(press) {
    press.PrepareToXYZ({});
  }
  // The base class stands for a process without data, but this one does answer with colours.
  bool IsEmptyProc() const override { return false; }
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override {
    return press_.DoToXYZ(device, xyz, par);
  }

 private:
  TProcMC& press_;
};

class MeasuredPresses : public testing::Test {
 protected:
  // Takes the layout by value and moves it on, so a caller that needs the same layout for several
  // presses can pass it by copy.
  template <class Kind>
  std::shared_ptr<Kind> Make(TProcFileData::Layout layout, const Press& press, const char* name = "Press 1") {
    return MakeMeasuredPress<Kind>(library, std::move(layout), press, name);
  }

  // How far random colours of these inks are from what the press prints, on average and at 99 %.
  std::pair<double, double> MissedBy(TProc& proc, const Press& press, const std::vector<bool>& inks) {
    constexpr int kColours = 20'000;
    // The fixed seed gives the same colours in each run, so the limits in the tests are compared
    // with numbers that don't wander.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> anyValue(0, 1);
    std::vector<double> device, lab(3 * kColours), differences;
    // Inks that don't print stay at 1. Each colour takes inks.size() values in a row, which is how
    // the loop below finds colour i again.
    for (int i = 0; i < kColours; ++i)
      for (const bool prints : inks) device.push_back(prints ? anyValue(random) : 1);
    // This has to be an EXPECT: an ASSERT returns without a value, which a function with a result
    // can't do.
    EXPECT_EQ(proc.ToLab(device, lab, {}), 0);
    double sum = 0;
    for (int i = 0; i < kColours; ++i) {
      const auto real = press.Lab(std::span(device).subspan(i * inks.size(), inks.size()));
      differences.push_back(Difference(real, std::span(lab).subspan(3 * i, 3)));
      sum += differences.back();
    }
    std::ranges::sort(differences);
    // After sorting, index 20000 * 99 / 100 = 19800 leaves 199 larger differences above the one
    // returned.
    return {sum / kColours, differences[kColours * 99 / 100]};
  }

  // The library comes from opened, which comes from tree, so these three must keep their order.
  // They are destroyed in reverse, the files last.
  const LibraryTree tree;
  const std::shared_ptr<TQorLibrary> opened = tree.Open();
  const std::shared_ptr<TLibrary> library = opened->Get();
  const Press offset{"cmyk", {.gain = 0.12}}, sevenInks{"cmykogv", {.gain = 0.12}};
};

TEST_F(MeasuredPresses, TellWhatTheyPrint) {
  const auto press = Make<TProcNAndK>(FourInks(), offset);
  const auto data = press->GetData();
  // At the patches of the chart the press has to repeat the measurements almost exactly. The wider
  // limits after this loop are for random colours, which mostly fall between patches and have to
  // be interpolated.
  for (int patch = 0; patch < data->GetNrOfSamples(); ++patch) {
    const auto device = data->GetMeasurement(patch)->GetCoord();
    std::array<double, 3> lab;
    ASSERT_EQ(press->ToLab(device, lab, {}), 0);
    EXPECT_LT(Difference(lab, offset.Lab(device)), 0.01);
    std::array<double, 3> onPaper;
    // ToLabOneInit must give the colour relative to the paper, so it is compared with the relative
    // intent and not with the absolute colour from above.
    ASSERT_EQ(press->ToLab(device, lab, {.intent = TQor::RenderingIntent::Relative}), 0);
    ASSERT_TRUE(press->ToLabOneInit(device, onPaper, {}));
    EXPECT_LT(Difference(onPaper, lab), 1e-6);
  }
  const auto [average, nearlyWorst] = MissedBy(*press, offset, std::vector(4, true));
  EXPECT_LT(average, 0.4);
  EXPECT_LT(nearlyWorst, 1.2);
}

TEST_F(MeasuredPresses, PrintTheirPaperWithoutAPatchOfIt) {
  // No level is 1, so unprinted paper is missing from the chart. The press must still know it, as
  // the first case demands.
  const Levels levels{0.9, 0.5, 0.1};
  const auto press =
      Make<TProcNAndK>(LayoutOf(TQor::InkSet::CMYK, {SeriesOf("cmyk", "cmyk", levels, levels)}), offset);
  const struct {
    std::vector<double> device;
    // Tight at the paper and at the measured level 0.9. Halfway between, at 0.95, the colour is
    // estimated, so 2.5 is allowed.
    double most;
  } cases[]{{{1, 1, 1, 1}, 0.01}, {{0.95, 0.95, 0.95, 0.95}, 2.5}, {{0.9, 0.9, 0.9, 0.9}, 0.01}};
  for (const auto& [device, most] : cases) {
    std::array<double, 3> lab, xyz, measured;
    ASSERT_EQ(press->ToLab(device, lab, {}), 0);
    EXPECT_LT(Difference(lab, offset.Lab(device)), most) << device[0];
    ASSERT_EQ(press->ToXYZOneInit(device, xyz, {}), 0);
    // The spectrum of the same inks, seen in the default light by the default observer, has to
    // give the XYZ that was told directly. Otherwise the two ways through the press would
    // disagree.
    press->ToMeasurement(device, true)
        ->GetXYZ(*library->GetDefaultIlluminant(), *library->GetDefaultObserver(), measured);
    EXPECT_LT(Difference(xyz, measured), 0.01) << device[0];
  }
}

TEST_F(MeasuredPresses, FindTheInksOfTheirColours) {
  const auto press = Make<TProcNAndK>(FourInks(), offset);
  const Missed missed = PrintThereAndBack(*press, {});
  EXPECT_LT(missed.average, 0.05);
  EXPECT_LT(missed.nearlyWorst, 0.5);
}

TEST_F(MeasuredPresses, OfSevenInksAreAsGoodWithinTheirGroups) {
  const auto press = Make<TProcMC>(SevenInks(), sevenInks);
  EXPECT_TRUE(press->IsExtendedGamutProc());
  // The masks follow the order cmykogv, so they stand for cmyk, omyk and cgyk. Random colours stay
  // within one group here, where the chart has measurements to interpolate between.
  for (const auto& [inks, limit] : {std::pair(std::vector<bool>{1, 1, 1, 1, 0, 0, 0}, 0.7),
                                    {std::vector<bool>{0, 1, 1, 1, 1, 0, 0}, 0.7},
                                    {std::vector<bool>{1, 0, 1, 1, 0, 1, 0}, 0.7}})
    EXPECT_LT(MissedBy(*press, sevenInks, inks).first, limit);
}

// No chart has them. The surface of inks reflects some light, whatever lies under it: of dark board that is
// much of what shadows have.
TEST_F(MeasuredPresses, PrintAllInksOverEachOtherOnAnyPaper) {
  // The limits shrink with the paper's reflectance, from 4.5 on white to 1 on dark board, where
  // the colours have less room to differ.
  const struct { double paper, mostMissed; } cases[]{{1, 4.5}, {0.4, 3}, {0.07, 1}};
  for (const auto& [paper, mostMissed] : cases) {
    const Press press("cmykog", {.paper = paper});
    const auto measured = Make<TProcMC>(SixInks(), press);
    EXPECT_LT(MissedBy(*measured, press, std::vector(6, true)).first, mostMissed) << paper;
  }
}

TEST_F(MeasuredPresses, OfSevenInksFindTheInksOfWhatTheyPrint) {
  const auto press = Make<TProcMC>(SevenInks(), sevenInks);
  constexpr int kColours = 2000;
  constexpr std::string_view kGroups[] = {"cmyk", "omyk", "cgyk", "cmvk"};
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  std::vector<double> device;
  // Colours take the groups in turn and leave the other inks at 1. Colour 1, for example, belongs
  // to "omyk", so cyan, green and violet don't print. Thus each colour is one that the press can
  // reach with a group of its chart.
  for (int i = 0; i < kColours; ++i)
    for (const char ink : std::string_view("cmykogv"))
      device.push_back(kGroups[i % 4].find(ink) == std::string_view::npos ? 1 : anyValue(random));
  std::vector<double> lab(3 * kColours), again(lab), quality(kColours);
  ASSERT_EQ(press->ToLab(device, lab, {}), 0);

  // All inks, then without orange, black, cyan, and every extra ink.
  for (const std::vector<bool>& mask : {std::vector<bool>(7, true),
                                        {1, 1, 1, 1, 0, 1, 1},
                                        {1, 1, 1, 0, 1, 1, 1},
                                        {0, 1, 1, 1, 1, 1, 1},
                                        {1, 1, 1, 1, 0, 0, 0}}) {
    std::vector<double> found(7 * kColours);
    ASSERT_EQ(
        press->FromLab(lab, found, quality, TQor::RenderingIntent::Absolute, {.limits = {.mask = mask}}), 0);
    ASSERT_EQ(press->ToLab(found, again, {}), 0);
    double ofAll = 0, ofPrintable = 0;
    // A negative quality marks a colour that the allowed inks can't reach. Both sums are divided
    // by all 2000 colours, so ofPrintable is the part of the overall average that comes from
    // reachable ones.
    for (int i = 0; i < kColours; ++i) {
      const double missed = Difference(std::span(lab).subspan(3 * i, 3), std::span(again).subspan(3 * i, 3));
      ofAll += missed / kColours;
      if (quality[i] >= 0) ofPrintable += missed / kColours;
    }
    EXPECT_LT(ofPrintable, 0.05);
    // With all inks allowed, each colour was printable to begin with, so the average of all must
    // be small too. With fewer inks some colours are out of reach, and only the reachable ones are
    // held to the limit.
    EXPECT_TRUE(ofAll < 0.05 || mask != std::vector<bool>(7, true)) << ofAll;
    // An ink that is masked out must be exactly 1, not merely close to it. Value i belongs to ink
    // i % 7.
    for (std::size_t i = 0; i < found.size(); ++i) ASSERT_TRUE(mask[i % 7] || found[i] == 1);
  }
}

// Tables may begin with extra inks.
TEST_F(MeasuredPresses, FindTheirInksInAnyOrder) {
  for (const std::string_view inks : {"gcmyk", "cmyovgk", "cmykvgo"}) {
    const Patches patches = ExtendedChart(inks);
    const TCgats table(Measure(Press(inks), patches));
    // Neither an ink set nor the place of black is given, so both have to follow from the table.
    const auto press = MakePressOfCharts(library, {.tables = {&table}}, nullptr, nullptr);
    ASSERT_TRUE(press) << inks;
    EXPECT_TRUE(press->IsExtendedGamutProc()) << inks;
    std::vector<double> device, lab(3 * patches.size()), again(lab);
    // Charts count ink in percent and devices count down from 1, so 30 % becomes 0.7.
    for (const auto& patch : patches)
      for (const double percent : patch) device.push_back(1 - percent / 100);
    ASSERT_EQ(press->ToLab(device, lab, {}), 0);
    // Overwrites the inks of the chart with those found for its colours. The second ToLab
    // therefore tells what the found inks print, and a different mixture with the same colour is
    // as good.
    ASSERT_EQ(press->FromLab(lab, device, {}, {}), 0);
    ASSERT_EQ(press->ToLab(device, again, {}), 0);
    double sum = 0, most = 0;
    for (std::size_t i = 0; i < lab.size(); i += 3) {
      const double missed = Difference(std::span(lab).subspan(i, 3), std::span(again).subspan(i, 3));
      sum += missed;
      most = std::max(most, missed);
    }
    // The average runs over patches, as lab holds three values for each.
    EXPECT_LT(sum / patches.size(), 0.02) << inks;
    EXPECT_LT(most, 2) << inks;
  }
}

TEST_F(MeasuredPresses, OfSevenInksPrintWithLittleBlackWhereTheLibrarySaysSo) {
  const std::array darkGrey{35.0, 0.0, 0.0};
  for (const auto& [settings, hasBlack] :
       {std::pair("", true), {"useminimalblack=1\noldblackgeneration=2\n", false}}) {
    // The file has to be written and the configuration reloaded before the press is made. The
    // configuration remembers its answers, so without the reload the second round could still work
    // with those of the first.
    ASSERT_TRUE(SaveFile(tree.root / "w/cmn/qor.cfg", std::string("[mcseparation]\n") + settings));
    library->ReloadConfig();
    const auto press = Make<TProcMC>(SevenInks(), sevenInks);
    std::vector<double> device(7);
    std::array<double, 3> printed;
    ASSERT_EQ(press->FromLab(darkGrey, device, {}, {.blackGeneration = TQor::BlackGeneration::OfProcess}), 0);
    // Value 3 is black. Below 0.9 means that more than a tenth of it prints. Both settings must
    // still hit the same grey, so less black has to be made up for by other inks.
    EXPECT_EQ(device[3] < 0.9, hasBlack) << settings;
    press->ToLab(device, printed, {});
    EXPECT_LT(Difference(printed, darkGrey), 0.5);
  }
}

// What these print alone is not known, so no policy can prefer them.
TEST_F(MeasuredPresses, UseAllInksWhereTheFirstFourWereNeverMeasuredTogether) {
  // Cyan, magenta, yellow and black are each in one of these series, but no series has all four.
  std::vector<Grid::Series> series;
  for (const char* const inks : {"omyk", "cgyk"})
    series.push_back(SeriesOf("cmykog", inks, kFiveLevels, kFiveLevels));
  const auto press =
      Make<TProcMC>(LayoutOf(TQor::InkSet::CMYKOG, std::move(series)), Press("cmykog", {.gain = 0.12}));
  // The ink below looks the press up by its name, so it has to be saved first.
  ASSERT_EQ(press->Save("Press 1", false), 0);
  // In the order cmykog: 10 % magenta, 20 % yellow and 90 % orange, a mixture within the measured
  // group "omyk".
  const std::vector<double> orange{1, 0.9, 0.8, 1, 0.1, 1};
  std::vector<double> found(6), quality(1);
  std::array<double, 3> lab, printed;
  ASSERT_EQ(press->ToLab(orange, lab, {}), 0);
  const TInk ink(library, {}, cdbi_color_new(library, lab, "lab"));
  for (const auto policy :
       {TQor::CmykPolicy::Off, TQor::CmykPolicy::WithinTolerance, TQor::CmykPolicy::Always}) {
    // Even the policy that always asks for the first four inks must hit the colour here, both when
    // the press is asked directly and when TInk passes the same options on.
    const TProc::FromLabOptions options{.cmykPolicy = policy};
    ASSERT_EQ(press->FromLab(lab, found, quality, options), 0);
    ASSERT_EQ(press->ToLab(found, printed, {}), 0);
    EXPECT_LT(Difference(printed, lab), 0.1);
    const auto ofInk = ink.GetValue("Press 1", options);
    ASSERT_TRUE(ofInk);
    ASSERT_EQ(press->ToLab(ofInk->values, printed, {}), 0);
    EXPECT_LT(Difference(printed, lab), 0.1);
  }
  // Unless it is told to leave the others out.
  ASSERT_EQ(press->FromLab(lab, found, quality, {.limits = press->KeepToCmyk({})}), 0);
  // Orange stays off, so magenta has to take its part and rises from 10 % to more than 30 %.
  EXPECT_EQ(found[4], 1);
  EXPECT_LT(found[1], 0.7);
}

TEST_F(MeasuredPresses, GiveTheirFirstFourInks) {
  // The same mixture twice, for four inks and for seven with the extra ones off.
  const std::vector<double> four{0.6, 0.35, 0.9, 0.8}, seven{0.6, 0.35, 0.9, 0.8, 1, 1, 1};
  const auto grouped = Make<TProcMC>(SevenInks(), sevenInks);
  // The first source has measurements of its first four inks, the second only answers with
  // colours. The four inks must come out well from either. The wrapper refers to grouped, which
  // lives until the end of the test.
  for (const auto& press : {std::static_pointer_cast<TProc>(grouped),
                            std::static_pointer_cast<TProc>(std::make_shared<ProfileOfSeven>(*grouped))}) {
    const auto first = TProcNAndK::MakeOfCmyk(press);
    ASSERT_TRUE(first);
    std::array<double, 3> lab, expected;
    ASSERT_EQ(first->ToLab(four, lab, {}), 0);
    ASSERT_EQ(press->ToLab(seven, expected, {}), 0);
    EXPECT_LT(Difference(lab, expected), 0.5);
  }
}

TEST_F(MeasuredPresses, GiveTheirCmykWhateverTheOrderOfInks) {
  using enum TQor::InkSetInk;
  const std::map<char, TQor::InkSetInk> inkOf{{'c', Cyan},  {'m', Magenta}, {'y', Yellow},
                                              {'k', Black}, {'o', Orange},  {'g', Green}};
  for (const std::string order : {"cmyko", "ocmyk", "cmyok", "kocmy", "yckom", "gkyomc"}) {
    // The place of black is told apart from the inks, since it differs with the order: 0 in
    // "kocmy", but 2 in "yckom".
    TProcFileData::Layout layout{
        .grid = Grid::Make(static_cast<int>(order.size()), {SeriesOf(order, "omyk", kFiveLevels, kFiveLevels),
                                                            SeriesOf(order, "cmyk", kFiveLevels, kSixLevels)})
                    .value(),
        .inks = {},
        .kInk = static_cast<int>(order.find('k'))};
    for (const char ink : order) layout.inks.emplace_back(inkOf.at(ink));
    const auto press = Make<TProcMC>(std::move(layout), Press(order, {.gain = 0.12}));
    const auto cmyk = TProcNAndK::MakeOfCmyk(press);
    ASSERT_TRUE(cmyk) << order;
    // Wherever black stood in the press, the process made of it has the usual order, with black
    // last.
    EXPECT_EQ(cmyk->GetKInk(), 3) << order;
    EXPECT_EQ(cmyk->GetInkInfo(), GetInksInInkSet(TQor::InkSet::CMYK)) << order;
    for (const std::vector<double>& four :
         {std::vector<double>{0, 1, 1, 1}, {1, 0, 1, 1}, {1, 1, 0, 1}, {1, 1, 1, 0}, {0.6, 0.35, 0.9, 0.8}}) {
      std::vector<double> all(order.size(), 1.0);
      // Moves each value to where its ink stands in this press. In "yckom" the last mixture
      // becomes 0.9, 0.6, 0.8, 1, 0.35, with orange left at 1.
      for (int ink = 0; ink < 4; ++ink) all[order.find("cmyk"[ink])] = four[ink];
      std::array<double, 3> lab, expected;
      ASSERT_EQ(cmyk->ToLab(four, lab, {}), 0);
      ASSERT_EQ(press->ToLab(all, expected, {}), 0);
      EXPECT_LT(Difference(lab, expected), 0.01) << order << ": " << testing::PrintToString(four);
    }
  }
}

TEST_F(MeasuredPresses, HaveAProfileOfFourInksAsLongAsTheyAreThere) {
  const auto press = Make<TProcMC>(SevenInks(), sevenInks);
  ASSERT_EQ(press->Save("Press 1", false), 0);
  const fs::path file = GetCachedICCProcName(*press);
  // Although the press has seven inks, its profile is made for four.
  EXPECT_EQ(TICCDeviceProf(file).GetNrInks(), 4);
  // The press is still held by this test, so it is told to remove it even when in use. The profile
  // must go with it, or a later press of the same name could find the old one.
  EXPECT_EQ(library->GetProcFac()->RemoveProc("Press 1", TProcFac::InUse::removeToo), 0);
  EXPECT_FALSE(IsExistingNonDirectory(file));
}

TEST_F(MeasuredPresses, HaveAGamutOfTheInksThatMayPrint) {
  const auto four = Make<TProcNAndK>(FourInks(), offset);
  const auto seven = Make<TProcMC>(SevenInks(), sevenInks);
  const auto apart =
      Make<TProcMC>(LayoutOf(TQor::InkSet::CMYKOG, {SeriesOf("cmykog", "omyk", kFiveLevels, kFiveLevels),
                                                    SeriesOf("cmykog", "cgyk", kFiveLevels, kFiveLevels)}),
                    Press("cmykog"));
  // Faces, strips down to black, and fans. The first press was measured at six levels, the other at five.
  constexpr int kFour = 6 * 25 + 12 * 25 + 6 * 5, kFirstFour = 6 * 16 + 12 * 16 + 6 * 4;
  constexpr int kExtraFaces = 4 * 16, kExtraInk = kExtraFaces + 8 * 16 + 4 * 4;
  // Without a value for triangles the call is expected to fail, as it does when a press of four
  // inks is asked for its first four only. An empty mask leaves all inks in: for seven inks that
  // makes 312 + 3 * 208 = 936 triangles.
  const struct {
    std::shared_ptr<TProc> press;
    bool firstFourOnly;
    std::vector<bool> mask;
    std::optional<int> triangles;
  } cases[] = {{four, false, {}, kFour},
               {four, false, {true, true, true, false}, 12 * 25},
               {four, true, {}, std::nullopt},
               {seven, false, {}, kFirstFour + 3 * kExtraInk},
               {seven, false, {true, true, true, true, false, true, false}, kFirstFour + kExtraInk},
               {seven, false, {true, true, true, false, true, false, false}, 12 * 16 + kExtraFaces},
               {seven, true, {}, kFirstFour},
               // Cyan and magenta were never measured together, nor were all first inks.
               {apart, false, {}, kFirstFour - 2 * 16 - 2 * 32 - 6 * 4 + 2 * (kExtraInk - 4 * 4)}};
  for (const auto& [press, firstFourOnly, mask, triangles] : cases) {
    std::vector<double> vertices;
    EXPECT_EQ(press->GetGamutData(&vertices, nullptr, firstFourOnly, mask), triangles);
    // Three corners with three coordinates make nine numbers to a triangle, and a refused call
    // must leave the list empty.
    EXPECT_EQ(std::ssize(vertices), 9 * triangles.value_or(0));
  }
  // No colour is darker than the solids that were measured together.
  const std::vector<double> solids{0, 0, 0, 0, 1, 1, 1, 1, 0, 0, 0, 0, 1, 1,
                                   0, 1, 0, 0, 1, 0, 1, 0, 0, 1, 0, 1, 1, 0};
  std::vector<double> labs(12), vertices;
  ASSERT_EQ(seven->ToLab(solids, labs, {}), 0);
  seven->GetGamutData(&vertices, nullptr, false, {});
  // Every third value is a lightness, in the labs as in the vertices below. A darker vertex would
  // mean that the gamut promises combinations of inks nobody has measured.
  const double darkest = std::min({labs[0], labs[3], labs[6], labs[9]});
  for (std::size_t i = 0; i < vertices.size(); i += 3) ASSERT_GE(vertices[i], darkest);
}

TEST_F(MeasuredPresses, TravelAsBytes) {
  // A second library that has never seen the presses, so whatever the receiver knows about them
  // must come from the tag.
  const LibraryTree there;
  const auto receiver = there.Open();
  for (const auto& press : {std::shared_ptr<TProc>(Make<TProcNAndK>(FourInks(), offset)),
                            std::shared_ptr<TProc>(Make<TProcMC>(SevenInks(), sevenInks))}) {
    const auto tag = zelqor_min_tag_make(*press);
    ASSERT_TRUE(tag);
    const auto brought = zelqor_min_tag_make_proc(*receiver->Get(), *tag);
    ASSERT_TRUE(brought);
    EXPECT_EQ(brought->GetInkInfo(), press->GetInkInfo());
    // Two colours, so the inks below take twice the number of inks of the press.
    const std::vector<double> greens{60, -40, 30, 40, -20, 10};
    std::vector<double> inks(2 * press->GetNrInks()), broughtInks(inks.size()), quality(2), lab(6), again(6);
    ASSERT_EQ(press->FromLab(greens, inks, quality, {}), 0);
    ASSERT_EQ(brought->FromLab(greens, broughtInks, quality, {}), 0);
    // Compared without tolerance: the bytes have to carry the press so exactly that even the
    // search for inks ends at the same values.
    EXPECT_EQ(broughtInks, inks);
    ASSERT_EQ(press->ToLab(inks, lab, {}), 0);
    ASSERT_EQ(brought->ToLab(inks, again, {}), 0);
    EXPECT_EQ(again, lab);
  }
}

TEST_F(MeasuredPresses, KnowWhichInksWereMeasuredTogether) {
  const auto press = Make<TProcMC>(SevenInks({1, 0}, {1, 0.5, 0}), sevenInks);
  EXPECT_TRUE(press->HasCMYSeries());
  // Magenta and orange at half, both in the group "omyk" and both on a level of this coarse chart.
  std::vector<double> device{1, 0.5, 1, 1, 0.5, 1, 1.0};
  EXPECT_TRUE(press->AcceptsChannelValues(device));
  EXPECT_TRUE(press->InkCombinationIsMeasured(device));
  device[5] = 0.9;  // green with orange
  EXPECT_FALSE(press->AcceptsChannelValues(device));
  // Orange and green share no group. The little green is given up and the rest is kept, so the
  // mixture is again the one from the start.
  EXPECT_TRUE(press->SnapToMeasuredCombination(device));
  EXPECT_EQ(device, (std::vector<double>{1, 0.5, 1, 1, 0.5, 1, 1}));
}

TEST_F(MeasuredPresses, TellTheirSpectra) {
  const auto press = Make<TProcMC>(SevenInks(), sevenInks);
  // Gives the largest error at any single wavelength, so that a good average can't hide one bad
  // place in the spectrum.
  const auto worstOf = [&](const std::vector<double>& device) {
    const auto measured = press->ToMeasurement(device, true);
    const auto real = sevenInks.Print(device);
    double worst = 0;
    for (int i = 0; i < TSpectrum::kCount; ++i)
      worst = std::max(worst, std::abs(measured->GetUniformSpectrum()[i] - real[i]));
    return worst;
  };
  // From here on the limits widen: first a mixture the chart holds, then one between its patches,
  // then orange with green, which has to be estimated from what each does apart.
  EXPECT_LT(worstOf({0.5, 0.25, 1, 1, 1, 1, 1}), 1e-9);
  EXPECT_LT(worstOf({0.6, 0.35, 1, 0.8, 1, 1, 1}), 0.02);
  EXPECT_LT(worstOf({1, 1, 1, 1, 0.6, 0.6, 1}), 0.1) << "never measured together";
  EXPECT_EQ(press->ToInks().size(), 7);
}

TEST_F(MeasuredPresses, KnowTheHighlightsOfRenamedInks) {
  const auto press = Make<TProcNAndK>(FourInks(), offset);
  const TQor::InkInfo renamed("Mine", "Blue");
  // Set under the old name and read under the new one: the highlight belongs to the ink's place in
  // the press. All four inks get the same name, and the answer must still be the value given to
  // cyan.
  ASSERT_TRUE(press->SetBump({"process", "Cyan"}, 0.97));
  ASSERT_EQ(press->SetInks(std::vector(4, renamed)), 0);
  EXPECT_EQ(press->GetBump(renamed), std::pair(0.97, 0.8));
  // Changes the first number of the pair only; the 0.8 stays as it was.
  ASSERT_TRUE(press->SetBump(renamed, 0.95));
  EXPECT_EQ(press->GetBump(renamed), std::pair(0.95, 0.8));
}

TEST_F(MeasuredPresses, PrintOnOtherPaper) {
  const auto press = Make<TProcNAndK>(FourInks(), offset);
  ASSERT_EQ(press->Save("Press 1", false), 0);
  // Reflects 40 % at each wavelength, so Y is 40 on a scale where perfect white has 100, whatever
  // the light.
  const std::vector<double> reflectance(TSpectrum::kCount, 0.4);
  const auto foil = std::make_shared<TInk>(library, TInk::Description{.name = "foil"},
                                           cdbi_color_new(library, reflectance, "spec"));
  const auto onFoil = TQor_ProcCopyWithBackground(press, foil);
  ASSERT_TRUE(onFoil);
  std::array<double, 3> xyz;
  ASSERT_EQ(onFoil->ToXYZ(std::vector(4, 1.0), xyz, {}), 0);
  EXPECT_NEAR(xyz[1], 40, 0.01);
  EXPECT_FALSE(onFoil->ToLabOneInit(std::vector(4, 1.0), xyz, {})) << "It isn't the own paper.";
  EXPECT_LT(PrintThereAndBack(*onFoil, {}).average, 0.05);
  // The spectrum of the unprinted foil has to follow the new background too, not just the colour
  // computed from it.
  const auto spectrum = onFoil->ToMeasurement(std::vector(4, 1.0), true);
  EXPECT_NEAR(spectrum->GetUniformSpectrum()[20], 0.4, 0.02);
}

TEST_F(MeasuredPresses, ShowTheirBoardInAnyLight) {
  std::vector<double> brown(TSpectrum::kCount);
  // Reflectance rises with the wavelength, so the XYZ of this board changes with the light. A grey
  // one wouldn't show whether the illuminant is taken into account.
  for (std::size_t i = 0; i < brown.size(); ++i) brown[i] = 0.1 + 0.015 * static_cast<double>(i);
  const auto board =
      std::make_shared<TInk>(library, TInk::Description(), cdbi_color_new(library, brown, "spec"));
  const auto onBoard = Make<TProcNAndK>(FourInks(), offset)
                           ->Copy("On board", std::make_shared<TWFC>(std::make_shared<TBackground>(board)));
  ASSERT_TRUE(onBoard);
  for (const char* const name : {"D50", "F11", "A"}) {
    const TIlluminant* const light = library->GetIlluminant(name);
    ASSERT_TRUE(light) << name;
    std::array<double, 3> shown;
    ASSERT_EQ(onBoard->ToXYZ(std::vector(4, 1.0), shown, {.illuminant = light}), 0);
    // No ink prints, so the press must show just what the board shows by itself in the same light.
    EXPECT_LT(Difference(shown, *board->GetXYZ(light, nullptr, TQor::RenderingIntent::Absolute)), 0.01)
        << name;
  }
}

TEST_F(MeasuredPresses, ComeFromTablesAndBecomeTables) {
  TCgats::Lists lists = Measure(offset, StandardChart(), {.wavelengths = 36});
  const auto row = lists.device.begin() + 500;
  // Device values and spectra are turned by the same 500 rows, so they still belong together, but
  // the paper no longer stands where a sorted chart has it. The factory has to find the patches by
  // their inks.
  std::rotate(lists.device.begin(), row, lists.device.end());
  std::rotate(lists.spectra.begin(), lists.spectra.begin() + 500, lists.spectra.end());
  const TCgats table(lists);
  std::vector<int> rows;
  std::string error;
  TProcFac& factory = *library->GetProcFac();
  TProcFac::Charts charts{.tables = {&table}, .inkSet = TQor::InkSet::CMYK, .name = "Chart"};
  charts.info.substrate = "Gloss 135";
  const auto press = factory.MakeProcFromCGATS(charts, &rows, &error);
  ASSERT_TRUE(press) << error;
  EXPECT_EQ(factory.FindProc("Chart"), press);
  EXPECT_EQ(press->GetHeader().substrate, "Gloss 135");
  // Holds for each patch of the press the row of the table it came from, or a negative number if
  // it came from none.
  EXPECT_GE(std::ranges::count_if(rows, [](int row) { return row >= 0; }), kStandardGridPatches);
  const auto data = std::static_pointer_cast<TProcData>(press)->GetData();
  // Follows each patch back to its row: the inks must be those of the table, turned from percent
  // into device values.
  for (int patch = 0; patch < std::ssize(rows); ++patch)
    for (int ink = 0; ink < 4 && rows[patch] >= 0; ++ink)
      ASSERT_NEAR(data->GetMeasurement(patch)->GetCoord()[ink], 1 - lists.device[rows[patch]][ink] / 100,
                  1e-9);
  const auto [average, nearlyWorst] = MissedBy(*press, offset, std::vector(4, true));
  EXPECT_LT(average, 0.6);
  EXPECT_EQ(press->ToCgats(false)->GetNrSamples(), std::ssize(rows) + 1);
  // The name is taken and the charts don't ask to replace it, so nothing is made and the reason is
  // told.
  EXPECT_FALSE(factory.MakeProcFromCGATS(charts, nullptr, &error)) << "there is one already";
  EXPECT_FALSE(error.empty());

  // Nor does a damaged chart take its place.
  lists = Measure(offset, FullGrid(4, {0, 50, 100}));
  // The first patch is the one without ink. Replacing is allowed below, so the refusal can only
  // come from this patch and not from the name.
  lists.lab[0] = {0, 0, 0};
  const TCgats withoutPaper(lists);
  charts.tables = {&withoutPaper};
  charts.replaces = true;
  EXPECT_FALSE(factory.MakeProcFromCGATS(charts, nullptr, &error));
  EXPECT_EQ(error, "The paper has no colour, or was misread.");
}

TEST_F(MeasuredPresses, PrintRampsWithoutStepsAlsoWhenTheirChartsScatter) {
  // Greys from paper to black, then from hue to hue, where other inks print.
  std::vector<double> lab;
  constexpr int kSteps = 720;
  // Lightness falls from 98 to about 18 in steps of 1/9.
  for (int i = 0; i < kSteps; ++i) lab.insert(lab.end(), {98 - i / 9.0, 0, 0});
  for (int i = 0; i < kSteps; ++i) {
    const double hue = 2 * std::numbers::pi * i / kSteps;
    // A circle of radius 25 in 720 steps, so neighbours are about 0.22 apart.
    lab.insert(lab.end(), {55, 25 * std::cos(hue), 25 * std::sin(hue)});
  }
  const struct {
    std::string inks;
    TQor::InkSet set;
    Patches chart;
  } cases[] = {{"cmyk", TQor::InkSet::CMYK, StandardChart()},
               {"cmykogv", TQor::InkSet::CMYKOGV, ExtendedChart("cmykogv")}};
  for (const auto& [inks, set, chart] : cases) {
    const Press press(inks, {.gain = 0.12});
    // The chart is measured with scatter, but the ramps are judged by the Press itself. A step
    // seen there is one in the inks and not in the noise.
    const TCgats table(Measure(press, chart, {.wavelengths = 36, .scatter = Scatter::usual}));
    std::string error;
    const auto proc = library->GetProcFac()->MakeProcFromCGATS(
        {.tables = {&table}, .inkSet = set, .name = inks}, nullptr, &error);
    ASSERT_TRUE(proc) << error;
    for (const auto black : {TQor::BlackGeneration::None, TQor::BlackGeneration::OfProcess}) {
      std::vector<double> device(lab.size() / 3 * inks.size());
      ASSERT_EQ(proc->FromLab(lab, device, {}, {.blackGeneration = black}), 0);
      const auto print = [&](int i) {
        return press.Lab(std::span(device).subspan(i * inks.size(), inks.size()));
      };
      // Index kSteps is where the greys end and the circle starts, a jump that is meant to be
      // there. Elsewhere neighbours may print up to 0.5 apart, more than twice what was asked for.
      for (int i = 1; i < 2 * kSteps; ++i)
        ASSERT_TRUE(i == kSteps || Difference(print(i), print(i - 1)) < 0.5) << inks << ' ' << i;
    }
  }
}

TEST_F(MeasuredPresses, OfOlderFilesAverageWhenTheirChartsAreEqual) {
  const Press light("cmyk", {.density = 0.7});
  const struct {
    const char* name;
    const Press& press;
    // "Light" and "Grid" come from the same Press but with different charts, so it is the charts
    // that keep them from being averaged.
    int gridSteps;
  } files[] = {{"Dark", offset, 0}, {"Light", light, 0}, {"Grid", light, 5}};
  TProcFac& factory = *library->GetProcFac();
  std::vector<std::shared_ptr<TProc>> presses;
  for (const auto& [name, press, gridSteps] : files) {
    // Such a press is a file of measurements beside a header. Both have to be in place before the
    // factory is asked for it by name.
    SaveFile(tree.root / "w/cmn" / (name + std::string(".meas")), Measure(press, ChartFor(press, gridSteps)));
    ProcHeader header = MakeHeaderOfKind("print", "xyzdevproc");
    header.name = name;
    header.kInk = 3;
    for (const auto& ink : FourInks().inks) header.inks.push_back({ink.GetInkName(), ink.GetBookName()});
    ASSERT_EQ(factory.AddProc(header), 0);
    presses.push_back(factory.MakeProc(name));
  }
  const std::vector weights{1.0, 3.0};
  ASSERT_EQ(factory.ProcAverage(std::span(presses).first(2), weights, "Mean"), 0);
  EXPECT_EQ(factory.ProcAverage(std::span(presses).last(2), weights, "None"), -1);
  for (const std::vector<double>& solid : {std::vector<double>{0, 1, 1, 1}, {0, 0, 1, 1}, {1, 1, 1, 0}}) {
    const auto dark = offset.XYZ(solid), pale = light.XYZ(solid);
    std::array<double, 3> mean;
    ASSERT_EQ(factory.MakeProc("Mean")->ToXYZ(solid, mean, {}), 0);
    // Weights 1 and 3 are scaled to a sum of 1 and applied to XYZ. Values of 20 and 60 would give
    // (20 + 3 * 60) / 4 = 50.
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(mean[i], (dark[i] + 3 * pale[i]) / 4, 0.01);
  }
}

TEST_F(MeasuredPresses, AverageToWhatTheyHaveInCommon) {
  const auto layout = LayoutOf(TQor::InkSet::CMYK, {SeriesOf("cmyk", "cmyk", {1, 0}, {1, 0.5, 0})});
  const auto one = Make<TProcNAndK>(layout, offset), same = Make<TProcNAndK>(layout, offset),
             grey = Make<TProcNAndK>(layout, Press("cmyk", {.paper = 0.5}));
  TProcFac& factory = *library->GetProcFac();
  const std::vector<std::shared_ptr<TProc>> alike{one, same}, different{one, grey};
  // Averaging equal presses must change nothing, whatever the weights. That is checked below with
  // inks between the levels of the chart.
  EXPECT_EQ(factory.ProcAverage(alike, std::vector{1.0, 3.0}, "Same"), 0);
  EXPECT_EQ(factory.ProcAverage(different, std::vector{1.0, 3.0}, "Mean"), 0);
  // Refused because the name was taken by the call before, and the next one because of its
  // negative weight.
  EXPECT_EQ(factory.ProcAverage(different, std::vector{1.0, 3.0}, "Mean"), -1);
  EXPECT_EQ(factory.ProcAverage(different, std::vector{1.0, -1.0}, "None"), -1);
  const std::vector<double> device{0.7, 0.2, 1, 0.9};
  std::array<double, 3> xyz, mean, expected;
  one->ToXYZ(device, expected, {});
  factory.MakeProc("Same")->ToXYZ(device, xyz, {});
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(xyz[i], expected[i], 1e-9);
  std::array<double, 3> a, b;
  one->PaperWhiteToXYZ(nullptr, nullptr, a);
  grey->PaperWhiteToXYZ(nullptr, nullptr, b);
  factory.MakeProc("Mean")->PaperWhiteToXYZ(nullptr, nullptr, mean);
  // The average reaches the paper as well, with the same weights as the inks.
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(mean[i], (a[i] + 3 * b[i]) / 4, 1e-9);
}

TEST_F(MeasuredPresses, AreReadWholeOrNotAtAll) {
  const auto press = Make<TProcMC>(SevenInks({1, 0}, {1, 0}), sevenInks);
  std::ostringstream out;
  ASSERT_TRUE(press->ForBinaryStream(out));
  const std::string whole = out.str();
  TProcFac& factory = *library->GetProcFac();
  // Kept for the end of the test: reading from a buffer, whether it works or fails, must not add
  // to the processes of the library.
  const auto listed = factory.ScanProcesses();
  // Tries each length up to 500 and then grows the step with the size, as 1000 is followed by
  // 1003. The whole itself is left out, since it can be read.
  for (std::size_t size = 0; size < whole.size(); size += 1 + size / 500)
    EXPECT_FALSE(factory.MakeProcFromBuffer(whole.substr(0, size))) << size;
  std::mt19937 random(1);
  for (int i = 0; i < 3000; ++i) {
    std::string damaged = whole;
    // Mostly in what stands before the samples.
    const std::size_t place = random() % (i % 3 == 0 ? whole.size() : 1500);
    // Flips a single bit: % binds before <<, and << before ^.
    damaged[place] = static_cast<char>(damaged[place] ^ 1 << random() % 8);
    const auto read = factory.MakeProcFromBuffer(damaged);
    if (!read) continue;
    std::vector<double> lab(3), device(read->GetNrInks(), 0.4);
    // Damage may go unnoticed if it hits a sample. Then the press must either refuse to answer or
    // give finite numbers; the sum is not finite as soon as one of the three isn't.
    EXPECT_TRUE(read->ToLab(device, lab, {}) != 0 || std::isfinite(lab[0] + lab[1] + lab[2])) << place;
  }
  EXPECT_EQ(factory.ScanProcesses(), listed);
}

}  // namespace
