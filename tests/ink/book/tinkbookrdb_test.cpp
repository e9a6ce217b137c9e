/*
 * Checks ink books that are spread over several .res files and a folder in the idb folder of a
 * library area. A test changes a book through one object and opens the name again to see what
 * reached the disk, or keeps several objects open to act as rival programs. The first change puts
 * a book into editing and locks it for the others, and Flush stores the changes and ends the
 * editing. The later tests damage files, fill the disk and kill writers, and expect a book that is
 * whole or a refusal.
 */
#include "ink/book/tinkbookrdb.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <random>
#include <set>
#include <thread>

#include "book_library.h"
#include "platform/text/digests.h"
#include "platform/text/messages.h"
#include "support/full_disk.h"

using TQor::InkBookType;

namespace {

using Book = std::shared_ptr<TInkBookRdb>;

// Books in the files of older programs. Each object of a book stands for a program of its own.
class OlderBook : public BookLibrary {
 protected:
  // Drops messages that are still waiting, so that a test finds only its own.
  OlderBook() { TakeMessages(); }

  Book Create(const std::string& name, TBookDimensions dimensions = {1, 2, 2}) const {
    return TInkBookRdb::Create(library, {.name = name, .dimensions = dimensions});
  }
  Book OpenBook(const std::string& name) const { return TInkBookRdb::Open(library, name); }

  // With "Red", the measured "Blue" and an opaque "White" on three of four places.
  Book MakeOlderSpots() const {
    // The default size has 1 * 2 * 2 = 4 places, and {0, 1, 1} stays free for the tests. These
    // checks are EXPECT because ASSERT cannot be used in a function that returns a value.
    const Book made = Create("Spots");
    EXPECT_TRUE(made->AddInk(*Colour(50, {.abbreviation = "R1"}), {0, 0, 0}, "Red"));
    EXPECT_TRUE(made->AddInk(*Measured(0.2), {0, 1, 0}, "Blue"));
    EXPECT_TRUE(made->AddInk(*Colour(95, {.opacity = 0.9}), {0, 0, 1}, "White"));
    EXPECT_TRUE(made->Flush());
    return made;
  }
  static std::string HashOf(const Book& book) {
    // Starts as true, so that a call which never sets it counts as failed.
    bool failed = true;
    const std::string hash = book->GetContentHash(failed);
    EXPECT_FALSE(failed);
    return hash;
  }
  // As if it came with the library.
  void Ship() const {
    // The files are moved, not copied, so nothing of the book stays in area w. fs::rename throws
    // if one is missing, hence the list must match what a stored book consists of.
    fs::create_directories(tree.root / "r/idb");
    for (const fs::path& file : {fs::path("Spots_cdb"), fs::path("cb_Spots_pos.res")})
      fs::rename(tree.root / "w/idb" / file, tree.root / "r/idb" / file);
    for (const char* const end : {"gen", "col", "org", "ksras", "rec", "mod"}) {
      const std::string file = std::string("idb_Spots_") + end + ".res";
      fs::rename(tree.root / "w/idb" / file, tree.root / "r/idb" / file);
    }
  }
};

}  // namespace

