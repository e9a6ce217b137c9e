/*
 * Checks the index file that keeps the headers of a library's processes from one opening to the
 * next. A header goes in with AddProc, reaches the file with Flush, and is read again when the
 * library is opened anew. The tests follow values through that round trip, read entries that leave
 * much out, make sure that a damaged index is reported and left as it is, and let several programs
 * add processes to one index at the same time.
 */
#include "process/tproc_registration.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <set>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "support/library_tree.h"

namespace {

constexpr std::string_view kIndex = "zelqor_proc.res";

class ProcessIndex : public testing::Test {
 protected:
  // As another program would, when the library is open already.
  std::shared_ptr<TProcFac> Reopen() {
    // Lets go of the old library first. The assignment alone would open the new one while the old
    // was still held.
    library_.reset();
    library_ = tree.Open();
    return library_ ? library_->Get()->GetProcFac() : nullptr;
  }

  const LibraryTree tree;
  const fs::path file = tree.root / "w/cmn" / kIndex.data();

 private:
  // Declared after the tree, so it is destroyed before the tree is.
  std::shared_ptr<TQorLibrary> library_;
};

ProcHeader PressHeader(std::string name) {
  ProcHeader header;
  header.name = std::move(name);
  header.type = "print";
  header.inks = {{"Cyan", "process"}, {"Black", "process"}};
  header.full = 200;
  return header;
}

// Ties references for comparison, so the header must live as long as the result is used. A header
// field missing here and in Numbers is not compared by the round trip test.
auto Texts(const ProcHeader& h) {
  return std::tie(h.name, h.guiName, h.type, h.subtype, h.proofer, h.inklimit, h.eplname, h.meascondition,
                  h.date, h.illum, h.substrate, h.screen, h.inktype, h.orlendid);
}

auto Numbers(const ProcHeader& h) {
  return std::tie(h.saturatedInks, h.kInk, h.white, h.full, h.spectrum, h.extref, h.ucpr, h.version,
                  h.isProof, h.isComplete, h.isEdited, h.isSpectral, h.isTable, h.supportsColourDatabase);
}

}  // namespace

TEST_F(ProcessIndex, KeepsEveryHeaderValueOverARestart) {
  ProcHeader full;
  // The texts are full of characters that have a meaning in the file or in its escapes: brackets,
  // equals signs, semicolons, tildes, quotes, line breaks and outer blanks.
  full.guiName = "Die Größe {90%} ~20";
  full.type = "print";
  full.subtype = "mc";
  full.proofer = "proofer: [x] = 3";
  full.inklimit = "300 %";
  full.eplname = " blanks around ";
  full.meascondition = "M1; \"dry\"\\";
  full.date = "2025-12-22 18:49:03";
  full.illum = "CIE Illuminant D50";
  full.substrate = "[proc_other]";
  full.screen = "60 l/cm\nround";
  full.inktype = "öl";
  full.orlendid = "id = 7";
  // Inks without a name, a book or both must keep their places, because kInk and saturatedInks
  // refer to inks by number.
  full.inks = {{"cyan", "process"}, {"", ""}, {"pms [1]; = ü\r", "My Book"}, {"", "Only a book"}};
  full.saturatedInks = {2, 0};
  full.kInk = 3;
  full.white = 0.1;
  full.full = 1e300;
  // Compared exactly later on, so the file must hold enough digits to give back the same double
  // for 0.1 and 1/3.
  full.spectrum = {0.1, 1.0 / 3, -2e-7};
  full.extref = 2;
  full.ucpr = -5;
  full.version = 26200;
  full.isProof = full.isEdited = full.isSpectral = full.isTable = full.supportsColourDatabase = true;

  // Some of these resemble the index's own syntax, such as a bracketed name, a section prefix or a
  // lone blank.
  const char* const names[] = {"a b", "x;y=z", "[x]", "täglich ~41", "Global", "proc_", " ", "a\nb"};
  auto factory = Reopen();
  ASSERT_TRUE(factory);
  for (const char* const name : names) {
    full.name = name;
    ASSERT_EQ(factory->AddProc(full), 0) << name;
  }
  ASSERT_EQ(factory->Flush(), 0);

  // From here on the values come from a newly opened library, not from the factory that was given
  // them.
  factory = Reopen();
  for (const char* const name : names) {
    full.name = name;
    const auto proc = factory->FindProc(name);
    ASSERT_TRUE(proc) << name;
    EXPECT_EQ(Texts(proc->GetHeader()), Texts(full)) << name;
    EXPECT_EQ(Numbers(proc->GetHeader()), Numbers(full)) << name;
    EXPECT_EQ(proc->GetHeader().inks, full.inks) << name;
  }
  // The type is matched without regard to case, and the names come in the order they were added.
  const auto listed = factory->ScanProcesses({.type = "PRINT"});
  EXPECT_EQ(std::vector<std::string>(std::begin(names), std::end(names)), listed);
}

