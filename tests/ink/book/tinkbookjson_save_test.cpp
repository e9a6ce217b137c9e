/*
 * Tests how ink books are stored when several programs work on them, the disk refuses to write or
 * a program is killed. Other programs are played by further factories on the same folder or by
 * forked processes. A pending edit holds a lock until it is flushed, and a failed flush keeps both
 * the changes and the lock, so that it can be repeated. What was on disk before a failure must be
 * there unchanged afterwards.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <random>
#include <thread>

#include "book_library.h"
#include "ink/book/conversion_tables.h"
#include "ink/book/events.h"
#include "support/full_disk.h"

using TQor::InkBookType;
using TQor::InkSet;

namespace {

class SavedInkBook : public BookLibrary {
 protected:
  const std::shared_ptr<TInkBookJson> book = MakeSpots(books);
};

}  // namespace

// Several processes add inks to one book at the same time. Since a program takes in what others
// have stored before it edits, no ink may be overwritten and no place given twice.
TEST_F(SavedInkBook, LosesNoInkOfSeveralPrograms) {
  constexpr int kPrograms = 4, kInks = 5;
  for (int program = 0; program < kPrograms; ++program)
    if (fork() == 0) {
      // The child opens its own factory instead of using the inherited one, so it meets the others
      // only through the files.
      const Books mine = Open();
      const auto same = mine->FindBook("Spots");
      bool added = true;
      for (int i = 0; i < kInks; ++i)
        added &= same->AddInk(*Colour(i), {}, std::to_string(program * kInks + i)) && same->Flush();
      // Leaves without the exit handlers and destructors of the test, which belong to the parent.
      // The status tells the parent whether the inks were added.
      _exit(added ? 0 : 1);
    }
  for (int program = 0, result = -1; program < kPrograms; ++program) {
    wait(&result);
    EXPECT_EQ(result, 0);
  }
  const Books programs[] = {Open(), Open()};
  // 2 + 4 * 5 makes 22 inks, and with two places on a page they fill exactly 11 pages.
  EXPECT_EQ(programs[0]->FindBook("Spots")->GetNumberOfInks(), 2 + kPrograms * kInks);
  EXPECT_EQ(programs[0]->FindBook("Spots")->GetDimensions(), (TBookDimensions{11, 1, 2}));

  // Whoever comes second waits.
  const auto first = programs[0]->FindBook("Spots"), second = programs[1]->FindBook("Spots");
  EXPECT_TRUE(first->RenameInk("Red", "First"));
  EXPECT_TRUE(second->IsLockedFromOutside());
  std::thread other([&] { EXPECT_TRUE(second->RenameInk("Blue", "Second") && second->Flush()); });
  // Gives the other thread time to reach the lock while the first program still holds it.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_TRUE(first->Flush());
  other.join();
  // The second program was opened before the rename, so it must have read the book again after its
  // wait.
  EXPECT_TRUE(second->GetInk("First"));
  ExpectStored(*second);
}

// Both factories create the book in memory, where neither knows of the other. The first flush gets
// the name, even in other letters, and the second must fail instead of overwriting it. Its ink can
// still be saved under a free name.
TEST_F(SavedInkBook, IsNotTheOneThatAnotherProgramMadeMeanwhile) {
  const Books other = Open();
  const auto mine = books->CreateBook("New", {1, 1, 1}, InkBookType::Local, "");
  const auto theirs = other->CreateBook("new", {1, 1, 1}, InkBookType::Local, "");
  EXPECT_TRUE(theirs->AddInk(*Colour(5), {}, "Theirs"));
  EXPECT_TRUE(theirs->Flush());
  EXPECT_TRUE(mine->AddInk(*Colour(5), {}, "Mine"));
  EXPECT_FALSE(mine->Flush());
  ExpectStored(*theirs);
  EXPECT_TRUE(mine->SaveAs("Newer", ""));
}

// Others would neither see it nor could they store their own.
TEST_F(BookLibrary, ListsWhatAKilledProgramHasStored) {
  MakeSpots(Open());
  // Without the registry the documents of "Spots" are there but not listed, as if the program had
  // been killed between the two steps. The failed flush of the new book must list the old one
  // again.
  fs::remove(tree.root / "w/idb/inkbooks.json");
  EXPECT_FALSE(books->CreateBook("Spots", {1, 1, 1}, InkBookType::Local, "")->Flush());
  EXPECT_TRUE(books->IsListedInFile("Spots", 0));
}

// Makes the flush fail at four different documents in turn. A failure may leave neither some of
// the documents new nor the lock released.
TEST_F(BookLibrary, SavesLaterWhatTheDiskHadNoRoomFor) {
  const auto shared = MakeSharedSpots();
  EXPECT_TRUE(shared->ReplaceInk("Blue", *Measured(0.3)));
  EXPECT_TRUE(shared->AddPage());
  EXPECT_TRUE(
      shared->SetConversionTableValues(InkSet::CMYK, "t", "Table", "Red", std::vector<double>(100, 1)));
  for (const char* const document : {"conversiontables", "events"})
    fs::create_directories(tree.root / "w/idb" / document);
  // Nothing can be written in the place of one of its documents, one after the other.
  for (const char* const document : {"inks", "tintsandoverprints", "conversiontables", "events"}) {
    const fs::path folder = tree.root / "w/idb" / document, aside = tree.root / "aside";
    const auto before = tree.Content();
    // Compares text, as two character pointers would compare by address.
    if (document != std::string("inks")) {
      const bool existed = fs::exists(folder);
      if (existed) fs::rename(folder, aside);
      // A plain file in the place of the folder keeps documents from being created in it. It is
      // removed again before the tree is compared.
      SaveFile(folder, "");
      EXPECT_FALSE(shared->Flush()) << document;
      fs::remove(folder);
      if (existed) fs::rename(aside, folder);
    } else {
      const FullDisk full;
      EXPECT_FALSE(shared->Flush()) << document;
    }
    EXPECT_EQ(tree.Content(), before) << document;
    EXPECT_TRUE(Open()->FindBook("Spots")->IsLockedFromOutside()) << document;
  }
  EXPECT_TRUE(shared->Flush());
  // One event for the replaced ink and one for the page: the failed attempts added none, and
  // neither did the table values.
  EXPECT_EQ(shared->GetStoredEvents().size(), 2u);
  EXPECT_FALSE(Open()->FindBook("Spots")->IsLockedFromOutside());
  ExpectStored(*shared);
  const Books reader = Open();
  EXPECT_TRUE(reader->FindBook("Spots")->GetConversionTables().FindValues("t", "Red"));
}

// Preparing alone counts as no change, so the flush must not rewrite even one file.
TEST_F(SavedInkBook, WritesNothingWithoutChanges) {
  const auto before = tree.Content();
  EXPECT_TRUE(book->PrepareForEdit());
  EXPECT_TRUE(book->Flush());
  EXPECT_EQ(tree.Content(), before);
}

TEST_F(SavedInkBook, GoesOnUnderAnotherName) {
  EXPECT_TRUE(book->SetConversionTableValues(InkSet::CMYK, "t", "Table", "Red", {1}));
  EXPECT_TRUE(book->RemoveInk("Blue"));
  const auto before = tree.Content();
  {
    // Held in a block of its own, so that the disk has room again for the next attempt.
    const FullDisk full;
    EXPECT_FALSE(book->SaveAs("Copy", ""));
  }
  EXPECT_EQ(tree.Content(), before);
  EXPECT_FALSE(books->FindBook("Copy"));

  EXPECT_TRUE(book->SaveAs("Copy", "My copy"));
  const auto copy = books->FindBook("copy");
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->GetGuiName(), "My copy");
  EXPECT_TRUE(copy->GetBookDocument().at("abbreviations"));
  // The copy has the removal of "Blue" that is still pending in "Spots", while "Spots" on disk
  // keeps both inks until its own flush.
  EXPECT_EQ(copy->GetNumberOfInks(), 1);
  EXPECT_TRUE(copy->GetConversionTables().FindValues("t", "Red"));
  EXPECT_EQ(Open()->FindBook("Spots")->GetNumberOfInks(), 2);

  // In the place of another one, which stays when the new one cannot be listed.
  EXPECT_TRUE(book->Flush());
  // A folder with the name of the registry's temporary file keeps the registry from being written,
  // while the book documents could still be stored.
  const fs::path obstacle = tree.root / "w/idb/inkbooks.tmp";
  fs::create_directory(obstacle);
  EXPECT_TRUE(book->RenameInk("Red", "Rouge"));
  EXPECT_FALSE(book->SaveAs("Copy", "New copy"));
  EXPECT_FALSE(book->SaveAs("Another", ""));
  fs::remove(obstacle);
  EXPECT_TRUE(Open()->FindBook("Copy")->GetInk("Red"));
  EXPECT_TRUE(Open()->FindBook("Copy")->GetConversionTables().FindValues("t", "Red"));
  // The documents must not stay behind either when the new book could not be listed.
  for (const auto& [file, content] : tree.Content()) EXPECT_NE(file.stem(), "Another") << file;
  EXPECT_TRUE(book->SaveAs("Copy", "New copy"));
  EXPECT_EQ(Open()->FindBook("Copy")->GetGuiName(), "New copy");
  EXPECT_TRUE(Open()->FindBook("Copy")->GetInk("Rouge"));
}

// The second factory has read "Blue" before it changes twice on disk. Its copy may not join the
// solid of one state with the tints of another, so both must give the same value.
TEST_F(SavedInkBook, IsCopiedWithTheTintsOfItsInks) {
  const Books other = Open();
  const auto same = other->FindBook("Spots");
  ASSERT_TRUE(same->GetInk("Blue"));
  for (const double solid : {0.3, 0.4})
    EXPECT_TRUE(book->ReplaceInk("Blue", *Measured(solid)) && book->Flush());
  EXPECT_TRUE(same->SaveAs("Copy", ""));
  const auto copied = other->FindBook("Copy")->GetInk("Blue");
  EXPECT_EQ(copied->GetInkOnWhite()->GetStoredValues()[0], SolidOf(copied));
}

TEST_F(SavedInkBook, IsWholeAfterItsProgramWasKilled) {
  std::mt19937 random(std::random_device{}());
  for (int round = 0; round < 50; ++round) {
    const pid_t writer = fork();
    if (writer == 0) {
      const auto same = Open()->FindBook("Spots");
      for (;;) {
        const char* const present = same->GetInk("Blue") ? "Blue" : "Sky";
        same->RenameInk(present, present == std::string("Blue") ? "Sky" : "Blue");
        same->Flush();
      }
    }
    // Between 3,000 and 7,999 microseconds, so that the kill comes at another moment from round to
    // round.
    std::this_thread::sleep_for(std::chrono::microseconds(3'000 + random() % 5'000));
    kill(writer, SIGKILL);
    // Waits until the process is really gone, so that it cannot touch the files while they are
    // checked.
    waitpid(writer, nullptr, 0);
    const Books reader = Open();
    const auto same = reader->FindBook("Spots");
    ASSERT_TRUE(same);
    ASSERT_EQ(same->GetNumberOfInks(), 2) << "round " << round;
    // Data may be loaded later than the list of inks, so counting the inks alone would not show a
    // damaged one. 0 stands for success.
    for (const InkHandle& ink : same->GetInks()) ASSERT_EQ(ink->LoadAllData(), 0) << "round " << round;
  }
}
