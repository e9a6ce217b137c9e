/*
 * Drives shared ink books between two separate libraries that sign in to one repository, and
 * checks that both end up with equal dimensions and content hashes. The fixture opens both
 * libraries, signs each in with its own role, and offers a comparison of the two copies and a loop
 * that lets an accident strike each request of an operation in turn. A typical test publishes from
 * the first library, downloads into the second, edits one side and lets the other follow. A
 * downloaded copy needs edit rights before its site can edit it. Later tests bring in threads, a
 * second program on the first library, nodes written straight into the repository, and presses or
 * strategies that depend on a shared book.
 */
#include "ink/book/tinkbookcloudapi.h"

#include <gmock/gmock.h>

#include <atomic>
#include <semaphore>
#include <thread>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/cloud_state.h"
#include "cloud/credentials.h"
#include "cloud/queries.h"
#include "exchange/shared_object.h"
#include "exchange/site.h"
#include "ink/book/book_library.h"
#include "ink/database/tinkdatabase.h"
#include "platform/cloud/testing.h"
#include "platform/files/locks.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"
#include "support/cloud.h"
#include "support/cloud_accident.h"
#include "tqor/cloud_exchange.h"

using testing::ElementsAre;
using testing::IsEmpty;
using TQor::InkBookType;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;

namespace {

// Tests call this anew for each step, so what they check comes from the library and the repository
// and not from a shared object kept from an earlier step.
auto Share(const std::shared_ptr<TInkBookJsonFactory>& books, std::string_view name = "Spots") {
  return TQor::Cloud::MakeSharedInkBook(books, name);
}
// Takes the factory that belongs to the database, for tests that edit through TInkDatabase and
// publish the same books.
auto Share(const std::shared_ptr<TInkDatabase>& database, std::string_view name = "Spots") {
  return Share(database->GetJsonBookFactory(), name);
}

// Two sites of one account: two libraries, and two of its users.
class SharedInkBooks : public BookLibrary {
 protected:
  using Key = TQor::TCloudAPI::Key;

  // The members below are initialised before this body runs, so the repository and the second
  // library exist by now.
  SharedInkBooks() {
    SignIn(*library, Cloud::Role::Users);
    SignIn(*elsewhere, Cloud::Role::SuperUsers);
  }
  // Both sites get the same domain but the token of a different person, so the repository can tell
  // them apart.
  void SignIn(TLibrary& site, Cloud::Role role) const {
    site.SetSessionCredentials({repository.Domain(), repository.northPeople.at(role).token});
  }

  // ASSERT_TRUE leaves only this function, so after a missing book the calling test still goes on.
  // The flag is handed to both hash calls and checked at the end, because two hashes that could
  // not be computed might otherwise pass as equal.
  void ExpectSame(std::string_view name = "Spots") const {
    const auto here = books->FindBook(name), there = otherBooks->FindBook(name);
    ASSERT_TRUE(here && there);
    EXPECT_EQ(there->GetDimensions(), here->GetDimensions());
    bool failed = false;
    EXPECT_EQ(there->GetContentHash(failed), here->GetContentHash(failed));
    EXPECT_FALSE(failed);
  }

  // An accident happens to each request of an operation in turn. It is prepared and checked with a book of
  // its own every time.
  struct Trial {
    // Runs without an accident on both sides of the operation: prepare brings the sites to the
    // state just before it, check finds out what it left and has to bring both sites together
    // again from there.
    std::function<void(const Key&key)> prepare, check;
    // Has to hand the progress on to the call under test, since it comes from the accident. The
    // result of the call is of no use here, as it depends on the kind of accident.
    std::function<void(const Key& key, const TQor::Cloud::Progress& progress)> operation;
  };
  // The number of requests is not known beforehand, so the bound grows with what each round has
  // counted. With an operation of 5 requests, rounds 1 to 5 strike one request each, and in round
  // 6 the accident lies beyond the last request and the operation runs undisturbed. Then 7 <= 5 +
  // 1 is false and the next kind begins.
  void FailEachRequest(const Trial& trial) {
    using enum CloudAccident::Kind;
    for (const auto kind : {refused, unanswered, stopped, killed})
      for (int number = 1, requests = 1; number <= requests + 1; ++number) {
        // The counter goes on across the kinds, so no two rounds of a test share a book name and
        // nothing left by one round can make the next one pass.
        const Key tried{"Book " + std::to_string(++tries), key.type, key.accountInfo};
        SCOPED_TRACE("Kind " + std::to_string(static_cast<int>(kind)) + ", request " +
                     std::to_string(number));
        trial.prepare(tried);
        try {
          // Lives only inside the try block, so the requests that check makes afterwards are not
          // struck.
          CloudAccident accident(number, kind);
          trial.operation(tried, accident.GetProgress());
          requests = accident.CountRequests();
        } catch (const CloudAccident::Killed&) {
          // The exception skips the count above. Taking the current number keeps the loop going:
          // killed at request 3, the bound becomes 4 and request 4 is tried next.
          requests = number;
          // Both factories are made anew, so that check sees only what was stored and nothing that
          // the killed program still had in memory.
          books = Open();
          otherBooks = TInkBookJsonFactory::Create(elsewhere);
        }
        trial.check(tried);
      }
    // Four kinds with four rounds each make 16, which is what an operation of three requests
    // needs. Fewer requests than that would mean that hardly anything was interrupted.
    EXPECT_GT(tries, 16);  // several requests for each kind
  }
  int tries = 0;

