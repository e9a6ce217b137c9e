/*
 * Checks the database that finds, makes, stores and removes books of inks, mostly in a fresh
 * directory tree for each test. The fixture writes an empty registry of books, opens a library on
 * the tree and takes its database, and MakeBook fills books with inks. Changes stay in memory
 * until SaveBook, so tests call Reload to see what was really stored. Where several programs share
 * a tree, a second library or database on the same files plays the other one.
 */
#include "ink/database/tinkdatabase.h"

#include <gtest/gtest.h>

#include <future>
#include <random>
#include <sstream>
#include <tuple>

#include "cloud/credentials.h"
#include "ink/book/tinkbookjson.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "support/library_tree.h"

using TQor::InkBookType;
using TQor::InkInfo;
using TQor::InkSet;
using TQor::InkSetInk;
using Lab = std::array<double, 3>;

namespace {

// Books made here are local and get twelve places, more than any test fills.
class TInkDatabaseTest : public testing::Test {
 protected:
  // The directories and the registry must exist before the library is opened. The registry lists
  // no books, so what a test finds later comes from the test itself or from the built-in books.
  TInkDatabaseTest() {
    fs::create_directories(tree_.root / "r/idb");
    fs::create_directories(tree_.root / "w/idb");
    SaveFile(tree_.root / "r/idb/inkbooks.json", R"({"inkBooks": {}})");
    library_ = tree_.Open();
    inks_ = library_->Get()->GetInkDatabase();
  }

  InkHandle NewInk(const Lab& lab) const {
    const auto library = library_->Get();
    return std::make_shared<TInk>(library, TInk::Description{}, cdbi_color_new(library, lab, "lab"));
  }

  // A book for 12 inks.
  void MakeBook(std::string_view name, const std::vector<std::string>& inks, std::string_view guiName = {}) {
    // A failed ASSERT leaves this function but not the test that called it, so the names are
    // printed to show where it began.
    ASSERT_TRUE(inks_->CreateBook(name, {1, 4, 3}, InkBookType::Local, {}, guiName)) << name;
    for (const std::string& ink : inks)
      ASSERT_TRUE(inks_->AddInk(name, {}, *NewInk({50, 40, 30}), ink)) << ink;
  }

  // Declared first and so destroyed last: the library and the database still use the tree while
  // they shut down.
  const LibraryTree tree_;
  std::shared_ptr<TQorLibrary> library_;
  std::shared_ptr<TInkDatabase> inks_;
};

}  // namespace

TEST(StandardInks, AreInTreesWithoutBooks) {
  const LibraryTree tree;
  const auto library = tree.Open();
  // Taken after opening, so the comparison at the end covers the lookups and not what opening
  // itself may write.
  const auto before = tree.Content();
  const auto inks = library->Get()->GetInkDatabase();
  // The numbers 0 to 8 cover the nine standard inks, four in "process" and the others in
  // "ClassicColors".
  for (int number = 0; number < 9; ++number) {
    const InkInfo name(static_cast<InkSetInk>(number));
    const InkHandle ink = inks->NewInkByInfo(name);
    ASSERT_TRUE(ink) << name.GetInkName();
    EXPECT_EQ(ink->GetInkInfo(), name);
    EXPECT_TRUE(ink->IsSingleMeasurementInk());
    EXPECT_EQ(inks->GetTypeOfBook(name.GetBookName()), InkBookType::Local);
  }
  // Compares handles, so both ways must lead to the very same object, whatever the letter case.
  EXPECT_EQ(inks->NewInkByName("CLASSICcolors", "violet"), inks->NewInkByInfo(InkInfo(InkSetInk::Violet)));
  EXPECT_FALSE(inks->NewInkByName("process", "Violet"));

  EXPECT_EQ(inks->GetBooks(), (std::vector<std::string>{"ClassicColors", "process"}));
  EXPECT_EQ(inks->GetNumberOfInksInBook("process"), 4);
  EXPECT_TRUE(inks->BookIsWriteProtected("process"));
  // Differs from the built-in book in letter case alone, and that is not enough for a new name.
  EXPECT_FALSE(inks->CreateBook("Process", {1, 1, 1}, InkBookType::Local));
  EXPECT_EQ(tree.Content(), before);
}

