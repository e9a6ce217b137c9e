#include "refinement/pair_corrector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>

#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/measuring.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using enum RefinementAction;

constexpr RefinementRules kRules{.tolerance = 0.5};

double Distance(const LabColour& a, const LabColour& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

class PairCorrection : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());

  std::unique_ptr<const PairCorrector> MakeFor(std::string_view process,
                                               RefinementRules rules = kRules) const {
    return PairCorrector::Make(
        {.process = opened_->Get()->GetProcFac()->MakeProc(process), .rules = std::move(rules)});
  }
};

// What a process says of device values, and what a press makes of them.
TRefinementPair StartPair(const PairCorrector& corrector, std::vector<double> device) {
  const auto target = corrector.Predict(device).value();
  const auto bytes = InkBytes(device, true);
  return {bytes, bytes, target, {.device = std::move(device), .aim = target, .action = FirstMeasurement}};
}

// How far the prints are off, before the first round and after each.
std::vector<double> MeanDifferences(const PairCorrector& corrector, std::vector<TRefinementPair>& pairs,
                                    MeasuredPrint& press, int rounds) {
  std::vector<double> means;
  for (int round = 0;; round += round == 0 ? 2 : 1) {
    double sum = 0;
    for (const auto& pair : pairs) sum += Distance(pair.GetTarget(), press.LabOf(pair.GetOutput()));
    means.push_back(sum / static_cast<double>(pairs.size()));
    if (std::ssize(means) > rounds) return means;
    for (auto& pair : pairs) corrector.RefinePair(pair, press.Measure(pair.GetOutput()), round);
  }
}

TEST_F(PairCorrection, BringsColoursToTheirTargetsRoundAfterRound) {
  const struct {
    const char *process, *inks;
    double before, after;
  } cases[] = {{"ISOCoated_v2_eci.icc", "cmyk", 4, 0.5}, {"Seven inks.icc", "cmykogv", 3, 0.6}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.process);
    const auto corrector = MakeFor(c.process);
    ASSERT_TRUE(corrector);
    MeasuredPrint press(Press(c.inks, {.gain = 0.08, .density = 0.95}), 0.3);
    std::mt19937 random(7);
    std::uniform_int_distribution<int> byte(0, 255), extra(3, 6);
    std::vector<TRefinementPair> pairs;
    for (int i = 0; i < 300; ++i) {
      std::vector<double> device(press.InkCount(), 1.0);
      for (int ink = 0; ink < 4; ++ink) device[ink] = byte(random) / 255.0;
      // An extra ink takes the place of its complement.
      if (const int ink = extra(random); press.InkCount() > 4 && ink > 3)
        std::swap(device[ink], device[ink - 4]);
      pairs.push_back(StartPair(*corrector, std::move(device)));
    }
    const auto means = MeanDifferences(*corrector, pairs, press, 5);
    EXPECT_GT(means.front(), c.before);
    EXPECT_LT(means.back(), c.after) << testing::PrintToString(means);
  }
}

}  // namespace