  // The order of these members matters, because C++ initialises them from top to bottom: key reads
  // the repository's account, the handle opens the tree, the library comes from the handle, and
  // the books come from the library. They are destroyed the other way round, so the tree outlives
  // the library opened in it.
  CloudRepository repository;
  const Key key{"Spots", TQor::Cloud::ColorObjectType::InkBook, repository.north};
  const LibraryTree otherTree;
  const std::shared_ptr<TQorLibrary> otherHandle = otherTree.Open();
  const std::shared_ptr<TLibrary> elsewhere = otherHandle->Get();
  Books otherBooks = TInkBookJsonFactory::Create(elsewhere);
};

}  // namespace

// Goes through the plain cycle without any disturbance: publish, download, then one edit after
// another, each published and fetched before the next is made.
TEST_F(SharedInkBooks, AreTheSameAtEverySite) {
  MakeSpots(books);
  EXPECT_EQ(Share(books)->Publish(key.accountInfo, {}).first, PublishResult::Success);
  // A second publication is told apart from a first one and does not count as success.
  EXPECT_EQ(Share(books)->Publish(key.accountInfo, {}).first, PublishResult::AlreadyCloudObject);
  const auto book = books->FindBook("Spots");
  EXPECT_EQ(book->GetInkBookType(), InkBookType::Cloud);
  EXPECT_FALSE(book->IsWriteProtected());

  // Download only makes a first copy. Once there is one it is refused, and changes have to come
  // through DownloadChanges.
  EXPECT_EQ(Share(otherBooks)->Download(key.accountInfo, {}, {}).first, DownloadResult::Success);
  EXPECT_EQ(Share(otherBooks)->Download(key.accountInfo, {}, {}).first, DownloadResult::LocalObjectExists);
  // The site that published may go on editing, while the downloaded copy starts out write
  // protected.
  EXPECT_TRUE(otherBooks->FindBook("Spots")->IsWriteProtected());
  ExpectSame();

  const InkStandard standard{
      .master = {"b", "i"}, .cloudAccount = "a", .printingParameters = {{"press", "A"}}};
  // The order is part of the test, because each edit needs the names that earlier ones left. Grey
  // has to be added before it can become dependent or master, and Green is replaced and given a
  // name for people before it is renamed to Light Green.
  const std::pair<const char*, std::function<ChangeOutcome()>> edits[] = {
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
         // The move is tried only after the removal has worked. Otherwise the outcome of the
         // removal is returned, so that its failure fails the test too.
         const ChangeOutcome removed = book->RemoveInk("Red");
         return removed ? book->MoveInk({0, 0, 1}, {0, 0, 0}) : removed;
       }},
  };
  for (const auto& [what, edit] : edits) {
    SCOPED_TRACE(what);
    EXPECT_TRUE(edit());
    EXPECT_EQ(Share(books)->PublishChanges({}).first, PublishChangesResult::Success);
    // A successful publication has to use up the stored events, or the next one would send them
    // again.
    EXPECT_THAT(book->GetStoredEvents(), IsEmpty());
    EXPECT_TRUE(Share(books)->IsUpToDate());
    EXPECT_FALSE(Share(otherBooks)->IsUpToDate());
    EXPECT_EQ(Share(otherBooks)->DownloadChanges({}, {}).first, DownloadResult::Success);
    // The second call shows that the first one has taken over everything, including the mark of
    // how far this copy has come.
    EXPECT_EQ(Share(otherBooks)->DownloadChanges({}, {}).first, DownloadResult::UpToDate);
    ExpectSame();
  }
}

