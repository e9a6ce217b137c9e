/*
 * Tests the simulator that tells which colour a strategy aims at for an ink. A test gets a
 * strategy from the library of the fixture, sets it up and compares the answer of GetReferenceLab
 * with a colour that was found without the simulator or with that of a fresh strategy. Several
 * tests keep one simulator while they change its strategy, since answers must follow the present
 * settings and not remembered ones. Without a usable source or ink the answer is empty.
 */
#include "strategy/coltransf_ink_simulator.h"

#include "platform/colour/labspace.h"
#include "strategies.h"
#include "tqor/process.h"

namespace {

using Lab = TColTransfInkSimulator::Lab;
using Mappings = TColTransf::Mappings;
using TQor::ColTransfType;

constexpr const char* kBook = "pms1000c";

class InkSimulator : public testing::Test {
 protected:
  // The value is used without a check, so the ink has to be one that kBook has. The same holds for
  // InLight.
  Lab OnPaper(std::string_view ink) const {
    return *library.Ink(kBook, ink)->GetLabValue(nullptr, nullptr, TInk::RelativeTo::paper);
  }
  Lab InLight(std::string_view ink) const {
    return *library.Ink(kBook, ink)->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light);
  }
  // Compares squares, which saves a root: a limit of 0.1 becomes 0.01. Without a colour the ASSERT
  // returns before the optional is read.
  static void ExpectNear(const std::optional<Lab>& lab, const Lab& expected, double most, const char* what) {
    ASSERT_TRUE(lab) << what;
    EXPECT_LT(TLabSpace::CalcSquareDeltaEConvertedStatic(*lab, expected, {}), most * most)
        << what << ": " << testing::PrintToString(*lab) << " for " << testing::PrintToString(expected);
  }

  // Stays before brick, which is initialized from it.
  const StrategyLibrary library;
  const InkHandle brick = library.Ink(kBook, "Brick");
};

TEST_F(InkSimulator, FollowsWhatTheStrategyDoesToAnInk) {
  const auto strategy = library.New();
  // Kept through all changes below, so each answer also shows that the simulator noticed the last
  // of them.
  auto& simulator = strategy->GetInkSimulator();
  const auto expect = [&](const Lab& expected, const char* what, Mappings mappings = Mappings::applied) {
    ExpectNear(simulator.GetReferenceLab(brick, mappings), expected, 0.1, what);
  };
  expect(OnPaper("Brick"), "the ink itself");
  strategy->AddInkMapping({{kBook, "Brick"}, {kBook, "Petrol"}});
  expect(OnPaper("Petrol"), "a mapped ink");
  expect(OnPaper("Brick"), "without mappings", Mappings::ignored);
  // Otherwise Brick would still be answered with Petrol, and its own modification would not show.
  strategy->ClearInkMapping();

  // Adds 5 to the lightness at 100, so that an ink with an L of 40 should come back with about 45.
  strategy->SetInkModification({.ink = {kBook, "Brick"}, .labOffsets = {{100, {5, 0, 0}}}});
  const auto modified = simulator.GetReferenceLab(brick, Mappings::applied);
  ASSERT_TRUE(modified);
  EXPECT_NEAR((*modified)[0], OnPaper("Brick")[0] + 5, 0.5);
  // The modification is still set, but the colour expected now is the one without it.
  strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
  expect(InLight("Brick"), "the solid as it was measured");
}

// No process ink of the source can print such a blue, but the blue ink does.
TEST_F(InkSimulator, PrintsInksAsTheSourceDoes) {
  const TQor::InkInfo sand(kBook, "Sand");
  const InkHandle blue = library.Ink("ClassicColors", "Blue");
  const struct {
    const char* what;
    TQor::InkInfo substrate;
    double most;  // what lies under an ink is no paper that it can be measured on
  } cases[] = {{"on paper", {}, 0.5}, {"on a substrate", sand, 4}};
  for (const auto& [what, substrate, most] : cases)
    for (const ColTransfType type : {ColTransfType::Classic, ColTransfType::Proof}) {
      const auto strategy = library.New(kUncoated, kCoated, type);
      // With absolute colours the reference is held against a process that prints the blue ink on
      // the source's paper or on the substrate. The proof at the end keeps its default intent and
      // gets the colour relative to paper.
      strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
      ASSERT_EQ(strategy->SetOverruleSubstrateColor(substrate.GetBookName(), substrate.GetInkName()), 0);
      const auto press =
          TQor_ProcUnifiedNew(library.handle, {blue}, kUncoated, -1, "", nullptr,
                              library.Ink(kBook, substrate.GetInkName()), 0, TQor::OverprintModel::Classic);
      // Process values fall as the ink rises: 0 is full ink and 1 is none.
      const double solid = 0;
      Lab printed;
      ASSERT_EQ(TQor_ProcToLAB(press, false, &solid, printed.data(), nullptr, 1), 0);
      const auto reference = strategy->GetInkSimulator().GetReferenceLab(blue, Mappings::applied);
      ExpectNear(reference, printed, most, what);
    }

  // Beside the paper of the source they look as beside their own, also in proofs.
  const auto proof = library.New(kUncoated, kCoated, ColTransfType::Proof);
  ExpectNear(proof->GetInkSimulator().GetReferenceLab(brick, Mappings::applied), OnPaper("Brick"), 0.1,
             "a proof");
}

