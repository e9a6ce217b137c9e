/*
 * Tests the import of measured charts as printing processes. A simulated press serves as the
 * truth: its patches are measured, written as CGATS text, read back and imported, and the
 * resulting process has to predict the colours of that press. The charts range from regular grids
 * to scattered patches, with noise, slips, repeats, another light or too few patches. Messages
 * matter as much as colours: a good chart must give none, and a bad one must name its fault.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "support/charts.h"
#include "support/measuring.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"
#include "tqor/measured.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

// Whatever was printed and measured makes a press, unless it is too little.

namespace {

using testing::Contains;
using testing::ContainsRegex;
using testing::HasSubstr;
using Lists = TCgats::Lists;
using Process = std::shared_ptr<TProc>;

// Gives each test its own copy of the sample library and imports charts into it as "Press".
// sample_ has to be declared before library_, which is opened from its folder. MakePress leaves
// the rows it used in sourceRows_ and its message in error_, so both belong to the latest import.
class AnyChart : public testing::Test {
 protected:
  Process MakePress(const Lists& chart, std::string_view inks = "cmyk") {
    const auto table = std::make_shared<TCgats>(TCgats::FromText(WriteFile(chart, {.inks = inks})));
    // Emptied first, so that a message from an earlier import in the same test can't be taken for
    // one of this.
    error_.clear();
    return TQor_ProcNewImportCGATS(library_, table, false, "Press", true, &sourceRows_, &error_, {},
                                   TQor::InkSet::Unknown);
  }

  const SampleCopy sample_;
  const std::shared_ptr<TQorLibrary> library_ = TQor_Init(sample_.root.string());
  std::vector<int> sourceRows_;
  std::string error_;
};

std::array<double, 3> Print(const Process& press, const std::vector<double>& patch) {
  std::vector<double> device;
  // Device values run against ink percentages: 0 percent is 1, 70 percent is 0.3 and 100 percent
  // is 0.
  for (const double percent : patch) device.push_back(1 - percent / 100);
  std::array<double, 3> lab{};
  // Only an EXPECT, so after a failure the caller goes on with the Lab values 0, 0, 0.
  EXPECT_EQ(TQor_ProcToLAB(press, false, device.data(), lab.data(), nullptr, 1), 0);
  return lab;
}

std::array<double, 3> LabOf(const Lists& chart, std::size_t row) {
  return {chart.lab[row][0], chart.lab[row][1], chart.lab[row][2]};
}

// On average, of colours that the chart may lack.
double DifferenceFrom(const Press& truth, std::string_view inks, const Process& press) {
  constexpr int kColours = 200;
  // Measure gives device and Lab values row by row, so the prediction and the truth for one index
  // belong to the same patch.
  const Lists colours = Measure(truth, AnyPatches(inks, kColours));
  double sum = 0;
  for (std::size_t i = 0; i < kColours; ++i)
    sum += Distance(Print(press, colours.device[i]), LabOf(colours, i));
  return sum / kColours;
}

TEST_F(AnyChart, NeedsNoGrid) {
  const struct {
    const char* inks;
    std::size_t patches;
  } cases[] = {{"cmyk", 300}, {"cmyko", 600}};
  // Covers four and five inks, each with and without spectral values, on charts without any grid.
  for (const auto& [inks, patches] : cases)
    for (const int wavelengths : {0, 31}) {
      const Press truth(inks, {.gain = 0.12});
      const auto press =
          MakePress(Measure(truth, ScatteredChart(inks, patches), {.wavelengths = wavelengths}), inks);
      ASSERT_TRUE(press) << inks << ": " << error_;
      EXPECT_LT(DifferenceFrom(truth, inks, press), 1.5) << inks << ", wavelengths: " << wavelengths;
    }
}

// With the noise of an ordinary instrument, on any board.
TEST_F(AnyChart, MakesAPressWithoutAWordWhenItIsRight) {
  for (const Patches& patches :
       {FullGrid(4, {0, 40, 70, 100}), StandardChart(), ScatteredChart("cmyk", 300)}) {
    const Press white("cmyk", {.gain = 0.12}), kraft("cmyk", {.gain = 0.18, .paper = 0.35, .brown = 0.7});
    // The brown board only has to import without a message. The white press is made after it, and
    // is the one whose colours are compared.
    ASSERT_TRUE(MakePress(Measure(kraft, patches, {.scatter = Scatter::usual})));
    EXPECT_EQ(error_, "");
    const auto press = MakePress(Measure(white, patches, {.scatter = Scatter::usual}));
    EXPECT_EQ(error_, "");
    EXPECT_LT(DifferenceFrom(white, "cmyk", press), 0.7);
  }
}

TEST_F(AnyChart, OfThreeInksMakesAPressForBothDirections) {
  const Press truth("cmy", {.gain = 0.12});
  for (const Patches& patches : {FullGrid(3, {0, 20, 40, 60, 80, 100}), ScatteredChart("cmy", 150)}) {
    ASSERT_TRUE(MakePress(Measure(truth, patches), "cmy")) << error_;
    // Opens the process by name from the library, so this also shows that the import stored it
    // there.
    const auto press = TQor_ProcDBNew(library_, "Press");
    ASSERT_TRUE(press);
    // -1 stands for a press without black.
    EXPECT_EQ(TQor_ProcGetKInk(press), -1);
    EXPECT_LT(DifferenceFrom(truth, "cmy", press), 0.5);
    const auto lab = Print(press, {70, 20, 40});
    std::array<double, 3> device{};
    ASSERT_EQ(TQor_ProcFromLAB(press, false, lab.data(), device.data(), nullptr, nullptr, {}, {}, 1, nullptr,
                               {}, 0, {}, false),
              0);
    // The way back has to return the inks that were printed: {70, 20, 40} percent are the device
    // values 0.3, 0.8 and 0.6.
    EXPECT_THAT(device, testing::Pointwise(testing::DoubleNear(0.01), {0.3, 0.8, 0.6}));
  }
}

// The most ink is often more than a press takes, and is left out.
TEST_F(AnyChart, ComputesWhatItsGridLacks) {
  const Press truth("cmyk", {.gain = 0.12});
  // Both are points of the grid below, whose four levels for four inks give 256 combinations. One
  // is the full amount of all inks, the other lies inside the grid.
  const Patches missing{{100, 100, 100, 100}, {40, 70, 40, 0}};
  Patches patches = FullGrid(4, {0, 40, 70, 100});
  for (const auto& patch : missing) std::erase(patches, patch);
  const Lists chart = Measure(truth, patches);
  const auto press = MakePress(chart);
  ASSERT_TRUE(press) << error_;
  for (std::size_t row = 0; row < patches.size(); ++row) {
    // Source rows count from 0, and each measured row has to be among them.
    EXPECT_THAT(sourceRows_, Contains(static_cast<int>(row)));
    // Measured patches have to come back almost exactly, within 0.02. Those that had to be
    // computed may be off by up to 2.
    EXPECT_LT(Distance(Print(press, patches[row]), LabOf(chart, row)), 0.02) << "row " << row;
  }
  const Lists known = Measure(truth, missing);
  for (std::size_t i = 0; i < missing.size(); ++i)
    EXPECT_LT(Distance(Print(press, missing[i]), LabOf(known, i)), 2) << "missing patch " << i;
}

TEST_F(AnyChart, IsComparedWithAnyOther) {
  const Press truth("cmyk", {.gain = 0.12});
  const auto scattered = std::make_shared<TCgats>(Measure(truth, ScatteredChart("cmyk", 300))),
             grid = std::make_shared<TCgats>(Measure(truth, FullGrid(4, {0, 33, 66, 100})));
  const auto differences = TQor_CGATSAverageAndCompare(library_, {scattered, grid});
  // There is one result for each table, and the size is asserted before the first is read.
  ASSERT_EQ(differences.size(), 2);
  EXPECT_LT(differences[0], 0.7);
}

TEST_F(AnyChart, TellsOfASlipAndPrintsWithoutIt) {
  constexpr std::size_t kSlip = 150;
  for (const Patches& patches : {FullGrid(4, {0, 40, 70, 100}), ScatteredChart("cmyk", 300)}) {
    const Lists chart = Measure(Press(), patches);
    // The same chart is imported without the slip first, which shows that the later message comes
    // from the slip alone.
    ASSERT_TRUE(MakePress(chart)) << error_;
    EXPECT_EQ(error_, "");
    Lists slipped = chart;
    slipped.lab[kSlip] = chart.lab[0];  // the bare paper beside it
    const auto press = MakePress(slipped);
    ASSERT_TRUE(press) << error_;
    // Messages count rows from 1, so index 150 is told as row 151. The end of the pattern keeps a
    // longer number such as 1510 from matching.
    EXPECT_THAT(error_, ContainsRegex("[Rr]ow " + std::to_string(kSlip + 1) + "([^0-9]|$)"));
    // The slipped patch has to print near its true colour, not near the paper that was put in its
    // place.
    EXPECT_LT(Distance(Print(press, patches[kSlip]), LabOf(chart, kSlip)), 3);
  }
}

TEST_F(AnyChart, TellsOfAnotherLightUnlessSpectraKnowTheColours) {
  const std::string file = (sample_.root / "chart.txt").string();
  const Patches patches = FullGrid(4, {0, 40, 70, 100});
  const Lists inD50 = Measure(Press(), patches);
  for (const bool hasSpectra : {false, true}) {
    Lists chart = hasSpectra ? Measure(Press(), patches, {.wavelengths = 36}) : inD50;
    // Both runs get the same Lab values, moved by 5 in b. In the second, the spectra still tell
    // the unmoved colours and so contradict them.
    chart.lab = inD50.lab;
    for (auto& lab : chart.lab) lab[2] += 5;
    const std::string text = WriteFile(chart, {.inks = "cmyk"}), header = "CGATS.17\n";
    // The light is put in right behind this line, so the text has to begin with it for the cut to
    // fall in the right place.
    ASSERT_TRUE(text.starts_with(header));
    SaveFile(file, header + "ILLUMINANT \"D65\"\n" + text.substr(header.size()));
    // Empties the messages so far, so that the next call shows only those from opening the file.
    TQor_TakeMessages();
    const auto table = TQor_CGATSOpen(file.c_str());
    const auto tells = hasSpectra ? testing::Matcher<std::string>(testing::IsEmpty())
                                  : HasSubstr("The colours were measured in D65, 2 degree.");
    EXPECT_THAT(TQor_TakeMessages(), tells);
    const auto press = TQor_ProcNewImportCGATS(library_, table, false, "Press", true, nullptr, &error_);
    ASSERT_TRUE(press) << error_;
    EXPECT_THAT(error_, tells);
    const auto paper = TQor_CGATSGetLabList(table)[0];
    // With spectra, the paper is computed from them and the shift of 5 is gone. Without them it
    // stays.
    EXPECT_NEAR(paper[2] - inD50.lab[0][2], hasSpectra ? 0 : 5, 0.1);
  }
}

TEST_F(AnyChart, TakesTheMeanOfRepeats) {
  Lists chart = Measure(Press(), ScatteredChart("cmyk", 300));
  // The chart has to contain solid magenta, as the position found is used as an index.
  const auto solid =
      std::ranges::find(chart.device, std::vector<double>{0, 100, 0, 0}) - chart.device.begin();
  const auto mean = LabOf(chart, solid);
  // One reading lies 1 above the mean in lightness and the repeat 1 below. Taking either alone
  // would miss by about 1, far over the limit of 0.05.
  chart.lab[solid][0] += 1;
  chart.device.push_back(chart.device[solid]);
  chart.lab.push_back({mean[0] - 1, mean[1], mean[2]});
  const auto press = MakePress(chart);
  ASSERT_TRUE(press) << error_;
  EXPECT_LT(Distance(Print(press, chart.device[solid]), mean), 0.05);
}

TEST_F(AnyChart, SaysWhatToPrintWhenItIsTooLittle) {
  const Patches all = ScatteredChart("cmyk", 300);
  Patches neverAlone = all;
  // Removes the patches with magenta and no other ink. Magenta still prints in mixtures, but its
  // own colour is not measured.
  std::erase_if(neverAlone, [](const auto& inks) { return inks[1] > 0 && inks[0] + inks[2] + inks[3] == 0; });
  Patches withoutShadows = all;
  // Removes the patches where black meets another ink, and leaves black on its own.
  std::erase_if(withoutShadows,
                [](const auto& inks) { return inks[3] > 0 && inks[0] + inks[1] + inks[2] > 0; });
  const struct {
    const char* name;
    Patches patches;
    const char* told;
  } cases[] = {{"black that prints with no other ink", withoutShadows, "together"},
               {"few patches", Patches(all.begin(), all.begin() + 12), "patches"},
               {"an ink that never prints alone", neverAlone, "Magenta"}};
  for (const auto& [name, patches, told] : cases) {
    // No press may come of these, and the message has to name what the chart lacks.
    EXPECT_FALSE(MakePress(Measure(Press(), patches))) << name;
    EXPECT_THAT(error_, HasSubstr(told)) << name;
  }
  Lists ofOthers = Measure(Press(), all);
  // Moves the colours up by one row: patch 0 gets the colour of patch 1, and the last one that of
  // patch 0. All values are real measurements, but they stand beside the wrong inks.
  std::ranges::rotate(ofOthers.lab, ofOthers.lab.begin() + 1);
  EXPECT_FALSE(MakePress(ofOthers));
  EXPECT_THAT(error_, HasSubstr("another chart"));

  Lists exchanged = Measure(Press(), all);
  // Swaps only the ink amounts of cyan and magenta while the colours stay, as if the two columns
  // had been mixed up.
  for (auto& inks : exchanged.device) std::swap(inks[0], inks[1]);
  EXPECT_FALSE(MakePress(exchanged));
  EXPECT_THAT(error_, HasSubstr("Cyan measures as Magenta, Magenta measures as Cyan"));
}

}  // namespace
