/*
 * Reads books from documents that are written directly into the folder, and follows changes made
 * through another factory. Entries that are no inks are skipped, while documents that cannot be
 * understood give a book that is found but empty and refuses edits. An opened book stays as it was
 * read until it is asked to prepare for an edit. Inks that were handed out keep their values even
 * when their book or its factory is gone.
 */
#include <gmock/gmock.h>

#include "book_library.h"
#include "platform/text/digests.h"

using testing::IsEmpty;
using TQor::InkBookType;

namespace {

// Books as other programs leave them.
class ReadInkBook : public BookLibrary {
 protected:
  void Write(const char* folder, const Json& document) const {
    const fs::path file = tree.root / "w/idb" / folder / "Spots.json";
    fs::create_directories(file.parent_path());
    ASSERT_TRUE(SaveFile(file, document.dump()));
  }
  // Stores the two content documents and then lists the book, and opens a new factory, since the
  // old one might know an earlier state. The description is taken by value because the name is
  // added to it; it must be "Spots", the name that the files have.
  std::shared_ptr<TInkBookJson> OpenSpots(Json description, const Json& inks, const Json& tints) {
    description["bookName"] = "Spots";
    Write("inks", inks);
    Write("tintsandoverprints", tints);
    EXPECT_TRUE(books->WriteBookDocument(description, 0));
    books = Open();
    return books->FindBook("Spots");
  }
  // The smallest entry used here for a valid ink. The key it is stored under is given by the
  // caller, so a test can let key and name differ.
  static Json Entry(const std::string& name, const Json& position) {
    return {
        {"inkName", name}, {"position", position}, {"entranceProfile", "lab"}, {"solidValues", {50, 0, 0}}};
  }
  static Json Inks(const Json& entries) { return {{"inks", entries}}; }

  const Json noTints{{"tintAndOverprintData", nullptr}};
};

}  // namespace

