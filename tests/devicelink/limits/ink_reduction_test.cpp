/*
 * Applies the reduction to single colours in bytes and checks how it trades grey for black under a
 * limit on the sum, with cyan barred or not. The inks are changed in place.
 */
#include "devicelink/limits/ink_reduction.h"

#include <gmock/gmock.h>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

using testing::ElementsAre;
using Inks = std::vector<int>;

TEST(InkReduction, PrintsNoInkThatIsBarred) {
  const auto library = TQor_Init(SampleLibrary().string())->Get();
  const auto press = library->GetProcFac()->MakeProc("Uncoated press.icc");
  const auto reduce = [&](const std::vector<bool>& mask, Inks inks, int most) {
    const auto par = TProcLinkPar::Make("dorvu", press, press,
                                        {.gcr = std::make_shared<TProcLinkGCRParClassic>(
                                             "60 % black", TProcLinkGCRParClassic::Values{.maxK = 0.4}),
                                         .inkMask = mask});
    EXPECT_TRUE(InkReduction(*par).Apply(inks, most));
    return inks;
  };
  const std::vector<bool> noCyan{false, true, true, true};
  // Black may reach 60 %, or 153. The 102 above that go to each of the other inks: 50 + 102 = 152.
  // A barred cyan stays at 0 below.
  EXPECT_THAT(reduce({}, {50, 50, 50, 255}, 1020), ElementsAre(152, 152, 152, 153)) << "grey for black";
  EXPECT_THAT(reduce(noCyan, {0, 50, 50, 255}, 1020), ElementsAre(0, 152, 152, 153));
  // Magenta and yellow alone are no grey that black could replace.
  EXPECT_THAT(reduce({}, {200, 200, 200, 0}, 400), ElementsAre(100, 100, 100, 100));
  // Above, 100 of grey gave way to 100 of black: 600 - 300 + 100 = 400. Here 400 shrinks evenly to
  // 300, so each ink keeps 150.
  EXPECT_THAT(reduce(noCyan, {0, 200, 200, 0}, 300), ElementsAre(0, 150, 150, 0));
}

// A trace of grey shows only where black leaves paper.
TEST(InkReduction, TracesOfGreyLeaveNearlySolidBlackAsItIs) {
  const auto library = TQor_Init(SampleLibrary().string())->Get();
  const auto press = library->GetProcFac()->MakeProc("Uncoated press.icc");
  const InkReduction reduction(*TProcLinkPar::Make("dorvu", press, press, {}));
  // The sums are 620 and 630, so both must lose ink to reach 560. The 10 of magenta complete a
  // grey, yet black at 240 leaves just 15 of paper and may gain 1 at most.
  Inks without{180, 0, 200, 240}, withTrace{180, 10, 200, 240};
  EXPECT_TRUE(reduction.Apply(without, 560));
  EXPECT_TRUE(reduction.Apply(withTrace, 560));
  EXPECT_EQ(without[3], 240);
  EXPECT_LE(withTrace[3], 241);
}

}  // namespace
