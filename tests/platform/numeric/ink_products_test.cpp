/*
 * Compares the Lab colours that InkProducts interpolates from ink bytes with those of a press
 * calculated by formula. The same press serves twice: PrintedInks hands it to InkProducts::Make,
 * and the test calls it directly for the exact colours. The results must be close to the exact
 * ones, and equal to each other on every instruction set, for single pixels and after many calls.
 * A second test has presses for which Make must return null.
 */
#include "platform/numeric/ink_products.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <utility>

#include "platform/numeric/every_target.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// A press whose inks each let some light of eight bands through, the last one less over others.
struct Press {
  explicit Press(int inks) : inks(inks) {}

  // Device values run from 1 for no ink to 0 for solid ink, with the inks of a pixel side by side.
  // The number of pixels comes from the size of labs, which gets L, a and b of each pixel in turn.
  bool operator()(std::span<const double> device, std::span<float> labs, const std::stop_token& = {}) const {
    for (std::size_t i = 0; i < labs.size() / 3; ++i) {
      double xyz[3] = {};
      for (int band = 0; band < 8; ++band) {
        double light = 1;
        for (int ink = 0; ink < inks; ++ink) {
          const double filter = 0.1 + 0.8 * std::pow(std::sin(0.4 * band + 1.3 * ink), 2);
          // A device value of 1 leaves the light as it is, and 0 leaves just the share that the
          // filter lets through, between 0.1 and 0.9.
          light *= 1 - (1 - device[i * inks + ink]) * (1 - filter);
        }
        // Bands 0 to 2 count most for Z, 3 to 5 for Y, and 6 and 7 for X.
        for (int c = 0; c < 3; ++c) xyz[c] += light * (band / 3 == 2 - c ? 0.3 : 0.05 + 0.01 * (c == 0));
      }
      double scale[3];
      // CIE Lab takes a straight line instead of the cube root for dark colours. Both give 6/29 at
      // 216/24389, so there is no jump.
      for (int c = 0; c < 3; ++c)
        scale[c] = xyz[c] > 216 / 24389.0 ? std::cbrt(xyz[c]) : (24389 / 27.0 * xyz[c] + 16) / 116;
      labs[3 * i] = static_cast<float>(116 * scale[1] - 16);
      labs[3 * i + 1] = static_cast<float>(500 * (scale[0] - scale[1]));
      labs[3 * i + 2] = static_cast<float>(200 * (scale[1] - scale[2]));
    }
    return true;
  }

  int inks;
};

bool CanMake(int processInks, int spotInks, PrintedInks::DeviceToLab toLab) {
  // The mask has one bit for each spot ink, so two spot inks give 3.
  return InkProducts::Make(PrintedInks(processInks, spotInks, std::move(toLab)), (1u << spotInks) - 1) !=
         nullptr;
}

}  // namespace

TEST(InkProducts, AreTheColoursOfAllInksOnEveryTarget) {
  struct {
    int process, spots;
    double average, worst;
  } cases[] = {{4, 2, 0.1, 1}, {4, 1, 0.1, 1}, {1, 1, 0.1, 1},
               {3, 2, 0.1, 1}, {4, 4, 0.1, 1}, {4, 6, 0.3, 2}};
  for (const auto& [process, spots, average, worst] : cases) {
    SCOPED_TRACE(testing::Message() << process << " and " << spots);
    const int inks = process + spots;
    constexpr std::size_t kCount = 1000;
    const Press press(inks);
    const PrintedInks printed(process, spots, press);
    const auto products = InkProducts::Make(printed, (1u << spots) - 1);
    ASSERT_TRUE(products);

    // The first pixels are without spot inks.
    std::mt19937 random(1);
    std::vector<Bytes> planes(inks, Bytes(kCount));
    std::vector<const std::uint8_t*> starts;
    std::vector<double> device(inks * kCount);
    for (int ink = 0; ink < inks; ++ink) {
      // Every tenth pixel is solid in the inks it has. Pixels below 300 keep the zeros of the new
      // vector in their spot planes.
      for (std::size_t i = ink < process ? 0 : 300; i < kCount; ++i)
        planes[ink][i] = static_cast<std::uint8_t>(i % 10 == 0 ? 255 : random());
      // Ink bytes and device values run in opposite directions: 255 becomes 0, and 0 becomes 1.
      for (std::size_t i = 0; i < kCount; ++i) device[i * inks + ink] = 1 - planes[ink][i] / 255.0;
      starts.push_back(planes[ink].data());
    }
    std::vector<float> exact(3 * kCount), first;
    press(device, exact);
    OnEveryTarget([&] {
      std::vector<float> lab(3 * kCount);
      products->Interpolate(starts.data(), kCount, {&lab[0], &lab[kCount], &lab[2 * kCount]});
      if (first.empty()) first = lab;
      // The first target sets the result, and the others must match it exactly, without a
      // tolerance.
      EXPECT_TRUE(lab == first);
    });
    std::vector<double> missed;
    // The interpolated colours lie in three planes, kCount apart, but the exact ones have L, a and
    // b side by side.
    for (std::size_t i = 0; i < kCount; ++i)
      missed.push_back(std::hypot(first[i] - exact[3 * i], first[kCount + i] - exact[3 * i + 1],
                                  first[2 * kCount + i] - exact[3 * i + 2]));
    EXPECT_LT(std::reduce(missed.begin(), missed.end()) / kCount, average);
    EXPECT_LT(std::ranges::max(missed), worst);

    // One pixel alone is what it is among others.
    float l, a, b;
    for (auto& start : starts) start += 700;
    products->Interpolate(starts.data(), 1, {&l, &a, &b});
    EXPECT_EQ(std::vector({l, a, b}),
              std::vector({first[700], first[kCount + 700], first[2 * kCount + 700]}));

    // Many pixels have a table.
    for (auto& start : starts) start -= 700;
    std::vector<float> lab(3 * kCount);
    // This takes 100,000 pixels through the same object, and what it keeps between calls must not
    // change a single result.
    for (int i = 0; i < 100; ++i)
      products->Interpolate(starts.data(), kCount, {&lab[0], &lab[kCount], &lab[2 * kCount]});
    EXPECT_TRUE(lab == first);
  }
}

TEST(InkProducts, AreNotMadeOfOtherColours) {
  const auto fails = [](auto&&...) { return false; };
  EXPECT_FALSE(CanMake(4, 2, fails));
  EXPECT_FALSE(CanMake(5, 1, Press(6)));
  // Every process ink is another one under solid spots.
  const Press press(3);
  // With three inks and three Lab values to a pixel, i is the start of the pixel in both spans. A
  // full ink moves the sine by 9 radians, nearly one and a half waves, so L over one process ink
  // follows another curve once the spot ink adds its 1 to the sum.
  const auto changes = [&](std::span<const double> device, std::span<float> labs, const std::stop_token&) {
    for (std::size_t i = 0; i < labs.size(); i += 3) {
      const double* const inks = &device[i];
      const double sum = inks[0] + inks[1] + inks[2];
      labs[i] = static_cast<float>(50 + 40 * std::sin(9 * sum));
      labs[i + 1] = labs[i + 2] = 0;
    }
    return true;
  };
  EXPECT_FALSE(CanMake(2, 1, changes));
}