// Publishes a few hundred edits at once while requests are refused now and then and the other site
// keeps fetching. In the end both have to hold the same book, whatever the other site saw on the
// way.
TEST_F(SharedInkBooks, ComeTogetherWhileRequestsFailAndOthersFetch) {
  // The 1000 inks fill the 10 x 10 x 10 places of the book exactly.
  constexpr int kInks = 1000, kEdited = 300;
  const auto made = books->CreateBook("Spots", {10, 10, 10}, InkBookType::Local, "");
  const auto nameOf = [](int ink) { return "Ink " + std::to_string(ink); };
  // Colours and measured inks take turns, so that both sorts of data are sent: ink 250 becomes
  // Colour(50) and ink 251 becomes Measured(0.251).
  for (int ink = 0; ink < kInks; ++ink)
    ASSERT_TRUE(made->AddInk(ink % 2 == 0 ? *Colour(ink % 100) : *Measured(ink / 1000.0), {}, nameOf(ink)));
  ASSERT_EQ(Share(books)->Publish(key.accountInfo, {}).first, PublishResult::Success);
  ASSERT_EQ(Share(otherBooks)->Download(key.accountInfo, {}, {}).first, DownloadResult::Success);

  // Looked up again after the publication, as the object above was made for a local book.
  const auto book = books->FindBook("Spots");
  const std::function<bool(const std::string& ink, int number)> edits[] = {
      [&](const auto& ink, int) { return bool(book->RemoveInk(ink)); },
      [&](const auto& ink, int number) { return bool(book->ReplaceInk(ink, *Measured(number / 2000.0))); },
      [&](const auto& ink, int) {
        // Two renames in a row, from "Ink 2" over "New Ink 2" to "NInk 2", so the second one only
        // makes sense after the first.
        return book->RenameInk(ink, "New " + ink) && book->RenameInk("New " + ink, "N" + ink);
      },
      [&](const auto& ink, int) { return book->SetInkGuiName(ink, "A") && book->SetInkGuiName(ink, "B"); },
      [&](const auto& ink, int) {
        return book->SetInkAsMasterStandard(ink) && book->ClearInkStandardizationData(ink);
      },
      [&](const auto& ink, int number) {
        // The name is free for a moment and then belongs to another ink, so mixing up the order of
        // the two would lose the ink.
        return book->RemoveInk(ink) && book->AddInk(*Colour(number % 90), {}, ink);
      }};
  // Nothing is published in between, so all edits go out together. With six edits in turn each
  // gets 50 inks: ink 0 is removed, ink 1 becomes Measured(0.0005), ink 2 is renamed, and ink 6 is
  // removed again. Each edit has an ink of its own, so none disturbs another.
  for (int ink = 0; ink < kEdited; ++ink) ASSERT_TRUE(edits[ink % std::size(edits)](nameOf(ink), ink)) << ink;

  // Atomic, because both threads make requests and each request runs the script below, and because
  // the flag is set in one thread and read in the other.
  std::atomic<bool> isDone = false;
  std::atomic<int> requests = 0, children = 0, fetched = 0;
  {
    // Each request is shown before and after it is carried out.
    const Cloud::Testing::ScriptGuard tenth([&](const Cloud::Testing::Exchange& exchange) {
      // Counts showings and not requests, and an odd step such as 21 strikes both sorts. If the
      // threads did not interleave, showing 21 would be the one before request 11, which is then
      // not carried out, and showing 42 the one after request 21, whose answer is lost. Parts of a
      // batch have a counter of their own.
      const bool fails = exchange.child ? ++children % 397 == 0 : ++requests % 21 == 0;
      return fails ? std::optional<Cloud::Testing::Refusal>({503, "busy"}) : std::nullopt;
    });
    std::thread other([&] {
      while (!isDone) fetched += Share(otherBooks)->DownloadChanges({}, {}).first == DownloadResult::Success;
    });
    int attempts = 0;
    // The counter grows only after a failure: success at once leaves it at 0, and the hundredth
    // failure makes it 100 and ends the loop, which the check below then reports.
    while (Share(books)->PublishChanges({}).first != PublishChangesResult::Success && ++attempts < 100) {
    }
    // EXPECT and not ASSERT, since leaving the test here would destroy a thread that has not been
    // joined, and that ends the whole program.
    EXPECT_LT(attempts, 100);
    isDone = true;
    // Joined inside the block, because the other thread's requests still run through the script,
    // which goes away with the block.
    other.join();
  }
  // The result is not checked, as the other thread may have fetched everything already. What
  // counts is the state checked next.
  Share(otherBooks)->DownloadChanges({}, {});
  EXPECT_TRUE(Share(otherBooks)->IsUpToDate());
  ExpectSame();
}

