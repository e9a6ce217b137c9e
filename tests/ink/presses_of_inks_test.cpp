/*
 * Follows a saved press whose only ink belongs to a book, while that ink is recoloured, renamed,
 * removed or carried to another library. The inks are greys, so one lightness tells which colour
 * the press prints: 30 is the first one, and 60 and 80 come later. Most checks are made twice, in
 * the library that is open and in one opened anew on the same tree, which has to rely on what was
 * saved. The last tests cover refusals, where following the ink would change a strategy unnoticed
 * or where the press cannot be rewritten.
 */
#include "ink/presses_of_inks.h"

#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>

#include "ink/database/tinkdatabase.h"
#include "ink/tink.h"
#include "library/tlibrary.h"
#include "support/library_tree.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_archives.h"

namespace {

using Library = std::shared_ptr<TQorLibrary>;

// Giving the same name again replaces the colour, as the tests do to go from 30 to 60. The book is
// saved at once, so that a library opened later finds the new colour.
void PutInk(const Library& library, const char* name, double lightness) {
  const double lab[] = {lightness, 0, 0};
  const auto ink = TIDB_GetColorInk(library, "lab", lab, 1, nullptr, nullptr, nullptr);
  EXPECT_EQ(TIDB_AddInk(library, "Mine", -1, 0, 0, ink, name, true), 0);
  EXPECT_EQ(TIDB_SaveBook(library, "Mine"), 0);
}

// With a press that is made of the ink "Brand" alone.
void MakeBookAndPress(const Library& library, bool isJson) {
  // A failing ASSERT leaves only this function, and the calling test goes on.
  ASSERT_EQ(TIDB_CreateInkBook(library, "Mine", "", 1, 2, 2, TQor::InkBookType::Local, isJson, ""), 0);
  PutInk(library, "Brand", 30);
  const auto press =
      TQor_ProcNew(library, {TIDB_GetInk(library, "Mine", "Brand")}, -1, "", nullptr, 0, nullptr, true);
  ASSERT_EQ(TQor_ProcSave(press, "Press", true, nullptr, nullptr), 0);
}

// The press is looked up by name at each call instead of being kept, so a change of its ink in
// between can count. It has one ink, so a single 0 is the whole device and prints the solid.
double LightnessOfPress(const Library& library) {
  const double solid = 0;
  double lab[3] = {-1};
  EXPECT_EQ(TQor_ProcToLAB(TQor_ProcDBNew(library, "Press"), false, &solid, lab, nullptr, 1), 0);
  return lab[0];
}

}  // namespace

// The file of the press tells the colour that the ink had first.
TEST(PressOfInks, GoesOnWithTheLastColourOfItsInk) {
  // Each case first recolours the ink to 60 and then takes it away from its name. A press that
  // fell back on its own file would print 30 again.
  const struct {
    const char* what;
    // A plain function pointer, so the lambdas of the table may not capture anything.
    int (*change)(const Library&);
    bool follows;  // the ink under its new name
  } cases[] = {
      {"renamed",
       [](const Library& library) {
         return TIDB_RenameInk(library, "Mine", "Brand", "Between") |
                TIDB_RenameInk(library, "Mine", "Between", "New") | TIDB_SaveBook(library, "Mine");
       },
       true},
      {"removed",
       [](const Library& library) {
         return TIDB_RemoveInk(library, "Mine", "Brand") | TIDB_SaveBook(library, "Mine");
       },
       false},
      {"without a book", [](const Library& library) { return TIDB_RemoveBook(library, "Mine", true); },
       false},
      {"with another book in the place of its own",
       [](const Library& library) {
         // The new book holds no ink "Brand", so the press loses its ink although a book "Mine" is
         // still there. The format is that of the book being replaced, so each run stays with one
         // format.
         const auto inks = library->Get()->GetInkDatabase();
         const auto format = inks->BookUsesNewFileFormat("Mine") ? TInkDatabase::BookFormat::json
                                                                 : TInkDatabase::BookFormat::resourceFiles;
         const bool isDone = inks->CreateBook("Other", {1, 1, 1}, TQor::InkBookType::Local, {}, {}, format) &&
                             inks->SaveBook("Other") &&
                             inks->SaveBookAs("Other", "Mine", "Mine", TInkBook::Existing::replace);
         return isDone ? 0 : -1;
       },
       false}};
  for (const bool isJson : {true, false})
    for (const auto& [what, change, follows] : cases) {
      SCOPED_TRACE(what);
      // Each case gets a tree of its own, as it changes books and presses on disk.
      const LibraryTree tree;
      Library library = tree.Open();
      MakeBookAndPress(library, isJson);
      PutInk(library, "Brand", 60);
      ASSERT_EQ(change(library), 0);
      EXPECT_NEAR(LightnessOfPress(library), 60, 0.1);
      EXPECT_NEAR(LightnessOfPress(tree.Open()), 60, 0.1);
      if (!follows) continue;
      // Only a renamed ink still has a link to follow: recolouring "New" must reach a press that
      // was made with "Brand".
      PutInk(library, "New", 80);
      EXPECT_NEAR(LightnessOfPress(library), 80, 0.1);
      EXPECT_NEAR(LightnessOfPress(tree.Open()), 80, 0.1);
    }
}

