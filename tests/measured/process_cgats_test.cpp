#include <gtest/gtest.h>

#include "platform/colour/tcgats.h"
#include "process/filter_press.h"
#include "support/library_tree.h"

namespace {

struct ProfilePress : FilterPress {
  using FilterPress::FilterPress;
  bool IsICCProc() const override { return true; }
};

TEST(ProcessCgats, HoldsEveryTenthOfAllInks) {
  const LibraryTree tree;
  const auto handle = tree.Open();
  const auto library = handle->Get();
  const auto press = std::make_shared<ProfilePress>(library, 4);
  press->SetMeasurementCondition("M1");
  const auto table = press->ToCgats(false);
  ASSERT_TRUE(table);
  EXPECT_EQ(table->GetErrorCode(), TCgats::kSound);
  EXPECT_EQ(table->GetNrSamples(), 11 * 11 * 11 * 11);
  EXPECT_EQ(table->GetInkSetNumber(), TQor::InkSet::CMYK);
  EXPECT_EQ(table->GetLayoutInfo().name, "M1");
  // Percent of ink: the first ink changes fastest, and all begin as solids.
  const std::vector<double> expected{100 - 30, 100 - 20, 100 - 10, 100};
  const int sample = 3 + 11 * (2 + 11 * 1);
  for (int ink = 0; ink < 4; ++ink) EXPECT_NEAR(table->GetCoordinates(sample)[ink], expected[ink], 1e-9);
  std::array<double, 3> lab;
  press->ToLab(std::array{0.3, 0.2, 0.1, 0.}, lab, {});
  EXPECT_TRUE(std::ranges::equal(table->GetLab(sample), lab));

  EXPECT_FALSE(std::make_shared<ProfilePress>(library, 7)->ToCgats(false)) << "19 million rows";
  EXPECT_FALSE(std::make_shared<FilterPress>(library, 4)->ToCgats(false)) << "no profile";
}

}  // namespace
