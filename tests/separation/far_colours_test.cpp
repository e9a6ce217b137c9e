#include "separation/far_colours.h"

#include <gtest/gtest.h>

#include <array>

namespace {

using Colour = std::array<double, 3>;

// How the inks of a process are told apart here: 0.2 for the nearest colour, 0.8 for the hue, 0.5 as mapped.
constexpr double kNearest = 0.2, kOfHue = 0.8, kMapped = 0.5;

constexpr Colour kBlue{40, 20, -60}, kLessBlue{40, 10, -30}, kGreyBlue{40, 5, -15}, kGrey{140, 0, 0},
    kPale{140, 6, 8}, kViolet{40, 40, -40}, kGreen{40, -60, 30}, kPaper{100, 0, 0};

// Prints the nearest colour, and others that keep the hue.
struct Process {
  Colour nearest, ofHue, mapped = ofHue;
  double left = 0;  // of the mapped one
  WayAlongHue way = WayAlongHue::toSomeHues;
  bool ToLab(std::span<const double> device, ColorOut lab) const {
    std::ranges::copy(device[0] == kNearest ? nearest : device[0] == kOfHue ? ofHue : mapped, lab.begin());
    return true;
  }
};

}  // namespace

TEST(FarColours, KeepTheirHueTheMoreTheFartherTheyAre) {
  constexpr TQor::GamutMapping kAlongHue = TQor::GamutMapping::AlongHue, kAlwaysNearest{2};
  const struct {
    Colour lab;
    double distance;
    TQor::GamutMapping mapping;
    double ink, remaining;
    Process process = {kLessBlue, kLessBlue};
  } cases[] = {
      {kBlue, 0, {}, kNearest, 0},
      {kBlue, -0.05, kAlongHue, kNearest, -0.05},
      {kBlue, -5, kAlongHue, kMapped, -5},
      {kBlue, -90, kAlwaysNearest, kNearest, -90},
      {kBlue, -20, {}, kNearest, -20},
      {kBlue, -35, {}, 0.5, -38.5},
      {kBlue, -42.5, {}, 0.65, -48.875},
      {kBlue, -50, {}, kOfHue, -60},
      {kBlue, -90, {}, kOfHue, -108},
      {kGrey, -90, {}, kNearest, -90},
      {kPale, -90, {}, 0.5, -99, {kPale, kPale}},
      // No ink has the hue, with any mapping: paper would be left, or a grey.
      {kBlue, -60, {}, kNearest, -60, {kViolet, kPaper}},
      {kBlue, -60, kAlongHue, kNearest, -60, {kViolet, kPaper}},
      {kBlue, -60, {}, kNearest, -60, {kGreen, kPaper}},
      {kBlue, -60, {}, 0.5, -66, {kLessBlue, kGreyBlue}},
      // One that is a little paler gives way slowly, except where a way led to it.
      {kBlue, -60, {}, 0.725, -70.5, {kLessBlue, {40, 8, -24}}},
      {kBlue, -10, kAlongHue, kMapped, -10, {kLessBlue, {40, 8, -24}}},
      {kBlue, -10, kAlongHue, 0.35, -10, {kLessBlue, kGreyBlue}},
      // Of inks that print every hue, a pale one is that of a colour lighter than their paper.
      {kBlue, -10, kAlongHue, kMapped, -10, {kLessBlue, kGreyBlue, kGreyBlue, 0, WayAlongHue::toAllHues}},
      // What counts is where the way led, not what else has the hue.
      {kBlue, -10, kAlongHue, kMapped, -10, {kLessBlue, kPaper, kLessBlue}},
      {kBlue, -60, kAlongHue, kNearest, -60, {kLessBlue, kLessBlue, kPaper}},
      // The way along the hue led past the inks.
      {kBlue, -10, kAlongHue, kNearest, -10, {{40, 18, -54}, {42, 18, -54}, {60, 18, -54}}},
      {kBlue, -10, kAlongHue, kNearest, -10, {kLessBlue, kLessBlue, kLessBlue, -10}},
      // A tint would become a much darker grey.
      {{85, -8, 6}, -10, kAlongHue, kNearest, -10, {{85, 0, 0}, {70, 0, 0}}},
      // Greys go their way, however little chroma is printed.
      {kGrey, -40, kAlongHue, kMapped, -40, {kPaper, kPaper}},
  };
  for (const auto& [lab, distance, mapping, ink, remaining, process] : cases) {
    SCOPED_TRACE(testing::Message() << "mapping " << static_cast<int>(mapping) << ", distance " << distance);
    std::array<double, 4> device{};
    double found = 0;
    const auto search = [&](const TMap& options, std::span<double> result, double& left) {
      std::ranges::fill(result, options.backProjection == kToNearest ? kNearest : kOfHue);
      left = options.backProjection == kToNearest ? distance : 1.2 * distance;
      return true;
    };
    const auto map = [&](const TMap&, std::span<double> result, double& left) {
      std::ranges::fill(result, kMapped);
      left = process.left;
      return process.way;
    };
    ASSERT_TRUE(FindInksOfAny(process, {.gamutMapping = mapping}, lab, device, found, search, map));
    EXPECT_NEAR(device[3], ink, 1e-9);
    EXPECT_NEAR(found, remaining, 1e-6);
  }
}

TEST(FarColours, TakeOneSearchWhereTheWayKeepsTheHue) {
  const Process process{kLessBlue, kLessBlue};
  std::array<double, 4> device{};
  double found = 0;
  int searches = 0;
  const auto search = [&](const TMap&, std::span<double> result, double& left) {
    std::ranges::fill(result, kNearest);
    left = -30;
    return ++searches > 0;
  };
  const auto map = [&](const TMap&, std::span<double> result, double&) {
    std::ranges::fill(result, kMapped);
    return process.way;
  };
  ASSERT_TRUE(FindInksOfAny(process, {.gamutMapping = TQor::GamutMapping::AlongHue}, kBlue, device, found,
                            search, map));
  EXPECT_EQ(searches, 1);
}
