#include "refinement/measured_sheet.h"

#include <gmock/gmock.h>

#include <functional>
#include <random>

#include "support/charts.h"

namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using Sheet = std::vector<MeasuredPatch>;

// Printed by one press, and expected from another.
Sheet Print(const Patches& chart, const Press& today, const Press& profiled) {
  std::normal_distribution<double> noise(0, 0.3);
  std::mt19937 random(1);
  Sheet sheet;
  for (const auto& patch : chart) {
    std::vector<double> device;
    for (const double percent : patch) device.push_back(1 - percent / 100);
    LabColour measured = today.Lab(device);
    for (double& value : measured) value += noise(random);
    sheet.push_back({device, profiled.Lab(device), measured});
  }
  return sheet;
}

TEST(MeasuredSheets, MayHoldColoursThatAreMuchAlike) {
  const Press profiled("cmyk", {.gain = 0.12}), today("cmyk", {.gain = 0.2});
  EXPECT_THAT(FindFaultOfSheet(Print(FullGrid(4, {40, 42, 44}), today, profiled)), IsEmpty());
  EXPECT_THAT(FindFaultOfSheet(Print(Patches(30, {40, 40, 40, 0}), today, profiled)), IsEmpty());
}

TEST(MeasuredSheets, MayHoldTheDarkHalfOfABadPrint) {
  const Press profiled("cmyk", {.gain = 0.12}), today("cmyk", {.gain = 0.25, .density = 0.7});
  Patches dark;
  for (const auto& patch : FullGrid(4, {0, 33, 67, 100}))
    if (patch[3] > 50) dark.push_back(patch);
  EXPECT_THAT(FindFaultOfSheet(Print(dark, today, profiled)), IsEmpty());
}

TEST(MeasuredSheets, AreRefusedWhenTheyCannotBeThePrint) {
  const Press profiled("cmyk", {.gain = 0.12}), today("cmyk", {.gain = 0.15, .density = 1.05});
  const struct {
    const char* what;
    Press press;
    std::function<std::size_t(std::size_t patch, std::size_t count)> read;  // the patch that is measured
    testing::Matcher<std::string> told;
  } cases[] = {
      {"thinner", Press("cmyk", {.gain = 0.12, .density = 0.85}), {}, IsEmpty()},
      {"more gain", Press("cmyk", {.gain = 0.2}), {}, IsEmpty()},
      {"another black", Press("cmyw", {.gain = 0.15, .density = 1.1}), {}, IsEmpty()},
      {"greyer paper", Press("cmyk", {.gain = 0.12, .paper = 0.85}), {}, IsEmpty()},
      {"newsprint", Press("cmyk", {.gain = 0.2, .paper = 0.6, .density = 0.6}), {}, HasSubstr("paper")},
      {"other inks", Press("rgvk", {.gain = 0.12}), {}, HasSubstr("another press")},
      {"turned", today, [](auto i, auto count) { return count - 1 - i; }, HasSubstr("other end")},
      {"slips that lie apart", today, [](auto i, auto count) { return i % 50 == 3 ? i + count / 2 : i; },
       IsEmpty()},
      {"a strip read twice", today, [](auto i, auto count) { return i < count / 6 ? i + count / 2 : i; },
       HasSubstr("misread")},
      {"one late", today, [](auto i, auto) { return i + 1; }, HasSubstr("another chart")},
      {"another order", today, [](auto i, auto) { return i * 7919; }, HasSubstr("another chart")},
  };
  for (const Patches& chart :
       {ScatteredChart("cmyk", 150), ScatteredChart("cmyk", 40), FullGrid(4, {0, 50, 100})})
    for (const auto& [what, press, read, told] : cases) {
      SCOPED_TRACE(std::string(what) + " of " + std::to_string(chart.size()));
      const Sheet printed = Print(chart, press, profiled);
      Sheet sheet = printed;
      if (read)
        for (std::size_t i = 0; i < sheet.size(); ++i)
          sheet[i].measured = printed[read(i, sheet.size()) % sheet.size()].measured;
      EXPECT_THAT(FindFaultOfSheet(sheet), told);
    }
}

}  // namespace
