/*
 * Edits a local ink book and compares the result in memory with what a newly opened factory reads
 * from disk. An edit changes the book at once and locks it for others, and a flush stores it and
 * lets go of the lock. Refused edits must leave no trace, neither in the content nor as a lock.
 * Besides inks and their places, the tests follow what hangs on an ink: press values, standards,
 * and handles that callers still hold.
 */
#include <gmock/gmock.h>

#include "book_library.h"
#include "ink/book/conversion_tables.h"

using testing::ElementsAre;
using testing::Pointee;
using TQor::InkBookType;
using TQor::InkSet;

namespace {

class EditedInkBook : public BookLibrary {
 protected:
  // One page with two places: "Red", also known as "r1", at {0, 0, 0} and "Blue" at {0, 0, 1}. The
  // positions and sizes expected below count on this.
  const std::shared_ptr<TInkBookJson> book = MakeSpots(books);
};

}  // namespace

// Collects many edits before a single flush, so that they must fit together in memory as well as
// on disk. Names are given in changing letter cases on purpose.
TEST_F(EditedInkBook, StoresWhatWasChanged) {
  EXPECT_TRUE(book->RenameInk("red", "Warm Red"));
  EXPECT_FALSE(book->GetInk("Red"));
  EXPECT_EQ(book->GetInk("r1")->GetName(), "Warm Red");
  EXPECT_TRUE(book->RenameInk("BLUE", "Sky"));
  EXPECT_TRUE(book->AddPage());
  // "Sky" goes to the last place of the new page, which frees {0, 0, 1} for "Green".
  EXPECT_TRUE(book->MoveInk({0, 0, 1}, {1, 0, 1}));
  EXPECT_FALSE(book->FindInk({0, 0, 1}));
  EXPECT_TRUE(book->AddInk(*Colour(70), {0, 0, 1}, "Green"));
  // Replacing finds "Green" in spite of the small letter, moves it to {1, 0, 0} and takes over the
  // new spelling. Its former place becomes free, and the count stays at three: "Warm Red", "Sky"
  // and "green".
  EXPECT_TRUE(book->AddInk(*Colour(80), {1, 0, 0}, "green", {.replace = true}));
  EXPECT_FALSE(book->FindInk({0, 0, 1}));
  EXPECT_EQ(book->GetNumberOfInks(), 3);
  EXPECT_EQ(book->GetInk("Green")->GetName(), "green");
  EXPECT_TRUE(book->ReplaceInk("Sky", *Measured(0.3)));
  EXPECT_TRUE(book->SetInkMeasurementCondition("Sky", "M2"));
  EXPECT_TRUE(book->SetInkGuiName("R1", "Warm and red"));
  EXPECT_TRUE(book->Flush());

  EXPECT_EQ(book->GetDimensions(), (TBookDimensions{2, 1, 2}));
  EXPECT_EQ(book->GetPositionOfInk("Sky"), (TBookPosition{1, 0, 1}));
  EXPECT_EQ(book->GetInk("Sky")->GetDescription().measurementCondition, "M2");
  EXPECT_NEAR(SolidOf(book->GetInk("Sky")), 0.3, 1e-9);
  EXPECT_EQ(book->GetInkGuiName("warm red"), "Warm and red");
  ExpectStored(*book);

  EXPECT_TRUE(book->RemoveInk("Sky"));
  EXPECT_TRUE(book->RemoveInk("r1"));
  // Works only because "Blue" is free again: the ink of that name became "Sky" and has just been
  // removed.
  EXPECT_TRUE(book->RenameInk("green", "Blue"));
  EXPECT_TRUE(book->Flush());
  EXPECT_EQ(book->GetNumberOfInks(), 1);
  ExpectStored(*book);
}

