#include "ink/database/tinkdatabase.h"

#include <gtest/gtest.h>

#include "ink/database/inksettable.h"
#include "library/tlibrary.h"
#include "support/library_tree.h"

using TQor::InkBookType;
using TQor::InkInfo;
using TQor::InkSet;
using TQor::InkSetInk;

TEST(TInkDatabase, HasTheStandardInksInATreeWithoutBooks) {
  const LibraryTree tree;
  const auto library = tree.Open();
  const auto inks = library->Get()->GetInkDatabase();
  for (int number = 0; number < 9; ++number) {
    const InkInfo name(static_cast<InkSetInk>(number));
    const InkHandle ink = inks->NewInkByInfo(name);
    ASSERT_TRUE(ink) << name.GetInkName();
    EXPECT_EQ(ink->GetInkInfo(), name);
    EXPECT_EQ(ink->GetInkOnWhite()->GetProcess(), "spec");
    EXPECT_EQ(inks->GetTypeOfBook(name.GetBookName()), InkBookType::Local);
  }
  EXPECT_EQ(inks->NewInkByName("CLASSICcolors", "violet"), inks->NewInkByInfo(InkInfo(InkSetInk::Violet)));
  EXPECT_FALSE(inks->NewInkByName("process", "Violet"));
  EXPECT_EQ(inks->GetTypeOfBook("Spots"), InkBookType::None);
  EXPECT_FALSE(fs::exists(tree.root / "w/idb"));
}
