/*
 * Checks how an ink book that is shared through a repository records its edits as events, whom it
 * lets change it, and what is left when it becomes local. Edits first appear among the pending
 * events, and a flush moves them to the stored ones. The fixture gives each test a fresh shared
 * book with the inks "Red" and "Blue", and the edits within a test build on one another.
 */
#include <gmock/gmock.h>

#include "book_library.h"
#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "ink/book/events.h"
#include "support/former_copy.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::ResultOf;
using TQor::InkBookType;
using TQor::InkBook::TEvent;

namespace {

class SharedInkBook : public BookLibrary {
 protected:
  static std::vector<std::string> TypesOf(const std::vector<TEvent>& events) {
    std::vector<std::string> types;
    for (const TEvent& event : events) types.push_back(event.type);
    return types;
  }

  const std::shared_ptr<TInkBookJson> book = MakeSharedSpots();
};

}  // namespace

// Runs the edits in a fixed order on one book, since later cases need the results of earlier ones:
// "Green" must be added before it can be moved, standardized or removed. Looking up "r1" and
// "GREEN" also shows that abbreviations and other letter cases find an ink.
TEST_F(SharedInkBook, RecordsEveryChangeForItsRepository) {
  const InkStandard after{.master = {"b", "i"}, .cloudAccount = {}, .printingParameters = {{"press", "A"}}};
  // The events expected from one edit, in order. The two places of the book are taken, so adding
  // "Green" first makes a page and gives two events, while the other edits give one.
  const struct {
    std::function<ChangeOutcome()> edit;
    std::vector<std::string> events;
  } cases[] = {
      {[&] { return book->AddInk(*Colour(40), {}, "Green"); }, {"addpage", "addink"}},
      {[&] { return book->ReplaceInk("Blue", *Measured(0.4)); }, {"addink"}},
      {[&] { return book->RenameInk("r1", "Warm Red"); }, {"renameink"}},
      {[&] {
         return book->MoveInk({1, 0, 0}, {1, 0, 1});
       },
       {"moveink"}},
      {[&] { return book->SetInkAsMasterStandard("Blue"); }, {"setinkasmasterstandard"}},
      {[&] { return book->SetInkAsDependentStandard("Green", after); }, {"setinkasdependentstandard"}},
      {[&] { return book->ClearInkStandardizationData("Green"); }, {"clearinkstandardizationdata"}},
      {[&] { return book->SetInkGuiName("Green", "Grass"); }, {"setinkguiname"}},
      {[&] { return book->RemoveInk("GREEN"); }, {"removeink"}}};
  for (const auto& [edit, events] : cases) {
    EXPECT_TRUE(edit()) << events.back();
    EXPECT_EQ(TypesOf(book->GetEvents()), events);
    EXPECT_TRUE(book->Flush());
    EXPECT_THAT(book->GetEvents(), IsEmpty());
  }
  // A shared book refuses a new measurement condition, although a local one accepts it.
  EXPECT_FALSE(book->SetInkMeasurementCondition("Blue", "M1"));
  // Flushed events still count, even for an ink that has since been removed. After the rename they
  // belong to "Warm Red" and no longer to "Red".
  EXPECT_TRUE(book->HasEventsForInk("GREEN"));
  EXPECT_TRUE(book->HasEventsForInk("warm red"));
  EXPECT_FALSE(book->HasEventsForInk("Red"));

  const auto& stored = book->GetStoredEvents();
  // Nine edits give ten events because of the extra page. So index 2 is the replacement of "Blue",
  // recorded as "addink" with "isReplace" set, and index 3 is the rename.
  ASSERT_EQ(stored.size(), 10u);
  EXPECT_TRUE(stored[2].data["isReplace"]);
  EXPECT_TRUE(stored[2].data["overprintData"].is_object());
  EXPECT_EQ(stored[2].data["inkData"]["position"], Json({0, 0, 1}));
  EXPECT_EQ(stored[2].data["solidLabAndRgb"][1].size(), 3u);
  EXPECT_EQ(stored[3].data, Json({{"inkName", "Red"}, {"newInkName", "Warm Red"}}));
}

TEST_F(SharedInkBook, IsChangedByThoseWhoHaveTheRights) {
  EXPECT_FALSE(book->SetWriteProtected(false));
  book->GetCloudState().SetEditRights(false);
  EXPECT_FALSE(book->RemoveInk("Red"));
  EXPECT_FALSE(book->SaveAs("Copy", ""));
  book->GetCloudState().SetEditRights(true);
  EXPECT_TRUE(book->SaveAs("Copy", ""));
  const auto copy = books->FindBook("copy");
  // The copy leaves the repository behind: it is local and open to changes, whatever rights the
  // shared book has.
  EXPECT_EQ(copy->GetInkBookType(), InkBookType::Local);
  EXPECT_FALSE(copy->IsWriteProtected());

  MakeFormerCopy(*books, "Spots");
  // The same book object now reports protection, which can be neither lifted nor got round by
  // saving a copy.
  EXPECT_TRUE(book->IsWriteProtected());
  EXPECT_FALSE(book->SetWriteProtected(false));
  EXPECT_FALSE(book->SaveAs("Another copy", ""));
}

TEST_F(SharedInkBook, KeepsNothingOfItsRepositoryWhenItBecomesLocal) {
  ASSERT_TRUE(book->GetCloudState().SetRecord(
      std::make_shared<TQor::TCloudColorObjectMetaData>(TQor::TCloudColorObjectMetaData{.nodeId = "node"})));
  ASSERT_EQ(book->GetCloudMetaData()->nodeId, "node");
  // Leaves one stored event and one pending event, so that the conversion has both kinds to drop.
  EXPECT_TRUE(book->RemoveInk("Red"));
  EXPECT_TRUE(book->Flush());
  EXPECT_TRUE(book->RenameInk("Blue", "Sky"));

  EXPECT_TRUE(book->ConvertToLocalBook());
  EXPECT_EQ(book->GetInkBookType(), InkBookType::Local);
  EXPECT_FALSE(book->IsWriteProtected());
  EXPECT_THAT(book->GetEvents(), IsEmpty());
  EXPECT_THAT(book->GetStoredEvents(), IsEmpty());
  EXPECT_FALSE(book->GetCloudMetaData());
  EXPECT_FALSE(book->GetCloudState().GetRecord());
  // Finding "Sky" shows that the conversion kept the unflushed rename and dropped only its event.
  // Edits of the local book record nothing more.
  EXPECT_TRUE(book->RenameInk("Sky", "Blue"));
  EXPECT_THAT(book->GetEvents(), IsEmpty());
  EXPECT_TRUE(book->Flush());
  ExpectStored(*book);
}