TEST_F(OlderBook, ComesBackAsItWasStored) {
  const Book made = TInkBookRdb::Create(library, {.name = "My spots",
                                                  .guiName = "Spots",
                                                  .type = InkBookType::ColourLibrary,
                                                  .dimensions = {2, 3, 4},
                                                  .printingTechnique = "news",
                                                  .measurementCondition = "M1"});
  ASSERT_TRUE(made);
  // The hash is taken over this very text, uneven blanks included. The name of the book is not
  // part of it, which is why a copy can have the same hash.
  EXPECT_EQ(HashOf(made), MD5String("Pages: 2Columns:3Rows: 4Nr of Inks: 0Version: 0"));
  // Positions count from 0, so {1, 2, 3} is the last place of 2 pages, 3 columns and 4 rows.
  EXPECT_TRUE(made->AddInk(*Colour(50.123456789, {.abbreviation = "R1"}), {1, 2, 3}, "Warm red"));
  EXPECT_TRUE(made->AddInk(*Measured(0.123456789), {0, 1, 0}, "General"));
  EXPECT_TRUE(made->AddInk(*Colour(95, {.opacity = 0.95}), {0, 0, 0}, "Opaque/white"));
  // Until the first Flush there is nothing to open, and the date is -1.
  EXPECT_FALSE(OpenBook("My spots"));
  EXPECT_EQ(made->GetLastModificationDate(), -1);
  ASSERT_TRUE(made->Flush());

  const Book stored = OpenBook("my SPOTS");
  ASSERT_TRUE(stored);
  EXPECT_EQ(stored->GetBookName(), "My spots");
  EXPECT_NEAR(made->GetLastModificationDate(), std::time(nullptr), 60);
  EXPECT_EQ(stored->GetLastModificationDate(), made->GetLastModificationDate());
  EXPECT_EQ(stored->GetGuiName(), "Spots");
  EXPECT_EQ(stored->GetInkBookType(), InkBookType::ColourLibrary);
  EXPECT_EQ(stored->GetDimensions(), made->GetDimensions());
  EXPECT_EQ(stored->GetPrintingTechnique(), "news");
  EXPECT_EQ(stored->GetMeasurementCondition(), "M1");
  EXPECT_EQ(HashOf(stored), HashOf(made));
  ASSERT_EQ(stored->GetNumberOfInks(), 3);
  for (const InkHandle& ink : made->GetInks()) {
    const InkHandle same = stored->GetInk(ink->GetName());
    ASSERT_TRUE(same) << ink->GetName();
    EXPECT_TRUE(same->IsSameInk(*ink)) << ink->GetName();
    EXPECT_EQ(stored->GetPositionOfInk(ink->GetName()), made->GetPositionOfInk(ink->GetName()));
    // The inks were added without a technique and take over that of the book.
    EXPECT_EQ(same->GetDescription().printingTechnique, "news");
  }
  // An abbreviation finds its ink as well, in any case, and gives the same handle.
  EXPECT_EQ(stored->GetInk("r1"), stored->GetInk("Warm red"));
  EXPECT_EQ(stored->GetInk("Opaque/white")->GetOpacity(), 0.95);
}

TEST_F(OlderBook, ChangesAsItIsToldOrStaysAsItWas) {
  const Book book = MakeOlderSpots();
  const std::string before = HashOf(book);
  const InkHandle gold = Colour(70);
  // The calls run in the loop below, one after the other on the same book. A refused change must
  // not leave the book in editing, and one hash at the end shows that none of them altered it.
  const std::pair<const char*, std::function<ChangeOutcome()>> refused[] = {
      {"a place that is taken",
       [&] {
         return book->AddInk(*gold, {0, 0, 0}, "Gold");
       }},
      {"no place of the book",
       [&] {
         return book->AddInk(*gold, {0, 2, 0}, "Gold");
       }},
      {"a name that is taken",
       [&] {
         return book->AddInk(*gold, {0, 1, 1}, "RED");
       }},
      {"an abbreviation",
       [&] {
         // An abbreviation finds an ink but cannot name the one to be replaced.
         return book->AddInk(*gold, {0, 1, 1}, "R1", {.replace = true});
       }},
      {"no name",
       [&] {
         return book->AddInk(*gold, {0, 1, 1}, " ");
       }},
      {"a name too long for files",
       [&] {
         return book->AddInk(*Measured(0.1), {0, 1, 1}, std::string(100, '/'));
       }},
      {"an unknown ink", [&] { return book->ReplaceInk("Gold", *gold); }},
      {"an abbreviation", [&] { return book->RemoveInk("R1"); }},
      {"no new name", [&] { return book->RenameInk("Red", ""); }},
      {"the name of another ink", [&] { return book->RenameInk("Red", "blue"); }},
      {"a place that is taken",
       [&] {
         return book->MoveInk({0, 0, 0}, {0, 1, 0});
       }},
      {"an empty place",
       [&] {
         return book->MoveInk({0, 1, 1}, {0, 1, 1});
       }},
  };
  for (const auto& [why, change] : refused) {
    EXPECT_FALSE(change()) << why;
    EXPECT_FALSE(book->IsBeingEdited()) << why;
  }
  EXPECT_EQ(HashOf(book), before);

  // With replace, an ink added under its own name moves to the new place. This frees {0, 1, 0},
  // where Red can go now although the same move was refused above.
  EXPECT_TRUE(book->AddInk(*book->GetInk("Blue"), {0, 1, 1}, "Blue", {.replace = true}));
  EXPECT_FALSE(book->FindInk({0, 1, 0}));
  EXPECT_TRUE(book->MoveInk({0, 0, 0}, {0, 1, 0}));
  EXPECT_TRUE(book->RenameInk("Red", "Warm red") && book->RenameInk("Warm red", "Warm_red"));
  EXPECT_FALSE(book->AddInk(*gold, {}, "warm RED"));  // which would have the same colours
  EXPECT_TRUE(book->ReplaceInk("White", *Measured(0.8)));
  // No place is given, so a free one is sought. Blue, Red and White leave only {0, 0, 0} for Gold,
  // and Gold 2 needs a new page, which makes 2 pages.
  EXPECT_TRUE(book->AddInk(*gold, {}, "Gold") && book->AddInk(*gold, {}, "Gold 2"));
  EXPECT_EQ(book->GetInk("Gold "), book->GetInk("gold"));
  EXPECT_EQ(book->GetDimensions().pages, 2);
  EXPECT_TRUE(book->RemoveInk("gold"));
  EXPECT_TRUE(book->IsBeingEdited());
  EXPECT_TRUE(book->Flush());
  EXPECT_FALSE(book->IsBeingEdited());

  const Book stored = OpenBook("Spots");
  EXPECT_EQ(HashOf(stored), HashOf(book));
  EXPECT_EQ(stored->GetPositionOfInk("Warm_red"), (TBookPosition{0, 1, 0}));
  EXPECT_EQ(SolidOf(stored->GetInk("Blue")), 0.2);
  EXPECT_EQ(SolidOf(stored->GetInk("White")), 0.8);
}