TEST_F(TInkDatabaseTest, FindsTheOwnStandardInksOfALibrary) {
  const InkHandle standard = inks_->NewInkByName("process", "Cyan");
  // The built-in books are write-protected, so this comes before the first change.
  ASSERT_TRUE(inks_->GetBook("process")->SetWriteProtected(false));
  ASSERT_TRUE(
      inks_->AddInk("process", {0, 0, 0}, *NewInk({60, -30, -40}), "Cyan", TInkDatabase::Existing::replace));
  ASSERT_TRUE(inks_->SaveBook("process"));
  // Drops what is in memory, so the lightness of 60 below must come from the stored book.
  ASSERT_EQ(inks_->Reload(), 0);
  EXPECT_NEAR(inks_->GetLab({"process", "Cyan"})->at(0), 60, 1e-6);
  // Storing a changed Cyan must not cost the inks that were left alone.
  EXPECT_TRUE(inks_->NewInkByName("process", "Black"));
}

TEST_F(TInkDatabaseTest, HasAHiddenBookOfLooseInks) {
  const InkHandle ink = inks_->AddToNonsaveableBook(*NewInk({50, 0, 0}));
  // Both lookups give the handle that was added, not a copy of it.
  EXPECT_EQ(inks_->NewInkByName("NonSaveable", ink->GetName()), ink);
  EXPECT_EQ(inks_->GetInks("nonsaveable"), std::vector{ink});
  EXPECT_EQ(inks_->ResolveBookName("NonSaveable"), "nonsaveable");
  EXPECT_EQ(inks_->GetTypeOfBook("nonsaveable"), InkBookType::Local);
  EXPECT_EQ(inks_->GetGUINameOfBook("nonsaveable"), "nonsaveable");
  EXPECT_EQ(inks_->GetNumberOfInksInBook("nonsaveable"), 1);
  EXPECT_FALSE(inks_->BookUsesNewFileFormat("nonsaveable"));
  EXPECT_FALSE(inks_->BookIsWriteProtected("nonsaveable"));

  // Asking for the hidden book gives null, but quietly: it is no error worth a message. The queue
  // is emptied first so that the check sees this call alone.
  TakeMessages();
  EXPECT_FALSE(inks_->GetBook("nonsaveable"));
  EXPECT_TRUE(TakeMessages().empty());
  // The hidden book cannot be made, saved, closed or destroyed, not even when inks in use may go
  // too.
  EXPECT_FALSE(inks_->CreateBook("nonsaveable", {1, 1, 1}, InkBookType::Local));
  EXPECT_FALSE(inks_->SaveBook("nonsaveable"));
  EXPECT_FALSE(inks_->CloseBook("nonsaveable"));
  EXPECT_FALSE(inks_->DestroyBook("nonsaveable", TInkDatabase::InUse::removeToo));
}

TEST_F(TInkDatabaseTest, FindsBooksByBothNamesInAnyLetterCase) {
  MakeBook("spots", {}, "My Spots");
  // The shown name of this book is the internal name of the one before, which decides below whose
  // name is looked at first.
  MakeBook("Other", {}, "spots");
  MakeBook("_tmp_gold_0", {}, "Gold");
  struct {
    const char* asked;
    // ResolveBookName tries internal names before shown ones, so "SPOTS" finds "spots" and not
    // "Other". The temporary book is not found by its shown name "Gold", and an empty name finds
    // nothing.
    std::optional<std::string> found;
  } cases[] = {{"SPOTS", "spots"}, {"my spots", "spots"}, {"other", "Other"}, {"gold", {}}, {"", {}}};
  for (const auto& [asked, found] : cases) EXPECT_EQ(inks_->ResolveBookName(asked), found) << asked;

  // The opposite order: shown names come first here, so the same word leads to "Other". Internal
  // names serve as a second choice, and an unknown name comes back unchanged.
  EXPECT_EQ(inks_->GUINameToInternalNameOfBook("SPOTS"), "Other");
  EXPECT_EQ(inks_->GUINameToInternalNameOfBook("other"), "Other");
  EXPECT_EQ(inks_->GUINameToInternalNameOfBook("GoeGuide"), "goec");
  EXPECT_EQ(inks_->GUINameToInternalNameOfBook("unknown"), "unknown");
  // With a type given, books of other types do not count. The local book is passed over and the
  // name comes back as it was.
  EXPECT_EQ(inks_->GUINameToInternalNameOfBook("My Spots", InkBookType::Cloud), "My Spots");
  EXPECT_EQ(inks_->GetGUINameOfBook("spots"), "My Spots");
  EXPECT_EQ(inks_->GetGUINameOfBook("unknown"), "unknown");
}

