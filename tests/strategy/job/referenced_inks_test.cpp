/*
 * Checks which inks a strategy refers to through its presses, mappings, modifications and other
 * settings. AnyReferencedInk hands them one by one to a visitor and tells whether it returned true
 * for one of them, and its second argument chooses how process inks are treated. GetReferencedInks
 * gives the same inks as a set without repeats. A strategy with an error that isn't a warning
 * names none.
 */
#include "strategy/job/referenced_inks.h"

#include "platform/text/reasons.h"
#include "strategy/strategies.h"

namespace {

using TQor::InkInfo;
using Names = std::vector<std::string>;

// The visitor returns false each time so that no ink ends the walk. Names come in the order of the
// visit, and an ink that several settings name comes several times.
Names Walk(TColTransf& strategy, WithProcessInks processInks) {
  Names names;
  AnyReferencedInk(strategy, processInks, [&](const InkInfo& ink) {
    names.push_back(ink.GetInkName());
    return false;
  });
  return names;
}

TEST(ReferencedInks, AreAllThatAStrategyNames) {
  const StrategyLibrary library;
  const auto strategy = library.New(kCoated, kSevenInks);
  const InkInfo brick("pms1000c", "Brick"), petrol("pms1000c", "Petrol"), sand("pms1000c", "Sand"),
      plum("pms1000c", "Plum"), moss("goec", "Moss"), orange("ClassicColors", "Orange");
  ASSERT_EQ(strategy->AddInkMapping({brick, petrol}) + strategy->AddInkMapping({sand, plum}), 0);
  // The target book doesn't exist on purpose. Listing the inks has to work without looking it up,
  // which the check for reasons further down confirms.
  ASSERT_EQ(strategy->AddInkBookMapping({.from = "ClassicColors", .to = "no such book"}), 0);
  ASSERT_EQ(strategy->SetInkModification({.ink = moss, .labOffsets = {{100, {1, 0, 0}}}}), 0);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = plum}, TQor::ColTransfInkOption::KeepInOutput), 0);
  ASSERT_EQ(strategy->SetTuningCurve(orange, ""), 0);
  ASSERT_EQ(strategy->SetOverruleSubstrateColor("goec", "Sand"), 0);

  // Discards reasons left by the setup, so that the later call sees just those that arise while
  // the inks are listed.
  TakeReasons();
  // The order follows the settings: the substrate, the four inks of the two mappings, the five of
  // the mapped book, then the modification, the added item and the tuning curve. The first Sand is
  // from goec and the second from pms1000c.
  const Names own{"Sand",   "Brick", "Sand",   "Petrol", "Plum", "Blue",  "Green",
                  "Orange", "Red",   "Violet", "Moss",   "Plum", "Orange"};
  EXPECT_EQ(Walk(*strategy, WithProcessInks::no), own);
  // The process inks of both presses come before all others, four of the source and then seven of
  // the target.
  Names all{"Cyan", "Magenta", "Yellow", "Black", "Cyan", "Magenta", "Yellow", "Black"};
  for (const char* ink : {"Orange", "Green", "Violet"}) all.push_back(ink);
  all.insert(all.end(), own.begin(), own.end());
  EXPECT_EQ(Walk(*strategy, WithProcessInks::yes), all);
  // Repeats count once here: 4 process inks, 5 of ClassicColors, 4 of pms1000c and 2 of goec make
  // 15. Orange, Green and Violet of the press are among those of ClassicColors.
  EXPECT_EQ(strategy->GetReferencedInks().size(), 4u + 5 + 4 + 2);
  EXPECT_EQ(TakeReasons(), "") << "nobody asked for the book";

  EXPECT_TRUE(
      AnyReferencedInk(*strategy, WithProcessInks::no, [&](const InkInfo& ink) { return ink == moss; }));
  // Moss was named by the modification alone, so it has to disappear with it.
  strategy->ClearInkModification();
  EXPECT_FALSE(strategy->GetReferencedInks().contains(moss));
}

TEST(ReferencedInks, CountByTheirColourWhereOthersPrintIt) {
  const StrategyLibrary library;
  const InkInfo orange("ClassicColors", "Orange"), cyan("process", "Cyan");
  using Option = TQor::ColTransfInkOption;
  // The inner function is called after add has returned, so it captures copies. A reference to the
  // default values would dangle by then.
  const auto add = [](const InkInfo& ink, Option option, const std::vector<double>& values = {}) {
    return [=](TColTransf& s) { return s.AdvItemAdd(-1, {.ink = ink, .values = values}, option); };
  };
  // counts tells whether the colour of Orange matters to the result. It does where other inks have
  // to reproduce it, and not where the ink is kept, left out or already an ink of the source.
  const struct {
    const char* what;
    const char* source;
    std::function<int(TColTransf&)> set;
    bool counts;
  } cases[] = {
      {"converted", kCoated, add(orange, Option::OutputProfile), true},
      {"searched for", kCoated, add(orange, Option::SmallestDeltaE), true},
      {"with told values", kCoated, add(orange, Option::CustomValues, std::vector(7, 0.5)), true},
      {"with a curve", kCoated, [&](auto& s) { return s.SetInkBasedDGC(orange, ""); }, true},
      {"kept", kCoated, add(orange, Option::KeepInOutput), false},
      {"left out", kCoated, add(orange, Option::DoNotProof), false},
      {"of the source", kSevenInks, add(orange, Option::OutputProfile), false},
      {"with a curve of the press", kCoated, [&](auto& s) { return s.SetTuningCurve(orange, ""); }, false}};
  for (const auto& [what, source, set, counts] : cases) {
    const auto strategy = library.New(source, kSevenInks);
    // Cyan gets a curve in each case too, but as a process ink it must not count, even where the
    // same kind of curve makes Orange count.
    ASSERT_EQ(set(*strategy) + strategy->SetInkBasedDGC(cyan, ""), 0) << what;
    for (const InkInfo& ink : {orange, cyan})
      EXPECT_EQ(AnyReferencedInk(*strategy, WithProcessInks::whoseColourCounts,
                                 [&](const InkInfo& named) { return named == ink; }),
                counts && ink == orange)
          << ink.GetInkName() << " " << what;
  }
}

TEST(ReferencedInks, AreUnknownOfStrategiesThatCannotBeUsed) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  // An error that isn't a warning empties the set. The warning that follows takes its place, and
  // the four process inks are there again, each once although source and press both have them.
  strategy->SetError("damaged", /*isWarning=*/false);
  EXPECT_TRUE(strategy->GetReferencedInks().empty());
  strategy->SetError("odd", /*isWarning=*/true);
  EXPECT_EQ(strategy->GetReferencedInks().size(), 4u);
}

}  // namespace