TEST_F(OlderBook, FollowsOtherPrograms) {
  const Book mine = MakeOlderSpots(), theirs = OpenBook("Spots"), third = OpenBook("Spots"),
             fourth = OpenBook("Spots");
  // Counting the inks reads no tints, so this object meets Blue's tints only after they have been
  // changed.
  EXPECT_EQ(fourth->GetNumberOfInks(), 3);
  const InkHandle kept = theirs->GetInk("Blue"), listed = third->FindInk({0, 1, 0});
  // The first change takes the lock. The others cannot edit from here on, but see nothing modified
  // on disk until mine is flushed.
  EXPECT_TRUE(mine->RenameInk("Red", "Rouge"));
  EXPECT_TRUE(theirs->IsLockedFromOutside());
  EXPECT_FALSE(mine->IsLockedFromOutside());
  EXPECT_FALSE(theirs->AddPage());
  EXPECT_FALSE(theirs->IsModifiedOnDisk());
  EXPECT_TRUE(mine->ReplaceInk("Blue", *Measured(0.5)) && mine->Flush());
  EXPECT_TRUE(theirs->IsModifiedOnDisk());
  EXPECT_FALSE(mine->IsModifiedOnDisk());
  EXPECT_TRUE(theirs->GetInk("Red"));
  // Handles taken before the change keep the tints they had.
  for (const InkHandle& ink : {kept, listed}) EXPECT_EQ(SolidOf(ink), 0.2);
  // Whose tints it has not read by now is another ink.
  EXPECT_EQ(SolidOf(fourth->GetInk("Blue")), 0.5);

  theirs->ReloadFromDisk();
  EXPECT_TRUE(theirs->GetInk("Rouge"));
  EXPECT_EQ(SolidOf(theirs->GetInk("Blue")), 0.5);
  EXPECT_FALSE(theirs->IsModifiedOnDisk());

  // Whoever begins to edit knows what others have stored.
  EXPECT_TRUE(theirs->AddInk(*Colour(10), {0, 1, 1}, "Black") && theirs->Flush());
  // Beginning to edit reads the stored book anew. Black has taken {0, 1, 1} by then, so Grey is
  // refused, and mine knows Black although it never called ReloadFromDisk.
  EXPECT_FALSE(mine->AddInk(*Colour(10), {0, 1, 1}, "Grey"));
  EXPECT_TRUE(mine->GetInk("Black"));
  EXPECT_EQ(HashOf(mine), HashOf(theirs));

  // This takes effect on disk without a Flush. It forbids removing inks, for other programs too,
  // but still lets them add a page.
  EXPECT_TRUE(mine->SetWriteProtected(true));
  EXPECT_FALSE(mine->RemoveInk("Black"));
  EXPECT_FALSE(theirs->RemoveInk("Black"));
  EXPECT_TRUE(theirs->AddPage() && theirs->Flush());
  EXPECT_TRUE(OpenBook("Spots")->IsWriteProtected());
}

