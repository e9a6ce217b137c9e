/*
 * Tests how a factory lists, hands out, copies, replaces and removes colour processes, most of
 * them profiles kept as files under r/icc and w/icc of a library tree. The fixture opens a library
 * on that tree and takes the factory from it; a test that puts its own files there calls Reopen so
 * that a fresh library reads them. Comparing shared pointers tells whether a process was reused or
 * made anew, and converting a mid grey tells whether its contents changed. Some tests bring in a
 * second library on the same tree, or threads, to see what holds when others work alongside.
 */
#include "process/tprocfac.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <sstream>
#include <thread>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "support/library_tree.h"
#include "support/profiles.h"

namespace {

using Names = std::vector<std::string>;

// The gamma is what makes two of these profiles differ: 2.2 and 1.5 give different XYZ for the
// same grey, so a test can tell old contents from new. One curve fills all three places of the
// array, hence the single free, once the profile has been made.
std::string ScreenProfile(double gamma = 2.2) {
  const cmsCIExyY white{0.3457, 0.3585, 1};
  const cmsCIExyYTRIPLE primaries{{0.64, 0.33, 1}, {0.30, 0.60, 1}, {0.15, 0.06, 1}};
  cmsToneCurve* const curve = cmsBuildGamma(nullptr, gamma);
  cmsToneCurve* const curves[] = {curve, curve, curve};
  const Profile profile(cmsCreateRGBProfile(&white, &primaries, curves));
  cmsFreeToneCurve(curve);
  return BytesOf(profile);
}

ProcHeader Header(std::string name) {
  ProcHeader header;
  header.name = std::move(name);
  header.type = "print";
  return header;
}

// Needs a process with three channels. A failed conversion is reported but doesn't end the test,
// and what is in the array is returned all the same.
std::array<double, 3> Grey(TProc& proc) {
  std::array<double, 3> xyz{};
  EXPECT_EQ(proc.ToXYZ(std::vector{0.5, 0.5, 0.5}, xyz, {}), 0);
  return xyz;
}

class ProcessFactory : public testing::Test {
 protected:
  ProcessFactory() { Reopen(); }

  // The old factory and library are let go before the new library is opened; a plain assignment
  // would open the new one while the old was still there. Processes that a test holds live on
  // through their own pointers.
  void Reopen() {
    factory.reset();
    library.reset();
    library = tree.Open();
    factory = library->Get()->GetProcFac();
  }
  // The assertion ends this function, not the test that called it, so a test goes on after a file
  // that couldn't be written.
  void Write(const char* file, std::string_view bytes) {
    fs::create_directories((tree.root / file).parent_path());
    ASSERT_TRUE(SaveFile(tree.root / file, bytes));
  }
  std::shared_ptr<TProc> Read(const std::string& bytes, std::string_view name, IfExists ifExists) {
    std::istringstream in(bytes);
    return factory->MakeProcFromBinaryStream(in, name, ifExists);
  }

  // Declared first and so destroyed last, after the factory and the library that work on it.
  const LibraryTree tree;
  std::shared_ptr<TQorLibrary> library;
  std::shared_ptr<TProcFac> factory;
};

}  // namespace

TEST_F(ProcessFactory, HasTheStandardProcessesInAnyTree) {
  struct {
    const char *name, *type;
    int inks;
    double white, full;
  } cases[] = {{"spec", "spec", 36, 1, 0},
               {"XYZ", "xyz", 3, 100, 0},
               {"lab", "lab", 3, 100, 0},
               {"lab_wp", "lab_wp", 6, 100, 0},
               {"calibrator", "mon", 3, 255, 0}};
  for (const auto& [name, type, inks, white, full] : cases) {
    EXPECT_EQ(factory->GetType(name), type);
    EXPECT_EQ(factory->GetNrs(name), inks) << name;
    // No range has -1 at either end, so a call that reports success without setting both values
    // fails the comparison.
    double foundWhite = -1, foundFull = -1;
    EXPECT_EQ(factory->GetValueRange(name, foundWhite, foundFull), 0) << name;
    EXPECT_EQ(std::pair(foundWhite, foundFull), std::pair(white, full)) << name;
  }
  EXPECT_EQ(factory->MakeXYZProc(5000), factory->MakeProc("xyz_5000"));
  EXPECT_FALSE(factory->MakeLabProc(1000));

  // Drops what earlier calls reported, so that the one message counted below must come from the
  // unknown name.
  TakeMessages();
  EXPECT_FALSE(factory->MakeProc("none"));
  const auto messages = TakeMessages();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_EQ(messages[0].text, "There is no process \"none\".");
}

