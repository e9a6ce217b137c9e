#include "separation/gamut_map.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "separation/cluster_inversion.h"
#include "separation/press_method.h"
#include "support/library_tree.h"

namespace {

using Colour = std::array<double, 3>;

// With a null map, isMapped is false and the rest describes the nearest colour.
struct Mapped {
  bool isMapped;
  std::vector<double> device;
  Colour lab;
  double distance;
};

class GamutMaps : public testing::Test {
 protected:
  TGamutMapFocus Make(const TXYZ2DevMethod& method) { return {*library_->Get(), method}; }

  Colour XYZOf(const Colour& lab) const {
    Colour xyz;
    space_.LabToXYZ(lab, xyz);
    return xyz;
  }

  // The way of every separation: the nearest colour first, which the map then replaces.
  Mapped Map(const TXYZ2DevMethod& method, const TGamutMapFocus* map, const Colour& lab) const {
    Mapped result{false, std::vector<double>(method.GetNrChannels()), {}, 0};
    EXPECT_TRUE(method.Convert({.backProjection = kToNearest}, XYZOf(lab), result.device, result.distance));
    result.isMapped = map && map->MapColour({}, XYZOf(lab), result.device, result.distance);
    // The member lab holds XYZ for a moment: ToXYZ writes into it, and the next line converts it
    // in place.
    EXPECT_TRUE(method.ToXYZ(result.device, result.lab));
    space_.XYZToLab(result.lab, result.lab);
    return result;
  }

  // The order of these members matters: the library is opened from the tree, and the Lab space
  // takes its white from the library.
  const LibraryTree tree_;
  const std::shared_ptr<TQorLibrary> library_ = tree_.Open();
  const TLabSpace space_ = [this] {
    Colour white;
    library_->Get()->GetWhiteXYZ(nullptr, nullptr, white);
    return TLabSpace(white);
  }();
  const TXYZ2DevClgMethod press_{SetupOf(Press("cmy"), -1), 16, 3};
};

// Answers the same inks for every colour.
class SameInks : public TXYZ2DevMethod {
 public:
  SameInks(const std::string& inks, std::vector<double> device, std::vector<KnownInks> known = {})
      : TXYZ2DevMethod(WithKnown(SetupOf(Press(inks), -1), std::move(known))), device_(std::move(device)) {}
  // The colour and the options are ignored, and a distance of zero claims an exact match.
  bool Convert(const TMap&, ColorIn, std::span<double> device, double& distance) const override {
    std::ranges::copy(device_, device.begin());
    distance = 0;
    return true;
  }
  bool IsInGamut(const TMap&, ColorIn) const override { return true; }

 private:
  // Static because it runs while the argument of the base constructor is made, before there is an
  // object to call it on.
  static TXYZ2DevSetup WithKnown(TXYZ2DevSetup setup, std::vector<KnownInks> known) {
    setup.known = std::move(known);
    return setup;
  }

  const std::vector<double> device_;
};

// Reaches nothing but greys quite, as measured presses that find most colours with a small difference.
class MissesByALittle : public TXYZ2DevClgMethod {
 public:
  using TXYZ2DevClgMethod::TXYZ2DevClgMethod;
  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance) const override {
    const bool isFound = TXYZ2DevClgMethod::Convert(options, xyz, device, distance);
    // Inks that differ by more than 0.1 count as coloured. Their distance becomes -0.4 unless it
    // is already worse, while the inks themselves stay as they were found.
    if (std::ranges::max(device) - std::ranges::min(device) > 0.1) distance = std::min(distance, -0.4);
    return isFound;
  }
};

}  // namespace

