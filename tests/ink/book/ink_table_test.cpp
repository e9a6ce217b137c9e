/*
 * Exercises the table that holds the inks of a book under lower-case keys, together with their
 * places. It covers lookup by name, abbreviation and place, the search for free places, and the
 * search for similar colours. A place is page, column and row, counted from 0, and an ink may be
 * in the table without having one. Replacing or removing an ink must show in the next lookup or
 * search.
 */
#include "ink/book/ink_table.h"

#include <gmock/gmock.h>

#include "library/tlibrary.h"
#include "support/library_tree.h"
#include "tqor/library.h"

using testing::ElementsAre;

namespace {

class InkTableTest : public testing::Test {
 protected:
  InkHandle Ink(const std::string& name, const std::string& abbreviation = "", double lightness = 50) {
    return std::make_shared<TInk>(
        library_, TInk::Description{.name = name, .abbreviation = abbreviation},
        std::make_shared<TCOLOR>(library_, "", "lab", std::vector{lightness, 0.0, 0.0}));
  }

  LibraryTree tree_;
  std::shared_ptr<TQorLibrary> handle_ = tree_.Open();
  std::shared_ptr<TLibrary> library_ = handle_->Get();
};

TEST_F(InkTableTest, FindsInksByNameAbbreviationAndPosition) {
  // Pages 0 and 1 exist, so "beyond" on page 2 gets no place; "beside" gets none because {0, 0, 0}
  // is already taken. Both stay in the table and can be found by key.
  InkTable table({2, 3, 4});
  table.Put("warm red", Ink("Warm Red", "WR"), {1, 2, 3});
  table.Put("cold red", Ink("Cold Red", "wr"), {0, 0, 0});
  table.Put("beyond", Ink("Beyond"), {2, 0, 0});
  table.Put("beside", Ink("Beside"), {0, 0, 0});

  // Names and abbreviations match in any case but as a whole, so "warm" finds nothing. The empty
  // text finds nothing either, although two inks have an empty abbreviation.
  struct {
    std::string_view wanted, key;
  } names[] = {{"WARM red", "warm red"}, {"Wr", "cold red"}, {"warm", ""}, {"", ""}};
  for (const auto& [wanted, key] : names) EXPECT_EQ(table.FindKey(wanted), key) << wanted;

  EXPECT_EQ(table.GetKeyAt({1, 2, 3}), "warm red");
  EXPECT_EQ(table.GetPosition("warm red"), (TBookPosition{1, 2, 3}));
  for (const char* placeless : {"beyond", "beside", "missing"})
    EXPECT_FALSE(table.GetPosition(placeless)) << placeless;
  for (const TBookPosition free : {TBookPosition{0, 0, 1}, {2, 0, 0}, {0, -1, 0}})
    EXPECT_EQ(table.GetKeyAt(free), "");
  EXPECT_EQ(table.GetInk("beyond")->GetName(), "Beyond");

  table.Remove(table.FindKey("wr"));
  EXPECT_EQ(table.FindKey("wr"), "warm red") << "the other ink of that abbreviation";
  // The place is free again, and "beside", once refused there, does not move in.
  EXPECT_EQ(table.GetKeyAt({0, 0, 0}), "");
}

TEST_F(InkTableTest, FreePositionsRunDownTheRowsThenAlongTheColumns) {
  InkTable table({2, 2, 2});
  EXPECT_EQ(table.FindFreeAtEnd(), (TBookPosition{0, 0, 0}));
  std::vector<TBookPosition> filled;
  // The key is the number of inks put so far, so "2" lies at {0, 1, 1} and "6" at {1, 1, 1}. The
  // search goes onward from its start, which is why {0, 0, 0} stays free.
  while (const TBookPosition free = table.FindFree({0, 0, 1})) {
    table.Put(std::to_string(filled.size()), Ink("any"), free);
    filled.push_back(free);
  }
  EXPECT_THAT(filled, ElementsAre(TBookPosition{0, 0, 1}, TBookPosition{0, 1, 0}, TBookPosition{0, 1, 1},
                                  TBookPosition{1, 0, 0}, TBookPosition{1, 0, 1}, TBookPosition{1, 1, 0},
                                  TBookPosition{1, 1, 1}));
  // A start outside the book means a search from the beginning.
  EXPECT_EQ(table.FindFree({5, 5, 5}), (TBookPosition{0, 0, 0})) << "no position of the book";
  EXPECT_FALSE(table.FindFreeAtEnd()) << "the last place is taken";

  table.Remove("6");
  EXPECT_EQ(table.FindFreeAtEnd(), (TBookPosition{1, 1, 1}));
  table.Remove("2");
  EXPECT_EQ(table.FindFree({0, 1, 0}), (TBookPosition{0, 1, 1}));
  // The end is the place after the last ink, which now lies at {1, 1, 0}; the gap at {0, 1, 1}
  // does not count.
  EXPECT_EQ(table.FindFreeAtEnd(), (TBookPosition{1, 1, 1}));
}

TEST_F(InkTableTest, FindsTheInksThatLookMostAlike) {
  InkTable table({1, 1, 10});
  const std::string names = "zyxwvutsrq";
  // Lightness rises from 0 for z to 90 for q, while the keys sort the other way. This shows that
  // the search goes by key and not by place.
  for (int i = 0; i < 10; ++i) table.Put({names[i]}, Ink({names[i]}, "", 10.0 * i), {0, 0, i});
  const auto reference = table.GetInk("v");  // 40
  const auto namesOf = [](const TInkBook::Closest& closest) {
    std::string found;
    for (const auto& [ink, distance] : closest) found += ink->GetName();
    return found;
  };

  // The list may already hold finds from another book. They compete with the new ones, so with
  // three wanted just two of this table get in.
  TInkBook::Closest closest{{Ink("of another book", "", 45), 5}};
  std::string asked;
  const auto progress = [&](int percent, const std::string& ink) {
    asked += std::to_string(percent) + ink + " ";
    return false;
  };
  table.FindClosest(*reference, TQor::DifferenceFunction::CIE1976, 3, closest, progress);
  EXPECT_EQ(asked, "10q 20r 30s 40t 50u 60v 70w 80x 90y 100z ");
  ASSERT_EQ(closest.size(), 3u);
  EXPECT_EQ(closest[0].first->GetName(), "of another book");
  // Both u at 50 and w at 30 are 10 away from 40, so their order is open. The reference itself is
  // not among the finds.
  EXPECT_THAT(namesOf({closest.begin() + 1, closest.end()}), testing::AnyOf("uw", "wu"));
  EXPECT_DOUBLE_EQ(closest[1].second, 10);

  // Another ink in the place of one counts at once.
  table.Put("u", Ink("U", "", 41), {0, 0, 5});
  closest.clear();
  table.FindClosest(*reference, TQor::DifferenceFunction::CIE2000, 1, closest, {});
  EXPECT_EQ(namesOf(closest), "U");

  closest.clear();
  table.FindClosest(*reference, TQor::DifferenceFunction::CIE1976, 1, closest,
                    [](int percent, const std::string&) { return percent == 30; });
  // After a stop the list is left as it was gathered: two inks although one was wanted, and q at a
  // distance of 50 before r at 40.
  EXPECT_EQ(namesOf(closest), "qr") << "stopped at the third";
}

}  // namespace
