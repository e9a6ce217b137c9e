/*
 * Checks the store that keeps strategies as .ctr files in a writable area "w" and a read area "r"
 * and hands them out by name. The store shares one object among its holders until a save, a
 * deletion or a synchronization puts another in its place, and those who hold the old one keep it
 * unchanged. Several tests open a second library on the same folder to play another program; its
 * changes are taken over by TQor_Synchronize. Strategies also protect the processes, links and ink
 * books they use from removal, and own links that come and go with them.
 */
#include "strategy/tcoltransf_fac.h"

#include <gmock/gmock.h>

#include <atomic>
#include <boost/filesystem/operations.hpp>
#include <thread>

#include "devicelink/tproc_link_fac.h"
#include "platform/text/reasons.h"
#include "strategy/strategies.h"
#include "tqor/devicelink.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using TQor::ColTransfType;
using enum TColTransfFac::Existing;

using Names = std::vector<std::string>;

namespace {

// The base is built before the member, so the library is already open when the member asks it for
// its factory.
struct StrategyStore : StrategyLibrary {
  const std::shared_ptr<TColTransfFac> strategies = Get()->GetColTransfFac();

  // An empty name gives the folder itself, which tests use to create the read area before saving
  // into it.
  fs::path File(const std::string& name, const char* area = "w") const {
    return copy.root / area / "coltrfrm" / name;
  }
  // Saves with keep, so a second strategy under a name that is taken fails here; tests that mean
  // to overwrite call the factory with replace.
  int Save(const std::string& name, const std::shared_ptr<TColTransf>& strategy) const {
    return strategies->SaveColTransf(strategy, name, keep);
  }
  int Save(const std::string& name) const { return Save(name, New()); }
};

// A file as other programs write it.
std::string FileOf(std::string_view items, std::string_view destination = kUncoated) {
  // The items directly follow the first header, so plain entries such as Type belong to it, while
  // items that begin with a bracket open sections of their own. The processes come last for the
  // same reason.
  return "[Color Strategy]\n" + std::string(items) +
         "\n[ICC Process Link Definition for CMYK]\nsrc Process=\tISOCoated_v2_eci.icc\ndst Process=\t" +
         std::string(destination) + "\n";
}

}  // namespace

TEST(StrategyStore, ListsWhatTheFoldersHold) {
  // Only a copy of the folders at first: the files have to lie there before TQor_Init opens the
  // library on them.
  const SampleCopy sample;
  const auto write = [&](const char* file, std::string_view items) {
    fs::create_directories((sample.root / file).parent_path());
    ASSERT_TRUE(SaveFile(sample.root / file, FileOf(items)));
  };
  write("w/coltrfrm/plain.ctr", "");
  // A space is written as ~20 in file names, so this one is listed as "Press A".
  write("w/coltrfrm/Press~20A.ctr", "Type=\tproofv2\nZelQor=\t26200");
  write("w/coltrfrm/both.ctr", "Type=\tDigital\nZelQor=\t1300");
  // One above the 26200 of the file accepted before it, and enough for the strategy to be treated
  // as not there.
  write("w/coltrfrm/later.ctr", "Type=\tDigital\nZelQor=\t26201");
  write("w/coltrfrm/_tmp_.ctr", "");
  write("w/coltrfrm/other.CTR", "");
  // The same name in both areas: the writable one wins, which is why Digital and 1300 are expected
  // below and no write protection.
  write("r/coltrfrm/both.ctr", "Type=\tOrlend");
  write("r/coltrfrm/given.ctr", "Type=\tOrlend");
  const auto library = TQor_Init(sample.root.string(), "", nullptr, false, true);
  const auto strategies = library->Get()->GetColTransfFac();
  // The order ignores case, or "Press A" would come before "both". Missing are the one that is too
  // new, the reserved _tmp_ and the file whose extension is in capitals.
  EXPECT_THAT(strategies->ListAll(), ElementsAre("both", "given", "plain", "Press A"));

  struct {
    const char* name;
    ColTransfType type;
    int version;
    bool isWriteProtected;
  } cases[] = {{"PLAIN", ColTransfType::Classic, 76, false},  {"press a", ColTransfType::Proof, 26200, false},
               {"both", ColTransfType::Digital, 1300, false}, {"given", ColTransfType::Orlend, 76, true},
               {"later", ColTransfType::Unknown, -1, false},  {"", ColTransfType::Unknown, -1, false}};
  for (const auto& [name, type, version, isWriteProtected] : cases) {
    SCOPED_TRACE(name);
    const auto strategy = strategies->GetColTransf(name);
    // Unknown in the table also means that no strategy is to be found, so this one field decides
    // what four of the checks expect.
    EXPECT_EQ(strategy != nullptr, type != ColTransfType::Unknown);
    EXPECT_EQ(strategies->Exists(name), strategy != nullptr);
    EXPECT_EQ(strategies->GetType(name), type);
    EXPECT_EQ(strategies->GetRequiredEngineVersion(name), version);
    EXPECT_EQ(strategies->GetLastModificationDate(name) > 0, strategy != nullptr);
    EXPECT_EQ(strategies->IsWriteProtected(name), isWriteProtected);
  }
}

