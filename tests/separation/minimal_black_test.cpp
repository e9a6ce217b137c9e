#include "separation/minimal_black.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <functional>
#include <numbers>
#include <optional>
#include <random>

#include "library/tlibrary.h"
#include "platform/numeric/geometry.h"
#include "process/tproc.h"
#include "process/tprocfac.h"
#include "separation/press_groups.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using InkChoice = TXYZ2DevMethod::InkChoice;
using Colour = std::array<double, 3>;

constexpr int kBlack = 3, kInks = 7;
const std::string kLetters = "cmykogv";
const std::vector<const char*> kFours{"cmyk", "myko", "cykg", "cmkv"};

double Difference(const Colour& a, const Colour& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

std::unique_ptr<TXYZ2DevMcMethod> MakeMethod(const TLibrary& library, const std::vector<const char*>& main,
                                             TXYZ2DevMcMethod::GetGamutVolume gamut = {}) {
  std::vector<TXYZ2DevMcMethod::SubMethod> mainGroups, extraGroups;
  for (const char* group : main) mainGroups.push_back(GroupOf(kLetters, group));
  for (const char* group : {"mok", "yok", "cgk", "ygk", "cvk", "mvk", "cmk", "cyk", "myk"})
    extraGroups.push_back(GroupOf(kLetters, group));
  return std::make_unique<TXYZ2DevMcMethod>(library, SetupOf(Press(kLetters), kBlack), std::move(mainGroups),
                                            std::move(extraGroups), TQor::InkSet::CMYKOGV, std::move(gamut));
}

struct Found {
  std::vector<double> amounts;  // 1 for solid
  double distance;
  Colour printed;
};

template <class Separate>
Found FindInks(const TXYZ2DevMcMethod& method, const Colour& lab, const Separate& separate) {
  Colour xyz;
  method.GetLabSpace().LabToXYZ(lab, xyz);
  Found found{std::vector<double>(kInks), 0, {}};
  EXPECT_TRUE(separate(xyz, found.amounts, found.distance));
  EXPECT_TRUE(method.ToLab(found.amounts, found.printed));
  for (double& amount : found.amounts) amount = 1 - amount;
  return found;
}

std::string LettersOf(const Found& found) {
  std::string letters;
  for (int i = 0; i < kInks; ++i)
    if (found.amounts[i] > 0.005) letters += kLetters[i];
  return letters;
}

Colour ColourOf(double lightness, double chroma, double hue) {
  return {lightness, chroma * std::cos(hue), chroma * std::sin(hue)};
}

// The largest change of an ink that remains between two colours of a way, from 0 to 1, however near they
// come to each other. Colours that the inks miss don't count: the nearest ones may lie anywhere.
template <class Separate>
double FindJump(const Separate& separate, const std::function<Colour(double part)>& colourAt) {
  constexpr int kSteps = 60, kHalvings = 12;
  constexpr double kMissed = -1;
  const auto separateAt = [&](double part) { return separate(colourAt(part)); };
  const auto change = [](const Found& a, const Found& b) {
    double most = 0;
    for (int i = 0; i < kInks; ++i) most = std::max(most, std::abs(a.amounts[i] - b.amounts[i]));
    return std::min(a.distance, b.distance) < kMissed ? 0 : most;
  };
  double jump = 0;
  Found before = separateAt(0.0);
  for (int step = 0; step < kSteps; ++step) {
    double from = step / double{kSteps}, to = (step + 1) / double{kSteps};
    Found first = before, last = separateAt(to);
    before = last;
    for (int i = 0; i < kHalvings && change(first, last) > jump; ++i) {
      const double middle = (from + to) / 2;
      const Found between = separateAt(middle);
      const bool isInFirstHalf = change(first, between) > change(between, last);
      (isInFirstHalf ? to : from) = middle;
      (isInFirstHalf ? last : first) = between;
    }
    jump = std::max(jump, change(first, last));
  }
  return jump;
}

class MinimalBlack : public testing::Test {
 protected:
  Found Separate(const Colour& lab, std::optional<double> blackValue = {}, const InkChoice& inks = {}) const {
    TMap options;
    options.blackValue = blackValue;
    return FindInks(*method_, lab, [&](ColorIn xyz, std::span<double> device, double& distance) {
      return separation_.MinimalBlack(options, xyz, device, distance, inks);
    });
  }

  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::unique_ptr<TXYZ2DevMcMethod> method_ = MakeMethod(*opened_->Get(), kFours);
  const MinimalBlackSeparation separation_{*method_};
};

}  // namespace

