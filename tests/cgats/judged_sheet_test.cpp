#include "cgats/judged_sheet.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>

#include "platform/colour/tcgats.h"
#include "support/charts.h"

namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using Labs = std::vector<std::vector<double>>;

// Row 1 is the first paper, and each ink has 11.
Patches MakeRamps() {
  Patches ramps;
  for (int ink = 0; ink < 4; ++ink)
    for (int percent = 0; percent <= 100; percent += 10) ramps.emplace_back(4)[ink] = percent;
  return ramps;
}

TEST(JudgedSheets, TellWhatWasMisreadInRamps) {
  const Press usual("cmyk", {.gain = 0.15});
  const Press losing("cmyk", {.gain = 0.1, .mostOfInk = {{'c', 0.7}, {'k', 0.85}}});
  const Press brownBoard("cmyk", {.gain = 0.15, .paper = 0.8, .brown = 0.7});
  const auto reverse = [](int first, int last) {
    return [=](Labs& sheet) { std::reverse(sheet.begin() + first - 1, sheet.begin() + last); };
  };
  const auto copy = [](int from, int to, int count) {
    return [=](Labs& sheet) { std::copy_n(Labs(sheet).begin() + from - 1, count, sheet.begin() + to - 1); };
  };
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
      {"a tint as the one behind", usual, copy(20, 19, 1), IsEmpty(), {18}},
      {"a tint as the one before", usual, copy(41, 42, 1), IsEmpty(), {41}},
      {"a solid as the tint before", usual, copy(32, 33, 1), IsEmpty()},
      {"a tint as the solid behind", usual, copy(33, 32, 1), IsEmpty()},
      {"the end of black backwards", usual, reverse(41, 44), HasSubstr("Rows 35 to 44 were misread")},
      {"the end of cyan and a paper backwards", usual, reverse(9, 12), HasSubstr("misread")},
      {"the end of black as its tints before", usual, copy(37, 41, 4), HasSubstr("misread")},
      {"yellow for magenta", usual, copy(24, 13, 4), HasSubstr("misread")},
      {"turned", usual, reverse(1, 44), HasSubstr("other end")},
  };
  for (const auto& [what, press, misread, fault, slips] : cases)
    for (unsigned seed = 1; seed <= 5; ++seed) {
      SCOPED_TRACE(what);
      auto sheet = Measure(press, MakeRamps(), {.noise = 0.3, .seed = seed});
      misread(sheet.lab);
      const JudgedSheet judged = JudgeRamps(TCgats(sheet), 4);
      EXPECT_THAT(judged.fault, fault);
      EXPECT_EQ(judged.chart != nullptr, judged.fault.empty());
      EXPECT_EQ(judged.slips, slips);
    }
}

}  // namespace
