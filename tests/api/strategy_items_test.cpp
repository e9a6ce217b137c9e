/*
 * Drives the items of a strategy, each of which belongs to one ink of a book, through the
 * functions that hosts call. Items are addressed by their position, which moves when others are
 * added, moved or deleted, so the steps in the long test depend on their order. Further tests
 * cover extra inks that take part in custom values and the choice of table for a special ink book.
 * Without a strategy, the functions must give harmless answers and still clear their outputs.
 */
#include "tqor/strategy_items.h"

#include <gmock/gmock.h>

#include "strategy/strategies.h"
#include "tqor/messages.h"

using testing::ElementsAre;
using Level = TQor::ColTransfRecalculateAdvItem;
using Option = TQor::ColTransfInkOption;
using Strategy = std::shared_ptr<TColTransf>;

namespace {

// The count lives with the caller, so several updates can add to the same total.
int CountCalls(void* calls, int, int) { return ++*static_cast<int*>(calls); }

}  // namespace

TEST(StrategyItemFunctions, AnswerForNoStrategy) {
  const Strategy none;
  double values[7] = {1, 2, 3};
  // All answers are compared as int. The modification date is a wider number and is narrowed here,
  // which keeps a -1 as it is.
  const struct {
    const char* name;
    int answer;
  } failures[] = {
      {"Add", TQor_ColTransfAdvItemAdd(none, -1, "Brick", "pms1000c", {}, 0, nullptr, nullptr, nullptr)},
      {"Change", TQor_ColTransfAdvItemChange(none, 0, "Brick", "pms1000c", 0, 0, nullptr, nullptr, nullptr)},
      {"Delete", TQor_ColTransfAdvItemDelete(none, 0)},
      {"Move", TQor_ColTransfAdvItemMove(none, 0, 0)},
      {"Export", TQor_ColTransfAdvItemExport(none, "items.txt")},
      {"GetInkIndex", TQor_ColTransfAdvItemGetInkIndex(none, "Brick", "pms1000c")},
      {"GetOptionGUI", TQor_ColTransfAdvItemGetOptionGUI(none, 0)},
      {"MapOption", TQor_ColTransfAdvItemMapOption(none, 0, Option::CustomValues)},
      {"GetValues", TQor_ColTransfAdvItemGetValues(none, 0, values)},
      {"GetMeasuredLab", TQor_ColTransfAdvItemGetMeasuredLab(none, 0, values)},
      {"GetAdjustedTargetLab", TQor_ColTransfAdvItemGetAdjustedTargetLab(none, 0, values)},
      {"GetLastModifiedDate", static_cast<int>(TQor_ColTransfAdvItemGetLastModifiedDate(none, 0))},
      {"UseConversionTableValues", TQor_ColtransfAdvItemUseConversionTableValues(none, 0)},
      {"AddExtraOutputInk", TQor_ColTransfAddExtraOutputInkToCustomValues(none, 0)},
      {"RemoveExtraOutputInk", TQor_ColTransfRemoveExtraOutputInkFromCustomValues(none, 0)},
  };
  for (const auto& [name, answer] : failures) EXPECT_EQ(answer, -1) << name;
  EXPECT_EQ(TQor_ColTransfAdvItemGetCount(none), 0);
  EXPECT_EQ(TQor_ColTransfAdvItemGetOption(none, 0), Option::Default);
  EXPECT_TRUE(TQor_ColTransfAdvItemGetOptionList(none, 0).empty());
  EXPECT_EQ(TQor_ColTransfAdvItemGetDescription(none, 0), "");
  EXPECT_FALSE(TQor_ColTransfAdvItemSetDescription(none, 0, "text"));
  EXPECT_FALSE(TQor_ColTransfValidateCustomValues(none, values));
  EXPECT_EQ(TQor_ColTransfGetExtraOutputInksForCustomValues(none, false, nullptr), 0);
  TQor_ColTransfAdvItemUpdate(none, {0}, Level::All, nullptr, nullptr);
  TQor_ColTransfAdvItemUpdateAll(none, Level::All, nullptr, nullptr);
  // Both functions have the same signature and must clear the buffer on failure, but also put up
  // with having no buffer.
  for (const auto function : {TQor_ColTransfAdvItemGetInkName, TQor_ColTransfAdvItemGetBookName}) {
    char name[256] = "old";
    EXPECT_EQ(function(none, 0, name), -1);
    EXPECT_STREQ(name, "");
    EXPECT_EQ(function(none, 0, nullptr), -1);
  }

  // Starts at 3 to show that the count is reset, so a host does not walk a null list of options.
  int count = 3;
  EXPECT_EQ(TQor_ColTransfGetForPantoneOptions(none, &count, "goec"), nullptr);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(TQor_ColTransfGetForPantone(none, "goec"), TQor::ColTransfPantoneOption::OutputProfile);
  EXPECT_EQ(TQor_ColTransfGetForPantoneGUI(none, "goec"), 0);
  TQor_ColTransfSetForPantone(none, 0, "goec");
}

