#include "process/ink_finders.h"

#include <gmock/gmock.h>

#include <numeric>

#include "library/tlibrary.h"
#include "separation/txyz2devmethod.h"
#include "support/sample_library.h"

namespace {

using testing::ElementsAre;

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

  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar&) const override {
    for (int i = 0; i < 3; ++i) xyz[i] = 90 * (0.1 + 0.9 * device[i]) * (0.5 + 0.5 * device[i + 3]);
    return 0;
  }
  int DoFromXYZ(ColorIn, std::span<double>, double&, const FromXYZPar&) const override { return -1; }
};

// Answers with solids of the inks that may print.
class Method : public TXYZ2DevMethod {
 public:
  Method(TXYZ2DevSetup setup, std::vector<bool> mayPrint)
      : TXYZ2DevMethod(std::move(setup)), mayPrint_(std::move(mayPrint)) {}
  bool Convert(const TMap&, ColorIn, std::span<double> device, double& distance,
               const InkChoice&) const override {
    for (std::size_t i = 0; i < device.size(); ++i) device[i] = mayPrint_[i] ? 0 : 1;
    distance = 0;
    return true;
  }
  bool IsInGamut(const TMap&, ColorIn) const override { return true; }

 private:
  const std::vector<bool> mayPrint_;
};

TEST(InkFinders, UseTheMethodOfTheKindUnlessItLeavesThemToTheUsualOne) {
  SixInkPress press(std::make_shared<TLibrary>(SampleLibrary(), ""));
  int made = 0;
  InkFinders finders([&](const InkFinders::Condition& condition) -> std::shared_ptr<const TXYZ2DevMethod> {
    if (std::ranges::count(condition.mayPrint, true) < 4) return nullptr;
    ++made;
    const auto toXYZ = [&](std::span<const double> device, std::span<double> xyz) {
      return press.DoToXYZArray(device, xyz, {});
    };
    return std::make_shared<Method>(TXYZ2DevSetup{.channels = kInks, .toXYZ = toXYZ}, condition.mayPrint);
  });
  const auto find = [&](std::vector<bool> mask, double& quality) {
    const TProc::FromXYZPar par{.limits = {.mask = std::move(mask)}};
    const InkFinders::Condition condition(press, nullptr, nullptr, 5, par);
    std::vector<double> device(kInks);
    EXPECT_TRUE(finders.Make(press, condition));
    EXPECT_TRUE(finders.Find(condition));
    EXPECT_EQ(finders.Convert(press, condition, std::array{45.0, 90.0, 90.0}, device, quality, par), 0);
    return device;
  };
  double quality = 0;
  EXPECT_THAT(find({}, quality), ElementsAre(0, 0, 0, 0, 0, 0));
  EXPECT_THAT(find({true, false}, quality), ElementsAre(0, 1, 0, 0, 0, 0));
  EXPECT_THAT(find({}, quality), ElementsAre(0, 0, 0, 0, 0, 0));
  EXPECT_EQ(made, 2) << "one for each choice of inks";

  const auto ofThree = find({true, true, true, false, false, false}, quality);
  EXPECT_NEAR(ofThree[0], (0.5 - 0.1) / 0.9, 0.01);
  EXPECT_EQ(std::accumulate(ofThree.begin() + 3, ofThree.end(), 0.0), 3);
  EXPECT_EQ(made, 2);
}

}  // namespace
