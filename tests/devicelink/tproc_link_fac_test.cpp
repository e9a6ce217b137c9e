/*
 * Tests the link factory on real library folders: sharing, storing, finding, copying, deleting and
 * synchronizing links. Program stands for one running program with its own library handle; opening
 * a second one on the same root shows what really reached the disk, or how two programs affect
 * each other. Print converts fixed pixels and notes whether tables were computed on the way, so
 * comparing two results checks both the inks and the use of stored tables. Tests write into a
 * sample copy of their own.
 */
#include "devicelink/tproc_link_fac.h"

#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>
#include <thread>

#include "devicelink/table/tproc_link_pl.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "support/library_tree.h"
#include "support/sample_library.h"

namespace {

using TQor::RenderingIntent;

// The screen has three channels and both presses four inks, which Print relies on for its buffer
// sizes.
constexpr const char *kScreen = "srgb.icc", *kCoated = "ISOCoated_v2_eci.icc",
                     *kUncoated = "Uncoated press.icc";
using Pixels = std::array<std::uint8_t, 3 * 200>;

// A library that one program has open, beside others.
struct Program {
  explicit Program(const fs::path& root) : handle(TQor_Init(root.string(), "", nullptr, false, true)) {}

  TProcLinkFac& Links() const { return *handle->Get()->GetProcLinkFac(); }
  std::shared_ptr<TProc> Proc(std::string_view name) const {
    return handle->Get()->GetProcFac()->MakeProc(name);
  }
  // Equal requests can return the same link object, so renaming or unloading the result also
  // affects others who hold it.
  std::shared_ptr<TProcLink> Make(const TQor::ProcLinkPar& request = {}, std::string_view source = kScreen,
                                  std::string_view destination = kCoated) const {
    return Links().MakeProcLink("dorvu", Proc(source), Proc(destination), request);
  }
  // The link gets its name before saving, because the factory files it under the name it has at
  // that moment.
  std::shared_ptr<TProcLink> Save(std::string_view name, const TQor::ProcLinkPar& request = {}) const {
    const auto link = Make(request);
    link->SetName(name);
    EXPECT_EQ(Links().SaveProcLinkInDB(link), 0);
    return link;
  }

  const std::shared_ptr<TQorLibrary> handle;
};

// What the link prints, and whether it had to compute its tables for that.
struct Printed {
  std::vector<std::uint8_t> inks;
  bool isComputed = false;

  // Equality includes isComputed: a link that prints the same inks but had to compute its tables
  // for them counts as different.
  bool operator==(const Printed&) const = default;
};

// Fits links from three channels to four inks: 200 pixels take 600 bytes in and give 800 out.
Printed Print(TProcLink& link) {
  Pixels screen;
  // The cast wraps at 256, which spreads the values: 0, 37, 74 and so on up to 222, then 259
  // becomes 3.
  for (std::size_t i = 0; i < screen.size(); ++i) screen[i] = static_cast<std::uint8_t>(i * 37);
  Printed printed{std::vector<std::uint8_t>(4 * screen.size() / 3)};
  // The listener is called while tables are computed. It writes into printed, which is declared
  // first and so outlives it.
  const TProcLink::Listening listening(link, [&](TProcLink*, int, int) {
    printed.isComputed = true;
    return 0;
  });
  EXPECT_EQ(link.ConvertAligned(screen.data(), 3, printed.inks.data(), 4, screen.size() / 3), 0);
  return printed;
}

struct LinkFactory : testing::Test {
  bool HasFile(const char* file) const { return fs::exists(sample.root / "w" / file); }

