#include "platform/numeric/powers.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "platform/numeric/every_target.h"

TEST(Powers, AgreeWithThoseOfSingleNumbersOnEveryTarget) {
  std::vector<double> bases, exponents;
  for (const double base : {1e-300, 1e-6, 0.02, 0.7, 1.0, 1.3, 500.0, 0.0, -0.1})
    for (const double exponent : {0.0001, 0.3, 1.0, 10.0}) {
      bases.push_back(base);
      exponents.push_back(exponent);
    }
  OnEveryTarget([&] {
    std::vector<double> powers = bases;
    Powers(powers, exponents, powers);
    for (std::size_t i = 0; i < bases.size(); ++i) {
      const double expected = bases[i] > 0 ? std::pow(bases[i], exponents[i]) : 0;
      EXPECT_NEAR(powers[i], expected, 1e-13 * expected) << bases[i] << " to the power of " << exponents[i];
    }

    std::vector<double> logarithms(28), numbers(28);
    Logarithms(std::span(bases).first(28), logarithms);
    Exponentials(logarithms, numbers);
    for (std::size_t i = 0; i < numbers.size(); ++i) {
      EXPECT_NEAR(logarithms[i], std::log(bases[i]), 1e-13 * std::abs(std::log(bases[i])));
      EXPECT_NEAR(numbers[i], bases[i], 1e-12 * bases[i]);
    }
  });
}
