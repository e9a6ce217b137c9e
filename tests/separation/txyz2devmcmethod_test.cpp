#include "separation/txyz2devmcmethod.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <numbers>
#include <numeric>
#include <optional>
#include <random>

#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "platform/parallel/parallel_for.h"
#include "process/tproc.h"
#include "process/tprocfac.h"
#include "separation/press_method.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using Colour = std::array<double, 3>;
using Inks = std::vector<double>;  // device values

constexpr const char* kInks = "cmykogv";
constexpr int kBlack = 3;

double Difference(const Colour& a, const Colour& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

class ManyInks : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  const Press press_{kInks};
  const TXYZ2DevMcMethod method_{*library_, SetupOf(press_, kBlack), 5};
  const TXYZ2DevMcMethod measured_{
      *library_, SetupOfMeasured({{{0, 1, 2, 3}}, {{1, 2, 3, 4}}, {{0, 2, 3, 5}}, {{0, 1, 3, 6}}}), 5};

  TXYZ2DevSetup SetupOfMeasured(std::vector<KnownInks> known) const {
    TXYZ2DevSetup setup = SetupOf(press_, kBlack);
    setup.known = std::move(known);
    return setup;
  }

  TXYZ2DevSetup SetupOfProfile() const {
    const auto process = library_->GetProcFac()->MakeProc("Seven inks.icc");
    return {.channels = process->GetNrInks(),
            .blackChannel = kBlack,
            .toXYZ = [process](std::span<const double> device, std::span<double> xyz) {
              return process->ToXYZ(device, xyz, {});
            }};
  }

  // Of cyan, magenta, yellow and black with one more ink, which has this colour.
  std::unique_ptr<const TXYZ2DevMcMethod> MakeWithInk(const Colour& lab) const {
    const auto database = library_->GetInkDatabase();
    TProcInk::Inks inks{.inks = {}, .kInk = kBlack};
    for (const char* const name : {"Cyan", "Magenta", "Yellow", "Black"})
      inks.inks.push_back(database->NewInkByName("process", name));
    inks.inks.push_back(database->NewColorInk("lab", lab, 0));
    TXYZ2DevSetup setup = SetupOf(Press("cmykr"), kBlack);
    setup.toXYZ = [press = std::make_shared<TProcInk>(library_, inks)](std::span<const double> device,
                                                                       std::span<double> xyz) {
      return press->ToXYZ(device, xyz, {});
    };
    return std::make_unique<const TXYZ2DevMcMethod>(*library_, setup, 5);
  }

  // The first inks of a press with orange, and brown, which orange and black print together.
  static TXYZ2DevSetup SetupWithBrown(int inks, double strength = 1) {
    const auto print = [=, press = Press("cmyko")](std::span<const double> device, std::span<double> xyz) {
      for (std::size_t i = 0; i < xyz.size() / 3; ++i, device = device.subspan(inks + 1)) {
        Inks printed(device.begin(), device.begin() + inks);
        printed.resize(press.InkCount(), 1.0);
        const double brown = strength * (1 - device[inks]);
        printed[3] *= 1 - 0.5 * brown;
        printed[4] *= 1 - 0.7 * brown;
        std::ranges::copy(press.XYZ(printed), &xyz[3 * i]);
      }
      return 0;
    };
    TXYZ2DevSetup setup = SetupOf(Press("cmyko"), kBlack);
    setup.channels = inks + 1;
    setup.toXYZ = print;
    setup.inks.resize(inks);
    setup.inks.push_back(TQor::InkSetInk::None);
    return setup;
  }

  static Colour Print(const TXYZ2DevMethod& method, const Inks& inks) {
    Colour lab{};
    EXPECT_TRUE(method.ToLab(inks, lab));
    return lab;
  }

  static Inks Find(const TXYZ2DevMethod& method, const Colour& lab, const TMap& options = {}) {
    Colour xyz;
    method.GetLabSpace().LabToXYZ(lab, xyz);
    Inks inks(method.GetNrChannels());
    double distance;
    EXPECT_TRUE(method.Convert(options, xyz, inks, distance));
    return inks;
  }
};

}  // namespace

TEST_F(ManyInks, PrintTheColoursThatTheyAreFoundFor) {
  const TXYZ2DevMcMethod profile(*library_, SetupOfProfile(), 5), dull(*library_, SetupWithBrown(4), 5);
  for (const TXYZ2DevMcMethod* method : {&method_, &profile, &dull}) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> anyValue(0, 1);
    std::vector<double> differences;
    while (differences.size() < 2000) {
      constexpr double kMostInk = 3;
      Inks inks(method->GetNrChannels());
      double sum = 0;
      for (double& value : inks) sum += 1 - (value = anyValue(random));
      if (sum > kMostInk) continue;
      const Colour wanted = Print(*method, inks);
      const Inks found = Find(*method, wanted);
      differences.push_back(Difference(Print(*method, found), wanted));
      EXPECT_GE(std::accumulate(found.begin(), found.end(), 0.0), method->GetNrChannels() - kMostInk - 1e-9);
    }
    std::ranges::sort(differences);
    EXPECT_LT(differences[differences.size() / 2], 0.02);
    EXPECT_LT(differences[differences.size() * 99 / 100], 0.5);
  }
}