TEST_F(ProcessFactory, KnowsProfilesByTheirFiles) {
  const auto press = NewProfile(cmsSigOutputClass, cmsSig5colorData);
  // The colorant table carries the names of the inks; the search for "orange" below has to find
  // the profile through it, whatever the case of the letters.
  cmsNAMEDCOLORLIST* const inks = cmsAllocNamedColorList(nullptr, 5, 3, "", "");
  for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black", "Orange"})
    cmsAppendNamedColor(inks, ink, nullptr, nullptr);
  cmsWriteTag(press.get(), cmsSigColorantTableTag, inks);
  cmsFreeNamedColorList(inks);

  // A tilde and two hex digits stand for a character in the file name: ~3f is read as "?", which
  // gives "Five inks?.icc".
  Write("r/icc/Five inks~3f.icc", BytesOf(press));
  Write("w/icc/_tmp_five", BytesOf(press));
  // These two names differ in case alone. The lists below have "screen" among the monitors and no
  // "Screen" among the print processes, so the file under w/icc hides the one under r/icc.
  Write("r/icc/Screen", BytesOf(NewProfile(cmsSigOutputClass, cmsSigCmykData)));
  Write("w/icc/screen", ScreenProfile());
  // One file was never a profile, the other is a real one that ends after 300 bytes. Neither may
  // show up in the lists, and asking for either gives no process and exactly one message.
  Write("w/icc/notes.icc", std::string(500, 'x'));
  Write("w/icc/cut.icc", ScreenProfile().substr(0, 300));
  Reopen();
  EXPECT_EQ(factory->ScanProcesses({.type = "print"}), (Names{"Five inks?.icc", "_tmp_five"}));
  EXPECT_EQ(factory->GetNrs("five inks?.ICC"), 5);
  EXPECT_EQ(factory->GetProcFromInk("classiccolors", "orange"), Names{"Five inks?.icc"});
  EXPECT_TRUE(factory->GetBPres("Five inks?.icc"));
  EXPECT_EQ(factory->ScanProcesses({.type = "mon"}), (Names{"calibrator", "screen"}));
  TakeMessages();
  for (const char* const damaged : {"cut.icc", "notes.icc"}) {
    EXPECT_FALSE(factory->MakeProc(damaged));
    const auto messages = TakeMessages();
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_NE(messages[0].text.find(std::string(damaged) + " is damaged"), std::string::npos);
  }
  // Its file would be one of those that are passed over.
  EXPECT_NE(factory->ProcCopy("screen", ".hidden", false), 0);
  EXPECT_FALSE(factory->FindProc(".hidden"));
}