// Books of the older kind keep their names, and their place before or behind the others.
TEST_F(TInkDatabaseTest, LetsOlderBooksComeFirstWithoutARegistryToRead) {
  MakeBook("Old", {"Gold"});
  ASSERT_TRUE(inks_->SaveBook("Old"));
  // Asked before the file exists, so that a remembered "none" would make the check after the next
  // step fail.
  EXPECT_EQ(inks_->GetTypeOfBook("Older"), InkBookType::None);
  // Empty files are enough: kind and name of an older book are taken from the file name.
  for (const char* const file : {"cb_Old_pos.res", "sc_Older_pos.res"})
    ASSERT_TRUE(SaveFile(tree_.root / "w/idb" / file, ""));
  // While there is a registry to read, the newer book wins over the older file of the same name.
  EXPECT_TRUE(inks_->NewInkByName("Old", "Gold"));
  EXPECT_EQ(inks_->GetTypeOfBook("Older"), InkBookType::ColourLibrary);
  EXPECT_FALSE(inks_->CreateBook("Older", {1, 1, 1}, InkBookType::Local));

  fs::remove(tree_.root / "r/idb/inkbooks.json");
  inks_->Reload();
  // Now the older file comes first, and as it is empty it has no "Gold". Once it is deleted, the
  // newer book is found again without another Reload.
  EXPECT_FALSE(inks_->NewInkByName("Old", "Gold"));
  EXPECT_FALSE(inks_->BookUsesNewFileFormat("Old"));
  fs::remove(tree_.root / "w/idb/cb_Old_pos.res");
  EXPECT_TRUE(inks_->NewInkByName("Old", "Gold"));
}

TEST_F(TInkDatabaseTest, FindsInksByEveryNameThatTheyHave) {
  MakeBook("spots", {"Warm Red", "Spot 1", "Gold"});
  // Shown names of inks are set on this kind of book and not through the general interface, hence
  // the cast.
  const auto book = std::dynamic_pointer_cast<TInkBookJson>(inks_->GetBook("spots"));
  // "Gold" is shown under the internal name of another ink, which itself is shown as "First". That
  // makes the two kinds of names clash on purpose.
  ASSERT_TRUE(book->SetInkGuiName("Gold", "Spot 1") && book->SetInkGuiName("Spot 1", "First"));

  EXPECT_EQ(inks_->GetCompleteInkName("Spots", "WARM red"), "Warm Red");
  // An underscore matches a blank. A name that is not found comes back as it was given.
  EXPECT_EQ(inks_->GetCompleteInkName("spots", "Spot_1"), "Spot 1");
  EXPECT_EQ(inks_->GetCompleteInkName("spots", "blue"), "blue");
  EXPECT_FALSE(inks_->NewInkByName("spots", ""));

  EXPECT_EQ(inks_->GetGUINameOfInk("spots", "gold"), "Spot 1");
  EXPECT_EQ(inks_->GetGUINameOfInk("spots", "warm red"), "Warm Red");
  // Shown names win here, so "spot 1" means "Gold" and not the ink whose internal name is "Spot
  // 1".
  EXPECT_EQ(inks_->GUINameToInternalNameOfInk("spots", "spot 1"), "Gold");
  EXPECT_EQ(inks_->GUINameToInternalNameOfInk("spots", "warm red"), "Warm Red");

  MakeBook("later", {"Gold", "Silver"});
  // The first name belongs to no book and must be skipped without ending the search.
  const std::vector<std::string> others{"none", "spots", "later"};
  // Both "spots" and "later" have a "Gold", and the order of the list decides. In the next line
  // the book asked for has the ink itself, so the list does not matter.
  EXPECT_EQ(inks_->SearchForInk("process", "gold", others).second, "spots");
  EXPECT_EQ(inks_->SearchForInk("later", "gold", others).second, "later");
  EXPECT_FALSE(inks_->SearchForInk("process", "Bronze", others).first);
}

