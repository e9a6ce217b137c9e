/*
 * Measures the colours that strategies choose: ink values come from a strategy, a process turns
 * them back into Lab, and the distance to the Lab wanted has to stay under a small bound.
 * Conversions give one fraction for each ink, in which 1 is no ink and 0 is a solid, and results
 * in percent or bytes are brought to that form before they are measured. Settings go into a
 * strategy before the conversion that is to obey them.
 */
#include <chrono>
#include <cmath>
#include <numeric>

#include "platform/colour/labspace.h"
#include "strategies.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/job/opaque_solids.h"

namespace {

using Lab = std::array<double, 3>;
using TQor::ColTransfType;
using TQor::RenderingIntent;
using Clock = std::chrono::steady_clock;

constexpr const char* kBook = "pms1000c";

// Asks the process the strategy prints to for the Lab of the values. They may hold more entries
// than that process has inks, as with extra output inks, and first() drops the rest; fewer would
// break its precondition. EXPECT is used because ASSERT cannot stand in a function that returns a
// value.
Lab LabOf(TColTransf& strategy, std::span<const double> values, RenderingIntent intent) {
  const auto proc = strategy.LoadDstProc();
  Lab lab;
  EXPECT_EQ(proc->ToLab(values.first(proc->GetNrInks()), lab, {.intent = intent}), 0);
  return lab;
}

// The library gives the squared distance, so the root lets the tests state their bounds as plain
// Delta E: a square of 2.25 is a difference of 1.5.
double Difference(const Lab& a, const Lab& b) {
  return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, {}));
}

TEST(StrategyColours, AreThoseThatInksAreToHave) {
  const StrategyLibrary library;
  // The first intent is the one the strategy works with, the second the one its print is measured
  // by. They may differ: a relative proof with matched solids must agree in absolute colour, while
  // one without that match is measured relative.
  const struct {
    ColTransfType type;
    RenderingIntent intent, comparedBy;
    bool matchesSolids = false;
  } cases[] = {{ColTransfType::Classic, RenderingIntent::Relative, RenderingIntent::Relative},
               {ColTransfType::Proof, RenderingIntent::Relative, RenderingIntent::Absolute, true},
               {ColTransfType::Orlend, RenderingIntent::Relative, RenderingIntent::Absolute},
               {ColTransfType::Orlend, RenderingIntent::Absolute, RenderingIntent::Absolute},
               {ColTransfType::Digital, RenderingIntent::Relative, RenderingIntent::Absolute},
               {ColTransfType::Proof, RenderingIntent::Relative, RenderingIntent::Relative},
               {ColTransfType::Proof, RenderingIntent::Perceptual, RenderingIntent::Relative},
               {ColTransfType::Proof, RenderingIntent::Absolute, RenderingIntent::Absolute}};
  for (const auto& [type, intent, comparedBy, matchesSolids] : cases) {
    const auto strategy = library.New(kCoated, kSevenInks, type);
    strategy->SetRenderingIntent(intent);
    if (matchesSolids) strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
    for (const char* name : {"Brick", "Petrol", "Sand", "Plum", "Moss"}) {
      const InkHandle ink = library.Ink(kBook, name);
      const auto build = strategy->GenerateColorimetricConversion(ink);
      // The target comes from the strategy's own simulator with mappings applied, so this checks
      // the step from that Lab to ink values and not the Lab itself.
      const auto wanted = strategy->GetInkSimulator().GetReferenceLab(ink, TColTransf::Mappings::applied);
      ASSERT_TRUE(build && wanted) << name;
      EXPECT_LT(Difference(*wanted, LabOf(*strategy, build->values, comparedBy)), 1)
          << static_cast<int>(type) << ' ' << static_cast<int>(intent) << ' ' << name;
    }
  }
}

