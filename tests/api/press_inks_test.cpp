/*
 * Takes colours that a press is known to print, asks the library for inks that give them, works
 * out what those inks print and compares the Lab values. The inks themselves aren't compared,
 * since several mixtures can give one colour. Each row of kRows describes a press, which the
 * fixture builds anew for three tests: random mixtures, greys, and an image sent through a device
 * link. Device values are 1 for no ink and 0 for a solid, while image bytes run the other way,
 * with 255 for a solid.
 */
#include <gtest/gtest.h>

#include <cstdint>
#include <iomanip>
#include <random>

#include "api/measured_presses.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"

// What a press can print, it prints: whatever its further inks are, in whatever order they stand, and however
// its chart tells of them.

namespace {

const Inks kProcess{"Cyan", "Magenta", "Yellow", "Black"};
const std::vector<double> kTints{1, 0.9, 0.8, 0.7, 0.6, 0.5, 0.4, 0.3, 0.2, 0.1, 0};

// In each set the further ink takes the place of one process ink: Orange of Cyan, Green of
// Magenta, Violet of Yellow.
const Overprints kWithOrange{{"Orange", "Magenta", "Yellow", "Black"}},
    kWithGreen{{"Cyan", "Green", "Yellow", "Black"}}, kWithViolet{{"Cyan", "Magenta", "Violet", "Black"}};

enum class Known { byTable, byRun };  // its measurements imported, or handed over patch by patch

struct Row {
  // Ends the name of the test, for which GoogleTest wants unique names of letters, digits and
  // underscores.
  const char* name;
  Known known;
  Inks inks;
  // Sets of inks that are measured together. Their names must be among inks, whose order is that
  // of the values in a device colour.
  std::vector<Overprints> chart;
};

Row WithFurtherInk(const char* ink, const Inks& printedTogether) {
  return {ink, Known::byTable, {"Cyan", "Magenta", "Yellow", "Black", ink}, {{kProcess}, {printedTogether}}};
}

const Row kRows[] = {
    WithFurtherInk("Plum", {"Cyan", "Magenta", "Plum", "Black"}),
    WithFurtherInk("Brick", {"Brick", "Magenta", "Yellow", "Black"}),
    WithFurtherInk("Sand", {"Sand", "Magenta", "Yellow", "Black"}),
    WithFurtherInk("Blue", {"Cyan", "Magenta", "Blue", "Black"}),
    WithFurtherInk("Orange", {"Orange", "Magenta", "Yellow", "Black"}),
    WithFurtherInk("Violet", {"Cyan", "Magenta", "Violet", "Black"}),

    {"OrangeFirst",
     Known::byRun,
     {"Orange", "Cyan", "Magenta", "Yellow", "Black"},
     {{kProcess}, kWithOrange}},
    {"OrangeSecond",
     Known::byRun,
     {"Black", "Orange", "Cyan", "Magenta", "Yellow"},
     {{kProcess}, kWithOrange}},
    {"OrangeThird",
     Known::byRun,
     {"Yellow", "Cyan", "Orange", "Black", "Magenta"},
     {{kProcess}, kWithOrange}},
    {"BlackFirst", Known::byRun, {"Black", "Cyan", "Magenta", "Yellow", "Orange"}, {{kProcess}, kWithOrange}},
    {"BlackLast", Known::byRun, {"Cyan", "Magenta", "Yellow", "Orange", "Black"}, {{kProcess}, kWithOrange}},
    {"YellowFirst",
     Known::byRun,
     {"Yellow", "Magenta", "Cyan", "Black", "Orange"},
     {{kProcess}, kWithOrange}},

    {"RampOfOrange",
     Known::byRun,
     {"Cyan", "Magenta", "Yellow", "Black", "Orange"},
     {{kProcess}, {{"Orange"}, kTints}}},
    {"RampsOfThree",
     Known::byRun,
     {"Cyan", "Magenta", "Yellow", "Black", "Orange", "Green", "Violet"},
     {{kProcess}, {{"Orange"}, kTints}, {{"Green"}, kTints}, {{"Violet"}, kTints}}},
    {"SevenInks",
     Known::byRun,
     {"Cyan", "Magenta", "Yellow", "Black", "Orange", "Green", "Violet"},
     {{kProcess}, kWithOrange, kWithGreen, kWithViolet}},
};

// GoogleTest finds this by the type Row and prints the name where it would otherwise print bytes.
void PrintTo(const Row& row, std::ostream* out) { *out << row.name; }

class MeasuredPress : public testing::TestWithParam<Row> {
 protected:
  // The press is made while the fixture is constructed, where a fatal assertion can't be used. A
  // failure here keeps the test body from running.
  void SetUp() override { ASSERT_TRUE(press) << "the chart was refused"; }