TEST_F(ProcessFactory, FollowsOtherProgramsWhileHeldProcessesStay) {
  Write("w/icc/a", ScreenProfile());
  Write("w/icc/b", ScreenProfile());
  Reopen();
  const auto a = factory->MakeProc("a"), b = factory->MakeProc("b");
  const auto before = Grey(*a);
  // Exists in memory alone. It mustn't count as a change from outside, and it has to outlast the
  // synchronization below.
  ASSERT_EQ(factory->AddProc(Header("unsaved")), 0);
  const auto unsaved = factory->MakeProc("unsaved");
  EXPECT_FALSE(factory->HasOutsideChanges());

  // Plays the other program: a second library on the same tree. Its own flush is no outside change
  // to itself, but it is to the first factory.
  const auto other = TQor_Init(tree.root.string(), "", nullptr, false, true);
  const auto others = other->Get()->GetProcFac();
  ASSERT_EQ(others->AddProc(Header("new")), 0);
  ASSERT_EQ(others->Flush(), 0);
  EXPECT_FALSE(others->HasOutsideChanges());
  Write("w/icc/a", ScreenProfile(1.5));
  EXPECT_TRUE(factory->HasOutsideChanges());

  // Registering again must replace just what changed: b stays the same object, while a gets a new
  // one with the new colours. The old a, still held here, converts as it did before its file was
  // overwritten.
  EXPECT_EQ(factory->RegisterICCProfiles(tree.root / "w/icc", false), 0);
  EXPECT_EQ(factory->MakeProc("b"), b);
  EXPECT_NE(factory->MakeProc("a"), a);
  EXPECT_NE(Grey(*factory->MakeProc("a")), before);
  EXPECT_EQ(Grey(*a), before);

  EXPECT_EQ(library->Get()->Synchronize(), TQor::SynchronizationResult::Synchronized);
  EXPECT_TRUE(factory->FindProc("new"));
  EXPECT_EQ(factory->FindProc("unsaved"), unsaved);
  EXPECT_FALSE(factory->HasOutsideChanges());
  EXPECT_EQ(Grey(*b), before);
}

TEST_F(ProcessFactory, RemovesOnlyWhatNobodyHoldsUnlessForced) {
  Write("r/icc/fixed", ScreenProfile());
  for (const char* const file : {"w/icc/a", "w/icc/b"}) Write(file, ScreenProfile());
  Reopen();
  auto a = factory->MakeProc("a");
  // Our pointer keeps the process in use, so removal is refused with -2 and the factory goes on
  // giving out the same object. After the reset the same call succeeds and takes the file along.
  EXPECT_EQ(factory->RemoveProc("a"), -2);
  EXPECT_EQ(factory->MakeProc("a"), a);
  a.reset();
  EXPECT_EQ(factory->RemoveProc("a"), 0);
  EXPECT_FALSE(factory->FindProc("a"));
  EXPECT_FALSE(fs::exists(tree.root / "w/icc/a"));

  const auto b = factory->MakeProc("b");
  EXPECT_EQ(factory->RemoveProc("b", TProcFac::InUse::removeToo), 0);
  EXPECT_FALSE(fs::exists(tree.root / "w/icc/b"));
  Write("w/icc/b", ScreenProfile());
  Reopen();
  // This b was removed by force and its library has been closed since, yet it must convert like a
  // new process made from an equal file.
  EXPECT_EQ(Grey(*b), Grey(*factory->MakeProc("b")));

  // One lies under r/icc, one doesn't exist and one is there in any tree; all three give -1,
  // unlike the -2 for a process in use.
  for (const char* const name : {"fixed", "none", "spec"}) EXPECT_EQ(factory->RemoveProc(name), -1) << name;
}

TEST_F(ProcessFactory, ReadsStreamsUnderTheNameThatIsFree) {
  const std::string old = ScreenProfile(), changed = ScreenProfile(1.5);
  Write("old.icc", old);
  const auto listed = factory->ImportICCProfile(tree.root / "old.icc", "Screen");
  ASSERT_TRUE(listed);
  EXPECT_FALSE(factory->ImportICCProfile(tree.root / "old.icc", "screen"));

  enum Expected { none, existing, newName, sameName };
  struct {
    const std::string& bytes;
    IfExists ifExists;
    // Equal bytes lead to the listed process with UseExisting, but changed bytes under the same
    // name get a new name instead. Replace keeps the name and gives another object than the listed
    // one.
    Expected expected;
  } cases[] = {{old, IfExists::Refuse, none},
               {old, IfExists::NewName, newName},
               {old, IfExists::UseExisting, existing},
               {changed, IfExists::UseExisting, newName},
               {changed, IfExists::Replace, sameName}};
  for (const auto& [bytes, ifExists, expected] : cases) {
    const auto proc = Read(bytes, "Screen", ifExists);
    // The pointer has to be compared before the name, since the listed process is called "Screen"
    // as well and would pass for a replacement.
    const Expected found = !proc                         ? none
                           : proc == listed              ? existing
                           : proc->GetName() == "Screen" ? sameName
                                                         : newName;
    EXPECT_EQ(found, expected) << static_cast<int>(ifExists);
    if (found != newName) continue;
    EXPECT_EQ(proc->GetProposedName(), "Screen");
    EXPECT_EQ(factory->FindProc(proc->GetName()), proc);
  }

  // One yet to be measured gives way to a profile, for good.
  ASSERT_EQ(factory->AddProc(Header("Planned")), 0);
  ASSERT_EQ(factory->Flush(), 0);
  EXPECT_TRUE(factory->ImportICCProfile(tree.root / "old.icc", "Planned"));
  // A second library knows what was flushed or saved, not what the first has in memory, so this
  // shows that the profile took the place of the planned process in the files, too.
  const auto other = TQor_Init(tree.root.string(), "", nullptr, false, true);
  EXPECT_TRUE(other->Get()->GetProcFac()->IsICCProc("Planned"));
}