// Somebody has given by hand with what a press prints "Red".
TEST_F(EditedInkBook, HasTheValuesOfPressesWithTheirInks) {
  ASSERT_TRUE(book->SetConversionTableValues(InkSet::CMYK, "t", "Table", "Red", {0, 1, 1, 0}) &&
              book->Flush());
  // The names listed are those that must still have values in table "t" after the edit. Colour(9)
  // loses them, while Colour(50) that differs in opacity keeps them.
  const struct {
    const char* what;
    std::function<bool(TInkBookJson&)> edit;
    std::vector<std::string> haveValues;
  } cases[] = {
      {"renamed", [](auto& b) { return bool(b.RenameInk("red", "Rouge")); }, {"Rouge"}},
      {"another one in its place",
       [&](auto& b) { return b.RenameInk("Red", "Rouge") && b.AddInk(*Colour(9), {}, "Red"); },
       {"Rouge"}},
      {"removed, and another one",
       [&](auto& b) { return b.RemoveInk("R1") && b.AddInk(*Colour(9), {}, "Red"); },
       {}},
      {"another colour", [&](auto& b) { return bool(b.ReplaceInk("Red", *Colour(9))); }, {}},
      {"another opacity",
       [&](auto& b) { return bool(b.ReplaceInk("Red", *Colour(50, {.opacity = 0.5}))); },
       {"Red"}},
  };
  for (const auto& [what, edit, haveValues] : cases) {
    SCOPED_TRACE(what);
    // Saves the untouched "Spots" over the copy of the round before, so that an edit starts from
    // the same values whatever the earlier ones did.
    ASSERT_TRUE(book->SaveAs("Copy", ""));
    const auto copy = books->FindBook("Copy");
    ASSERT_TRUE(edit(*copy) && copy->Flush());
    const Books other = Open();
    // Looks at the edited copy and at the one read anew, as values could be right in memory and
    // wrong on disk.
    for (const auto& same : {copy, other->FindBook("Copy")}) {
      std::vector<std::string> found;
      for (const char* const ink : {"Red", "Rouge", "Blue"})
        if (same->GetConversionTables().FindValues("t", ink)) found.push_back(ink);
      EXPECT_EQ(found, haveValues);
    }
  }
}

TEST_F(EditedInkBook, RefusesWhatWouldNotFit) {
  const auto red = Colour(10);
  // The byte 0xfc is "ü" in Latin-1 but cannot occur in UTF-8. The other name is refused for its
  // 300 characters.
  const std::string latin1 = "Gr\xfcn", tooLong(300, 'x');
  // Edits that must be refused. Names clash regardless of letter case, and also with the
  // abbreviations of other inks.
  const struct {
    const char* what;
    std::function<ChangeOutcome()> edit;
  } cases[] = {
      {"a name in other letters", [&] { return book->AddInk(*red, {}, "RED"); }},
      {"an abbreviation as a new name", [&] { return book->AddInk(*red, {}, "R1", {.replace = true}); }},
      {"the place of another ink",
       [&] {
         // Replacing allows "Red" to be overwritten, but not "Blue", which has this place.
         return book->AddInk(*red, {0, 0, 1}, "Red", {.replace = true});
       }},
      {"a place outside",
       [&] {
         // The book has one page, so page index 1 does not exist. A given place does not make the
         // book grow, unlike an empty one.
         return book->AddInk(*red, {1, 0, 0}, "Green");
       }},
      {"no name", [&] { return book->AddInk(*red, {}, ""); }},
      {"a name that is not UTF-8", [&] { return book->AddInk(*red, {}, latin1); }},
      {"a name that no ink can have", [&] { return book->RenameInk("Red", tooLong); }},
      {"other letters only", [&] { return book->RenameInk("Red", "RED"); }},
      {"the name of another ink", [&] { return book->RenameInk("Red", "blue"); }},
      {"the abbreviation of another ink", [&] { return book->RenameInk("Blue", "r1"); }},
      {"to no name", [&] { return book->RenameInk("Red", ""); }},
      {"an unknown ink", [&] { return book->RenameInk("Green", "Grey"); }},
      {"onto itself",
       [&] {
         return book->MoveInk({0, 0, 0}, {0, 0, 0});
       }},
      {"onto another",
       [&] {
         return book->MoveInk({0, 0, 0}, {0, 0, 1});
       }},
      {"to outside",
       [&] {
         // A row has two places, so 1 is the last index.
         return book->MoveInk({0, 0, 0}, {0, 0, 2});
       }},
      {"an unknown ink", [&] { return book->ReplaceInk("Green", *red); }},
      {"an unknown ink", [&] { return book->RemoveInk("Green"); }},
      {"an unknown ink", [&] { return book->SetInkGuiName("Green", "Grass"); }},
      {"text that is not UTF-8", [&] { return book->SetInkGuiName("Red", latin1); }},
      {"no values", [&] { return book->SetConversionTableValues(InkSet::CMYK, "t", "T", "Red", {}); }}};
  bool failed = false;
  // Taken once before the loop: as no case may change anything, the same values hold for every
  // round.
  const std::string before = book->GetContentHash(failed);
  const Json description = book->GetBookDocument();
  for (const auto& [what, edit] : cases) {
    // Besides the refusal, the reason must name the book. A second factory then checks that the
    // attempt left no lock, which would keep other programs waiting.
    EXPECT_THAT(edit().WhyNot(), testing::StartsWith("The ink book \"Spots\" ")) << what;
    EXPECT_EQ(book->GetContentHash(failed), before) << what;
    EXPECT_EQ(book->GetBookDocument(), description) << what;
    EXPECT_FALSE(Open()->FindBook("Spots")->IsLockedFromOutside()) << what;
  }
}

