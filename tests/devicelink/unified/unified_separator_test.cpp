/*
 * Checks a separator that turns Lab colours into ink amounts for a press, either by printing its
 * answers again through the press's own ToLab and measuring how far they miss, or by walking
 * smooth ways through Lab and watching the amounts. The usual path is a press from MakePress, a
 * link of that press with itself from MakePar, and Separator::Make with a mode. Device values run
 * opposite to amounts, with 1 for no ink and 0 for solid, so Ramp turns them round for the tests
 * that reason about ink.
 */
#include "devicelink/unified/unified_separator.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <random>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

using Separator = TProcLinkUnifiedSeparator;
using Mode = Separator::Mode;
using testing::Each;

// A ramp holds both ends, so it has 401 colours. The limit per step in ChangesInksGently has to
// move with this number.
constexpr int kSteps = 400;

class UnifiedSeparator : public testing::Test {
 protected:
  // A press that prints the inks in this order, by their letters.
  std::shared_ptr<TProc> MakePress(std::string_view inks) const {
    constexpr std::pair<char, const char*> kInks[] = {{'c', "Cyan"},   {'m', "Magenta"}, {'y', "Yellow"},
                                                      {'k', "Black"},  {'o', "Orange"},  {'g', "Green"},
                                                      {'v', "Violet"}, {'r', "Red"}};
    // Black's place is where 'k' stands: 3 for "cmyk", 0 for "kymc". Without a 'k', as in "cmyo",
    // find gives npos, which turns into -1 as an int.
    TProcFac::Inks wanted{.inks = {}, .kInk = static_cast<int>(inks.find('k')), .alwaysNew = true};
    const auto database = library_->GetInkDatabase();
    for (const char letter : inks) {
      const char* const name = std::ranges::find(kInks, letter, &std::pair<char, const char*>::first)->second;
      const auto ink = database->NewInkByName("process", name);
      // An ink that the process book lacks is taken from ClassicColors. The order of the letters
      // is kept, so letters.find(ink) is also the index of a device value.
      wanted.inks.push_back(ink ? ink : database->NewInkByName("ClassicColors", name));
    }
    return library_->GetProcFac()->MakeProc(wanted);
  }
  // Source and destination are the same press, so what it prints can be asked for again. An empty
  // mask leaves out no ink.
  static TProcLinkPar MakePar(const std::shared_ptr<TProc>& press, const std::vector<bool>& inkMask = {}) {
    return TProcLinkPar::Make("dorvu", press, press, {.inkMask = inkMask}).value();
  }

  // What the separator prints along a way through Lab, with 0 for no ink and 1 for solid.
  template <class Way>
  static std::vector<std::vector<double>> Ramp(const Separator& separator, int inks, Way way) {
    std::vector<double> lab, device((kSteps + 1) * inks);
    for (int i = 0; i <= kSteps; ++i) {
      const std::array<double, 3> colour = way(static_cast<double>(i) / kSteps);
      lab.insert(lab.end(), colour.begin(), colour.end());
    }
    // An ASSERT would not compile here, because it returns without a value.
    EXPECT_EQ(separator.FromLab(lab, device), 0);
    std::vector<std::vector<double>> amounts;
    for (auto at = device.begin(); at != device.end(); at += inks) {
      auto& colour = amounts.emplace_back();
      std::transform(at, at + inks, std::back_inserter(colour), [](double value) { return 1 - value; });
    }
    return amounts;
  }
  static std::array<double, 3> Grey(double darkness) { return {100 * (1 - darkness), 0, 0}; }

  // Must stay above library_, which is initialised from it; members are made in the order of their
  // declaration.
  const std::shared_ptr<TQorLibrary> handle_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = handle_->Get();
};

