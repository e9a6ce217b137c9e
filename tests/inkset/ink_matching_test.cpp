/*
 * Checks when the inks of one list are found in another, in any order with MatchInkLists and in
 * the same order with MatchInkInfoLists. Short strings of letters stand for the lists, and each
 * list comes with the index of its black ink or -1 for none.
 */
#include "inkset/ink_matching.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "library/tlibrary.h"
#include "support/library_tree.h"

namespace {

using Inks = std::vector<TQor::InkInfo>;

// A letter for each ink; "c" is cyan in other letter case.
Inks InksOf(std::string_view letters) {
  const std::map<char, TQor::InkInfo> known{{'C', {"process", "Cyan"}},   {'M', {"process", "Magenta"}},
                                            {'Y', {"process", "Yellow"}}, {'K', {"process", "Black"}},
                                            {'c', {"PROCESS", "cyan"}},   {'x', {"Other book", "Cyan"}},
                                            {'_', TQor::InkInfo()}};
  Inks inks;
  // A letter that is not in the map throws from at(), so a typing error in a case cannot pass as
  // an empty ink.
  for (const char letter : letters) inks.push_back(known.at(letter));
  return inks;
}

}  // namespace

TEST(InkMatching, FindsTheInksOfOneListInAnother) {
  const LibraryTree tree;
  const auto handle = tree.Open();
  const TLibrary& library = *handle->Get();
  // Other inks may lie between the matches, as M does for CY in CMY. An empty first list, an empty
  // ink and the same name from another book match nothing.
  struct {
    const char *a, *b;
    bool inAnyOrder, inOrder;
  } cases[] = {{"CM", "MYC", true, false},  {"CY", "CMY", true, true},   {"YC", "CMY", true, false},
               {"CK", "CMY", false, false}, {"CMY", "CM", false, false}, {"", "CM", false, false},
               {"cM", "CM", true, true},    {"x", "CMY", false, false},  {"_", "_", false, false},
               {"CM", "CMC", true, false}};
  for (const auto& [a, b, inAnyOrder, inOrder] : cases) {
    EXPECT_EQ(MatchInkLists(library, InksOf(a), -1, InksOf(b), -1), inAnyOrder) << a << " " << b;
    EXPECT_EQ(MatchInkInfoLists(library, InksOf(a), -1, InksOf(b), -1), inOrder) << a << " " << b;
  }

  // The black ink has its place.
  EXPECT_TRUE(MatchInkLists(library, InksOf("CMYK"), 3, InksOf("KCMY"), 0));
  // Index 3 of KCMY is yellow, so the black inks do not meet. With -1 in the next check the second
  // list names no black and the match holds.
  EXPECT_FALSE(MatchInkLists(library, InksOf("CMYK"), 3, InksOf("KCMY"), 3));
  EXPECT_TRUE(MatchInkLists(library, InksOf("CMYK"), 3, InksOf("KCMY"), -1));
  EXPECT_FALSE(MatchInkInfoLists(library, InksOf("CMYK"), 3, InksOf("CMYK"), 2));
}
