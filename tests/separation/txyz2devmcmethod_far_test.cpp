/*
 * Asks for inks for colours far from what they can print, and checks what comes out. Find turns a
 * Lab colour into device values, where 1 is bare paper and 0 a solid, and Print turns these back
 * into Lab. Some tests look at single colours and want their hue or vividness kept. The others
 * walk along a circle or a line of close colours, keep the last answer in before, and fail when
 * neighbours get answers that lie too far apart. The fixture lends library_, method_ and
 * measured_, and further methods are built from setups within the tests.
 */
#include <cmath>
#include <numbers>
#include <optional>

#include "separation/many_inks.h"

TEST_F(ManyInks, KeepTheHueOfFarColours) {
  constexpr double kTurn = 2 * std::numbers::pi;
  for (const TXYZ2DevMcMethod* method : {&method_, &measured_}) {
    for (int i = 0; i < 12; ++i) {
      const double hue = i * kTurn / 12;
      const Inks found = Find(*method, {60, 180 * std::cos(hue), 180 * std::sin(hue)});
      const Colour printed = Print(*method, found);
      // atan2 answers between -pi and pi while hue runs up to nearly 2 pi, so the remainder takes
      // whole turns out. For i = 11, hue is 5.76 and the same direction comes back as -0.52: the
      // plain difference of -6.28 becomes 0. The bound of 0.1 is about 6 degrees.
      EXPECT_LT(std::abs(std::remainder(std::atan2(printed[2], printed[1]) - hue, kTurn)), 0.1) << hue;
    }
  }
}

TEST_F(ManyInks, PrintFarColoursVivid) {
  // Cyan has that hue with magenta alone, and green is in the other set.
  constexpr double kHue = 4.28;
  const TXYZ2DevMcMethod method(*library_, SetupOfMeasured({{{0, 1, 2, 3}}, {{0, 2, 3, 5}}}));
  for (const double lightness : {10, 30, 60})
    for (const double chroma : {105, 150, 180}) {
      const Colour printed =
          Print(method, Find(method, {lightness, chroma * std::cos(kHue), chroma * std::sin(kHue)}));
      // The bound is the same for all nine colours, so a dull mixture fails even where it meets
      // the lightness.
      EXPECT_GT(std::hypot(printed[1], printed[2]), 35) << lightness << " " << chroma;
    }
}

// Without yellow and black, other inks come equally near to browns and dark greys from different sides.
TEST_F(ManyInks, PassSteadilyFromOneSetToAnotherFarBeyondAll) {
  TXYZ2DevSetup setup = SetupOf(Press("cmogv"), -1);
  // The second and third sets have no ink in common, so passing directly between them exchanges
  // all that is printed.
  setup.known = {{{0, 1, 4}}, {{1, 2}}, {{0, 3}}};
  const TXYZ2DevMcMethod method(*library_, setup);
  // Steps of 3 degrees at a chroma of 15 are about 0.8 apart, so what is printed may move ten
  // times as far as what is asked. Step 120 has the hue of step 0 again, which closes the circle.
  constexpr int kSteps = 120;
  constexpr double kMostAtOnce = 8;
  for (const TQor::GamutMapping mapping : {TQor::GamutMapping::Default, TQor::GamutMapping::AlongHue})
    for (const double lightness : {20, 35, 50}) {
      std::optional<Colour> before;
      for (int i = 0; i <= kSteps; ++i) {
        const double hue = 2 * std::numbers::pi * i / kSteps;
        const Colour printed = Print(method, Find(method, {lightness, 15 * std::cos(hue), 15 * std::sin(hue)},
                                                  {.gamutMapping = mapping}));
        if (before) {
          EXPECT_LT(Difference(*before, printed), kMostAtOnce) << lightness << " " << hue;
        }
        before = printed;
      }
    }
}

