#include "tqor/names.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <string>

TEST(LegalNames, ReplaceWhatFilesCannotHold) {
  std::array<char, 400> name;
  EXPECT_EQ(TQor_MakeLegalInkBookName("Spot 1.a", name.data()), 1);
  EXPECT_STREQ(name.data(), "Spot_1_a");
  EXPECT_EQ(TQor_MakeLegalProcName("Press", name.data()), 0);
  EXPECT_STREQ(name.data(), "Press");
  EXPECT_EQ(TQor_MakeLegalInkName("Spot_1.a", name.data()), 1);
  EXPECT_STREQ(name.data(), "Spot 1 a");

  // Hosts may change a name where it stands.
  EXPECT_EQ(TQor_MakeLegalInkName(std::strcpy(name.data(), "a/b"), name.data()), 1);
  EXPECT_STREQ(name.data(), "a b");

  // The 255th byte would be the first half of a character.
  TQor_MakeLegalInkName((std::string(254, 'x') + "é").c_str(), name.data());
  EXPECT_EQ(name.data(), std::string(254, 'x'));
}
