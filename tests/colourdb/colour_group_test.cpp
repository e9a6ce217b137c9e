/*
 * Checks that a colour group's settings, the places of its entries and its colour values survive
 * being written and read back. Exact texts pin the stored form, since reading back alone would
 * also pass if writer and reader changed together.
 */
#include "colourdb/colour_group.h"

#include <gtest/gtest.h>

#include <numeric>

#include "platform/files/files.h"
#include "platform/text/topic_text.h"

TEST(ColourGroupFile, HoldsSettingsAsOtherProgramsReadThem) {
  const ColourGroupSettings settings{.hasRows = false,
                                     .rows = 1,
                                     .type = 101,
                                     .protection = 1,
                                     .colours = 7,
                                     .pages = 2,
                                     .processes = {{"spec", "Press"}}};
  RdbTopic topic{.name = "gr_spots", .items = {{"later", "x"}}};
  WriteGroupSettings(settings, topic);
  EXPECT_EQ(
      topic.Format("="),
      "[gr_spots]\nlater=x\nuwp=0\nwp=1\nnroc=7\nnrop=2\nn2groc=0\nabbr=0\npsx=1\npsy=0\nmncx=5\nmncy=1\n"
      "type_nr=101\nsupproc=\\ spec Press\n");
  EXPECT_EQ(ReadGroupSettings(topic), settings);
  // The topic still holds the processes of the first writing, so writing none must remove them.
  WriteGroupSettings({}, topic);
  EXPECT_FALSE(ReadGroupSettings(topic).processes);
}

TEST(ColourGroupFile, TellsWhereColoursStand) {
  // The order is number, page, x, y. In this table y is the remainder by 5, so 6 and 26 give 1.
  // The page turns after 25: 25 is on page 0 and 26 on page 1.
  const struct {
    int number, page, x, y;
  } places[] = {{0, 0, 0, 0},  {1, 0, 0, 1},  {4, 0, 0, 4},  {5, 0, 0, 0},  {6, 0, 1, 1},
                {10, 0, 1, 0}, {25, 0, 0, 0}, {26, 1, 0, 1}, {30, 1, 0, 0}, {50, 1, 0, 0}};
  for (const auto& [number, page, x, y] : places) {
    const ColourEntry expected{.process = "spec", .number = number, .x = x, .y = y, .page = page};
    EXPECT_EQ(MakeColourEntry("spec", number), expected) << number;
  }
  const struct {
    bool hasColumns, hasRows;
    const char* text;
    ColourEntry read;
  } forms[] = {{true, true, "lab 1 8 2 3 4", {"lab", 1, 8, 2, 3, 4}},
               {true, false, "lab 1 8 2 4", {"lab", 1, 8, 2, 0, 4}},
               {false, true, "lab 1 8 3 4", {"lab", 1, 8, 0, 3, 4}},
               {false, false, "lab 1 8", {"lab", 1, 8, 0, 0, 0}}};
  for (const auto& [hasColumns, hasRows, text, read] : forms) {
    const ColourGroupSettings settings{.hasColumns = hasColumns, .hasRows = hasRows};
    // The full entry goes in each time. Settings without columns lose the 2, those without rows
    // the 3, and those without both the page 4 as well; what is lost reads back as 0.
    EXPECT_EQ(cdbi_format_cepm({"lab", 1, 8, 2, 3, 4}, settings), text);
    EXPECT_EQ(ReadColourEntry(text, settings), read) << text;
  }
  EXPECT_FALSE(ReadColourEntry(" ", {}));
}

TEST(ColourGroupFile, HoldsTheValuesOfAnyProcess) {
  const TemporaryFolder folder;
  setenv("TQOR_KEYS", (folder.Path() / "keys").c_str(), true);
  for (const std::size_t channels : {1, 10, 11, 36})
    for (const auto form : {ColourValues::plain, ColourValues::enciphered}) {
      std::vector<double> values(channels);
      // Thirds have no finite decimal form, hence the tolerance below.
      std::iota(values.begin(), values.end(), -1.0 / 3);
      RdbTopic topic;
      ASSERT_TRUE(WriteColourValues(values, form, topic));
      EXPECT_EQ(topic.items.front().first, channels > 10 ? "v0" : "v");
      // An item takes ten values, rounded up: 11 need 2 items and 36 need 4.
      EXPECT_EQ(topic.items.size(), (channels + 9) / 10);
      for (const auto& [name, text] : topic.items) {
        EXPECT_TRUE(form == ColourValues::plain || text.find(' ') == text.npos) << text;
        EXPECT_LT(text.size(), 256u);
      }
      const auto read = ReadColourValues(topic);
      ASSERT_TRUE(read);
      ASSERT_EQ(read->size(), channels);
      for (std::size_t i = 0; i < channels; ++i) EXPECT_NEAR((*read)[i], values[i], 1e-6);
      topic.items.back().second += "x";
      EXPECT_FALSE(ReadColourValues(topic));
    }
}
