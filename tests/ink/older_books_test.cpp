/*
 * Works with ink books in the .res files of older programs, beside the newer JSON books: they are
 * found, changed, shared between programs, exported and migrated. The fixture makes such books in
 * a temporary library, and further TInkDatabase objects or forked processes play the other
 * programs. A database sees what others saved after Synchronize or Reload, or when it is created
 * afresh. For the last test this program replaces rename, so that a child can be killed at a
 * chosen point of its migration.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <set>
#include <sstream>

#include "colourdb/cdb_data.h"
#include "ink/book/tinkbookrdb.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/library_tree.h"
#include "tqor/inkdatabase.h"

using TQor::InkBookType;
using Existing = TInkBook::Existing;

namespace {

// Only a forked child sets this, in its own copy of the memory, so the renames of the test itself
// go on undisturbed.
int renamesBeforeKill = -1;  // of this program; negative when it lives on

// A library whose inks lie in the files of older programs.
class OlderInkBooks : public testing::Test {
 protected:
  // Fraction 0 is the solid and 1 the bare ground. Numbers such as 0.01234 and 0.6667 have more
  // than three decimals, so a format that rounds would be noticed.
  InkHandle Measured(double solid) const {
    const auto flat = [](double value) {
      Spectrum spectrum;
      spectrum.fill(value);
      return spectrum;
    };
    return std::make_shared<TInk>(handle->Get(), TInk::Description{.type = TInk::Type::Raster},
                                  TRealInk::Make({{0, flat(solid), flat(solid / 2), flat(0.01234)},
                                                  {0.6667, flat(0.5), flat(0.2), flat(0.01234)},
                                                  {1, flat(0.9), flat(0.4), flat(0.01234)}}));
  }
  // The second number of these functions is the third one of the book's own types: 1, 2, 1 is {1,
  // 1, 2} in GetDimensions, and place 0, 1, 0 is {0, 0, 1}. A failed ASSERT leaves only this
  // helper, and the test goes on.
  void MakeBook(const char* name, const char* guiName = "", const char* ink = "Blue") const {
    ASSERT_EQ(TIDB_CreateInkBook(handle, name, guiName, 1, 2, 1, InkBookType::Local, false, "M1"), 0);
    ASSERT_EQ(TIDB_AddInk(handle, name, 0, 1, 0, Measured(0.2), ink, false), 0);
    ASSERT_EQ(TIDB_SaveBook(handle, name), 0);
  }
  // Also checks that an error is told exactly when the migration fails.
  bool Migrate(const std::string& name) const {
    std::string error;
    const bool isDone = handle->Get()->GetInkDatabase()->MigrateBook(name, error);
    EXPECT_EQ(error.empty(), isDone) << error;
    return isDone;
  }

  // The order matters: the library is opened in the tree, and the database is taken from the
  // library.
  const LibraryTree tree;
  const std::shared_ptr<TQorLibrary> handle = tree.Open();
  const std::shared_ptr<TInkDatabase> inks = handle->Get()->GetInkDatabase();
};

}  // namespace

// Takes the place of the system's in this program: between two of them lies every state of files that belong
// together.
int rename(const char* from, const char* to) noexcept {
  // The kill comes before the rename it counts down to: with 2, two renames are done and the third
  // never happens. SIGKILL can't be caught, so nothing gets tidied up or flushed on the way out.
  if (renamesBeforeKill >= 0 && renamesBeforeKill-- == 0) kill(getpid(), SIGKILL);
  // Calling rename here would only call this function again.
  return renameat(AT_FDCWD, from, AT_FDCWD, to);
}

TEST_F(OlderInkBooks, AreFoundListedAndChangedLikeAnyOther) {
  EXPECT_EQ(TIDB_CreateInkBook(handle, "Shared", "", 1, 1, 1, InkBookType::UsedToBeCloud, false, ""), -1);
  MakeBook("Spots", "My spots");
  // Names are compared without regard to case, so "Spots" already has this one.
  EXPECT_EQ(TIDB_CreateInkBook(handle, "SPOTS", "", 1, 1, 1, InkBookType::Local, true, ""), -1);
  EXPECT_FALSE(inks->BookUsesNewFileFormat("Spots"));
  EXPECT_EQ(inks->GetTypeOfBook("Spots"), InkBookType::Local);
  MakeBook("Plain");
  char guiName[256];
  // A book made without a name for the user shows its own.
  EXPECT_EQ(TIDB_ZelNameToGUINameOfBook(handle, "plain", guiName), 0);
  EXPECT_STREQ(guiName, "Plain");
  EXPECT_EQ(inks->GetBooks(), (std::vector<std::string>{"ClassicColors", "Plain", "process", "Spots"}));
  EXPECT_EQ(inks->ResolveBookName("my SPOTS"), "Spots");
  EXPECT_TRUE(inks->NewInkByName("my spots", "blue"));

  // Another program, which has the book open, too.
  const auto other = TInkDatabase::Create(handle->Get());
  EXPECT_TRUE(other->NewInkByName("Spots", "Blue"));
  // The new name is only in memory until SaveBook. Meanwhile the other program sees the book
  // locked but its files unchanged, and it learns the new name only with Synchronize.
  EXPECT_TRUE(inks->RenameInk("Spots", "Blue", "Sky"));
  EXPECT_TRUE(other->BookIsLockedFromOutside("Spots"));
  EXPECT_FALSE(other->AnyBookIsChangedFromOutside());
  EXPECT_TRUE(inks->SaveBook("Spots"));
  EXPECT_TRUE(other->AnyBookIsChangedFromOutside());
  EXPECT_EQ(other->Synchronize(), 0);
  EXPECT_FALSE(other->AnyBookIsChangedFromOutside());
  EXPECT_TRUE(other->NewInkByName("Spots", "Sky"));

  EXPECT_TRUE(inks->SaveBookAs("Spots", "Copy", "A copy"));
  EXPECT_FALSE(inks->SaveBookAs("Spots", "Copy", "A copy"));
  EXPECT_TRUE(inks->NewInkByName("Copy", "Sky"));
  // The removal is written to "Copy" alone. In "Spots" it stays unsaved, so closing that book
  // drops it, and the next access reads the one ink from the files again.
  EXPECT_TRUE(inks->RemoveInk("Spots", "Sky") &&
              inks->SaveBookAs("Spots", "Copy", "Empty", Existing::replace));
  EXPECT_EQ(inks->GetNumberOfInksInBook("Copy"), 0);
  EXPECT_TRUE(inks->CloseBook("Spots"));
  EXPECT_EQ(inks->GetNumberOfInksInBook("Spots"), 1);
  // A book takes the place of its own kind only.
  ASSERT_TRUE(inks->CreateBook("New", {1, 1, 1}, InkBookType::Local) && inks->SaveBook("New"));
  EXPECT_FALSE(inks->SaveBookAs("New", "Copy", "New", Existing::replace));
  EXPECT_FALSE(inks->SaveBookAs("Spots", "New", "New", Existing::replace));

  EXPECT_EQ(TIDB_RemoveBook(handle, "Spots", false), 0);
  EXPECT_FALSE(inks->ResolveBookName("Spots"));
  // The other program still has the removed book open until it looks at the files again.
  other->Synchronize();
  EXPECT_FALSE(other->NewInkByName("Spots", "Sky"));
}

TEST_F(OlderInkBooks, LoseNoInkOfSeveralPrograms) {
  MakeBook("Spots");
  constexpr int kPrograms = 3, kInks = 3;
  for (int program = 0; program < kPrograms; ++program)
    if (fork() == 0) {
      // Each child opens the books for itself, as a separate program would, instead of using what
      // the parent has loaded.
      const auto mine = TInkDatabase::Create(handle->Get());
      bool isAdded = true;
      // Saving after each single ink makes the programs take turns, so one that wrote back an
      // outdated book would lose inks of the others. Names don't collide: program 2 adds "6", "7"
      // and "8".
      for (int i = 0; i < kInks; ++i)
        isAdded &= mine->AddInk("Spots", {}, *Measured(0.1 * i), std::to_string(program * kInks + i)) &&
                   mine->SaveBook("Spots");
      // Unlike exit, this runs no exit handlers or static destructors, which belong to the
      // parent's test run.
      _exit(isAdded ? 0 : 1);
    }
  for (int program = 0, result = -1; program < kPrograms; ++program) {
    // Children may end in any order. A status of 0 means that one ended by itself and had added
    // all its inks.
    wait(&result);
    EXPECT_EQ(result, 0);
  }
  inks->Synchronize();
  EXPECT_EQ(inks->GetNumberOfInksInBook("Spots"), 1 + kPrograms * kInks);
  for (int i = 0; i < kPrograms * kInks; ++i) {
    const InkHandle ink = inks->NewInkByName("Spots", std::to_string(i));
    ASSERT_TRUE(ink && ink->GetRealInk()) << i;
    // The solid tells which pass wrote the ink: "7" is 7 % 3 = 1, so 0.1.
    EXPECT_EQ(ink->GetRealInk()->GetSolid()[0], 0.1 * (i % kInks)) << i;
  }
}

TEST_F(OlderInkBooks, CountBeforeTheInksThatAreInAnyLibrary) {
  EXPECT_TRUE(inks->NewInkByName("process", "Cyan")->IsSingleMeasurementInk());
  MakeBook("Press", "", "Cyan");
  // As other programs may have put it there.
  const fs::path folder = tree.root / "w/idb";
  std::string text = ReadFile(folder / "cb_Press_pos.res").value();
  // The inks of "Press" are now a book called "process". It hides the library's own book as a
  // whole and isn't merged with it, so Cyan is the measured ink and Magenta is gone.
  ASSERT_TRUE(SaveFile(folder / "cb_process_pos.res", text));
  EXPECT_EQ(inks->Reload(), 0);
  EXPECT_TRUE(inks->NewInkByName("process", "Cyan")->IsRealInk());
  EXPECT_FALSE(inks->NewInkByName("process", "Magenta"));
  EXPECT_TRUE(inks->NewInkByName("ClassicColors", "Red"));
}

TEST_F(OlderInkBooks, AreExchangedAsJsonBooks) {
  MakeBook("Spots");
  std::stringstream stream;
  EXPECT_TRUE(inks->ExportBookToStream("Spots", stream));
  EXPECT_TRUE(inks->ImportBookFromStream("From stream", "", stream, Existing::keep));
  // It would be hidden by the older one.
  stream.seekg(0);
  // Reading starts over at the beginning, so the content is good and only the name can be the
  // reason for the refusal.
  EXPECT_FALSE(inks->ImportBookFromStream("Spots", "", stream, Existing::replace));
  const std::string archive = (tree.folder.Path() / "archive").string();
  EXPECT_EQ(TIDB_ExportInkBook(handle, "Spots", archive.c_str(), nullptr), 0);
  EXPECT_EQ(TIDB_ImportInkBook(handle, archive.c_str(), "From archive", nullptr), 0);
  // Nor does one take the name of an older book that isn't saved yet.
  ASSERT_EQ(TIDB_CreateInkBook(handle, "New", "", 1, 1, 1, InkBookType::Local, false, ""), 0);
  std::string error;
  EXPECT_FALSE(inks->ImportBook(archive, "New", error));
  EXPECT_THAT(error, testing::StartsWith("Temporary book name already exists!"));
  for (const Existing existing : {Existing::keep, Existing::replace}) {
    // Earlier reads may have left the stream in a failed state, in which seekg does nothing.
    stream.clear();
    stream.seekg(0);
    EXPECT_FALSE(inks->ImportBookFromStream("New", "", stream, existing));
  }
  EXPECT_FALSE(inks->BookUsesNewFileFormat("New"));
  for (const char* const name : {"From stream", "From archive"}) {
    EXPECT_TRUE(inks->BookUsesNewFileFormat(name));
    const InkHandle ink = inks->NewInkByName(name, "Blue");
    ASSERT_TRUE(ink && ink->GetRealInk()) << name;
    EXPECT_EQ(ink->GetRealInk()->GetTints().size(), 3u);
  }
}

TEST_F(OlderInkBooks, BecomeJsonBooksWithAllTheyHave) {
  MakeBook("My spots", "Spots");
  // This handle outlives the older files, so the migrated ink can be compared with it.
  const InkHandle before = inks->NewInkByName("My spots", "Blue");
  EXPECT_TRUE(Migrate("My spots"));
  // Migrating a book that is a JSON book already succeeds and changes nothing that is checked
  // below.
  EXPECT_TRUE(Migrate("My spots"));
  EXPECT_FALSE(Migrate("missing"));
  // No JSON book can have such a name.
  MakeBook("../Spots");
  // The refused book stays usable. It has to be removed afterwards because no .res file may be
  // left in the folder further down.
  EXPECT_FALSE(Migrate("../Spots"));
  EXPECT_TRUE(inks->NewInkByName("../Spots", "Blue"));
  ASSERT_EQ(TIDB_RemoveBook(handle, "../Spots", true), 0);
  const auto book = inks->GetBook("My spots");
  ASSERT_TRUE(book);
  EXPECT_TRUE(inks->BookUsesNewFileFormat("My spots"));
  EXPECT_EQ(book->GetGuiName(), "Spots");
  EXPECT_EQ(book->GetMeasurementCondition(), "M1");
  EXPECT_EQ(book->GetDimensions(), (TBookDimensions{1, 1, 2}));
  EXPECT_EQ(book->GetPositionOfInk("Blue"), (TBookPosition{0, 0, 1}));
  EXPECT_TRUE(book->GetInk("Blue")->IsSameInk(*before));
  // JSON keeps the full number here, not one rounded to three decimals.
  EXPECT_DOUBLE_EQ(book->GetInk("Blue")->GetRealInk()->GetTints()[0].onBlack[0], 0.01234);
  for (const fs::path& file : ListFiles(tree.root / "w/idb", "res")) ADD_FAILURE() << file;
  // The older files are moved aside, not deleted, in a folder for each book. A space is written as
  // ~20 in their names.
  EXPECT_TRUE(fs::exists(tree.root / "w/idb/migrated/My~20spots/cb_My~20spots_pos.res"));
  EXPECT_TRUE(fs::exists(tree.root / "w/idb/migrated/My~20spots/My~20spots_cdb/cdb_group.res"));

  // The dot gain of its inks is that of its printing technique.
  const auto news = TInkBookRdb::Create(
      handle->Get(), {.name = "News", .dimensions = {1, 1, 1}, .printingTechnique = "newspaper"});
  ASSERT_TRUE(news->AddInk(*Measured(0.2), {}, "Blue") && news->Flush());
  ASSERT_TRUE(Migrate("News"));
  // A new database has nothing in memory, so the technique must come from the migrated file.
  EXPECT_EQ(
      TInkDatabase::Create(handle->Get())->NewInkByName("News", "Blue")->GetDescription().printingTechnique,
      "newspaper");
}

// An older program, or a restored backup, brings the older files back.
TEST_F(OlderInkBooks, TakeNobodysPlaceWhenTheyComeBack) {
  MakeBook("Spots");
  ASSERT_TRUE(Migrate("Spots"));
  // This ink is only in the JSON book, which makes a loss of that book visible.
  ASSERT_TRUE(inks->AddInk("Spots", {}, *Measured(0.3), "Work") && inks->SaveBook("Spots"));
  fs::copy(tree.root / "w/idb/migrated/Spots", tree.root / "w/idb",
           fs::copy_options::recursive | fs::copy_options::overwrite_existing);
  // With both there, the older files come first, as they did before the migration.
  ASSERT_FALSE(inks->BookUsesNewFileFormat("Spots"));
  std::string error;
  // Migrating now would have to overwrite the JSON book and lose "Work".
  EXPECT_FALSE(inks->MigrateBook("Spots", error));
  EXPECT_EQ(error, "Can not migrate ink book Spots: another book has its name");
  // Only the older book goes, and the JSON book it had hidden appears again.
  ASSERT_EQ(TIDB_RemoveBook(handle, "Spots", true), 0);
  EXPECT_TRUE(inks->NewInkByName("Spots", "Work"));
}

// Other programs have left out, or told wrongly, what has a default.
TEST_F(OlderInkBooks, CanBeChangedAndMigratedWithoutWhatHasADefault) {
  // Each row spoils one entry in one file: a page count of 0, a colour count of 9 for two inks, a
  // misspelt word, or a section that no longer bears its ink's name.
  const struct {
    const char *file, *from, *to;
  } cases[] = {{"cb_Spots_pos", "nr_of_pages=\t1", "nr_of_pages=\t0"},
               {"cb_Spots_pos", "nr_of_colours=\t2", "nr_of_colours=\t9"},
               {"idb_Spots_gen", "COLOR", "COLOUR"},
               {"idb_Spots_ksras", "[Plain]", "[Unknown]"}};
  const double lab[] = {50, 40, 30};
  const auto flat = [](double value) {
    Spectrum spectrum;
    spectrum.fill(value);
    return spectrum;
  };
  const TInk plain(
      handle->Get(), {.type = TInk::Type::Raster},
      TRealInk::Make({{0, flat(0.2), flat(0.1), flat(0.01)}, {1, flat(0.9), flat(0.4), flat(0.01)}}));
  for (const auto& [file, from, to] : cases) {
    SCOPED_TRACE(to);
    // The format has to be named, since CreateBook makes JSON books otherwise. Three places are
    // enough for the two inks and the one added later.
    ASSERT_TRUE(inks->CreateBook("Spots", {1, 3, 1}, InkBookType::Local, {}, {},
                                 TInkDatabase::BookFormat::resourceFiles));
    ASSERT_TRUE(inks->AddInk("Spots", {}, *inks->NewColorInk("lab", lab, 0), "Lab") &&
                inks->AddInk("Spots", {}, plain, "Plain") && inks->SaveBook("Spots"));
    const fs::path path = tree.root / "w/idb" / (std::string(file) + ".res");
    std::string text = ReadFile(path).value();
    // A text that isn't found would make replace throw, so the test stops here and shows the file.
    ASSERT_NE(text.find(from), text.npos) << text;
    ASSERT_TRUE(SaveFile(path, text.replace(text.find(from), std::string_view(from).size(), to)));
    inks->Reload();
    EXPECT_TRUE(inks->AddInk("Spots", {}, *Measured(0.3), "New") && inks->SaveBook("Spots"));
    EXPECT_TRUE(Migrate("Spots"));
    EXPECT_EQ(inks->GetNumberOfInksInBook("Spots"), 3);
    EXPECT_EQ(inks->NewInkByName("Spots", "Plain")->GetRealInk()->GetTints().size(), 2u);
    // The next row starts with a new book of the same name.
    ASSERT_EQ(TIDB_RemoveBook(handle, "Spots", true), 0);
  }
}

// Somebody has given by hand with what a press prints two of the inks.
TEST_F(OlderInkBooks, KeepTheAmountsThatWereGivenForPresses) {
  const auto library = handle->Get();
  MakeBook("Spots");
  // These two are colours, whereas "Blue" from MakeBook is a measured ink. Their amounts lie in
  // different files below, and "Gold" gets none.
  for (const char* const ink : {"Red", "Gold"}) {
    const double lab[] = {50, 40, 30};
    ASSERT_TRUE(inks->AddInk("Spots", {}, *inks->NewColorInk("lab", lab, 0), ink));
  }
  ASSERT_TRUE(inks->SaveBook("Spots"));
  ProcHeader header = MakeHeaderOfKind("print");
  header.name = "Sheetfed";
  header.guiName = "Our press";
  header.isTable = header.isInDatabase = header.isComplete = true;
  for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
    header.inks.push_back({ink, "process"});
  ASSERT_EQ(library->GetProcFac()->AddProc(header), 0);
  const auto colours = cdb_open(library, "idb.Spots_cdb");
  // The book's colour group is told that it has amounts for this press before the files with them
  // are written.
  ASSERT_TRUE(cdb_gr_set_proc_support(*colours, "Spots", "Sheetfed", true) && cdb_update_group(*colours));
  const fs::path folder = tree.root / "w/idb/Spots_cdb";
  // Amounts run from 0 to 200 for full ink and are read as 1 - v / 200: 200 100 0 0 becomes 0,
  // 0.5, 1, 1, and the 150 of "Red" becomes 0.25.
  ASSERT_TRUE(SaveFile(folder / "cdb_spots_sheetfed.res", "[global]\n[Blue_100_w]\nv=200 100 0 0\n"));
  ASSERT_TRUE(SaveFile(folder / "cdb_spotscol_sheetfed.res", "[global]\n[Red_100_w]\nv=0 150 200 0\n"));
  inks->Reload();

  // They stay with their ink, and other inks don't get them.
  const double lab[] = {20, 0, 0};
  const InkHandle dark = inks->NewColorInk("lab", lab, 0);
  // Another ink now bears the name under which the amounts were written. Looking them up by name
  // alone would give them to the wrong one.
  ASSERT_TRUE(inks->RenameInk("Spots", "Red", "Rouge") && inks->AddInk("Spots", {}, *dark, "Red"));
  // Takes the database as a parameter, so that the same check serves the one with unsaved changes
  // and new ones that read the files.
  const auto expectRouge = [](TInkDatabase& database, const char* book) {
    EXPECT_TRUE(database.GetConversionTableValues("Sheetfed", book, "Rouge")) << book;
    EXPECT_TRUE(database.GetConversionTableValues("Sheetfed", book, "Blue")) << book;
    EXPECT_FALSE(database.GetConversionTableValues("Sheetfed", book, "Red")) << book;
  };
  expectRouge(*inks, "Spots");
  ASSERT_TRUE(inks->SaveBook("Spots") && inks->SaveBookAs("Spots", "Copy", "Copy"));
  for (const char* const book : {"Spots", "Copy"}) expectRouge(*TInkDatabase::Create(library), book);
  // The ink gets its first name back and is then replaced by a variant of itself with another
  // opacity, which has to keep the amounts too.
  ASSERT_TRUE(inks->RemoveInk("Spots", "Red") && inks->RenameInk("Spots", "Rouge", "Red") &&
              inks->AddInk("Spots", {}, *inks->NewChangedOpacity(*inks->NewInkByName("Spots", "Red"), 0.5),
                           "Red", Existing::replace) &&
              inks->SaveBook("Spots"));

  // The first pass asks the older files and the second the migrated book, and both have to give
  // the same answers.
  for (const bool isMigrated : {false, true}) {
    ASSERT_TRUE(!isMigrated || Migrate("Spots"));
    const auto tables = inks->GetConversionTables("Spots", TQor::InkSet::CMYK);
    ASSERT_EQ(tables.size(), 1u);
    EXPECT_EQ(tables[0].name, "Sheetfed");
    EXPECT_EQ(tables[0].guiName, "Our press");
    using Values = std::vector<double>;
    EXPECT_EQ(inks->GetConversionTableValues("Sheetfed", "Spots", "Blue"), (Values{0, 0.5, 1, 1}));
    EXPECT_EQ(inks->GetConversionTableValues("Sheetfed", "Spots", "Red"), (Values{1, 0.25, 0, 1}));
    EXPECT_FALSE(inks->GetConversionTableValues("Sheetfed", "Spots", "Gold"));
    // Asked for its values on this press, the ink gives the amounts set by hand.
    const auto printed = inks->NewInkByName("Spots", "Red")->GetValue("Sheetfed", {});
    ASSERT_TRUE(printed);
    EXPECT_EQ(printed->values, (Values{1, 0.25, 0, 1}));
  }
}

// That one has not been told to look for changes of others.
TEST_F(OlderInkBooks, AreThereForProgramsThatUsedThemWhenAnotherOneMigratesThem) {
  MakeBook("Spots");
  MakeBook("Unused");
  const auto other = TQor_Init(tree.root.string(), "", nullptr, false, true);
  // The other program has this book open when it is migrated, but has never touched "Unused".
  // Nothing below makes it synchronize.
  const InkHandle before = TIDB_GetInk(other, "Spots", "Blue");
  ASSERT_TRUE(before);
  ASSERT_TRUE(Migrate("Spots") && Migrate("Unused"));
  const std::vector<std::string> books = TIDB_GetBooks(other, InkBookType::PositionFile);
  EXPECT_EQ(books, TIDB_GetBooks(handle, InkBookType::PositionFile));
  // A book that is listed both as an older and as a JSON book would count twice.
  EXPECT_EQ(std::ranges::count(books, "Unused"), 1);
  const InkHandle now = TIDB_GetInk(other, "Spots", "Blue");
  ASSERT_TRUE(now);
  EXPECT_TRUE(now->IsSameInk(*before));
}

// A book that was migrated when its program was killed is the old or the new one, and can be migrated then.
TEST_F(OlderInkBooks, AreThereWhenAProgramIsKilledWhileItMigratesThem) {
  std::set<bool> isMigrated;
  // The first JSON book of a library also needs a new list of books, which adds states to pass
  // through. The second round finds that list there.
  for (const bool isFirstJsonBook : {true, false}) {
    int result = 0;
    // Each pass lets one more rename happen before the kill, until a child gets through alive. By
    // then a kill before each single rename has been tried.
    for (int renames = 0; renames == 0 || WIFSIGNALED(result); ++renames) {
      SCOPED_TRACE(renames);
      if (isFirstJsonBook)
        for (const char* const list : {"inkbooks.json", "inkbooks.bck"})
          fs::remove(tree.root / "w/idb" / list);
      MakeBook("Spots");
      if (fork() == 0) {
        renamesBeforeKill = renames;
        std::string error;
        _exit(TInkDatabase::Create(handle->Get())->MigrateBook("Spots", error) ? 0 : 1);
      }
      wait(&result);
      inks->Synchronize();
      const InkHandle ink = inks->NewInkByName("Spots", "Blue");
      // Wherever the kill came, the book must be there with its measured ink, before anything is
      // repaired.
      ASSERT_TRUE(ink && ink->GetRealInk());
      // Notes which of the two kinds the kill has left.
      isMigrated.insert(inks->BookUsesNewFileFormat("Spots"));
      // A migration left half done must not stand in the way of the next one.
      ASSERT_TRUE(Migrate("Spots"));
      ASSERT_TRUE(inks->NewInkByName("Spots", "Blue")->IsSameInk(*ink));
      ASSERT_EQ(TIDB_RemoveBook(handle, "Spots", true), 0);
    }
    EXPECT_EQ(result, 0);
  }
  // Both kinds were seen, so the kills fell on either side of the moment when the JSON book takes
  // over.
  EXPECT_EQ(isMigrated.size(), 2u);
}
