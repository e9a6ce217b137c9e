/*
 * Simulated presses print ramps of their inks, and a predictor made from the spectra of such a
 * chart must give back the colours of the press. The first test builds the predictor directly and
 * compares Lab values. The second goes through the ink limitation, which has to offer a prediction
 * as soon as its first step has a chart, and a new one when that chart is replaced.
 */
#include "inklimit/colour_predictor.h"

#include <gmock/gmock.h>

#include <cmath>

#include "library/tlibrary.h"
#include "platform/colour/cie.h"
#include "process/tprocfac.h"
#include "support/charts.h"
#include "support/sample_library.h"
#include "tqor/colour.h"
#include "tqor/inklimit.h"
#include "tqor/library.h"

namespace {

// Each ink alone, and the paper.
Patches Ramps(int inks) {
  // One patch of zeros is the paper, and ten steps for each ink follow, so four inks make 41
  // patches.
  Patches patches{std::vector<double>(inks)};
  for (int ink = 0; ink < inks; ++ink)
    for (int percent = 10; percent <= 100; percent += 10) patches.emplace_back(inks)[ink] = percent;
  return patches;
}

TEST(ColourPredictor, KnowsWhatWasMeasured) {
  const auto handle = TQor_Init(SampleLibrary().string());
  const auto library = handle->Get();
  const auto processes = library->GetProcFac()->ScanProcesses();
  for (const char* inks : {"cmyk", "cmykogv"}) {
    const Press press(inks, {.gain = 0.15});
    const Patches patches = Ramps(static_cast<int>(press.InkCount()));
    for (const int wavelengths : {31, 36}) {
      const TCgats chart(Measure(press, patches, {.wavelengths = wavelengths}));
      const auto predictor = TInkLimitColorPredictor::Make(library, chart);
      ASSERT_TRUE(predictor);
      // Making a predictor must leave no new process behind in the library.
      EXPECT_EQ(library->GetProcFac()->ScanProcesses(), processes);
      for (const auto& patch : patches) {
        const auto predicted = predictor->Predict(patch);
        ASSERT_TRUE(predicted);
        std::vector<double> device(patch);
        // Patches count ink in percent, the press counts 1 as no ink, so 30 becomes 0.7.
        for (double& value : device) value = 1 - value / 100;
        const auto measured = press.Lab(device);
        std::array<double, 3> lab;
        predicted->GetLAB(*library->GetDefaultIlluminant(), *library->GetDefaultObserver(), WhiteOfD50(),
                          lab);
        EXPECT_LT(std::hypot(lab[0] - measured[0], lab[1] - measured[1], lab[2] - measured[2]), 0.5)
            << inks << ::testing::PrintToString(patch) << ", " << wavelengths << " wavelengths";
      }
      EXPECT_FALSE(predictor->Predict(std::vector<double>(press.InkCount() - 1)));
    }
    // A chart without wavelengths holds no spectra to predict from.
    EXPECT_FALSE(TInkLimitColorPredictor::Make(library, TCgats(Measure(press, patches)))) << "only Lab";
  }
}

TEST(ColourPredictor, FollowsTheChartOfTheFirstStep) {
  const auto library = TQor_Init(SampleLibrary().string());
  const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  const std::vector<double> cyan{100, 0, 0, 0};
  EXPECT_FALSE(TQorIL_GetPredictedColorFromSingleInkLimit(limit, cyan));
  // The same limitation gets both charts in turn. A predictor kept from the first would still
  // answer with the spectrum of density 1.0.
  for (const double density : {1.0, 0.7}) {
    const Press press("cmyk", {.density = density});
    auto lists = Measure(press, Ramps(4), {.wavelengths = 36});
    lists.lab = Measure(press, Ramps(4)).lab;
    ASSERT_EQ(TQorIL_SetValuesFromCgats(limit, QorInkLimit::Step::SingleInks, std::make_shared<TCgats>(lists),
                                        0, false),
              0);
    const auto predicted = TQorIL_GetPredictedColorFromSingleInkLimit(limit, cyan);
    ASSERT_TRUE(predicted);
    // Solid cyan is 0 in the first place, where the patch above says 100.
    EXPECT_NEAR(predicted->GetUniformSpectrum()[25], press.Print(std::vector<double>{0, 1, 1, 1})[25], 1e-3);
  }
}

}  // namespace