  // Relative to the paper.
  std::vector<double> Print(const std::vector<double>& device) const {
    const int colours = static_cast<int>(device.size()) / count;
    std::vector<double> lab(3 * colours);
    EXPECT_EQ(TQor_ProcToLAB(press, true, device.data(), lab.data(), nullptr, colours), 0);
    return lab;
  }

  // What is printed for colours with these inks, against what was asked for. So many may be missed by more.
  void ExpectNear(const std::vector<double>& asked, const std::vector<double>& device, double average,
                  double most, int missed = 0) const {
    const std::vector<double> printed = Print(device);
    std::vector<std::pair<double, std::size_t>> differences;
    double sum = 0;
    for (std::size_t i = 0; i < asked.size(); i += 3) {
      differences.emplace_back(
          std::hypot(asked[i] - printed[i], asked[i + 1] - printed[i + 1], asked[i + 2] - printed[i + 2]), i);
      sum += differences.back().first;
    }
    std::ranges::sort(differences, std::greater());
    // Sorted from the largest, so a missed of 5 passes over the five worst and holds the sixth to
    // most; the average still takes in all. It must be smaller than the number of colours.
    const auto [largest, worst] = differences[missed];
    // asked has three values a colour, so 3 / size is one over the number of colours. worst counts
    // Lab values too: 30 is colour 10, whose inks begin at 50 on a press of five.
    EXPECT_LE(sum * 3 / asked.size(), average) << "on average";
    EXPECT_LE(largest, most) << std::setprecision(3) << "Lab " << asked[worst] << " " << asked[worst + 1]
                             << " " << asked[worst + 2] << " became " << printed[worst] << " "
                             << printed[worst + 1] << " " << printed[worst + 2] << " with"
                             << Tell(&device[worst / 3 * count]);
  }

  // A device value of 0.25 is told as 75; an ink that rounds to 0 is left out.
  std::string Tell(const double* device) const {
    std::string text;
    for (int ink = 0; ink < count; ++ink)
      if (const long percent = std::lround(100 - 100 * device[ink]); percent > 0)
        text += " " + GetParam().inks[ink] + " " + std::to_string(percent);
    return text;
  }

  // Made in this order: the library needs the folder, and the press needs the library.
  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> library = TQor_Init(sample.root.string());
  const int count = static_cast<int>(GetParam().inks.size());
  const std::shared_ptr<TProc> press = MakePress();

 private:
  std::shared_ptr<TProc> MakePress() const {
    const auto& [name, known, inks, chart] = GetParam();
    const auto measured = MeasurePress(library, "Press", inks, chart);
    if (known == Known::byRun) return measured;
    return TQor_ProcNewImportCGATS(library, TQor_ProcToCgats(library, measured, false), false,
                                   "Imported press", false, nullptr, nullptr, {}, TQor::InkSet::Unknown);
  }
};

constexpr int kColours = 1000;

// Often none of an ink, and often a solid.
double AnyAmount(std::mt19937& random) {
  // Of a span of 1.6, 0.3 lies on each side of 0 to 1, so about 19 in 100 values become exactly 0
  // and as many exactly 1.
  return std::clamp(std::uniform_real_distribution(-0.3, 1.3)(random), 0.0, 1.0);
}

}  // namespace

