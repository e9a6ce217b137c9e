/*
 * Takes logarithms of numbers from 1e-300 to 1e30 and turns them back with the exponentials.
 */
#include "platform/numeric/powers.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "platform/numeric/every_target.h"

TEST(Powers, AgreeWithThoseOfSingleNumbersOnEveryTarget) {
  const std::vector<double> bases{1e-300, 1e-6, 0.02, 0.7, 1.0, 1.3, 500.0, 1e30};
  OnEveryTarget([&] {
    std::vector<double> logarithms(bases.size()), numbers(bases.size());
    Logarithms(bases, logarithms);
    Exponentials(logarithms, numbers);
    for (std::size_t i = 0; i < numbers.size(); ++i) {
      // The tolerance is relative, so the logarithm of 1 must be exactly 0.
      EXPECT_NEAR(logarithms[i], std::log(bases[i]), 1e-13 * std::abs(std::log(bases[i])));
      EXPECT_NEAR(numbers[i], bases[i], 1e-12 * bases[i]);
    }
  });
}