TEST_F(TInkDatabaseTest, TakesSeparationsForProcessInksFirst) {
  // The name sorts before those of the built-in books, so a plain alphabetical search would find
  // this "Cyan" first.
  MakeBook("aspots", {"Cyan", "Orange", "Gold"});
  // Blanks around the name and its letter case are ignored, and "process" is searched before the
  // other books.
  EXPECT_EQ(inks_->PSNameToInk(" cyan "), InkInfo("process", "Cyan"));
  EXPECT_EQ(inks_->PSNameToInk("Orange"), InkInfo("aspots", "Orange"));
  EXPECT_EQ(inks_->PSNameToInk("Violet"), InkInfo("ClassicColors", "Violet"));
  EXPECT_TRUE(inks_->PSNameToInk("Varnish").IsEmpty());
}

TEST_F(TInkDatabaseTest, RefusesBooksThatCannotBe) {
  MakeBook("spots", {});
  struct {
    std::string name;
    TBookDimensions dimensions;
    InkBookType type;
  } cases[] = {
      {"", {1, 1, 1}, InkBookType::Local},    {"SPOTS", {1, 1, 1}, InkBookType::Local},
      {"new", {0, 1, 1}, InkBookType::Local}, {"new", {1, 1, 1}, InkBookType::None},
      {"new", {1, 1, 1}, InkBookType::Cloud}, {std::string(256, 'a'), {1, 1, 1}, InkBookType::Local}};
  for (const auto& [name, dimensions, type] : cases) {
    TakeMessages();
    EXPECT_FALSE(inks_->CreateBook(name, dimensions, type)) << name;
    // Each refusal must report exactly one message, neither silence nor a chain of follow-up
    // errors.
    EXPECT_EQ(TakeMessages().size(), 1u) << name;
  }
}

TEST_F(TInkDatabaseTest, StoresCopiesOfBooksUnderOtherNames) {
  using enum TInkDatabase::Existing;
  MakeBook("spots", {"Gold"});
  MakeBook("others", {"Silver"});
  ASSERT_TRUE(inks_->SaveBook("others"));
  // Added after saving, so the target has a change that exists in memory alone when it is
  // replaced.
  ASSERT_TRUE(inks_->AddInk("others", {}, *NewInk({50, 0, 0}), "Bronze"));

  // Without permission to replace, an existing book stays; the next line shows that an empty shown
  // name is refused even for a free internal one.
  EXPECT_FALSE(inks_->SaveBookAs("spots", "others", "Others"));
  EXPECT_FALSE(inks_->SaveBookAs("spots", "copy", ""));
  EXPECT_TRUE(inks_->SaveBookAs("spots", "others", "Others", replace));
  // One ink, the "Gold" of the source. Neither the stored "Silver" nor the unsaved "Bronze" may
  // survive the replacement.
  EXPECT_EQ(inks_->GetNumberOfInksInBook("others"), 1);
  EXPECT_TRUE(inks_->NewInkByName("others", "Gold"));
  EXPECT_EQ(inks_->GetBookGuiName("others"), "Others");

  // Saving a book onto itself changes its shown name. The target must not be removed before the
  // source has been read, or the inks would be lost.
  EXPECT_TRUE(inks_->SaveBookAs("spots", "spots", "My Spots", replace));
  inks_->Reload();
  EXPECT_EQ(inks_->GetBookGuiName("spots"), "My Spots");
  EXPECT_TRUE(inks_->NewInkByName("spots", "Gold"));
}