// Whatever happens to the first publication, the other site finds either the complete book or
// none, and the publisher can finish afterwards.
TEST_F(SharedInkBooks, ArePublishedWholeOrNotAtAll) {
  FailEachRequest({
      .prepare =
          [&](const Key& tried) {
            const auto book = books->CreateBook(tried.name, {1, 1, 3}, InkBookType::Local, "");
            EXPECT_TRUE(book->AddInk(*Colour(50), {}, "Red") && book->AddInk(*Measured(0.2), {}, "Blue"));
            // A program that is killed reads the book from the library again, so it has to be
            // stored before the operation starts.
            EXPECT_TRUE(book->Flush());
          },
      .check =
          [&](const Key& tried) {
            // The other site's view decides what has arrived. A download that succeeds has to
            // bring the whole book at once.
            const auto fetched = Share(otherBooks, tried.name)->Download(tried.accountInfo, {}, {}).first;
            if (fetched == DownloadResult::Success) ExpectSame(tried.name);
            const auto book = books->FindBook(tried.name);
            // The repository may have the book although the publisher does not know it, for
            // instance when the answer was lost. Publishing again has to succeed even though the
            // book was edited in between, and PublishChanges then makes sure that the removal of
            // Red arrives, whichever content the first attempt left there.
            if (book->GetInkBookType() != InkBookType::Cloud) {
              EXPECT_TRUE(book->RemoveInk("Red") && book->Flush());
              EXPECT_EQ(Share(books, tried.name)->Publish(tried.accountInfo, {}).first,
                        PublishResult::Success);
              EXPECT_EQ(Share(books, tried.name)->PublishChanges({}).first, PublishChangesResult::Success);
            }
            if (fetched != DownloadResult::Success) {
              // NotFound is the only other answer allowed, so a half-published book may not show
              // up as some different failure.
              EXPECT_EQ(fetched, DownloadResult::NotFound);
              EXPECT_EQ(Share(otherBooks, tried.name)->Download(tried.accountInfo, {}, {}).first,
                        DownloadResult::Success);
            } else {
              // This site has its copy from the download above, so it can only follow. It may be
              // up to date already, so the result is left unchecked.
              Share(otherBooks, tried.name)->DownloadChanges({}, {});
            }
            EXPECT_TRUE(Share(books, tried.name)->IsUpToDate());
            ExpectSame(tried.name);
          },
      .operation =
          [&](const Key& tried, const auto& progress) {
            Share(books, tried.name)->Publish(tried.accountInfo, progress);
          },
  });
}

// Interrupts the publication of edits and checks that none of them gets lost or is applied twice
// when it is repeated.
TEST_F(SharedInkBooks, KeepEveryEditWhenTheirPublicationFails) {
  FailEachRequest({
      .prepare =
          [&](const Key& tried) {
            auto book = books->CreateBook(tried.name, {1, 1, 3}, InkBookType::Local, "");
            EXPECT_TRUE(book->AddInk(*Colour(50), {}, "Red") && book->AddInk(*Measured(0.2), {}, "Blue"));
            EXPECT_EQ(Share(books, tried.name)->Publish(tried.accountInfo, {}).first, PublishResult::Success);
            EXPECT_EQ(Share(otherBooks, tried.name)->Download(tried.accountInfo, {}, {}).first,
                      DownloadResult::Success);
            book = books->FindBook(tried.name);
            // These edits depend on their order: the second rename needs the name given by the
            // first, and the new Blue needs the old one gone.
            EXPECT_TRUE(book->RenameInk("Red", "Pink") && book->RenameInk("Pink", "Rose"));
            EXPECT_TRUE(book->RemoveInk("Blue") && book->AddInk(*Colour(20), {}, "Blue"));
            EXPECT_TRUE(book->AddInk(*Colour(30), {}, "Green"));
          },
      .check =
          [&](const Key& tried) {
            const auto book = books->FindBook(tried.name);
            // Granted anew, so that the edit below does not depend on what the accident has left
            // of the rights.
            book->GetCloudState().SetEditRights(true);
            // An edit that nobody knew of yet.
            EXPECT_TRUE(book->SetInkGuiName("Green", "Grass"));
            // The edit just made gives this publication something to send even when the
            // interrupted one had sent everything. So the other site can be expected to answer
            // Success and not UpToDate.
            EXPECT_EQ(Share(books, tried.name)->PublishChanges({}).first, PublishChangesResult::Success);
            EXPECT_EQ(Share(otherBooks, tried.name)->DownloadChanges({}, {}).first, DownloadResult::Success);
            // Exactly three inks: Red has become Rose through both renames, Blue is there once
            // after being removed and added, and Green is new.
            EXPECT_TRUE(book->GetInk("Rose") && book->GetInk("Blue") && book->GetNumberOfInks() == 3);
            ExpectSame(tried.name);
          },
      .operation = [&](const Key& tried,
                       const auto& progress) { Share(books, tried.name)->PublishChanges(progress); },
  });
}