TEST_F(ProcessFactory, ReplacesProcessesThatOthersConvertWith) {
  Write("w/icc/Screen", ScreenProfile());
  Reopen();
  const auto held = factory->MakeProc("Screen");
  const auto before = Grey(*held);
  std::atomic<bool> done = false;
  // The thread uses held, before and done by reference, so they are declared ahead of it and
  // outlive it. Its destructor waits for the loop, which ends when done is set and at no other
  // time: leaving the test early, as a failed ASSERT would, hangs it.
  std::jthread converting([&] {
    while (!done) {
      EXPECT_EQ(Grey(*held), before);
      EXPECT_EQ(held->GetName(), "Screen");
      EXPECT_TRUE(held->GetWhiteInfo(nullptr, nullptr));
    }
  });
  for (const double gamma : {1.8, 1.5}) {
    // Reading with Replace doesn't yet overwrite anything: saving under the taken name fails with
    // -1 until overwriting is allowed. From then on the factory gives out the new process.
    const auto replacing = Read(ScreenProfile(gamma), "Screen", IfExists::Replace);
    EXPECT_EQ(replacing->Save("Screen", false), -1);
    EXPECT_EQ(replacing->Save("Screen", true), 0);
    EXPECT_EQ(factory->MakeProc("Screen"), replacing);
    EXPECT_NE(Grey(*replacing), before);
    // Drops loaded data in the middle of the other thread's conversions. The held process must
    // still give its old colours, although the file of that name now has another gamma.
    held->Unload();
  }
  done = true;
  EXPECT_FALSE(factory->HasOutsideChanges());
}

TEST_F(ProcessFactory, TakesNothingFromDamagedStreams) {
  Write("w/icc/Screen", ScreenProfile());
  Reopen();
  const auto screen = factory->MakeProc("Screen");
  // Three kinds of stream are damaged below: a whole process, a choice of its channels, and the
  // bare bytes of a profile.
  std::ostringstream whole, part;
  screen->ForBinaryStream(whole);
  factory->MakeProc("Screen", std::vector{2, 0})->ForBinaryStream(part);
  const auto names = factory->ScanProcesses();
  const auto files = tree.Content();

  for (const std::string& stream : {whole.str(), part.str(), ScreenProfile()}) {
    // The undamaged stream has to be readable, or the refusals that follow would prove nothing.
    // The process is dropped at once and "Copy" is free again for the next stream.
    ASSERT_TRUE(Read(stream, "Copy", IfExists::Refuse));
    // Tries about a hundred lengths from empty upwards. Cuts that take away four bytes or fewer
    // are left out.
    for (std::size_t size = 0; size < stream.size() - 4; size += 1 + stream.size() / 100)
      EXPECT_FALSE(Read(stream.substr(0, size), "Copy", IfExists::Refuse)) << size;
    // Flips one bit at each of about 300 places, another bit from place to place: at place 10 it
    // is bit 2. Some of these streams may still be readable, so the result isn't checked, just
    // that the call returns and leaves nothing behind.
    for (std::size_t place = 0; place < stream.size(); place += 1 + stream.size() / 300) {
      std::string flipped = stream;
      flipped[place] ^= 1 << place % 8;
      Read(flipped, "Copy", IfExists::Refuse);
    }
  }
  EXPECT_FALSE(factory->FindProc("Copy"));
  EXPECT_EQ(factory->ScanProcesses(), names);
  EXPECT_EQ(tree.Content(), files);
}

