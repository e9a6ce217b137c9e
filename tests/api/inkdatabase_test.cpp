/*
 * Runs the exported ink database functions against library trees on disk: with nothing to work on,
 * through the life of a book, and on the way from one library to another. Most cases open a tree,
 * create a book, add copies of the inks in "process" and then check return codes, names and
 * content hashes. A change counts as kept when it is still there after a reload or in a library
 * opened later. Texts come back in a Buffer, which also shows whether a function wrote too far.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "support/library_tree.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"

using TQor::InkBookType;
using TQor::InkInfo;
using TQor::InkSet;
using TQor::InkSetInk;

namespace {

using LibraryHandle = std::shared_ptr<TQorLibrary>;
using InkHandle = std::shared_ptr<TInk>;

// What hosts give to be filled, with a mark behind it.
struct Buffer {
  // No zero is among the bytes at first, so Text may be asked only after a function has written
  // its own.
  Buffer() { std::memset(bytes, 'x', sizeof bytes); }
  // Lets a Buffer stand where the functions take a char pointer.
  operator char*() { return bytes; }
  std::string_view Text() const { return bytes; }
  // The functions may use 256 bytes, from 0 to 255. The byte behind them has to keep its mark.
  bool IsWhole() const { return bytes[256] == 'x'; }

  char bytes[257];
};

}  // namespace

// An empty library, and empty texts, give the same answers.
TEST(InkDatabaseExports, AnswerForNothing) {
  const LibraryTree tree;
  for (const LibraryHandle& library : {LibraryHandle(), tree.Open()}) {
    Buffer book, ink;
    EXPECT_FALSE(TIDB_GetInk(library, nullptr, nullptr));
    EXPECT_FALSE(TIDB_GetInk(library, InkInfo()));
    const char* error = nullptr;
    EXPECT_FALSE(TIDB_GetColorInk(library, nullptr, nullptr, 0, nullptr, &error, nullptr));
    // The reason is given even when there is no library to ask.
    EXPECT_TRUE(error);
    // Promises two books but gives no list of them. The next line leaves out the buffer too.
    EXPECT_FALSE(TIDB_SearchForInk(library, nullptr, nullptr, nullptr, 2, book));
    EXPECT_FALSE(TIDB_SearchForInk(library, nullptr, nullptr, nullptr, 0, nullptr));
    EXPECT_EQ(TIDB_ZelNameToGUINameOfBook(library, nullptr, book), -1);
    EXPECT_EQ(TIDB_ZelNameToGUINameOfInk(library, nullptr, nullptr, ink), -1);
    EXPECT_EQ(TIDB_GUINameToZelNameOfBook(library, nullptr, book, InkBookType::PositionFile), -1);
    EXPECT_EQ(TIDB_GUINameToZelNameOfInk(library, nullptr, nullptr, ink), -1);
    EXPECT_EQ(TIDB_PSNameToQVNameOfInk(library, nullptr, book, ink), -1);
    // A failed call leaves an empty text and not the old bytes: an untouched buffer would begin
    // with x.
    EXPECT_TRUE(book.Text().empty() && ink.Text().empty());
    EXPECT_EQ(TIDB_PSNameToQVNameOfInk(library, nullptr, nullptr, nullptr), -1);

    EXPECT_TRUE(TIDB_GetInksInBook(library, nullptr).empty());
    EXPECT_FALSE(TIDB_BookExists(library, nullptr));
    EXPECT_FALSE(TIDB_BookIsCloudBook(library, nullptr));
    EXPECT_FALSE(TIDB_BookIsLockedFromOutside(library, nullptr));
    EXPECT_EQ(TIDB_CreateInkBook(library, nullptr, nullptr, 1, 1, 1, InkBookType::Local, true, nullptr), -1);
    EXPECT_EQ(TIDB_SaveBook(library, nullptr), -1);
    EXPECT_EQ(TIDB_CloseBook(library, nullptr), -1);
    EXPECT_EQ(TIDB_RemoveBook(library, nullptr, true), -1);
    EXPECT_EQ(TIDB_ExportInkBook(library, nullptr, nullptr, nullptr), -1);
    EXPECT_EQ(TIDB_ImportInkBook(library, nullptr, nullptr, nullptr), -1);
    EXPECT_EQ(TIDB_AddInk(library, nullptr, 0, 0, 0, nullptr, nullptr, false), -1);
    EXPECT_EQ(TIDB_RenameInk(library, nullptr, nullptr, nullptr), -1);
    EXPECT_EQ(TIDB_MoveInk(library, nullptr, nullptr, 0, 0, 0), -1);
    EXPECT_EQ(TIDB_RemoveInk(library, nullptr, nullptr), -1);
  }
  // From here on there is no library or no ink at all, since an open library would give real
  // answers to some of these.
  EXPECT_TRUE(TIDB_GetBooks(nullptr, InkBookType::PositionFile).empty());
  EXPECT_EQ(TIDB_Reload(nullptr), -1);
  EXPECT_TRUE(TIDB_GetInkSetInks(nullptr, {nullptr}).empty());
  EXPECT_EQ(TIDB_GetInkSetNumber(nullptr, {}, true), InkSet::Unknown);
  EXPECT_FALSE(TIDB_GetInkCopy(nullptr));
  bool failed = false;
  EXPECT_EQ(TIDB_InkGetContentHash(nullptr, &failed), "");
  EXPECT_TRUE(failed);
}

TEST(InkDatabaseExports, WorkWithABook) {
  const LibraryTree tree;
  const auto library = tree.Open();
  const InkHandle cyan = TIDB_GetInk(library, "process", "cyan");
  // The name shown is longer than a Buffer can take, while the book's own name fits.
  const std::string longName(200, 'n'), longGuiName(300, 'g');
  ASSERT_EQ(TIDB_CreateInkBook(library, longName.c_str(), longGuiName.c_str(), 1, 2, 3, InkBookType::Local,
                               true, "M1"),
            0);
  const char* const book = longName.c_str();
  // The book was made with 1, 2 and 3, and counting starts at 0, so this is its last place.
  EXPECT_EQ(TIDB_AddInk(library, book, 0, 1, 2, cyan, "Spot_1", false), 0);
  // That place is taken now, so a second ink is refused there. With -1 the next call asks for no
  // certain place and succeeds.
  EXPECT_EQ(TIDB_AddInk(library, book, 0, 1, 2, cyan, "Gold", false), -1);
  EXPECT_EQ(TIDB_AddInk(library, book, -1, 0, 0, cyan, "Gold", false), 0);
  // Inks are found whatever the case of their letters: "gold" means Gold.
  EXPECT_EQ(TIDB_MoveInk(library, book, "gold", 0, 1, 0), 0);
  EXPECT_EQ(TIDB_RenameInk(library, book, "gold", "Silver"), 0);
  EXPECT_EQ(TIDB_SaveBook(library, book), 0);
  // Removed after the book was saved. The reload reads the saved state again, which is why Silver
  // is back in the list below.
  EXPECT_EQ(TIDB_RemoveInk(library, book, "Silver"), 0);
  EXPECT_EQ(TIDB_Reload(library), 0);

  EXPECT_TRUE(TIDB_BookExists(library, book));
  EXPECT_FALSE(TIDB_BookIsCloudBook(library, book));
  EXPECT_FALSE(TIDB_BookIsLockedFromOutside(library, book));
  EXPECT_EQ(TIDB_GetBooks(library, InkBookType::PositionFile),
            (std::vector<std::string>{"ClassicColors", longName, "process"}));
  // The ink added as Spot_1 is listed as "Spot 1": the underscore has become a space.
  EXPECT_EQ(TIDB_GetInksInBook(library, book),
            (std::vector<InkInfo>{{longName, "Silver"}, {longName, "Spot 1"}}));

  Buffer text, ink;
  EXPECT_EQ(TIDB_ZelNameToGUINameOfBook(library, book, text), 0);
  // 300 letters are cut to 255, which together with the closing zero fill the 256 bytes exactly.
  EXPECT_EQ(text.Text(), std::string(255, 'g'));
  EXPECT_TRUE(text.IsWhole());
  // The way back takes the whole name of 300 letters, not the shortened one.
  EXPECT_EQ(TIDB_GUINameToZelNameOfBook(library, longGuiName.c_str(), text, InkBookType::PositionFile), 0);
  EXPECT_EQ(text.Text(), longName);
  EXPECT_EQ(TIDB_ZelNameToGUINameOfInk(library, book, "silver", text), 0);
  EXPECT_EQ(text.Text(), "Silver");
  EXPECT_EQ(TIDB_GUINameToZelNameOfInk(library, book, "spot 1", text), 0);
  EXPECT_EQ(text.Text(), "Spot 1");
  // Only the ink's name is given, and both the book and the ink come back.
  EXPECT_EQ(TIDB_PSNameToQVNameOfInk(library, "Silver", text, ink), 0);
  EXPECT_EQ(text.Text(), longName);
  EXPECT_EQ(ink.Text(), "Silver");
  // The null entry has to be passed over, as the ink is in the second book.
  const char* const books[] = {nullptr, book};
  EXPECT_TRUE(TIDB_SearchForInk(library, "process", "Silver", books, 2, text));
  EXPECT_EQ(text.Text(), longName);

  // Starts as true, so that false below proves that the call has set it.
  bool failed = true;
  // The ink has another name, place and book than cyan, but the hash is the same: it depends on
  // the content alone.
  EXPECT_EQ(TIDB_InkGetContentHash(TIDB_GetInk(library, InkInfo(longName, "Silver")), &failed),
            TIDB_InkGetContentHash(cyan, nullptr));
  EXPECT_FALSE(failed);
  EXPECT_EQ(TIDB_CloseBook(library, book), 0);
  EXPECT_EQ(TIDB_RemoveBook(library, book, false), 0);
  EXPECT_FALSE(TIDB_BookExists(library, book));
}

TEST(InkDatabaseExports, ChangeWhatIsToldOfAnInkUnlessItsBookIsProtected) {
  const LibraryTree tree;
  const auto library = tree.Open();
  const InkHandle cyan = TIDB_GetInk(library, "process", "cyan");
  for (const bool json : {true, false}) {
    const char* const book = json ? "New" : "Old";
    ASSERT_EQ(TIDB_CreateInkBook(library, book, book, 1, 2, 3, InkBookType::Local, json, "M1"), 0);
    ASSERT_EQ(TIDB_AddInk(library, book, -1, 0, 0, cyan, "Sky", false), 0);
    // A book made without json can't take a new shown name or measurement condition, so both calls
    // are refused there.
    const int expected = json ? 0 : -1;
    EXPECT_EQ(TIDB_SetGUINameOfInk(library, book, "sky", "Blue sky"), expected);
    EXPECT_EQ(TIDB_SetMeasurementConditionOfInk(library, book, "sky", "M2"), expected);
    ASSERT_EQ(TIDB_SaveBook(library, book), 0);

    EXPECT_EQ(TIDB_SetBookWriteProtected(library, book, true), 0);
    // Saved and loaded again, so that the protection must come from the file and not from memory.
    EXPECT_EQ(TIDB_SaveBook(library, book), 0);
    ASSERT_EQ(TIDB_Reload(library), 0);
    EXPECT_TRUE(TIDB_BookIsWriteProtected(library, book));
    EXPECT_EQ(TIDB_SetGUINameOfInk(library, book, "sky", "Sea"), -1);
    EXPECT_EQ(TIDB_RemoveInk(library, book, "sky"), -1);
    EXPECT_EQ(TIDB_RemoveBook(library, book, true), -1);
    Buffer name;
    EXPECT_EQ(TIDB_ZelNameToGUINameOfInk(library, book, "sky", name), 0);
    // The old kind still shows the name the ink was added with. In both kinds the refused "Sea"
    // has left no trace.
    EXPECT_EQ(name.Text(), json ? "Blue sky" : "Sky");
    if (json) {
      EXPECT_EQ(TInk_GetMeasurementCondition(TIDB_GetInk(library, book, "sky")), "M2");
    }
    // Taking the protection away makes the removal work that was refused above.
    EXPECT_EQ(TIDB_SetBookWriteProtected(library, book, false), 0);
    EXPECT_EQ(TIDB_RemoveInk(library, book, "sky"), 0);
  }
  EXPECT_EQ(TIDB_SetBookWriteProtected(library, "None", true), -1);
}

TEST(InkDatabaseExports, FindTheClosestInks) {
  const LibraryTree tree;
  const auto library = tree.Open();
  const InkHandle cyan = TIDB_GetInk(library, "process", "Cyan");
  // Cyan is what is searched for, with the default difference function. Cases vary the book and
  // the highest number of results.
  const auto find = [&](const char* book, int most) {
    return TIDB_FindClosestInks(library, book, cyan, TQor::DifferenceFunction{}, most, {});
  };
  const auto closest = find("ClassicColors", 2);
  // Must stop here if it fails, since the next lines index both results.
  ASSERT_EQ(closest.size(), 2u);
  EXPECT_EQ(TInk_GetInkInfo(closest[0].first), InkInfo("ClassicColors", "Blue"));
  // The nearest ink comes first.
  EXPECT_LT(closest[0].second, closest[1].second);
  // Nine are asked for, but process has four inks, and cyan itself doesn't count.
  EXPECT_EQ(find("process", 9).size(), 3u) << "without itself";
  EXPECT_TRUE(find("process", -1).empty());
  EXPECT_TRUE(TIDB_FindClosestInks(library, "process", nullptr, {}, 1, {}).empty());
}

TEST(InkDatabaseExports, TellInkSets) {
  const LibraryTree tree;
  const auto library = tree.Open();
  EXPECT_EQ(TIDB_GetNrInksInInkSet(InkSet::CMYKOG), 6);
  EXPECT_EQ(TIDB_GetInksInInkSet(InkSet::CMYKOG).back(), InkInfo("ClassicColors", "Green"));
  EXPECT_EQ(TIDB_GetInkSetInksInInkSet(InkSet::CMY).back(), InkSetInk::Yellow);
  EXPECT_EQ(TIDB_GetInkAbbreviationsInInkSet(InkSet::CMYKOG), "cmykog");
  EXPECT_EQ(TIDB_GetInkNameFromInkSetInk(InkSetInk::Violet), "Violet");
  EXPECT_EQ(TIDB_InkSetNumberToInkSetName(InkSet::CMYKOG), "CMYKOG");
  // Standardizing puts red where orange was, so CMYKOG becomes CMYKRG. The next line shows the
  // same for the single ink.
  EXPECT_EQ(TIDB_StandardizeInkSetNumber(InkSet::CMYKOG), InkSet::CMYKRG);
  EXPECT_EQ(TIDB_StandardizeInkSetInk(InkSetInk::Orange), InkSetInk::Red);

  std::vector<InkHandle> inks;
  // Kept in the order of the set, because the list that comes back is compared entry by entry.
  for (const InkInfo& ink : TIDB_GetInksInInkSet(InkSet::CMYKOG)) inks.push_back(TIDB_GetInk(library, ink));
  EXPECT_EQ(TIDB_GetInkSetInks(library, inks), TIDB_GetInkSetInksInInkSet(InkSet::CMYKOG));
  EXPECT_EQ(TIDB_GetInkSetNumber(library, inks, true), InkSet::CMYKOG);
  inks[0] = nullptr;
  // A missing ink keeps its place as None, so that the positions of the others don't move.
  EXPECT_EQ(TIDB_GetInkSetInks(library, inks)[0], InkSetInk::None);
}

TEST(InkDatabaseExports, TakeBooksToOtherLibraries) {
  // Two trees, so that the receiver can know the book through the archive alone.
  const LibraryTree from, to;
  const LibraryHandle sender = from.Open(), receiver = to.Open();
  const std::string archive = (from.folder.Path() / "Spots.archive").string();
  ASSERT_EQ(TIDB_CreateInkBook(sender, "Spots", "My spots", 1, 1, 2, InkBookType::Local, true, "M1"), 0);
  const auto cyan = TIDB_GetInk(sender, "process", "Cyan");
  ASSERT_EQ(TIDB_AddInk(sender, "Spots", 0, 0, 1, cyan, "Blue", false), 0);

  Buffer error;
  // Nothing has been exported yet, so the file is missing, and the message names it.
  EXPECT_EQ(TIDB_ImportInkBook(receiver, archive.c_str(), "", error), -1);
  EXPECT_EQ(error.Text(), "Cannot open " + archive);
  EXPECT_EQ(TIDB_ExportInkBook(sender, "Dots", archive.c_str(), error), -1);
  EXPECT_EQ(error.Text(), "Can not export ink book Dots");
  // An export that fails must not leave an archive behind.
  EXPECT_FALSE(fs::exists(archive));

  // Book names are found whatever their case too.
  EXPECT_EQ(TIDB_ExportInkBook(sender, "spots", archive.c_str(), error), 0);
  // Without a name the book keeps its own. The next call brings the same archive in again under
  // another name, and both exist side by side.
  EXPECT_EQ(TIDB_ImportInkBook(receiver, archive.c_str(), nullptr, error), 0);
  EXPECT_EQ(TIDB_ImportInkBook(receiver, archive.c_str(), "Others", error), 0);
  // The buffer still held the message of the failed export, so success has to empty it.
  EXPECT_EQ(error.Text(), "");
  // Both books must come from the receiver's files after this.
  EXPECT_EQ(TIDB_Reload(receiver), 0);
  for (const char* const book : {"Spots", "Others"}) {
    const auto ink = TIDB_GetInk(receiver, book, "Blue");
    ASSERT_TRUE(ink) << book;
    EXPECT_EQ(TIDB_InkGetContentHash(ink, nullptr), TIDB_InkGetContentHash(cyan, nullptr));
  }
}

// Other programs left names in other encodings.
TEST(InkDatabaseExports, TellWhichNameKeepsABookFromTravelling) {
  const LibraryTree tree;
  const LibraryHandle library = tree.Open();
  const std::string archive = (tree.folder.Path() / "Haus.archive").string();
  ASSERT_EQ(TIDB_CreateInkBook(library, "Haus", "", 1, 1, 1, InkBookType::Local, false), 0);
  // The byte fc is ü in Latin-1 but no valid UTF-8. The book was made without json, and it takes
  // the name.
  ASSERT_EQ(TIDB_AddInk(library, "Haus", -1, 0, 0, TIDB_GetInk(library, "process", "Cyan"), "Gr\xfcn"), 0);
  ASSERT_EQ(TIDB_SaveBook(library, "Haus"), 0);
  Buffer error;
  // Throws away what earlier calls reported, so that the comparison below sees the export's
  // message alone.
  TQor_TakeMessages();
  EXPECT_EQ(TIDB_ExportInkBook(library, "Haus", archive.c_str(), error), -1);
  // The expected text ends before the odd byte, so how that is shown stays open.
  EXPECT_THAT(error.Text(), testing::HasSubstr("takes names in UTF-8 alone, and \"Gr"));
  EXPECT_EQ(TQor_TakeMessages(), std::string(error.Text()) + "\n");
  EXPECT_EQ(TIDB_MigrateBook(library, "Haus", error), -1);
  EXPECT_THAT(error.Text(), testing::HasSubstr("Give the ink another name first."));
  // The old name has to be given byte for byte to find the ink. With the new one, export and
  // migration both succeed.
  EXPECT_EQ(TIDB_RenameInk(library, "Haus", "Gr\xfcn", "Grün"), 0);
  EXPECT_EQ(TIDB_ExportInkBook(library, "Haus", archive.c_str(), error), 0);
  EXPECT_EQ(TIDB_MigrateBook(library, "Haus", error), 0);
  EXPECT_TRUE(TIDB_GetInk(library, "Haus", "Grün"));
}

// Every press and ink set relies on the inks of "process", and an older book would no longer be found.
TEST(InkDatabaseExports, ImportNoBookInTheWayOfOthers) {
  const LibraryTree from, to;
  const LibraryHandle sender = from.Open();
  const std::string archive = (from.folder.Path() / "Spots.archive").string();
  ASSERT_EQ(TIDB_CreateInkBook(sender, "Spots", "", 1, 1, 1, InkBookType::Local, true, ""), 0);
  ASSERT_EQ(TIDB_ExportInkBook(sender, "Spots", archive.c_str(), nullptr), 0);
  fs::create_directories(to.root / "w/idb");
  // Even an empty file of this name makes "Old" count as taken. It is put there before the
  // receiver opens.
  ASSERT_TRUE(SaveFile(to.root / "w/idb/ib_Old_pos.res", ""));
  const LibraryHandle receiver = to.Open();
  ASSERT_EQ(TIDB_ImportInkBook(receiver, archive.c_str(), "", nullptr), 0);
  Buffer error;
  // The first two come with the library, one of them written in other letters. "Old" is the file
  // from above, "spots" was just imported, and the empty name falls back to Spots.
  for (const char* const name : {"process", "classiccolors", "Old", "spots", ""})
    EXPECT_EQ(TIDB_ImportInkBook(receiver, archive.c_str(), name, error), -1) << name;
  // Error holds the message of the last round, the empty name, so the book is called by its own
  // name from the archive.
  EXPECT_THAT(error.Text(),
              testing::HasSubstr("has an ink book \"Spots\": import this one under another name"));
  EXPECT_TRUE(TIDB_GetInk(receiver, "process", "cyan"));
}

// A strategy has brought a part of the book, which can't go while that is there.
TEST(InkDatabaseExports, ImportWhatABookLacks) {
  const LibraryTree from, to;
  const LibraryHandle sender = from.Open(), receiver = to.Open();
  const auto path = [&](const char* name) { return (from.folder.Path() / name).string(); };
  // Adds a copy of an ink in process under a new name, at no certain place. Several names can thus
  // have equal or different content.
  const auto add = [](const LibraryHandle& library, const char* ink, const char* like) {
    return TIDB_AddInk(library, "House", -1, 0, 0, TIDB_GetInk(library, "process", like), ink);
  };
  const auto names = [&] {
    std::vector<std::string> found;
    for (const auto& ink : TIDB_GetInksInBook(receiver, "House")) found.push_back(ink.GetInkName());
    return found;
  };
  ASSERT_EQ(TIDB_CreateInkBook(sender, "House", "", 1, 2, 2), 0);
  ASSERT_EQ(add(sender, "Brand", "Cyan"), 0);
  ASSERT_EQ(TIDB_ExportInkBook(sender, "House", path("part").c_str()), 0);
  // The bitwise or runs both calls and is 0 only if both return 0. The same form is used for the
  // removals below.
  ASSERT_EQ(add(sender, "Logo", "Magenta") | add(sender, "Leaf", "Yellow"), 0);
  ASSERT_EQ(TIDB_ExportInkBook(sender, "House", path("whole").c_str()), 0);

  Buffer error;
  ASSERT_EQ(TIDB_ImportInkBook(receiver, path("part").c_str()), 0);
  // An ink the archive doesn't know, which has to survive the import.
  ASSERT_EQ(add(receiver, "Own", "Black"), 0);
  // Brand is there already with the same content, so just Logo and Leaf are added to the book.
  EXPECT_EQ(TIDB_ImportInkBook(receiver, path("whole").c_str(), nullptr, error), 0) << error.Text();
  ASSERT_EQ(TIDB_Reload(receiver), 0);
  EXPECT_THAT(names(), testing::UnorderedElementsAre("Brand", "Own", "Logo", "Leaf"));
  // The same import again would add nothing, and that is reported as a failure.
  EXPECT_EQ(TIDB_ImportInkBook(receiver, path("whole").c_str(), nullptr, error), -1);
  EXPECT_THAT(error.Text(), testing::HasSubstr("has all inks of this one"));

  // Leaf goes, so that the archive has something to add again. Brand goes to come back with the
  // content of Black, under the same name as the archive's copy of Cyan.
  ASSERT_EQ(TIDB_RemoveInk(receiver, "House", "Leaf") | TIDB_RemoveInk(receiver, "House", "Brand"), 0);
  ASSERT_EQ(add(receiver, "Brand", "Black"), 0);
  EXPECT_EQ(TIDB_ImportInkBook(receiver, path("whole").c_str(), nullptr, error), -1);
  EXPECT_THAT(error.Text(), testing::HasSubstr("The ink Brand is another one there"));
  // Leaf is still missing: one ink that conflicts stops the whole import, not just itself.
  EXPECT_THAT(names(), testing::UnorderedElementsAre("Brand", "Own", "Logo"));
  // Under another name there is nothing to conflict with.
  EXPECT_EQ(TIDB_ImportInkBook(receiver, path("whole").c_str(), "House 2", error), 0);
}

TEST(InkDatabaseExports, LeaveMeasuredInksToTheirHoldersWhenABookGoes) {
  const LibraryTree tree;
  Spectrum solid;
  solid.fill(0.25);
  {
    // The block lets go of this handle after the book is saved, so that the ink below is taken
    // from a library opened anew.
    const LibraryHandle library = tree.Open();
    const auto database = library->Get()->GetInkDatabase();
    ASSERT_TRUE(database->CreateBook("Old", {1, 1, 1}, InkBookType::Local, {}, {}));
    Spectrum white;
    white.fill(0.875);
    const auto tints = TRealInk::Make({{0, solid, solid, solid}, {1, white, solid, solid}});
    ASSERT_TRUE(database->AddInk("Old", {}, TInk(library->Get(), {}, tints), "a"));
    ASSERT_EQ(TIDB_SaveBook(library, "Old"), 0);
  }
  const LibraryHandle library = tree.Open();
  // Held across the removal of its book, files included. Adding it to another book and saving that
  // needs its measurements, which must outlive the book they came from.
  const auto ink = TIDB_GetInk(library, "Old", "a");
  ASSERT_TRUE(ink);
  EXPECT_EQ(TIDB_RemoveBook(library, "Old", true), 0);
  ASSERT_EQ(TIDB_CreateInkBook(library, "New", "", 1, 1, 1, InkBookType::Local, true, ""), 0);
  EXPECT_EQ(TIDB_AddInk(library, "New", -1, 0, 0, ink, "a", false), 0);
  EXPECT_EQ(TIDB_SaveBook(library, "New"), 0);
}

TEST(InkDatabaseExports, RefuseWhatNoReaderOfTheirFilesKnows) {
  const LibraryTree tree;
  const auto library = tree.Open();
  // A type given by its bare number: the book must be refused at once, and not first when its file
  // is read.
  EXPECT_EQ(TIDB_CreateInkBook(library, "New", "", 1, 1, 1, InkBookType{5}, true, ""), -1);
  // One Lab has NaN for a and the other a lightness of 500. NaN makes each ordered comparison
  // false, so a check that looks for values too small or too large would let it pass.
  for (const auto& lab : {std::array{50.0, std::nan(""), 0.0}, std::array{500.0, 0.0, 0.0}}) {
    // Set back in each round, so that the text must come from this call.
    const char* error = nullptr;
    EXPECT_FALSE(TIDB_GetColorInk(library, "lab", lab.data(), 1, "", &error, "")) << lab[0];
    EXPECT_STREQ(error, "The Lab is no colour, which has a lightness from 0 to 100");
  }
}