// Three programs edit the same ink and publish at the same moment, two on the first library and
// one on the second. Those that come too late have to be told so, and afterwards all of them have
// to agree again.
TEST_F(SharedInkBooks, HaveOneWinnerWhenSeveralPublishAtOnce) {
  MakeSpots(books);
  ASSERT_EQ(Share(books)->Publish(key.accountInfo, {}).first, PublishResult::Success);
  ASSERT_EQ(Share(otherBooks)->Download(key.accountInfo, {}, {}).first, DownloadResult::Success);
  otherBooks->FindBook("Spots")->GetCloudState().SetEditRights(true);
  const Books neighbours = Open();  // another program on the first library

  const auto editAndPublish = [](const Books& site, const std::string& guiName) {
    const auto edit = [&] {
      // Held over the lookup, the edit and the flush, so that the neighbouring program cannot
      // change the book between them. It is released when the edit ends, before anything is
      // published.
      const auto lock = site->GetLibrary()->LockLoading();
      const auto book = site->FindBook("Spots");
      return !book->IsLockedFromOutside() && book->SetInkGuiName("Red", guiName) && book->Flush();
    };
    // The neighbour may have the book locked just now, so the edit gets ten seconds to go through.
    EXPECT_TRUE(ThreadHelpers::TryWithTimeout(edit, std::chrono::seconds(10)));
    return Share(site)->PublishChanges({}).first;
  };
  TQor::Cloud::TDownloadOptions givesUp;
  // Whoever loses drops its own edit and takes the repository's state, so that each round starts
  // with equal copies.
  givesUp.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::UseCloud;
  const auto follow = [&](const Books& site) {
    const auto result = Share(site)->DownloadChanges(givesUp, {}).first;
    EXPECT_TRUE(result == DownloadResult::Success || result == DownloadResult::UpToDate);
  };
  for (int round = 0; round < 10; ++round) {
    SCOPED_TRACE(round);
    const std::string name = std::to_string(round);
    // Each thread writes an element of its own, so the array needs no lock.
    std::array<PublishChangesResult, 3> results{};
    {
      // Both threads are joined at the end of this block, so the results are complete when they
      // are read.
      const std::jthread first([&] { results[0] = editAndPublish(books, name + " here"); }),
          second([&] { results[1] = editAndPublish(neighbours, name + " beside"); });
      results[2] = editAndPublish(otherBooks, name + " elsewhere");
    }
    EXPECT_NE(std::ranges::count(results, PublishChangesResult::Success), 0);
    // More than one may succeed, but whoever does not has to learn that it was not up to date. Any
    // other failure is wrong.
    for (const PublishChangesResult result : results)
      EXPECT_TRUE(result == PublishChangesResult::Success || result == PublishChangesResult::NotUpToDate)
          << static_cast<int>(result);
    follow(books);
    follow(otherBooks);
    // The neighbour fetches nothing itself. It only reloads what the first program has stored in
    // their common library.
    for (const Books& program : {books, neighbours}) program->ReloadRegistry();
    ExpectSame();
    EXPECT_EQ(neighbours->FindBook("Spots")->GetInkGuiName("Red"),
              books->FindBook("Spots")->GetInkGuiName("Red"));
  }
}

// Somebody whose clock is ahead has published the book before.
TEST_F(SharedInkBooks, AreTheSameWhereTwoPublishAtOnceWhateverTheClocks) {
  MakeSpots(books);
  ASSERT_EQ(Share(books)->Publish(key.accountInfo, {}).first, PublishResult::Success);
  const auto api =
      repository.As(repository.northPeople[Cloud::Role::Users]).GetRepoAPI(repository.north.repositoryId);
  const std::int64_t ahead = TQor::GetTimeOfChange(0) + 3'600'000;
  // Written straight to the node and then fetched by the first site, so that its copy starts from
  // a time of change that its own clock has not reached yet.
  const auto date = TQor::Cloud::DateProperty(ahead);
  ASSERT_EQ((*api.SetProperty(TQor::Cloud::ColorObjectPath(key.name, key.type), date))().status(), 200);
  ASSERT_EQ(Share(books)->DownloadChanges({}, {}).first, DownloadResult::Success);

  // These force one order. The first site begins to publish and waits; the second then downloads,
  // edits and begins too; that lets the first one finish, and only then does the second go on. So
  // the second publication began before the first one ended and ends after it.
  std::binary_semaphore hereBegun{0}, thereBegun{0}, hereEnded{0};
  const auto onceBegun = [](std::binary_semaphore& begun, std::binary_semaphore& next) {
    // The flag is shared by pointer, because a progress function may be copied and each copy would
    // otherwise have a first call of its own. Only the first call signals and waits, and later
    // ones just return false.
    return [&begun, &next, isFirst = std::make_shared<bool>(true)](int) {
      if (std::exchange(*isFirst, false)) begun.release(), next.acquire();
      return false;
    };
  };
  EXPECT_TRUE(books->FindBook("Spots")->AddInk(*Colour(40), {}, "Here"));
  std::jthread first([&] {
    EXPECT_EQ(Share(books)->PublishChanges(onceBegun(hereBegun, thereBegun)).first,
              PublishChangesResult::Success);
    hereEnded.release();
  });
  hereBegun.acquire();
  EXPECT_EQ(Share(otherBooks)->Download(key.accountInfo, {}, {}).first, DownloadResult::Success);
  const auto copy = otherBooks->FindBook("Spots");
  copy->GetCloudState().SetEditRights(true);
  EXPECT_TRUE(copy->AddInk(*Colour(50), {}, "There"));
  EXPECT_EQ(Share(otherBooks)->PublishChanges(onceBegun(thereBegun, hereEnded)).first,
            PublishChangesResult::Success);
  first.join();
  // Either site may lack what the other published last, so both fetch before they are compared.
  for (const Books& site : {books, otherBooks}) Share(site)->DownloadChanges({}, {});
  EXPECT_TRUE(books->FindBook("Spots")->GetInk("There"));
  ExpectSame();
}

