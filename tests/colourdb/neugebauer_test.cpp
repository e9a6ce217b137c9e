/*
 * Builds small colour models from the colours of solid overprints and of wedges, and compares
 * mixed colours with ones worked out by hand. Device values run from 1 for bare paper to 0 for
 * solid ink. The wedge turns a device value into an area of paper, one for each of X, Y and Z, and
 * these areas weigh the primaries.
 */
#include "colourdb/neugebauer.h"

#include <gmock/gmock.h>

#include <array>
#include <vector>

#include "platform/text/messages.h"

namespace {

using testing::DoubleNear;
using testing::Pointwise;
using XYZ = std::array<double, 3>;

const XYZ kPaper = {80, 85, 70}, kSolid = {20, 15, 60};

std::vector<double> Join(std::initializer_list<XYZ> colours) {
  std::vector<double> values;
  for (const XYZ& colour : colours) values.insert(values.end(), colour.begin(), colour.end());
  return values;
}

// That much of the way from the solid to the paper.
XYZ Tint(double area) {
  XYZ tint;
  for (int c = 0; c < 3; ++c) tint[c] = kSolid[c] + area * (kPaper[c] - kSolid[c]);
  return tint;
}

XYZ Eval(const neugeb_model_t& model, const std::vector<double>& device) {
  XYZ xyz;
  model.eval(device, xyz);
  return xyz;
}

auto IsNear(const XYZ& expected) { return Pointwise(DoubleNear(1e-9), expected); }

}  // namespace

TEST(Neugebauer, TakesTheDotGainFromTheWedge) {
  // Tint(0.3) is {38, 36, 63}, so device 0.5 has area 0.3, and 0.75, halfway on to the paper, has
  // (0.3 + 1) / 2 = 0.65. In the seventh case X changes by just 4 and takes over the 10 / 40 =
  // 0.25 of Y, which changes most, while Z keeps its own 0 / 10.
  const struct {
    std::vector<double> steps, wedge;
    double device, area;
    XYZ seen;  // by X, Y and Z
  } cases[] = {
      {{1, 0.5, 0}, Join({kPaper, Tint(0.3), kSolid}), 0.5, 0.3, {0.3, 0.3, 0.3}},
      {{1, 0.5, 0}, Join({kPaper, Tint(0.3), kSolid}), 0.75, 0.65, {0.65, 0.65, 0.65}},
      {{0, 0.5, 1}, Join({kSolid, Tint(0.3), kPaper}), 0.5, 0.3, {0.3, 0.3, 0.3}},
      {{0, 0.5, 1}, Join({kSolid, Tint(1.2), kPaper}), 0.5, 1, {1, 1, 1}},
      {{0, 0.5, 1}, Join({kSolid, Tint(-0.2), kPaper}), 0.5, 0, {0, 0, 0}},
      // Changes of 4 and less tell nothing.
      {{0, 0.5, 1}, Join({{50, 50, 50}, {50, 50, 50}, {54, 53, 46}}), 0.5, 0.5, {0.5, 0.5, 0.5}},
      {{0, 0.5, 1}, Join({{50, 50, 50}, {54, 60, 50}, {54, 90, 60}}), 0.5, 0.25, {0.25, 0.25, 0}},
      // Y and Z change as much: Z counts.
      {{0, 0.5, 1}, Join({{50, 50, 50}, {50, 55, 60}, {50, 70, 70}}), 0.5, 0.5, {0.5, 0.25, 0.5}},
  };
  for (const auto& [steps, wedge, device, area, seen] : cases) {
    const neugeb_model_t model(Join({kPaper, kSolid}), steps, wedge);
    double found = -1;
    model.dot_areas(std::array{device}, std::span(&found, 1));
    EXPECT_NEAR(found, area, 1e-9);
    EXPECT_THAT(model.GetAreas(0, device), IsNear(seen));
    EXPECT_THAT(Eval(model, {device}), IsNear({Tint(seen[0])[0], Tint(seen[1])[1], Tint(seen[2])[2]}));
  }
}

TEST(Neugebauer, MixesAllCombinationsOfSevenChannels) {
  // Every primary tells its number.
  std::vector<double> primaries, wedges;
  // Bit n of p means that channel n is solid, so solid channels 2 and 6 give primary 4 + 64 = 68.
  for (int p = 0; p < 128; ++p) primaries.insert(primaries.end(), {p * 1.0, p * 0.5, 100.0});
  for (int channel = 0; channel < 7; ++channel)
    for (const double area : {1.0, 0.0}) wedges.insert(wedges.end(), 3, 100 * area);
  const neugeb_model_t model(primaries, std::array{1.0, 0.0}, wedges);

  EXPECT_THAT(Eval(model, std::vector<double>(7, 1.0)), IsNear({0, 0, 100}));
  EXPECT_THAT(Eval(model, std::vector<double>(7, 0.0)), IsNear({127, 63.5, 100}));
  EXPECT_THAT(Eval(model, {1, 1, 0, 1, 1, 1, 0}), IsNear({68, 34, 100}));
  // X is linear in the bits, so the solid parts 0.1, 0.25 and 0.5 simply weigh 1, 2 and 64, which
  // makes 32.6.
  const double mean = 0.1 * 1 + 0.25 * 2 + 0.5 * 64;
  EXPECT_THAT(Eval(model, {0.9, 0.75, 1, 1, 1, 1, 0.5}), IsNear({mean, mean / 2, 100}));
}

TEST(Neugebauer, TellsOfStepsThatDoNotSpanTheWedgeAndGoesOn) {
  // Drops the messages of earlier tests, which would spoil the count.
  TakeMessages();
  const neugeb_model_t model(Join({kPaper, kSolid}), std::array{0.5, 1.0}, Join({kSolid, kPaper}));
  const auto messages = TakeMessages();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_EQ(messages[0].text, "zelqor_neugeb_new : Invalid percentage data of wedges");
  EXPECT_THAT(Eval(model, {0.75}), IsNear(Tint(0.5)));
}