// Inks that look alike in daylight need not in the shop.
TEST(StrategyColours, AreMatchedInTheLightOfTheStrategy) {
  const StrategyLibrary library;
  const TIlluminant* const shop = library.Get()->GetIlluminant("CIE Illuminant A");
  const auto press = library.Get()->GetProcFac()->MakeProc("CMYKOGV_ClassicColors");
  for (const auto type :
       {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof})
    for (const bool isStable : {false, true}) {
      const auto strategy = library.New("Sample press", press->GetName(), type);
      strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
      ASSERT_EQ(strategy->SetIlluminantName(shop->GetName()), 0);
      for (const char* const name : {"Brick", "Moss", "Plum"}) {
        SCOPED_TRACE(std::to_string(static_cast<int>(type)) + " " + name + (isStable ? " stable" : ""));
        const InkHandle ink = library.Ink(kBook, name);
        const auto build = strategy->GenerateColorimetricConversion(
            ink, {}, isStable ? TColTransf::Stabilize::yes : TColTransf::Stabilize::no);
        // Target and print are both taken under the shop light. If either fell back to another
        // light, the Labs would differ by the change of light and not by the error of the build.
        const auto wanted = ink->GetLabValue(shop, nullptr, TInk::RelativeTo::light);
        Lab printed;
        ASSERT_TRUE(build && wanted);
        ASSERT_EQ(press->ToLab(build->values, printed, {.illuminant = shop}), 0);
        EXPECT_LT(Difference(*wanted, printed), 1);
      }
    }
}

// Inks print there what they look like in the other light.
TEST(StrategyColours, AreMatchedOnPressesThatAreKnownInOneLightAlone) {
  const StrategyLibrary library;
  const TIlluminant* const shop = library.Get()->GetIlluminant("CIE Illuminant A");
  const auto press = library.Get()->GetProcFac()->MakeProc(kCoated);
  const auto strategy = library.New(kCoated, kCoated, ColTransfType::Orlend);
  ASSERT_EQ(strategy->SetIlluminantName(shop->GetName()), 0);
  for (const char* const name : {"Moss", "Plum"}) {
    const InkHandle ink = library.Ink(kBook, name);
    const auto build = strategy->GenerateColorimetricConversion(ink);
    const auto wanted = ink->GetLabValue(shop, nullptr, TInk::RelativeTo::light);
    Lab printed;
    ASSERT_TRUE(build && wanted);
    // No light is passed, so the press answers for the one it is known in, and that is held
    // against the ink's Lab under the shop light. The bound is 3 here, wider than the 1 for the
    // press above.
    ASSERT_EQ(press->ToLab(build->values, printed, {}), 0);
    EXPECT_LT(Difference(*wanted, printed), 3) << name;
  }
}

// A drop/force rule for all inks, and the amounts that break it.
constexpr double kLeast = 15, kMost = 85;
// Turns the fraction back into ink percent and finds amounts the rule should have removed. 0.9 is
// 10 percent and 0.1 is 90, both unstable; 0.85 is 15 and stands, as do no ink (1) and a solid
// (0). The slack of 1e-6 keeps rounding at the borders from counting as a breach.
bool IsUnstable(double value) {
  const double percent = 100 * (1 - value);
  return (percent > 1e-6 && percent < kLeast - 1e-6) || (percent > kMost + 1e-6 && percent < 100 - 1e-6);
}