// A press prints with an ink that another site removes from the shared book. The site with the
// press still gets the change, together with a message, and cannot lose the book itself.
TEST_F(SharedInkBooks, StayWhenAPressNeedsThem) {
  using TQor::Cloud::DeleteResult, TQor::Cloud::RemoveMode;
  const auto database = library->GetInkDatabase();
  ASSERT_TRUE(database->CreateBook("Spots", {1, 1, 1}, InkBookType::Local));
  ASSERT_TRUE(database->AddInk("Spots", {}, *Colour(50), "Red"));
  ASSERT_EQ(Share(database)->Publish(key.accountInfo, {}).first, PublishResult::Success);
  ProcHeader press = MakeHeaderOfKind("print");
  press.name = "Press";
  press.isInDatabase = true;
  press.inks = {{"Red", "Spots"}};
  ASSERT_EQ(library->GetProcFac()->AddProc(press), 0);
  // Another site does not know the press.
  ASSERT_EQ(Share(otherBooks)->Download(key.accountInfo, {}, {}).first, DownloadResult::Success);
  const auto copy = otherBooks->FindBook("Spots");
  copy->GetCloudState().SetEditRights(true);
  // Allowed here, because the press that uses Red is only in the first library.
  EXPECT_TRUE(copy->AddInk(*Colour(20), {}, "Blue") && copy->RemoveInk("Red"));
  EXPECT_EQ(Share(otherBooks)->PublishChanges({}).first, PublishChangesResult::Success);
  // The download succeeds in spite of the missing ink. The message names the ink and the press, so
  // that a host can tell its user.
  EXPECT_EQ(Share(database)->DownloadChanges({}, {}),
            std::pair(DownloadResult::Success,
                      std::string("The shared ink book has no ink Red, which is needed by Press")));

  // The press still refers to the book, so the local copy may not go. It stays as a local book
  // with the content fetched last, which is why Blue can be found in it.
  EXPECT_EQ(TQor::Cloud::SharedObject::Remove(*library, key, {}, RemoveMode::RemoveLocalCopy),
            DeleteResult::LocalRemoveFailed);
  EXPECT_EQ(database->GetTypeOfBook("Spots"), InkBookType::Local);
  EXPECT_TRUE(database->NewInkByName("Spots", "Blue"));
}

// Edits the book from inside its own publication. What is sent has to be the state from before the
// edit, and the edit has to stay for the next publication.
TEST_F(SharedInkBooks, KeepWhatIsEditedWhileTheyAreSent) {
  MakeSpots(books);
  // Downloads the first time and follows after that. Comparing the number as well as the names
  // makes an ink that should be gone fail too.
  const auto elsewhereIs = [&](const std::vector<std::string>& inks) {
    const bool isNew = !otherBooks->FindBook("Spots");
    const auto [result, message] = isNew ? Share(otherBooks)->Download(key.accountInfo, {}, {})
                                         : Share(otherBooks)->DownloadChanges({}, {});
    EXPECT_EQ(result, DownloadResult::Success) << message;
    for (const std::string& ink : inks) EXPECT_TRUE(otherBooks->FindBook("Spots")->GetInk(ink)) << ink;
    EXPECT_EQ(otherBooks->FindBook("Spots")->GetNumberOfInks(), std::ssize(inks));
  };
  const auto editWhen = [&](const std::string& operation,
                            const std::function<void(TInkBookJson & book)>& edit) {
    // The script outlives this call, so it keeps copies of the operation and the edit. It acts
    // once, at the first showing of that operation, and refuses nothing.
    return
        [&books = books, operation, edit, isDone = false](const Cloud::Testing::Exchange& exchange) mutable {
          if (!isDone && !exchange.child && exchange.operation == operation) {
            isDone = true;
            const auto lock = books->GetLibrary()->LockLoading();
            edit(*books->FindBook("Spots"));
          }
          return std::optional<Cloud::Testing::Refusal>();
        };
  };
  {
    const Cloud::Testing::ScriptGuard host(editWhen("AddNodes", [&](TInkBookJson& book) {
      EXPECT_TRUE(book.RemoveInk("Red") && book.ReplaceInk("Blue", *Measured(0.5)));
      EXPECT_TRUE(book.AddInk(*Colour(10), {}, "Green") && book.AddInk(*Colour(20), {}, "Grey") &&
                  book.Flush());
    }));
    EXPECT_EQ(Share(books)->Publish(key.accountInfo, {}).first, PublishResult::Success);
  }
  // Still the old pair, although Red was removed and two inks were added while the book was being
  // sent.
  elsewhereIs({"Red", "Blue"});
  {
    const Cloud::Testing::ScriptGuard host(editWhen("Bulk", [&](TInkBookJson& book) {
      // The rename is flushed and the removal is not, so that stored and unstored edits both have
      // to survive the publication.
      EXPECT_TRUE(book.RenameInk("Green", "Grass") && book.Flush() && book.RemoveInk("Grey"));
    }));
    EXPECT_EQ(Share(books)->PublishChanges({}).first, PublishChangesResult::Success);
  }
  elsewhereIs({"Blue", "Green", "Grey"});
  // Sends what was edited during the one before: Green becomes Grass and Grey goes.
  EXPECT_EQ(Share(books)->PublishChanges({}).first, PublishChangesResult::Success);
  elsewhereIs({"Blue", "Grass"});
  ExpectSame();
}