TEST_F(UnifiedSeparator, FindsInksThatPrintTheColour) {
  constexpr int kColours = 5000;
  const struct {
    const char* inks;
    double mostInk;
  } presses[] = {{"cmyk", 4}, {"kymc", 4}, {"cmykog", 2}, {"cmykogv", 2}};
  for (const auto& [letters, mostInk] : presses)
    for (const Mode mode : {Mode::Grid, Mode::Shells}) {
      SCOPED_TRACE(std::string(letters) + " " + std::to_string(static_cast<int>(mode)));
      const auto press = MakePress(letters);
      const TProcLinkPar par = MakePar(press);
      const auto separator = Separator::Make(par, mode);
      ASSERT_TRUE(separator);

      const int inks = press->GetNrInks();
      std::mt19937 random(1);
      std::uniform_real_distribution<double> anyValue(0, 1);
      std::vector<double> device, lab(3 * kColours), again(lab.size());
      while (std::ssize(device) < kColours * inks) {
        std::vector<double> colour(inks);
        std::ranges::generate(colour, [&] { return anyValue(random); });
        // The sum starts at mostInk - inks, so it reaches 0 just when the ink is no more than
        // mostInk. For six inks and 2 it starts at -4: values that add up to 4.5 are 1.5 inks and
        // stay, while 3.5 means 2.5 inks and is drawn again.
        if (std::accumulate(colour.begin(), colour.end(), mostInk - inks) >= 0)
          device.insert(device.end(), colour.begin(), colour.end());
      }
      ASSERT_EQ(press->ToLab(device, lab, par.ToXYZ(par.intent)), 0);
      // Overwrites the drawn inks with those the separator found. Several mixtures can print one
      // colour, so the two are compared as Lab after printing and not as inks.
      ASSERT_EQ(separator->FromLab(lab, device), 0);
      ASSERT_EQ(press->ToLab(device, again, par.ToXYZ(par.intent)), 0);
      std::vector<double> misses;
      for (int i = 0; i < 3 * kColours; i += 3)
        misses.push_back(std::hypot(lab[i] - again[i], lab[i + 1] - again[i + 1], lab[i + 2] - again[i + 2]));
      std::ranges::sort(misses);
      EXPECT_LT(std::accumulate(misses.begin(), misses.end(), 0.0) / kColours, 0.1);
      // After sorting, index 4950 of 5000 is the 99th percentile: up to 49 colours may miss by
      // more.
      EXPECT_LT(misses[kColours * 99 / 100], 0.5);

      std::vector<double> alone(inks);
      // A colour asked for alone must get exactly the values it got among the 5000, wherever it
      // stood in the list.
      for (const int i : {0, 70, kColours - 1}) {
        ASSERT_EQ(separator->FromLab(std::span(lab).subspan(3 * i, 3), alone), 0);
        EXPECT_TRUE(std::ranges::equal(alone, std::span(device).subspan(i * inks, inks)));
      }
      const std::vector paper{100.0, 0.0, 0.0};
      ASSERT_EQ(separator->FromLab(paper, alone), 0);
      EXPECT_THAT(alone, Each(1.0));
    }
}

TEST_F(UnifiedSeparator, PrintsSpecialInksTogetherWithTheirNeighbours) {
  const std::string letters = "cmykogv";
  const auto press = MakePress(letters);
  const TProcLinkPar par = MakePar(press);
  for (const Mode mode : {Mode::Grid, Mode::Shells}) {
    const auto separator = Separator::Make(par, mode);
    // Each pair is a special ink with a process ink, both solid. For "om", indexes 4 and 1 become
    // 0 and the other five stay 1.
    for (const char* const pair : {"om", "oy", "gy", "gc", "vc", "vm"}) {
      std::vector<double> device(letters.size(), 1.0), lab(3), printed(3);
      for (const char ink : std::string(pair)) device[letters.find(ink)] = 0;
      ASSERT_EQ(press->ToLab(device, lab, par.ToXYZ(par.intent)), 0);
      ASSERT_EQ(separator->FromLab(lab, device), 0);
      ASSERT_EQ(press->ToLab(device, printed, par.ToXYZ(par.intent)), 0);
      EXPECT_LT(std::hypot(lab[0] - printed[0], lab[1] - printed[1], lab[2] - printed[2]), 1)
          << pair << " " << static_cast<int>(mode);
    }
  }
}