TEST(StrategyColours, AreStableWhereThatIsAskedFor) {
  StrategyLibrary library;
  constexpr int kSpots = 50;
  WriteBook(library.copy.root, "Spots", kSpots);
  // The book was written straight to disk, so the database has to read it before GetInks can find
  // it.
  ASSERT_EQ(library.Get()->ReloadInkDatabase(), 0);
  for (const char* press : {kUncoated, kSevenInks})
    for (const auto type : {ColTransfType::Digital, ColTransfType::Proof}) {
      const auto strategy = library.New(kCoated, press, type);
      strategy->SetRenderingIntent(RenderingIntent::Relative);
      TStabilizePar par(type);
      // Amounts under 15 percent are to be dropped to nothing and those over 85 raised to a solid,
      // the same limits that IsUnstable checks.
      par.dropForceRules = {{.ApplyDrop = true,
                             .DropPercentage = kLeast,
                             .ApplyForceSolid = true,
                             .ForceSolidPercentage = kMost}};
      strategy->SetStabilizePar(par);
      strategy->SetUseStabilizeColorBuilds(1);
      const auto inks = library.Get()->GetInkDatabase()->GetInks("Spots");
      ASSERT_EQ(inks.size(), std::size_t{kSpots});
      // The result is dropped. Without this call the first timed conversion would also pay for the
      // loading and could exceed its second.
      strategy->GenerateColorimetricConversion(inks[0]);  // reads processes and links
      int stabilized = 0;
      for (const InkHandle& ink : inks) {
        const auto start = Clock::now();
        const auto build = strategy->GenerateColorimetricConversion(ink);
        const std::chrono::duration<double> time = Clock::now() - start;
        ASSERT_TRUE(build);
        EXPECT_EQ(std::ranges::count_if(build->values, IsUnstable), 0)
            << testing::PrintToString(build->values);
        EXPECT_LT(time.count(), 1) << press << ' ' << ink->GetName();
        stabilized += build->isStabilized;
        // The same ink without stabilizing shows whether the flag is right: it must be set exactly
        // when the values differ from the plain ones.
        const auto plain = strategy->GenerateColorimetricConversion(ink, {}, TColTransf::Stabilize::no);
        EXPECT_EQ(build->isStabilized, plain->values != build->values);
      }
      // With no stabilized ink at all, the builds could have kept to the limits by chance and the
      // rule would be untested.
      EXPECT_GT(stabilized, 0) << press;
    }
}

// Cyan and yellow print such a green nearly as vivid, but much darker.
TEST(StrategyColours, AreProofedWithInksThatPrintThemAsLight) {
  const StrategyLibrary library;
  const auto proof = library.New(kCoated, "CMYKOGV_ClassicColors", ColTransfType::Proof);
  const InkHandle green = library.Ink("ClassicColors", "Green");
  // Lab relative to the paper goes with the relative intent given to LabOf below; a Lab relative
  // to the light would bring in the colour of the paper.
  const auto wanted = green->GetLabValue(nullptr, nullptr, TInk::RelativeTo::paper);
  const auto found = proof->GetUnifiedConversion(green);
  ASSERT_TRUE(wanted && found);
  EXPECT_LT(Difference(*wanted, LabOf(*proof, *found, RenderingIntent::Relative)), 1);
}

TEST(StrategyColours, KeepInksOfTheDestination) {
  const StrategyLibrary library;
  const auto strategy = library.New(kCoated, kSevenInks, ColTransfType::Orlend);
  const InkHandle orange = library.Ink("ClassicColors", "Orange");
  // Orange is the fifth ink of the press, so its own solid is 0 at index 4 and 1 elsewhere.
  const std::vector<double> pure{1, 1, 1, 1, 0, 1, 1};
  EXPECT_EQ(strategy->GenerateColorimetricConversion(orange)->values, pure);
  // Once orange is named here its channel has to stay empty and other inks must build the colour.
  // That the value at index 1 falls below 1 shows one of them being printed.
  strategy->SetInksForMC({orange->GetInkInfo()}, {}, {});
  const auto others = strategy->GenerateColorimetricConversion(orange);
  ASSERT_TRUE(others);
  EXPECT_EQ(others->values[4], 1) << "is left free";
  EXPECT_LT(others->values[1], 1);

  // An added ink gets an entry of its own: the seven of the press and one more make eight.
  strategy->AddExtraOutputInk({kBook, "Plum"}, 0);
  EXPECT_EQ(strategy->GenerateColorimetricConversion(orange)->values.size(), 8u);
}

