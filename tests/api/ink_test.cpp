/*
 * Asks inks for their colour, their kind and their differences through the functions a host uses.
 * The fixture opens the sample library and takes its ink database, from which the cases make or
 * fetch inks that they then hand to those functions. The last case passes nulls and expects an
 * error code instead of a crash.
 */
#include <gmock/gmock.h>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "support/sample_library.h"
#include "tqor/ink.h"

namespace {

using testing::ElementsAre;

class HostInks : public testing::Test {
 protected:
  // Declared before inks_, which is read from it while the fixture is built.
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TInkDatabase> inks_ = opened_->Get()->GetInkDatabase();
};

// Fills in the arguments that stay the same in these cases, so that the calls show just what
// varies.
int GetValue(InkHandle ink, const char* process, double* values, int* inGamut) {
  return TInk_GetValue(std::move(ink), process, values, inGamut, TQor::RenderingIntent::Absolute, nullptr,
                       TQor::GamutMapping::Default, {}, {}, 0, {}, 0);
}

TEST_F(HostInks, TellTheirColour) {
  const auto red = inks_->NewColorInk("lab", std::array{50.0, 60.0, 40.0}, 0);
  std::array<double, 3> lab;
  EXPECT_EQ(TInk_GetLabValue(red, false, lab.data(), nullptr), 0);
  EXPECT_THAT(lab, ElementsAre(50, 60, 40));
  std::array<double, 4> device;
  // Neither answer, so that the 1 below proves that the call wrote it.
  int inGamut = -1;
  EXPECT_EQ(GetValue(red, "ISOCoated_v2_eci.icc", device.data(), &inGamut), 0);
  EXPECT_EQ(inGamut, 1);
  // The same channel is above 100 when TCOLOR_GetValue is asked below, so the two functions don't
  // share a scale.
  EXPECT_LT(device[1], 0.5);

  std::array<double, 4> values;
  EXPECT_EQ(TCOLOR_GetValue(red->GetInkOnWhite(), "ISOCoated_v2_eci.icc", values.data()), 0);
  EXPECT_GT(values[1], 100);
}

TEST_F(HostInks, TellHowTheyAreKnown) {
  const auto spectral = inks_->NewInkByName("pms1000c", "Brick");
  const std::array<double, 2> percentages{0, 100};
  const std::array colours{inks_->NewInkByName("process", "Yellow")->GetInkOnWhite(),
                           spectral->GetInkOnWhite()};
  const struct {
    InkHandle ink;
    // In the order of found below. Entries left out are false, so {true} means a Lab ink and
    // nothing else.
    std::array<bool, 6> expected;
  } cases[] = {
      {inks_->NewColorInk("lab", std::array{50.0, 60.0, 40.0}, 0), {true}},
      {inks_->NewColorInk("srgb.icc", std::array{50.0, 60.0, 40.0}, 0), {false, true}},
      {spectral, {false, false, true}},
      {inks_->AddMeasuredInkLW("nonsaveable", percentages, colours), {false, false, false, true, true, true}},
      {nullptr, {}},
  };
  for (const auto& [ink, expected] : cases) {
    const std::array found{TInk_IsLabInk(ink),
                           TInk_IsRGBInk(ink),
                           TInk_IsSingleMeasurementInk(ink),
                           TInk_IsProfiledInk(ink),
                           TInk_IsSolidAndSubstrateInk(ink),
                           TInk_IsSolidAndTintsInk(ink)};
    EXPECT_EQ(found, expected);
    EXPECT_FALSE(TInk_IsPantoneLiveInk(ink));
  }
}

TEST_F(HostInks, DifferencesAreSquared) {
  // The first pair differs by 3 and 4, so the square is 9 + 16 = 25, without a root. The second
  // pair is equal and gives 0.
  const std::array<double, 6> first{50, 0, 0, 60, 10, 0}, second{53, 4, 0, 60, 10, 0};
  std::array<double, 2> results;
  // Static, because a lambda that becomes a plain function pointer can't capture a local variable.
  static int done;
  EXPECT_EQ(
      TInk_GetSquareDeltaEConverted(opened_, first.data(), second.data(), 0, {}, results.data(), 2,
                                    [](void*, int total, int pairs) { return done = 10 * total + pairs; }),
      0);
  EXPECT_THAT(results, ElementsAre(25, 0));
  // The last report had a total of 2 and 2 pairs: 10 * 2 + 2. Its result, which isn't 0, didn't
  // make the call fail.
  EXPECT_EQ(done, 22);
}

TEST_F(HostInks, AnswerWithoutArguments) {
  const auto cyan = inks_->NewInkByName("process", "Cyan");
  std::array<double, 36> values{};
  EXPECT_EQ(TInk_GetLabValue(nullptr, true, values.data(), nullptr), -1);
  // The call fails and still fills in a lightness of 100.
  EXPECT_EQ(values[0], 100);
  EXPECT_EQ(TInk_GetLabValue(cyan, true, nullptr, nullptr), -1);
  EXPECT_EQ(GetValue(nullptr, "lab", values.data(), nullptr), -1);
  EXPECT_EQ(GetValue(cyan, nullptr, values.data(), nullptr), -1);
  EXPECT_EQ(GetValue(cyan, "lab", nullptr, nullptr), -1);
  EXPECT_EQ(GetValue(cyan, "lab", values.data(), nullptr), 0);
  EXPECT_EQ(TInk_GetMeasurementCondition(nullptr), "");
  EXPECT_EQ(TInk_GetSquareDeltaEConverted(nullptr, nullptr, nullptr, 0, {}, nullptr, 1, nullptr), -1);
  EXPECT_EQ(TInk_GetSquareDeltaEConverted(opened_, nullptr, nullptr, 0, {}, nullptr, 1, nullptr), -1);
  EXPECT_EQ(TCOLOR_GetValue(nullptr, "lab", values.data()), -1);
  EXPECT_EQ(TCOLOR_GetValue(cyan->GetInkOnWhite(), nullptr, nullptr), -1);
}

}  // namespace