// Two neighbours and a third colour in the place of black are far from there.
TEST_F(ManyInks, PrintDarkBrownsOfAMeasuredPressWithoutBlack) {
  constexpr auto kRelative = TQor::RenderingIntent::Relative;
  const auto press = library_->GetProcFac()->MakeProc("CMYKOGV_ClassicColors");
  const Colour brown{36, 0, 20};
  Inks inks(7);
  Colour printed;
  ASSERT_EQ(press->FromLab(brown, inks, {}, {.intent = kRelative, .limits = {.mask = {1, 1, 1, 0, 1, 1, 1}}}),
            0);
  ASSERT_EQ(press->ToLab(inks, printed, {.intent = kRelative}), 0);
  EXPECT_LT(Difference(printed, brown), 1) << testing::PrintToString(inks);
}

// Where a job leaves out the dark ones, a beige is the darkest.
TEST_F(ManyInks, TakeNoPaleInkForBlack) {
  TXYZ2DevSetup setup = SetupOf(Press("cmy"), -1);
  setup.inks = {TQor::InkSetInk::Magenta, TQor::InkSetInk::Yellow, TQor::InkSetInk::None};
  setup.toXYZ = [press = Press("cmyko")](std::span<const double> device, std::span<double> xyz) {
    for (std::size_t i = 0; i < xyz.size(); i += 3) {
      const double beige = 1 - device[i + 2];
      std::ranges::copy(press.XYZ(Inks{1, device[i], device[i + 1], 1 - 0.15 * beige, 1 - 0.1 * beige}),
                        &xyz[i]);
    }
    return 0;
  };
  const TXYZ2DevMcMethod method(*library_, setup, 5);
  for (const double magenta : {0.0, 0.1, 0.2, 0.3})
    for (const double yellow : {0.0, 0.3, 0.6}) {
      const Colour wanted = Print(method, {1 - magenta, 1 - yellow, 0});
      EXPECT_LT(Difference(Print(method, Find(method, wanted)), wanted), 1) << magenta << ' ' << yellow;
    }
}

TEST_F(ManyInks, PrintColoursWithinALimitWhereOthersDo) {
  constexpr double kMostInk = 2;
  const double rounding = 0.5 / 255 * method_.GetNrChannels();  // by which bytes can be more
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  for (int i = 0; i < 300; ++i) {
    // A solid, a tint and black.
    Inks inks(method_.GetNrChannels(), 1.0);
    inks[i % kBlack] = 0;
    inks[4 + i % 2] = anyValue(random);
    inks[kBlack] = 1 - inks[4 + i % 2];
    const Colour wanted = Print(method_, inks);
    const Inks found = Find(method_, wanted, {.mostInk = kMostInk + rounding});
    EXPECT_LT(Difference(Print(method_, found), wanted), 1) << testing::PrintToString(inks);
    EXPECT_GE(std::accumulate(found.begin(), found.end(), 0.0), method_.GetNrChannels() - kMostInk - 1e-9);
  }
}

// Solids under a white print tints that are a little more vivid.
TEST_F(ManyInks, HideNoneUnderAnOpaqueWhite) {
  constexpr double kWhite = 0.9;
  const Press press("cmyko");
  const int white = static_cast<int>(press.InkCount());
  const auto paper = press.XYZ(Inks(white, 1.0));
  TXYZ2DevSetup setup = SetupOf(press, kBlack);
  setup.channels = white + 1;
  setup.inks.push_back(TQor::InkSetInk::None);
  setup.toXYZ = [&](std::span<const double> device, std::span<double> xyz) {
    for (std::size_t i = 0; i < xyz.size(); i += 3, device = device.subspan(white + 1)) {
      const auto below = press.XYZ(device.first(white));
      for (int axis = 0; axis < 3; ++axis)
        xyz[i + axis] =
            std::pow(std::lerp(std::sqrt(kWhite * paper[axis]), std::sqrt(below[axis]), device[white]), 2);
    }
    return 0;
  };
  const TXYZ2DevMcMethod method(*library_, setup, 5);
  for (int ink = 0; ink < kBlack; ++ink)
    for (const double tint : {0.3, 0.5, 0.7})
      for (const double other : {0.4, 0.6, 0.8}) {
        constexpr double kMoreVivid = 1.1;
        Inks inks(method.GetNrChannels(), 1.0);
        inks[ink] = tint;
        inks[(ink + 1) % kBlack] = other;
        const Colour lab = Print(method, inks);
        const Inks found = Find(method, {lab[0], kMoreVivid * lab[1], kMoreVivid * lab[2]});
        EXPECT_EQ(found[white], 1) << testing::PrintToString(inks);
      }
}

TEST_F(ManyInks, ReachColoursBetweenTheStepsOfAProcess) {
  const auto print = [whole = SetupOf(press_, kBlack).toXYZ](std::span<const double> device,
                                                             std::span<double> xyz) {
    constexpr double kSteps = 100;
    Inks rounded(device.begin(), device.end());
    for (double& value : rounded) value = std::round(value * kSteps) / kSteps;
    return whole(rounded, xyz);
  };
  const TXYZ2DevMcMethod method(*library_, {.channels = 7, .blackChannel = kBlack, .toXYZ = print}, 5);
  for (int i = 0; i < 140; ++i) {
    const double lightness = 20 + i / 2.0;
    Colour xyz;
    method.GetLabSpace().LabToXYZ(Colour{lightness, 5, 5}, xyz);
    Inks inks(7);
    double distance;
    ASSERT_TRUE(method.Convert(TMap(), xyz, inks, distance));
    EXPECT_EQ(distance, 0) << lightness;
    EXPECT_LT(Difference(Print(method, inks), {lightness, 5, 5}), 1) << lightness;
  }
}