// Its plates are called as at home, and it follows the book of its ink once the library has that.
TEST(PressOfInks, KeepsItsInkInAnotherLibrary) {
  // The other tree has no book "Mine" at first, so the imported press must bring the colour 30
  // along and still name the ink by its book. When the book appears with a "Brand" of 60, the
  // press takes that colour, in the same library and after reopening.
  const LibraryTree home, tree;
  MakeBookAndPress(home.Open(), true);
  const std::string file = (home.root / "press.zip").string();
  ASSERT_EQ(TQor_ProcExport(TQor_ProcDBNew(home.Open(), "Press"), file.c_str()), 0);

  const Library library = tree.Open();
  ASSERT_EQ(TQor_ProcSave(TQor_ProcNewImport(library, file.c_str(), 0, "Press"), "Press"), 0);
  for (const Library& site : {library, tree.Open()}) {
    EXPECT_NEAR(LightnessOfPress(site), 30, 0.1);
    EXPECT_EQ(TQor_ProcGetInks(TQor_ProcDBNew(site, "Press"))[0]->GetInkInfo(),
              TQor::InkInfo("Mine", "Brand"));
  }
  ASSERT_EQ(TIDB_CreateInkBook(library, "Mine"), 0);
  PutInk(library, "Brand", 60);
  for (const Library& site : {library, tree.Open()}) EXPECT_NEAR(LightnessOfPress(site), 60, 0.1);

  TQor_TakeMessages();
  // By now the library's "Brand" is 60 and that of the file 30, so a second import is refused
  // under a new name as well as over the existing press. The messages are emptied first, so that
  // the text must come from these calls.
  for (const auto& [ifExists, name] : {std::pair(0, "Other"), {2, "Press"}}) {
    EXPECT_FALSE(TQor_ProcNewImport(library, file.c_str(), ifExists, name));
    EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("Brand of book Mine"));
  }
}

// Else the strategy would print otherwise than at home, without a word.
TEST(PressOfInks, IsRefusedInArchivesOfStrategiesWhereItsInkIsAnotherOne) {
  // The strategy uses "Press" on both sides, and its archive is made where "Brand" is 30. At the
  // other site the ink is 60, so the import must fail and name the reason: the process if the site
  // has one of that name, else the ink.
  const LibraryTree home;
  const Library library = home.Open();
  MakeBookAndPress(library, true);
  const auto fileOf = [&](const char* name) { return (home.root / name).string(); };
  const auto strategy =
      TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", "Press", "Press", {});
  ASSERT_EQ(TQor_ColTransfSave(strategy, "Strategy"), 0);
  ASSERT_EQ(TQor_ColTransfExport(TQor_ColTransfDBNew(library, "Strategy"), fileOf("strategy").c_str()), 0);
  ASSERT_EQ(TQor_ProcExport(TQor_ProcDBNew(library, "Press"), fileOf("press").c_str()), 0);

  for (const bool hasPress : {false, true}) {
    const LibraryTree tree;
    const Library site = tree.Open();
    // The press has to arrive before the book does. With a "Brand" of 60 already there, its import
    // would itself be refused.
    if (hasPress) TQor_ProcSave(TQor_ProcNewImport(site, fileOf("press").c_str(), 0, "Press"), "Press");
    ASSERT_EQ(TIDB_CreateInkBook(site, "Mine"), 0);
    PutInk(site, "Brand", 60);
    const auto arrived = TQor_ColTransfNew(site, TQor::ColTransfType::Classic);
    EXPECT_EQ(TQor_ColTransfImport(arrived, fileOf("strategy").c_str()), -1);
    EXPECT_THAT(TQor_ColTransfGetError(arrived),
                testing::HasSubstr(hasPress ? "own process Press" : "own ink Brand in book Mine"));
  }
}

// All folders but "idb" are moved from "w" to "r", so the press can be opened but no longer
// written. Removing its ink is then refused, and the ink must still be in the book afterwards, not
// half removed.
TEST(PressOfInks, KeepsItsInkWhenItCanOnlyBeRead) {
  const LibraryTree tree;
  MakeBookAndPress(tree.Open(), true);
  for (const auto& folder : fs::directory_iterator(tree.root / "w")) {
    if (folder.path().filename() == "idb") continue;
    const fs::path shipped = tree.root / "r" / folder.path().filename();
    fs::copy(folder.path(), shipped, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    fs::remove_all(folder.path());
  }
  const Library library = tree.Open();
  ASSERT_TRUE(TQor_ProcDBNew(library, "Press"));
  EXPECT_EQ(TIDB_RemoveInk(library, "Mine", "Brand"), -1);
  EXPECT_TRUE(TIDB_GetInk(library, "Mine", "Brand"));
}
