/*
 * Takes an ink limit through all three steps on a simulated press, gets its content, and makes a
 * second limit from it that has to equal the first. Between the two the tests remove or damage
 * parts of the content, to see what is found again from the charts and what is refused. The
 * constructor must set the steps in order, because each chart is printed through what the steps
 * before it found.
 */
#include <gmock/gmock.h>

#include "inklimit/reference_charts.h"
#include "inklimit/tinklimit.h"
#include "printed_chart.h"
#include "support/sample_library.h"

// Ink limitations made again from what their files hold.

namespace {

using TQor::InkSet;

class StoredInkLimits : public testing::Test {
 protected:
  StoredInkLimits() {
    EXPECT_EQ(limit_->SetStep1fromCgats(Print(TInkLimit::Step::SingleInks)), 0);
    EXPECT_EQ(limit_->SetStep2fromCgats(Print(TInkLimit::Step::Tones), SolidBlack::asMeasured), 0);
    EXPECT_EQ(limit_->SetStep3fromCgats(Print(TInkLimit::Step::TotalInk), 0), 0);
  }

  // Through what the steps before have found.
  TCgats Print(TInkLimit::Step step) {
    const auto chart = limit_->GetDevCoord(step, 0, TInkLimit::ChartFor::instrument).at(0);
    Patches patches, printed;
    for (int row = 0; row < chart->GetNrSamples(); ++row) {
      const auto amounts = chart->GetCoordinates(row);
      // The asked amounts stay in patches, and `patch` refers to their copy in printed. Converting
      // it in place therefore changes only what goes to the press.
      auto& patch = printed.emplace_back(patches.emplace_back(amounts.begin(), amounts.end()));
      limit_->ConvertSample(patch.data(), {0, 100}, patch.data(), {0, 100}, -1);
    }
    TCgats::Lists sheet = Measure(press_, printed, {.scatter = Scatter::usual});
    // Puts the asked amounts back, as the limit has to relate the colours to them and not to the
    // converted ones.
    sheet.device = patches;
    return TCgats(sheet);
  }

  std::shared_ptr<TInkLimit> Restore(const InkLimitContent& content) const {
    return TInkLimit::Make(library_->Get(), content, "a file");
  }

  const std::shared_ptr<TQorLibrary> library_ = TQor_Init(SampleLibrary().string());
  const Press press_{"cmyk", {.gain = 0.15, .mostOfInk = {{'c', 0.85}}, .mostInk = 3.2}};
  // Declared after library_, which it needs: members are made in the order of their declaration,
  // and all of them before the body of the constructor sets the steps.
  const std::shared_ptr<TInkLimit> limit_ = TInkLimit::Make(library_->Get(), InkSet::CMYK);
};

TEST_F(StoredInkLimits, AreTheSameAsBefore) {
  limit_->SetReferenceProfile("Offset");
  EXPECT_EQ(limit_->SetValueForWhite(80), 0);
  auto content = limit_->GetContent();
  content.values.reach.reset();  // no file has it
  const auto restored = Restore(content);
  ASSERT_TRUE(restored);
  EXPECT_TRUE(restored->Equals(*limit_));
  EXPECT_EQ(restored->GetValues(), limit_->GetValues());
  // The reach was taken out of the content above, so it can only have been found again from the
  // charts.
  EXPECT_TRUE(restored->GetValues().reach);

  // One percent less white is enough to make them differ, which shows that Equals looks at it.
  EXPECT_EQ(restored->SetValueForWhite(79), 0);
  EXPECT_FALSE(restored->Equals(*limit_));
}

TEST_F(StoredInkLimits, AreFoundAgainFromTheirChartsAlone) {
  auto content = limit_->GetContent();
  // Leaves nothing but the charts to go by. The limits must come out equal, so this test sets no
  // white of its own, which no chart could tell.
  content.values = {};
  const auto restored = Restore(content);
  ASSERT_TRUE(restored);
  EXPECT_TRUE(restored->Equals(*limit_));
}

TEST_F(StoredInkLimits, HoldOnlyWhatIsInUse) {
  // The results of the later steps must not come along in the content, or the restored limit would
  // stand at a later step.
  EXPECT_EQ(limit_->Revert(TInkLimit::Step::SingleInks), 0);
  const auto restored = Restore(limit_->GetContent());
  ASSERT_TRUE(restored);
  EXPECT_EQ(restored->GetCurrentStep(), TInkLimit::Step::SingleInks);
  EXPECT_TRUE(restored->Equals(*limit_));
}

TEST_F(StoredInkLimits, MayHaveNoStepYet) {
  InkLimitContent content;
  content.values.white = 0.8;
  content.values.version = 2;
  const auto restored = Restore(content);
  ASSERT_TRUE(restored);
  EXPECT_EQ(restored->GetCurrentStep(), TInkLimit::Step::None);
  // The stored version 2 isn't kept, and white is stored as a share but given out in percent: 0.8
  // becomes 80.
  EXPECT_EQ(restored->GetVersionNumber(), 4);
  EXPECT_EQ(restored->GetValueForWhite(), 80);
}

TEST_F(StoredInkLimits, OutOfRangeAreRefused) {
  const struct {
    const char* what;
    void (*damage)(InkLimitContent&);
  } cases[] = {{"an unknown ink set", [](InkLimitContent& c) { c.values.inkSet = InkSet(99); }},
               {"a limit too many", [](InkLimitContent& c) { c.values.singleLimits.push_back(1); }},
               {"more than all of an ink", [](InkLimitContent& c) { c.values.singleLimits[0] = 1.1; }},
               {"curves of different lengths", [](InkLimitContent& c) { c.values.curves[1].pop_back(); }},
               {"a total below one ink", [](InkLimitContent& c) { c.values.total = 20; }},
               {"more than all white", [](InkLimitContent& c) { c.values.white = 2; }},
               {"a chart without ramps", [](InkLimitContent& c) {
                  // Without the stored limits they have to be found from the chart, and there an
                  // overprint chart now takes the place of the ramps.
                  c.values.singleLimits.clear();
                  c.charts.singleInks = c.charts.overprints[0];
                }}};
  for (const auto& [what, damage] : cases) {
    // Fresh content for each case, so that the damage of one doesn't get the next refused.
    auto content = limit_->GetContent();
    damage(content);
    EXPECT_FALSE(Restore(content)) << what;
  }
}

}  // namespace
