/*
 * Checks how a set of readings is recognised as not being the print of its chart. Judge prints a
 * chart on a simulated press, lets a function exchange the readings, records them and has the
 * corrector refine the pairs together; the tests look at the fault and the slips it returns.
 * Presses that merely differ from the profile must pass, while turned, shifted or foreign readings
 * must be refused. The last test puts the same kind of question to the paper white alone.
 */
#include <gmock/gmock.h>

#include <functional>
#include <numeric>

#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "refinement/pair_corrector.h"
#include "support/charts.h"
#include "support/measuring.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::IsEmpty;
// The patch that is measured in the place of each.
using Reading = std::function<std::size_t(std::size_t patch, std::size_t count)>;

class MeasuredSheets : public testing::Test {
 protected:
  // Printed by one press, and expected from the profile of coated paper.
  JudgedPatches Judge(const Patches& chart, const Press& press, const Reading& read = {}) const {
    // Works in two passes: the sheet must be complete before anything is recorded, because a patch
    // may be given the reading of one that comes later.
    MeasuredPrint print(press, Scatter::usual);
    std::vector<TRefinementPair> pairs;
    std::vector<LabColour> sheet;
    for (const auto& patch : chart) {
      std::vector<double> device;
      for (const double percent : patch) device.push_back(1 - percent / 100);
      sheet.push_back(print.Measure(device));
      // The target comes from the profile and the reading from the press, so the corrector sees
      // the full distance between the two.
      const LabColour target = corrector_->Predict(device).value();
      const auto bytes = InkBytes(device);
      pairs.emplace_back(bytes, bytes, target, RefinementRound{.device = device, .aim = target});
    }
    // Without a function each patch keeps its own reading. The remainder lets functions run past
    // the end: one late, the last patch gets the first reading.
    for (std::size_t i = 0; i < pairs.size(); ++i)
      corrector_->Record(pairs[i], sheet[read ? read(i, sheet.size()) % sheet.size() : i]);
    return corrector_->RefineTogether(pairs, 0);
  }

  // Has to be declared before the corrector, since members are initialised in this order and the
  // corrector takes its process from here.
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());

 private:
  const std::unique_ptr<const PairCorrector> corrector_ =
      PairCorrector::Make({.process = opened_->Get()->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc")});
};

TEST_F(MeasuredSheets, MayHoldColoursThatAreMuchAlike) {
  // The amounts differ by 4 percent at most, or not at all, so an exchange of readings would
  // hardly show. Such a chart tells little about its order, and that must not count as a fault.
  const Press today("cmyk", {.gain = 0.2});
  EXPECT_THAT(Judge(FullGrid(4, {40, 42, 44}), today).fault, IsEmpty());
  EXPECT_THAT(Judge(Patches(30, {40, 40, 40, 0}), today).fault, IsEmpty());
}

TEST_F(MeasuredSheets, MayHoldTheDarkHalfOfABadPrint) {
  // Keeps the patches with 67 or 100 percent of black. On top of that the press is thin, so
  // contrast is low and the targets are far off.
  Patches dark;
  for (const auto& patch : FullGrid(4, {0, 33, 67, 100}))
    if (patch[3] > 50) dark.push_back(patch);
  EXPECT_THAT(Judge(dark, Press("cmyk", {.gain = 0.25, .density = 0.7})).fault, IsEmpty());
}

// However far a press is from its profile: that is what refinements are for.
TEST_F(MeasuredSheets, AreRefusedWhenTheyCannotBeThePrint) {
  const Press today("cmyk", {.gain = 0.15, .density = 1.05}),
      newsprint("cmyk", {.gain = 0.2, .paper = 0.6, .density = 0.6});
  const Reading turned = [](auto i, auto count) { return count - 1 - i; };
  // An empty matcher stands for a sheet that must be accepted. The others name a part of the
  // message, since it has to tell the user what went wrong.
  const struct {
    const char* what;
    Press press;
    // In the strip read twice, the first 25 of 150 patches get the readings of 75 to 99. For
    // another order, 7919 has no factor in common with 150, so each reading is still used once,
    // merely elsewhere.
    Reading read;
    testing::Matcher<std::string> told;
  } cases[] = {
      {"thinner", Press("cmyk", {.gain = 0.12, .density = 0.85}), {}, IsEmpty()},
      {"20 points more gain", Press("cmyk", {.gain = 0.24, .density = 1.2}), {}, IsEmpty()},
      {"another black", Press("cmyw", {.gain = 0.15, .density = 1.1}), {}, IsEmpty()},
      {"newsprint", newsprint, {}, IsEmpty()},
      {"much ink loses colour", Press("cmyk", {.gain = 0.15, .mostInk = 2.5}), {}, IsEmpty()},
      {"other inks", Press("rgvk", {.gain = 0.12}), {}, HasSubstr("another chart or press")},
      {"turned", today, turned, HasSubstr("other end")},
      {"newsprint, turned", newsprint, turned, HasSubstr("other end")},
      {"a strip read twice", today, [](auto i, auto count) { return i < count / 6 ? i + count / 2 : i; },
       HasSubstr("misread")},
      {"one late", today, [](auto i, auto) { return i + 1; }, HasSubstr("another chart")},
      {"another order", today, [](auto i, auto) { return i * 7919; }, HasSubstr("another chart")},
  };
  // The charts differ in size and in how regular they are, and each case has to come out alike on
  // them.
  for (const Patches& chart :
       {ScatteredChart("cmyk", 150), ScatteredChart("cmyk", 40), FullGrid(4, {0, 50, 100})})
    for (const auto& [what, press, read, told] : cases)
      EXPECT_THAT(Judge(chart, press, read).fault, told) << what << " of " << chart.size();
}

TEST_F(MeasuredSheets, MayHoldAFewMisreadPatches) {
  // Patches 20 and 58 get the readings of 95 and 133; 103 would get 178, which wraps round to 28.
  // Just these three must be listed, in rising order, and the sheet is still accepted.
  const std::vector<int> misread{20, 58, 103};
  const JudgedPatches judged = Judge(
      ScatteredChart("cmyk", 150), Press("cmyk", {.gain = 0.15}), [&](std::size_t i, std::size_t count) {
        return std::ranges::count(misread, static_cast<int>(i)) > 0 ? i + count / 2 : i;
      });
  EXPECT_THAT(judged.fault, IsEmpty());
  EXPECT_THAT(judged.slips, ElementsAreArray(misread));
}

TEST_F(MeasuredSheets, MayLieOnWhiterPaper) {
  const auto press = opened_->Get()->GetProcFac()->MakeProc("Uncoated press.icc");
  // Both are lighter than paper usually is. The film still has a tint of its own, while the other
  // is almost exactly 100, 0, 0, the white of readings taken relative to the paper.
  const LabColour film{98.5, 0, -1}, relative{99.8, 0.3, -0.2};
  EXPECT_THAT(TellOtherWhite(*press, White::ofLight, film), IsEmpty());
  EXPECT_THAT(TellOtherWhite(*press, White::ofLight, relative), HasSubstr("relative to the paper"));
}

}  // namespace