TEST(StrategyStore, SharesStrategiesAndGivesCopiesAway) {
  const StrategyStore store;
  auto& strategies = *store.strategies;
  ASSERT_EQ(store.Save("Day"), 0);
  const auto shared = strategies.GetColTransf("Day");
  ASSERT_TRUE(shared);
  EXPECT_EQ(strategies.GetColTransf("DAY"), shared);
  // Changed in memory and not saved. The copies below must not show it, since they are read from
  // the file.
  shared->SetMaxCoverage(300);

  auto copy = strategies.GetColTransf("day", TColTransfFac::Share::copy);
  auto other = strategies.GetColTransf("Day", TColTransfFac::Share::copy);
  ASSERT_TRUE(copy && other);
  EXPECT_EQ(copy->GetSettings().maxCoverage, 0) << "as the file is";
  // Kept as strings because the copies are released further down, and the names are then needed to
  // see which of them can still be found.
  const std::string name = copy->GetName(), otherName = other->GetName();
  EXPECT_THAT(name, StartsWith("Day_"));
  EXPECT_NE(name, otherName);
  EXPECT_EQ(strategies.GetColTransf(name), copy);
  EXPECT_THAT(strategies.ListAll(), ElementsAre("Day")) << "copies are nobody else's";

  // A copy that was saved stays, and others go with their holders.
  ASSERT_EQ(strategies.SaveColTransf(copy, "", keep), 0);
  // The store does not keep an unsaved copy alive, so the last holder's release makes it vanish,
  // while the saved one can be loaded again.
  copy.reset();
  other.reset();
  EXPECT_TRUE(strategies.GetColTransf(name));
  EXPECT_FALSE(strategies.GetColTransf(otherName));
  EXPECT_THAT(strategies.ListAll(), ElementsAre("Day", name));
}

TEST(StrategyStore, SavesUnderAnyNameButLosesNothing) {
  const StrategyStore store;
  auto& strategies = *store.strategies;
  fs::create_directories(store.File("", "r"));
  ASSERT_EQ(strategies.SaveColTransf(store.New(), "Given", keep, "r"), 0);
  ASSERT_EQ(store.Save("Day"), 0);
  ASSERT_EQ(store.Save("Night"), 0);
  EXPECT_TRUE(fs::exists(store.File("Given.ctr", "r")));
  // Another program has saved it meanwhile.
  ASSERT_TRUE(SaveFile(store.File("Theirs.ctr"), FileOf("")));

  // The order counts: the refused saves come first and the last two overwrite files. Saving "Day"
  // under its own name works even with keep, which protects only the names of others. An empty
  // error text stands for success.
  struct {
    const char *strategy, *name;
    TColTransfFac::Existing existing;
    const char* error;
  } cases[] = {
      {"Day", "night", keep, "Color Transformation \"night\" already exists - cannot save"},
      {"Day", "Given", keep, "Color Transformation \"Given\" already exists - cannot save"},
      {"Day", "Theirs", keep, "Color Transformation \"Theirs\" already exists - cannot save"},
      {"Given", "", replace, "Color Transformation \"Given\" is write protected - cannot save"},
      {"Day", "_tmp_", keep, "TColTransf::Save : No strategy can have the name _tmp_"},
      {"Day", "", keep, ""},
      {"Day", "night", replace, ""},
      {"Day", "Given", replace, ""},
  };
  // Held from before the replacement, to show later that its holder keeps the old settings while
  // the store gives out new ones.
  const auto night = strategies.GetColTransf("Night");
  // Also unsaved, so the 300 found afterwards under "Night" and "Given" shows that a save writes
  // the object as it is in memory.
  strategies.GetColTransf("Day")->SetMaxCoverage(300);
  for (const auto& [name, target, existing, error] : cases) {
    SCOPED_TRACE(std::string(name) + " as " + target);
    const auto strategy = strategies.GetColTransf(name);
    EXPECT_EQ(strategies.SaveColTransf(strategy, target, existing), *error ? -1 : 0);
    // "Day" is refused several times before it is saved, so the empty text also checks that a
    // successful save clears the former error.
    EXPECT_EQ(strategy->GetError().text, error);
    // A strategy saved under another name goes on under its own; the target gets a strategy of
    // that name instead.
    EXPECT_EQ(strategy->GetName(), name);
  }
  EXPECT_EQ(night->GetSettings().maxCoverage, 0) << "whoever holds it goes on as before";
  EXPECT_EQ(strategies.GetColTransf("Night")->GetSettings().maxCoverage, 300);
  EXPECT_EQ(strategies.GetColTransf("Given", TColTransfFac::Share::copy)->GetSettings().maxCoverage, 300);
  EXPECT_FALSE(strategies.IsWriteProtected("Given")) << "a file of the user's own hides it";
  // "Theirs" is absent because this library has not synchronized since the file appeared, though
  // saving already refused to overwrite it.
  EXPECT_THAT(strategies.ListAll(), ElementsAre("Day", "Given", "Night"));
  EXPECT_EQ(strategies.SaveColTransf(nullptr, "Nothing", keep), -1);
}

