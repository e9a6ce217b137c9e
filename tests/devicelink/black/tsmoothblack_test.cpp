/*
 * Checks smooth black, first the step that limits dark colours and then whole links.
 * NewSmoothBlack takes the parameters of a link and gives an object whose LimitDarkColour changes
 * a Lab colour in place, lifting what is darker than the destination can print and taking chroma
 * from it. Colours have to stay where the destination is dark enough. The later tests run CMYK
 * samples through pipelines with and without smoothing, to see that black grows evenly and that
 * nothing else suffers.
 */
#include "devicelink/black/tsmoothblack.h"

#include <gmock/gmock.h>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/link_pipeline.h"
#include "devicelink/tproc_link_par.h"
#include "library/tlibrary.h"
#include "measured/press_of_charts.h"
#include "process/tprocfac.h"
#include "support/charts.h"
#include "support/sample_library.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;

struct SmoothBlack : testing::Test {
  // Gives a copy, so that a test can change its parameters before it makes anything from them.
  TProcLinkPar Link(std::string_view source, std::string_view destination,
                    std::shared_ptr<const TProcLinkGCRPar> set) const {
    const auto processes = library->GetProcFac();
    return *TProcLinkPar::Make("dorvu", processes->MakeProc(source), processes->MakeProc(destination),
                               {.useB2A = false, .gcr = std::move(set)});
  }

  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  // Needs the handle, which therefore has to be declared before it.
  const std::shared_ptr<TLibrary> library = handle->Get();
  const std::shared_ptr<const TProcLinkGCRPar> smooth = TProcLinkGCRPar::NewDefault({.smoothBlack = true});
};

TEST_F(SmoothBlack, LiftsWhatTheDestinationCannotPrint) {
  const auto par = Link("ISOCoated_v2_eci.icc", "Uncoated press.icc", smooth);
  // Zeros are full plates, so this is the print of all four inks together.
  const std::array<double, 4> solid{};
  std::array<double, 3> darkest;
  ASSERT_EQ(par.destination->ToLab(solid, darkest, par.ToXYZ(TQor::RenderingIntent::Relative)), 0);
  const auto smoother = NewSmoothBlack(par);
  ASSERT_TRUE(smoother);
  // Chroma shrinks evenly from 20 above the darkest print down to it: 10 above leaves 0.6 + 0.4 *
  // 10 / 20 = 0.8. Darker colours land on the darkest print with 0.6, which turns 10 and -20 into
  // 6 and -12.
  const struct {
    double above, liftedTo, chroma;
  } cases[] = {{-5, 0, 0.6}, {0, 0, 0.6}, {10, 10, 0.8}, {20, 20, 1}, {50, 50, 1}};
  for (const auto& [above, liftedTo, chroma] : cases) {
    std::array<double, 3> lab{darkest[0] + above, 10, -20};
    smoother->LimitDarkColour(lab);
    EXPECT_THAT(lab, ElementsAre(DoubleNear(darkest[0] + liftedTo, 1e-9), DoubleNear(10 * chroma, 1e-9),
                                 DoubleNear(-20 * chroma, 1e-9)))
        << above;
  }

  // The other way round the destination prints darker than the source, so even L 5 stays exactly
  // as it is.
  std::array<double, 3> lab{5, 10, -20};
  NewSmoothBlack(Link("Uncoated press.icc", "ISOCoated_v2_eci.icc", smooth))->LimitDarkColour(lab);
  EXPECT_THAT(lab, ElementsAre(5, 10, -20));
}

TEST_F(SmoothBlack, LeavesColoursThatThePressPrints) {
  const Patches patches = FullGrid(4, {0, 33, 67, 100});
  const auto makePress = [&](const TCgats::Lists& lists) {
    const TCgats table(lists);
    return MakePressOfCharts(library, {.tables = {&table}}, nullptr, nullptr);
  };
  const auto source = Measure(Press(), patches);
  auto lighter = source;
  // So small a difference comes from measuring. It must not make the colour lose chroma as if the
  // press were a weaker one.
  for (auto& lab : lighter.lab) lab[0] += 0.01;
  const struct {
    const char* what;
    TCgats::Lists destination;
  } cases[] = {{"the same press, measured a little lighter", lighter},
               {"all inks together are lighter than three", Measure(Press("cmyk", {.mostInk = 3}), patches)}};
  for (const auto& [what, destination] : cases) {
    const auto par = TProcLinkPar::Make("dorvu", makePress(source), makePress(destination),
                                        {.useB2A = false, .gcr = smooth});
    std::array<double, 3> lab{20, 30, -45};
    NewSmoothBlack(*par)->LimitDarkColour(lab);
    EXPECT_THAT(lab, ElementsAre(20, DoubleNear(30, 1), DoubleNear(-45, 1))) << what;
  }
}