// Interrupts a site while it fetches changes. Its copy has to be either the old one or the new
// one.
TEST_F(SharedInkBooks, AreFetchedWholeOrNotAtAll) {
  FailEachRequest({
      .prepare =
          [&](const Key& tried) {
            const auto book = books->CreateBook(tried.name, {1, 1, 3}, InkBookType::Local, "");
            EXPECT_TRUE(book->AddInk(*Colour(50), {}, "Red"));
            EXPECT_EQ(Share(books, tried.name)->Publish(tried.accountInfo, {}).first, PublishResult::Success);
            EXPECT_EQ(Share(otherBooks, tried.name)->Download(tried.accountInfo, {}, {}).first,
                      DownloadResult::Success);
            // The other site has fetched Red only, so it is one ink behind when the operation
            // starts.
            EXPECT_TRUE(books->FindBook(tried.name)->AddInk(*Measured(0.2), {}, "Blue"));
            EXPECT_EQ(Share(books, tried.name)->PublishChanges({}).first, PublishChangesResult::Success);
          },
      .check =
          [&](const Key& tried) {
            if (!Share(otherBooks, tried.name)->IsUpToDate()) {
              // One ink means that nothing of the interrupted download shows. The next attempt
              // then has to bring the rest.
              EXPECT_EQ(otherBooks->FindBook(tried.name)->GetNumberOfInks(), 1);
              EXPECT_EQ(Share(otherBooks, tried.name)->DownloadChanges({}, {}).first,
                        DownloadResult::Success);
            }
            ExpectSame(tried.name);
          },
      .operation =
          [&](const Key& tried, const auto& progress) {
            Share(otherBooks, tried.name)->DownloadChanges({}, progress);
          },
  });
}

// Puts nodes into the repository that no book would write, and checks what a download makes of
// them and that the refused ones leave nothing in the library.
TEST_F(SharedInkBooks, AreReadWhateverOthersHaveWritten) {
  using Cloud::Node;
  const auto api =
      repository.As(repository.northPeople[Cloud::Role::Users]).GetRepoAPI(repository.north.repositoryId);
  const auto folder = Cloud::CalibrationRoot() / "InkBooks";
  const auto add = [&](const std::string& name, const std::vector<Cloud::Property>& properties) {
    EXPECT_EQ((*api.AddNode(folder / name, Node(properties, "Color:InkBook")))().status(), 200);
    // The first ink has values of the wrong types, the second has just one number as its solid
    // values, and the third is readable but has a position far outside any book.
    const Node damaged({{"caseSensitiveName", {1, 2}}, {"solidValues", "many"}, {"tintsAndOverprintData", 7}},
                       "Color:Ink"),
        cut({{"caseSensitiveName", "Cut"}, {"inkDefinition", "solidAndTints"}, {"solidValues", {0.5}}},
            "Color:Ink"),
        far({{"caseSensitiveName", "Far"},
             {"entranceProfile", "lab"},
             {"solidValues", {50, 0, 0}},
             {"position", {1 << 30, -7, 1e300}}},
            "Color:Ink");
    EXPECT_EQ((*api.AddNodes(folder / name, {{"damaged", damaged}, {"cut", cut}, {"far", far}}))().status(),
              200);
  };
  // Each dimension is 2 to the power of 30, so their product of 2 to the power of 90 does not fit
  // into 64 bits. The name inside the node also differs from the name of the node.
  add("odd", {{"caseSensitiveName", "../elsewhere"},
              {"dimensions", {1 << 30, 1 << 30, 1 << 30}},
              {"abbreviations", "no"}});
  add("later", {{"caseSensitiveName", "Later"}, {"versionNumber", 26201}});
  add("../up", {{"caseSensitiveName", "../Up"}});
  const auto fetch = [&](const char* name) {
    return Share(books, name)->Download(key.accountInfo, {}, {}).first;
  };

  // Taken before the two downloads that have to fail, and compared before the one that succeeds,
  // because that one does change the library.
  const auto before = tree.Content();
  EXPECT_EQ(fetch("later"), DownloadResult::NewerFormat);
  EXPECT_EQ(fetch("../up"), DownloadResult::LocalStoreFailed);
  EXPECT_EQ(tree.Content(), before);
  EXPECT_EQ(fetch("odd"), DownloadResult::Success);
  // The book is found under the name that was asked for and not under the path given in its
  // properties.
  const auto odd = books->FindBook("odd");
  ASSERT_TRUE(odd);
  // The two unreadable inks are left out without failing the book, and the one with the odd
  // position is kept.
  EXPECT_EQ(odd->GetNumberOfInks(), 1);
  EXPECT_TRUE(odd->GetInk("Far"));
}

