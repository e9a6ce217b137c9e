#include <gtest/gtest.h>

#include <sstream>
#include <thread>

#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/streams/field_stream.h"
#include "process/tprocempty.h"

namespace {

// Holds one text beside its header, which it reads from a file of its own.
class Note : public TProcEmpty {
 public:
  using TProcEmpty::TProcEmpty;
  explicit Note(const Note& source) : TProcEmpty(source), text_(source.text_) {
    if (source.IsLoaded()) SetLoaded();
  }

  bool IsEmptyProc() const override { return false; }
  std::optional<std::string_view> GetFileExtension() const override { return "note"; }
  std::shared_ptr<TProc> Clone() override { return std::make_shared<Note>(*this); }

  std::ostream& ForBinaryStream(std::ostream& out, StreamFor purpose) override {
    if (Load() != 0) return BadOutputOn(out);
    return WriteSection(out, purpose, kSection, [&](std::ostream& data) { WriteString(data, text_); });
  }
  std::istream& FromBinaryStream(std::istream& in, const Progress& progress) override {
    return ReadSection(in, progress, kSection, [&](std::istream& data) { ReadString(data, text_); });
  }

  void SetText(std::string_view text) {
    text_ = text;
    SetLoaded();
    Touch();
  }
  const std::string& GetText() {
    Load();
    return text_;
  }

  std::atomic<int> timesLoaded = 0;

 protected:
  int DoLoad() override {
    ++timesLoaded;
    std::istringstream in(ReadFile(GetFilePath("w")).value_or(""));
    return FromBinaryStream(in, {}) ? 0 : -1;
  }
  void FreeLoadedData() override {
    text_.clear();
    TProc::FreeLoadedData();
  }

 private:
  static constexpr Section kSection{"note", "text", "@ENDNOTEFIELD"};
  std::string text_;
};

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
    header.inks = {{"Cyan", "process"}, {"Black", "process"}};
    return header;
  }

  // Answers its hash.
  std::string PutFile(std::string_view text) {
    Note note(library, Header());
    note.SetText(text);
    EXPECT_EQ(library->MakeProduct("cmn", TLibrary::Areas::both), 0);
    EXPECT_EQ(note.Export(note.GetFilePath("w"), {}), 0);
    return HashOf(note);
  }

  TemporaryFolder folder;
  std::shared_ptr<TLibrary> library = std::make_shared<TLibrary>(folder.Path(), "");
};

}  // namespace

TEST_F(ProcessFiles, AreReadOnceForAllThreads) {
  const std::string hash = PutFile("hello");
  Note note(library, Header());
  std::vector<std::thread> threads;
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
  other.inks.pop_back();
  Note note(library, other);
  EXPECT_EQ(note.Load(), -1);
  EXPECT_EQ(note.GetNrInks(), 1);
}

TEST_F(ProcessFiles, KindsReadOnlyWholeStreamsOfTheirOwn) {
  Note written(library, Header());
  written.SetText("hello ] @ENDNOTEFIELD ");
  std::ostringstream out;
  written.WriteToStream(out);
  const std::string whole = out.str();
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

  written.SetSubType("mc");
  std::stringstream stream;
  written.WriteToStream(stream);
  Note read(library);
  EXPECT_FALSE(read.FromBinaryStream(stream, {}));
  EXPECT_EQ(read.GetErrorCode(), 2);
}

TEST_F(ProcessFiles, WithoutDataNothingIsWritten) {
  Note note(library, Header());
  const fs::path file = folder.Path() / "x.note";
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
  const TProc::ProcessList streams{{"b", {'\0', ']'}}, {"a ", {}}};
  std::stringstream plain, full;
  EXPECT_EQ(note.Export(plain, {}), 0);
  EXPECT_EQ(note.Export(full, streams), 0);
  EXPECT_EQ(full.str(), plain.str() + std::string("[2 a 0 1 b2 \0]]", 15));

  Note read(library);
  read.FromBinaryStream(full, {});
  EXPECT_EQ(ReadProcessList(full), streams);
  read.FromBinaryStream(plain, {});
  EXPECT_TRUE(ReadProcessList(plain).empty());

  std::istringstream twice("[1 a1 x1 a1 y1 b1 z1 c9 "), none(" x");
  EXPECT_EQ(ReadProcessList(twice), (TProc::ProcessList{{"a", {'x'}}, {"b", {'z'}}}));
  EXPECT_TRUE(ReadProcessList(none).empty());
  EXPECT_TRUE(none.good());
}

TEST_F(ProcessFiles, CopiesAreLooseAndPlain) {
  ProcHeader header = Header();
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
