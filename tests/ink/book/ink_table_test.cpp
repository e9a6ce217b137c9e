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
  InkTable table({2, 3, 4});
  table.Put("warm red", Ink("Warm Red", "WR"), {1, 2, 3});
  table.Put("cold red", Ink("Cold Red", "wr"), {0, 0, 0});
  table.Put("beyond", Ink("Beyond"), {2, 0, 0});
  table.Put("beside", Ink("Beside"), {0, 0, 0});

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
  EXPECT_EQ(table.GetKeyAt({0, 0, 0}), "");
}

TEST_F(InkTableTest, FreePositionsRunDownTheRowsThenAlongTheColumns) {
  InkTable table({2, 2, 2});
  EXPECT_EQ(table.FindFreeAtEnd(), (TBookPosition{0, 0, 0}));
  std::vector<TBookPosition> filled;
  while (const TBookPosition free = table.FindFree({0, 0, 1})) {
    table.Put(std::to_string(filled.size()), Ink("any"), free);
    filled.push_back(free);
  }
  EXPECT_THAT(filled, ElementsAre(TBookPosition{0, 0, 1}, TBookPosition{0, 1, 0}, TBookPosition{0, 1, 1},
                                  TBookPosition{1, 0, 0}, TBookPosition{1, 0, 1}, TBookPosition{1, 1, 0},
                                  TBookPosition{1, 1, 1}));
  EXPECT_EQ(table.FindFree({5, 5, 5}), (TBookPosition{0, 0, 0})) << "no position of the book";
  EXPECT_FALSE(table.FindFreeAtEnd()) << "the last place is taken";

  table.Remove("6");
  EXPECT_EQ(table.FindFreeAtEnd(), (TBookPosition{1, 1, 1}));
  table.Remove("2");
  EXPECT_EQ(table.FindFree({0, 1, 0}), (TBookPosition{0, 1, 1}));
  EXPECT_EQ(table.FindFreeAtEnd(), (TBookPosition{1, 1, 1}));
}

}  // namespace