TEST_F(GamutMaps, AlongTheHueKeepMoreLightnessThanToTheNearest) {
  const auto focus = Make(press_);
  // Both losses are summed over the six colours, so a single one may lose more lightness along its
  // hue than by the nearest colour.
  double lightnessLost = 0, lostByClosest = 0;
  for (const Colour& lab :
       {Colour{70, 60, 60}, {50, -90, 20}, {30, 60, -90}, {95, 0, 60}, {60, 80, 0}, {20, -30, 30}}) {
    SCOPED_TRACE(testing::PrintToString(lab));
    const Mapped mapped = Map(press_, &focus, lab);
    ASSERT_TRUE(mapped.isMapped);
    // The map aims at a colour that the inks do reach, so little distance may be left although the
    // one asked for is far off.
    EXPECT_GT(mapped.distance, -0.2);
    const double chroma = std::hypot(mapped.lab[1], mapped.lab[2]);
    const double turned = std::atan2(mapped.lab[2], mapped.lab[1]) - std::atan2(lab[2], lab[1]);
    EXPECT_GT(chroma, 15);
    // The angle times the chroma is the length of the arc, so a turn counts for less near grey: at
    // a chroma of 50, 0.01 radians are the limit. The remainder brings the difference of two
    // angles back into half a turn either way, as one may lie just above -pi and the other just
    // below pi.
    EXPECT_LT(chroma * std::abs(std::remainder(turned, 2 * std::numbers::pi)), 0.5);
    lightnessLost += std::abs(mapped.lab[0] - lab[0]);
    lostByClosest += std::abs(Map(press_, nullptr, lab).lab[0] - lab[0]);
  }
  EXPECT_LT(lightnessLost, 0.6 * lostByClosest);
}

// Newsprint and brown board are darker than yellow ink on white paper.
TEST_F(GamutMaps, LightCleanColoursStayCleanOnAnyPaper) {
  for (const Press::Settings& settings : {Press::Settings{.paper = 0.65}, {.paper = 0.8, .brown = 0.7}}) {
    const TXYZ2DevClgMethod press(SetupOf(Press("cmy", settings), -1), 16, 3);
    const auto focus = Make(press);
    double before = 0;
    for (const double amount : {0.5, 0.6, 0.7, 0.8, 0.9, 1.0}) {
      // Yellow alone, as it looks on the default paper: an amount of 0.7 is a device value of 0.3.
      const Colour asked = Press("cmy").Lab(std::array{1.0, 1.0, 1 - amount});
      const Colour printed = Map(press, &focus, asked).lab;
      SCOPED_TRACE(testing::PrintToString(asked) + " prints as " + testing::PrintToString(printed));
      // More yellow asked for must not print less of it, apart from half a unit of b. The second
      // limit keeps at least 80% of the b that the nearest colour has.
      EXPECT_GT(printed[2], before - 0.5);
      EXPECT_GT(printed[2], 0.8 * Map(press, nullptr, asked).lab[2]);
      before = printed[2];
    }
  }
}

// Cyan is far beyond what brown board shows of it.
TEST_F(GamutMaps, VividColoursKeepTheirInkOnDarkPaperAndVignettesDarkenSteadily) {
  constexpr int kSteps = 40;
  constexpr double kMostMissing = 0.42;  // of the cyan
  const TXYZ2DevClgMethod press(SetupOf(Press("cmy", {.paper = 0.5, .brown = 0.5}), -1), 16, 3);
  const auto focus = Make(press);
  // These are the amounts of the other two inks at the end of the vignette, where cyan is solid.
  // They grow along with it from bare paper.
  for (const auto& [magenta, yellow] : {std::array{0.0, 0.0}, {0.2, 0.0}, {0.0, 0.2}}) {
    std::vector<Mapped> vignette;
    for (int i = 0; i <= kSteps; ++i) {
      const double t = static_cast<double>(i) / kSteps;
      vignette.push_back(
          Map(press, &focus, Press("cmy").Lab(std::array{1 - t, 1 - magenta * t, 1 - yellow * t})));
      // The first entry has no predecessor to be compared with.
      if (i == 0) continue;
      // The references are taken after push_back, which may move the elements, and are gone before
      // the next one.
      const Mapped &last = vignette[i - 1], &next = vignette[i];
      EXPECT_LT(next.lab[0], last.lab[0] + 0.1) << magenta << ' ' << yellow << ' ' << t;
      // A step of the page is 1/40 or 0.025 of cyan, so the plate may be up to four times as
      // steep.
      EXPECT_NEAR(next.device[0], last.device[0], 0.1) << magenta << ' ' << yellow << ' ' << t;
    }
    // At the end at least 58% of solid cyan must be printed.
    EXPECT_LT(vignette.back().device[0], kMostMissing) << magenta << ' ' << yellow;
  }
}

