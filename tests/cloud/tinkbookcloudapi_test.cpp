/*
 * Takes one ink book from one library to a second through a shared cloud repository, and checks
 * that both copies stay the same through a series of edits. The fixture signs the two libraries in
 * under different roles and holds the key by which both name the book. After the first publish and
 * download, the test runs a table of edits on the publishing side; the book carries over from row
 * to row, so the rows depend on their order. Content is compared by dimensions and hash.
 */
#include "cloud/tinkbookcloudapi.h"

#include <gmock/gmock.h>

#include "cloud/cloud_metadata.h"
#include "cloud/credentials.h"
#include "ink/book/book_library.h"
#include "platform/cloud/testing.h"
#include "support/cloud.h"

using testing::ElementsAre;
using testing::IsEmpty;
using TQor::InkBookType;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;

namespace {

// Two sites of one account: two libraries, and two of its users.
class SharedInkBooks : public BookLibrary {
 protected:
  SharedInkBooks() {
    SignIn(*library, Cloud::Role::Users);
    SignIn(*elsewhere, Cloud::Role::SuperUsers);
  }
  void SignIn(TLibrary& site, Cloud::Role role) const {
    site.SetSessionCredentials({repository.Domain(), repository.northPeople.at(role).token});
  }

  void ExpectSame() const {
    const auto here = books->FindBook("Spots"), there = otherBooks->FindBook("Spots");
    // A failure here leaves only this helper; the calling test goes on with its next line.
    ASSERT_TRUE(here && there);
    EXPECT_EQ(there->GetDimensions(), here->GetDimensions());
    bool failed = false;
    EXPECT_EQ(there->GetContentHash(failed), here->GetContentHash(failed));
    EXPECT_FALSE(failed);
  }

  CloudRepository repository;
  const TQor::Cloud::TColorObjectTypeNameAndUBA key{"Spots", TQor::Cloud::ColorObjectType::InkBook,
                                                    repository.north};
  // Tree, handle, library and books build on one another in this order, and are torn down in
  // reverse.
  const LibraryTree otherTree;
  const std::shared_ptr<TQorLibrary> otherHandle = otherTree.Open();
  const std::shared_ptr<TLibrary> elsewhere = otherHandle->Get();
  const Books otherBooks = TInkBookJsonFactory::Create(elsewhere);
};

}  // namespace

TEST_F(SharedInkBooks, AreTheSameAtEverySite) {
  MakeSpots(books);
  EXPECT_EQ(books->PublishBookToCloud(key, {}).first, PublishResult::Success);
  // A second publish has to be refused, not taken as an update; later edits go through
  // PublishCloudInkBookChanges instead.
  EXPECT_EQ(books->PublishBookToCloud(key, {}).first, PublishResult::CloudObjectExists);
  const auto book = books->FindBook("Spots");
  EXPECT_EQ(book->GetInkBookType(), InkBookType::Cloud);
  EXPECT_FALSE(book->IsWriteProtected());

  EXPECT_EQ(otherBooks->DownloadBookFromCloud(key, {}).first, DownloadResult::Success);
  EXPECT_EQ(otherBooks->DownloadBookFromCloud(key, {}).first, DownloadResult::LocalObjectExists);
  EXPECT_TRUE(otherBooks->FindBook("Spots")->IsWriteProtected());
  ExpectSame();

  const InkStandard standard{
      .master = {"b", "i"}, .cloudAccount = "a", .printingParameters = {{"press", "A"}}};
  // "Green" and "Grey" exist from the first two rows on. After the rename "Green" is "Light
  // Green", so a later row must not use the old name.
  const std::pair<const char*, std::function<bool()>> edits[] = {
      {"add with a page", [&] { return book->AddInk(*Colour(40), {}, "Green"); }},
      {"add measured", [&] { return book->AddInk(*Measured(0.4), {}, "Grey"); }},
      {"dependent", [&] { return book->SetInkAsDependentStandard("Grey", standard); }},
      {"master", [&] { return book->SetInkAsMasterStandard("Grey"); }},
      {"dependent again", [&] { return book->SetInkAsDependentStandard("Grey", standard); }},
      {"replace by less", [&] { return book->AddInk(*Colour(30), {}, "Grey", {.replace = true}); }},
      {"replace by more", [&] { return book->ReplaceInk("Green", *Measured(0.3)); }},
      {"own name as name for people", [&] { return book->SetInkGuiName("Green", "Green"); }},
      {"name for people", [&] { return book->SetInkGuiName("Green", "Grass"); }},
      {"rename", [&] { return book->RenameInk("Green", "Light Green"); }},
      {"master again", [&] { return book->SetInkAsMasterStandard("Blue"); }},
      {"clear", [&] { return book->ClearInkStandardizationData("Blue"); }},
      {"move",
       [&] {
         // Two changes in one row, so a single publish has to carry both.
         return book->RemoveInk("Red") && book->MoveInk({0, 0, 1}, {0, 0, 0});
       }},
  };
  for (const auto& [what, edit] : edits) {
    SCOPED_TRACE(what);
    EXPECT_TRUE(edit());
    EXPECT_EQ(books->PublishCloudInkBookChanges("Spots", {}).first, PublishChangesResult::Success);
    EXPECT_THAT(book->GetStoredEvents(), IsEmpty());
    EXPECT_TRUE(books->IsUpToDateWithCloud("Spots"));
    // The second site must notice the change before it fetches it, and the second fetch must find
    // nothing left to do.
    EXPECT_FALSE(otherBooks->IsUpToDateWithCloud("Spots"));
    EXPECT_EQ(otherBooks->DownloadChangedCloudContent("Spots", {}, {}).first, DownloadResult::Success);
    EXPECT_EQ(otherBooks->DownloadChangedCloudContent("Spots", {}, {}).first, DownloadResult::UpToDate);
    ExpectSame();
  }
}