TEST_F(EditedInkBook, GrowsWhenItIsFull) {
  EXPECT_TRUE(book->AddInk(*Colour(10), {}, "Black"));
  // Both places of page 0 are taken, so a new page is made and its first place is used. "Grey"
  // then fits beside "Black", and the size stays at two pages.
  EXPECT_EQ(book->GetPositionOfInk("Black"), (TBookPosition{1, 0, 0}));
  EXPECT_TRUE(book->AddInk(*Colour(20), {}, "Grey"));
  EXPECT_EQ(book->GetDimensions(), (TBookDimensions{2, 1, 2}));
  EXPECT_TRUE(book->Flush());
  ExpectStored(*book);
}

TEST_F(EditedInkBook, StaysAsItIsWhileProtected) {
  EXPECT_TRUE(book->SetWriteProtected(true));
  EXPECT_TRUE(book->Flush());
  EXPECT_FALSE(book->AddPage());
  EXPECT_FALSE(book->AddInk(*Colour(10), {}, "Black"));
  EXPECT_FALSE(book->RemoveInk("Red"));
  EXPECT_FALSE(book->SetInkAsMasterStandard("Red"));
  // Lifting the protection is the one change that a protected local book must accept, otherwise it
  // could not be edited again.
  EXPECT_TRUE(book->SetWriteProtected(false));
  EXPECT_TRUE(book->RemoveInk("Red"));
}

// A handle keeps the ink as it was when it was handed out. Edits put another ink in the book
// instead of changing the one that others hold.
TEST_F(EditedInkBook, LeavesInksWholeThatOthersHold) {
  EXPECT_TRUE(book->Flush());
  const Books other = Open();
  const auto same = other->FindBook("Spots");
  const InkHandle renamed = same->GetInk("Blue");
  EXPECT_TRUE(same->RenameInk("Blue", "Sky"));
  EXPECT_EQ(renamed->GetName(), "Blue");
  const InkHandle replaced = same->GetInk("Sky");
  EXPECT_TRUE(same->ReplaceInk("Sky", *Measured(0.5)));
  const InkHandle removed = same->GetInk("Sky");
  EXPECT_TRUE(same->RemoveInk("Sky"));
  // The first two handles were taken before the ink got 0.5 and still show 0.2. The third was
  // taken afterwards and outlives the removal.
  EXPECT_NEAR(SolidOf(renamed), 0.2, 1e-9);
  EXPECT_NEAR(SolidOf(replaced), 0.2, 1e-9);
  EXPECT_NEAR(SolidOf(removed), 0.5, 1e-9);
}

TEST_F(EditedInkBook, KnowsStandardsAndWhatIsMadeAfterThem) {
  const InkStandard dependent{
      .master = {"Brand", "Logo"}, .cloudAccount = "me", .printingParameters = {{"press", "A"}}};
  EXPECT_TRUE(book->SetInkAsDependentStandard("r1", dependent));
  // Another colour leaves the standard in place. Only clearing brings back the default, as seen
  // below.
  EXPECT_TRUE(book->ReplaceInk("Red", *Colour(30)));
  EXPECT_EQ(book->GetInk("Red")->GetDescription().standard, dependent);
  EXPECT_TRUE(book->SetInkAsMasterStandard("Blue"));
  EXPECT_TRUE(book->GetInk("Blue")->GetDescription().standard.isMaster);
  EXPECT_TRUE(book->ClearInkStandardizationData("Red"));
  EXPECT_EQ(book->GetInk("Red")->GetDescription().standard, InkStandard());
  EXPECT_TRUE(book->Flush());
  ExpectStored(*book);
}

TEST_F(EditedInkBook, AddsToTheConversionTablesThatItHas) {
  EXPECT_TRUE(book->SetConversionTableValues(InkSet::CMYK, "t", "Table", "Red", {0, 100, 90, 0}));
  EXPECT_TRUE(book->Flush());
  const Books other = Open();
  const auto same = other->FindBook("Spots");
  // Written by a factory that did not make the table itself. It must add "Blue" to what it has
  // read, not write a table with "Blue" alone.
  EXPECT_TRUE(same->SetConversionTableValues(InkSet::CMYK, "t", "Table", "Blue", {100, 90, 0, 0}));
  EXPECT_TRUE(same->Flush());
  // A third factory reads from disk, so neither writer's memory can hide a lost entry.
  const Books reader = Open();
  const auto& tables = reader->FindBook("Spots")->GetConversionTables();
  EXPECT_THAT(tables.FindValues("t", "Red"), Pointee(ElementsAre(0, 100, 90, 0)));
  EXPECT_THAT(tables.FindValues("t", "Blue"), Pointee(ElementsAre(100, 90, 0, 0)));
}
