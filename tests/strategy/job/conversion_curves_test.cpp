/*
 * Checks the byte tables a strategy makes for the inks that go into a conversion and for the
 * channels that come out. MakeInputCurves joins the correction of spot tints, the dot gain and the
 * lift of light tints; MakeOutputCurves gives the tuning curves. Both return one table per entry
 * in the order asked, or an empty list where no table would change anything. If an input curve
 * can't be loaded, there is no value and the strategy holds the error.
 */
#include "strategy/job/conversion_curves.h"

#include <gmock/gmock.h>

#include "devicelink/table/table_sampling.h"
#include "devicelink/tproc_link_fac.h"
#include "platform/curves/mavel.h"
#include "strategy/strategies.h"

namespace {

using Tables = std::vector<ByteTable>;

const ByteTable kSame = MakeByteTable({});

class ConversionCurves : public testing::Test {
 protected:
  // "gain15" prints 65 percent for 50.
  static ByteTable Gain() {
    // Both branches meet at 50: 1.3 * 50 and 30 + 0.7 * 50 are 65. The second ends at 100 for 100,
    // so solids stay solid.
    return MakeByteTable([](double percent) { return percent < 50 ? 1.3 * percent : 30 + 0.7 * percent; });
  }

  std::shared_ptr<TProc> MakeThreeSpots() const {
    TProcFac::Inks spots;
    for (const char* name : {"Red", "Orange", "Green"})
      spots.inks.push_back(library_.Ink("ClassicColors", name));
    return library_.Get()->GetProcFac()->MakeProc(spots);
  }

  const StrategyLibrary library_;
  const std::shared_ptr<TColTransf> strategy_ = library_.New();
  const CurveInput cyan_{library_.Ink("process", "Cyan")}, green_{library_.Ink("ClassicColors", "Green")};
};

TEST_F(ConversionCurves, SimulateDotGainUnlessAnInkHasNone) {
  EXPECT_EQ(MakeInputCurves(*strategy_, std::array{cyan_, green_}), Tables());
  strategy_->SetDefaultDGC("gain15");
  // An empty curve name exempts this ink from the default. Its table is then kSame, as the list
  // needs one for each ink once another has a curve.
  ASSERT_EQ(strategy_->SetInkBasedDGC({"ClassicColors", "Green"}, ""), 0);
  EXPECT_EQ(MakeInputCurves(*strategy_, std::array{cyan_, green_}), (Tables{Gain(), kSame}));

  strategy_->SetDefaultDGC("missing");
  EXPECT_EQ(MakeInputCurves(*strategy_, std::array{cyan_}), std::nullopt);
  EXPECT_EQ(strategy_->GetError().text,
            "TColTransf::InitConvert : Dgc file missing could not be loaded for strategy ");
}

// Tables need no correction unless the library wants them to be small.
TEST_F(ConversionCurves, CorrectTheTintsOfSpotInksBeforeTheirDotGain) {
  ASSERT_TRUE(SaveFile(library_.copy.root / "w/cmn/qor.cfg", "[resolutions]\nfastpri4=4\n"));
  // Loaded before the link and the curves are made below; the asserts on optimized and linear then
  // make sure that there is something to correct.
  ASSERT_EQ(TQor_ReloadConfig(library_.handle), 0);
  CurveInput spot = green_, opaque = green_;
  spot.spotInk = green_.mapped;
  spot.channel = 2;
  spot.link =
      library_.Get()->GetProcLinkFac()->MakeProcLink("dorvu", MakeThreeSpots(), strategy_->LoadDstProc(), {});
  // In percent here, but as fractions for MakeSpotLinearizationCurve: 80 matches 0.8.
  opaque.opaqueSolid = {80, 0, 100, 0};
  const std::array inputs{spot, opaque, cyan_};
  const auto optimized = strategy_->MakeOptimizedInkCurve(*spot.spotInk, *spot.link, spot.channel),
             linear = strategy_->MakeSpotLinearizationCurve(std::array{0.8, 0.0, 1.0, 0.0});
  ASSERT_NE(optimized, kSame);
  ASSERT_NE(linear, kSame);

  EXPECT_EQ(MakeInputCurves(*strategy_, inputs), (Tables{*optimized, kSame, kSame}));
  strategy_->SetUseOptimizedDGC(false);
  EXPECT_EQ(MakeInputCurves(*strategy_, inputs), Tables());
  strategy_->SetLinearizeSpotColors(true);
  EXPECT_EQ(MakeInputCurves(*strategy_, inputs), (Tables{kSame, *linear, kSame}));
  strategy_->SetDefaultDGC("gain15");
  // The order in Join matters: the tint is corrected first, and the gain applies to the result.
  EXPECT_EQ(MakeInputCurves(*strategy_, inputs), (Tables{Gain(), Join(*linear, Gain()), Gain()}));
}

TEST_F(ConversionCurves, LiftTheLightestTints) {
  CurveInput lifted = cyan_;
  lifted.bump = {.cutoff = 0.9, .lightest = 0.8};
  const auto up = MakeInputCurves(*strategy_, std::array{lifted});
  ASSERT_TRUE(up);
  // Below 51 the expected values lie on asked / 2 + 25.5, cut to whole bytes: 25 gives 38 and 50
  // gives 50. Zero stays zero, so empty places get no ink, and from 51 on nothing changes.
  struct {
    int asked, printed;
  } const cases[] = {{0, 0}, {1, 26}, {25, 38}, {50, 50}, {51, 51}, {200, 200}, {255, 255}};
  for (const auto& [asked, printed] : cases) EXPECT_EQ(up->front()[asked], printed);
}

TEST_F(ConversionCurves, TuneTheChannelsThatHaveOne) {
  const std::array<TQor::InkInfo, 2> channels{{{"process", "Cyan"}, {"process", "Magenta"}}};
  EXPECT_EQ(MakeOutputCurves(*strategy_, channels), Tables());
  ASSERT_EQ(strategy_->SetTuningCurve(channels[1], "gain15"), 0);
  EXPECT_EQ(MakeOutputCurves(*strategy_, channels), (Tables{kSame, Gain()}));

  // What the curve desires is for those who ask for its compensation.
  const auto curve = MavelResourceOpen(library_.Get()->GetCurveFiles(), "gain15.dgc", false);
  ASSERT_EQ(MavelDGCSetReference(curve, "Wanted"), 0);
  EXPECT_EQ(MakeOutputCurves(*strategy_, channels), (Tables{kSame, Gain()}));
}

TEST_F(ConversionCurves, AreThoseThatTheirFilesHoldByNow) {
  const std::array channels{cyan_.mapped->GetInkInfo()};
  ASSERT_EQ(strategy_->SetInkBasedDGC(channels[0], "gain15"), 0);
  ASSERT_EQ(strategy_->SetTuningCurve(channels[0], "gain15"), 0);
  const auto getBoth = [&] {
    return std::array{MakeInputCurves(*strategy_, std::array{cyan_}).value(),
                      MakeOutputCurves(*strategy_, channels).value()};
  };
  EXPECT_THAT(getBoth(), testing::Each(Tables{Gain()}));
  const fs::path curves = library_.Get()->GetCurveRoot();
  // Overwrites the curve while the strategy is in use. The identity then yields empty lists, which
  // shows that the file was read again.
  ASSERT_TRUE(SaveFile(curves / "gain15.dgc", *ReadFile(curves / "identity.dgc")));
  EXPECT_THAT(getBoth(), testing::Each(Tables()));
}

}  // namespace