TEST_F(TInkDatabaseTest, KeepsABookWhoseReplacementFails) {
  using enum TInkDatabase::Existing;
  ASSERT_TRUE(inks_->CreateBook("protected", {1, 1, 1}, InkBookType::UsedToBeCloud));
  MakeBook("spots", {"Gold"});
  ASSERT_TRUE(inks_->SaveBook("spots"));
  MakeBook("unsaved", {"Silver"});
  // "Bronze" is not yet saved. The failing calls below must preserve it along with the stored
  // "Gold", which the count of 2 at the end confirms.
  ASSERT_TRUE(inks_->AddInk("spots", {}, *NewInk({50, 0, 0}), "Bronze"));
  EXPECT_FALSE(inks_->SaveBookAs("protected", "spots", "Spots", replace));
  EXPECT_FALSE(inks_->SaveBookAs("protected", "unsaved", "Unsaved", replace));
  // The byte 0xff occurs in no valid UTF-8, so this fails because of the shown name, although
  // source and target are fine.
  EXPECT_FALSE(inks_->SaveBookAs("unsaved", "spots", "no UTF-8: \xff", replace));
  EXPECT_FALSE(inks_->SaveBookAs("unsaved", "nonsaveable", "Hidden", replace));
  EXPECT_TRUE(inks_->NewInkByName("unsaved", "Silver"));
  // Saving still works, so the failed attempts left the target usable and not just readable.
  EXPECT_TRUE(inks_->SaveBook("spots"));
  inks_->Reload();
  EXPECT_EQ(inks_->GetNumberOfInksInBook("spots"), 2);
}

TEST_F(TInkDatabaseTest, LosesNoOtherBookThatPeopleCallTheSame) {
  MakeBook("spots", {}, "Spots");
  // Shares its shown name with the first book, which is what could lead a second removal to the
  // wrong book.
  MakeBook("copy", {"Gold"}, "Spots");
  ASSERT_TRUE(inks_->SaveBook("spots"));
  EXPECT_EQ(inks_->RemoveBook("spots", TInkDatabase::InUse::keep), 0);
  // The book is gone, and its name now matches the shown name of "copy" in any letter case.
  // Removing and closing must go by the internal name, so nothing happens to "copy".
  EXPECT_EQ(inks_->RemoveBook("spots", TInkDatabase::InUse::removeToo), -1);
  EXPECT_FALSE(inks_->CloseBook("spots"));
  // Looking up inks does accept shown names, so this now reaches "copy".
  EXPECT_TRUE(inks_->NewInkByName("Spots", "Gold"));
}

TEST_F(TInkDatabaseTest, ChangesStandardBooksLikeAnyOther) {
  // A second database on the same files, with its own state in memory, acts as another program.
  const auto other = TInkDatabase::Create(library_->Get());
  Spectrum dark, light;
  dark.fill(0.1);
  light.fill(0.9);
  const TInk measured(library_->Get(), {}, TRealInk::Make({{0, dark, dark, dark}, {1, light, dark, dark}}));
  for (const auto& inks : {inks_, other}) {
    ASSERT_TRUE(inks->GetBook("process")->SetWriteProtected(false));
    ASSERT_TRUE(inks->AddInk("process", {}, measured, "Varnish"));
  }
  // Held across the reload to show that an ink in use keeps its tints even when its book is read
  // anew.
  const InkHandle held = inks_->NewInkByName("process", "Varnish");
  ASSERT_TRUE(held);
  EXPECT_TRUE(other->SaveBook("process"));
  EXPECT_FALSE(inks_->SaveBook("process"));  // it would replace that of the other program
  inks_->Reload();
  EXPECT_TRUE(held->GetRealInk());
  // Found in the version that the other database stored, since the own change was dropped by the
  // reload.
  EXPECT_TRUE(inks_->NewInkByName("process", "Varnish"));
}

TEST_F(TInkDatabaseTest, RemovesOnlyWhatIsNotProtected) {
  using enum TInkDatabase::InUse;
  MakeBook("spots", {"Gold"});
  inks_->GetBook("spots")->SetWriteProtected(true);
  // The protection does not prevent saving the book that carries it, so the flag itself reaches
  // the file.
  ASSERT_TRUE(inks_->SaveBook("spots"));
  TakeMessages();
  EXPECT_EQ(inks_->RemoveBook("spots", removeToo), -1);
  EXPECT_EQ(TakeMessages().back().text, "TInkDatabase::RemoveBook : Book spots is read-only");
  EXPECT_EQ(inks_->RemoveBook("process", removeToo), -1);
  // DestroyBook goes further than RemoveBook and takes a protected book as well.
  EXPECT_TRUE(inks_->DestroyBook("spots", keep));
  EXPECT_EQ(inks_->GetTypeOfBook("spots"), InkBookType::None);
}

