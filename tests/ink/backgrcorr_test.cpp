/*
 * Checks that a background correction moves printed colours from the paper of the press to another
 * ground, by scaling X, Y and Z separately. The fixture prints a device colour without correction,
 * and the tests compare that with what Correct makes of it in place.
 */
#include "ink/backgrcorr.h"

#include <gmock/gmock.h>

#include "ink/tbackground.h"
#include "process/filter_press.h"
#include "support/sample_library.h"

namespace {

using testing::DoubleNear;
using testing::Pointwise;
using XYZ = std::array<double, 3>;

class BackgroundCorrection : public testing::Test {
 protected:
  TWFC NewBackground(std::vector<double> values, const char* process) const {
    const auto colour = cdbi_color_new(library_, values, process);
    const auto ink = std::make_shared<TInk>(library_, TInk::Description(), colour);
    return {std::make_shared<const TBackground>(ink)};
  }
  XYZ Print(const std::vector<double>& device) const {
    XYZ xyz;
    press_->ToXYZOneInit(device, xyz, {});
    return xyz;
  }

  // Members are made in this order: the library comes from the opened handle, and the press needs
  // the library.
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  const std::shared_ptr<FilterPress> press_ = std::make_shared<FilterPress>(library_);
};

}  // namespace

TEST_F(BackgroundCorrection, PutsAllThatIsPrintedOnTheBackground) {
  // A device value of 1 means no ink, so this is the bare paper.
  const XYZ paper = Print({1, 1, 1, 1});
  for (const XYZ& ground : {XYZ{60, 50, 20}, XYZ{2, 2, 2}}) {
    const auto correction = MakeBackgrCorr(*press_, NewBackground({ground.begin(), ground.end()}, "xyz"));
    ASSERT_TRUE(correction);
    for (const std::vector<double>& device :
         {std::vector<double>{1, 1, 1, 1}, {0, 1, 1, 1}, {1, 0, 0, 1}, {0, 0, 0, 0}, {0.4, 0.35, 1, 0.9}}) {
      const XYZ onPaper = Print(device);
      XYZ expected, corrected = onPaper;
      // A print with half the Y of the paper must have half the Y of the ground, 25 on a ground of
      // 50.
      for (int i = 0; i < 3; ++i) expected[i] = onPaper[i] * ground[i] / paper[i];
      correction->Correct(corrected);
      EXPECT_THAT(corrected, Pointwise(DoubleNear(1e-9), expected)) << ground[1];
    }
  }
}

TEST_F(BackgroundCorrection, TakesDeviceColoursBesideTheirOwnWhite) {
  const XYZ paper = Print({1, 1, 1, 1});
  // White of a screen is as white as the paper.
  const auto correction = MakeBackgrCorr(*press_, NewBackground({255, 255, 255}, "srgb.icc"));
  ASSERT_TRUE(correction);
  // The ground equals the paper here, so the factors are 1 and the paper must come back unchanged.
  XYZ xyz = paper;
  correction->Correct(xyz);
  EXPECT_THAT(xyz, Pointwise(DoubleNear(1e-9), paper));
}

TEST_F(BackgroundCorrection, NeedsAColour) {
  const auto colourless = std::make_shared<TInk>(library_, TInk::Description(), ColourHandle());
  // Without a colour there is no correction object at all, so callers have to test for null.
  EXPECT_EQ(MakeBackgrCorr(*press_, {std::make_shared<const TBackground>(colourless)}), nullptr);
}