TEST_F(ProcessIndex, ReadsEntriesThatTellLittle) {
  // In names ~20 is a blank, so press~201 is "press 1". The entries mix both kinds of line ends,
  // one has an unknown key, and the last line has no end.
  SaveFile(tree.root / "r/cmn" / kIndex.data(),
           "[proc_press~201]\r\ntype=print\r\nsubtype=xyzdevproc\r\nnrinks=4\r\nkink=3\r\ninkn0=Cyan\r\n"
           "[proc_screen]\nfuture=1\ntype=mon\n[proc_old]\nnrinks=1\n[proc_many]\ntype=print\nnrinks=65\n"
           "[proc_chart]\ntype=print\nsubtype=mc\ncompl=0");
  const auto factory = Reopen();
  // "many" is of type print as well but is not listed: 65 inks are too many.
  EXPECT_EQ(factory->ScanProcesses({.type = "print"}), (std::vector<std::string>{"press 1", "chart"}));
  struct {
    const char* name;
    int inks, black;
    double white, full;
    // What an entry leaves out depends on its type: print gets white 0 and full 200, mon gets 255
    // and 0. Without a kink there is no black ink, -1, and without compl a process is complete.
    // The subtype mc makes the chart spectral.
    bool isComplete, isSpectral;
  } cases[] = {{"Press 1", 4, 3, 0, 200, true, false},
               {"screen", 0, -1, 255, 0, true, false},
               {"chart", 0, -1, 0, 200, false, true}};
  for (const auto& [name, inks, black, white, full, isComplete, isSpectral] : cases) {
    const auto proc = factory->MakeProc(name);
    ASSERT_TRUE(proc) << name;
    const ProcHeader& header = proc->GetHeader();
    EXPECT_EQ(std::tuple(proc->GetNrInks(), header.kInk, header.white, header.full, header.isComplete,
                         header.isSpectral),
              std::tuple(inks, black, white, full, isComplete, isSpectral))
        << name;
  }
}

TEST_F(ProcessIndex, IsNotWrittenOverWhenItLostItsEnd) {
  auto factory = Reopen();
  for (const char* const name : {"one", "two"}) factory->AddProc(PressHeader(name));
  ASSERT_EQ(factory->Flush(), 0);
  const std::string whole = ReadFile(file).value();

  // Cuts the file at every 23rd byte, starting right behind "last=", so that the key itself
  // remains in each rest.
  for (std::size_t size = whole.find("last=") + 5; size < whole.size() - 1; size += 23) {
    const std::string rest = whole.substr(0, size);
    SaveFile(file, rest);
    factory = Reopen();
    // An entry counts as whole once the next one begins; before that "one" may have lost lines and
    // is not offered.
    ASSERT_EQ(factory->FindProc("one") != nullptr, rest.find("[proc_two]") != rest.npos) << size;
    factory->AddProc(PressHeader("three"));
    // Writing now would put an index without the lost entries in place of the rest, so Flush must
    // refuse and leave the bytes alone.
    EXPECT_EQ(factory->Flush(), -1) << size;
    EXPECT_EQ(ReadFile(file), rest) << size;
  }

  std::string withZeros = whole;
  // Overwrites 20 bytes with as many zeros, so the length stays the same and cannot give the
  // damage away.
  withZeros.replace(whole.find("[proc_two]"), 20, 20, '\0');
  const struct {
    std::string bytes;
    bool isSound;
  } cases[] = {
      {"", false}, {std::string(4, '\0'), false}, {withZeros, false}, {"[proc_one]\ntype=print", true}};
  for (const auto& [bytes, isSound] : cases) {
    SaveFile(file, bytes);
    // Clears the log, so that the messages looked at below come from this opening.
    TakeMessages();
    factory = Reopen();
    EXPECT_EQ(std::ranges::any_of(TakeMessages(),
                                  [&](const LoggedMessage& message) {
                                    return message.text.find(file.string() + " is damaged") !=
                                           std::string::npos;
                                  }),
              !isSound)
        << bytes;
    factory->AddProc(PressHeader("three"));
    EXPECT_EQ(factory->Flush(), isSound ? 0 : -1) << bytes;
    EXPECT_EQ(ReadFile(file) == bytes, !isSound) << bytes;
  }
}