TEST_F(TInkDatabaseTest, FollowsBooksThatOthersChangeAndKeepsItsOwnChanges) {
  MakeBook("ours", {"Gold"});
  MakeBook("theirs", {"Silver"});
  ASSERT_TRUE(inks_->SaveBook("ours") && inks_->SaveBook("theirs"));
  // A second library on the same tree, as another running program would have it.
  const auto other = TQor_Init(tree_.root.string(), "", nullptr, false, true);
  const auto others = other->Get()->GetInkDatabase();
  ASSERT_TRUE(others->RemoveInk("theirs", "Silver") && others->SaveBook("theirs"));

  const auto ours = inks_->GetBook("ours");
  // An unsaved change, which synchronizing must not throw away when it reads the books that others
  // changed.
  ASSERT_TRUE(inks_->AddInk("ours", {}, *NewInk({50, 0, 0}), "Bronze"));
  library_->Get()->SetSessionCredentials({"cloud.example", "token"});
  EXPECT_TRUE(TQor_NeedsSynchronize(library_));
  EXPECT_EQ(TQor_Synchronize(library_), TQor::SynchronizationResult::Synchronized);
  EXPECT_FALSE(TQor_NeedsSynchronize(library_));
  EXPECT_FALSE(inks_->NewInkByName("theirs", "Silver"));
  EXPECT_TRUE(inks_->NewInkByName("ours", "Bronze"));
  // The same object as before, so handles to a changed book stay valid across the synchronization.
  // "theirs" had no own changes and was read again.
  EXPECT_EQ(inks_->GetBook("ours"), ours);
  EXPECT_TRUE(inks_->SaveBook("ours"));
}

TEST_F(TInkDatabaseTest, HidesNoBookThatAnotherProgramStoresMeanwhile) {
  using enum TInkDatabase::BookFormat;
  const auto other = TQor_Init(tree_.root.string(), "", nullptr, false, true);
  const auto others = other->Get()->GetInkDatabase();
  const auto make = [](TInkDatabase& inks, const std::string& book, TInkDatabase::BookFormat format) {
    return inks.CreateBook(book, {1, 1, 1}, InkBookType::Local, {}, {}, format);
  };
  // The name can be taken by either file format, so both mixed cases are run and one in which the
  // formats agree.
  for (const auto& [name, theirs, ours] :
       {std::tuple("new", json, resourceFiles), {"old", resourceFiles, json}, {"both new", json, json}}) {
    // Both sides make the book before either stores it, so neither can know of the other yet. The
    // one who saves second must be refused, or it would hide or overwrite the first.
    ASSERT_TRUE(make(*others, name, theirs) && make(*inks_, name, ours)) << name;
    ASSERT_TRUE(others->SaveBook(name)) << name;
    EXPECT_FALSE(inks_->SaveBook(name)) << name;
    ASSERT_TRUE(inks_->CloseBook(name)) << name;
    // After closing the own version, the stored one is seen, and the name is no longer free.
    EXPECT_FALSE(make(*inks_, name, ours)) << name;
  }
}

TEST_F(TInkDatabaseTest, AnswersForStandardAndLooseInksWhileABookIsRead) {
  const InkHandle loose = inks_->AddToNonsaveableBook(*NewInk({50, 0, 0}));
  // Holds the lock of the database as a long read would. The questions come from a second thread
  // and must be answered without waiting for it.
  const auto reading = inks_->Lock();
  const auto answered = std::async(std::launch::async, [&] {
    return inks_->NewInkByName("process", "Cyan") &&
           inks_->GetTypeOfBook("ClassicColors") == InkBookType::Local &&
           inks_->NewInkByInfo(loose->GetInkInfo()) == loose;
  });
  // The time limit turns a wait for the lock into a failed check.
  ASSERT_EQ(answered.wait_for(std::chrono::seconds(10)), std::future_status::ready);
}