// Orange or yellow in a bluish magenta come as near to purer ones, and so do both together.
TEST_F(ManyInks, PassSteadilyWhereTwoOfThemDoTheSameBeyondAll) {
  using Light = std::array<double, 3>;  // red, green and blue
  const struct {
    double gain;
    Light magenta, yellow, orange;
    double chroma, hue;
  } cases[] = {{1.34, {0.75, 0.05, 0.41}, {0.95, 0.85, 0.14}, {0.9, 0.41, 0.06}, 66, 0.07},
               {1.60, {0.78, 0.07, 0.43}, {0.95, 0.81, 0.08}, {0.9, 0.23, 0.09}, 74, -0.05},
               {1.72, {0.81, 0.07, 0.48}, {0.95, 0.85, 0.08}, {0.9, 0.36, 0.07}, 66, 0}};
  for (const auto& [gain, magenta, yellow, orange, chroma, hue] : cases) {
    const std::array<Light, 7> solids{
        {{0.05, 0.45, 0.75}, magenta, yellow, {0.03, 0.03, 0.03}, orange, {0.1, 0.5, 0.2}, {0.2, 0.1, 0.6}}};
    TXYZ2DevSetup setup = SetupOfMeasured({{{0, 1, 2, 3}}, {{1, 2, 3, 4}}, {{0, 2, 3, 5}}, {{0, 1, 3, 6}}});
    setup.toXYZ = [=](std::span<const double> device, std::span<double> xyz) {
      // One call can ask for many colours: each takes seven device values and gives three of XYZ,
      // and both spans move on together until no room for results is left.
      for (; !xyz.empty(); xyz = xyz.subspan(3), device = device.subspan(solids.size())) {
        Light light;
        for (int i = 0; i < 3; ++i) {
          // The shares of light that the inks let through multiply. Taking a root before mixing
          // with paper and the power afterwards keeps paper and solids as they are but darkens
          // tints. With a gain of 1.6 and a solid of 0.07, the root is 0.19, a half tint mixes to
          // 0.595, and its power is 0.44, where a plain mean would give 0.535.
          double passed = 1;
          for (std::size_t ink = 0; ink < solids.size(); ++ink)
            passed *= std::lerp(std::pow(solids[ink][i], 1 / gain), 1, device[ink]);
          light[i] = 100 * std::pow(passed, gain);
        }
        // Bare paper has 100 of each light and so gets 96.4, 100 and 82.5, which is the D50 white.
        xyz[0] = 0.436 * light[0] + 0.385 * light[1] + 0.143 * light[2];
        xyz[1] = 0.222 * light[0] + 0.717 * light[1] + 0.061 * light[2];
        xyz[2] = 0.014 * light[0] + 0.097 * light[1] + 0.714 * light[2];
      }
      return 0;
    };
    const TXYZ2DevMcMethod method(*library_, setup);
    constexpr int kSteps = 120;
    constexpr double kJump = 0.2;
    std::optional<Inks> before;
    for (int step = 0; step <= kSteps; ++step) {
      // A straight line away from white, which would be at t = 0. In the first case it runs from
      // lightness 73 and chroma 39.6 to lightness 46 and chroma 79.2.
      const double t = 0.6 + 0.005 * step;
      const Inks found = Find(method, {100 - 45 * t, t * chroma * std::cos(hue), t * chroma * std::sin(hue)});
      for (std::size_t ink = 0; ink < found.size(); ++ink)
        EXPECT_NEAR(found[ink], before.value_or(found)[ink], kJump) << gain << ' ' << t << ' ' << ink;
      before = found;
    }
  }
}

// All along the edge of what inks print, colours far beyond it are missed by nearly as much.
TEST_F(ManyInks, PrintTheLikeForNeighboursFarBeyondAll) {
  TXYZ2DevSetup setup = SetupOf(Press("mogv"), -1);
  // These sets share no ink, so a change from one to the other can stay within the bound just
  // where both print nearly the same.
  setup.known = {{{0, 1}}, {{2, 3}}};
  const TXYZ2DevMcMethod method(*library_, setup);
  constexpr int kSteps = 1000;
  constexpr double kMostAtOnce = 0.4;  // colours are 0.1 apart
  for (const double lightness : {35, 50}) {
    std::optional<Colour> before;
    for (int i = 0; i <= kSteps; ++i) {
      const double hue = 2 * std::numbers::pi * i / kSteps;
      const Colour printed = Print(method, Find(method, {lightness, 15 * std::cos(hue), 15 * std::sin(hue)}));
      EXPECT_LT(Difference(before.value_or(printed), printed), kMostAtOnce) << lightness << " " << hue;
      before = printed;
    }
  }
}