  const SampleCopy sample;
};

// Links are shared by what they do: an equal request gets the very same object, while a difference
// in one setting gets another. Products are found regardless of case.
TEST_F(LinkFactory, GivesEqualRequestsOneLink) {
  const Program program(sample.root);
  const auto link = program.Make();
  ASSERT_TRUE(link);
  EXPECT_EQ(program.Make(), link);
  EXPECT_EQ(program.Links().FindProcLink("DORVU", link->GetName()), link);
  // The first request equals the default one but refuses reuse; the others each change what the
  // link computes.
  const TQor::ProcLinkPar others[] = {{.reuse = false},
                                      {.intent = RenderingIntent::Absolute},
                                      {.useB2A = false},
                                      {.maxCoverage = 300},
                                      {.inNoInk = 255, .inSolid = 0}};
  for (const auto& other : others) EXPECT_NE(program.Make(other), link);
  // A destination for which no link can be made gives null, not a link that fails later.
  EXPECT_FALSE(program.Make({}, kScreen, "spec"));

  // Some inks of a process go through the tables of all.
  const auto processes = program.handle->Get()->GetProcFac();
  const int redAndGreen[] = {0, 1};
  const auto part = processes->MakeProc(kScreen, redAndGreen);
  const auto ofPart = program.Links().MakeProcLink("dorvu", part, program.Proc(kCoated), {});
  ASSERT_TRUE(ofPart);
  // The link still names the partial process as its source, although the tables cover all inks,
  // and asking again finds it.
  EXPECT_EQ(ofPart->GetProcLinkPar().source, part);
  EXPECT_EQ(program.Links().MakeProcLink("dorvu", part, program.Proc(kCoated), {}), ofPart);

  // The black of a press counts for its other inks, too.
  const auto press = program.Proc(kCoated);
  const auto inks = press->GetInks();
  // This process has just cyan and magenta, but its base is a press with black, so requests that
  // differ in the handling of black must not share a link.
  const auto cyanAndMagenta = processes->MakeUnifiedProc({.inks = {inks[0], inks[1]}, .base = press});
  const auto withBlack = [&](TQor::BlackGeneration black) {
    return program.Links().MakeProcLink("dorvu", cyanAndMagenta, program.Proc(kUncoated),
                                        {.blackMap = black});
  };
  EXPECT_NE(withBlack(TQor::BlackGeneration::SameAmount), withBlack(TQor::BlackGeneration::Separation));

  // Each thread writes its own element, so the array needs no lock.
  std::array<std::shared_ptr<TProcLink>, 8> links;
  {
    // The inner scope ends by joining the threads, so the links are all in place before they are
    // compared.
    std::vector<std::jthread> threads;
    for (auto& made : links) threads.emplace_back([&] { made = program.Make({.useB2A = false}); });
  }
  EXPECT_THAT(links, testing::Each(links[0]));
}

// An illuminant is matched by its light and not by its address: a second object with the spectrum
// of the default one is accepted, while D65, which is another light, gives null.
TEST_F(LinkFactory, KnowsTheLightOfItsProcessesByBothNames) {
  const Program program(sample.root);
  const TLibrary& library = *program.handle->Get();
  const auto* const own =
      library.GetIlluminantFactory()->AddIlluminant(*library.GetDefaultIlluminant()->GetSpectrum(), "D50");
  ASSERT_NE(own, library.GetDefaultIlluminant());
  EXPECT_TRUE(program.Make({.illuminant = own}));
  EXPECT_FALSE(program.Make({.illuminant = library.GetIlluminant("CIE Illuminant D65")}));
}

// A saved link must be found by an equal request, both in the program that saved it and in one
// that opens the library later, and print from its stored tables.
TEST_F(LinkFactory, FindsStoredLinksAgain) {
  const TQor::ProcLinkPar request{.intent = RenderingIntent::Saturation, .maxCoverage = 300};
  Printed first;
  {
    const Program program(sample.root);
    const auto link = program.Save("Job 1/2", request);
    first = Print(*link);
    // After saving, the tables are ready. As first is compared with later prints, those must not
    // compute anything either.
    EXPECT_FALSE(first.isComputed);
    EXPECT_EQ(program.Make(request), link);
    // With the search switched off, even an equal request gets a new link.
    program.Links().SetDisableDBSearch(true);
    EXPECT_NE(program.Make(request), link);
  }
  // The first program is closed by now, so this link has to come from the disk.
  const Program program(sample.root);
  const auto link = program.Make(request);
  EXPECT_EQ(link->GetName(), "Job 1/2");
  EXPECT_EQ(Print(*link), first);
  EXPECT_NE(program.Make({.intent = RenderingIntent::Saturation}), link);

  // Swapping the last two numbers reverses the output scale, so an ink of 30 prints as 225. The
  // variant is shared among equal calls, and the range 0, 255, 0, 255 leads back to the stored
  // link itself.
  const auto reversed = program.Links().MakeProcLink("dorvu", "job 1/2", {0, 255, 255, 0});
  ASSERT_TRUE(reversed);
  EXPECT_EQ(program.Links().MakeProcLink("dorvu", "job 1/2", {0, 255, 255, 0}), reversed);
  EXPECT_EQ(program.Links().MakeProcLink("dorvu", "job 1/2", {0, 255, 0, 255}), link);
  auto inks = Print(*reversed);
  for (auto& ink : inks.inks) ink = 255 - ink;
  // This compares isComputed as well: the reversed link uses the stored tables instead of making
  // its own.
  EXPECT_EQ(inks, first);
}

TEST_F(LinkFactory, CopiesRenamesAndDeletesLinks) {
  const Program program(sample.root);
  TProcLinkFac& links = program.Links();
  const auto link = program.Save("First");
  const auto printed = Print(*link);

  // The name of the source is found in any case. The calls that fail below meet a name already
  // taken, a product that does not exist and a missing source.
  EXPECT_EQ(links.CopyProcessLink("dorvu", "first", "Second"), 0);
  EXPECT_EQ(links.CopyProcessLink("dorvu", "First", "Second"), -1);
  EXPECT_EQ(links.CopyProcessLink("dorvu", "First", "Third", "orlend"), 0);
  EXPECT_EQ(links.CopyProcessLink("dorvu", "First", "Third", "new"), -1);
  EXPECT_EQ(links.CopyProcessLink("dorvu", "None", "Third"), -1);
  EXPECT_EQ(Print(*links.FindProcLink("orlend", "Third")), printed);

  // A new name counts for the factory after saving; until then the link is still found as "First".
  link->SetName("Fourth");
  EXPECT_EQ(links.FindProcLink("dorvu", "First"), link);
  EXPECT_EQ(links.SaveProcLinkInDB(link), 0);
  EXPECT_EQ(links.FindProcLink("dorvu", "Fourth"), link);
  // Saving under the new name leaves the old entry in place. The renamed object now belongs to
  // "Fourth", so "First" must come back as another object.
  const auto former = links.FindProcLink("dorvu", "First");
  ASSERT_TRUE(former && former != link);

  EXPECT_EQ(links.DeleteProcLink("dorvu", "FIRST"), 0);
  EXPECT_EQ(links.DeleteProcLink("dorvu", "First"), -1);
  EXPECT_FALSE(HasFile("dorvu/First.pl"));
  EXPECT_FALSE(links.IsProcLinkPresent("dorvu", "First"));
  // Deleting takes away the file and the entry, but whoever still holds the link can print with it
  // as before.
  EXPECT_EQ(Print(*former), printed);

  // Collects bare names without their product, so equal names in two products would fall together
  // in the set.
  const auto names = [](TProcLinkFac& factory, const TProcLinkFac::Filter& filter) {
    std::set<std::string> found;
    for (const auto& found_link : factory.ListProcLinks(filter)) found.insert(found_link->GetName());
    return found;
  };
  // A program opened now lists what was stored, without links that merely live in the first one.
  const Program other(sample.root);
  // "Third" was copied to orlend, so the filter for dorvu leaves it out. The stored links all run
  // from the screen to the coated press, which is why that pair finds three and the coated press
  // as source none.
  struct {
    TProcLinkFac::Filter filter;
    std::set<std::string> names;
  } cases[] = {
      {{}, {"Second", "Third", "Fourth"}},
      {{.product = "dorvu"}, {"Second", "Fourth"}},
      {{.source = kScreen, .destination = kCoated, .onlyStored = true}, {"Second", "Third", "Fourth"}},
      {{.source = kCoated}, {}},
      {{.intent = RenderingIntent::Absolute}, {}},
      {{.illuminant = other.handle->Get()->GetIlluminant("D50")}, {"Second", "Third", "Fourth"}},
  };
  for (const auto& [filter, expected] : cases) EXPECT_EQ(names(other.Links(), filter), expected);
}

// Tables that cannot be computed again.
std::shared_ptr<TProcLink> SaveLinkOfHost(const Program& program, std::string_view name) {
  // The plain link supplies the processes and settings; the callback supplies the colours, copying
  // the three screen values to the first three inks.
  const auto link = program.Links().MakeUserDefinedProcLink(
      *program.Make(), TQor::BlackGeneration::Separation,
      [](std::span<const double> screen, std::span<double> inks, double*) {
        std::ranges::copy(screen, inks.begin());
        return 0;
      },
      {});
  link->SetName(name);
  EXPECT_EQ(program.Links().SaveProcLinkInDB(link), 0);
  return link;
}

// Tables of a host cannot be computed anew, so deleting the stored link must not take them from
// those who hold the link or a variant of it.
TEST_F(LinkFactory, LeavesTablesToWhoeverHoldsThem) {
  const Program program(sample.root);
  const auto link = SaveLinkOfHost(program, "Host");
  const auto printed = Print(*link);
  const auto variant = program.Links().MakeProcLink("dorvu", "Host", {0, 255, 255, 0});
  EXPECT_EQ(program.Links().DeleteProcLink("dorvu", "Host"), 0);
  // Unloading after the deletion forces both links to get their tables back while the stored link
  // is gone.
  for (const auto& held : {link, variant}) held->UnloadAcceleration();
  EXPECT_EQ(Print(*link), printed);
  auto inks = Print(*variant);
  for (auto& ink : inks.inks) ink = 255 - ink;
  EXPECT_EQ(inks, printed);
}

TEST_F(LinkFactory, CalculatesStoredLinksAnewWithOrWithoutTheirFile) {
  const Program program(sample.root);
  const auto link = program.Save("Press");
  const auto printed = Print(*link);
  EXPECT_EQ(link->Recalculate(), 0);
  // The temporary program lives until the end of the statement, long enough for printing, and
  // reads the recalculated link from the disk.
  EXPECT_EQ(Print(*Program(sample.root).Links().FindProcLink("dorvu", "Press")), printed);
  fs::remove(sample.root / "w/dorvu/Press.pl");
  // Without its file the link still recalculates, but must not create the file again.
  EXPECT_EQ(link->Recalculate(), 0);
  EXPECT_FALSE(HasFile("dorvu/Press.pl"));
}

// A process counts the stored links that use it, in extref of its header. Replacing a link moves
// the count from the old processes to the new ones.
TEST_F(LinkFactory, CountsTheLinksOfEachProcess) {
  const Program program(sample.root);
  // The name stays the same, so a further save replaces the stored link instead of adding one.
  const auto save = [&](std::string_view source) {
    const auto link = program.Make({}, source);
    link->SetName("Press");
    EXPECT_EQ(program.Links().SaveProcLinkInDB(link), 0);
  };
  // Asks for the processes anew on each call; the counts come in the order screen, uncoated,
  // coated.
  const auto counts = [&] {
    std::vector<int> links;
    for (const char* const name : {kScreen, kUncoated, kCoated})
      links.push_back(program.Proc(name)->GetHeader().extref);
    return links;
  };
  // Saving the same link twice must count once, or deleting it would leave 1 behind.
  for (int saving = 0; saving < 2; ++saving) save(kScreen);
  EXPECT_THAT(counts(), testing::ElementsAre(1, 0, 1));
  save(kUncoated);  // in its place
  // The screen falls from 1 to 0 and the uncoated press rises to 1; the coated press is the
  // destination both times and stays at 1.
  EXPECT_THAT(counts(), testing::ElementsAre(0, 1, 1));
  EXPECT_EQ(program.Links().DeleteProcLink("dorvu", "Press"), 0);
  EXPECT_THAT(counts(), testing::ElementsAre(0, 0, 0));
}

// Both programs open the library before anything is saved, so each learns of the other's changes
// by synchronizing.
TEST_F(LinkFactory, TakesOverLinksOfOtherPrograms) {
  const Program program(sample.root), other(sample.root);
  const auto mine = program.Save("Mine");
  // Without reuse = false this could return the link just saved as "Mine" and rename it.
  const auto shared = program.Save("Shared", {.reuse = false});
  const auto printed = Print(*shared);
  EXPECT_EQ(TQor_Synchronize(other.handle), TQor::SynchronizationResult::Synchronized);
  const auto known = other.Links().FindProcLink("dorvu", "Mine");
  ASSERT_TRUE(known);

  // This overwrites the file of a link that the first program still holds, now with another
  // intent.
  other.Save("Shared", {.intent = RenderingIntent::Absolute});
  other.Save("Theirs");
  // Whoever has a link goes on with it, though another one lies in its file.
  shared->UnloadAcceleration();
  // Just the inks are compared, since after unloading the tables may have to be computed.
  EXPECT_EQ(Print(*shared).inks, printed.inks);
  EXPECT_FALSE(program.Links().FindProcLink("dorvu", "Theirs"));

  EXPECT_EQ(TQor_Synchronize(program.handle), TQor::SynchronizationResult::Synchronized);
  // A second call finds nothing new, which shows that the first one took over all changes.
  EXPECT_EQ(TQor_Synchronize(program.handle), TQor::SynchronizationResult::NothingChanged);
  EXPECT_TRUE(program.Links().FindProcLink("dorvu", "Theirs"));
  // An entry that did not change keeps its object, so links already handed out stay shared.
  EXPECT_EQ(program.Links().FindProcLink("dorvu", "Mine"), mine);
  // For the overwritten entry the factory now reports the intent of the other program's link.
  EXPECT_EQ(program.Links().GetCMatch("dorvu", "Shared"), RenderingIntent::Absolute);

  EXPECT_EQ(other.Links().DeleteProcLink("dorvu", "Mine"), 0);
  EXPECT_EQ(other.Links().NewProduct("new", TLibrary::Areas::both), 0);
  EXPECT_EQ(other.Links().CopyProcessLink("dorvu", "Theirs", "Theirs", "new"), 0);
  // One synchronization has to take over a deletion, a new product and a copied link together.
  EXPECT_EQ(TQor_Synchronize(program.handle), TQor::SynchronizationResult::Synchronized);
  EXPECT_FALSE(program.Links().FindProcLink("dorvu", "Mine"));
  EXPECT_TRUE(program.Links().FindProcLink("new", "Theirs"));
}

TEST_F(LinkFactory, RefusesStoredTablesOfFourInksForFormerDevices) {
  // Both conditions must meet for a refusal: the four-ink source together with ZEL7120. The screen
  // with the same product and the four-ink source with zel3300 pass.
  const struct {
    const char *source, *product;
    bool isRefused;
  } cases[] = {{kCoated, "ZEL7120", true}, {kScreen, "ZEL7120", false}, {kCoated, "zel3300", false}};
  for (const auto& [source, product, isRefused] : cases) {
    // A copy per case is needed, as the folders are renamed below.
    const SampleCopy copy;
    {
      const Program program(copy.root);
      const auto link = program.Make({}, source, kUncoated);
      link->SetName("Press");
      ASSERT_EQ(program.Links().SaveProcLinkInDB(link), 0);
      ASSERT_EQ(program.Links().NewProduct(product, TLibrary::Areas::onlyWritable), 0);
      // The first barrier is copying into the product, which fails in the refused case.
      EXPECT_EQ(program.Links().CopyProcessLink("dorvu", "Press", "Copy", product), isRefused ? -1 : 0);
    }
    // Renaming the folder gets the tables into the product without the factory's copy. The program
    // is closed by then, and the product's own folder has to go first to make room.
    fs::remove_all(copy.root / "w" / product);
    fs::rename(copy.root / "w/dorvu", copy.root / "w" / product);
    const auto stored = Program(copy.root).Links().FindProcLink(product, "Press");
    // Even a refused link is found; it is MakeAcceleration that turns its tables down.
    ASSERT_TRUE(stored) << product;
    EXPECT_EQ(stored->MakeAcceleration(), isRefused ? -1 : 0) << source << " " << product;
  }
}

TEST_F(LinkFactory, SavesLinksWholeOrNotAtAll) {
  const Program program(sample.root);
  const auto link = program.Make();
  link->SetName("Press");
  // The file cannot be written, then the entry.
  for (const char* const place : {"dorvu/Press.pl", "dorvu/zelqor_proc_link.lock"}) {
    // A folder with something in it stands where a file is to be written, so that step of saving
    // fails.
    fs::create_directories(sample.root / "w" / place / "x");
    EXPECT_EQ(program.Links().SaveProcLinkInDB(link), -1) << place;
    fs::remove_all(sample.root / "w" / place);
    EXPECT_FALSE(HasFile("dorvu/Press.pl"));
    // A newly opened library must list nothing: no entry without a file, and no file left without
    // its entry.
    EXPECT_TRUE(Program(sample.root).Links().ListProcLinks({}).empty());
  }
  // In place of another one, which stays.
  const auto printed = Print(*SaveLinkOfHost(program, "Press"));
  // With the lock blocked the entry cannot be written, so the tables of the host's link must still
  // be there afterwards.
  fs::create_directories(sample.root / "w/dorvu/zelqor_proc_link.lock/x");
  EXPECT_EQ(program.Links().SaveProcLinkInDB(link), -1);
  fs::remove_all(sample.root / "w/dorvu/zelqor_proc_link.lock");
  EXPECT_EQ(Print(*Program(sample.root).Links().FindProcLink("dorvu", "Press")), printed);

  // A process that nobody finds again, and a product where no library looks for links.
  const int cyan[] = {0};
  // This process has just the first ink of the press. A link to it can be made, but a stored entry
  // could not lead back to it, so saving is refused.
  const auto part = program.handle->Get()->GetProcFac()->MakeProc(kUncoated, cyan);
  EXPECT_EQ(program.Links().SaveProcLinkInDB(
                program.Links().MakeProcLink("dorvu", program.Proc(kScreen), part, {})),
            -1);
  EXPECT_EQ(program.Links().NewProduct("deep.er", TLibrary::Areas::both), -1);
}

// Opening a library whose three product folders were removed gives no handle, and the error tells
// why.
TEST(LinkProducts, AreThereInEveryLibrary) {
  const LibraryTree tree;
  for (const char* const product : {"dorvu", "coltrfrmpl", "orlend"})
    fs::remove_all(tree.root / "w" / product);
  TQor::InitError error{};
  EXPECT_FALSE(TQor_Init(tree.root.string(), "", &error));
  EXPECT_EQ(error, TQor::InitError::NotLoaded);
}

}  // namespace