TEST_P(MeasuredPress, FindsTheInksOfItsOwnColours) {
  const std::vector<Overprints>& chart = GetParam().chart;
  std::mt19937 random(1);
  std::vector<double> device(kColours * count, 1.0);
  // Colour i takes the inks of entry i % chart.size() and leaves the others at 1. With four
  // entries, colour 5 uses the second.
  for (int i = 0; i < kColours; ++i)
    for (int ink = 0; ink < count; ++ink)
      if (std::ranges::count(chart[i % chart.size()].inks, GetParam().inks[ink]) > 0)
        device[i * count + ink] = AnyAmount(random);

  const std::vector<double> asked = Print(device);
  std::vector<double> quality(kColours);
  ASSERT_EQ(
      TQor_ProcFromLAB(press, true, asked.data(), device.data(), quality.data(), nullptr, {}, {}, kColours,
                       nullptr, TQor::CmykPolicy::Off, 0, TQor::BlackGeneration::OfProcess, false),
      0);
  ExpectNear(asked, device, 0.3, 3);

  // A colour on the surface of the gamut may count as one beyond.
  constexpr int kOnTheSurface = kColours / 50;
  // A negative quality marks a colour counted as outside. The loop then asks
  // TQor_ProcIsInsideGamut about the same colours; either count may reach 1000 / 50 = 20.
  EXPECT_LE(std::ranges::count_if(quality, [](double value) { return value < 0; }), kOnTheSurface);
  int outside = 0;
  for (int i = 0; i < kColours; ++i) outside += !TQor_ProcIsInsideGamut(press, nullptr, true, &asked[3 * i]);
  EXPECT_LE(outside, kOnTheSurface);
}

TEST_P(MeasuredPress, PrintsDarkGreys) {
  std::vector<double> darkest(count, 1.0);
  // Solid process inks and no further ink. The greys begin 5 above the lightness of that: if it
  // were 10, they would run from 15 to 100 in steps of 0.425.
  for (int ink = 0; ink < count; ++ink)
    if (std::ranges::count(kProcess, GetParam().inks[ink]) > 0) darkest[ink] = 0;
  std::vector<double> greys;
  const double first = Print(darkest)[0] + 5;
  constexpr int kSteps = 200;
  for (int i = 0; i <= kSteps; ++i)
    greys.insert(greys.end(), {std::lerp(first, 100, static_cast<double>(i) / kSteps), 0, 0});
  const int number = static_cast<int>(greys.size()) / 3;
  std::vector<double> device(number * count);
  ASSERT_EQ(TQor_ProcFromLAB(press, true, greys.data(), device.data(), nullptr, nullptr, {}, {}, number,
                             nullptr, TQor::CmykPolicy::Off, 0, TQor::BlackGeneration::OfProcess, false),
            0);
  ExpectNear(greys, device, 0.1, 0.5);
}

// From a press that prints the same without further inks.
TEST_P(MeasuredPress, PrintsImagesOfItsOwnColours) {
  Inks process = GetParam().inks;
  // Drops the further inks and keeps the order of the rest, so YellowFirst gives Yellow, Magenta,
  // Cyan, Black. Every row has the four process inks, hence the 4 values a pixel below.
  std::erase_if(process, [](const std::string& ink) { return std::ranges::count(kProcess, ink) == 0; });
  const auto source = MeasurePress(library, "Process inks", process, {{kProcess}});
  std::mt19937 random(1);
  std::vector<std::uint8_t> image, printed(kColours * count);
  std::vector<double> device, asked(3 * kColours);
  for (int i = 0; i < 4 * kColours; ++i) {
    image.push_back(static_cast<std::uint8_t>(255 * AnyAmount(random)));
    // Taken from the byte and not from the random amount, so that asked is the colour of the pixel
    // after rounding down to 8 bits.
    device.push_back(1 - image.back() / 255.0);
  }
  ASSERT_EQ(TQor_ProcToLAB(source, true, device.data(), asked.data(), nullptr, kColours), 0);

  const auto link = TQor_ProcLinkNew(library, "dorvu", source, press, {});
  ASSERT_EQ(TQor_ProcLinkConvertAligned(link, image.data(), 4, printed.data(), count, kColours), 0);
  device.clear();
  for (const std::uint8_t ink : printed) device.push_back(1 - ink / 255.0);
  // Between the colours of its tables a link misses dark ones by as much on a press of four inks; and more of
  // the few that lie between one that needs a further ink and one that needs the two beside it.
  constexpr int kBetween = kColours / 200;
  ExpectNear(asked, device, 0.3, 4, kBetween);
}

// Makes names such as Of/MeasuredPress.PrintsDarkGreys/Plum.
INSTANTIATE_TEST_SUITE_P(Of, MeasuredPress, testing::ValuesIn(kRows),
                         [](const auto& row) { return std::string(row.param.name); });