TEST_F(ManyInks, PrintColoursThatTheNearestInkMisses) {
  // Red is near to what magenta and orange print together, but can't print it.
  const Press press("cmykor");
  const TXYZ2DevMcMethod method(*library_, SetupOf(press, kBlack), 5);
  for (const double magenta : {0.4, 0.5, 0.6})
    for (const double orange : {0.4, 0.5, 0.6}) {
      const Colour wanted = Print(method, {1, magenta, 1, 1, orange, 1});
      EXPECT_LT(Difference(Print(method, Find(method, wanted)), wanted), 1) << magenta << " " << orange;
    }
}

TEST_F(ManyInks, PrintEverySolidWithItsOwnInk) {
  for (int ink = 0; ink < method_.GetNrChannels(); ++ink) {
    Inks solid(method_.GetNrChannels(), 1.0);
    solid[ink] = 0;
    const Inks found = Find(method_, Print(method_, solid));
    for (int i = 0; i < method_.GetNrChannels(); ++i)
      EXPECT_NEAR(found[i], solid[i], 0.01) << ink << ' ' << i;
  }
}

// Black dots show in skin, though orange and black would print it.
TEST_F(ManyInks, PrintLightCleanColoursWithoutBlack) {
  struct {
    Colour colour;
    double mostBlack;
  } cases[] = {{{82, 16, 20}, 0.06}, {{85, -18, 12}, 0.06}, {{72, 23, 33}, 0.15}};
  for (const TXYZ2DevMcMethod* method : {&method_, &measured_}) {
    for (const auto& [colour, mostBlack] : cases) {
      const Inks found = Find(*method, colour);
      EXPECT_LT(1 - found[kBlack], mostBlack) << testing::PrintToString(found);
      EXPECT_LT(Difference(Print(*method, found), colour), 0.1);
    }
    EXPECT_LT(Find(*method, {35, 5, 10})[kBlack], 0.6) << "shadows have it";
  }
}

TEST_F(ManyInks, PrintTintsOfASpotInkWithItAlone) {
  const TXYZ2DevMcMethod method(*library_, SetupWithBrown(5), 5), cream(*library_, SetupWithBrown(5, 0.2), 5);
  for (const TXYZ2DevMcMethod* const press : {&method, &cream})
    for (const double value : {0.75, 0.5, 0.0}) {
      const Inks tint{1, 1, 1, 1, 1, value}, found = Find(*press, Print(*press, tint));
      for (int i = 0; i < 6; ++i) EXPECT_NEAR(found[i], tint[i], 0.01) << value << ' ' << i;
    }
  const Colour brighter{62, 45, 60};
  const Inks found = Find(method, brighter);
  EXPECT_EQ(found[5], 1);
  EXPECT_LT(Difference(Print(method, found), brighter), 0.1);
}

// In pictures that keep their black. Green alone would print a little more of the colour.
TEST_F(ManyInks, KeepCyanMagentaAndYellowNextToWhatTheyReach) {
  constexpr double kFurther = 4, kStep = 0.25;
  for (const Inks& edge :
       {Inks{0.1, 1, 0.2, 1, 1, 1, 1}, Inks{0.1, 1, 0.4, 1, 1, 1, 1}, Inks{0.2, 1, 0.1, 1, 1, 1, 1}}) {
    const Colour reached = Print(method_, edge);
    const double chroma = std::hypot(reached[1], reached[2]);
    Inks before = edge;
    for (double further = 0; further <= kFurther; further += kStep) {
      const double larger = 1 + further / chroma;
      const Colour colour{reached[0], larger * reached[1], larger * reached[2]};
      const Inks found = Find(method_, colour, {.blackValue = 1, .cmyFirst = true, .vividOfOthers = 0});
      for (std::size_t ink = 0; ink < found.size(); ++ink)
        EXPECT_NEAR(found[ink], before[ink], 0.3) << ink << " at " << further;
      EXPECT_LT(Difference(Print(method_, found), colour), further + 0.2);
      before = found;
    }
  }
}

// A page with a green ink has its greens printed with it, though cyan and yellow come near them.
TEST_F(ManyInks, PrintVividPagesWithTheirOwnInksAndGreysWithCyanMagentaAndYellow) {
  constexpr int kGreen = 5;
  const TMap options{.blackValue = 1, .cmyFirst = true};
  for (const TXYZ2DevMcMethod* const method : {&method_, &measured_}) {
    for (const Inks& green :
         {Inks{1, 1, 1, 1, 1, 0, 1}, Inks{1, 1, 1, 1, 1, 0.1, 1}, Inks{0.5, 1, 1, 1, 1, 0, 1}}) {
      const Colour colour = Print(*method, green);
      const Inks found = Find(*method, colour, options);
      EXPECT_LT(Difference(Print(*method, found), colour), 0.5) << green[kGreen];
      EXPECT_LT(found[kGreen], 0.2) << green[kGreen];
    }
    for (const double lightness : {80.0, 60.0, 45.0}) {
      const Inks found = Find(*method, {lightness, 3, 5}, options);
      for (int ink = kBlack; ink < std::ssize(found); ++ink)
        EXPECT_EQ(found[ink], 1) << ink << " at " << lightness;
    }
  }
}

