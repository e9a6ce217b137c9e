/*
 * Checks the curves a strategy keeps for single inks and for all inks: how setters add, replace
 * and refuse them, which names count as in use, and which curves are reported as unreadable. The
 * setters return 0 or -1, and the text of a failure is then found both in the messages and in the
 * strategy's error.
 */
#include <gmock/gmock.h>

#include "platform/text/messages.h"
#include "strategy/strategies.h"
#include "support/library_tree.h"

using testing::ElementsAre;
using TQor::InkInfo;

namespace {

const InkInfo kCyan("process", "Cyan"), kBrick("pms1000c", "Brick");

}  // namespace

TEST(StrategyCurves, AreKeptForEachInk) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  const struct {
    const char* name;
    int (TColTransf::*set)(const InkInfo& ink, std::string_view curve);
    // A reference into the live settings, so the checks see what each setter call has changed
    // without asking for the settings again.
    const std::vector<InkCurve>& curves;
    const char* failure;
  } cases[] = {
      {"dot gain", &TColTransf::SetInkBasedDGC, strategy->GetSettings().inkBasedDgcs,
       "TColTransf::SetInkBasedDGC : Cannot create Ink Based DGC"},
      {"tuning", &TColTransf::SetTuningCurve, strategy->GetSettings().tuningCurves,
       "TColTransf::SetTuningCurve : Cannot create Tuning Curve"},
  };
  for (const auto& [name, set, curves, failure] : cases) {
    const auto put = [&](const InkInfo& ink, const char* curve) { return (*strategy.*set)(ink, curve); };
    EXPECT_TRUE(curves.empty()) << name;
    ASSERT_EQ(put(kCyan, "identity"), 0) << name;
    ASSERT_EQ(put(kBrick, ""), 0) << name;
    // Book and ink names match whatever their case, so this replaces the first entry in its place
    // and the size stays at 2. The empty curve set before it is kept as an entry too.
    ASSERT_EQ(put({"Process", "CYAN"}, "gain15"), 0) << name;
    ASSERT_EQ(curves.size(), 2u) << name;
    EXPECT_EQ(curves[0].curve, "gain15") << name;
    EXPECT_EQ(curves[1].curve, "") << name;

    // A curve that cannot be found is refused before anything is stored, so the entry keeps its
    // former value.
    EXPECT_EQ(put(kBrick, "gone"), -1) << name;
    EXPECT_EQ(TakeMessages().back().text, failure);
    EXPECT_THAT(strategy->GetError().text, testing::HasSubstr("There is no dot-gain curve \"gone\""));
    EXPECT_EQ(curves[1].curve, "") << name;
  }
  EXPECT_EQ(strategy->SetInkBasedDGC({"process", ""}, "gain15"), -1);
  EXPECT_EQ(TakeMessages().back().text, "TColTransf::SetInkBasedDGC: Invalid parametes given");
  EXPECT_TRUE(strategy->UsesDotGainSimulation());
  // Clears the dot gain curves alone; both tuning curves must still be there.
  strategy->ClearInkBasedDGCs();
  EXPECT_FALSE(strategy->UsesDotGainSimulation());
  EXPECT_EQ(strategy->GetSettings().tuningCurves.size(), 2u);
}

TEST(StrategyCurves, AreInUseUnderTheirFileNames) {
  const StrategyLibrary library;
  const auto unused = library.New();
  EXPECT_FALSE(unused->UsesDGC("gain15.dgc"));
  EXPECT_FALSE(unused->UsesDGC(""));
  // Gives each case a strategy of its own, so that a match can only come from the one curve set on
  // it.
  const auto use = [&](auto set) {
    const auto strategy = library.New();
    set(*strategy);
    return strategy;
  };
  const struct {
    const char* how;
    std::shared_ptr<TColTransf> strategy;
  } cases[] = {
      {"for all inks", use([](TColTransf& s) { s.SetDefaultDGC("gain15.dgc"); })},
      {"for all inks, by its bare name", use([](TColTransf& s) { s.SetDefaultDGC("gain15"); })},
      {"for an ink", use([](TColTransf& s) { s.SetInkBasedDGC(kCyan, "gain15"); })},
      {"for an ink, by its whole name", use([](TColTransf& s) { s.SetInkBasedDGC(kCyan, "gain15.dgc"); })},
      {"for a printed ink", use([](TColTransf& s) { s.SetTuningCurve(kCyan, "gain15"); })},
  };
  for (const auto& [how, strategy] : cases) {
    EXPECT_TRUE(strategy->UsesDGC("GAIN15.dgc")) << how;
    EXPECT_FALSE(strategy->UsesDGC("identity.dgc")) << how;
  }
}

TEST(StrategyCurves, ThatCannotBeReadAreTold) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  EXPECT_THAT(*strategy->GetMissingDGCs(), ElementsAre());
  strategy->SetDefaultDGC("gain15.dgc");
  ASSERT_EQ(strategy->SetInkBasedDGC(kCyan, "identity"), 0);
  ASSERT_EQ(strategy->SetInkBasedDGC(kBrick, ""), 0);
  EXPECT_THAT(*strategy->GetMissingDGCs(), ElementsAre());
  // The file is spoilt after the curve was accepted, so the answer has to come from reading the
  // file now and not from what the setter found. The empty curve of the other ink is never
  // reported as missing.
  SaveFile(library.Get()->GetCurvePath("identity", "dgc"), "{");
  EXPECT_THAT(*strategy->GetMissingDGCs(), ElementsAre("identity"));
  strategy->SetDefaultDGC("gone");
  EXPECT_THAT(*strategy->GetMissingDGCs(), ElementsAre("gone", "identity"));
}

TEST(StrategyCurves, OfALibraryWithoutCurvesAreAnError) {
  const LibraryTree tree;
  const auto opened = tree.Open();
  TColTransf strategy(opened->Get(), TQor::ColTransfType::Classic);
  strategy.SetDefaultDGC("gain15");
  // No list at all is the sign of an error, unlike the empty list above, which means that nothing
  // is missing.
  EXPECT_FALSE(strategy.GetMissingDGCs());
  EXPECT_EQ(strategy.GetError().text,
            "TColTransf::GetMissingDGCs : The default Dot Gain Simulation Curve referenced by the strategy "
            "could not be loaded.");
}