// The bare paper of a white page comes nearest to it on board, and light tints don't darken it much.
TEST_F(GamutMaps, WhatIsLighterThanThePaperIsHardlyDarkened) {
  const TXYZ2DevClgMethod press(SetupOf(Press("cmy", {.paper = 0.5, .brown = 0.5}), -1), 16, 3);
  const auto focus = Make(press);
  // The second value is the lowest that a channel may have: white may get at most 0.001 of an ink,
  // and a cyan tint of 0.2 at most 0.12.
  const struct { double cyan, leastLeft; } cases[] = {{0, 0.999}, {0.2, 0.88}};
  for (const auto& [cyan, leastLeft] : cases) {
    const auto device = Map(press, &focus, Press("cmy").Lab(std::array{1 - cyan, 1.0, 1.0})).device;
    EXPECT_GT(std::ranges::min(device), leastLeft) << cyan;
  }
}

TEST_F(GamutMaps, NearlyPrintedColoursStayNearlyThemselves) {
  const auto focus = Make(press_);
  const Colour yellow = Press("cmy").Lab(std::array{1.0, 1.0, 0.0});
  for (const double lighter : {0.5, 1.0, 2.0}) {
    const Colour asked{yellow[0] + lighter, yellow[1], yellow[2]};
    const auto printed = Map(press_, &focus, asked).lab;
    // The limit shrinks with the excess, from 8 for a colour lighter by 2 to 2 for one lighter by
    // 0.5, so the map can't add a fixed change as soon as a colour leaves the gamut.
    EXPECT_LT(std::hypot(printed[0] - asked[0], printed[1] - asked[1], printed[2] - asked[2]), 4 * lighter);
  }
}

TEST_F(GamutMaps, ColoursThatAreMissedByALittleStayNearlyThemselves) {
  const MissesByALittle press(SetupOf(Press("cmy"), -1), 16, 3);
  const auto focus = Make(press);
  // These are device values that the press prints, each with a spread of 0.7 or more, so
  // MissesByALittle reports a miss for them if the inks it finds are close to these.
  for (const auto& inks : {std::array{1.0, 0.1, 0.4}, {0.5, 0.2, 1.0}, {0.1, 0.3, 0.8}}) {
    const Colour asked = Press("cmy").Lab(inks);
    const auto printed = Map(press, &focus, asked).lab;
    EXPECT_LT(std::hypot(printed[0] - asked[0], printed[1] - asked[1], printed[2] - asked[2]), 2);
  }
}

TEST_F(GamutMaps, NoInkJumpsAlongARampOutOfTheGamut) {
  // An ink that goes evenly from none to solid moves by 0.001 a step. The limit of 0.01 therefore
  // allows ten times that, but no visible jump.
  constexpr int kSteps = 1000;
  const auto map = Make(press_);
  for (const Colour& end : {Colour{70, 80, 60}, {50, -90, 20}, {10, 60, -90}, {2, 10, 40}, {100, 0, 90}}) {
    std::vector<double> before;
    for (int step = 0; step <= kSteps; ++step) {
      const double t = double(step) / kSteps;
      const auto device = Map(press_, &map, {std::lerp(50, end[0], t), t * end[1], t * end[2]}).device;
      // On the first step the vector is still empty, so nothing is compared.
      for (std::size_t i = 0; i < before.size(); ++i)
        ASSERT_NEAR(device[i], before[i], 0.01) << testing::PrintToString(end) << " at " << t;
      before = device;
    }
  }
}

