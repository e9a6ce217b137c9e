/*
 * Checks which engine version a strategy asks for after one change to a setting. Each row of the
 * table holds the version, the change and the strategy type; the loop makes a strategy from the
 * library, applies the change and compares the version it requires.
 */
#include "strategy/strategies.h"

namespace {

using TQor::ColTransfType;
using Policy = TQor::ColTransfDeviceLinkPolicy;

TEST(StrategyVersions, AreTheFirstBuildsThatKnowEverySetting) {
  const StrategyLibrary library;
  struct {
    int version;
    void (*change)(TColTransf&);
    // A row that names no type is tried as Classic. The type matters: one threshold setter yields
    // 18001 for Classic with 0.2 and 15000 for Proof with -1.
    ColTransfType type = ColTransfType::Classic;
  } cases[] = {
      {76, [](TColTransf&) {}},
      {77, [](TColTransf& s) { s.SetIlluminantName("CIE Illuminant D65"); }},
      {79, [](TColTransf& s) { s.SetProcLinkRefinementFile("Missing"); }},
      {711,
       [](TColTransf& s) {
         s.SetInkModification({{"goec", "Brick"}, {{50, {}}}, 0.5});
       }},
      {1201, [](TColTransf& s) { s.SetOverprintModel(TQor::OverprintModel::Generic); }},
      {1300,
       [](TColTransf& s) {
         s.AddInkBookMapping({"goec", "pms1000c"});
       }},
      {1301, [](TColTransf& s) { s.SetCleanColorsSettings(TCleanColorsSettings(3)); }},
      {16000, [](TColTransf& s) { s.SetLinearizeSpotColors(true); }},
      {18001, [](TColTransf& s) { s.SetMaxBackgroundDeltaEThreshold(0.2); }},
      {15000, [](TColTransf& s) { s.SetMaxBackgroundDeltaEThreshold(-1); }, ColTransfType::Proof},
      {17000, [](TColTransf& s) { s.SetDifferenceFunction(TQor::DifferenceFunction::CIE2000); },
       ColTransfType::Digital},
  };
  for (const auto& [version, change, type] : cases) {
    const auto strategy = library.New(kCoated, kUncoated, type);
    change(*strategy);
    EXPECT_EQ(strategy->GetRequiredEngineVersion(), version);
  }
}

}  // namespace
