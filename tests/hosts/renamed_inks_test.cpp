/*
 * Renames inks of a book while the press and the strategy that use them cannot be written, and
 * checks that both still lead to the right inks. Save builds the book, the press and the strategy,
 * Rename changes names and saves the book, and Ask reduces what a library tells about them to a
 * value that can be compared. The tests block saving by putting folders in the place of lock
 * files, after Save has run, since Save needs to write there itself. The same questions go to
 * libraries that were open all along and to ones opened afterwards.
 */
#include <gtest/gtest.h>

#include <array>
#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_items.h"

namespace {

using Library = std::shared_ptr<TQorLibrary>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc", *kBook = "House",
                     *kPress = "Six inks", *kStrategy = "Labels";

// The last two inks of a press, and the one that a strategy keeps.
struct Users {
  std::vector<std::string> names;
  // Names alone cannot tell whether a press has followed its ink or just a name. The lightness
  // can: Rose is light and Wine is dark.
  double lightness;  // of the last ink
  std::string kept;

  bool operator==(const Users&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Users& users) {
  return out << users.names[0] << ", " << users.names[1] << " " << users.lightness << "; " << users.kept;
}

// Needs a press with six inks. The device values are 1 for no ink and 0 for full ink, so the
// colour is that of the last ink alone.
Users Ask(const Library& library) {
  Users users;
  const auto press = TQor_ProcDBNew(library, kPress);
  const double solid[] = {1, 1, 1, 1, 1, 0};
  double lab[3];
  EXPECT_EQ(TQor_ProcToLAB(press, false, solid, lab, nullptr, 1), 0);
  // Whole numbers, so that they can be compared exactly with the expected 66.
  users.lightness = std::round(lab[0]);
  const auto inks = TQor_ProcGetInkInfo(press);
  users.names = {inks[4].GetInkName(), inks[5].GetInkName()};
  const auto strategy = TQor_ColTransfDBNew(library, kStrategy);
  // Tries each name that the tests use and joins those found. A strategy that answered to both an
  // old and a new name would give two words and match no expected value.
  for (const char* const ink : {"Wine", "Rose", "Berry"})
    if (TQor_ColTransfAdvItemGetInkIndex(strategy, ink, kBook) >= 0) users.kept += ink;
  return users;
}

// The order matters: the press and the strategy refer to inks of the book, so it is filled and
// saved first. An ASSERT leaves only this function, not the test that calls it.
void Save(const Library& library, bool isJson) {
  ASSERT_EQ(TIDB_CreateInkBook(library, kBook, kBook, 1, 2, 2, TQor::InkBookType::Local, isJson), 0);
  auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated));
  for (const auto& [ink, lightness] : {std::pair("Wine", 30.0), {"Rose", 70.0}}) {
    const double lab[] = {lightness, 45, 15};
    ASSERT_EQ(TIDB_AddInk(library, kBook, -1, 0, 0, TIDB_GetColorInk(library, "lab", lab), ink), 0);
  }
  ASSERT_EQ(TIDB_SaveBook(library, kBook), 0);
  // Added after the four inks of the coated press, which puts them at the places 4 and 5 that Ask
  // reads.
  for (const char* const ink : {"Wine", "Rose"}) inks.push_back(TIDB_GetInk(library, kBook, ink));
  ASSERT_EQ(TQor_ProcSave(TQor_ProcNew(library, inks, 3, ""), kPress), 0);
  const auto strategy =
      TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, kUncoated, {});
  ASSERT_EQ(TQor_ColTransfAdvItemAdd(strategy, -1, "Wine", kBook, TQor::ColTransfInkOption::KeepInOutput), 0);
  ASSERT_EQ(TQor_ColTransfSave(strategy, kStrategy), 0);
}

// Carries out the renames in the order given, so a swap needs a third name: Wine becomes Wane,
// Rose becomes Wine, and Wane becomes Rose. The book is saved once, after the last of them.
void Rename(const Library& library, std::initializer_list<std::pair<const char*, const char*>> names) {
  for (const auto& [former, name] : names) ASSERT_EQ(TIDB_RenameInk(library, kBook, former, name), 0);
  EXPECT_EQ(TIDB_SaveBook(library, kBook), 0) << TQor_TakeMessages();
}

}  // namespace

