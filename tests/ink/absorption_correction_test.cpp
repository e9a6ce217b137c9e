/*
 * Checks the correction that weakens an ink where much ink lies beneath it. The first test applies
 * it to device values, which are 1 minus the amount of ink. The second gives a process a known
 * correction and looks whether FindAbsorptionCorrection recovers it.
 */
#include "ink/absorption_correction.h"

#include <gmock/gmock.h>

#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "support/sample_library.h"

namespace {

using testing::DoubleNear;
using testing::Pointwise;

TEST(AbsorptionCorrection, ReducesInksByWhatLiesBeneathThem) {
  const AbsorptionCorrection correction{.rate = 0.7, .start = 0.5, .end = 1};
  const struct {
    std::vector<int> flags;  // below 0 for spot inks
    // In the first case 0.6 lies beneath the spot ink, a fifth of the way from start to end, so
    // its share is 1 - 0.3 * 0.2 = 0.94 and 0.5 becomes 0.47. In the third, both process inks get
    // 0.85: they count the 0.75 of the spot ink, but not each other.
    std::vector<double> amounts, printed;
  } cases[] = {{{0, 1, -1}, {0.6, 0, 0.5}, {0.6, 0, 0.47}},
               {{0, 1, -1}, {1, 1, 0.5}, {1, 1, 0.35}},
               {{-1, 0, 1}, {0.75, 1, 1}, {0.75, 0.85, 0.85}},
               {{-1, -1}, {0.5, 1}, {0.5, 1}}};
  for (const auto& [flags, amounts, printed] : cases) {
    std::vector<double> device;
    for (const double amount : amounts) device.push_back(1 - amount);
    correction.Apply(device, flags);
    for (double& value : device) value = 1 - value;
    EXPECT_THAT(device, Pointwise(DoubleNear(1e-12), printed));
  }
}

// Inks take on each other as the correction tells.
class Gravure : public TProcInk {
 public:
  Gravure(std::shared_ptr<TLibrary> library, Inks inks, AbsorptionCorrection correction)
      : TProcInk(std::move(library), std::move(inks)), correction_(correction) {}

  int DoToXYZArray(std::span<const double> device, std::span<double> xyz,
                   const ToXYZPar& par) const override {
    std::vector<double> printed(device.begin(), device.end());
    // With all inks marked as spots, each is reduced by those before it, the process colours too.
    const std::vector<int> spots(GetNrInks(), -1);
    for (std::size_t i = 0; i < printed.size(); i += spots.size())
      correction_.Apply(std::span(printed).subspan(i, spots.size()), spots);
    return TProcInk::DoToXYZArray(printed, xyz, par);
  }

 private:
  const AbsorptionCorrection correction_;
};

TEST(AbsorptionCorrection, IsFoundInWhatAProcessPrints) {
  const auto opened = TQor_Init(SampleLibrary().string());
  const auto library = opened->Get();
  std::vector<InkHandle> inks;
  for (const char* name : {"Cyan", "Magenta", "Yellow", "Black"})
    inks.push_back(library->GetInkDatabase()->NewInkByName("process", name));
  for (const AbsorptionCorrection& asked :
       {AbsorptionCorrection{1, 0.5, 1}, AbsorptionCorrection{0.6, 0.4, 1},
        AbsorptionCorrection{0.8, 0.2, 1.6}}) {
    const auto proc = std::make_shared<Gravure>(library, TProcInk::Inks{.inks = inks, .kInk = 3}, asked);
    const auto found = FindAbsorptionCorrection(*proc);
    ASSERT_TRUE(found);
    // Shares are compared, not the three numbers, since different numbers can mean the same: with
    // a rate of 1, start and end make no difference.
    for (const double beneath : {0.25, 0.5, 0.75, 1.0, 1.5})
      EXPECT_NEAR(found->GetShare(beneath), asked.GetShare(beneath), 0.05) << asked.rate << " " << beneath;
  }
  // Three inks without a kInk, printed uncorrected, must give no result.
  inks.erase(inks.begin());
  EXPECT_FALSE(FindAbsorptionCorrection(*std::make_shared<TProcInk>(library, TProcInk::Inks{.inks = inks})));
}

}  // namespace
