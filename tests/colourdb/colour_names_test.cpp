#include "colourdb/colour_names.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"

TEST(ColourNames, AreReadFromTextFiles) {
  const TemporaryFolder folder;
  const fs::path file = folder.Path() / "pms.dat";
  ASSERT_TRUE(SaveFile(file, "# name,code\r\nCyan,12\r\nRubine's red, 13\n\nBlack,14\n"));
  EXPECT_EQ(ReadColourCodes(file), (ColourCodes{{12, "Cyan"}, {13, "Rubine"}}));
  ASSERT_TRUE(SaveFile(file, "Warm Red,  wr,x\n"));
  const auto abbreviations = ReadColourAbbreviations(file);
  ASSERT_TRUE(abbreviations);
  EXPECT_EQ(abbreviations->at("warm red"), "wr");

  for (const char* const damaged : {"Cyan 12\n", ",12\n", "Cyan,\n"}) {
    ASSERT_TRUE(SaveFile(file, damaged));
    EXPECT_FALSE(ReadColourCodes(file)) << damaged;
    EXPECT_FALSE(ReadColourAbbreviations(file)) << damaged;
  }
  EXPECT_FALSE(ReadColourCodes(folder.Path() / "missing.dat"));
}