TEST(StrategyStore, GivesNamesToStrategiesOfOtherKinds) {
  const StrategyStore store;
  auto& strategies = *store.strategies;
  ASSERT_EQ(store.Save("Day"), 0);
  const auto held = strategies.GetColTransf("Day");
  const auto digital = store.New(kCoated, kUncoated, ColTransfType::Digital);
  // The type belongs to the object, so the store cannot pour the new settings into the held one
  // and has to put another object in its place.
  ASSERT_EQ(strategies.SaveColTransf(digital, "Day", replace), 0);
  EXPECT_EQ(strategies.GetColTransf("Day")->GetType(), ColTransfType::Digital);
  EXPECT_EQ(held->GetSettings().match, TQor::ColTransfMatch::Inks) << "as before";
}

TEST(StrategyStore, RemovesWhatNobodyHolds) {
  const StrategyStore store;
  auto& strategies = *store.strategies;
  fs::create_directories(store.File("", "r"));
  // The two saves differ in their destination, which tells later which of the files a strategy was
  // read from.
  ASSERT_EQ(strategies.SaveColTransf(store.New(kCoated, kSevenInks), "Day", keep, "r"), 0);
  ASSERT_EQ(strategies.SaveColTransf(store.New(), "Day", replace), 0);
  auto held = strategies.GetColTransf("Day");
  // Refused because it is held; the next one is refused because it does not exist. Both give -1,
  // and the file must survive.
  EXPECT_EQ(strategies.DeleteColTransf("Day"), -1);
  EXPECT_EQ(strategies.DeleteColTransf("Night"), -1);
  EXPECT_TRUE(fs::exists(store.File("Day.ctr")));
  held.reset();
  EXPECT_EQ(strategies.DeleteColTransf("day"), 0);
  EXPECT_FALSE(fs::exists(store.File("Day.ctr")));
  EXPECT_EQ(strategies.GetColTransf("Day")->GetSettings().destination, kSevenInks)
      << "the one in the read area";
  // Nobody holds the strategy from the read area by now, since the pointer in the check above
  // lived only for that statement. Deleting reaches that area too.
  EXPECT_EQ(strategies.DeleteColTransf("Day"), 0);
  EXPECT_FALSE(strategies.Exists("Day"));
}

