/*
 * Checks how colour names and their abbreviations are read from comma-separated text, and which
 * lines make the reading fail.
 */
#include "colourdb/colour_names.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"

TEST(ColourNames, AreReadFromTextFiles) {
  const TemporaryFolder folder;
  const fs::path file = folder.Path() / "pms.dat";
  ASSERT_TRUE(SaveFile(file, "# name,short\r\nWarm Red,  wr,x\r\nRubine's red,rr\n\nBlack,k\n"));
  const auto abbreviations = ReadColourAbbreviations(file);
  ASSERT_TRUE(abbreviations);
  // Rubine's red is cut at the apostrophe, and Black, which follows an empty line, is left out.
  EXPECT_EQ(*abbreviations, (ColourAbbreviations{{"Warm Red", "wr"}, {"Rubine", "rr"}}));

  for (const char* const damaged : {"Cyan c\n", ",c\n", "Cyan,\n"}) {
    ASSERT_TRUE(SaveFile(file, damaged));
    EXPECT_FALSE(ReadColourAbbreviations(file)) << damaged;
  }
  EXPECT_FALSE(ReadColourAbbreviations(folder.Path() / "missing.dat"));
}
