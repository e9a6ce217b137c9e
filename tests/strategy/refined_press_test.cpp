/*
 * Refines a simulated press that strays from its profile, then checks that prints made with the
 * refinement match what the profile promises. Refine plays the measuring loop and saves its result
 * in the library; Print opens that library again and converts with the refinement it is given by
 * name. The refinement learns through Measure, and the tests judge the prints through LabOf of the
 * same simulated press. The last test builds a shorter refinement of its own to see what is
 * reported when it is used with another profile.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "refinement/tprocrefinement.h"
#include "strategy/strategies.h"
#include "support/charts.h"
#include "support/measuring.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Device = std::vector<double>;

constexpr int kInks = 4;

// A press whose inks spread more and are thinner than its profile says.
class RefinedPress : public testing::Test {
 protected:
  // Six levels of three inks at four of black, printed and measured five times after the first.
  void Refine(const char* name) {
    TProcRefinement refinement(library_.Get(), {.inks = kInks});
    ASSERT_EQ(refinement.InitForProfile(kCoated, false, "", ""), 0);
    // Counts through 6 * 6 * 6 * 4 = 864 colours with the first ink changing fastest. For i = 500
    // the bytes are 102, 255, 51 and 170.
    for (int i = 0; i < 216 * 4; ++i) {
      const Device colour = DeviceValues(Bytes{std::uint8_t(i % 6 * 51), std::uint8_t(i / 6 % 6 * 51),
                                               std::uint8_t(i / 36 % 6 * 51), std::uint8_t(i / 216 * 85)});
      refinement.Generate(colour, print_.Measure(colour));
    }
    for (int round = 1; round <= 5; ++round) {
      const bool isLast = round == 5;
      // Must come before the pairs are read, as each round measures what the pairs hold after it.
      ASSERT_EQ(refinement.Iterate(isLast), 0);
      for (const TRefinementPair& pair : refinement.GetPairs()) {
        // Results are filed under the colour that was asked for, while the measurement is of the
        // corrected output sent to the press.
        const Device colour = DeviceValues(pair.GetInput());
        if (const auto& grid = pair.GetLast().grid) {
          std::vector<LabColour> labs;
          // The measurements are handed over in the order of the grid's points.
          for (const Device& point : grid->points) labs.push_back(print_.Measure(point));
          refinement.ProcessGridPoint(colour, labs, isLast);
        } else if (isLast) {
          refinement.Finalize(colour, print_.Measure(pair.GetOutput()));
        } else {
          refinement.Generate(colour, print_.Measure(pair.GetOutput()));
        }
      }
    }
    ASSERT_EQ(refinement.Save(name), 0);
  }

  // As a program does that opens the library later.
  Bytes Print(const Bytes& colours, const char* refinement) const {
    const auto handle = TQor_Init(library_.copy.root.string());
    // Source and destination are the same profile, so the colour to aim for is the one the profile
    // gives for the input itself.
    const auto strategy = TColTransf::New(handle->Get(), TQor::ColTransfType::Classic,
                                          {.product = "dorvu", .source = kCoated, .destination = kCoated});
    Bytes printed(colours.size());
    EXPECT_EQ(strategy->InitConvert({.inks = handle->Get()->GetProcFac()->MakeProc(kCoated)->GetInks(),
                                     .inStep = kInks,
                                     .outStep = kInks,
                                     .refinement = refinement}),
              0);
    EXPECT_EQ(
        strategy->ConvertAligned(colours.data(), printed.data(), static_cast<int>(colours.size()) / kInks),
        0);
    // A conversion can start well and still leave a text, as the last test expects, so the return
    // values alone would not show it.
    EXPECT_EQ(strategy->GetError().text, "");
    return printed;
  }

  const StrategyLibrary library_;
  MeasuredPrint print_{Press("cmyk", {.gain = 0.08, .density = 0.95}), Scatter::usual};
};

TEST_F(RefinedPress, PrintsWhatItsProfilePromises) {
  Refine("Press");
  constexpr std::size_t kColours = 3000;
  Bytes colours(kColours * kInks);
  std::mt19937 random(1);
  for (std::uint8_t& ink : colours) ink = static_cast<std::uint8_t>(random());
  const auto process = library_.Get()->GetProcFac()->MakeProc(kCoated);
  struct Differences {
    double average, nearlyWorst;  // the second is that of the 99th percentile
  };
  const auto compare = [&](const Bytes& printed) {
    std::vector<double> differences;
    for (std::size_t i = 0; i < colours.size(); i += kInks) {
      LabColour wanted;
      // What the profile says for the colour asked for is the target; the print is judged by what
      // the simulated press makes of the converted bytes.
      EXPECT_EQ(process->ToLab(DeviceValues(std::span(colours).subspan(i, kInks)), wanted, {}), 0);
      const LabColour lab = print_.LabOf(std::span(printed).subspan(i, kInks));
      differences.push_back(std::hypot(lab[0] - wanted[0], lab[1] - wanted[1], lab[2] - wanted[2]));
    }
    // The percentile needs sorted values: index 2970 of 3000 leaves 29 colours that are worse.
    std::ranges::sort(differences);
    return Differences{std::reduce(differences.begin(), differences.end()) / kColours,
                       differences[kColours * 99 / 100]};
  };
  EXPECT_GT(compare(Print(colours, "")).average, 4.4);
  const auto [average, nearlyWorst] = compare(Print(colours, "Press"));
  EXPECT_LT(average, 0.85);
  EXPECT_LT(nearlyWorst, 3);
}

TEST_F(RefinedPress, KeepsGreyRampsRising) {
  Refine("Press");
  for (const Bytes& solid :
       {Bytes{0, 0, 0, 255}, {255, 255, 255, 0}, {255, 255, 255, 255}, {200, 170, 170, 100}}) {
    Bytes ramp;
    // Runs from no ink to the full colour in whole bytes: an ink of 170 at step 128 gives 85. An
    // ink of 100 stays 0 for the first three steps, so neighbours can be equal.
    for (int step = 0; step < 256; ++step)
      for (const int ink : solid) ramp.push_back(static_cast<std::uint8_t>(ink * step / 255));
    const Bytes printed = Print(ramp, "Press");
    // Lies above the lightness of any paper white, so the first step passes, and each later one is
    // held against the step before it.
    double lightness = 101;
    for (std::size_t i = 0; i < printed.size(); i += kInks) {
      const double next = print_.LabOf(std::span(printed).subspan(i, kInks))[0];
      EXPECT_LT(next, lightness + 0.05) << "step " << i / kInks << " of a ramp to " << int{solid[0]};
      lightness = next;
    }
  }
}

// As when the press was measured anew since then, perhaps already as the refinement corrects it.
TEST_F(RefinedPress, IsToldWhereTheProfileSaysOtherColoursByNow) {
  TProcRefinement refinement(library_.Get(), {.inks = kInks});
  ASSERT_EQ(refinement.InitForProfile(kCoated, false, "", ""), 0);
  for (int i = 0; i < 81; ++i) {
    // Gives the levels 0, 127 and 255, and with divisors 1, 3, 9 and 27 the 81 steps cover every
    // combination of four inks. For i = 50 the bytes are 255, 127, 255 and 127.
    const auto level = [i](int others) { return std::uint8_t(i / others % 3 * 255 / 2); };
    const Device colour = DeviceValues(Bytes{level(1), level(3), level(9), level(27)});
    refinement.Generate(colour, print_.Measure(colour));
  }
  ASSERT_EQ(refinement.Iterate(0), 0);
  ASSERT_EQ(refinement.Save("Press"), 0);
  // The refinement was made for the coated profile. With the uncoated one the strategy must still
  // start and stay usable, and only its text tells of the mismatch.
  for (const char* const press : {kCoated, kUncoated}) {
    const auto strategy = library_.New(kCoated, press);
    ASSERT_EQ(strategy->InitConvert({.inks = library_.Get()->GetProcFac()->MakeProc(kCoated)->GetInks(),
                                     .inStep = kInks,
                                     .outStep = kInks,
                                     .refinement = "Press"}),
              0);
    EXPECT_TRUE(strategy->IsUsable());
    // Checks both directions: the text has to appear for the uncoated press and must be absent for
    // the coated one. Comparing pointers works because the loop runs over these same constants.
    EXPECT_EQ(strategy->GetError().text.find("corrected twice") != std::string::npos, press == kUncoated);
  }
}

}  // namespace