TEST(StrategyStore, TakesOverWhatOtherProgramsSave) {
  const StrategyStore store;
  auto& strategies = *store.strategies;
  const auto other = TQor_Init(store.copy.root.string(), "", nullptr, false, true);
  auto& others = *other->Get()->GetColTransfFac();
  // Works on a copy, so the strategy that the saving library shares is not changed before the save
  // replaces it.
  const auto save = [](TColTransfFac& saver, const char* name, int coverage) {
    const auto strategy = saver.GetColTransf(name, TColTransfFac::Share::copy);
    strategy->SetMaxCoverage(coverage);
    EXPECT_EQ(saver.SaveColTransf(strategy, name, replace), 0);
  };
  for (const char* const name : {"Changed", "Same", "Gone"}) ASSERT_EQ(store.Save(name), 0);
  // The other library was opened before these three were saved and has to learn of them before it
  // can change or delete them.
  ASSERT_EQ(TQor_Synchronize(other), TQor::SynchronizationResult::Synchronized);
  const auto changed = strategies.GetColTransf("Changed"), same = strategies.GetColTransf("Same"),
             gone = strategies.GetColTransf("Gone");
  // Unsaved on purpose: synchronizing must not drop it, as the file of "Same" does not change.
  same->SetMaxCoverage(250);
  EXPECT_FALSE(TQor_NeedsSynchronize(store.handle)) << "of its own changes";

  save(others, "Changed", 300);
  ASSERT_EQ(others.DeleteColTransf("Gone"), 0);
  // At the same time, which hides nothing.
  ASSERT_EQ(store.Save("New"), 0);
  // Until it synchronizes, the library keeps giving out the object it had, even though the file is
  // newer.
  EXPECT_EQ(strategies.GetColTransf("Changed"), changed);
  // Each side has something to learn: the first about "Changed" and "Gone", the other about "New".
  // Both must end with the same list.
  for (const auto& library : {store.handle, other}) {
    EXPECT_TRUE(TQor_NeedsSynchronize(library));
    EXPECT_EQ(TQor_Synchronize(library), TQor::SynchronizationResult::Synchronized);
    EXPECT_FALSE(TQor_NeedsSynchronize(library));
    EXPECT_THAT(library->Get()->GetColTransfFac()->ListAll(), ElementsAre("Changed", "New", "Same"));
  }

  EXPECT_EQ(strategies.GetColTransf("Changed")->GetSettings().maxCoverage, 300);
  EXPECT_EQ(strategies.GetColTransf("Same"), same) << "with what is not saved yet";
  EXPECT_FALSE(strategies.GetColTransf("Gone"));
  EXPECT_EQ(changed->GetSettings().maxCoverage, 0) << "it goes on as it was";
  EXPECT_EQ(gone->GetName(), "Gone");
  // Whoever saves the old one puts it in the place of the new one.
  ASSERT_EQ(strategies.SaveColTransf(changed, "", keep), 0);
  // The save makes the old object the shared one again, so a pointer comparison holds where only
  // its settings had been kept before.
  EXPECT_EQ(strategies.GetColTransf("Changed"), changed);
}