TEST_F(SmoothBlack, KeepsDarkColoursWhereTheAmountOfBlackIsKept) {
  auto par = Link("ISOCoated_v2_eci.icc", "Uncoated press.icc", smooth);
  // The same parameters serve twice, first with smooth black and then with the default set, so the
  // pipelines differ in nothing else.
  par.blackMap = TQor::BlackGeneration::SameAmount;
  const auto smoothed = LinkPipeline::Make(par);
  par.gcr = TProcLinkGCRPar::NewDefault();
  const auto nearest = LinkPipeline::Make(par);
  const std::array<double, 4> colours[] = {{0, 0, 1, 0.65}, {0, 0, 1, 1}, {1, 0, 0, 0.4}, {0, 0.2, 0.2, 0}};
  for (const auto& colour : colours) {
    std::array<double, 4> printed;
    double quality = 0, best = 0;
    ASSERT_EQ(smoothed->MakeSample()(colour, printed, &quality), 0);
    ASSERT_EQ(nearest->MakeSample()(colour, printed, &best), 0);
    // The printed inks may differ. What counts is that smoothing hardly changes the quality that
    // the sample reports.
    EXPECT_NEAR(quality, best, 0.1) << testing::PrintToString(colour);
  }
}

TEST_F(SmoothBlack, LeavesDarkColoursToUnifiedLinksWithPresets) {
  const auto preset = TGcrBlackGenerationVeltraPreset(library).MakeSet();
  for (const bool isUnified : {false, true}) {
    auto par = Link("ISOCoated_v2_eci.icc", "Sample press", preset);
    par.unified = isUnified;
    std::array<double, 3> lab{5, 10, -20};
    NewSmoothBlack(par)->LimitDarkColour(lab);
    // The colour stays only in the unified link; in the other one the preset limits it.
    EXPECT_EQ(lab == (std::array<double, 3>{5, 10, -20}), isUnified);

    par = Link("ISOCoated_v2_eci.icc", "Uncoated press.icc", preset);
    par.unified = isUnified;
    // For this destination a unified link with a preset gets no smoother at all, so callers have
    // to expect null.
    EXPECT_EQ(NewSmoothBlack(par) == nullptr, isUnified);
  }
}

TEST_F(SmoothBlack, RisesWithoutJumps) {
  const struct {
    const char* name;
    std::array<double, 4> end;
  } ramps[] = {{"black", {1, 1, 1, 0}},
               {"three inks", {0, 0, 0, 1}},
               {"all inks", {0, 0, 0, 0}},
               {"grey", {0.3, 0.35, 0.4, 0.1}}};
  // For a hundredth of the ramp.
  const auto mostGrowth = [&](const std::shared_ptr<const TProcLinkGCRPar>& set,
                              const std::array<double, 4>& end) {
    const auto pipeline = LinkPipeline::Make(Link("ISOCoated_v2_eci.icc", "Uncoated press.icc", set));
    const LinkSample sample = pipeline->MakeSample();
    double most = 0, last = 1;
    for (int step = 0; step <= 100; ++step) {
      std::array<double, 4> source, printed;
      // Runs from bare paper to the end of the ramp: halfway to 0.3 the value is 0.65.
      for (int ink = 0; ink < 4; ++ink) source[ink] = std::lerp(1.0, end[ink], step / 100.0);
      EXPECT_EQ(sample(source, printed, nullptr), 0);
      // Compares black with the step before and then stores it for the next one. The first step is
      // compared with 1, no black, so black on bare paper would count as a jump too.
      most = std::max(most, std::abs(printed[3] - std::exchange(last, printed[3])));
    }
    return most;
  };
  // An even ramp to full black grows by 0.01 a step, so this allows four and a half times as much.
  constexpr double kJump = 0.045;
  for (const auto& [name, end] : ramps) {
    const bool isBlackAlone = end[0] == 1;  // which stays so without it
    // Without smoothing the mixed ramps have to jump, which proves that they put it to the test.
    // Black alone is even in either case.
    EXPECT_EQ(mostGrowth(TProcLinkGCRPar::NewDefault(), end) < kJump, isBlackAlone) << name;
    EXPECT_LT(mostGrowth(smooth, end), kJump) << name;
  }
}

}  // namespace
