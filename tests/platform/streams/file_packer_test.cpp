/*
 * Writes archives with FilePacker into a temporary folder and reads them back, checking order,
 * kind, names and bytes of the items as well as the error codes. A writer puts its file in place
 * only with Close, so the tests close it before a reader opens the same path. Readers take items
 * one after the other, and a wrong kind, a damaged item or a size beyond the limits shows in the
 * returned code. For archives that the writer itself would not make, Write builds them with
 * libarchive, or a finished file is cut or changed.
 */
#include "platform/streams/file_packer.h"

#include <archive.h>
#include <archive_entry.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>
#include <cstdio>
#include <numeric>

#include "platform/files/files.h"

namespace {

// The text that ReadUpTo looks for. Tests also store it as binary data, as a file name and as a
// file's content, where it must not end a record.
constexpr std::string_view kMarker = "@ENDRECORD";

// Members are initialised in the order they are declared: folder needs temporary, and archive
// needs folder. GoogleTest makes a new fixture for each test, so none meets the files of another.
class FilePackerTest : public testing::Test {
 protected:
  // The paths below the folder, in byte order.
  std::vector<std::string> Files(const fs::path& folder) const {
    std::vector<std::string> files;
    // Folders are listed like files, so "some/where/passwd" also brings "some" and "some/where".
    for (const auto& entry : fs::recursive_directory_iterator(folder))
      files.push_back(entry.path().lexically_relative(folder).string());
    // The iterator promises no order, while the tests compare with ElementsAre, which does.
    std::ranges::sort(files);
    return files;
  }