// Oranges far beyond yellow and orange ink, where keeping the hue counts more than anything else.
TEST_F(ManyInks, PassSteadilyWhereTheyKeepTheHueFarBeyondAll) {
  TXYZ2DevSetup setup = SetupOf(Press(kInks, {.gain = 0.12, .paper = 0.6}), kBlack);
  setup.known = {{{0, 1, 2, 3}}, {{1, 2, 3, 4}}, {{0, 2, 3, 5}}, {{0, 1, 3, 6}}};
  const TXYZ2DevMcMethod method(*library_, setup);
  constexpr double kJump = 0.1, kStep = 0.2;
  for (const double lightness : {60, 93})
    for (const double hue : {0.52, 0.7}) {
      std::optional<Inks> before;
      // The inks are compared here, not the printed colours, since an exchange of inks that print
      // alike would otherwise pass.
      for (double chroma = 120; chroma < 140; chroma += kStep) {
        const Inks found = Find(method, {lightness, chroma * std::cos(hue), chroma * std::sin(hue)});
        for (std::size_t ink = 0; ink < found.size(); ++ink)
          EXPECT_NEAR(found[ink], before.value_or(found)[ink], kJump)
              << lightness << " " << hue << " " << chroma;
        before = found;
      }
    }
}

// Without yellow, violet with black comes as near to vivid greens as orange with cyan does.
TEST_F(ManyInks, PassSteadilyFromOneSideToAnotherFarBeyondAll) {
  constexpr int kSteps = 240;
  // Neighbours are 1.6 apart at a chroma of 60 and 2.4 at 90, so this allows some four to six
  // times as much.
  constexpr double kMostAtOnce = 10;
  const TXYZ2DevMcMethod method(*library_, SetupOf(Press("cmkov"), 2));
  for (const double chroma : {60, 90})
    for (const double lightness : {40, 50, 60, 70}) {
      std::optional<Colour> before;
      for (int i = 0; i <= kSteps; ++i) {
        const double hue = 2 * std::numbers::pi * i / kSteps;
        const Colour printed =
            Print(method, Find(method, {lightness, chroma * std::cos(hue), chroma * std::sin(hue)}));
        EXPECT_LT(Difference(before.value_or(printed), printed), kMostAtOnce) << lightness << " " << hue;
        before = printed;
      }
    }
}

// A limit that leaves room for these inks changes nothing about that.
TEST_F(ManyInks, PrintTheLikeForNeighboursFarBeyondAllWithinAnInkLimit) {
  constexpr int kSteps = 180;
  constexpr double kJump = 0.25;
  const TXYZ2DevMcMethod method(*library_, SetupOf(Press("cmkov"), 2));
  const struct { double lightness, chroma; } cases[] = {{60, 60}, {70, 60}, {70, 90}};
  for (const auto& [lightness, chroma] : cases) {
    std::optional<Inks> before;
    for (int i = 0; i <= kSteps; ++i) {
      const double hue = 2 * std::numbers::pi * i / kSteps;
      const Inks found =
          Find(method, {lightness, chroma * std::cos(hue), chroma * std::sin(hue)}, {.mostInk = 3.2});
      // On the first step value_or compares the inks with themselves, so the circle needs no
      // special start.
      for (std::size_t ink = 0; ink < found.size(); ++ink)
        EXPECT_NEAR(found[ink], before.value_or(found)[ink], kJump)
            << ink << " at " << lightness << " " << hue;
      before = found;
    }
  }
}
