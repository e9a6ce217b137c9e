/*
 * Checks the search for ink amounts on presses that can only calculate the way from inks to
 * colour. A Condition joins the press with the limits on its inks, Make builds a method for it,
 * and Find gives it back afterwards. Results are judged by printing them again with the press and
 * comparing colours, not ink amounts, since different inks may give the same colour. The second
 * test asks that neighbouring colours get similar prints even where they cannot be matched.
 */
#include "process/ink_finders.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <optional>

#include "library/tlibrary.h"
#include "separation/txyz2devmethod.h"
#include "support/press.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

constexpr int kInks = 6;

ProcHeader SixInks() {
  ProcHeader header;
  header.name = "Press";
  header.type = "print";
  header.inks.resize(kInks);
  return header;
}

// Each ink takes its part of the light.
class SixInkPress : public TProc {
 public:
  explicit SixInkPress(std::shared_ptr<TLibrary> library) : TProc(std::move(library), SixInks()) {}

  // X, Y and Z each depend on two inks: a strong one that leaves 0.1 of the light and a weak one,
  // three places on, that leaves 0.5. Bare paper gives 90 for each.
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar&) const override {
    for (int i = 0; i < 3; ++i) xyz[i] = 90 * (0.1 + 0.9 * device[i]) * (0.5 + 0.5 * device[i + 3]);
    return 0;
  }
  int DoFromXYZ(ColorIn, std::span<double>, double&, const FromXYZPar&) const override { return -1; }
};

TEST(InkFinders, PrintEveryColourWithTheInksThatMay) {
  SixInkPress press(std::make_shared<TLibrary>(SampleLibrary(), ""));
  InkFinders finders;
  // The colour can be reached under all four masks, if barely. Without the first ink, X = 45 needs
  // the fourth as a solid: 90 * 1 * 0.5. With the first three inks alone, the first has to be at
  // 0.444, as 0.1 + 0.9 * 0.444 = 0.5.
  const std::array colour{45.0, 70.0, 70.0};
  for (const std::vector<bool>& mask : {std::vector<bool>(),
                                        {false, true, true, true, true, true},
                                        {true, true, true, false, false, false},
                                        {true, true, true, true, false, true}}) {
    const TProc::FromXYZPar par{.limits = {.mask = mask}};
    const InkFinders::Condition condition(press, nullptr, nullptr, 5, par);
    // The finders are kept from mask to mask, so finding nothing here shows that a method made for
    // one mask is not handed out for another.
    EXPECT_FALSE(finders.Find(condition));
    EXPECT_TRUE(finders.Make(press, condition));
    EXPECT_TRUE(finders.Find(condition));
    std::vector<double> device(kInks);
    double quality = 0;
    ASSERT_EQ(finders.Convert(press, condition, colour, device, quality, par), 0);
    // An ink that may not print has to stay at exactly 1, which is no ink. The empty mask forbids
    // nothing and has nothing to check.
    for (std::size_t ink = 0; ink < mask.size(); ++ink) EXPECT_TRUE(mask[ink] || device[ink] == 1) << ink;
    std::array<double, 3> printed;
    press.DoToXYZ(device, printed, {});
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(printed[i], colour[i], 0.1) << testing::PrintToString(mask);
  }
}

// An offset press with orange.
class FiveInkPress : public TProc {
 public:
  explicit FiveInkPress(std::shared_ptr<TLibrary> library) : TProc(std::move(library), Header()) {}

  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar&) const override {
    std::ranges::copy(press_.XYZ(device), xyz.begin());
    return 0;
  }
  int DoFromXYZ(ColorIn, std::span<double>, double&, const FromXYZPar&) const override { return -1; }

 private:
  static ProcHeader Header() {
    ProcHeader header;
    header.name = "Press";
    header.type = "print";
    for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
      header.inks.push_back({ink, "process"});
    header.inks.push_back({"Orange", "ClassicColors"});
    header.kInk = 3;
    return header;
  }
  const Press press_{"cmyko"};
};

// Without yellow, a grey comes as near to vivid greens as cyan with orange does, which is far darker.
TEST(InkFinders, PrintTheLikeForNeighboursWhereFewOfManyInksMay) {
  // A step is 1.5 degrees on a circle of radius 60, so neighbours asked for lie about 1.6 apart.
  // Their prints may lie up to 6 apart, which leaves room for uneven steps but not for a jump to
  // other inks.
  constexpr int kSteps = 240;
  constexpr double kMostAtOnce = 6;
  const auto library = TQor_Init(SampleLibrary().string());  // it knows inks by their names
  FiveInkPress press(library->Get());
  InkFinders finders;
  const TProc::FromXYZPar par{.limits = {.mask = {true, true, false, true, true}}};
  const InkFinders::Condition condition(press, nullptr, nullptr, 5, par);
  const TXYZ2DevMethod* const method = finders.Make(press, condition);
  ASSERT_TRUE(method);
  for (const double lightness : {40, 50, 60, 70}) {
    // Begins empty for each lightness, since the prints of two different circles are not
    // neighbours.
    std::optional<std::array<double, 3>> before;
    for (int i = 0; i <= kSteps; ++i) {
      const double hue = 2 * std::numbers::pi * i / kSteps;
      std::array colour{lightness, 60 * std::cos(hue), 60 * std::sin(hue)}, printed = colour;
      // Converts in place: from here on colour holds XYZ, which is what Convert takes, while
      // printed is later filled with Lab.
      method->GetLabSpace().LabToXYZ(colour, colour);
      std::vector<double> device(method->GetNrChannels());
      double distance = 0;
      ASSERT_TRUE(method->Convert({.separationMode = 1}, colour, device, distance));
      ASSERT_TRUE(method->ToLab(device, printed));
      if (before) {
        const auto [L, a, b] = *before;
        EXPECT_LT(std::hypot(printed[0] - L, printed[1] - a, printed[2] - b), kMostAtOnce)
            << lightness << " " << hue;
      }
      before = printed;
    }
  }
}

}  // namespace