TEST(StrategyItemFunctions, ReachTheItems) {
  const StrategyLibrary library;
  const Strategy strategy = library.New(kCoated, kUncoated, TQor::ColTransfType::Digital);
  const double given[] = {0.5, 1, 0.75}, percents[] = {10, 20, 30, 40}, lab[] = {50, 10, -20};
  ASSERT_EQ(TQor_ColTransfAdvItemAdd(strategy, -1, "Brick", "pms1000c", Option::RefinedOnThePress, 3, given,
                                     lab, lab),
            0);
  // Position 0 puts Moss before Brick. The move from 0 to 1 then restores the order Brick, Moss,
  // which the indices below rely on.
  ASSERT_EQ(TQor_ColTransfAdvItemAdd(strategy, 0, "Moss", "goec", {}, 0, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(TQor_ColTransfAdvItemGetCount(strategy), 2);
  ASSERT_EQ(TQor_ColTransfAdvItemMove(strategy, 0, 1), 0);
  EXPECT_EQ(TQor_ColTransfAdvItemGetInkIndex(strategy, "Moss", "goec"), 1);
  // The ink comes before the book here; exchanged, they find nothing.
  EXPECT_EQ(TQor_ColTransfAdvItemGetInkIndex(strategy, "goec", "Moss"), -1);
  // Drops the message about the failed search above, so the next text can only concern Plum.
  TQor_TakeMessages();
  const int missing = TQor_ColTransfAdvItemGetInkIndex(strategy, "Plum", "goec");
  EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("no item for the ink \"Plum\" of the book \"goec\""));
  // The -1 of a failed search may be passed on as an index: the answer is the default option, and
  // only the message tells that there was no item.
  EXPECT_EQ(TQor_ColTransfAdvItemGetOption(strategy, missing), Option::Default);
  EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("no item -1"));

  char ink[256], book[256];
  EXPECT_EQ(TQor_ColTransfAdvItemGetInkName(strategy, 0, ink), 0);
  EXPECT_EQ(TQor_ColTransfAdvItemGetBookName(strategy, 0, book), 0);
  EXPECT_STREQ(ink, "Brick");
  EXPECT_STREQ(book, "pms1000c");
  EXPECT_EQ(TQor_ColTransfAdvItemGetInkName(strategy, 2, ink), -1);
  EXPECT_TRUE(TQor_ColTransfAdvItemSetDescription(strategy, 0, "for the label"));
  EXPECT_EQ(TQor_ColTransfAdvItemGetDescription(strategy, 0), "for the label");

  std::array<double, 4> values{};
  AdvOptItem::Lab measured{}, target{};
  EXPECT_EQ(TQor_ColTransfAdvItemGetValues(strategy, 0, values.data()), 0);
  // Add was given parts of 1 where 1 is no ink, and the values come back as percentages of ink:
  // 0.5 gives 50, 1 gives 0 and 0.75 gives 25. The fourth was not given and reads as 0.
  EXPECT_THAT(values, ElementsAre(50, 0, 25, 0));
  EXPECT_EQ(TQor_ColTransfAdvItemGetMeasuredLab(strategy, 0, measured.data()), 0);
  EXPECT_EQ(TQor_ColTransfAdvItemGetAdjustedTargetLab(strategy, 0, target.data()), 0);
  EXPECT_THAT(measured, ElementsAre(50, 10, -20));
  EXPECT_EQ(target, measured);
  // Moss was added without Lab values, so there is nothing to return.
  EXPECT_EQ(TQor_ColTransfAdvItemGetMeasuredLab(strategy, 1, measured.data()), -1);

  // Change takes the position of an option in the list offered for this item, not the enumerator
  // that Add takes, so the option has to be mapped first.
  const int custom = TQor_ColTransfAdvItemMapOption(strategy, 0, Option::CustomValues);
  ASSERT_EQ(TQor_ColTransfAdvItemChange(strategy, 0, nullptr, nullptr, custom, 4, percents, nullptr, nullptr),
            0);
  EXPECT_EQ(TQor_ColTransfAdvItemGetOption(strategy, 0), Option::CustomValues);
  EXPECT_EQ(TQor_ColTransfAdvItemGetOptionGUI(strategy, 0), custom);
  EXPECT_EQ(TQor_ColTransfAdvItemGetOptionList(strategy, 0).at(custom), "Custom Values");
  EXPECT_EQ(TQor_ColTransfAdvItemGetValues(strategy, 0, values.data()), 0);
  // Custom values are given as percentages of ink already and come back unchanged.
  EXPECT_THAT(values, ElementsAre(10, 20, 30, 40));

  int calls = 0;
  TQor_ColTransfAdvItemUpdate(strategy, {0}, Level::WithValues, CountCalls, &calls);
  // An update at this level replaces the custom values chosen above, and the item returns to an
  // option of the digital output.
  EXPECT_EQ(TQor_ColTransfAdvItemGetOption(strategy, 0), Option::DigitalOutputProfile);
  TQor_ColTransfAdvItemUpdateAll(strategy, Level::None, CountCalls, &calls);
  // Both updates add to the same counter, so 3 is their total.
  EXPECT_EQ(calls, 3);
  // The date counts milliseconds since 1970; in seconds it would be about a thousand times smaller
  // and fail here.
  EXPECT_GT(TQor_ColTransfAdvItemGetLastModifiedDate(strategy, 0), 1'700'000'000'000);

  const std::string file = (library.copy.root / "items.txt").string();
  EXPECT_EQ(TQor_ColTransfAdvItemExport(strategy, file.c_str()), 0);
  EXPECT_EQ(TQor_ColTransfAdvItemDelete(strategy, 0), 0);
  EXPECT_EQ(TQor_ColTransfAdvItemGetCount(strategy), 1);
}