using ShippedBooks = TwoSites;

// Nobody could go on with what was published.
TEST_F(ShippedBooks, LeaveTheirNamesInTheRepositoryFree) {
  // The test does not make this book, it comes with the library. Publishing it fails on the local
  // side, and then no object of that name may remain in the repository, while the book itself
  // stays local.
  const Site::Key shipped{"goec", TQor::Cloud::ColorObjectType::InkBook, cloud.north};
  EXPECT_EQ(here.Publish(shipped).first, PublishResult::LocalUpdateFailed);
  EXPECT_FALSE(TQor_CloudColorObjectExists(here.Handle(), shipped));
  EXPECT_EQ(here.Library().GetInkDatabase()->GetTypeOfBook("goec"), InkBookType::Local);
}

using SharedPapers = TwoSites;

// A strategy prints on a paper whose colour comes from a shared book. When the book changes
// elsewhere, the download of the change has to renew the strategy as well.
TEST_F(SharedPapers, RenewTheStrategiesThatPrintOnThem) {
  const auto inks = here.Library().GetInkDatabase(), copies = there.Library().GetInkDatabase();
  ASSERT_TRUE(inks->CreateBook("Papers", {1, 1, 1}, InkBookType::Local));
  ASSERT_TRUE(inks->AddInk("Papers", {}, *inks->NewInkByName("goec", "Sand"), "Own"));
  ASSERT_EQ(Share(inks, "Papers")->Publish(cloud.north, {}).first, PublishResult::Success);
  ASSERT_EQ(Share(copies, "Papers")->Download(cloud.north, {}, {}).first, DownloadResult::Success);

  const auto strategies = there.Library().GetColTransfFac();
  const auto strategy =
      TColTransf::New(there.Library().GetSharedPtr(), TQor::ColTransfType::Classic,
                      {.product = "dorvu", .source = "Sample press", .destination = "crom_offs"});
  strategy->SetName("Day");
  // Ties the strategy to the ink in the downloaded book. Without this the change of the book would
  // not concern it.
  ASSERT_EQ(strategy->SetOverruleSubstrateColor("Papers", "Own"), 0);
  ASSERT_EQ(strategies->SaveColTransf(strategy, {}, TColTransfFac::Existing::keep), 0);
  // Kept over the download, to be compared with what the factory returns afterwards.
  const auto held = strategies->GetColTransf("Day");

  ASSERT_TRUE(
      inks->AddInk("Papers", {}, *inks->NewInkByName("goec", "Moss"), "Own", TInkBook::Existing::replace));
  ASSERT_EQ(Share(inks, "Papers")->PublishChanges({}).first, PublishChangesResult::Success);
  std::vector<int> percents;
  // Returning false lets the download go on. The percentages are collected to check that they
  // never fall and end at 100, with the renewal of the strategies included.
  const auto [result, message] = Share(copies, "Papers")->DownloadChanges({}, [&](int percent) {
    percents.push_back(percent);
    return false;
  });
  EXPECT_EQ(result, DownloadResult::Success) << message;
  EXPECT_TRUE(std::ranges::is_sorted(percents));
  EXPECT_EQ(percents.back(), 100);
  const auto renewed = strategies->GetColTransf("Day");
  // Another object shows that the strategy was made anew and not taken from before, while its
  // substrate setting is still the one chosen.
  EXPECT_NE(renewed, held);
  EXPECT_EQ(renewed->GetSettings().substrate, held->GetSettings().substrate);
}