TEST(StrategyColours, ComeFromTheProfile) {
  const StrategyLibrary library;
  const auto strategy = library.New(kCoated, kSevenInks);
  const InkHandle brick = library.Ink(kBook, "Brick");
  const auto values = strategy->OutputProfileConversion(*brick);
  ASSERT_TRUE(values);
  EXPECT_LT(Difference(*brick->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light),
                       LabOf(*strategy, *values, RenderingIntent::Absolute)),
            1.5);
  // Within what the strategy allows.
  const std::vector<bool> withoutBlack{true, true, true, false, true, true, true};
  // The flags follow the order of the inks. False at index 3 keeps that ink out, so its value
  // stays 1 while the others have to make up the same colour.
  const auto others = strategy->OutputProfileConversion(*brick, withoutBlack);
  ASSERT_TRUE(others);
  EXPECT_EQ(others->at(3), 1);
  EXPECT_LT(Difference(LabOf(*strategy, *values, RenderingIntent::Absolute),
                       LabOf(*strategy, *others, RenderingIntent::Absolute)),
            1.5);
  strategy->SetMaxCoverage(150);
  const auto less = strategy->OutputProfileConversion(*brick);
  ASSERT_TRUE(less);
  // Each value is one minus its ink, so seven of them add up to 7 less the coverage. A limit of
  // 150 percent means at least 5.5, and 0.001 is left for rounding.
  EXPECT_GT(std::accumulate(less->begin(), less->end(), 0.0), 7 - 1.501);
}

// The first four inks of the press print orange 27 off.
TEST(StrategyColours, TakeAnyInkOfAProfile) {
  const StrategyLibrary library;
  const InkHandle orange = library.Ink("ClassicColors", "Orange");
  const Lab wanted = *orange->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light);
  for (const auto type : {ColTransfType::Classic, ColTransfType::Digital}) {
    const auto strategy = library.New(kCoated, kSevenInks, type);
    strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
    const auto output = strategy->MakeOutputSpace(std::array{orange});
    // The first four inks miss the orange by 27, so a route can come within 5 only by using a
    // further ink of the press.
    for (const auto by : {OpaqueInkSource::By::smallestDeltaE, OpaqueInkSource::By::colorBuild,
                          OpaqueInkSource::By::outputProfile}) {
      auto values = FindOpaqueSolid(*strategy, {by, orange}, *output, {});
      ASSERT_TRUE(values);
      // FindOpaqueSolid counts in percent of ink: 100 becomes 0, 25 becomes 0.75 and 0 becomes 1.
      for (double& value : *values) value = 1 - value / 100;
      EXPECT_LT(Difference(wanted, LabOf(*strategy, *values, RenderingIntent::Absolute)), 5)
          << static_cast<int>(type) << ' ' << static_cast<int>(by);
    }
  }
}

// They print orange 27 off.
TEST(StrategyColours, KeepToFourInksWithinTheTolerance) {
  const StrategyLibrary library;
  for (const auto type : {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital})
    for (const double tolerance : {5.0, 50.0}) {
      const auto strategy = library.New(kCoated, "CMYKOGV_ClassicColors", type);
      strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
      strategy->SetCMYKPolicyForSpecialInks(TQor::CmykPolicy::WithinTolerance, tolerance);
      const auto solid = strategy->ConvertInkSolid({"ClassicColors", "Orange"});
      ASSERT_TRUE(solid);
      // ConvertInkSolid gives bytes, where 0 is no ink. A miss of 27 is more than 5, so orange
      // must be printed, but less than 50, so then it must stay out. One comparison covers both
      // outcomes.
      EXPECT_EQ(solid->at(4) == 0, tolerance == 50) << static_cast<int>(type) << ' ' << tolerance;
    }
}