TEST(StrategyItemFunctions, LetExtraInksTakePartInValues) {
  const StrategyLibrary library;
  const Strategy strategy = library.New();
  for (const char* ink : {"Brick", "Sand", "Moss"}) strategy->AddExtraOutputInk({"pms1000c", ink});
  // The answer is the channel that the ink gets among the values. The process inks take 0 to 3, so
  // the first to join gets 4 and the next 5, whatever their index among the extra inks.
  EXPECT_EQ(TQor_ColTransfAddExtraOutputInkToCustomValues(strategy, 2), 4);
  EXPECT_EQ(TQor_ColTransfAddExtraOutputInkToCustomValues(strategy, 0), 5);
  std::array<int, 2> inks{};
  EXPECT_EQ(TQor_ColTransfGetExtraOutputInksForCustomValues(strategy, false, inks.data()), 2);
  // The indices are listed in the order in which the inks joined, not sorted.
  EXPECT_THAT(inks, ElementsAre(2, 0));
  // No job prints them yet.
  EXPECT_EQ(TQor_ColTransfGetExtraOutputInksForCustomValues(strategy, true, nullptr), 0);
  ASSERT_EQ(strategy->InitOutputSpace(std::vector{library.Ink("pms1000c", "Brick")}), 0);
  // The job prints Brick alone, so of the two inks taking part only index 0 counts.
  EXPECT_EQ(TQor_ColTransfGetExtraOutputInksForCustomValues(strategy, true, inks.data()), 1);
  EXPECT_EQ(inks[1], 0);
  // Ends what InitOutputSpace began, before the choice of inks changes.
  strategy->EndConvert();
  EXPECT_EQ(TQor_ColTransfRemoveExtraOutputInkFromCustomValues(strategy, 2), 0);
  EXPECT_EQ(TQor_ColTransfGetExtraOutputInksForCustomValues(strategy, false, nullptr), 1);

  const double cyan[] = {0, 1, 1, 1};
  // With 0 as solid and 1 as no ink, these values are solid cyan alone.
  EXPECT_TRUE(TQor_ColTransfValidateCustomValues(strategy, cyan));
}

TEST(StrategyItemFunctions, ChooseTheTableOfASpecialInkBook) {
  const StrategyLibrary library;
  const Strategy strategy = library.New();
  int count = 0;
  const char* const* const options = TQor_ColTransfGetForPantoneOptions(strategy, &count, "goec");
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(options[0], "Coated paper");
  EXPECT_STREQ(options[1], "Output Profile");
  // The process book offers no choice, and a caller may leave out the count.
  EXPECT_EQ(TQor_ColTransfGetForPantoneOptions(strategy, nullptr, "process"), nullptr);
  // The number is an index into the options above: 1 is the output profile, 0 the table for coated
  // paper.
  EXPECT_EQ(TQor_ColTransfGetForPantoneGUI(strategy, "goec"), 1);
  TQor_ColTransfSetForPantone(strategy, 0, "goec");
  EXPECT_EQ(TQor_ColTransfGetForPantoneGUI(strategy, "goec"), 0);
  EXPECT_EQ(TQor_ColTransfGetForPantone(strategy, "goec"), TQor::ColTransfPantoneOption::ConversionTable);
  ASSERT_EQ(TQor_ColTransfAdvItemAdd(strategy, -1, "Moss", "goec", {}, 0, nullptr, nullptr, nullptr), 0);
  // The item was added with the default option, so it follows the table chosen for its book.
  EXPECT_EQ(TQor_ColtransfAdvItemUseConversionTableValues(strategy, 0), 1);
}
