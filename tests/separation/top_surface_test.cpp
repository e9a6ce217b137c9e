/*
 * Builds triangular top surfaces from ink levels and a conversion function, then checks their
 * parts, darkening inks, hue ranges and numeric dumps. Synthetic presses show that the surface
 * covers what they print; small linear formulas give values that can be worked out by hand. Make
 * returns nothing usable when the description of the inks is incomplete.
 */
#include "separation/top_surface.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <random>
#include <sstream>

#include "support/press.h"

namespace {

PrintedColours ColoursOf(const char* inks, int steps = 9) {
  // Levels fall from 1, blank, to 0, solid: nine steps give 1, 0.875 and so on. Steps must be at
  // least 2, or the division is by zero.
  std::vector<double> levels;
  for (int i = 0; i < steps; ++i) levels.push_back(1 - i / (steps - 1.0));
  const Press press(inks);
  return {std::vector(press.InkCount(), levels),
          [press](std::span<const double> device) { return press.Lab(device); }};
}

}  // namespace

TEST(TopSurface, LiesOverAllThatAPressPrints) {
  struct {
    const char* inks;
    std::size_t parts;
    std::vector<int> darkening;
  } cases[] = {{"cm", 1, {}}, {"cmyk", 3, {3}}, {"cmyo", 5, {}}, {"cmykogv", 7, {3}}};
  for (const auto& [inks, parts, darkening] : cases) {
    const PrintedColours press = ColoursOf(inks);
    const auto surface = TTriangularTopSurface::Make(press);
    ASSERT_TRUE(surface);
    EXPECT_EQ(surface->GetUmbrellaParts().size(), parts) << inks;
    std::vector<int> found;
    for (const TPrimary& ink : surface->GetPrimaries())
      if (ink.isDarkening) found.push_back(ink.index);
    EXPECT_EQ(found, darkening) << inks;
    // Without a darkening ink the result is empty, written as -1 on both sides.
    const auto lowest = surface->FindDarkeningPrimary();
    EXPECT_EQ(lowest ? lowest->index : -1, darkening.empty() ? -1 : darkening.back());

    std::mt19937 random(1);
    std::uniform_real_distribution<double> amount(0, 1);
    std::vector<double> device(press.levels.size());
    for (int i = 0; i < 500; ++i) {
      for (double& value : device) value = amount(random);
      auto lab = press.convert(device);
      lab[0] -= 0.5;  // flat triangles lie a little under a round surface
      EXPECT_TRUE(surface->FindCombAbove(lab)) << inks << testing::PrintToString(device);
    }
  }
}

TEST(TopSurface, TellsItsHues) {
  // Angles are in units of pi and run from 0 up to 2, so {0, -2} is 1.5 rather than -0.5.
  struct {
    double x, y, angle;
  } cases[] = {{1, 0, 0}, {0, 2, 0.5}, {-1, 0, 1}, {0, -2, 1.5}, {1, -1, 1.75}};
  for (const auto& [x, y, angle] : cases) EXPECT_DOUBLE_EQ(*PlaneAngle(x, y), angle * std::numbers::pi);
  // So near the origin a point has no hue, and the result is empty.
  EXPECT_FALSE(PlaneAngle(0, 0.0005));
  // Angles wrap round: 0.1 plus a full turn is 6.383, inside 6 to 6.5, but 0.3 gives 6.583,
  // outside.
  EXPECT_TRUE(AngleInInterval(0.1, 6, 6.5));
  EXPECT_FALSE(AngleInInterval(0.3, 6, 6.5));
  EXPECT_FALSE(AngleInInterval(1, 2, 0));

  // Around a quarter of the circle that holds the angle 0.
  const auto surface = TTriangularTopSurface::Make(
      {{{1, 0}, {1, 0}}, [](auto device) {
         return std::array{100.0, 3 - device[0] - device[1], device[0] - device[1]};
       }});
  // The solids lie at (2, -1) and (2, 1), so the hues start at atan(0.5) below a full turn and
  // span twice that. The range of the whole surface is a tenth wider.
  const auto hues = surface->GetUmbrellaParts()[0].DeterminePosPhiMinPosDeltaPhi();
  EXPECT_DOUBLE_EQ(hues->phiMin, 2 * std::numbers::pi - std::atan(0.5));
  EXPECT_DOUBLE_EQ(hues->range, 2 * std::atan(0.5));
  EXPECT_DOUBLE_EQ(surface->DeterminePosPhiMinPosDeltaPhi().range, 2.2 * std::atan(0.5));
}

TEST(TopSurface, KeepsTheLevelsOfEachInk) {
  // The second ink is the higher one; all heights are below 0.
  const PrintedColours press{{{1, 0.5, 0}, {1, 0}},
                             [](auto device) {
                               const double a = 1 - device[0], b = 1 - device[1];
                               return std::array{2 * a, 4 * b, b - 2 * a - 9};
                             },
                             2};
  const auto surface = TTriangularTopSurface::Make(press);
  const TPrimComb& part = surface->GetUmbrellaParts()[0];
  // Here the third value is the height. The point {1, 2} means a = 0.5 and b = 0.5, hence 0.5 - 1
  // - 9 = -9.5; 4.1 would need b = 1.025, more than solid.
  EXPECT_DOUBLE_EQ(*part.LocatePoint({1, 2, 0}), -9.5);
  EXPECT_FALSE(part.LocatePoint({1, 4.1, 0}));

  std::ostringstream colours, slopes, determinant;
  part.Dump(colours, TPrimComb::Values::Colours);
  EXPECT_THAT(colours.str(), testing::StartsWith("0.000000 0.000000 -9.000000 1.000000 1.000000 \n"
                                                 "1.000000 0.000000 -10.000000 0.500000 1.000000 \n"));
  part.Dump(slopes, TPrimComb::Values::FirstDerivatives);
  // After the two device values come the derivatives by the second ink, (0, -4, -1), then by the
  // first, (-2, 0, 2). They are by device value, which falls as ink grows, hence the signs.
  EXPECT_THAT(slopes.str(), testing::StartsWith("1.000000 1.000000 -0.000000 -4.000000 -1.000000 -2.000000 "
                                                "-0.000000 2.000000 \n"));
  part.Dump(determinant, TPrimComb::Values::Determinant);
  // From those derivatives in the plane: 0 * 0 - (-4) * (-2) = -8, the same everywhere as the
  // colours are linear.
  EXPECT_THAT(determinant.str(), testing::EndsWith("0.000000 0.000000 -8.000000 \n\n\n"));
}

// Refused are no inks at all, an ink with a single level, a height index of 3 among three
// coordinates, and a missing function.
TEST(TopSurface, NeedsARangeOfEachInk) {
  const auto grey = [](auto) { return std::array{50.0, 0.0, 0.0}; };
  EXPECT_FALSE(TTriangularTopSurface::Make({{}, grey}));
  EXPECT_FALSE(TTriangularTopSurface::Make({{{1, 0}, {1}}, grey}));
  EXPECT_FALSE(TTriangularTopSurface::Make({{{1, 0}, {1, 0}}, grey, 3}));
  EXPECT_FALSE(TTriangularTopSurface::Make({{{1, 0}, {1, 0}}, nullptr}));
}
