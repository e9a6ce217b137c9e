/*
 * Wraps a four-ink separation for brown board in LightColours and checks what becomes of page
 * colours that are lighter than the board. The page is simulated by a press on white paper, whose
 * XYZ is the input, and the wrapped method answers with device values where 1 is no ink. White has
 * to leave the board bare, tints have to keep their inks and grow without jumps, and darker
 * colours or other intents have to pass unchanged. A last test gives the board a white ink, which
 * then has to be used.
 */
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
  // The wrapper is made anew for each call around the method passed in, which may be another board
  // than that of the fixture. The distance is optional, but Convert needs somewhere to write it.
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

  // Stands before the board because the board is built from it.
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
  // Makes sure that the board's own search does put ink on it for white. Otherwise the bare board
  // expected below would prove nothing about LightColours.
  ASSERT_LT(LightnessOf(nearest), 95) << "no veil to be kept from the board";
  EXPECT_EQ(Print(board_, white, &distance), (Inks{1, 1, 1, 1}));
  Colour lab;
  board_.GetLabSpace().XYZToLab(white, lab);
  // In the Lab space of the board, bare board is 100, 0, 0, so the distance is how far the white
  // of the page lies from that.
  EXPECT_NEAR(distance, -std::hypot(lab[0] - 100, lab[1], lab[2]), 1e-6);
}

// Vignettes from white to each ink, overprint and grey.
TEST_F(LightColoursOnBoard, PassGraduallyIntoTheBareOne) {
  constexpr int kSteps = 32;
  // How many times as steep as the vignette of the page a plate may be.
  constexpr double kOfInk = 1.8, kOfOverprint = 3.2;
  constexpr double kSeen = 0.03;  // of a solid
  const Press::Settings boards[]{
      {.paper = 0.75, .brown = 0.7}, {.paper = 0.4, .brown = 0.7}, {.paper = 0.45}, {.paper = 0.08}};
  const struct {
    const char* name;
    Inks inks;
    double steepest;
  } ways[] = {{"cyan", {1, 0, 0, 0}, kOfInk},        {"magenta", {0, 1, 0, 0}, kOfInk},
              {"yellow", {0, 0, 1, 0}, kOfInk},      {"blue", {1, 1, 0, 0}, kOfOverprint},
              {"green", {1, 0, 1, 0}, kOfOverprint}, {"red", {0, 1, 1, 0}, kOfOverprint},
              {"grey", {0.7, 0.6, 0.6, 0}, kOfInk},  {"black", {0, 0, 0, 0.8}, kOfInk},
              {"sky", {0.8, 0.3, 0, 0}, kOfInk},     {"skin", {0.1, 0.4, 0.5, 0}, kOfInk}};
  for (const Press::Settings& settings : boards) {
    const TXYZ2Dev4Chan board(library_, SetupOf(Press("cmyk", settings), 3), 9);
    for (const auto& [name, inks, steepest] : ways) {
      SCOPED_TRACE(std::string(name) + " on " + std::to_string(settings.paper));
      // Starts from bare board, so a jump at the very first tint counts as well.
      Inks last{1, 1, 1, 1};
      for (int step = 1; step <= kSteps; ++step) {
        Inks source;
        // The ways list amounts of ink, which become device values here: the 0.8 cyan of the sky
        // is 0.6 at step 16.
        for (int i = 0; i < 4; ++i) source[i] = 1 - inks[i] * step / kSteps;
        const Inks device = Print(board, paper_.XYZ(source));
        for (int i = 0; i < 4; ++i) {
          EXPECT_LT(last[i] - device[i], steepest / kSteps) << i << " at " << step;
          // An ink may get a little less on the way to a darker colour, but by less than 0.03 in a
          // step.
          EXPECT_LT(device[i] - last[i], kSeen) << i << " turns back at " << step;
        }
        last = device;
      }
    }
  }
}

TEST_F(LightColoursOnBoard, KeepTheInksThatTheyAreMadeOf) {
  const struct {
    Inks page;
    // The first tint has 0.4 of cyan on the page, and at least 0.2 must be left of it on the
    // board.
    double least;  // of each ink that the page has
  } tints[]{{{0.6, 1, 1, 1}, 0.2}, {{1, 0.5, 1, 1}, 0.3}, {{1, 1, 0.3, 1}, 0.5}, {{0, 1, 0, 1}, 0.9}};
  for (const auto& [page, least] : tints) {
    const Inks device = Print(board_, paper_.XYZ(page));
    // Black is left out, as the method may use it with these settings whatever the page has.
    for (int i = 0; i < 3; ++i)
      if (page[i] < 1) {
        EXPECT_LT(device[i], 1 - least) << testing::PrintToString(page);
      } else {
        EXPECT_GT(device[i], 0.9) << testing::PrintToString(page);
      }
  }
}

// All that is no lighter than the board; by other intents any, as these bring colours that suit the board.
TEST_F(LightColoursOnBoard, ChangeNoOthers) {
  constexpr TMap kRelative{.separationMode = 1, .intent = TQor::RenderingIntent::Relative};
  const struct {
    Inks page;
    TMap options;
  } colours[]{
      {{0.6, 0.6, 0.7, 0.7}, kWithBlack}, {{0, 0.2, 0.1, 1}, kWithBlack}, {{0.8, 1, 1, 1}, kRelative}};
  // The inks must be exactly those of the bare method with the same options. The third colour is a
  // light tint that changes by the default intent, so it shows that the intent decides.
  for (const auto& [page, options] : colours) {
    const Colour xyz = paper_.XYZ(page);
    Inks nearest{}, device{};
    double distance;
    ASSERT_TRUE(board_.Convert(options, xyz, nearest, distance));
    ASSERT_TRUE(LightColours(board_, kLight).Convert(options, xyz, device, distance));
    EXPECT_EQ(device, nearest) << testing::PrintToString(page);
  }
}

TEST_F(LightColoursOnBoard, GetWhiteInkWhereThereIsSome) {
  constexpr double kCovers = 0.8;
  TXYZ2DevSetup setup = SetupOf(Press("cmyk", {.paper = 0.75, .brown = 0.7}), 3);
  // Turns the first channel into a white ink. The old function is copied into the capture before
  // the new one replaces it in the setup, so the lambda doesn't call itself.
  setup.toXYZ = [colours = setup.toXYZ](std::span<const double> device, std::span<double> xyz) {
    std::vector<double> others(device.begin(), device.end());
    // One call may hold several colours of four values. The first of each is set to no ink, so the
    // press doesn't print cyan where white is meant.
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
  // More than half of the white ink is needed, and with it the light grey is nearly met.
  EXPECT_LT(Print(withWhite, lightGrey, &distance)[0], 0.5);
  EXPECT_NEAR(distance, 0, 0.2);
}
