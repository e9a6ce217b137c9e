#include "refinement/press_model.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>

#include "support/measuring.h"

namespace {

// Two inks that take light away.
LabColour PrintProcess(std::span<const double> amounts) {
  return {95 * std::exp(-0.9 * amounts[0] - 0.4 * amounts[1]), 60 * amounts[1] - 30 * amounts[0],
          50 * amounts[0] * (1 - amounts[1]) - 2};
}

// Of other density and dot gain; the second ink sticks less on the first one, and the paper is yellow.
LabColour PrintPress(std::span<const double> amounts, double density) {
  const auto grow = [&](double amount) { return density * amount * (1 + 0.3 * (1 - amount)); };
  const double first = grow(amounts[0]), second = grow(amounts[1]) * (1 - 0.1 * amounts[0]);
  LabColour lab = PrintProcess(std::array{first, second});
  lab[2] += 200 * 0.03 * ((lab[0] + 16) / 116 - lab[2] / 200);
  return lab;
}

// A fifth of the scatter remains, also when the press loses some of its density after each print.
TEST(PressModel, TellsWhatAPressPrintsNext) {
  std::mt19937 random(1);
  std::uniform_real_distribution<> any(0, 1);
  Scatter scatter(Scatter::usual);
  // Nobody has measured more than solid inks.
  const auto process = [](std::span<const double> amounts) {
    return PrintProcess(std::array{std::min(amounts[0], 1.0), std::min(amounts[1], 1.0)});
  };
  const struct { double density, loss; } cases[] = {{0.95, 0}, {0.95, 0.02}, {1.1, 0}};
  for (auto [density, loss] : cases) {
    SCOPED_TRACE(density);
    std::vector<PressModel::Print> prints(4);
    for (auto& print : prints) {
      for (int patch = 0; patch < 300; ++patch) {
        const std::vector<double> amounts{any(random), any(random)};
        print.push_back(
            PressModel::Patch{amounts, scatter.Read(PrintPress(scatter.Print(amounts), density))});
      }
      print[0]->measured = {0, 0, 0};  // a slip
      print[1].reset();                // nobody measured it
      density -= loss;
    }
    const PressModel press(2, process, prints);
    double sum = 0;
    constexpr int kColours = 100;
    for (int colour = 0; colour < kColours; ++colour) {
      const std::vector<double> amounts{any(random), any(random)};
      sum += Distance(press.Predict(amounts).value(), PrintPress(amounts, density));
    }
    EXPECT_LT(sum / kColours, 0.3) << loss;
  }
}

}  // namespace
