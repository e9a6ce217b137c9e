/*
 * Checks comparison, search and lower-casing that fold the letters A to Z and leave other
 * characters as they are.
 */
#include "platform/text/fold.h"

#include <gtest/gtest.h>

#include <map>

TEST(Fold, TakesOnlyLatinLettersForEqual) {
  // "[" lies between the capital and the small letters, so it precedes "a" only if both sides are
  // folded to small letters.
  struct {
    std::string_view a, b;
    int order;
  } cases[] = {{"Cyan", "cYAN", 0}, {"", "", 0},    {"Ab", "abc", -1}, {"b", "ABC", 1},
               {"[", "a", -1},      {"Ü", "ü", -1}, {"z", "ü", -1},    {"", "a", -1}};
  for (const auto& [a, b, order] : cases) {
    EXPECT_EQ(strcmp_ci(a, b), order) << a << " and " << b;
    EXPECT_EQ(strcmp_ci(b, a), -order) << b << " and " << a;
  }
  EXPECT_EQ(JsonHelpers::ToLower("Grün ÄB@[Z"), "grün Äb@[z");
}

TEST(Fold, FindsStartsEndsAndNames) {
  EXPECT_TRUE(StartsWithCi("PANTONE 100 C", "pantone "));
  EXPECT_TRUE(StartsWithCi("a", ""));
  EXPECT_FALSE(StartsWithCi("pan", "Pantone"));
  EXPECT_TRUE(EndsWithCi("Press.ICC", ".icc"));
  EXPECT_TRUE(EndsWithCi("a", ""));
  EXPECT_FALSE(EndsWithCi("cc", ".icc"));

  std::map<std::string, int, LessCi> inks{{"Cyan", 1}};
  EXPECT_TRUE(inks.contains("CYAN"));
  // "cyan" and "Cyan" are one key, so nothing is inserted.
  EXPECT_FALSE(inks.emplace("cyan", 2).second);
}