TEST_F(UnifiedSeparator, ChangesInksGently) {
  // kTurn is a full circle in radians. At 0.06 per step an ink needs at least 17 steps from none
  // to solid, so sudden swaps of inks are caught.
  constexpr double kTurn = 6.2831853, kMost = 0.06;
  const std::function<std::array<double, 3>(double)> ways[] = {
      Grey,
      [](double t) {  // skin, from light to dark
        return std::array{95 - 75 * t, 18 * std::sin(t * kTurn / 2), 22 * std::sin(t * kTurn / 2)};
      },
      [](double t) {
        return std::array{50.0, 30 * std::cos(t * kTurn), 30 * std::sin(t * kTurn)};
      },
      [](double t) {
        return std::array{70.0, 10 * std::cos(t * kTurn), 10 * std::sin(t * kTurn)};
      }};
  for (const char* letters : {"cmyk", "cmykog", "cmykogv"})
    for (const Mode mode : {Mode::Grid, Mode::Shells}) {
      const auto press = MakePress(letters);
      const auto separator = Separator::Make(MakePar(press), mode);
      for (const auto& way : ways) {
        const auto amounts = Ramp(*separator, press->GetNrInks(), way);
        double most = 0;
        for (int i = 1; i <= kSteps; ++i)
          for (std::size_t ink = 0; ink < amounts[i].size(); ++ink)
            most = std::max(most, std::abs(amounts[i][ink] - amounts[i - 1][ink]));
        EXPECT_LT(most, kMost) << letters << " " << static_cast<int>(mode) << " " << &way - ways;
      }
    }
}

TEST_F(UnifiedSeparator, MakesBlackAsTheSettingsTell) {
  const auto press = MakePress("cmykog");
  // Places are fractions of the grey ramp: 0.31 is step 124, at a lightness of 69, and the
  // tolerance of 0.03 is 12 steps. The last case differs from the first in its flag alone, which
  // brings black in almost at once and ends the others there.
  const struct {
    B2ABlackSettings settings;
    double firstBlack, lastOthers;  // where black begins in greys, and where the other inks end
  } cases[] = {{{0.33, 0.66, false, 0.5}, 0.31, 0.43},
               {{0.5, 0.9, false, 0.5}, 0.43, 0.64},
               {{0.33, 0.66, true, 0.5}, 0.01, 0.01}};
  for (const auto& [settings, firstBlack, lastOthers] : cases) {
    TProcLinkPar par = MakePar(press);
    par.blackSettings = settings;
    const auto amounts = Ramp(*Separator::Make(par, Mode::Grid), 6, Grey);
    const auto hasBlack = [](const auto& inks) { return inks[3] > 0.01; };
    const auto hasOthers = [](const auto& inks) { return inks[1] > 0.06; };
    const auto first = std::ranges::find_if(amounts, hasBlack);
    // Starts at the first black, since paper has no magenta either and would be found at once.
    const auto last = std::find_if_not(first, amounts.end(), hasOthers);
    EXPECT_NEAR(static_cast<double>(first - amounts.begin()) / kSteps, firstBlack, 0.03);
    EXPECT_NEAR(static_cast<double>(last - amounts.begin()) / kSteps, lastOthers, 0.03);
    double mostBlack = 0;
    for (const auto& inks : amounts) {
      // Compares with the most black so far and not with the neighbour, so small drops can't add
      // up to more than 0.02.
      EXPECT_GT(inks[3], mostBlack - 0.02);
      mostBlack = std::max(mostBlack, inks[3]);
    }
    EXPECT_GT(std::ranges::min(std::span(amounts.back()).first(4)), 0.9);  // all four in the darkest colour
  }
}

TEST_F(UnifiedSeparator, LeavesOutWhatTheMaskDoes) {
  const auto press = MakePress("cmykog");
  const std::array<double, 3> orange{60, 45, 60}, dark{30, 5, 5};
  // A mask has one entry per ink, in the order of the press, and false leaves that ink out. The
  // third case keeps cyan, magenta and yellow alone.
  const struct {
    std::vector<bool> mask;
    bool usesBlack, usesOrange;
  } cases[] = {{{}, true, true},
               {{true, true, true, true, false, true}, true, false},
               {{true, true, true, false, false, false}, false, false}};
  for (const auto& [mask, usesBlack, usesOrange] : cases)
    for (const Mode mode : {Mode::Grid, Mode::Shells}) {
      const auto separator = Separator::Make(MakePar(press, mask), mode);
      std::vector<double> device(6);
      ASSERT_EQ(separator->FromLab(dark, device), 0);
      EXPECT_EQ(device[3] < 1, usesBlack);
      ASSERT_EQ(separator->FromLab(orange, device), 0);
      EXPECT_EQ(device[4] < 1, usesOrange);
    }
}

