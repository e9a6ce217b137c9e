/*
 * Checks how processes pass between memory and disk: writing to streams and reading back, loading
 * on first use, hashing content, and saving into the list of a library. Small subclasses of
 * TProcEmpty carry one text as their data, so that what comes back can be compared with what was
 * put in. The first fixture has a library over a folder tree of its own and works with streams and
 * file paths directly. The second also loads and unloads that library around each test, since
 * saving and finding by name go through its list. To see what really reached the disk, tests
 * unload and load the library again.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>
#include <thread>

#include "cloud/cloud_metadata.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/streams/field_stream.h"
#include "process/tproc_iccdev.h"
#include "process/tprocempty.h"
#include "process/tprocfac.h"
#include "support/library_tree.h"
#include "support/press_profile.h"

namespace {

// Holds one text beside its header, which it reads from a file of its own.
class Note : public TProcEmpty {
 public:
  using TProcEmpty::TProcEmpty;
  // The atomic counter cannot be copied, so the implicit copy constructor would be deleted; a copy
  // counts from 0 again. The loaded state travels with the text.
  explicit Note(const Note& source) : TProcEmpty(source), text_(source.text_) {
    if (source.IsLoaded()) SetLoaded();
  }

  bool IsEmptyProc() const override { return false; }
  std::optional<std::string_view> GetFileExtension() const override { return "note"; }
  std::shared_ptr<TProc> Clone() override { return std::make_shared<Note>(*this); }

  // Loads first, so that a process known only by its header writes its real text. A failed load
  // becomes a failed stream and not a section with an empty text.
  std::ostream& ForBinaryStream(std::ostream& out, StreamFor purpose) override {
    if (Load() != 0) return BadOutputOn(out);
    return WriteSection(out, purpose, kSection, [&](std::ostream& data) { WriteString(data, text_); });
  }
  // DoLoad reads files through here too, so files and streams share one format.
  std::istream& FromBinaryStream(std::istream& in, const Progress& progress) override {
    return ReadSection(in, progress, kSection, [&](std::istream& data) { ReadString(data, text_); });
  }

  // Counts as loading: without SetLoaded the next GetText would go to the file and lose the new
  // text.
  void SetText(std::string_view text) {
    text_ = text;
    SetLoaded();
    Touch();
  }
  // The result of the load is dropped here; a caller that must know of a failure has to ask Load
  // itself.
  const std::string& GetText() {
    Load();
    return text_;
  }

  // Counts the calls of DoLoad, failed ones included. Atomic because tests share a note between
  // threads.
  std::atomic<int> timesLoaded = 0;

 protected:
  // A file that cannot be read becomes an empty stream, on which FromBinaryStream fails, so it
  // ends in -1 just like a damaged file.
  int DoLoad() override {
    ++timesLoaded;
    std::istringstream in(ReadFile(GetFilePath("w")).value_or(""));
    return FromBinaryStream(in, {}) ? 0 : -1;
  }
  // With the text cleared, a test that sees it after an unload knows that it was read again.
  void FreeLoadedData() override {
    text_.clear();
    TProc::FreeLoadedData();
  }

 private:
  static constexpr Section kSection{"note", "text", "@ENDNOTEFIELD"};
  std::string text_;
};

// Has the data and format of Note under another extension, so that saving one over the other
// changes the name of the file.
class Slip : public Note {
 public:
  using Note::Note;
  std::optional<std::string_view> GetFileExtension() const override { return "slip"; }
};

// Puts out some bytes before it fails, which would expose a save that writes straight over the old
// file.
class Unwritable : public Note {
 public:
  using Note::Note;
  std::ostream& ForBinaryStream(std::ostream& out, StreamFor) override { return BadOutputOn(out << "begun"); }
};

// On failure GetContentHash answers a message in place of the hash. An empty text replaces it, so
// that it cannot pass for a hash.
std::string HashOf(TProc& proc) {
  bool failed = true;
  const std::string hash = proc.GetContentHash(failed);
  return failed ? "" : hash;
}

class ProcessFiles : public testing::Test {
 protected:
  ProcHeader Header() {
    ProcHeader header;
    header.name = "Press 1";
    header.type = "print";
    header.subtype = "note";
    header.inks = {{"Cyan", "process"}, {"Black", "process"}};
    return header;
  }

  // Answers its hash.
  std::string PutFile(std::string_view text) {
    Note note(library, Header());
    note.SetText(text);
    // The path is the one DoLoad reads, so another Note made from Header() finds this text without
    // any entry in the library's list.
    EXPECT_EQ(note.Export(note.GetFilePath("w"), {}), 0);
    return HashOf(note);
  }

  // Declared before the library and so destroyed after it: the folder outlasts the fixture's hold
  // on the library.
  const LibraryTree tree;
  const std::shared_ptr<TLibrary> library = std::make_shared<TLibrary>(tree.root, "");
};

class SavedProcesses : public ProcessFiles {
 protected:
  void SetUp() override { library->Load(); }
  // Runs before the members of the fixture are destroyed, so the folder still exists while the
  // library unloads.
  void TearDown() override { library->Unload(); }

  std::shared_ptr<Note> Write(std::string_view text) {
    auto note = std::make_shared<Note>(library, Header());
    note->SetText(text);
    return note;
  }
  // A file that does not exist reads as empty, which is how tests see that one is gone.
  std::string FileOf(const char* file) { return ReadFile(tree.root / file).value_or(""); }
  // As another program sees it.
  std::shared_ptr<TProc> Reopened(std::string_view name) {
    // Reading the list anew makes the answer come from disk and not from the object that was
    // saved.
    library->Unload();
    library->Load();
    return library->GetProcFac()->FindProc(name);
  }
};

}  // namespace

TEST_F(ProcessFiles, AreReadOnceForAllThreads) {
  const std::string hash = PutFile("hello");
  Note note(library, Header());
  std::vector<std::thread> threads;
  // All eight threads need the same unloaded note at once. One has to load it while the others
  // wait; otherwise the counter would pass 1 or a thread would see an empty text.
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&] {
      EXPECT_EQ(note.GetInkInfo().at(1), TQor::InkInfo("process", "Black"));
      EXPECT_EQ(note.GetText(), "hello");
      EXPECT_EQ(HashOf(note), hash);
    });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(note.timesLoaded, 1);
}

TEST_F(ProcessFiles, OfOtherInksAreNotLoaded) {
  PutFile("hello");
  ProcHeader other = Header();
  // The file has two inks and this header one. The load is refused, and the header keeps its own
  // count.
  other.inks.pop_back();
  Note note(library, other);
  EXPECT_EQ(note.Load(), -1);
  EXPECT_EQ(note.GetNrInks(), 1);
}

TEST_F(ProcessFiles, KindsReadOnlyWholeStreamsOfTheirOwn) {
  Note written(library, Header());
  // The text holds a bracket and the end mark itself, so a reader that searched for the mark would
  // stop too early.
  written.SetText("hello ] @ENDNOTEFIELD ");
  std::ostringstream out;
  written.WriteToStream(out);
  const std::string whole = out.str();
  // Tries each beginning of the stream, from nothing to the whole; just the last may succeed. A
  // cut may show in the stream or in the error code, so both are asked.
  for (std::size_t size = 0; size <= whole.size(); ++size) {
    Note read(library);
    std::istringstream in(whole.substr(0, size));
    std::vector<int> percents;
    read.FromBinaryStream(in, [&](int percent) { percents.push_back(percent); });
    EXPECT_EQ(in && read.GetErrorCode() == 0, size == whole.size()) << size;
    if (size < whole.size()) continue;
    EXPECT_EQ(read.GetText(), written.GetText());
    EXPECT_EQ(read.GetSubType(), "note");
    EXPECT_EQ(percents.back(), 100);
  }

  // The data is still that of a note. The subtype alone makes the stream one of another kind.
  written.SetSubType("mc");
  std::stringstream stream;
  written.WriteToStream(stream);
  Note read(library);
  EXPECT_FALSE(read.FromBinaryStream(stream, {}));
  EXPECT_EQ(read.GetErrorCode(), 2);
}

TEST_F(ProcessFiles, WithoutDataNothingIsWritten) {
  // It has neither a text that was set nor a file at its path, so the load inside ForBinaryStream
  // fails.
  Note note(library, Header());
  const fs::path file = tree.folder.Path() / "x.note";
  // The older content shows whether a failed export has already emptied or replaced its target.
  ASSERT_TRUE(SaveFile(file, "before"));
  EXPECT_EQ(note.Export(file, {}), -1);
  EXPECT_EQ(ReadFile(file), "before");
  bool failed = false;
  EXPECT_EQ(note.GetContentHash(failed), "error writing data to stream");
  EXPECT_TRUE(failed);
}

TEST_F(ProcessFiles, HashTellsContentAndNotNames) {
  const auto change = [&](auto&& set) {
    Note note(library, Header());
    note.SetText("hello");
    // Hashing before the change as well would expose a hash that is kept and not renewed.
    HashOf(note);
    set(note);
    return HashOf(note);
  };
  const std::string hash = change([](Note&) {});
  EXPECT_EQ(hash.size(), 32u);
  EXPECT_EQ(hash, change([](Note& note) {
              note.SetName("Other");
              note.SetProposedName("Other");
              note.SetGuiName("Other");
              note.SetDate("today");
              note.SetOrlendId("7");
              note.IncrExtRef();
            }));
  EXPECT_NE(hash, change([](Note& note) { note.SetScreen("60"); }));
  EXPECT_NE(hash, change([](Note& note) { note.SetText("hullo"); }));
}

TEST_F(ProcessFiles, ExportsCarryOtherStreamsInOrderOfTheirNames) {
  Note note(library, Header());
  note.SetText("hello");
  // The second name ends in a space and its data is empty, while the first has a zero byte and a
  // bracket as data: all of them would confuse a reader that looks for separators.
  const TProc::ProcessList streams{{"b", {'\0', ']'}}, {"a ", {}}};
  std::stringstream plain, full;
  EXPECT_EQ(note.Export(plain, {}), 0);
  EXPECT_EQ(note.Export(full, streams), 0);
  // Each text is its length, a space and its bytes: 2 with "a ", 0 with nothing, 1 with b, 2 with
  // the zero byte and a bracket. The last bracket closes the list. The length 15 is given because
  // the literal would otherwise end at the zero byte.
  EXPECT_EQ(full.str(), plain.str() + std::string("[2 a 0 1 b2 \0]]", 15));

  Note read(library);
  // Reading a process must stop right behind its own data, as the list follows in the same stream.
  read.FromBinaryStream(full, {});
  EXPECT_EQ(ReadProcessList(full), streams);
  read.FromBinaryStream(plain, {});
  EXPECT_TRUE(ReadProcessList(plain).empty());

  // The name a comes twice and keeps its first value, x. The name c announces nine bytes that do
  // not follow, so it is dropped while the pairs before it stay.
  std::istringstream twice("[1 a1 x1 a1 y1 b1 z1 c9 "), none(" x");
  EXPECT_EQ(ReadProcessList(twice), (TProc::ProcessList{{"a", {'x'}}, {"b", {'z'}}}));
  EXPECT_TRUE(ReadProcessList(none).empty());
  // A stream without an opening bracket has no list, which is no error.
  EXPECT_TRUE(none.good());
}

TEST_F(ProcessFiles, CopiesAreLooseAndPlain) {
  ProcHeader header = Header();
  // Set so that the copy has something to lose: it is in no list yet, whatever its source is.
  header.isInDatabase = true;
  header.supportsColourDatabase = true;
  const auto note = std::make_shared<Note>(library, header);
  note->SetText("hello");
  const auto copy = std::static_pointer_cast<Note>(note->Copy("Press 2"));
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->GetName(), "Press 2");
  EXPECT_FALSE(copy->IsDatabaseProc());
  EXPECT_FALSE(copy->GetHeader().supportsColourDatabase);
  EXPECT_EQ(copy->GetText(), "hello");
}

TEST_F(SavedProcesses, AreListedWithTheirHeader) {
  std::vector<int> percents;
  const auto note = Write("hello");
  EXPECT_EQ(note->Save("Press 1", false, [&](int percent) { percents.push_back(percent); }), 0);
  // The reports end at 60, so a caller cannot wait for 100 to know that the save is done.
  EXPECT_EQ(percents, (std::vector{20, 40, 60}));
  EXPECT_TRUE(note->IsDatabaseProc());
  EXPECT_FALSE(note->IsModified());
  // The search ignores case and answers the saved object itself, not a copy.
  EXPECT_EQ(library->GetProcFac()->FindProc("press 1"), note);
  // This is the file of the list, not the one that holds the text.
  EXPECT_EQ(note->GetHeader().sourcePath, tree.root / "w/cmn/zelqor_proc.res");
  EXPECT_GT(note->GetFileTime(), 0);

  const auto listed = Reopened("Press 1");
  ASSERT_TRUE(listed);
  EXPECT_EQ(listed->GetSubType(), "note");
  EXPECT_EQ(listed->GetHeader().inks.at(0).name, "Cyan");
}

TEST_F(SavedProcesses, ReplaceOthersOnlyWhenTold) {
  // The space is written as a tilde and its code 20, so "Press 1" becomes Press~201.
  const char* const file = "w/cmn/Press~201.note";
  const auto first = Write("first");
  ASSERT_EQ(first->Save("Press 1", false), 0);
  const std::string before = FileOf(file);
  // Without leave to replace, even saving a process over itself is refused.
  EXPECT_EQ(first->Save("Press 1", false), -1);
  EXPECT_EQ(Write("second")->Save("Press 1", false), -1);
  EXPECT_EQ(FileOf(file), before);
  EXPECT_EQ(Write("second")->Save("Press 1", true), 0);
  EXPECT_NE(FileOf(file), before);
}

TEST_F(SavedProcesses, AreUnloadedWhenNobodyElseUsesThem) {
  const auto note = Write("hello");
  ASSERT_EQ(note->Save("Press 1", false), 0);
  auto user = note;
  // In the first round user still shares the note, so Unload keeps the text and the count stays 0.
  // Once user is reset, the second Unload frees it and GetText has to read the file, which makes
  // 1.
  for (const int loaded : {0, 1}) {
    note->Unload();
    EXPECT_EQ(note->GetText(), "hello");
    EXPECT_EQ(note->timesLoaded, loaded);
    user.reset();
  }
}

TEST_F(SavedProcesses, LeaveNothingOfAnotherKind) {
  const auto note = Write("hello");
  ASSERT_EQ(note->Save("Press 1", false), 0);
  note->Unload();
  const auto slip = std::make_shared<Slip>(library, Header());
  slip->SetText("hello");
  EXPECT_EQ(slip->Save("Press 1", true), 0);
  // The two kinds differ in their extension, so the new file does not overwrite the old one, which
  // has to be removed.
  EXPECT_TRUE(FileOf("w/cmn/Press~201.note").empty());
  EXPECT_FALSE(FileOf("w/cmn/Press~201.slip").empty());
  EXPECT_EQ(library->GetProcFac()->FindProc("Press 1"), slip);
  // The note was unloaded and its file is gone by now, so its text must have been read back before
  // the removal. Whoever still holds a replaced process can go on using it.
  EXPECT_EQ(note->GetText(), "hello");
}

TEST_F(SavedProcesses, OfARepositoryTakeThePlaceOfLocalOnes) {
  ASSERT_EQ(Write("mine")->Save("Press 1", false), 0);
  TQor::TCloudColorObjectMetaData record;
  record.nodeId = "node";
  const auto shared = Write("theirs");
  shared->SetCloudInfo(std::make_shared<const TQor::TCloudColorObjectMetaData>(record));
  EXPECT_EQ(shared->Save("Press 1", true), 0);
  // The new process carries cloud data and has no file at the local path, so an empty answer means
  // that the local one was removed.
  EXPECT_TRUE(FileOf("w/cmn/Press~201.note").empty());
  const auto listed = Reopened("Press 1");
  ASSERT_TRUE(listed);
  EXPECT_TRUE(listed->IsCloudCache());
}

TEST_F(SavedProcesses, KeepTheirFileWhenTheNewOneFails) {
  const auto note = Write("first");
  ASSERT_EQ(note->Save("Press 1", false), 0);
  const std::string before = FileOf("w/cmn/Press~201.note");
  EXPECT_EQ(std::make_shared<Unwritable>(library, Header())->Save("Press 1", true), -1);
  EXPECT_EQ(FileOf("w/cmn/Press~201.note"), before);
  // Now the list is what fails. It is damaged while the library is loaded, so Save must notice it
  // in the file, and without an entry the old data has to stay.
  ASSERT_TRUE(SaveFile(tree.root / "w/cmn/zelqor_proc.res", "damaged"));
  EXPECT_EQ(Write("second")->Save("Press 1", true), -1) << "it cannot be listed";
  EXPECT_EQ(FileOf("w/cmn/Press~201.note"), before);
  EXPECT_EQ(library->GetProcFac()->FindProc("Press 1"), note);
}

TEST_F(SavedProcesses, AreCopiedUnderAnotherName) {
  const auto note = Write("hello");
  ASSERT_EQ(note->Save("Press 1", false), 0);
  // A listed process saved under a second name stays as it is; a copy goes into the list.
  EXPECT_EQ(note->Save("Press 2", false), 0);
  EXPECT_EQ(note->Save("Press 2", false), -1);
  EXPECT_EQ(note->GetName(), "Press 1");
  const auto copy = std::static_pointer_cast<Note>(library->GetProcFac()->FindProc("Press 2"));
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->GetText(), "hello");
  EXPECT_TRUE(Reopened("Press 1"));
}

TEST_F(SavedProcesses, NeverHideThoseOfTheReadArea) {
  // Its content is no valid process and it appears after the library was loaded: its mere presence
  // blocks the name, even with leave to replace.
  ASSERT_TRUE(SaveFile(tree.root / "r/cmn/Press~201.note", "delivered"));
  EXPECT_EQ(Write("mine")->Save("Press 1", true), -1);
  EXPECT_TRUE(FileOf("w/cmn/Press~201.note").empty());
  // Replacing is allowed here, so these fail for the name itself: empty, lab, or 256 characters
  // long.
  for (const auto& name : {std::string(), std::string("lab"), std::string(256, 'x')})
    EXPECT_EQ(Write("mine")->Save(name, true), -1);
}

TEST_F(SavedProcesses, WithAProfileAreThatProfile) {
  const std::string profile = ScreenProfile();
  EXPECT_EQ(std::make_shared<TProcICCDev>(library, profile)->Save("My screen.icc", false), 0);
  // The file is the profile byte for byte, and the space in its name is kept as it is.
  EXPECT_EQ(FileOf("w/icc/My screen.icc"), profile);
  const auto listed = Reopened("my SCREEN.icc");
  ASSERT_TRUE(listed);
  EXPECT_EQ(listed->Load(), 0);
  // Saved from a process that was read back, so the bytes have to survive loading too.
  EXPECT_EQ(listed->Save("Copy.icc", false), 0);
  EXPECT_EQ(FileOf("w/icc/Copy.icc"), profile);
}

TEST_F(SavedProcesses, AnswerManyThreadsAtOnce) {
  ASSERT_EQ(std::make_shared<TProcICCDev>(library, ScreenProfile())->Save("Screen.icc", false), 0);
  const auto screen = Reopened("Screen.icc");
  // One place for each thread, so they write without a lock.
  std::array<std::string, 8> hashes;
  std::vector<std::thread> threads;
  for (std::string& hash : hashes)
    threads.emplace_back([&] {
      EXPECT_EQ(screen->GetInkInfo().size(), 3u);
      const auto* white = screen->GetWhiteInfo(nullptr, nullptr);
      EXPECT_TRUE(white && white->white[1] > 90);
      hash = HashOf(*screen);
    });
  for (auto& thread : threads) thread.join();
  // Eight failures would give eight equal empty texts, so the size is checked as well.
  EXPECT_EQ(hashes.front().size(), 32u);
  EXPECT_EQ(std::ranges::count(hashes, hashes.front()), 8);
}

TEST_F(SavedProcesses, WithoutDataAreOnlyListed) {
  const auto header = std::make_shared<TProcEmpty>(library, Header());
  EXPECT_EQ(header->Save("To be measured", false), 0);
  EXPECT_EQ(header->GetFileTime(), -1);
  EXPECT_TRUE(Reopened("To be measured"));
  // Needs no leave to replace, because the entry under this name has no data yet.
  EXPECT_EQ(Write("measured")->Save("To be measured", false), 0);
}