// Through the unified link of a proof, and by the process of others.
TEST(StrategyColours, AreFoundForALab) {
  const StrategyLibrary library;
  for (const auto type : {ColTransfType::Classic, ColTransfType::Proof}) {
    const auto strategy = library.New(kCoated, kUncoated, type);
    strategy->SetRenderingIntent(RenderingIntent::Relative);
    // Lab 100, 0, 0 can be reached because the relative intent takes the paper as white.
    for (const Lab& lab : {Lab{100, 0, 0}, Lab{70, 20, 30}, Lab{50, 0, 0}}) {
      const auto values = strategy->LabToDstValues(lab);
      ASSERT_TRUE(values);
      EXPECT_LT(Difference(lab, LabOf(*strategy, *values, RenderingIntent::Relative)), 1.5)
          << static_cast<int>(type) << testing::PrintToString(lab);
    }
  }
}

TEST(StrategyColours, AreProofedAsJobsAre) {
  const StrategyLibrary library;
  const InkHandle brick = library.Ink(kBook, "Brick"), orange = library.Ink("ClassicColors", "Orange");
  EXPECT_FALSE(library.New()->GetProofConversion(brick)) << "not a proof";
  // The orange was measured on the paper of the coated press.
  for (const char* source : {kCoated, kUncoated}) {
    const auto proof = library.New(source, kSevenInks, ColTransfType::Proof);
    for (const InkHandle& ink : {brick, orange}) {
      const auto values = proof->GetProofConversion(ink);
      const auto solid = proof->ConvertInkSolid(ink->GetInkInfo());
      ASSERT_TRUE(values && solid);
      std::vector<double> byJob;
      // Bytes count ink upwards and values count it downwards: 255 becomes 0, 51 becomes 0.8 and 0
      // becomes 1.
      for (const std::uint8_t byte : *solid) byJob.push_back(1 - byte / 255.0);
      EXPECT_LT(Difference(LabOf(*proof, *values, RenderingIntent::Absolute),
                           LabOf(*proof, byJob, RenderingIntent::Absolute)),
                1.5)
          << source << ' ' << ink->GetName() << testing::PrintToString(*values)
          << testing::PrintToString(byJob);
    }
  }

  const auto proof = library.New(kCoated, "crom_offs", ColTransfType::Proof);
  // With matched solids the amounts of each ink must agree, where the loop above compared only
  // colours. The 0.01 allowed is about two and a half steps of a byte.
  proof->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
  const TQor::InkInfo moss(kBook, "Moss");
  const auto values = proof->GetProofConversion(library.Ink(kBook, "Moss"));
  const auto solid = proof->ConvertInkSolid(moss);
  ASSERT_TRUE(values && solid);
  for (std::size_t ink = 0; ink < solid->size(); ++ink)
    EXPECT_NEAR(1 - (*values)[ink], (*solid)[ink] / 255.0, 0.01) << "matched solid, ink " << ink;
}

TEST(StrategyColours, LeavePreparedJobsAlone) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  const TQor::InkInfo brick(kBook, "Brick");
  EXPECT_FALSE(strategy->ConvertInkSolid({kBook, "no such ink"}));
  const auto solid = strategy->ConvertInkSolid(brick);
  ASSERT_TRUE(solid);
  ASSERT_EQ(strategy->InitConvert({.inks = {library.Ink(kBook, "Brick")}}), 0);
  // Asking for a single solid in the middle of a job must give the same answer as before it and
  // leave the job usable, which the pixel converted next shows.
  EXPECT_EQ(strategy->ConvertInkSolid(brick), solid);
  const std::uint8_t full = 255;
  // One pixel of one input ink goes in and a byte for each output ink comes out, so the buffer
  // takes its length from the solid.
  std::vector<std::uint8_t> byJob(solid->size());
  EXPECT_EQ(strategy->ConvertAligned(&full, byJob.data(), 1), 0);
  EXPECT_EQ(byJob, *solid);
}

}  // namespace