TEST(StrategyStore, TellsWhichStrategiesUseAResource) {
  const SampleCopy sample;
  // Each file uses one thing and carries its name, so the searches below can name the single file
  // they expect. Only "seven" departs from the default destination.
  constexpr struct {
    const char *name, *items, *destination = kUncoated;
  } files[] = {
      {"black", "[Black Generation]\nprocess_gcr_name=\tGCR~20light"},
      {"book",
       "[InkBookMapping]\nNumberOfInkBookMapping=\t1\n[INKBOOKMAP 0]\nSrcInkBookName=\tgoec\n"
       "DstInkBookName=\tpms1000c"},
      {"curve", "[DGS]\nuse DGS=\t1\ngeneral dgc=\tGain"},
      {"ink",
       "[InkMapping]\nUseInkMapping=\t1\nNumberOfInkMapping=\t1\n[INKMAP 0]\nSrcInkBookName=\tclassiccolors\n"
       "SrcInkName=\tRed\nDstInkBookName=\tprocess\nDstInkName=\tMagenta"},
      {"link",
       "[Default Conversions]\nCMYK Device Link Policy=\t0\nCMYK Process Link=\tGiven\nCMYK Product=\tdorvu"},
      {"refined", "[DeviceLinkRefinementFile]\nvalue for DeviceLinkRefinementFile=\tWarmer"},
      {"seven", "Type=\tDigital", kSevenInks},
  };
  fs::create_directories(sample.root / "w/coltrfrm");
  for (const auto& [name, items, destination] : files)
    ASSERT_TRUE(
        SaveFile(sample.root / "w/coltrfrm" / (std::string(name) + ".ctr"), FileOf(items, destination)));
  const auto library = TQor_Init(sample.root.string(), "", nullptr, false, true);
  const auto strategies = library->Get()->GetColTransfFac();

  EXPECT_THAT(strategies->ListForGCRPar("gcr light"), ElementsAre("black"));
  // Curves are found with or without the extension and in any case.
  EXPECT_THAT(strategies->ListForDGC("gain.dgc"), ElementsAre("curve"));
  EXPECT_THAT(strategies->ListForDGC("GAIN"), ElementsAre("curve"));
  EXPECT_THAT(strategies->ListForPL("DORVU", "given"), ElementsAre("link"));
  EXPECT_THAT(strategies->ListForProcLinkRefinementFile("warmer"), ElementsAre("refined"));
  EXPECT_THAT(strategies->ListForProfile(kSevenInks), ElementsAre("seven"));
  // The coated press is the source in these files, and a source does not count as a destination.
  EXPECT_THAT(strategies->ListForDstProcess(kCoated), IsEmpty());
  // Without process inks only the mappings count, whether an ink or book stands on their source
  // side, as here, or on the other, as for pms1000c. With them, each file is found, since its
  // processes print with inks of the book "process".
  EXPECT_THAT(strategies->ListForInk({"ClassicColors", "Red"}, WithProcessInks::no), ElementsAre("ink"));
  EXPECT_THAT(strategies->ListForInkBook("ClassicColors", WithProcessInks::no), ElementsAre("ink"));
  EXPECT_THAT(strategies->ListForInkBook("pms1000c", WithProcessInks::no), ElementsAre("book"));
  EXPECT_EQ(strategies->ListForInkBook("process", WithProcessInks::yes).size(), std::size(files));

  using Criteria = TColTransfFac::Criteria;
  const Names seven{"seven"};
  // False only means that the result is not "seven" alone; how many others are found is not
  // checked.
  const struct {
    Criteria criteria;
    bool isOnlySeven;
  } cases[] = {{{}, false},
               {{.inks = 7}, true},
               {{.source = "isocoated_v2_eci.icc"}, false},
               {{.destination = kSevenInks}, true},
               {{.engineVersion = 26200}, false},
               {{.type = ColTransfType::Digital}, true},
               {{.inkSet = TQor::InkSet::CMYKOGV}, true}};
  for (const auto& [criteria, isOnlySeven] : cases) {
    const Names found = strategies->List(criteria);
    EXPECT_EQ(found == seven, isOnlySeven);
    Names scanned;
    // Scan(true) starts over and Scan(false) goes on until it gives null. The criteria are passed
    // each time, and the names must come in the order of List.
    for (const auto* name = strategies->Scan(true, criteria); name; name = strategies->Scan(false, criteria))
      scanned.push_back(*name);
    EXPECT_EQ(scanned, found);
  }
}

TEST(StrategyStore, KeepsWhatStrategiesUse) {
  const StrategyStore store;
  const auto& library = store.handle;
  // A process of the test's own, so that it can be removed at the end without touching one that
  // the samples share.
  ASSERT_EQ(TQorDB_ProcCopy(library, kUncoated, "Press.icc", false), 0);
  const auto link = TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, kCoated),
                                     TQor_ProcDBNew(library, kUncoated), {.reuse = false});
  ASSERT_EQ(TQor_ProcLinkSetName(link, "Given"), 0);
  ASSERT_EQ(TQor_ProcLinkSaveInDB(link, 1), 0);
  // This strategy takes a saved link where the others take two processes, and thereby keeps that
  // link from being removed.
  ASSERT_EQ(
      store.Save("Over a link", TColTransf::New(store.Get(), ColTransfType::Classic, "dorvu", "Given", {})),
      0);
  const auto mapped = store.New(kCoated, "Press.icc");
  ASSERT_EQ(TIDB_CreateInkBook(library, "Spots"), 0);
  ASSERT_EQ(TIDB_AddInk(library, "Spots", -1, 0, 0, TIDB_GetInk(library, "goec", "Moss"), "Moss"), 0);
  ASSERT_EQ(TIDB_SaveBook(library, "Spots"), 0);
  // One mapping from a book of the samples and one from the new book, so that both count as used
  // by the same strategy.
  for (const char* const book : {"goec", "Spots"})
    ASSERT_EQ(mapped->AddInkMapping({{book, "Moss"}, {"process", "Cyan"}}), 0);
  ASSERT_EQ(store.Save("Mapped", mapped), 0);

  TQor::ProcReferences users;
  EXPECT_TRUE(TQorDB_ProcIsReferenced(library, "Press.icc", &users));
  EXPECT_THAT(users.strategies, ElementsAre("Mapped"));
  // The saved link prints to another process, and this strategy has no link of its own, so only
  // the strategy counts as a user.
  EXPECT_THAT(users.procLinks, IsEmpty());
  EXPECT_EQ(TQorDB_ProcRem(library, "Press.icc", false), -2);
  // Empties what the refused removal has left, so that the next text holds the reason for the link
  // alone.
  TakeReasons();
  EXPECT_EQ(TQorDB_ProcLinkRemove(library, "dorvu", "Given"), -2);
  EXPECT_EQ(TakeReasons(), "The device link \"Given\" is in use by the strategy \"Over a link\".\n");
  EXPECT_EQ(TIDB_RemoveBook(library, "Spots"), -1);
  EXPECT_EQ(TakeReasons(), "The ink book \"Spots\" is in use by the strategy \"Mapped\".\n");
  TQor::InkReferences inkUsers;
  EXPECT_TRUE(store.Get()->GetInkDatabase()->GetBookReferences("goec", inkUsers));
  EXPECT_THAT(inkUsers.strategies, ElementsAre("Mapped"));
  EXPECT_FALSE(store.Get()->GetInkDatabase()->GetBookReferences("pms1000c", inkUsers));

  // Once both strategies are gone the same removals have to succeed, which shows that they alone
  // stood in the way.
  for (const char* const name : {"Mapped", "Over a link"})
    EXPECT_EQ(TQorDB_ColTransfRemove(library, name), 0);
  EXPECT_FALSE(TQorDB_ProcIsReferenced(library, "Press.icc", nullptr));
  EXPECT_EQ(TQorDB_ProcRem(library, "Press.icc", false), 0);
  EXPECT_EQ(TQorDB_ProcLinkRemove(library, "dorvu", "Given"), 0);
}