  TemporaryFolder temporary;
  const fs::path folder = temporary.Path();
  const fs::path archive = folder / "a.pack";
};

TEST_F(FilePackerTest, GivesBackEveryItemInOrder) {
  // The length is given because the text starts with a null byte, where a C string would end: 1 +
  // 10 for the marker + 3 + 1 = 15.
  const std::string bytes("\0@ENDRECORD[ ]\xff", 15), large(3'000'000, 'x');
  // A name with a slash, one with a blank and a letter outside ASCII, and one of 300 bytes, more
  // than the 100 of a tar header's name field. They go from buffer to buffer, so no file system
  // has to accept them.
  const std::vector<std::string> names = {"curve/cyan.dgc", "Schwärze 1.json", std::string(300, 'n')};
  ASSERT_TRUE(SaveFile(folder / "source", large));
  {
    FilePacker packer(archive, FilePacker::write, "Archive ver1.0: _tmp_");
    EXPECT_EQ(packer.WriteString(""), 0);
    EXPECT_EQ(packer.WriteBinaryData(bytes), 0);
    for (const auto& name : names) EXPECT_EQ(packer.AddFileAsBuffer({name, bytes}), 0);
    EXPECT_EQ(packer.AddFile(folder / "source", "large"), 0);
    // Until Close, nothing may stand at the final path, however much has been added.
    EXPECT_FALSE(fs::exists(archive));
    EXPECT_EQ(packer.Close(), 0);
  }

  FilePacker packer(archive, FilePacker::read);
  EXPECT_EQ(packer.GetError(), 0);
  EXPECT_EQ(packer.GetDescription(), "Archive ver1.0: _tmp_");
  std::string text;
  // Asking for the wrong kind does not use up the item: the ReadString that follows still gets it.
  EXPECT_EQ(packer.ReadBinaryData(text), FilePacker::otherItem);
  EXPECT_EQ(packer.ReadString(text), 0);
  EXPECT_EQ(text, "");
  EXPECT_EQ(packer.ReadBinaryData(text), 0);
  EXPECT_EQ(text, bytes);
  PackedFile file;
  for (const auto& name : names) {
    EXPECT_EQ(packer.UnpackFileAsBuffer(file), 0);
    EXPECT_EQ(file.name, name);
    EXPECT_EQ(file.bytes, bytes);
  }
  // A file added from disk comes back through the same call as one added from a buffer.
  EXPECT_EQ(packer.UnpackFileAsBuffer(file), 0);
  // Compared outside EXPECT_EQ, so that a failure does not print 3'000'000 characters.
  EXPECT_TRUE(file.bytes == large);
  // Reaching the end is an answer and no failure of the archive: Close still returns 0.
  EXPECT_EQ(packer.ReadString(text), FilePacker::noneLeft);
  EXPECT_EQ(packer.Close(), 0);
}

TEST_F(FilePackerTest, UnpacksOnlyIntoTheFolder) {
  // The stored name serves as the content, too, which tells afterwards which item a file came
  // from. Only the part behind the last slash is used, and a name is refused when that part is
  // ".." or has a backslash.
  struct {
    const char* stored;
    const char* unpacked;  // null: refused
  } cases[] = {{"curve/cyan.dgc", "cyan.dgc"},
               {"../../outside", "outside"},
               {"/etc/passwd", "passwd"},
               {"Grün", "Grün"},
               {"..", nullptr},
               {"a/..", nullptr},
               {"..\\outside", nullptr},

               {"cyan.dgc", "cyan.dgc"}};
  FilePacker writer(archive, FilePacker::write);
  for (const auto& file : cases) writer.AddFileAsBuffer({file.stored, file.stored});
  ASSERT_EQ(writer.Close(), 0);

  // Two levels below folder, so that "../../outside", taken literally, would land in folder itself
  // and show up in the list at the end.
  const fs::path inside = folder / "some" / "where";
  fs::create_directories(inside);
  FilePacker packer(archive, FilePacker::read);
  for (const auto& [stored, unpacked] : cases) {
    std::string name;
    // A refused item is passed over: the next call gets the one behind it. Otherwise the names
    // would no longer match the cases.
    EXPECT_EQ(packer.UnpackFile(inside, &name), unpacked ? FilePacker::done : FilePacker::unsafeName)
        << stored;
    if (unpacked) {
      // Read at once, as the last case writes "cyan.dgc" a second time and replaces what the first
      // one left.
      EXPECT_EQ(ReadFile(inside / unpacked), stored);
    }
    EXPECT_EQ(name, unpacked ? unpacked : "");
  }
  // Five of the eight items are unpacked but leave four files, as two share a name. In byte order
  // "G" comes before the small letters.
  EXPECT_THAT(Files(folder),
              testing::ElementsAre("a.pack", "some", "some/where", "some/where/Grün", "some/where/cyan.dgc",
                                   "some/where/outside", "some/where/passwd"));
}

TEST_F(FilePackerTest, SkipsRecordsUpToTheirEnd) {
  FilePacker writer(archive, FilePacker::write);
  writer.WriteString("profile");
  writer.WriteBinaryData(kMarker);
  writer.AddFileAsBuffer({std::string(kMarker), std::string(kMarker)});
  writer.WriteString(kMarker);
  writer.WriteString("2 @ENDRECORD");
  writer.WriteString("one,");
  writer.WriteString("two");
  writer.WriteString(kMarker);
  writer.WriteString("last");
  ASSERT_EQ(writer.Close(), 0);

  FilePacker packer(archive, FilePacker::read);
  std::string text;
  // Passes "profile", the binary item and the file, although both of these hold the marker, and
  // stops behind the first string that has it.
  EXPECT_EQ(packer.ReadUpTo(kMarker), 0);
  EXPECT_EQ(packer.ReadUpTo(kMarker, &text), 0);
  // The marker may stand at the end of a longer string. What precedes it belongs to the record.
  EXPECT_EQ(text, "2 ");
  EXPECT_EQ(packer.ReadUpTo(kMarker, &text), 0);
  // The strings of a record are joined with nothing in between.
  EXPECT_EQ(text, "one,two");
  // "last" is followed by no marker, so the search runs to the end of the archive.
  EXPECT_EQ(packer.ReadUpTo(kMarker), FilePacker::noneLeft);
}

TEST_F(FilePackerTest, TellsWhatIsNoArchiveAndWhatIsDamaged) {
  FilePacker writer(archive, FilePacker::write, "Archive");
  std::string noise;
  // Noise hardly compresses, so the archive stays about as long as the data and its middle lies
  // within the binary item. The fixed start value gives the same bytes in each run, and unsigned
  // arithmetic may overflow.
  for (unsigned i = 0, state = 1; i < 1'000'000; ++i)
    noise += static_cast<char>((state = state * 69069 + 1) >> 24);
  writer.WriteBinaryData(noise);
  ASSERT_EQ(writer.Close(), 0);
  const std::string whole = ReadFile(archive).value();

  SaveFile(folder / "text", "{\"type\":\"dgc\"}");
  SaveFile(folder / "empty", "");
  SaveFile(folder / "cut", whole.substr(0, whole.size() / 2));
  SaveFile(folder / "start", whole.substr(0, 20));
  std::string changed = whole;
  // Flips a single bit and keeps the length.
  changed[whole.size() / 2] ^= 1;
  SaveFile(folder / "changed", changed);
  // Content that is no archive and paths that cannot be read as a file get different codes. The
  // first 20 bytes of a real archive are too few to be taken for one.
  struct {
    fs::path file;
    int error;
  } cases[] = {{folder / "text", FilePacker::noArchive},  {folder / "empty", FilePacker::noArchive},
               {folder / "start", FilePacker::noArchive}, {folder / "missing", FilePacker::notOpened},
               {folder, FilePacker::notOpened},           {"", FilePacker::notOpened}};
  std::string text;
  for (const auto& [file, error] : cases) {
    FilePacker packer(file, FilePacker::read);
    EXPECT_EQ(packer.GetError(&text), error) << file;
    EXPECT_THAT(text, testing::HasSubstr(file.string()));
    // Reading after a failed start gives notOpened, even where GetError said noArchive.
    EXPECT_EQ(packer.ReadString(text), FilePacker::notOpened);
  }

  // Behind the cut nothing can be read, so the error stays. In the changed file the reader gets
  // past the damaged item and finds that it was the last.
  for (const auto& [file, next] :
       {std::pair("cut", FilePacker::damaged), {"changed", FilePacker::noneLeft}}) {
    FilePacker packer(folder / file, FilePacker::read);
    EXPECT_EQ(packer.GetError(), 0);
    EXPECT_EQ(packer.ReadBinaryData(text), FilePacker::damaged) << file;
    // A damaged item leaves none of its bytes in the text, nor what was there before.
    EXPECT_EQ(text, "");
    EXPECT_EQ(packer.ReadString(text), next) << file;
  }
}

// One entry for Write: told is the size its header shall claim, bytes is what really follows.
struct Entry {
  const char* path;
  std::size_t told;
  std::string bytes{};
};

// As another program might. The last entry may tell of more than it has.
void Write(const fs::path& file, const std::vector<Entry>& entries) {
  const Entry& last = entries.back();
  // A false size is patched into the finished file, which works only while the header is readable
  // there. Such an archive is therefore left without compression.
  const bool isWhole = last.told == last.bytes.size();
  std::unique_ptr<archive, decltype(&archive_write_free)> out(archive_write_new(), archive_write_free);
  archive_write_set_format_gnutar(out.get());
  if (isWhole) archive_write_add_filter_zstd(out.get());
  archive_write_open_filename(out.get(), file.c_str());
  for (const auto& [path, told, bytes] : entries) {
    const std::unique_ptr<archive_entry, decltype(&archive_entry_free)> entry(archive_entry_new(),
                                                                              archive_entry_free);
    archive_entry_set_pathname(entry.get(), path);
    archive_entry_set_filetype(entry.get(), AE_IFREG);
    // The real size, not the one told: libarchive fills an entry up with null bytes to the size
    // set here, which would make the claim true.
    archive_entry_set_size(entry.get(), static_cast<la_int64_t>(bytes.size()));
    archive_write_header(out.get(), entry.get());
    archive_write_data(out.get(), bytes.data(), bytes.size());
  }
  // Freeing the writer also closes it. Before that the file may be incomplete and must not be
  // read.
  out.reset();
  if (isWhole) return;
  // The layout of a tar header: 512 bytes, the size at 124 in 12 bytes, the checksum at 148 in 8
  // bytes.
  constexpr int kHeader = 512, kSize = 124, kSum = 148;
  std::string tar = ReadFile(file).value();
  // The name is the header's first field, so its place is the header's start. This needs a path
  // that does not occur in anything before the last entry.
  char* const header = &tar[tar.find(last.path)];
  // Eleven octal digits and a null: 1'000'001 becomes 00003641101.
  std::snprintf(header + kSize, 12, "%011zo", last.told);
  // The checksum is formed with its own field counted as eight blanks, so they must be there
  // before the sum is taken.
  std::fill_n(header + kSum, 8, ' ');
  // Six octal digits and a null take seven bytes. The eighth keeps its blank, as tar has it.
  std::snprintf(header + kSum, 8, "%06o", std::accumulate(header, header + kHeader, 0));
  ASSERT_TRUE(SaveFile(file, tar));
}

TEST_F(FilePackerTest, RefusesWhatIsTooLargeBeforeItIsUnpacked) {
  // The description has to come first, as the reader takes it while opening. One part passes, and
  // so do two, but the third, which would make 12'000'000 bytes, is refused.
  const Entry title{"description", 5, "Title"}, part{"data", 4'000'000, std::string(4'000'000, 'x')};
  const struct {
    std::vector<Entry> entries;
    int read;  // before it is refused
  } cases[] = {{{title, {"string", 1'000'001}}, 0},
               {{title, {"data", 2'000'000'000}}, 0},
               {{title, {"file/a", 2'000'000'000}}, 0},
               {{title, part, part, part}, 2}};
  std::string bytes;
  PackedFile file;
  for (const auto& [entries, read] : cases) {
    SCOPED_TRACE(entries[1].path);
    Write(archive, entries);
    FilePacker packer(archive, FilePacker::read);
    ASSERT_EQ(packer.GetError(), 0);
    for (int i = 0; i < read; ++i) EXPECT_EQ(packer.ReadBinaryData(bytes), 0);
    // The size is judged before the kind: a "data" entry that is too large gives tooLarge here and
    // not otherItem. The error then stays for whatever is called next.
    EXPECT_EQ(packer.ReadString(bytes), FilePacker::tooLarge);
    EXPECT_EQ(packer.ReadBinaryData(bytes), FilePacker::tooLarge);
    EXPECT_EQ(packer.UnpackFileAsBuffer(file), FilePacker::tooLarge);
    EXPECT_EQ(packer.ReadUpTo(kMarker), FilePacker::tooLarge);
    ExtraBlocks blocks;
    EXPECT_FALSE(ReadExtraBlocks(packer, blocks));
  }
  // The description is read on opening, so one that is too large means that there is no archive at
  // all.
  Write(archive, {{"description", 2'000'000'000}});
  EXPECT_EQ(FilePacker(archive, FilePacker::read).GetError(), FilePacker::noArchive);
}

TEST_F(FilePackerTest, ReadsBackWhatTakesHardlyAnyRoom) {
  // More than the 12'000'000 bytes refused above, and compressed to very little. What the writer
  // itself has made must be readable all the same.
  const std::string zeros(20'000'000, '\0');
  FilePacker writer(archive, FilePacker::write);
  writer.WriteBinaryData(zeros);
  writer.WriteString("last");
  ASSERT_EQ(writer.Close(), 0);
  FilePacker packer(archive, FilePacker::read);
  std::string bytes;
  EXPECT_EQ(packer.ReadBinaryData(bytes), 0);
  EXPECT_TRUE(bytes == zeros);
  EXPECT_EQ(packer.ReadString(bytes), 0);
  EXPECT_EQ(packer.ReadString(bytes), FilePacker::noneLeft);
}

TEST_F(FilePackerTest, RefusesEmptyItemsWithoutEndButTakesBackItsOwn) {
  constexpr int kMany = 30'000;
  std::string text;
  // Tells whether reading ended before kMany items, and with which error.
  const auto count = [&] {
    FilePacker packer(archive, FilePacker::read);
    int read = 0;
    while (packer.ReadString(text) == 0) ++read;
    return std::pair(read < kMany, packer.GetError());
  };
  // One description and kMany empty strings. Their sizes are true, so Write compresses the
  // archive.
  std::vector<Entry> entries(1 + kMany, {"string", 0});
  entries.front() = {"description", 0};
  Write(archive, entries);
  EXPECT_EQ(count(), std::pair(true, int(FilePacker::tooLarge)));

  FilePacker writer(archive, FilePacker::write);
  for (int i = 0; i < kMany; ++i) writer.WriteString("");
  ASSERT_EQ(writer.Close(), 0);
  // The same number of empty strings from FilePacker's own writer is read to the end.
  EXPECT_EQ(count(), std::pair(false, int(FilePacker::noneLeft)));
}

TEST_F(FilePackerTest, LeavesTheOldFileUntilAWholeArchiveIsClosed) {
  ASSERT_TRUE(SaveFile(archive, "old"));
  // The writer is destroyed at the end of this statement without Close, which discards its
  // archive.
  FilePacker(archive, FilePacker::write).WriteString("never closed");
  EXPECT_EQ(ReadFile(archive), "old");

  FilePacker packer(archive, FilePacker::write);
  std::string error;
  EXPECT_EQ(packer.AddFile(folder / "missing", "name"), FilePacker::notOpened);
  EXPECT_EQ(packer.GetError(&error), FilePacker::notOpened);
  EXPECT_THAT(error, testing::HasSubstr("missing"));
  // Nothing is left behind the last slash that could name a file.
  EXPECT_EQ(packer.AddFileAsBuffer({"folder/", "bytes"}), FilePacker::unsafeName);
  // Neither the missing file nor the refused name spoils the archive: it takes further items and
  // can be closed.
  EXPECT_EQ(packer.WriteString("still usable"), 0);
  EXPECT_EQ(packer.Close(), 0);
  EXPECT_EQ(packer.WriteString("closed"), FilePacker::notOpened);
  EXPECT_EQ(FilePacker(archive, FilePacker::read).GetError(), 0);
  EXPECT_EQ(FilePacker(folder / "missing" / "a", FilePacker::write).GetError(), FilePacker::notOpened);
  // Neither the writer that was not closed nor the one that could not open its path leaves a file
  // behind.
  EXPECT_THAT(Files(folder), testing::ElementsAre("a.pack"));
}

TEST_F(FilePackerTest, CarriesTheNamedBlocksOfHosts) {
  const ExtraBlocks blocks = {{"", {'x'}}, {"empty", {}}, {"one", {'1', '\0'}}, {"two", {'2'}}};
  FilePacker writer(archive, FilePacker::write);
  WriteExtraBlocks(writer, blocks);
  // A second set with a name that the first has, too. Reading gives the value of the first.
  WriteExtraBlocks(writer, {{"one", {'o', 't', 'h', 'e', 'r'}}});
  writer.WriteString("no block");
  ASSERT_EQ(writer.Close(), 0);

  FilePacker packer(archive, FilePacker::read);
  ExtraBlocks read = {{"before", {'b'}}};
  ReadExtraBlocks(packer, read);
  // Blocks without a name or without bytes do not come back, and "before", which was there
  // earlier, is gone.
  EXPECT_EQ(read, (ExtraBlocks{{"one", {'1', '\0'}}, {"two", {'2'}}}));
}

}  // namespace
