#include "separation/ink_combinations.h"

#include <gtest/gtest.h>

#include <numeric>

#include "separation/cluster_inversion.h"
#include "separation/press_method.h"

namespace {

// The groups of a press by the letters of their inks, an ink held solid in capitals.
std::string GroupsOf(const std::string& letters) {
  const TXYZ2DevClgMethod press(SetupOf(Press(letters), -1), 2, 1);
  const int black = FindBlackInk(press);
  std::vector<int> colours(letters.size());
  std::iota(colours.begin(), colours.end(), 0);
  std::erase(colours, black);

  std::string groups{letters[black]};
  for (const auto& [first, second, solid] : MakeCombinations(press, black, colours)) {
    groups += ' ';
    if (solid >= 0) groups += static_cast<char>(std::toupper(letters[solid]));
    for (const int ink : {first, second})
      if (ink >= 0) groups += letters[ink];
  }
  return groups;
}

}  // namespace

TEST(InkCombinations, AreOfNeighboursInHueThatNoOthersReplace) {
  const struct {
    const char *inks, *groups;
  } cases[] = {
      {"cmykogv", "k cv vm mo oy yg gc Cgv Vcm Mvo Omy Yog Gyc"},
      {"vkmgyoc", "k cv vm mo oy yg gc Cgv Vcm Mvo Omy Yog Gyc"},  // in any order of the channels
      {"cmyk", "k cm my yc Cym Mcy Ymc"},
      {"cbvk", "k cv"},  // blue goes the way of violet
      {"ck", "k c"},
      {"k", "k "},
  };
  for (const auto& [inks, groups] : cases) EXPECT_EQ(GroupsOf(inks), groups);
}