TEST_F(MinimalBlack, PrintsTheColoursOfAllGroupsWithLessBlack) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  double black = 0, usualBlack = 0;
  for (const char* group : {"mok", "yok", "cgk", "ygk", "cvk", "mvk", "cmk", "cyk", "myk"})
    for (int i = 0; i < 200; ++i) {
      std::vector<double> device(kInks, 1.0);
      for (const char ink : std::string(group)) device[kLetters.find(ink)] = anyValue(random);
      Colour lab;
      ASSERT_TRUE(method_->ToLab(device, lab));
      const Found found = Separate(lab);
      EXPECT_LT(Difference(found.printed, lab), 0.6)
          << group << " at " << lab[0] << " " << lab[1] << " " << lab[2];
      EXPECT_NEAR(found.distance, -Difference(found.printed, lab), 1e-6);
      black += found.amounts[kBlack];
      usualBlack += 1 - device[kBlack];
    }
  EXPECT_LT(black, 0.97 * usualBlack);
}

TEST_F(MinimalBlack, ChangesSteadilyFromColourToColour) {
  constexpr double kSmall = 0.03;
  const auto separate = [&](const Colour& lab) { return Separate(lab); };
  for (const double lightness : {25.0, 40.0, 55.0, 70.0, 85.0})
    for (int i = 0; i < 24; ++i) {
      const double hue = i * std::numbers::pi / 12;
      EXPECT_LT(FindJump(separate, [&](double part) { return ColourOf(lightness, 80 * part, hue); }), kSmall)
          << "from grey " << lightness << " towards " << hue;
    }
  for (const double lightness : {25.0, 40.0, 55.0, 70.0})
    for (const double chroma : {5.0, 15.0, 30.0, 50.0}) {
      const auto around = [&](double part) {
        return ColourOf(lightness, chroma, 2 * std::numbers::pi * part);
      };
      EXPECT_LT(FindJump(separate, around), kSmall) << "around grey " << lightness << " at " << chroma;
    }
  EXPECT_LT(FindJump(separate, [](double part) { return Colour{100 - 95 * part, 0, 0}; }), kSmall);
}

TEST_F(MinimalBlack, GivesBlackByLightnessAndPurity) {
  const InkChoice noViolet{.mask = {true, true, true, true, true, true, false}};
  const struct {
    const char* what;
    Colour lab;
    std::optional<double> blackValue;
    InkChoice inks;
    double leastBlack, mostBlack;
    const char* printed;
  } cases[] = {
      {"light grey", {85, 0, 0}, {}, {}, 0, 0.005, "cmy"},
      {"light grey with some black", {85, 0, 0}, 0.9, {}, 0.095, 0.105, "cmyk"},
      {"dark grey", {35, 0, 0}, {}, {}, 0.8, 0.9, "cmk"},
      {"light violet", {50, 30, -50}, {}, {}, 0, 0.1, "cv"},
      {"the same without the ink", {50, 30, -50}, {}, noViolet, 0, 0.1, "cm"},
      {"darker than black", {10, 0, 0}, {}, {}, 0.99, 1, "cmyk"},
      {"paper", {100, 0, 0}, {}, {}, 0, 0, ""},
  };
  for (const auto& [what, lab, blackValue, inks, leastBlack, mostBlack, printed] : cases) {
    const Found found = Separate(lab, blackValue, inks);
    EXPECT_GE(found.amounts[kBlack], leastBlack) << what;
    EXPECT_LE(found.amounts[kBlack], mostBlack) << what;
    EXPECT_EQ(LettersOf(found), printed) << what;
  }
}

TEST_F(MinimalBlack, NeedsTheGroupOfTheFourInks) {
  EXPECT_TRUE(separation_.IsUsable());
  EXPECT_FALSE(MinimalBlackSeparation(*MakeMethod(*opened_->Get(), {"myko", "cykg", "cmkv"})).IsUsable());
}