// On the way to a vivid solid, in pictures that keep their black.
TEST_F(ManyInks, JoinCyanMagentaAndYellowLittleByLittle) {
  constexpr double kJump = 0.2;
  constexpr int kSteps = 256;
  for (const Colour& solid : {Colour{52, -78, 31}, Colour{54, -72, 40}, Colour{26, 24, -62}}) {
    Inks before(method_.GetNrChannels(), 1.0);
    for (int step = 0; step < kSteps; ++step) {
      const double share = step / (kSteps - 1.0);
      const Colour colour{std::lerp(100, solid[0], share), share * solid[1], share * solid[2]};
      const Inks found = Find(method_, colour, {.blackValue = 1, .cmyFirst = true});
      for (std::size_t ink = 0; ink < found.size(); ++ink)
        EXPECT_NEAR(found[ink], before[ink], kJump) << ink << " at " << step << " of " << solid[0];
      before = found;
    }
  }
}

// A pink ink meets the page's violet, which cyan and magenta miss, up to the last steps.
TEST_F(ManyInks, KeepTheInksOfOverprintsUpToTheSolids) {
  constexpr double kJump = 0.2;
  constexpr int kSteps = 256;
  const auto method = MakeWithInk({72, 66, -24});
  const auto page = library_->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  Inks before(method->GetNrChannels(), 1.0);
  for (int step = 0; step < kSteps; ++step) {
    const double paper = 1 - step / (kSteps - 1.0);
    Colour colour{};
    ASSERT_EQ(page->ToLab(Inks{paper, paper, 1, 1}, colour, {.intent = TQor::RenderingIntent::Relative}), 0);
    const Inks found = Find(*method, colour, {.blackValue = 1, .cmyFirst = true});
    for (std::size_t ink = 0; ink < found.size(); ++ink)
      EXPECT_NEAR(found[ink], before[ink], kJump) << ink << " at " << step;
    before = found;
  }
}

// An ink like cyan is nearer to the greens of a page than cyan, until its solid is.
TEST_F(ManyInks, DarkenOverprintsSteadilyWhereAnInkJoinsAndLeaves) {
  constexpr double kLighter = 0.5;
  constexpr int kSteps = 256;
  const auto method = MakeWithInk({65, -45, -37});
  const auto page = library_->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  double darkest = 100;
  for (int step = 0; step < kSteps; ++step) {
    const double paper = 1 - step / (kSteps - 1.0);
    Colour colour{};
    ASSERT_EQ(page->ToLab(Inks{paper, 1, paper, 1}, colour, {.intent = TQor::RenderingIntent::Relative}), 0);
    const double printed = Print(*method, Find(*method, colour, {.blackValue = 1, .cmyFirst = true}))[0];
    EXPECT_LT(printed, darkest + kLighter) << "at " << step;
    darkest = std::min(darkest, printed);
  }
}

// A way along the hue to what cyan and yellow reach would leave out a vivid green ink.
TEST_F(ManyInks, PrintColoursBeyondAllOfThemVividAlongTheHue) {
  constexpr double kMostLost = 13, kJump = 3;
  const TMap options{.gamutMapping = TQor::GamutMapping{1}, .blackValue = 1, .cmyFirst = true};
  const auto method = MakeWithInk({60, -70, 10});
  std::optional<Colour> before;
  for (int chroma = 60; chroma <= 75; ++chroma) {
    const Colour colour{57, -0.985 * chroma, 0.17 * chroma};
    const Colour printed = Print(*method, Find(*method, colour, options));
    EXPECT_LT(Difference(printed, colour), kMostLost) << chroma;
    EXPECT_LT(Difference(printed, before.value_or(printed)), kJump) << chroma;
    before = printed;
  }
}

// The way along the hue first comes to what cyan prints with yellow, and then to what it prints with green.
TEST_F(ManyInks, KeepTheInksOfTheirNeighboursAlongTheHue) {
  constexpr double kJump = 0.05;
  const auto method = MakeWithInk({55, -65, 30});
  std::optional<Inks> before;
  for (double lightness = 58; lightness < 63; lightness += 0.05) {
    const Inks found = Find(*method, {lightness, -57, -3}, {.gamutMapping = TQor::GamutMapping{1}});
    for (std::size_t ink = 0; ink < found.size(); ++ink)
      EXPECT_NEAR(found[ink], before.value_or(found)[ink], kJump) << ink << " at " << lightness;
    before = found;
  }
}

// Some greens between cyan and the green ink are more vivid of cyan and yellow than of both.
TEST_F(ManyInks, PrintPagesNoWorseThanCyanMagentaAndYellowDo) {
  constexpr double kMostLost = 2;
  const auto method = MakeWithInk({55, -65, 30});
  const TMap options{.blackValue = 1, .cmyFirst = true};
  for (double cyan = 0.7; cyan < 1.05; cyan += 0.1)
    for (double yellow = 0.1; yellow < 1.05; yellow += 0.1) {
      const Colour lab = Print(*method, {1 - std::min(cyan, 1.0), 1, 1 - std::min(yellow, 1.0), 1, 1});
      EXPECT_LT(Difference(Print(*method, Find(*method, lab, options)), lab), kMostLost)
          << cyan << ' ' << yellow;
    }
}

// Beyond the inks the nearest colour can be one of cyan and yellow, and that of the hue one of a green ink.
// Half of both is much duller.
TEST_F(ManyInks, PrintWhatLiesBetweenTheNearestColourAndThatOfItsHue) {
  constexpr double kMostTimes = 3, kSome = 1;
  const TMap ofHue{.gamutMapping = TQor::GamutMapping{1}, .blackValue = 1, .cmyFirst = true};
  TMap nearest = ofHue;
  nearest.gamutMapping = TQor::GamutMapping{2};
  const auto method = MakeWithInk({55, -62, 28});
  for (double a = -74; a < -60; ++a)
    for (double b = 4; b < 28; ++b) {
      const Colour lab{55, a, b};
      const auto miss = [&](const TMap& options) {
        return Difference(Print(*method, Find(*method, lab, options)), lab);
      };
      EXPECT_LT(miss(ofHue), kMostTimes * miss(nearest) + kSome) << a << ' ' << b;
    }
}