TEST_F(OlderBook, KeepsTheInksThatCameWithTheLibrary) {
  MakeOlderSpots();
  Ship();
  const Book book = OpenBook("Spots");
  ASSERT_TRUE(book);
  EXPECT_EQ(book->GetArea(), 1);
  // Inks of the read area can be neither added, removed, renamed nor replaced. Pages and positions
  // may change.
  EXPECT_FALSE(book->AddInk(*Colour(10), {}, "Black"));
  EXPECT_FALSE(book->RemoveInk("Red") || book->RenameInk("Red", "Rouge") ||
               book->ReplaceInk("Red", *Colour(1)));
  // The page has to be added first, since {1, 0, 0} does not exist before.
  EXPECT_TRUE(book->AddPage() && book->MoveInk({0, 0, 0}, {1, 0, 0}) && book->Flush());
  const Book stored = OpenBook("Spots");
  EXPECT_EQ(stored->GetPositionOfInk("Red"), (TBookPosition{1, 0, 0}));
  EXPECT_EQ(stored->GetNumberOfInks(), 3);
  EXPECT_EQ(SolidOf(stored->GetInk("Blue")), 0.2);
  EXPECT_EQ(HashOf(stored), HashOf(book));
}

// Nobody reads the recipes, and no ink of this book is marked.
TEST_F(OlderBook, IsNotStoredOverDamagedFiles) {
  const std::string hash = HashOf(MakeOlderSpots());
  std::vector<fs::path> files;
  for (const auto& entry : fs::recursive_directory_iterator(tree.root / "w/idb"))
    if (entry.path().extension() == ".res") files.push_back(entry.path());
  EXPECT_GT(files.size(), 10u);
  for (const fs::path& file : files) {
    const std::string whole = ReadFile(file).value(), name = file.filename().native();
    if (name == "idb_Spots_rec.res" || name == "idb_Spots_mod.res") continue;
    // Keeps the length and the zeros but spoils the other digits, so the file looks complete and
    // has wrong numbers.
    std::string wrong = whole;
    for (char& c : wrong)
      if (c >= '1' && c <= '9') c = '-';
    const std::optional<std::string> damages[] = {std::nullopt, "", whole.substr(0, whole.size() / 2), wrong};
    for (const auto& damage : damages) {
      damage ? SaveFile(file, *damage) : fs::remove(file);
      TakeMessages();
      // Taken after the damage: a refused change must leave even the damaged state untouched.
      const auto before = tree.Content();
      const Book book = OpenBook("Spots");
      // A book that does not open counts as refused, so all failures take the same branch below.
      ChangeOutcome stored = book ? book->RenameInk("Red", "Rouge") : ChangeOutcome::Refused("no book");
      if (stored) stored = book->Flush();
      const bool isStored(stored);
      if (isStored) {
        // The name is changed back, so that the hash can be compared with the first one. A stored
        // change means that the book could do without the damaged file.
        EXPECT_TRUE(book->RenameInk("Rouge", "Red") && book->Flush()) << name;
      } else {
        EXPECT_TRUE(book || !TakeMessages().empty()) << name;
        EXPECT_EQ(tree.Content(), before) << name;
      }
      // Somebody repairs the file, unless a program has written it: then nothing was lost.
      if (ReadFile(file) == damage) SaveFile(file, whole);
      // If the program has rewritten the file, its version is kept here, and the equal hash shows
      // that no ink was lost by it.
      const Book repaired = OpenBook("Spots");
      ASSERT_TRUE(repaired) << name;
      EXPECT_EQ(HashOf(repaired), hash) << name << " " << damage.value_or("missing");
    }
  }
}

TEST_F(OlderBook, IsCopiedAndRemoved) {
  const Book book = MakeOlderSpots();
  const auto alone = tree.Content();
  EXPECT_TRUE(book->SaveAs("Copy", "A copy"));
  const Book copy = OpenBook("Copy");
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->GetGuiName(), "A copy");
  EXPECT_EQ(HashOf(copy), HashOf(book));
  EXPECT_TRUE(TInkBookRdb::Destroy(library, "Spots"));
  EXPECT_FALSE(OpenBook("Spots"));
  // The files of Spots are gone, so the copy must have tints of its own.
  EXPECT_EQ(SolidOf(copy->GetInk("Blue")), 0.2);

  // In the place of another one.
  const Book small = Create("Small", {1, 1, 1});
  EXPECT_TRUE(small->AddInk(*Colour(10), {}, "Black"));
  // Nothing of the former Copy may remain: 3 inks become 1, and the size becomes that of Small.
  EXPECT_TRUE(small->SaveAs("Copy", "Small"));
  EXPECT_EQ(OpenBook("Copy")->GetNumberOfInks(), 1);
  EXPECT_EQ(OpenBook("Copy")->GetDimensions(), (TBookDimensions{1, 1, 1}));

  // Another file of positions would bring it back.
  const fs::path folder = tree.root / "w/idb";
  fs::copy_file(folder / "cb_Copy_pos.res", folder / "ib_Copy_pos.res");
  small->Detach();
  EXPECT_TRUE(TInkBookRdb::Destroy(library, "Copy"));
  // Both the cb_ and the ib_ file have to go, or the name would still lead to a book.
  for (const auto& [file, content] : tree.Content())
    EXPECT_EQ(file.native().find("Copy"), file.native().npos) << file;
  EXPECT_FALSE(TInkBookRdb::Destroy(library, "Copy"));
}