TEST_F(GamutMaps, EndWithAnyColour) {
  const auto map = Make(press_);
  const double infinite = std::numeric_limits<double>::infinity();
  const struct {
    Colour xyz;
    bool isMapped;
  } cases[] = {{XYZOf({130, 0, 0}), true},    // a grey above the paper
               {XYZOf({0, 0, 0}), true},      // and one below black
               {XYZOf({-40, 50, 0}), true},   //
               {XYZOf({1e5, 2e5, 0}), true},  //
               {{1e200, 0, 0}, false},        // beyond what the method converts
               {{-infinite, infinite, 3}, false},
               {{20, std::nan(""), 20}, false}};
  for (const auto& [xyz, isMapped] : cases) {
    SCOPED_TRACE(testing::PrintToString(xyz));
    // Neither this distance nor the inks of 0.25 are a likely result, so it shows whether
    // MapColour has written to them. Where it answers false it must leave both alone, as the
    // caller then keeps the nearest colour.
    constexpr double kFar = -1e6;
    std::vector<double> device(3, 0.25);
    double distance = kFar;
    EXPECT_EQ(map.MapColour({}, xyz, device, distance), isMapped);
    if (isMapped) {
      EXPECT_GT(distance, -0.2);
    } else {
      EXPECT_EQ(distance, kFar);
      EXPECT_EQ(device, std::vector<double>(3, 0.25));
    }
  }
}

TEST_F(GamutMaps, GiveUpWithoutAHueToGoAlong) {
  // Cyan, magenta and black have no yellow among them, so the hue of the colour asked for, with
  // its b of 90 and no a, is out of their reach.
  const TXYZ2DevClgMethod twoColours(SetupOf(Press("cmk"), 2), 9, 3);
  const auto map = Make(twoColours);
  EXPECT_FALSE(Map(twoColours, &map, {60, 0, 90}).isMapped);
}

// Where magenta is barred, red and blue print greys together. Cyan and yellow print no green if they never
// met.
TEST_F(GamutMaps, KnowWhetherTheInksPrintAllHues) {
  const struct {
    const char* inks;
    bool hasAll;
    // Sets of channels that have been printed together. The pairs 0 with 1 and 1 with 2 leave out
    // cyan with yellow.
    std::vector<KnownInks> known = {};
  } cases[] = {
      {"cmy", true}, {"cmyrgb", true}, {"cyrgb", false}, {"cmy", false, {{{0, 1}}, {{1, 2}}}}, {"cm", false}};
  for (const auto& [inks, hasAll, known] : cases)
    EXPECT_EQ(Make(SameInks(inks, {}, known)).HasAllHues(), hasAll) << inks << ' ' << known.size();
}

TEST_F(GamutMaps, LeaveOutTracesOfInkInColoursFromFarOutside) {
  // Amounts here are 1 for a solid. Far outside and with a strong ink, small amounts go: at -60,
  // 0.019 becomes 0, 0.03 becomes 0.01, and 0.051 stays. At -25 a trace of 0.001 goes but 0.01
  // stays. A strongest ink of 0.19 or a distance of -19 leaves the traces alone.
  const struct {
    double distance;
    std::vector<double> inks, cleaned;
  } cases[] = {{-60, {0.6, 0.019, 0.03, 0.051, 0.01}, {0.6, 0, 0.01, 0.051, 0}},
               {-25, {0.35, 0.001, 0.01, 0, 0}, {0.35, 0, 0.01, 0, 0}},
               {-60, {0.19, 0.001, 0.01, 0, 0}, {0.19, 0.001, 0.01, 0, 0}},
               {-19, {0.6, 0.001, 0.01, 0, 0}, {0.6, 0.001, 0.01, 0, 0}}};
  // Copies, because the inks are turned into device values and MapColour writes to the distance.
  for (auto [distance, inks, cleaned] : cases) {
    SCOPED_TRACE(testing::PrintToString(inks) + testing::PrintToString(distance));
    for (double& ink : inks) ink = 1 - ink;
    const SameInks method("cmyog", inks);
    std::vector<double> device(inks.size());
    ASSERT_TRUE(Make(method).MapColour({}, XYZOf({50, 90, 0}), device, distance));
    for (std::size_t i = 0; i < device.size(); ++i) EXPECT_NEAR(1 - device[i], cleaned[i], 1e-9) << i;
  }
}