TEST(StrategyStore, RemovesTheLinkOfAStrategyThatNeedsItNoMore) {
  const StrategyStore store;
  const auto links = store.Get()->GetProcLinkFac();
  using enum TQor::ColTransfDeviceLinkPolicy;
  // Sets the policy on the shared strategy and saves it under its own name. The link bears the
  // name of the strategy and may exist afterwards only if the policy is Cached.
  const auto save = [&](TQor::ColTransfDeviceLinkPolicy policy) {
    const auto strategy = store.strategies->GetColTransf("Day");
    strategy->SetDeviceLinkPolicy(policy, "coltrfrmpl", {});
    EXPECT_EQ(store.strategies->ListAll().size(), 1u);
    EXPECT_EQ(store.strategies->SaveColTransf(strategy, "", keep), 0) << strategy->GetError().text;
    EXPECT_EQ(links->IsProcLinkPresent("coltrfrmpl", "Day"), policy == Cached);
  };
  ASSERT_EQ(store.Save("Day"), 0);
  // Going back and forth covers making the link, removing it when it is no longer wanted, and
  // making it again under the same name.
  for (const auto policy : {Cached, FromSettings, Cached}) save(policy);
  // The link cannot be deleted by itself while its strategy uses it; deleting the strategy takes
  // it along.
  EXPECT_EQ(links->DeleteProcLink("coltrfrmpl", "Day"), -2);
  EXPECT_EQ(store.strategies->DeleteColTransf("Day"), 0);
  EXPECT_FALSE(links->IsProcLinkPresent("coltrfrmpl", "Day"));
}

TEST(StrategyStore, RemovesTheLinkOfAStrategyThatAnotherOneReplaces) {
  const StrategyStore store;
  ASSERT_EQ(TQorDB_ProcCopy(store.handle, kUncoated, "Press.icc", false), 0);
  // Each keeps its link in another product or in a file of another type than the one before, or has none.
  for (const auto type :
       {ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof, ColTransfType::Orlend,
        ColTransfType::Proof, ColTransfType::Classic, ColTransfType::Digital, ColTransfType::Classic}) {
    ASSERT_EQ(store.strategies->SaveColTransf(store.New(kCoated, "Press.icc", type), "Job", replace), 0);
    TQor::ProcReferences users;
    EXPECT_TRUE(TQorDB_ProcIsReferenced(store.handle, "Press.icc", &users));
    // The parentheses choose a count and a value: one "Job" for types that keep a link, an empty
    // list for Classic. A link left over from the type before would show up as a second entry.
    EXPECT_EQ(users.procLinks, Names(type == ColTransfType::Classic ? 0 : 1, "Job"))
        << static_cast<int>(type);
  }
  EXPECT_EQ(TQorDB_ColTransfRemove(store.handle, "Job"), 0);
  // Works only if no link that prints to this process has stayed behind.
  EXPECT_EQ(TQorDB_ProcRem(store.handle, "Press.icc", false), 0);
}

