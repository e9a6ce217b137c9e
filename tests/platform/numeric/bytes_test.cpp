/*
 * Checks the arithmetic on bytes against plain formulas: mul for all pairs of values, and BlendMul
 * against a loop over single values, on every target. Steps, maps and weights vary between the
 * cases.
 */
#include "platform/numeric/bytes.h"

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "platform/numeric/every_target.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Map = std::uint8_t[256];

Bytes RandomBytes(std::size_t count, std::mt19937& random) {
  Bytes bytes(count);
  for (auto& byte : bytes) byte = random();
  return bytes;
}

struct Maps {
  Map same, reversed, any;
  explicit Maps(std::mt19937& random) {
    for (int v = 0; v < 256; ++v) same[v] = v, reversed[v] = 255 - v, any[v] = random();
  }
};

}  // namespace

TEST(Bytes, ProductsAreRoundedToTheNearestFraction) {
  // Adding 127.5 before the cut rounds to the nearest: 10 * 13 = 130 gives 257.5 / 255, which is
  // cut to 1, as 130 / 255 is just above a half.
  for (int a = 0; a < 256; ++a)
    for (int b = 0; b < 256; ++b) ASSERT_EQ(mul(a, b), int((a * b + 127.5) / 255)) << a << " * " << b;
}

TEST(Bytes, MultiplicativeBlendFollowsItsFormulaOnEveryTarget) {
  std::mt19937 random(1);
  const Maps maps(random);
  const std::size_t count = 700;
  const Bytes in = RandomBytes(3 * count, random), before = RandomBytes(3 * count, random);
  Bytes weights = RandomBytes(count, random);
  // The two ends are set by hand: 0 leaves the plain product, 255 leaves only the added value.
  weights[0] = 0, weights[1] = 255;

  const struct {
    std::ptrdiff_t inStep, accStep;
    const Map &to, &from;
    bool weighted;
  } cases[] = {{1, 1, maps.reversed, maps.reversed, false}, {1, 1, maps.reversed, maps.reversed, true},
               {1, 1, maps.same, maps.same, true},          {1, 1, maps.any, maps.reversed, true},
               {3, 2, maps.reversed, maps.any, true},       {1, 3, maps.same, maps.same, false}};
  for (const auto& [inStep, accStep, to, from, weighted] : cases) {
    // Starts as a copy of the old bytes, so that those skipped by a step above 1 must come out
    // unchanged.
    Bytes expected = before;
    for (std::size_t p = 0; p < count; ++p) {
      std::uint8_t& value = expected[p * accStep];
      const std::uint8_t added = to[in[p * inStep]], product = mul(to[value], added), weight = weights[p];
      // The two shares add up to at most 255, so the sum is a valid index of the map.
      value = from[weighted ? mul(product, 255 - weight) + mul(weight, added) : product];
    }
    OnEveryTarget([&, inStep = inStep, accStep = accStep, &to = to, &from = from, weighted = weighted] {
      Bytes acc = before;
      BlendMul(in.data(), inStep, acc.data(), accStep, weighted ? weights.data() : nullptr, count, to, from);
      EXPECT_TRUE(acc == expected) << "steps " << inStep << " and " << accStep << ", weighted " << weighted;
    });
  }
}
