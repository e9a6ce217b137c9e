#include <gtest/gtest.h>

#include "strategy/strategies.h"

using enum TQor::ColTransfNeedsConvert;

TEST(NeedsConvert, UnlessInksPassAsTheyAre) {
  const StrategyLibrary library;
  const InkHandle cyan = library.Ink("process", "Cyan"), black = library.Ink("process", "Black"),
                  brick = library.Ink("pms1000c", "Brick");
  const std::vector<InkHandle> process{cyan, black}, mixed{cyan, brick};
  const struct {
    const char* why;
    std::function<void(TColTransf&)> set;
    TQor::ColTransfNeedsConvert process, mixed;
    std::vector<bool> mask{};
  } cases[] = {
      {"process inks stay", [](TColTransf&) {}, None, Some},
      {"extra inks stay",
       [](TColTransf& s) {
         s.AddExtraOutputInk({"pms1000c", "Brick"});
       },
       None, None},
      {"the paper is printed", [](TColTransf& s) { s.SetRenderingIntent(TQor::RenderingIntent::Absolute); },
       All, All},
      {"another substrate", [](TColTransf& s) { s.SetOverruleSubstrateColor("pms1000c", "Sand"); }, All, All},
      {"an ink is mapped",
       [](TColTransf& s) {
         s.AddInkMapping({{"process", "Black"}, {"goec", "Plum"}});
       },
       Some, Some},
      {"a mapping leads nowhere",
       [](TColTransf& s) {
         s.AddInkMapping({{"process", "Black"}, {"goec", "Gone"}});
       },
       Some, Some},
      {"dot gain of all", [](TColTransf& s) { s.SetDefaultDGC("gain15"); }, All, All},
      {"dot gain of an ink",
       [](TColTransf& s) {
         s.SetInkBasedDGC({"process", "Cyan"}, "gain15");
       },
       Some, All},
      {"no dot gain of an ink",
       [](TColTransf& s) {
         s.SetInkBasedDGC({"process", "Cyan"}, "");
       },
       None, Some},
      {"a printed ink is tuned",
       [](TColTransf& s) {
         s.SetTuningCurve({"process", "Yellow"}, "gain15");
       },
       All, All},
      {"another ink is tuned",
       [](TColTransf& s) {
         s.SetTuningCurve({"goec", "Plum"}, "gain15");
       },
       None, Some},
      {"an ink is left free",
       [](TColTransf& s) {
         s.SetInksForMC({{"process", "Black"}}, {}, {});
       },
       Some, Some},
      {"there can be too much ink", [](TColTransf& s) { s.SetMaxCoverage(150); }, All, All},
      {"the job leaves an ink free", [](TColTransf&) {}, Some, All, {false, true, true, true}},
  };
  for (const auto& [why, set, ofProcess, ofMixed, mask] : cases) {
    const auto strategy = library.New(kCoated, kCoated);
    set(*strategy);
    EXPECT_EQ(strategy->NeedsConvert(process, mask), ofProcess) << why;
    EXPECT_EQ(strategy->NeedsConvert(mixed, mask), ofMixed) << why;
    EXPECT_EQ(strategy->NeedsConvert({}, mask),
              strategy->GetSettings().intent == TQor::RenderingIntent::Absolute ? All : None);
  }
  const auto other = library.New(kCoated, kUncoated);
  EXPECT_EQ(other->NeedsConvert(process, {}), All);
}

TEST(NeedsConvert, WhereASampleHasSuchAnInk) {
  const StrategyLibrary library;
  const auto strategy = library.New(kCoated, kCoated);
  const int spot[] = {0, 1}, process[] = {255, 0};
  EXPECT_FALSE(strategy->SampleNeedsConvert(spot)) << "without a job";
  const ConversionRequest job{.inks = {library.Ink("process", "Cyan"), library.Ink("pms1000c", "Brick")}};
  ASSERT_EQ(strategy->InitConvert(job), 0);
  EXPECT_TRUE(strategy->SampleNeedsConvert(spot));
  EXPECT_FALSE(strategy->SampleNeedsConvert(process));

  const auto limited = library.New(kCoated, kCoated);
  limited->SetMaxCoverage(150);
  ASSERT_EQ(limited->InitConvert({.inks = {library.Ink("process", "Cyan"), library.Ink("process", "Black")}}),
            0);
  const int both[] = {200, 255};
  EXPECT_TRUE(limited->SampleNeedsConvert(both)) << "more ink than may be";
  EXPECT_FALSE(limited->SampleNeedsConvert(process));

  strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
  EXPECT_FALSE(strategy->SampleNeedsConvert(process)) << "as the job began";
  ASSERT_EQ(strategy->InitConvert(job), 0);
  EXPECT_TRUE(strategy->SampleNeedsConvert(process));
}

TEST(InitGetUseCurves, TellsOfThoseOfTheJob) {
  const StrategyLibrary library;
  const ConversionRequest job{.inks = {library.Ink("process", "Cyan")}};
  const struct {
    const char* why;
    std::function<void(TColTransf&)> set;
    bool uses;
  } cases[] = {
      {"none", [](TColTransf&) {}, false},
      {"dot gain", [](TColTransf& s) { s.SetDefaultDGC("gain15"); }, true},
      {"tuning",
       [](TColTransf& s) {
         s.SetTuningCurve({"process", "Cyan"}, "gain15");
       },
       true},
      {"tuning of no ink here",
       [](TColTransf& s) {
         s.SetTuningCurve({"goec", "Moss"}, "gain15");
       },
       false},
  };
  for (const auto& [why, set, uses] : cases) {
    const auto strategy = library.New(kCoated, kCoated);
    set(*strategy);
    EXPECT_FALSE(strategy->InitGetUseCurves()) << why;
    ASSERT_EQ(strategy->InitConvert(job), 0) << why;
    EXPECT_EQ(strategy->InitGetUseCurves(), uses) << why;
  }
}