TEST_F(InkSimulator, AimsAtAdjustedTargets) {
  const auto strategy = library.New(kCoated, kUncoated, ColTransfType::Digital);
  const TQor::InkInfo petrol(kBook, "Petrol");
  // The item is the first in the list, so the calls below address it as 0.
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = petrol}, TQor::ColTransfInkOption::Default), 0);
  strategy->AddInkMapping({{kBook, "Brick"}, petrol});
  auto& simulator = strategy->GetInkSimulator();
  ExpectNear(simulator.GetReferenceLab(brick, Mappings::applied), InLight("Petrol"), 0.1, "before");
  const Lab target{40, 10, -20};
  // Gives the option as the number that AdvItemChange takes for this item.
  const int refined = strategy->AdvItemMapOption(0, TQor::ColTransfInkOption::RefinedOnThePress);
  // The target is set for Petrol while the question is about Brick. So the mapping has to be
  // followed first, and then the target of the ink that it leads to.
  ASSERT_EQ(strategy->AdvItemChange(0, {.ink = petrol, .adjustedTargetLab = target}, refined), 0);
  ExpectNear(simulator.GetReferenceLab(brick, Mappings::applied), target, 0.1, "mapped to it");
}

TEST_F(InkSimulator, ForgetsColoursWhenPapersCountAsAlikeInAnotherWay) {
  const InkHandle orange = library.Ink("ClassicColors", "Orange");
  const auto ask = [&](TColTransf& strategy) {
    // A missing colour becomes a default Lab. If all were missing they would be equal, and
    // EXPECT_NE at the end would fail.
    return strategy.GetInkSimulator().GetReferenceLab(orange, Mappings::applied).value_or(Lab());
  };
  const auto strategy = library.New(kUncoated, kCoated, ColTransfType::Proof);
  strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
  strategy->SetMaxBackgroundDeltaEThreshold(100);
  // Asked before the threshold changes, so that there is an earlier answer which the simulator
  // could keep by mistake.
  const Lab onOnePaper = ask(*strategy);
  // At 100 the papers of source and destination count as one, at 1 as two.
  strategy->SetMaxBackgroundDeltaEThreshold(1);
  const Lab onTwoPapers = ask(*strategy);
  const auto fresh = library.New(kUncoated, kCoated, ColTransfType::Proof);
  fresh->SetRenderingIntent(TQor::RenderingIntent::Absolute);
  fresh->SetMaxBackgroundDeltaEThreshold(1);
  // The fresh strategy never had the threshold of 100, so equal colours show that nothing of it is
  // left.
  EXPECT_EQ(onTwoPapers, ask(*fresh));
  EXPECT_NE(onTwoPapers, onOnePaper);
}

TEST_F(InkSimulator, TellsInksWithoutABookApart) {
  const auto strategy = library.New();
  // Both inks are made with the same text and differ in colour alone. If answers were remembered
  // by that text, the second ink would get 50, 20, 30.
  const auto inks = library.Get()->GetInkDatabase();
  for (const Lab& lab : {Lab{50, 20, 30}, Lab{60, -20, 10}})
    ExpectNear(
        strategy->GetInkSimulator().GetReferenceLab(inks->NewColorInk("lab", lab, 0), Mappings::applied), lab,
        0.1, "loose");
}

TEST_F(InkSimulator, NeedsASource) {
  const auto strategy = library.New();
  strategy->SetSrcDstProfiles("no such process", kCoated, {}, {}, {});
  EXPECT_FALSE(strategy->GetInkSimulator().GetReferenceLab(brick, Mappings::applied));
  // Here the source is as usual and the ink is null.
  EXPECT_FALSE(library.New()->GetInkSimulator().GetReferenceLab(nullptr, Mappings::applied));
}

}  // namespace