// Whichever is there first has the name, and nobody's colours change.
TEST(StrategyStore, TellsItsLinksFromThoseOfHosts) {
  const StrategyStore store;
  const auto links = store.Get()->GetProcLinkFac();
  ASSERT_EQ(TQorDB_ProcCopy(store.handle, kUncoated, "Press.icc", false), 0);
  // Saves a link as a host would, under a name that differs from the strategy's only in case. The
  // two results are added, so 0 means that both calls worked and -1 that one of them failed.
  const auto saveLink = [&](const std::string& product) {
    const auto link = TQor_ProcLinkNew(store.handle, product.c_str(), TQor_ProcDBNew(store.handle, kCoated),
                                       TQor_ProcDBNew(store.handle, "Press.icc"), {.reuse = false});
    return TQor_ProcLinkSetName(link, "JOB") + TQor_ProcLinkSaveInDB(link, 0);
  };
  for (const auto type : {ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof}) {
    SCOPED_TRACE(static_cast<int>(type));
    const std::string product = store.New(kCoated, kUncoated, type)->GetSettings().linkProduct;
    ASSERT_EQ(saveLink(product), 0);
    const auto ofHost = links->FindProcLink(product, "Job");
    // Both rounds expect the same name: the first has to avoid the host's "JOB", and the second
    // replaces that strategy and must use "Job0" again instead of counting on.
    for (const char* const link : {"Job0", "Job0"}) {
      ASSERT_EQ(store.strategies->SaveColTransf(store.New(kCoated, kUncoated, type), "Job", replace), 0);
      EXPECT_EQ(store.strategies->GetColTransf("Job")->GetSettings().linkName, link);
    }
    EXPECT_EQ(TQorDB_ColTransfRemove(store.handle, "Job"), 0);
    EXPECT_FALSE(links->IsProcLinkPresent(product, "Job0"));
    // The same object as before, so saving and removing the strategy has left the host's link
    // untouched.
    EXPECT_EQ(links->FindProcLink(product, "Job"), ofHost);
    TakeReasons();
    EXPECT_EQ(TQorDB_ProcRem(store.handle, "Press.icc", false), -2);
    EXPECT_EQ(TakeReasons(), "The process \"Press.icc\" is in use by the device link \"JOB\".\n");

    const std::string archive = (store.copy.root / "link").string();
    std::string error;
    // Exported while it still exists, to try later whether an import can get past the name check
    // that stops a save.
    ASSERT_EQ(TQorDB_ProcLinkExport(store.handle, product.c_str(), "Job", archive.c_str(), "Link", &error),
              0);
    ASSERT_EQ(TQorDB_ProcLinkRemove(store.handle, product.c_str(), "Job"), 0);
    // With the host's link gone the name is free, and now the strategy's link takes "Job" itself.
    // From here on the host is the one to be turned away.
    ASSERT_EQ(store.Save("Job", store.New(kCoated, kUncoated, type)), 0);
    const auto own = links->FindProcLink(product, "Job");
    ASSERT_TRUE(own);
    TakeReasons();
    EXPECT_EQ(saveLink(product), -1);
    const std::string reason = "belongs to the strategy \"Job\"";
    EXPECT_THAT(TakeReasons(), testing::HasSubstr(reason));
    EXPECT_EQ(TQorDB_ProcLinkImport(store.handle, archive.c_str(), "Job", "Link", &error), -1);
    EXPECT_THAT(error, testing::HasSubstr(reason));
    EXPECT_EQ(links->FindProcLink(product, "Job"), own);
    // The owner check must not block a link that is saved unchanged under its own name.
    EXPECT_EQ(TQor_ProcLinkSaveInDB(own, 0), 0) << "as it is";
    EXPECT_EQ(TQorDB_ColTransfRemove(store.handle, "Job"), 0);
  }
}

