#include "separation/light_colours.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "library/tlibrary.h"
#include "platform/numeric/geometry.h"
#include "separation/press_method.h"
#include "separation/txyz2dev4chan.h"

namespace {

using Colour = std::array<double, 3>;
using Inks = std::array<double, 4>;

constexpr TMap kWithBlack{.separationMode = 1};
const Colour kLight{96.42, 100, 82.49};

// What brown board prints for the colours of a page on white paper.
class LightColoursOnBoard : public testing::Test {
 protected:
  Inks Print(const TXYZ2DevMethod& method, ColorIn xyz, double* distance = nullptr) const {
    Inks device{};
    double missed = 0;
    EXPECT_TRUE(LightColours(method, kLight).Convert(kWithBlack, xyz, device, missed));
    if (distance) *distance = missed;
    return device;
  }
  double LightnessOf(const Inks& device) const {
    Colour lab{};
    EXPECT_TRUE(board_.ToLab(device, lab));
    return lab[0];
  }

  const TLibrary library_{"", ""};
  const Press paper_{"cmyk"};
  const TXYZ2Dev4Chan board_{library_, SetupOf(Press("cmyk", {.paper = 0.75, .brown = 0.7}), 3), 9};
};

}  // namespace

TEST_F(LightColoursOnBoard, LeaveItBareWhereThePageIsWhite) {
  const Colour white = paper_.XYZ(Inks{1, 1, 1, 1});
  Inks nearest{};
  double ofNearest = 0, distance = 0;
  ASSERT_TRUE(board_.Convert(kWithBlack, white, nearest, ofNearest));
  ASSERT_LT(LightnessOf(nearest), 95) << "no veil to be kept from the board";
  EXPECT_EQ(Print(board_, white, &distance), (Inks{1, 1, 1, 1}));
  Colour lab;
  board_.GetLabSpace().XYZToLab(white, lab);
  EXPECT_NEAR(distance, -std::hypot(lab[0] - 100, lab[1], lab[2]), 1e-6);
}

TEST_F(LightColoursOnBoard, PassGraduallyIntoTheBareOne) {
  constexpr int kSteps = 200;
  const struct {
    const char* name;
    Inks inks;
  } ways[] = {{"grey", {0.7, 0.6, 0.6, 0}},
              {"black", {0, 0, 0, 0.8}},
              {"sky", {0.8, 0.3, 0, 0}},
              {"skin", {0.1, 0.4, 0.5, 0}}};
  for (const auto& [name, inks] : ways) {
    Inks last{1, 1, 1, 1};
    double lightest = 100;
    for (int step = 1; step <= kSteps; ++step) {
      Inks source;
      for (int i = 0; i < 4; ++i) source[i] = 1 - inks[i] * step / kSteps;
      const Inks device = Print(board_, paper_.XYZ(source));
      for (int i = 0; i < 4; ++i) EXPECT_NEAR(device[i], last[i], 0.04) << name << ' ' << step;
      EXPECT_LT(LightnessOf(device), lightest + 1) << name << ' ' << step;
      lightest = std::min(lightest, LightnessOf(device));
      last = device;
    }
  }
}

// Vivid tints, and all that is no lighter than the board.
TEST_F(LightColoursOnBoard, KeepTheInksThatOthersNeed) {
  for (const Inks& inks : {Inks{0.4, 1, 1, 1}, {1, 0.5, 1, 1}, {1, 1, 0.3, 1}, {0.6, 0.6, 0.7, 0.7}}) {
    const Colour xyz = paper_.XYZ(inks);
    Inks nearest{};
    double distance;
    ASSERT_TRUE(board_.Convert(kWithBlack, xyz, nearest, distance));
    const Inks device = Print(board_, xyz);
    EXPECT_LT(vect_distance(device.data(), nearest.data(), 4), 1e-9) << testing::PrintToString(inks);
  }
}

TEST_F(LightColoursOnBoard, GetWhiteInkWhereThereIsSome) {
  constexpr double kCovers = 0.8;
  TXYZ2DevSetup setup = SetupOf(Press("cmyk", {.paper = 0.75, .brown = 0.7}), 3);
  setup.toXYZ = [colours = setup.toXYZ](std::span<const double> device, std::span<double> xyz) {
    std::vector<double> others(device.begin(), device.end());
    for (std::size_t i = 0; i < others.size(); i += 4) others[i] = 1;
    const int status = colours(others, xyz);
    for (std::size_t i = 0; i < xyz.size(); ++i)
      xyz[i] = std::lerp(xyz[i], kLight[i % 3], kCovers * (1 - device[i / 3 * 4]));
    return status;
  };
  const TXYZ2Dev4Chan withWhite(library_, std::move(setup), 9);
  Colour lightGrey;
  TLabSpace(kLight).LabToXYZ(std::array{90.0, 0.0, 0.0}, lightGrey);
  double distance = 0;
  EXPECT_LT(Print(withWhite, lightGrey, &distance)[0], 0.5);
  EXPECT_EQ(distance, 0);
}
