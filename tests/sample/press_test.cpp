/*
 * Checks the press model against known ink colours, measured patches and itself. Inks go in as
 * device values, where 1 is no ink and 0 is solid, and come out of Lab() as a colour, while
 * Match() goes the other way. The tests cover single solids, the average error over a measured
 * chart, the way from colour to inks and back, colours out of reach and the effect of too much
 * ink.
 */
#include "support/press.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

#include "platform/colour/labspace.h"
#include "platform/files/files.h"
#include "platform/text/words.h"

namespace {

using Lab = std::array<double, 3>;

double Difference(const Lab& a, const Lab& b) {
  return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, TQor::DifferenceFunction::CIE1976));
}

TEST(Press, SolidsHaveTheColoursOfPrintingInks) {
  const struct {
    const char* ink;
    Lab lab;
  } solids[] = {{"c", {55, -37, -50}}, {"m", {48, 74, -3}},  {"y", {89, -5, 93}},
                {"k", {16, 0, 0}},     {"r", {50, 70, 56}},  {"o", {67, 58, 86}},
                {"g", {62, -70, 26}},  {"b", {28, 18, -60}}, {"v", {27, 50, -58}}};
  // A press of one ink takes one value, and 0.0 prints it solid.
  for (const auto& [ink, lab] : solids)
    EXPECT_LT(Difference(Press(ink).Lab(std::array{0.0}), lab), 0.8) << ink;
}

// Of offset on coated paper, as its standard has it.
TEST(Press, PrintsAsMeasuredPressesDo) {
  const auto measured = ReadFile("/usr/share/color/icc/FOGRA39L.ti3");
  if (!measured) GTEST_SKIP() << "The Debian package icc-profiles-free is missing.";
  std::istringstream text(*measured);
  std::string line;
  // Stops just behind the header, so that the extraction below begins with the first number of the
  // table.
  while (fgetstr(text, line) && line != "BEGIN_DATA") {
  }
  const Press press;
  int patches = 0;
  double sum = 0;
  double number, X, Y, Z;
  std::array<double, 4> ink;
  Lab lab;
  // X, Y and Z are read only to get past them. The loop ends at the first word that is not a
  // number.
  while (text >> number >> ink[0] >> ink[1] >> ink[2] >> ink[3] >> X >> Y >> Z >> lab[0] >> lab[1] >>
         lab[2]) {
    // A chart value of 40 percent becomes 0.6.
    for (double& amount : ink) amount = 1 - amount / 100;
    sum += Difference(press.Lab(ink), lab);
    ++patches;
  }
  EXPECT_EQ(patches, 1617);
  EXPECT_LT(sum / patches, 2.1);
}

TEST(Press, FindsTheInksOfEveryColourItPrints) {
  const struct {
    const char* inks;
    double share;  // that comes back
  } presses[] = {{"cmy", 1}, {"cmyk", 0.99}, {"cmykogv", 0.92}};
  for (const auto& [inks, share] : presses) {
    const Press press(inks);
    std::mt19937 random(1);
    std::uniform_real_distribution amount(0.0, 1.0);
    constexpr int kColours = 500;
    int found = 0;
    for (int i = 0; i < kColours; ++i) {
      std::vector<double> device(press.InkCount());
      std::ranges::generate(device, [&] { return amount(random); });
      const Lab lab = press.Lab(device);
      // Colours are compared, not inks, since with more than three inks several mixtures can give
      // one colour. For seven inks, 460 of the 500 must come back.
      found += Difference(press.Lab(press.Match(lab)), lab) < 0.5;
    }
    EXPECT_GE(found, share * kColours) << inks;
  }
}

TEST(Press, ColoursBeyondItsInksBecomeTheNearest) {
  const Press press;
  const auto blackest = press.Match(Lab{0, 0, 0});
  EXPECT_LT(press.Lab(blackest)[0], press.Lab(std::array{1.0, 1.0, 1.0, 0.0})[0]);
  // Solid cyan and magenta, nothing else.
  const auto blue = press.Match(Lab{24, 30, -90});
  // Yellow stays off while cyan is almost solid.
  EXPECT_GT(blue[2], 0.99);
  EXPECT_LT(blue[0], 0.05);
}

TEST(Press, LosesColourWithTooMuchInk) {
  // Cyan may reach 0.85 and all inks together 3. The colour is darkest at either limit and gets
  // lighter again beyond it.
  const Press press("cmyk", {.mostOfInk = {{'c', 0.85}}, .mostInk = 3});
  const auto cyan = [&](double amount) { return press.Lab(std::array{1 - amount, 1.0, 1.0, 1.0}); };
  EXPECT_GT(cyan(0.8)[0], cyan(0.85)[0]);
  EXPECT_GT(cyan(0.9)[0], cyan(0.85)[0]);
  // Below the limits the colour is exactly that of a press without any.
  EXPECT_EQ(cyan(0.8), Press().Lab(std::array{1 - 0.8, 1.0, 1.0, 1.0}));

  const auto all = [&](double amount) {
    // Black is fixed at an amount of 0.75, so three inks at 0.75 bring the sum to exactly 3. At
    // 0.7 it is 2.85, at 0.8 it is 3.15, and cyan stays below its own limit throughout.
    return press.Lab(std::array{1 - amount, 1 - amount, 1 - amount, 0.25});
  };
  EXPECT_GT(all(0.7)[0], all(0.75)[0]);
  EXPECT_GT(all(0.8)[0], all(0.75)[0]);
}

}  // namespace
