/*
 * Checks how a sheet is judged when some of its patches were misread: whether it is refused with a
 * fault, or accepted with a list of slips. Each test measures a chart on a simulated press with
 * the usual scatter, spoils the Lab values while the device values stay, and passes both to
 * JudgeSheet. Right sheets from difficult boards and presses are tested too, as they must not be
 * refused.
 */
#include "cgats/judged_sheet.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <random>

#include "platform/colour/tcgats.h"
#include "support/charts.h"

namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using Labs = std::vector<std::vector<double>>;

// Row 1 is the first paper, and each ink has 11.
Patches MakeRamps() {
  // Each new patch starts without ink and gets one amount. Counted from 1, the row is 11 times the
  // ink plus a tenth of the percentage plus 1, so 50 percent of magenta is row 17. Rows 1, 12, 23
  // and 34 are paper.
  Patches ramps;
  for (int ink = 0; ink < 4; ++ink)
    for (int percent = 0; percent <= 100; percent += 10) ramps.emplace_back(4)[ink] = percent;
  return ramps;
}

TEST(JudgedSheets, TellWhatWasMisreadInRamps) {
  const Press usual("cmyk", {.gain = 0.15});
  const Press losing("cmyk", {.gain = 0.1, .mostOfInk = {{'c', 0.7}, {'k', 0.85}}});
  const Press brownBoard("cmyk", {.gain = 0.15, .paper = 0.8, .brown = 0.7});
  // These count rows from 1 and include the last, like the layout of the ramps, but slips count
  // from 0: paper copied to row 17 is slip 16.
  const auto reverse = [](int first, int last) {
    return [=](Labs& sheet) { std::reverse(sheet.begin() + first - 1, sheet.begin() + last); };
  };
  const auto copy = [](int from, int to, int count) {
    // Reads from a copy of the sheet, so ranges that overlap can't pick up values that were just
    // written.
    return [=](Labs& sheet) { std::copy_n(Labs(sheet).begin() + from - 1, count, sheet.begin() + to - 1); };
  };
  // A tint that is read as its neighbour on the ramp, such as 80 percent for 70, is neither a
  // fault nor a slip. Longer runs in the wrong place are faults.
  const struct {
    const char* what;
    const Press& press;
    std::function<void(Labs&)> misread;
    testing::Matcher<std::string> fault;
    std::vector<int> slips{};
  } cases[] = {
      {"right", usual, [](Labs&) {}, IsEmpty()},
      {"right, and inks that lose colour again", losing, [](Labs&) {}, IsEmpty()},
      {"right, on brown board", brownBoard, [](Labs&) {}, IsEmpty()},
      {"a patch", usual, copy(1, 17, 1), IsEmpty(), {16}},
      {"a tint as the one behind", usual, copy(20, 19, 1), IsEmpty()},
      {"a tint as the one before", usual, copy(41, 42, 1), IsEmpty()},
      {"a solid as the tint before", usual, copy(32, 33, 1), IsEmpty()},
      {"a tint as the solid behind", usual, copy(33, 32, 1), IsEmpty()},
      {"the end of black backwards", usual, reverse(38, 44), HasSubstr("misread")},
      {"the end of cyan and a paper backwards", usual, reverse(9, 12), HasSubstr("misread")},
      {"the end of black as its tints before", usual, copy(36, 41, 4), HasSubstr("misread")},
      {"yellow for magenta", usual, copy(24, 13, 4), HasSubstr("misread")},
      {"yellow backwards", usual, reverse(23, 33), HasSubstr("misread")},
      {"turned", usual, reverse(1, 44), HasSubstr("other end")},
  };
  for (const auto& [what, press, misread, fault, slips] : cases)
    for (unsigned seed = 1; seed <= 5; ++seed) {
      SCOPED_TRACE(what);
      auto sheet = Measure(press, MakeRamps(), {.scatter = Scatter::usual, .seed = seed});
      misread(sheet.lab);
      const JudgedSheet judged = JudgeSheet(TCgats(sheet));
      EXPECT_THAT(judged.fault, fault);
      EXPECT_EQ(judged.chart != nullptr, judged.fault.empty());
      EXPECT_EQ(judged.slips, slips);
    }
}

TEST(JudgedSheets, LeaveOutOnlyMisreadPatchesOfCoarseCharts) {
  const auto right =
      Measure(Press("cmyk", {.gain = 0.15}), FullGrid(4, {0, 50, 100}), {.scatter = Scatter::usual});
  for (int row = 1; row < std::ssize(right.lab); ++row) {
    auto sheet = right;
    // Takes the colour from 40 rows further on and wraps around at the end: of 81 rows, row 50
    // gets that of row 9.
    sheet.lab[row] = right.lab[(row + 40) % right.lab.size()];
    const JudgedSheet judged = JudgeSheet(TCgats(sheet));
    ASSERT_TRUE(judged.chart) << judged.fault;
    // The list may be empty if the two colours are alike, but no other row may be blamed.
    for (const int slip : judged.slips) EXPECT_EQ(slip, row);
  }
}

TEST(JudgedSheets, MendPatchesThatAreOffByLittle) {
  const Patches patches = FullGrid(4, {0, 40, 70, 100});
  const auto right = Measure(Press("cmyk", {.gain = 0.15}), patches, {.scatter = Scatter::usual});
  auto sheet = right;
  // Kept in rising order, as the slips are compared with it element by element.
  const std::vector<int> misread{12, 75, 230};
  for (const int row : misread) {
    // Together the two shifts move the colour by 9 in Lab, since 7.2 and 5.4 are the sides of a
    // right triangle with that hypotenuse.
    sheet.lab[row][0] += 7.2;
    sheet.lab[row][2] += 5.4;
  }
  const JudgedSheet judged = JudgeSheet(TCgats(sheet));
  ASSERT_EQ(judged.slips, misread);
  // The chart has to hold a corrected value, as the misread lightness is 7.2 off and would fail
  // this.
  for (const int row : misread) EXPECT_NEAR(judged.chart->GetLab(row)[0], right.lab[row][0], 1.5);
}

// On any board, with dots that spread much, and where much ink loses colour again.
TEST(JudgedSheets, TakeWhatPressesPrint) {
  const Press::Settings presses[] = {{.gain = 0.2, .density = 1.1},
                                     {.gain = 0.15, .paper = 0.9, .brown = 0.6, .mostInk = 3},
                                     {.gain = 0.1, .paper = 0.35, .brown = 0.7, .mostInk = 3},
                                     {.gain = 0.2, .paper = 0.07, .brown = 0.3}};
  for (const auto& values : {std::vector<double>{0, 50, 100}, {0, 40, 70, 100}, {0, 20, 40, 70, 100}})
    for (const Press::Settings& settings : presses)
      for (unsigned seed = 1; seed <= 5; ++seed) {
        auto sheet =
            Measure(Press("cmyk", settings), FullGrid(4, values), {.scatter = Scatter::usual, .seed = seed});
        const JudgedSheet judged = JudgeSheet(TCgats(sheet));
        EXPECT_THAT(judged.fault, IsEmpty());
        EXPECT_THAT(judged.slips, IsEmpty());
        // The colours stay those of this press, but they no longer belong to their device values,
        // so only the relation between the two can give the sheet away.
        std::ranges::shuffle(sheet.lab, std::mt19937(seed));
        EXPECT_THAT(JudgeSheet(TCgats(sheet)).fault, HasSubstr("another chart"));
      }
}

}  // namespace