namespace {

// Opens the library and adds processes, telling of each one that is stored.
pid_t AddInAnotherProgram(const LibraryTree& tree, const std::string& prefix, int count, int finished) {
  // The parent gets the child's number and returns at once. The child opens the library for itself
  // and leaves through _exit, which runs no destructors or exit handlers, so its copies of the
  // test's objects, the tree among them, are not cleaned up a second time.
  const pid_t child = fork();
  if (child != 0) return child;
  const auto library = tree.Open();
  const auto factory = library->Get()->GetProcFac();
  for (int i = 0; i < count; ++i) {
    const std::string name = prefix + std::to_string(i);
    if (factory->AddProc(PressHeader(name)) != 0 || factory->Flush() != 0) _exit(1);
    // Told after Flush succeeded, so a name in the pipe is a promise that the process is stored.
    // Such short writes to a pipe are atomic, so lines of different programs do not mix.
    if (write(finished, (name + "\n").data(), name.size() + 1) < 0) _exit(2);
  }
  _exit(0);
}

}  // namespace

TEST_F(ProcessIndex, KeepsWhatSeveralProgramsAddAtOnce) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  // The endless one has far more to add than it can finish, so that it is still at work when it is
  // killed.
  constexpr int kAll = 10, kEndless = 1'000'000;
  const pid_t first = AddInAnotherProgram(tree, "first ", kAll, ends[1]),
              second = AddInAnotherProgram(tree, "second ", kAll, ends[1]),
              killed = AddInAnotherProgram(tree, "killed ", kEndless, ends[1]);
  // As long as the parent held a writing end itself, the reading loop below would never see the
  // end of the pipe.
  close(ends[1]);

  TakeMessages();
  std::size_t seen = 0;
  int running = 2;
  while (running > 0) {
    int status = 0;
    for (const pid_t child : {first, second})
      if (waitpid(child, &status, WNOHANG) == child) {
        EXPECT_EQ(status, 0);
        --running;
      }
    // Opens the index while the others write. The number of processes may grow but not shrink, or
    // a reader has seen half a file or an entry was lost.
    const std::size_t now = Reopen()->ScanProcesses({.type = "print"}).size();
    EXPECT_GE(now, seen);
    seen = now;
  }
  // This signal cannot be caught, so the program may stop at any point, even in the middle of
  // writing.
  kill(killed, SIGKILL);
  waitpid(killed, nullptr, 0);

  const auto listed = Reopen()->ScanProcesses();
  std::string finished, more(4096, '\0');
  for (ssize_t size = 0; (size = read(ends[0], more.data(), more.size())) > 0;)
    finished.append(more, 0, size);
  close(ends[0]);
  int count = 0;
  std::istringstream lines(finished);
  for (std::string name; std::getline(lines, name); ++count)
    EXPECT_EQ(std::ranges::count(listed, name), 1) << name;
  // The two that finish tell of 10 each; the killed one adds an unknown number.
  EXPECT_GE(count, 2 * kAll);
  for (const auto& message : TakeMessages()) EXPECT_NE(message.kind, LoggedMessage::error) << message.text;
}