TEST_F(TInkDatabaseTest, AnswersWhileAnotherProgramKeepsABookLocked) {
  using std::chrono::steady_clock;
  MakeBook("theirs", {"Silver"});
  MakeBook("ours", {"Gold"});
  ASSERT_TRUE(inks_->SaveBook("ours") && inks_->SaveBook("theirs"));
  const auto other = TInkDatabase::Create(library_->Get());
  // Opening to edit keeps the book locked against others until it is saved below.
  ASSERT_TRUE(other->GetBook("theirs", TInkDatabase::OpenBook::toEdit));
  auto changed = std::async(std::launch::async, [&] { return inks_->RenameInk("theirs", "Silver", "Tin"); });
  // Still waiting after a tenth of a second, which shows that the change really runs into the lock
  // and the next lookup happens meanwhile.
  EXPECT_EQ(changed.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
  const auto start = steady_clock::now();
  EXPECT_TRUE(inks_->NewInkByName("ours", "Gold"));
  // Saving frees the book, and the waiting change can go on. The limit of two seconds covers both
  // the lookup and this change.
  EXPECT_TRUE(other->SaveBook("theirs"));
  EXPECT_TRUE(changed.get());
  EXPECT_LT(steady_clock::now() - start, std::chrono::seconds(2));
}

TEST_F(TInkDatabaseTest, KnowsInkSetsByTheColoursOfAnyInks) {
  // A fixed seed gives the same random sequence in each run, so a failure can be repeated.
  std::mt19937 random(1);
  std::normal_distribution<double> normal;
  for (int number = 2; number <= 18; ++number) {
    const auto set = static_cast<InkSet>(number);
    std::vector<InkInfo> inks = GetInksInInkSet(set);
    // The order of the inks must not matter for recognising the set.
    std::ranges::shuffle(inks, random);
    std::vector<InkHandle> held;
    for (InkInfo& ink : inks) {
      const Lab shift{normal(random), normal(random), normal(random)};
      Lab lab = inks_->GetLab(ink).value();
      // Scales the random shift to a length of exactly 5. A shift of (1, 2, 2) has length 3, so it
      // becomes about (1.67, 3.33, 3.33). The direction is random, the distance is not.
      for (int i = 0; i < 3; ++i) lab[i] += shift[i] * 5 / std::hypot(shift[0], shift[1], shift[2]);
      held.push_back(inks_->AddToNonsaveableBook(*NewInk(lab)));
      // The entry now names a loose ink, so the set can be recognised by colour alone and not by
      // the standard names.
      ink = held.back()->GetInkInfo();
    }
    EXPECT_EQ(GetInkSetNumberOfInks(*library_->Get(), inks, true), set);
    // With false, the answer is the standardized number of the set, which may stand for several
    // sets.
    EXPECT_EQ(GetInkSetNumberOfInks(*library_->Get(), inks, false), StandardizeInkSetNumber(set));
  }
}

TEST(TInkDatabase, TakesBooksFromStreams) {
  const LibraryTree tree;
  const auto library = tree.Open();
  const auto inks = library->Get()->GetInkDatabase();
  std::stringstream stream;
  // There is no such book yet, so the export fails. The stream is used again afterwards.
  EXPECT_FALSE(inks->ExportBookToStream("Dots", stream));
  ASSERT_TRUE(inks->CreateBook("Dots", {1, 1, 1}, InkBookType::Local));
  ASSERT_TRUE(inks->AddInk("Dots", {}, *inks->NewInkByName("process", "Cyan"), "Cyan"));
  ASSERT_TRUE(inks->ExportBookToStream("Dots", stream));
  // Kept because an import reads the stream to its end, and the same book is imported twice more
  // below.
  const std::string text = stream.str();
  using Existing = TInkDatabase::Existing;
  EXPECT_TRUE(inks->ImportBookFromStream("Spots", "My spots", stream, Existing::keep));
  EXPECT_EQ(inks->GetNumberOfInksInBook("My spots"), 1);
  // Empties the imported book, so the counts that follow tell whether a later import touched it.
  EXPECT_TRUE(inks->RemoveInk("Spots", "Cyan"));
  // Assigning a new stream starts again at the beginning and clears the state at the end of the
  // old one. The text is good, so the refusal is due to the existing book alone.
  EXPECT_FALSE(
      inks->ImportBookFromStream("Spots", "My spots", stream = std::stringstream(text), Existing::keep));
  EXPECT_EQ(inks->GetNumberOfInksInBook("Spots"), 0);
  EXPECT_TRUE(inks->ImportBookFromStream("Spots", {}, stream = std::stringstream(text), Existing::replace));
  EXPECT_EQ(inks->GetNumberOfInksInBook("Spots"), 1);
}