TEST_F(UnifiedSeparator, KeepsToTheMostInkThatALinkAllows) {
  for (const char* letters : {"cmyk", "cmykogv"})
    for (const Mode mode : {Mode::Grid, Mode::Shells}) {
      const auto press = MakePress(letters);
      TProcLinkPar par = MakePar(press);
      par.maxCoverage = 260;
      double most = 0;
      for (const auto& inks : Ramp(*Separator::Make(par, mode), press->GetNrInks(), Grey))
        most = std::max(most, std::accumulate(inks.begin(), inks.end(), 0.0));
      // The limit is in percent, so 260 is 2.6 solids. The darkest greys must reach it, and none
      // may pass it.
      EXPECT_NEAR(most, 2.6, 1e-6) << letters << " " << static_cast<int>(mode);
    }
}

TEST_F(UnifiedSeparator, PrintsTheDarkestColourOfTheSourceAsDarkAsItCan) {
  const auto press = MakePress("cmyk"), source = library_->GetProcFac()->MakeProc("Uncoated press.icc");
  const auto par = TProcLinkPar::Make("dorvu", source, press, {.blackPointCompensation = true}).value();
  const auto separator = Separator::Make(par, Mode::Grid);
  ASSERT_TRUE(separator);
  std::vector<double> black{0.18, 0.19, 0.5, 0}, lab(3), device(4), printed(3);  // of the source's table
  ASSERT_EQ(source->ToLab(black, lab, par.ToXYZ(par.intent)), 0);
  const double darkest = lab[0];
  // Guards the premise, as a source with a deep black would show nothing. This lightness above 10
  // is asked for below, yet has to print below 4.
  EXPECT_GT(darkest, 10);
  ASSERT_EQ(separator->FromLab(std::vector{darkest, 0.0, 0.0}, device), 0);
  ASSERT_EQ(press->ToLab(device, printed, par.ToXYZ(par.intent)), 0);
  EXPECT_LT(printed[0], 4);
  const auto byLightness = [](const auto& sample) { return sample[0]; };
  // The separator's own samples still end at the source's black, though the inks print darker.
  EXPECT_NEAR(std::ranges::min(separator->GetLabs(), {}, byLightness)[0], darkest, 1);
}

TEST_F(UnifiedSeparator, NeedsFourInksAndBlackWhereTheProcessSays) {
  // The first lacks yellow and the second black. The third has all four but eight inks, one more
  // than the largest press used above.
  for (const char* letters : {"cmok", "cmyo", "cmykogvr"})
    EXPECT_FALSE(Separator::Make(MakePar(MakePress(letters)), Mode::Grid)) << letters;
  const auto press = MakePress("cmyk");
  // Names cyan's place as that of black, though the black ink itself still stands at index 3.
  press->SetKInk(0);
  EXPECT_FALSE(Separator::Make(MakePar(press), Mode::Grid));
}

// Both ways, solids of all inks stand for the colours looked for.
TEST(UnifiedSeparatorSettings, ShowWhatCanBePrinted) {
  const SampleCopy sample;
  for (const int marked : {1, 2}) {
    // The setting is written before TQor_Init opens the library, and each round opens it anew.
    ASSERT_TRUE(SaveFile(sample.root / "w" / "cmn" / "qor.cfg",
                         "[B2A]\nvisualizegamut=" + std::to_string(marked) + "\n"));
    const auto handle = TQor_Init(sample.root.string());
    const auto press = handle->Get()->GetProcFac()->MakeProcForInkSet(TQor::InkSet::CMYK);
    const auto par = TProcLinkPar::Make("dorvu", press, press, {});
    const auto separator = Separator::Make(par.value(), Mode::Grid);
    ASSERT_TRUE(separator);
    // The first colour is within reach of the press and the second is far outside. Setting 1 marks
    // what can't be printed, and 2 marks what can.
    const std::vector lab{60.0, 10.0, 10.0, 60.0, 100.0, -100.0};
    std::vector<double> device(8);
    ASSERT_EQ(separator->FromLab(lab, device), 0);
    const auto isMarked = [](std::span<const double> inks) { return std::ranges::count(inks, 0.0) == 4; };
    EXPECT_EQ(isMarked(std::span(device).first(4)), marked == 2);
    EXPECT_EQ(isMarked(std::span(device).last(4)), marked == 1);
  }
}

}  // namespace