TEST_F(OlderBook, StaysAsItWasOnAFullDisk) {
  const Book book = MakeOlderSpots();
  const std::string before = HashOf(book);
  EXPECT_TRUE(book->ReplaceInk("Blue", *Measured(0.6)));
  {
    // The disk is full only within this block. The failed Flush leaves the stored book as it was
    // and keeps the change in memory, so the same call succeeds afterwards.
    const FullDisk full;
    EXPECT_FALSE(book->Flush());
  }
  EXPECT_EQ(HashOf(OpenBook("Spots")), before);
  EXPECT_TRUE(book->Flush());
  EXPECT_EQ(SolidOf(OpenBook("Spots")->GetInk("Blue")), 0.6);
}

// What one program stores at once is there whole, or not at all.
TEST_F(OlderBook, IsWholeAfterProgramsWereKilled) {
  MakeOlderSpots();
  std::mt19937 random(std::random_device{}());
  std::set<double> seen;
  constexpr int kRounds = 25, kMostRounds = 200;
  // Runs at least 25 rounds, and up to 200 while fewer than two values have been seen, because a
  // slow machine may kill the writers before they store anything.
  for (int round = 0; round < kRounds || (round < kMostRounds && seen.size() < 2); ++round) {
    std::array<pid_t, 2> writers;
    for (pid_t& writer : writers) {
      double solid = random() % 2 ? 0.25 : 0.5;
      writer = fork();
      if (writer != 0) continue;
      // Only the child gets here, and it never leaves the loop, so it cannot go on with the test.
      // The value alternates: 0.75 - 0.25 = 0.5 and 0.75 - 0.5 = 0.25.
      for (;; solid = 0.75 - solid) {
        const Book same = OpenBook("Spots");
        // Fails while the other writer holds the lock; then it simply tries again.
        if (!same || !same->PrepareForEdit()) continue;
        // Tints and name change together in one Flush: 0.25 goes with Blue and 0.5 with Sky.
        const char* const present = same->GetInk("Blue") ? "Blue" : "Sky";
        same->ReplaceInk(present, *Measured(solid));
        same->RenameInk(present, solid == 0.25 ? "Blue" : "Sky");
        same->Flush();
      }
    }
    std::this_thread::sleep_for(std::chrono::microseconds(10'000 + random() % 50'000));
    for (const pid_t writer : writers) {
      // SIGKILL lets no destructor run, so a writer can stop in the middle of a store. Waiting
      // makes sure that it is gone before the book is read.
      kill(writer, SIGKILL);
      waitpid(writer, nullptr, 0);
    }
    const Book same = OpenBook("Spots");
    ASSERT_TRUE(same);
    ASSERT_EQ(same->GetNumberOfInks(), 3) << "round " << round;
    for (const InkHandle& ink : same->GetInks()) {
      ASSERT_EQ(ink->LoadAllData(), 0) << "round " << round;
      ASSERT_TRUE(same->GetPositionOfInk(ink->GetName())) << ink->GetName();
      if (!ink->IsRealInk()) continue;
      seen.insert(SolidOf(ink));
      // Both numbers must come from the same store: a solid of 0.5 goes with 0.25 on grey, and
      // 0.25 with 0.125. A mixture of two stores would break this.
      EXPECT_EQ(ink->GetRealInk()->GetTints()[0].onGrey[0], SolidOf(ink) / 2);
    }
    // A killed writer may have held the lock, and that must not keep the next one out.
    ASSERT_TRUE(same->PrepareForEdit()) << "no lock stays";
  }
  // With a single value it would be unproven that the writers stored anything.
  EXPECT_GE(seen.size(), 2u);
}