TEST_F(GamutMaps, KeepTheHueThatTheTablesOfTheLibraryTell) {
  constexpr int kPoints = 51;
  // The tables hold values from 0 to 1, and there the shift is 0.05. In units of a it is about
  // 12.8.
  constexpr double kShift = 0.05, kShiftOfA = kShift * 255.99609375;  // moves the neutral axis
  const Colour wanted{60, 40, 80};
  const auto save = [&](const char* name, double shift) {
    std::string text = "[";
    const auto add = [&](double value) { text += std::to_string(value / (kPoints - 1)) + " "; };
    // The last of the three coordinates runs fastest. The shift is added in steps of the grid, 2.5
    // of them, which add divides by 50 to give 0.05 again. At the edges the values therefore go
    // beyond 0 or 1.
    for (int i = 0; i < kPoints * kPoints * kPoints; ++i) {
      add(i / kPoints / kPoints);
      add(i / kPoints % kPoints + shift * (kPoints - 1));
      add(i % kPoints);
    }
    EXPECT_TRUE(SaveFile(tree_.root / "r/cmn" / name, text + "]"));
  };
  // The hue angle as seen from a neutral axis that lies at the given a.
  const auto angle = [](const Colour& lab, double centre) { return std::atan2(lab[2], lab[1] - centre); };
  // Two maps are made from one library, so that a complaint which comes twice shows up in the
  // list. The first call of TakeMessages drops what was logged before. The colour is mapped by the
  // second map, which must be as good as the first.
  const auto makeTwo = [&] {
    TakeMessages();
    const std::array maps{Make(press_), Make(press_)};
    std::vector<std::string> texts;
    for (const LoggedMessage& message : TakeMessages()) texts.push_back(message.text);
    return std::pair(Map(press_, &maps[1], wanted).lab, texts);
  };
  const auto errors = [](const char* text) { return std::vector<std::string>{text}; };

  // The same library serves all four rounds, so the maps have to notice the files that are written
  // in between.
  auto [lab, messages] = makeTwo();
  EXPECT_EQ(messages, std::vector<std::string>()) << "a library need not have them";
  EXPECT_NEAR(angle(lab, 0), angle(wanted, 0), 0.01);

  // One table needs the other for the way back, so its lack is an error here, while the lack of
  // both was none.
  save("LabToModLab.dat", kShift);
  EXPECT_EQ(makeTwo().second,
            errors("TGamutMapFocus::MakeModLabToLabTable : The file ModLabToLab.dat is not found."));
  save("ModLabToLab.dat", -kShift);
  std::tie(lab, messages) = makeTwo();
  EXPECT_EQ(messages, std::vector<std::string>());
  // The table moves an a of about -12.8 to 0, so that is the centre from which the hue has to stay
  // the same.
  EXPECT_NEAR(angle(lab, -kShiftOfA), angle(wanted, -kShiftOfA), 0.01);
  // Measured from the usual axis the hue has turned, which proves that the tables were used.
  EXPECT_GT(std::abs(angle(lab, 0) - angle(wanted, 0)), 0.03);

  // The text breaks off after four numbers and has no closing bracket.
  SaveFile(tree_.root / "r/cmn/ModLabToLab.dat", "[0 0 0 0.5");
  std::tie(lab, messages) = makeTwo();
  EXPECT_EQ(messages, errors("TGamutMapFocus::MakeModLabToLabTable : The file ModLabToLab.dat is damaged."));
  EXPECT_NEAR(angle(lab, 0), angle(wanted, 0), 0.01) << "one table alone is worth nothing";
}