// With yellow and magenta barred, red and green print oranges as browns at best.
TEST_F(ManyInks, PassSteadilyFromHuesThatTheyPrintToOthersAlongTheHue) {
  const TXYZ2DevMcMethod method(*library_, SetupOf(Press("ckrgb"), 1), 5);
  constexpr double kMostAtOnce = 6, kStep = 0.005, kChroma = 72;
  std::optional<Colour> before;
  for (double hue = 0.6; hue < 2; hue += kStep) {
    const Colour asked{69, kChroma * std::cos(hue), kChroma * std::sin(hue)};
    const Colour printed = Print(method, Find(method, asked, {.gamutMapping = TQor::GamutMapping{1}}));
    EXPECT_LT(Difference(before.value_or(printed), printed), kMostAtOnce) << hue;
    before = printed;
  }
}

// A limit that acts at once would exchange plates, and print lighter again behind it.
TEST_F(ManyInks, DarkenGreysSteadilyWithinAnInkLimit) {
  constexpr double kLighter = 0.5, kJump = 0.2, kLeastBlack = 0.3;
  constexpr int kSteps = 256;
  const TXYZ2DevMcMethod profile(*library_, SetupOfProfile(), 5);
  for (const TXYZ2DevMcMethod* method : {&method_, &measured_, &profile})
    for (const double mostInk : {2.0, 2.4, 2.8}) {
      double darkest = 100;
      Inks before(method->GetNrChannels(), 1.0);
      for (int step = 0; step < kSteps; ++step) {
        const double lightness = 100 - 100.0 * step / (kSteps - 1);
        const TMap options{.blackValue = std::clamp(lightness / 60, kLeastBlack, 1.0),
                           .blackFloor = kLeastBlack,
                           .cmyFirst = true,
                           .mostInk = mostInk};
        const Inks found = Find(*method, {lightness, 0, 0}, options);
        const double printed = Print(*method, found)[0];
        EXPECT_LT(printed, darkest + kLighter) << lightness << " within " << mostInk;
        darkest = std::min(darkest, printed);
        for (std::size_t ink = 0; ink < found.size(); ++ink)
          EXPECT_NEAR(found[ink], before[ink], kJump) << ink << " at " << lightness << " within " << mostInk;
        EXPECT_GE(std::accumulate(found.begin(), found.end(), 0.0), method->GetNrChannels() - mostInk - 1e-4);
        before = found;
      }
    }
}

// Cyan, magenta and yellow that fill the limit leave no room for the black that would make some.
TEST_F(ManyInks, ReachDarkColoursWithinAnInkLimit) {
  constexpr double kNear = 1.5;
  const TMap options{.blackValue = 1, .cmyFirst = true, .mostInk = 2.4};
  for (const double lightness : {26, 30, 34, 38, 42})
    for (const double a : {-10, -2, 6, 14})
      for (const double b : {-10, -2, 6, 14}) {
        const Colour wanted{lightness, a, b};
        EXPECT_LT(Difference(Print(method_, Find(method_, wanted, options)), wanted), kNear)
            << lightness << " " << a << " " << b;
      }
}

// Of these shadows, too, which only much more of it leaves room for.
TEST_F(ManyInks, BringBlackLittleByLittleWithinAnInkLimit) {
  constexpr double kNear = 0.5, kJump = 0.1;
  for (const double mostInk : {2.4, 2.6, 2.8}) {
    const TMap options{.blackValue = 1, .cmyFirst = true, .mostInk = mostInk};
    Inks before;
    for (double lightness = 45; lightness > 18; lightness -= 0.25) {
      const Colour wanted{lightness, 6, 5};
      const Inks found = Find(method_, wanted, options);
      EXPECT_LT(Difference(Print(method_, found), wanted), kNear) << lightness << " within " << mostInk;
      for (std::size_t ink = 0; ink < before.size(); ++ink)
        EXPECT_NEAR(found[ink], before[ink], kJump) << ink << " at " << lightness << " within " << mostInk;
      before = found;
    }
  }
}

// Two overprints come near these colours, and what lies between both is far from them.
TEST_F(ManyInks, PrintNoMixtureWithinAnInkLimitThatIsWorseThanEither) {
  constexpr double kNear = 6;
  for (const Colour& wanted : {Colour{51, -76, 27}, {39, 13, 45}, {28, 37, 19}})
    EXPECT_LT(Difference(Print(method_, Find(method_, wanted, {.mostInk = 2})), wanted), kNear)
        << testing::PrintToString(wanted);
}

// Solids of two inks print these colours and fill the limit. Others with black miss them, and what lies
// between both is worse.
TEST_F(ManyInks, PrintWhatSolidsThatFillAnInkLimitDo) {
  constexpr double kNear = 2;
  for (const Colour& wanted :
       {Colour{22.9, 39.5, 9.2}, {40.8, -1.7, 47.6}, {21.4, -5.3, -25.4}, {27.4, 39.4, 13.3}})
    EXPECT_LT(Difference(Print(method_, Find(method_, wanted, {.mostInk = 2})), wanted), kNear)
        << testing::PrintToString(wanted);
}