TEST_F(ProcessFactory, GivesManyThreadsTheSameObjects) {
  for (const char* const file : {"w/icc/a", "w/icc/b"}) Write(file, ScreenProfile());
  Reopen();
  constexpr int kThreads = 16;
  // Has its full size before the first thread starts, so the element each thread fills stays where
  // it is and no two threads share one.
  std::vector<std::vector<std::shared_ptr<TProc>>> found(kThreads);
  // Holds every thread until all 16 are there, so that they ask for the same processes at the same
  // time.
  std::latch start(kThreads);
  std::vector<std::jthread> threads;
  for (auto& mine : found)
    threads.emplace_back([&] {
      start.arrive_and_wait();
      for (const char* const name : {"a", "b"}) {
        mine.push_back(factory->MakeProc(name));
        mine.push_back(factory->MakeProc(name, std::vector{1, 0}));
        mine.push_back(factory->MakeProc(name, std::vector{0, 1, 2}));
        Grey(*mine.back());
      }
      mine.push_back(factory->MakeXYZProc(6500));
      factory->AddLinkReference("a");
    });
  // Destroying the threads joins them; until then their results can't be read.
  threads.clear();
  for (const auto& mine : found) EXPECT_EQ(mine, found[0]);
  // Each thread stored the whole process, channels {1, 0} and channels {0, 1, 2}, in this order.
  // All channels in their own order are the process itself, while a real choice is another object
  // based on it.
  EXPECT_EQ(found[0][0], found[0][2]);
  EXPECT_NE(found[0][0], found[0][1]);
  EXPECT_EQ(found[0][1]->GetBaseProc(), found[0][0]);
  // One reference was added per thread, so a lost update would show as less than 16.
  EXPECT_EQ(found[0][0]->GetHeader().extref, kThreads);
  EXPECT_FALSE(factory->MakeProc("a", std::vector{3}));
  const auto part = found[0][1];
  // Channels count within the part, which is {1, 0} of a. Its channel 1 is thus channel 0 of a,
  // and {1, 0} of the part is {0, 1} of a; both ways must end at the same object.
  EXPECT_EQ(factory->MakeProc(part->GetName(), std::vector{1}), factory->MakeProc("a", std::vector{0}));
  EXPECT_EQ(factory->MakeProc(part->GetName(), std::vector{1, 0}), factory->MakeProc("a", std::vector{0, 1}));
}

TEST_F(ProcessFactory, SpellsProfilesAsTheyWereSaved) {
  Write("w/icc/Coated", ScreenProfile());
  Reopen();
  // The same name in other letters: the new spelling has to appear at once and again after
  // reopening, where it can come from nothing but the files. Loading shows that the file is still
  // found under it.
  ASSERT_EQ(factory->MakeProc("Coated")->Save("COATED", true), 0);
  EXPECT_EQ(factory->MakeProc("coated")->GetName(), "COATED");
  Reopen();
  EXPECT_EQ(factory->ScanProcesses({.type = "mon"}), (Names{"calibrator", "COATED"}));
  EXPECT_EQ(factory->MakeProc("coated")->Load(), 0);
}

TEST_F(ProcessFactory, CopiesProcesses) {
  Write("w/icc/a", ScreenProfile());
  Reopen();
  EXPECT_EQ(factory->ProcCopy("a", "b", false), 0);
  // Gives -1 if the target exists and may not be overwritten, as here, and also if there is no
  // source, as below.
  EXPECT_EQ(factory->ProcCopy("a", "b", false), -1);
  EXPECT_EQ(factory->ProcCopy("a", "b", true), 0);
  EXPECT_EQ(factory->ProcCopy("none", "c", false), -1);
  EXPECT_EQ(ReadFile(tree.root / "w/icc/b"), ReadFile(tree.root / "w/icc/a"));
  Reopen();
  EXPECT_EQ(Grey(*factory->MakeProc("a")), Grey(*factory->MakeProc("b")));
}