// An ink needs a usable name and solid, but not a usable place. "Beyond" and "Nowhere" therefore
// stay in the book without a position, while the last three entries are dropped.
TEST_F(ReadInkBook, LeavesOutWhatIsNoInk) {
  const auto book =
      OpenSpots({{"dimensions", {1'000'000, 5, 5}}},
                Inks({{"red", Entry("Red", {0, 0, 0})},
                      {"far", Entry("Far", {999'999, 4, 4})},
                      {"beyond", Entry("Beyond", {0, 5, 0})},
                      {"nowhere", Entry("Nowhere", {"here"})},
                      {"a former name", Entry("Blue", {0, 0, 1})},
                      {"no name", {{"position", {0, 0, 2}}}},
                      {"no ink", 7},
                      {"no solid", {{"inkName", "No solid"}, {"inkDefinition", "solidAndTints"}}}}),
                noTints);
  std::vector<std::string> names;
  for (const InkHandle& ink : book->GetInks()) names.push_back(ink->GetName());
  // Sorted by the names of the inks and not by their keys, as "a former name" would otherwise put
  // "Blue" first.
  EXPECT_THAT(names, testing::ElementsAre("Beyond", "Blue", "Far", "Nowhere", "Red"));
  EXPECT_EQ(book->GetNumberOfInks(), 5);
  // Indexes start at 0, so this is the very last place of the huge book.
  EXPECT_EQ(book->FindInk({999'999, 4, 4})->GetName(), "Far");
  EXPECT_FALSE(book->GetPositionOfInk("Beyond"));
  // "Red" and "Blue" have the first two places. The entry without a name also claims {0, 0, 2},
  // but as it is no ink, the place is free.
  EXPECT_EQ(book->GetFreePosition({0, 0, 0}, TInkBook::WhenFull::fail), (TBookPosition{0, 0, 2}));
}

TEST_F(ReadInkBook, IsEmptyWhenItCannotBeRead) {
  const Json inks = Inks({{"red", Entry("Red", {0, 0, 0})}});
  // Wrong kinds of members in the description are tolerated, but a later version or a wrong shape
  // of the inks makes the whole book unreadable. 26200 is the last version that is read.
  const struct {
    const char* what;
    Json description, inks, tints;
    bool isRead;
  } cases[] = {{"the newest version", {{"versionNumber", 26200}}, inks, noTints, true},
               {"a later version", {{"versionNumber", 26201}}, inks, noTints, false},
               {"members of other kinds",
                {{"versionNumber", "x"}, {"dimensions", 7}, {"origin", "x"}, {"guiName", 7}},
                inks,
                noTints,
                true},
               {"inks of another shape", {}, Inks({1, 2}), noTints, false},
               {"no document", {}, 7, noTints, false}};
  for (const auto& [what, description, inkDocument, tints, isRead] : cases) {
    const auto book = OpenSpots(description, inkDocument, tints);
    ASSERT_TRUE(book) << what;
    EXPECT_EQ(book->GetNumberOfInks(), isRead ? 1 : 0) << what;
    EXPECT_EQ(book->GetInk("red") != nullptr, isRead) << what;
    bool failed = false;
    // An unreadable book reports a failure instead of a digest, so it cannot be taken for an empty
    // one.
    EXPECT_EQ(book->GetContentHash(failed).empty(), !isRead) << what;
    EXPECT_EQ(failed, !isRead) << what;
    EXPECT_EQ(book->SetWriteProtected(false) && book->RemoveInk("Red"), isRead) << what;
    // Even an unreadable book can be removed, and the next round needs the name.
    EXPECT_TRUE(books->RemoveBook("Spots")) << what;
  }
  MakeSpots(books);
  fs::remove_all(tree.root / "w/idb/inks");
  const Books other = Open();
  EXPECT_EQ(other->FindBook("Spots")->GetNumberOfInks(), 0);
  // No place is offered when the inks are missing, although the book is still listed with its
  // size.
  EXPECT_FALSE(other->FindBook("Spots")->GetFreePositionAtEnd());
}

// The digest drops ".0" where a letter, digit or underscore stands before it and none follows,
// even inside names. So "v1.0" becomes "v1" and "1.0.0" becomes "1", while " .0", "1.05" and
// "x.0y" stay.
TEST_F(ReadInkBook, HasOneDigestHoweverWholeNumbersAreWritten) {
  Json entry = Entry("v1.0 .0 1.05 x.0y _.0-1.0.0", {0, 0, 0});
  entry["solidValues"] = {50.0, 0.5, 10.05};
  const auto book = OpenSpots({}, Inks({{"v1.0 .0 1.05 x.0y _.0-1.0.0", entry}}), noTints);
  // Starts as true to show that a successful call resets it.
  bool failed = true;
  // The text behind the digest is the inks document followed directly by the tints document, both
  // without spaces and with sorted keys. 50.0 counts as 50 there, and 10.05 stays as it is.
  EXPECT_EQ(book->GetContentHash(failed),
            MD5String(R"({"inks":{"v1 .0 1.05 x.0y _-1":{"entranceProfile":"lab",)"
                      R"("inkName":"v1 .0 1.05 x.0y _-1","position":[0,0,0],"solidValues":[50,0.5,10.05]}}})"
                      R"({"tintAndOverprintData":null})"));
  EXPECT_FALSE(failed);
}

TEST_F(ReadInkBook, FollowsWhatOtherProgramsWrite) {
  const auto book = MakeSpots(books);
  const Books other = Open();
  const auto same = other->FindBook("Spots");
  const InkHandle red = same->GetInk("Red"), blue = same->GetInk("Blue");

  EXPECT_FALSE(same->IsModifiedOnDisk());
  EXPECT_FALSE(same->IsLockedFromOutside());
  EXPECT_TRUE(book->RemoveInk("Blue"));
  // The lock shows only to others: the program that holds it does not see its own book as locked.
  EXPECT_TRUE(same->IsLockedFromOutside());
  EXPECT_FALSE(book->IsLockedFromOutside());
  EXPECT_TRUE(book->AddInk(*Colour(70), {}, "Green"));
  EXPECT_TRUE(book->Flush());
  EXPECT_FALSE(book->IsModifiedOnDisk());
  EXPECT_TRUE(same->IsModifiedOnDisk());
  EXPECT_FALSE(same->IsLockedFromOutside());
  EXPECT_TRUE(same->GetInk("Blue")) << "nobody asked it to follow";

  // At once, in the same second.
  EXPECT_TRUE(same->PrepareForEdit());
  EXPECT_TRUE(book->IsLockedFromOutside());
  EXPECT_FALSE(same->GetInk("Blue"));
  EXPECT_TRUE(same->GetInk("Green"));
  EXPECT_NEAR(SolidOf(blue), 0.2, 1e-9);
  EXPECT_TRUE(same->Flush());
}

// The book object outlives the factory that opened it. It then lets go of its lock, is empty and
// refuses edits and flushes, but the inks taken from it still work.
TEST_F(ReadInkBook, LetsGoOfWhatItHeld) {
  InkHandle blue, copy;
  std::shared_ptr<TInkBookJson> book;
  MakeSpots(books);
  {
    const Books other = Open();
    book = other->FindBook("Spots");
    blue = book->GetInk("Blue");
    // A copy under another description must keep its values as well, not only the ink it was made
    // from.
    copy = book->GetInk("Blue")->WithDescription({.name = "Sky"});
    EXPECT_TRUE(book->PrepareForEdit());
  }
  EXPECT_FALSE(Open()->FindBook("Spots")->IsLockedFromOutside());
  EXPECT_NEAR(SolidOf(blue), 0.2, 1e-9);
  EXPECT_NEAR(SolidOf(copy), 0.2, 1e-9);
  EXPECT_THAT(book->GetInks(), IsEmpty());
  EXPECT_FALSE(book->RemoveInk("Red"));
  EXPECT_FALSE(book->Flush());
}

TEST_F(ReadInkBook, HandsOutInksThatStayAsTheyAre) {
  const auto book = MakeSpots(books);
  const Books other = Open();
  const auto same = other->FindBook("Spots");
  const InkHandle held = same->GetInk("Blue"), copy = held->WithDescription({.name = "Sky"});
  // Changes the stored values twice while the other factory still shows the old state, then
  // removes the book. The handles must not pick up anything from disk in between.
  for (const double solid : {0.3, 0.4})
    EXPECT_TRUE(book->ReplaceInk("Blue", *Measured(solid)) && book->Flush());
  EXPECT_NEAR(SolidOf(same->GetInk("Blue")), 0.2, 1e-9) << "nobody asked it to follow";
  EXPECT_TRUE(books->RemoveBook("Spots"));
  other->ReloadRegistry();
  EXPECT_FALSE(other->FindBook("Spots"));
  for (const InkHandle& ink : {held, copy}) EXPECT_NEAR(SolidOf(ink), 0.2, 1e-9);
}

TEST_F(ReadInkBook, IsAsOldAsItsLastChange) {
  const auto book = MakeSpots(books);
  const auto file = [&](const char* folder) { return tree.root / "w/idb" / folder / "Spots.json"; };
  fs::last_write_time(file("inks"), 1'000);
  fs::last_write_time(file("tintsandoverprints"), 2'000);
  // The later of the two files counts. A book that is not stored yet has no date and gives -1.
  EXPECT_EQ(book->GetLastModificationDate(), 2'000);
  EXPECT_EQ(books->CreateBook("New", {1, 1, 1}, InkBookType::Local, "")->GetLastModificationDate(), -1);
}
