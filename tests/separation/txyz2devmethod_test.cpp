#include "separation/txyz2devmethod.h"

#include <gtest/gtest.h>

#include "separation/press_method.h"

namespace {

class AnyMethod : public TXYZ2DevMethod {
 public:
  using TXYZ2DevMethod::TXYZ2DevMethod;
  bool Convert(const TMap&, ColorIn, std::span<double>, double&) const override { return false; }
  bool IsInGamut(const TMap&, ColorIn) const override { return false; }
};

}  // namespace

TEST(SeparationMethod, KnowsThePurestAndTheDarkestColours) {
  const Press press("cmyk");
  const AnyMethod method(SetupOf(press, 3));
  ASSERT_TRUE(method.IsUsable());
  const auto boundary = method.GetHueBoundary(method.GetLabSpace());
  ASSERT_EQ(boundary.size(), 3 * 19u);
  for (const auto& [lightness, hue, chroma] : boundary) EXPECT_GT(chroma, 30);
  EXPECT_LT(method.GetBlackPoint(method.GetLabSpace())[0], 12);

  // Only as far as they are known.
  TXYZ2DevSetup apart = SetupOf(press, 3);
  apart.known = {{{0, 1}}, {{2}}, {{3}}};
  const AnyMethod inParts(apart);
  EXPECT_EQ(inParts.GetHueBoundary(method.GetLabSpace()).size(), 3 + 2 * 9u);
  EXPECT_GT(inParts.GetBlackPoint(method.GetLabSpace())[0], 12);

  EXPECT_TRUE(AnyMethod(SetupOf(Press("cmk"), 2)).GetHueBoundary(method.GetLabSpace()).empty());
}