// Where two solids fill the limit and miss the page's, black would end to make them more vivid, and others
// would take their place.
TEST_F(ManyInks, DarkenOverprintsSteadilyWithinAnInkLimit) {
  constexpr double kLighter = 0.5, kJump = 0.2, kMostInk = 1.98;
  constexpr int kSteps = 256;
  const auto page = library_->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  const TXYZ2DevMcMethod pale(*library_, SetupOf(Press("cmykrb", {.gain = 0.1, .density = 0.85}), kBlack), 5);
  for (const int without : {0, 1, 2}) {
    double darkest = 100;
    Inks before(pale.GetNrChannels(), 1.0);
    for (int step = 0; step < kSteps; ++step) {
      const double share = step / (kSteps - 1.0);
      Inks overprint{1 - share, 1 - share, 1 - share, 1};
      overprint[without] = 1;
      Colour colour{};
      ASSERT_EQ(page->ToLab(overprint, colour, {.intent = TQor::RenderingIntent::Relative}), 0);
      const TMap options{.blackValue = 1 - 0.2 * share, .cmyFirst = true, .mostInk = kMostInk};
      const Inks found = Find(pale, colour, options);
      const double printed = Print(pale, found)[0];
      EXPECT_LT(printed, darkest + kLighter) << step << " without " << without;
      darkest = std::min(darkest, printed);
      for (std::size_t ink = 0; ink < found.size(); ++ink)
        EXPECT_NEAR(found[ink], before[ink], kJump) << ink << " at " << step << " without " << without;
      before = found;
    }
  }
}

TEST_F(ManyInks, KeepTheHueOfFarColours) {
  constexpr double kTurn = 2 * std::numbers::pi;
  for (const TXYZ2DevMcMethod* method : {&method_, &measured_}) {
    for (int i = 0; i < 12; ++i) {
      const double hue = i * kTurn / 12;
      const Inks found = Find(*method, {60, 180 * std::cos(hue), 180 * std::sin(hue)});
      const Colour printed = Print(*method, found);
      EXPECT_LT(std::abs(std::remainder(std::atan2(printed[2], printed[1]) - hue, kTurn)), 0.1) << hue;
    }
  }
}

TEST_F(ManyInks, PrintFarColoursVivid) {
  // Cyan has that hue with magenta alone, and green is in the other set.
  constexpr double kHue = 4.28;
  const TXYZ2DevMcMethod method(*library_, SetupOfMeasured({{{0, 1, 2, 3}}, {{0, 2, 3, 5}}}), 5);
  for (const double lightness : {10, 30, 60})
    for (const double chroma : {105, 150, 180}) {
      const Colour printed =
          Print(method, Find(method, {lightness, chroma * std::cos(kHue), chroma * std::sin(kHue)}));
      EXPECT_GT(std::hypot(printed[1], printed[2]), 35) << lightness << " " << chroma;
    }
}

TEST_F(ManyInks, ChangeSteadilyFromColourToColour) {
  const auto change = [](const Inks& a, const Inks& b) {
    double most = 0;
    for (std::size_t i = 0; i < a.size(); ++i) most = std::max(most, std::abs(a[i] - b[i]));
    return most;
  };
  // All around at several lightnesses and chromas.
  for (const double lightness : {25.0, 40.0, 55.0, 70.0, 85.0}) {
    for (const double chroma : {2.0, 15.0, 30.0, 45.0}) {
      const auto at = [&](double hue) {
        return Find(method_, {lightness, chroma * std::cos(hue), chroma * std::sin(hue)});
      };
      constexpr int kHues = 200;
      constexpr double kStep = 2 * std::numbers::pi / kHues, kSteady = 0.1;
      for (int i = 0; i < kHues; ++i) {
        double from = i * kStep, to = from + kStep;
        Inks first = at(from), last = at(to);
        // Where the inks change fast, only a jump stays when the way becomes shorter.
        for (int halvings = 0; halvings < 8 && change(first, last) > kSteady; ++halvings) {
          const double middle = (from + to) / 2;
          Inks between = at(middle);
          const bool isInFirstHalf = change(first, between) > change(between, last);
          (isInFirstHalf ? to : from) = middle;
          (isInFirstHalf ? last : first) = std::move(between);
        }
        EXPECT_LE(change(first, last), kSteady) << lightness << ' ' << chroma << ' ' << from;
      }
    }
  }
}

// Yellow greys lie beyond these inks. Black is as near to some as cyan under orange is to others.
TEST_F(ManyInks, TurnFromBlackToOthersOnceWithoutYellow) {
  const auto database = library_->GetInkDatabase();
  TProcInk::Inks inks{.inks = {}, .kInk = 2};
  for (const char* const name : {"Cyan", "Magenta", "Black"})
    inks.inks.push_back(database->NewInkByName("process", name));
  for (const char* const name : {"Orange", "Violet"})
    inks.inks.push_back(database->NewInkByName("ClassicColors", name));
  TXYZ2DevSetup setup = SetupOf(Press("cmkov"), inks.kInk);
  setup.toXYZ = [press = std::make_shared<TProcInk>(library_, inks)](std::span<const double> device,
                                                                     std::span<double> xyz) {
    return press->ToXYZ(device, xyz, {});
  };
  const TXYZ2DevMcMethod method(*library_, setup, 5);
  for (const double lightness : {15.0, 20.0, 22.5, 25.0, 30.0}) {
    constexpr double kOthers = 0.3;
    int turns = 0;
    double before = 1;
    for (double yellow = 0; yellow < 12; yellow += 0.1) {
      const double black = Find(method, {lightness, -0.2 * yellow, yellow})[inks.kInk];
      turns += yellow > 0 && std::abs(black - before) > kOthers;
      before = black;
    }
    EXPECT_LE(turns, 1) << lightness;
  }
}

