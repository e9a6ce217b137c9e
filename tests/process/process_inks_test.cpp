/*
 * Checks how inks are told apart: by name between two processes, and by place in a mask. A last
 * test looks at how the number of inks shapes a conversion map. The processes are FilterPress
 * objects of the wanted size, and tables hold the expected answers.
 */
#include <gtest/gtest.h>

#include "filter_press.h"

namespace {

const auto library = std::make_shared<TLibrary>("", "");

// SetInks refuses a list that is too short, so the press gets its size from the list.
std::shared_ptr<TProc> PressWith(const std::vector<const char*>& inks) {
  const auto press = std::make_shared<FilterPress>(library, static_cast<int>(inks.size()));
  std::vector<TQor::InkInfo> names;
  for (const char* const ink : inks) names.emplace_back("", ink);
  press->SetInks(names);
  return press;
}

TEST(ProcessInks, FindTheSameInksInAnotherProcess) {
  using enum TProc::SkippedInks;
  // The places give, for each own ink, where it lies in the other process, or -1. An ink is used
  // once, so a second Cyan finds none, and empty names do not match each other. With {true,
  // false}, Black gets -1 if skipped inks are left and 0 if they are placed last.
  const struct {
    std::vector<const char*> own, other;
    std::vector<bool> skip;
    TProc::SkippedInks skipped;
    std::vector<int> places;
  } cases[] = {
      {{"Cyan", "Magenta", "Yellow", "Black"}, {"black", "CYAN"}, {}, left, {1, -1, -1, 0}},
      {{"Cyan", "Cyan", "Black"}, {"Cyan"}, {}, left, {0, -1, -1}},
      {{"Cyan", "Black"}, {"Black", "Cyan"}, {true, false}, left, {1, -1}},
      {{"Cyan", "Black"}, {"Black", "Cyan"}, {true, false}, placedLast, {1, 0}},
      {{"Cyan", ""}, {"", "Cyan"}, {}, left, {1, -1}},
  };
  for (const auto& c : cases)
    EXPECT_EQ(PressWith(c.own)->MapInksTo(*PressWith(c.other), c.skip, c.skipped), c.places) << c.own.size();
}

TEST(ProcessInks, MasksTellWhichFourInksAreMeant) {
  // A mask that ends early leaves later inks open: {1, 1, 1} does not exclude the fourth, and {1,
  // 1, 1, 0} does not exclude the fifth of five. The first four need not all be selected, as {1,
  // 0, 1, 1, 0, 0} shows.
  const struct {
    int inks;
    std::vector<bool> mask;
    bool isCMY, selectsFirstFour;
  } cases[] = {
      {5, {}, false, false},
      {5, {1, 1, 1}, false, false},
      {5, {1, 1, 1, 0}, true, false},
      {5, {1, 1, 1, 0, 0}, true, true},
      {5, {1, 1, 1, 0, 1}, false, false},
      {6, {1, 0, 1, 1, 0, 0}, false, true},
      {3, {1, 1, 1, 0}, false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FilterPress(library, c.inks).IsCMYMask(c.mask), c.isCMY) << testing::PrintToString(c.mask);
    EXPECT_EQ(FilterPress(library, c.inks).InkMaskSelectsFirstFourOnly(c.mask), c.selectsFirstFour)
        << testing::PrintToString(c.mask);
  }
}

TEST(ProcessInks, ConversionsBalanceBlackWithFourInksOrMore) {
  const struct { int inks, mode; } cases[] = {{3, 0}, {4, 1}, {6, 1}};
  for (const auto& c : cases) {
    FilterPress press(library, c.inks);
    const TMap map = press.MakeConversionMap(TQor::RenderingIntent::Relative, TQor::GamutMapping::OfProcess,
                                             TQor::BlackGeneration::None);
    EXPECT_EQ(map.separationMode, c.mode);
    // OfProcess is a request to use the process's own mapping, so it is resolved before it reaches
    // the map.
    EXPECT_EQ(map.gamutMapping, TQor::GamutMapping::Default);
  }
}

}  // namespace