TEST(StrategyStore, LetsHeldStrategiesPrintOnThePaperThatThereIsNow) {
  const StrategyStore store;
  const auto inks = store.Get()->GetInkDatabase();
  ASSERT_TRUE(inks->CreateBook("Papers", {1, 1, 1}, TQor::InkBookType::Local));
  ASSERT_TRUE(inks->AddInk("Papers", {}, *store.Ink("goec", "Sand"), "Own"));
  ASSERT_TRUE(inks->SaveBook("Papers"));
  const auto strategy = store.New();
  // The absolute intent prints the colour of the paper; with a relative one the paper would stay
  // bare and the two papers below could not be told apart.
  strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
  ASSERT_EQ(strategy->SetOverruleSubstrateColor("Papers", "Own"), 0);
  ASSERT_EQ(store.Save("Day", strategy), 0);
  // Converts one pixel without ink, so what gets printed is the paper alone. InitConvert runs in
  // each call, which is where a held strategy can take up a changed paper, and EndConvert closes
  // the job for the next call.
  const auto printPaper = [&](TColTransf& with) {
    const std::array<std::uint8_t, 4> nothing{};
    std::vector<std::uint8_t> printed(4);
    EXPECT_EQ(with.InitConvert({.inks = inks->GetInks("process")}), 0) << with.GetError().text;
    EXPECT_EQ(with.ConvertAligned(nothing.data(), printed.data(), 1), 0);
    with.EndConvert(TColTransf::SpotLinks::keep);
    return printed;
  };
  const auto held = store.strategies->GetColTransf("Day");
  const auto sand = printPaper(*held);

  const auto other = TQor_Init(store.copy.root.string(), "", nullptr, false, true);
  const auto others = other->Get()->GetInkDatabase();
  // "Own" exists already, so its colour is replaced. The strategy names the paper and is not saved
  // again itself.
  ASSERT_TRUE(others->AddInk("Papers", {}, *store.Ink("goec", "Moss"), "Own", TInkBook::Existing::replace));
  ASSERT_TRUE(others->SaveBook("Papers"));
  ASSERT_EQ(TQor_Synchronize(store.handle), TQor::SynchronizationResult::Synchronized);
  const auto moss = printPaper(*held);
  EXPECT_NE(moss, sand);
  // The copy is read anew from the file, so the held strategy must print just what one opened
  // after the change would.
  EXPECT_EQ(moss, printPaper(*store.strategies->GetColTransf("Day", TColTransfFac::Share::copy)));
}

TEST(StrategyStore, AnswersWhileHostsConvertSaveAndSynchronize) {
  const StrategyStore store;
  ASSERT_EQ(store.Save("Day"), 0);
  const InkHandle moss = store.Ink("goec", "Moss");
  // Written by the converting thread and read by the other two, whose loops run until it is set; a
  // plain bool would be a data race.
  std::atomic<bool> isDone = false;
  std::thread converting([&] {
    const auto strategy = store.strategies->GetColTransf("Day");
    const std::uint8_t solid = 255;
    std::array<std::uint8_t, 4> first{}, printed{};
    for (int i = 0; i < 20; ++i) {
      EXPECT_EQ(strategy->InitConvert({.inks = {moss}}), 0) << strategy->GetError().text;
      EXPECT_EQ(strategy->ConvertAligned(&solid, printed.data(), 1), 0);
      // The first round sets the result that the later ones are measured by, so saves and
      // synchronizations in between may not alter a single byte.
      if (i == 0) first = printed;
      EXPECT_EQ(printed, first);
    }
    isDone = true;
  });
  const auto other = TQor_Init(store.copy.root.string(), "", nullptr, false, true);
  std::thread saving([&] {
    const auto others = other->Get()->GetColTransfFac();
    // The remainder keeps to five names: round 7 saves "2" again. The files are thus created at
    // first and then replaced over and over while the others read.
    for (int i = 0; !isDone; ++i)
      EXPECT_EQ(others->SaveColTransf(others->GetColTransf("Day"), std::to_string(i % 5), replace), 0);
  });
  while (!isDone) {
    // EXPECT and not ASSERT, since leaving the test here would destroy threads that were not
    // joined, which ends the program.
    EXPECT_THAT(store.strategies->ListForInk({"goec", "Moss"}, WithProcessInks::yes), IsEmpty());
    EXPECT_FALSE(store.strategies->ListForProfile(kCoated).empty());
    // The result is not checked because it depends on whether the other library has saved
    // something since the last round.
    TQor_Synchronize(store.handle);
  }
  // Both threads use the store or the second library by reference, so they have to end before
  // those are destroyed.
  converting.join();
  saving.join();
}