// Solid cyan and yellow come nearer to some vivid greens than a green ink, but mixtures of all three are
// dull: images would print these between the two.
TEST_F(ManyInks, GiveWayOnlyToOthersThatMeetAColour) {
  constexpr double kMet = 0.5;
  constexpr int kSteps = 60;
  const auto method = MakeWithInk({55, -65, 30});
  int others = 0;
  for (int step = 0; step < kSteps; ++step) {
    const double dark = step / double{kSteps};
    const Colour green{std::lerp(54.3, 45.2, dark), std::lerp(-73.1, -60, dark), std::lerp(33.8, 27.6, dark)};
    const Inks found = Find(*method, green);
    if (found[0] > 0.5) continue;
    ++others;
    EXPECT_LT(Difference(green, Print(*method, found)), kMet) << "at " << step;
  }
  EXPECT_GT(others, 0);
}

// Without yellow and black, other inks come equally near to browns and dark greys from different sides.
TEST_F(ManyInks, PassSteadilyFromOneSetToAnotherFarBeyondAll) {
  TXYZ2DevSetup setup = SetupOf(Press("cmogv"), -1);
  setup.known = {{{0, 1, 4}}, {{1, 2}}, {{0, 3}}};
  const TXYZ2DevMcMethod method(*library_, setup, 5);
  constexpr int kSteps = 120;
  constexpr double kMostAtOnce = 8;
  for (const TQor::GamutMapping mapping : {TQor::GamutMapping::Default, TQor::GamutMapping{1}})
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
      for (; !xyz.empty(); xyz = xyz.subspan(3), device = device.subspan(solids.size())) {
        Light light;
        for (int i = 0; i < 3; ++i) {
          double passed = 1;
          for (std::size_t ink = 0; ink < solids.size(); ++ink)
            passed *= std::lerp(std::pow(solids[ink][i], 1 / gain), 1, device[ink]);
          light[i] = 100 * std::pow(passed, gain);
        }
        xyz[0] = 0.436 * light[0] + 0.385 * light[1] + 0.143 * light[2];
        xyz[1] = 0.222 * light[0] + 0.717 * light[1] + 0.061 * light[2];
        xyz[2] = 0.014 * light[0] + 0.097 * light[1] + 0.714 * light[2];
      }
      return 0;
    };
    const TXYZ2DevMcMethod method(*library_, setup, 5);
    constexpr int kSteps = 120;
    constexpr double kJump = 0.2;
    std::optional<Inks> before;
    for (int step = 0; step <= kSteps; ++step) {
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
  setup.known = {{{0, 1}}, {{2, 3}}};
  const TXYZ2DevMcMethod method(*library_, setup, 5);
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
  const TXYZ2DevMcMethod method(*library_, setup, 5);
  constexpr double kJump = 0.1, kStep = 0.2;
  for (const double lightness : {60, 93})
    for (const double hue : {0.52, 0.7}) {
      std::optional<Inks> before;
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
  constexpr double kMostAtOnce = 10;
  const TXYZ2DevMcMethod method(*library_, SetupOf(Press("cmkov"), 2), 5);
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
  const TXYZ2DevMcMethod method(*library_, SetupOf(Press("cmkov"), 2), 5);
  const struct { double lightness, chroma; } cases[] = {{60, 60}, {70, 60}, {70, 90}};
  for (const auto& [lightness, chroma] : cases) {
    std::optional<Inks> before;
    for (int i = 0; i <= kSteps; ++i) {
      const double hue = 2 * std::numbers::pi * i / kSteps;
      const Inks found =
          Find(method, {lightness, chroma * std::cos(hue), chroma * std::sin(hue)}, {.mostInk = 3.2});
      for (std::size_t ink = 0; ink < found.size(); ++ink)
        EXPECT_NEAR(found[ink], before.value_or(found)[ink], kJump)
            << ink << " at " << lightness << " " << hue;
      before = found;
    }
  }
}

// What is printed to find inks takes most of the time of a job that begins.
TEST_F(ManyInks, TakeFewTriesForDarkPapersAndColoursBeyondThem) {
  std::atomic<int> printed = 0;
  TXYZ2DevSetup setup = SetupOf(Press("cmkgv"), 2);
  setup.toXYZ = [&, print = setup.toXYZ](std::span<const double> device, std::span<double> xyz) {
    printed += static_cast<int>(xyz.size() / 3);
    return print(device, xyz);
  };
  const TXYZ2DevMcMethod method(*library_, setup, 5);
  const int ofWhite = printed.exchange(0);
  constexpr int kColours = 100, kMostTries = 300;
  for (int i = 0; i < kColours; ++i) {
    Colour xyz;
    method.GetLabSpace().LabToXYZ(Colour{30.0 + i % 10 * 5, i / 10 * 4.0 - 20, 30.0 + i % 7 * 5}, xyz);
    Inks inks(5);
    double distance;
    EXPECT_TRUE(method.Convert({.gamutMapping = TQor::GamutMapping{1}}, xyz, inks, distance));
  }
  EXPECT_LT(printed.exchange(0), kColours * kMostTries) << "yellow without a yellow ink";
  setup.paper = {0.01, 0.01, 0.01};  // others are hundreds of times as far apart
  const TXYZ2DevMcMethod onBlack(*library_, setup, 5);
  EXPECT_LT(printed, 10 * ofWhite);
}

TEST_F(ManyInks, AreFoundOnAllThreadsAsOnOne) {
  constexpr int kColours = 500;
  const auto colourAt = [](int i) {
    return Colour{i % 10 * 10.0, i / 10 % 8 * 20.0 - 70, i / 80 * 20.0 - 60};
  };
  const TXYZ2DevMcMethod fresh(*library_, SetupOf(press_, kBlack), 5);
  std::vector<Inks> found(kColours);
  const auto find = [&](int first, int end) {
    for (int i = first; i < end; ++i) found[i] = Find(fresh, colourAt(i));
    return 0;
  };
  EXPECT_EQ(TQor::ParallelFor(find, kColours, 1), 0);
  for (int i = 0; i < kColours; ++i) EXPECT_EQ(found[i], Find(method_, colourAt(i))) << i;
}

TEST_F(ManyInks, AnswerForAnyNumber) {
  constexpr double kNaN = std::numeric_limits<double>::quiet_NaN(),
                   kInfinity = std::numeric_limits<double>::infinity();
  Press alike("kkkkkk");
  const TXYZ2DevMcMethod sameInks(*library_, SetupOf(alike, -1), 5);
  for (const TXYZ2DevMcMethod* method : {&method_, &sameInks}) {
    const Inks none(method->GetNrChannels(), 1.0);
    Inks inks(method->GetNrChannels());
    double distance;
    for (const Colour& xyz : {Colour{kNaN, 50, 50}, {50, kInfinity, 50}}) {
      EXPECT_FALSE(method->Convert(TMap(), xyz, inks, distance));
      EXPECT_EQ(inks, none);
    }
    for (const Colour& xyz : {Colour{1e5, 0, 0}, {0, 1e5, 0}, {-50, 20, 300}, {0, 0, 0}}) {
      EXPECT_TRUE(method->Convert(TMap(), xyz, inks, distance));
      EXPECT_LT(distance, -1);
      for (const double value : inks) EXPECT_TRUE(value >= 0 && value <= 1);
    }
    EXPECT_TRUE(method->Convert(TMap(), method->GetWhite(), inks, distance));
    EXPECT_EQ(inks, none);
    EXPECT_EQ(distance, 0);
  }
}

TEST_F(ManyInks, PrintOnlyWithThoseThatAreKnownTogether) {
  const struct {
    const char* what;
    std::vector<KnownInks> known;
  } cases[] = {
      {"further inks with two others and black",
       {{{0, 1, 2, 3}}, {{1, 2, 3, 4}}, {{0, 2, 3, 5}}, {{0, 1, 3, 6}}}},
      {"ramps of further inks", {{{4}}, {{5}}, {{0, 1, 2, 3}}, {{3, 6}}}},
      {"pairs with black, also on the solid between them",
       {{{0, 3, 6}},
        {{1, 3, 6}},
        {{1, 3, 4}},
        {{2, 3, 4}},
        {{2, 3, 5}},
        {{0, 3, 5}},
        {{1, 2, 3}, {4}},
        {{0, 2, 3}, {5}}}},
      {"without black", {{{0, 1, 2}}, {{3}}, {{4, 5}}}},
      {"nothing", {{{0}}, {{1}}, {{2}}}},
  };
  for (const auto& [what, known] : cases) {
    const TXYZ2DevMcMethod method(*library_, SetupOfMeasured(known), 5);
    std::mt19937 random(1);
    std::uniform_real_distribution<double> anyValue(0, 1);
    std::vector<double> differences;
    for (int i = 0; i < 1000; ++i) {
      const auto& [printed, solid] = known[i % known.size()];
      Inks inks(method.GetNrChannels(), 1.0);
      for (const int ink : printed) inks[ink] = anyValue(random);
      for (const int ink : solid) inks[ink] = 0;
      const Colour wanted = Print(method, inks);
      const Inks found = Find(method, wanted);
      differences.push_back(Difference(Print(method, found), wanted));
      EXPECT_TRUE(std::ranges::any_of(
          known,
          [&](const KnownInks& together) {
            for (int ink = 0; ink < std::ssize(found); ++ink) {
              const bool isSolid = std::ranges::count(together.solid, ink) > 0;
              if (isSolid ? found[ink] > 0 : found[ink] < 1 && std::ranges::count(together.printed, ink) == 0)
                return false;
            }
            return true;
          }))
          << what << ": " << testing::PrintToString(found);
    }
    EXPECT_LT(std::accumulate(differences.begin(), differences.end(), 0.0) / differences.size(), 0.05)
        << what;
    EXPECT_LT(std::ranges::max(differences), 2) << what;
  }
}

// Nothing that was printed with these inks is below such a limit.
TEST_F(ManyInks, KeepLimitsThatAreLessThanASolidTheyWereMeasuredWith) {
  constexpr double kMostInk = 0.3;
  const TXYZ2DevMcMethod method(*library_, SetupOfMeasured({{{1, 2, 3}, {4}}}), 5);
  const Inks found = Find(method, {50, -60, 20}, {.mostInk = kMostInk});
  EXPECT_GE(std::accumulate(found.begin(), found.end(), 0.0), method.GetNrChannels() - kMostInk - 1e-9);
}
