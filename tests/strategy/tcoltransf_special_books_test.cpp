/*
 * Checks which conversion tables a colour strategy offers for a special ink book, and what becomes
 * of a choice when tables or profiles change. Options are numbered by position: the conversion
 * tables come first and the output profile takes the last place, which is also where a strategy
 * starts. The second test is one sequence on one strategy, so each expectation rests on the steps
 * before it.
 */
#include <gmock/gmock.h>

#include "ink/book/tinkbookjson.h"
#include "strategy/strategies.h"

using Choice = TColTransf::TableChoice;
using Type = TQor::ColTransfType;
using enum TQor::ColTransfPantoneOption;

TEST(SpecialInkBooks, OfferTheirTablesForTheInksOfTheDestination) {
  const StrategyLibrary library;
  const struct {
    Type type;
    const char *destination, *book;
    std::vector<std::string> options;
  } cases[] = {{Type::Digital, kUncoated, "pms1000c", {"Coated paper", "Output Profile"}},
               {Type::Classic, kUncoated, "goec", {"Coated paper", "Output Profile"}},
               {Type::Digital, kSevenInks, "pms1000c", {"Output Profile"}},
               {Type::Orlend, kUncoated, "pms1000c", {"Output Profile"}},
               {Type::Digital, kUncoated, "PMS1000C", {}},
               {Type::Digital, kUncoated, "process", {}}};
  for (const auto& [type, destination, book, options] : cases) {
    SCOPED_TRACE(testing::Message() << "kind " << static_cast<int>(type) << ", " << destination << ", "
                                    << book);
    const auto strategy = library.New(kCoated, destination, type);
    EXPECT_EQ(strategy->GetForPantoneOptions(book), options);
    // Two options give position 1. The cast comes before the subtraction, so no options give -1,
    // which is raised to 0, and not a huge unsigned number.
    const int last = std::max<int>(static_cast<int>(options.size()) - 1, 0);
    EXPECT_EQ(strategy->GetForPantoneGUI(book), last);
    EXPECT_EQ(strategy->GetForPantone(book), OutputProfile);
    // Position 0 is a conversion table only if the output profile follows it as a second option.
    strategy->SetForPantone(0, book);
    EXPECT_EQ(strategy->GetForPantone(book), options.size() > 1 ? ConversionTable : OutputProfile);
  }
}

TEST(SpecialInkBooks, KeepTheChosenTableAsLongAsThereIsOne) {
  const StrategyLibrary library;
  const auto strategy = library.New(kCoated, kUncoated, Type::Digital);
  const auto expect = [&](TQor::ColTransfPantoneOption option, int position) {
    EXPECT_EQ(strategy->GetForPantone("goec"), option);
    EXPECT_EQ(strategy->GetForPantoneGUI("goec"), position);
  };
  strategy->SetForPantone(0, "goec");
  // A position of -1 leaves the earlier choice as it was.
  strategy->SetForPantone(-1, "goec");
  expect(ConversionTable, 0);
  const auto book = std::static_pointer_cast<TInkBookJson>(
      library.Get()->GetInkDatabase()->GetBook("goec", TInkDatabase::OpenBook::toEdit));
  // The new table takes a place before the chosen one, so the same choice moves from position 0 to
  // 1.
  ASSERT_TRUE(
      book->SetConversionTableValues(TQor::InkSet::CMYK, "another", "Another paper", "Moss", {0, 0.5, 1, 1}));
  expect(ConversionTable, 1);
  strategy->UpdateSpecialInkConversionTables(Choice::keep);
  expect(ConversionTable, 1);

  // Other inks have other tables, and the old ones come back without the choice.
  strategy->SetSrcDstProfiles(kCoated, kSevenInks, {}, {}, {});
  expect(OutputProfile, 0);
  strategy->SetSrcDstProfiles(kCoated, kUncoated, {}, {}, {});
  // With two tables now in the book, the output profile stands at position 2.
  expect(OutputProfile, 2);

  strategy->SetForPantone(1, "goec");
  expect(ConversionTable, 1);
  strategy->UpdateSpecialInkConversionTables(Choice::reset);
  expect(OutputProfile, 2);
  // A position past the three options is reported back unchanged but counts as the output profile.
  strategy->SetForPantone(7, "goec");
  expect(OutputProfile, 7);
}
