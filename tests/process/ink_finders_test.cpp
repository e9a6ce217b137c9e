#include "process/ink_finders.h"

#include <gtest/gtest.h>

#include "library/tlibrary.h"
#include "separation/txyz2devmethod.h"
#include "support/sample_library.h"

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

  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar&) const override {
    for (int i = 0; i < 3; ++i) xyz[i] = 90 * (0.1 + 0.9 * device[i]) * (0.5 + 0.5 * device[i + 3]);
    return 0;
  }
  int DoFromXYZ(ColorIn, std::span<double>, double&, const FromXYZPar&) const override { return -1; }
};

TEST(InkFinders, PrintEveryColourWithTheInksThatMay) {
  SixInkPress press(std::make_shared<TLibrary>(SampleLibrary(), ""));
  InkFinders finders;
  const std::array colour{45.0, 70.0, 70.0};
  for (const std::vector<bool>& mask : {std::vector<bool>(),
                                        {false, true, true, true, true, true},
                                        {true, true, true, false, false, false},
                                        {true, true, true, true, false, true}}) {
    const TProc::FromXYZPar par{.limits = {.mask = mask}};
    const InkFinders::Condition condition(press, nullptr, nullptr, 5, par);
    EXPECT_FALSE(finders.Find(condition));
    EXPECT_TRUE(finders.Make(press, condition));
    EXPECT_TRUE(finders.Find(condition));
    std::vector<double> device(kInks);
    double quality = 0;
    ASSERT_EQ(finders.Convert(press, condition, colour, device, quality, par), 0);
    for (std::size_t ink = 0; ink < mask.size(); ++ink) EXPECT_TRUE(mask[ink] || device[ink] == 1) << ink;
    std::array<double, 3> printed;
    press.DoToXYZ(device, printed, {});
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(printed[i], colour[i], 0.1) << testing::PrintToString(mask);
  }
}

}  // namespace