// As on a full disk, or when the program is killed before that.
TEST(RenamedInks, AreFoundByUsersThatCannotBeSaved) {
  for (const bool isJson : {true, false}) {
    SCOPED_TRACE(isJson ? "JSON" : "resource files");
    const SampleCopy sample("/dev/shm");
    const auto open = [&] { return TQor_Init(sample.root.string(), "", nullptr, false, true); };
    // Two libraries on one tree: the first makes the changes, the second learns of them by
    // synchronising.
    const Library library = open(), other = open();
    Save(library, isJson);
    TQor_Synchronize(other);
    // After the swap the last ink is called Wine but still has the lightness 66. A press that had
    // looked up the name Wine would find the dark ink instead.
    const Users before{{"Wine", "Rose"}, 66, "Wine"}, swapped{{"Rose", "Wine"}, 66, "Rose"},
        last{{"Berry", "Wine"}, 66, "Berry"};
    ASSERT_EQ(Ask(library), before);
    ASSERT_EQ(Ask(other), before);

    // Where a folder has the name of a lock, nothing can be written.
    const std::array locks{sample.root / "w/cmn/zelqor_proc.lock", sample.root / "w/coltrfrm/Labels.lock"};
    // A lock file that is already there has to go first, as a folder cannot take its name.
    for (const fs::path& lock : locks) fs::remove(lock), fs::create_directories(lock);
    // Asks the library that was open from the start, the one that synchronises, and one that has
    // just read the tree.
    const auto expect = [&](const Users& users) {
      TQor_Synchronize(other);
      for (const Library& each : {library, other, open()}) EXPECT_EQ(Ask(each), users);
    };
    Rename(library, {{"Wine", "Wane"}, {"Rose", "Wine"}, {"Wane", "Rose"}});
    expect(swapped);
    // A second rename on top of one that the press and the strategy could not store: Wine, then
    // Rose, then Berry. It comes from yet another library, so the former names have to be known
    // from the tree.
    Rename(open(), {{"Rose", "Berry"}});
    TQor_Synchronize(library);
    expect(last);

    // Once they can be saved, earlier programs find the inks as well.
    for (const fs::path& lock : locks) fs::remove(lock);
    Rename(library, {{"Berry", "Rose"}});
    expect(swapped);
    // What was kept there for users that could not be saved is no longer needed once they are. The
    // question is asked again after that, when the names have to come from the press and the
    // strategy themselves.
    EXPECT_TRUE(fs::is_empty(sample.root / "w/idb/newnames"));
    expect(swapped);
  }
}

// The strategies and presses that could not be saved.
TEST(RenamedInks, KeepTheirNewNamesWhenTheirBookIsRemovedAndBroughtBack) {
  const SampleCopy sample("/dev/shm");
  const auto open = [&] { return TQor_Init(sample.root.string(), "", nullptr, false, true); };
  const Library library = open();
  Save(library, true);
  for (const char* const lock : {"w/cmn/zelqor_proc.lock", "w/coltrfrm/Labels.lock"})
    fs::remove(sample.root / lock), fs::create_directories(sample.root / lock);
  // The press and the strategy on disk still have the names from before the swap, in which Wine
  // and Rose each mean the other ink.
  Rename(library, {{"Wine", "Wane"}, {"Rose", "Wine"}, {"Wane", "Rose"}});

  const std::string archive = (sample.root / "House").string();
  ASSERT_EQ(TIDB_ExportInkBook(library, kBook, archive.c_str()), 0);
  // With the book gone, the new names have to survive either in the archive or in the tree, or the
  // press would come back with its two inks exchanged.
  ASSERT_EQ(TIDB_RemoveBook(library, kBook, true), 0);
  ASSERT_EQ(TIDB_ImportInkBook(library, archive.c_str()), 0);
  for (const Library& each : {library, open()}) EXPECT_EQ(Ask(each), (Users{{"Rose", "Wine"}, 66, "Rose"}));
}

TEST(RenamedInks, LeaveTheirFormerNamesToNewOnes) {
  const SampleCopy sample("/dev/shm");
  const auto open = [&] { return TQor_Init(sample.root.string(), "", nullptr, false, true); };
  const Library library = open();
  Save(library, true);
  // A second user of Wine, saved before its lock is blocked. It will be the one that cannot store
  // the rename, whereas Labels can.
  ASSERT_EQ(TQor_ColTransfSave(TQor_ColTransfDBNew(library, kStrategy), "Other"), 0);
  const fs::path lock = sample.root / "w/coltrfrm/Other.lock";  // which stays as it is
  fs::remove(lock), fs::create_directory(lock);
  Rename(library, {{"Wine", "Berry"}});
  const double lab[] = {50, -45, 15};
  // A new ink takes the name that has just become free. From here on Wine means one ink to those
  // who use it now and another to Other, which was stored earlier.
  ASSERT_EQ(TIDB_AddInk(library, kBook, -1, 0, 0, TIDB_GetColorInk(library, "lab", lab), "Wine"), 0);
  ASSERT_EQ(TIDB_SaveBook(library, kBook), 0);

  // The same file as before, which means another ink.
  const auto strategy =
      TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, kUncoated, {});
  ASSERT_EQ(TQor_ColTransfAdvItemAdd(strategy, -1, "Wine", kBook, TQor::ColTransfInkOption::KeepInOutput), 0);
  ASSERT_EQ(TQor_ColTransfSave(strategy, kStrategy, nullptr, true), 0);
  const Library later = open();
  // Saved after the new ink was made, so Wine has to stay Wine. Following the former name would
  // give Berry.
  EXPECT_EQ(Ask(later).kept, "Wine");
  // Still has the old name on disk, and there it has to lead to Berry and not to the new Wine.
  EXPECT_GE(TQor_ColTransfAdvItemGetInkIndex(TQor_ColTransfDBNew(later, "Other"), "Berry", kBook), 0);
}