namespace {

// Of a press with the same four inks.
TetraVol::TTetraVolume GetGamut(const TLibrary& library) {
  TetraVol::TTetraVolume gamut;
  std::vector<double> corners;
  EXPECT_TRUE(
      library.GetProcFac()->MakeProc("ISOCoated_v2_eci.icc")->GetGamutData(&corners, nullptr, false, {}));
  for (std::size_t i = 0; i < corners.size(); i += 9)
    tetra_volume_add_plane(gamut, PointIn(&corners[i], 3), PointIn(&corners[i + 3], 3),
                           PointIn(&corners[i + 6], 3));
  return gamut;
}

}  // namespace

TEST_F(MinimalBlack, GrowsWithTheChromaInTheOldWay) {
  const TetraVol::TTetraVolume gamut = GetGamut(*opened_->Get());
  const auto search = [&](const TMap& options, ColorIn xyz, std::span<double> device, double& distance) {
    return method_->Convert(options, xyz, device, distance, {.extendedGamut = true});
  };
  const auto separate = [&](const Colour& lab) {
    return FindInks(*method_, lab, [&](ColorIn xyz, std::span<double> device, double& distance) {
      return separation_.MinimalBlackOld(TMap(), xyz, device, distance, gamut, search);
    });
  };
  const struct {
    double chroma;
    const char* printed;
  } cases[] = {{0, "cmy"}, {36, "cmy"}, {48, "cmyk"}, {64, "myko"}, {76, "mko"}};
  for (const auto& [chroma, printed] : cases) {
    const Colour lab = ColourOf(50, chroma, std::numbers::pi / 6);
    const Found found = separate(lab);
    EXPECT_EQ(LettersOf(found), printed) << "at chroma " << chroma;
    EXPECT_LT(Difference(found.printed, lab), 0.5) << "at chroma " << chroma;
  }
  for (int i = 0; i < 12; ++i) {
    const double hue = i * std::numbers::pi / 6;
    EXPECT_LT(FindJump(separate, [&](double part) { return ColourOf(50, 80 * part, hue); }), 0.03) << hue;
  }
}

TEST(MinimalBlackSetting, ChoosesTheWayForMeasuredProcesses) {
  const InkChoice extended{.extendedGamut = true},
      firstFour{.mask = {true, true, true, true, false, false, false}, .extendedGamut = true};
  const Colour lightGrey{85, 0, 0}, darkGrey{35, 0, 0};
  const struct {
    const char* settings;
    Colour lab;
    InkChoice inks;
    bool multichannel;
    bool hasBlack;
  } cases[] = {
      {"", lightGrey, extended, true, true},
      {"useminimalblack=1\n", lightGrey, extended, true, false},
      {"useminimalblack=1\n", lightGrey, extended, false, true},
      {"useminimalblack=1\n", darkGrey, extended, true, true},
      {"useminimalblack=1\n", darkGrey, firstFour, true, false},
      {"useminimalblack=1\noldblackgeneration=2\n", darkGrey, extended, true, false},
  };
  const TetraVol::TTetraVolume gamut = GetGamut(*TQor_Init(SampleLibrary().string())->Get());
  for (const auto& [settings, lab, inks, multichannel, hasBlack] : cases) {
    const TemporaryFolder root;
    fs::create_directories(root.Path() / "w" / "cmn");
    ASSERT_TRUE(SaveFile(root.Path() / "w" / "cmn" / "qor.cfg", std::string("[mcseparation]\n") + settings));
    const auto library = std::make_shared<TLibrary>(root.Path(), root.Path());
    library->ReloadConfig();
    const auto method = MakeMethod(*library, kFours, [&] { return &gamut; });
    TMap options;
    options.multichannel = multichannel;
    const Found found = FindInks(*method, lab, [&](ColorIn xyz, std::span<double> device, double& distance) {
      return method->Convert(options, xyz, device, distance, inks);
    });
    EXPECT_EQ(found.amounts[kBlack] > 0.1, hasBlack) << settings;
    EXPECT_LT(Difference(found.printed, lab), 0.5) << settings;
  }
}
