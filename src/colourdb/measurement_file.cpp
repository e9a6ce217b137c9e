/*
 * Handles measurement files, which hold a header of 1536 bytes, a record for the paper and then
 * one for each colour: 16 bytes with an index and three floats. The records are reached either in
 * content held in memory or through an open stream, and both ways share the parsing of header and
 * colour and the check of the version. On a stream, Open stops before the paper, ReadNext moves on
 * by one record and GoTo jumps to a colour. Writing in memory checks nothing, so the caller has to
 * know that the record is there.
 */
#include "colourdb/measurement_file.h"

#include <algorithm>
#include <utility>

#include "platform/files/paths.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/messages.h"
#include "platform/text/words.h"

namespace {

constexpr std::size_t kHeaderSize = 1536, kRecordSize = 16;
constexpr std::uint32_t kVersion = 3;

// What stands elsewhere before version 3, when names were short and books had none.
struct Layout {
  std::size_t inks, width, hasNoBlack, wedgeSteps;
};
// In version 3, four names of 31 bytes from 228 on end at 352, where the books start, and four of
// those end at 476. Before it, four names of 10 bytes end at 268.
constexpr Layout kOldLayout{228, 10, 268, 269}, kLayout{228, 31, 476, 477};
constexpr std::size_t kBooks = 352, kAt480 = 480;

// Numbers of four bytes: integers, and doubles as floats.
template <class T>
using Stored = std::conditional_t<std::is_same_v<T, double>, float, T>;

class Reader {
 public:
  explicit Reader(std::string_view header) : header_(header) {}

  template <RawNumber T>
  void operator()(std::size_t at, T& value) const {
    value = LoadRaw<Stored<T>>(&header_[at]);
  }
  template <class T>
  void operator()(std::size_t at, std::array<T, 4>& values) const {
    // The numbers stand 4 bytes apart in the file, even where T is a double; the exchange passes
    // the present offset and moves on.
    for (T& value : values) (*this)(std::exchange(at, at + 4), value);
  }
  void operator()(std::size_t at, std::string& text, std::size_t width) const {
    // Text ends at its first zero byte. Without one, find gives npos and the whole width is taken.
    const std::string_view field = header_.substr(at, width);
    text = ToUtf8(field.substr(0, field.find('\0')));
  }
  void operator()(std::size_t at, std::array<std::string, 4>& texts, std::size_t width) const {
    for (std::string& text : texts) (*this)(std::exchange(at, at + width), text, width);
  }

 private:
  std::string_view header_;
};

SFM_PROC_ID ParseHeader(std::string_view bytes) {
  SFM_PROC_ID header;
  const Reader read(bytes);
  read(0, header.overprintOffset);
  read(4, header.at4);
  read(8, header.blackWedgeOffset);
  read(12, header.version);
  read(16, header.inkCount);
  read(20, header.at20);
  read(24, header.low);
  read(28, header.high);
  read(32, header.first);
  read(48, header.last);
  read(64, header.steps);
  read(80, header.order);
  read(96, header.hasNoGrid);
  read(100, header.name, 64);
  read(164, header.date, 32);
  read(196, header.illuminant, 32);
  read(478, header.forcesGrid);
  read(479, header.at479);
  read(496, header.at496);
  // The version decides where the remaining fields stand, so it must have been read by now.
  const bool isOld = header.version < kVersion;
  const Layout& layout = isOld ? kOldLayout : kLayout;
  read(layout.inks, header.inks, layout.width);
  read(layout.hasNoBlack, header.hasNoBlack);
  read(layout.wedgeSteps, header.wedgeSteps);
  // This has to follow the read above, as it replaces what that found.
  if (header.version == 1) header.wedgeSteps = 21;
  if (!isOld) {
    read(kBooks, header.books, layout.width);
    read(kAt480, header.at480);
  }
  // The first name alone is tested: when it is empty, all four are replaced.
  if (header.inks[0].empty()) header.inks = {"C", "M", "Y", "K"};
  if (header.books[0].empty()) header.books.fill("process");
  return header;
}

bool IsSupported(const SFM_PROC_ID& header) { return header.version >= 1 && header.version <= kVersion; }

// Records carry their index, where the paper and the first colour both have 0.
std::int64_t OffsetOf(int index) {
  // The paper, -1, is at 1552 - 16 = 1536, right behind the header, and colour 0 is at 1552. With
  // 64 bits, a large index cannot overflow an int.
  return static_cast<std::int64_t>(kHeaderSize + kRecordSize) + index * std::int64_t{kRecordSize};
}
std::uint32_t StoredIndex(int index) { return std::max(index, 0); }

std::array<double, 3> ParseColour(const char* record) {
  return {LoadRaw<float>(record + 4), LoadRaw<float>(record + 8), LoadRaw<float>(record + 12)};
}

}  // namespace

std::optional<SFM_PROC_ID> sfm_read_header_from_buffer(std::string_view content) {
  if (content.size() < kHeaderSize) {
    error_mess_fl("sfm_read_from_buffer : Cannot read in buffer");
    return std::nullopt;
  }
  SFM_PROC_ID header = ParseHeader(content);
  if (!IsSupported(header)) {
    error_mess_fl("sfm_read_from_buffer : Unsupported file format");
    return std::nullopt;
  }
  return header;
}

std::optional<std::array<double, 3>> sfm_read_from_buffer(std::string_view content, int index) {
  const std::int64_t offset = OffsetOf(index);
  // The size alone would not reject an index of -2: its record would run from 1520 to 1536, inside
  // the header.
  if (index < kPaper || offset + kRecordSize > content.size()) {
    error_mess_fl("sfm_read_from_buffer : Cannot read in buffer");
    return std::nullopt;
  }
  const char* const record = &content[offset];
  if (LoadRaw<std::uint32_t>(record) != StoredIndex(index)) {
    error_mess_fl("sfm_read_from_buffer : Error in reading from buffer");
    return std::nullopt;
  }
  return ParseColour(record);
}

// The record must lie within the content. Its stored index stays as it is, and the numbers are
// rounded to floats.
void sfm_write_to_buffer(std::string& content, int index, ColorIn xyz) {
  char* value = &content[OffsetOf(index) + sizeof(std::uint32_t)];
  for (std::size_t i = 0; i < xyz.size(); ++i, value += sizeof(float))
    StoreRaw(value, static_cast<float>(xyz[i]));
}

std::shared_ptr<fdbtyp> fdbtyp::Open(const std::string& path, SFM_PROC_ID& header) {
  auto file = std::make_shared<fdbtyp>();
  file->path_ = path;
  file->in_.open(Ostrel::FromUTF8String(path).native(), std::ios::binary);
  if (!file->in_) {
    error_mess_fl("sfm_open_file : Unable to open file " + path);
    return nullptr;
  }
  char bytes[kHeaderSize];
  if (!file->in_.read(bytes, sizeof bytes)) {
    file->Tell("Cannot read in file " + path);
    return nullptr;
  }
  header = ParseHeader({bytes, sizeof bytes});
  // The caller's header is filled by now, even when the version leads to null.
  if (IsSupported(header)) return file;
  file->Tell("Unsupported file format");
  return nullptr;
}

bool fdbtyp::GoTo(int index) {
  // A read beyond the end leaves the stream failed, and seekg would do nothing until that is
  // cleared.
  in_.clear();
  if (index >= 0 && in_.seekg(OffsetOf(index))) return true;
  Tell("Cannot position in file " + path_);
  return false;
}

fdbtyp::Colour fdbtyp::ReadNext(int index, ColorOut xyz) {
  char record[kRecordSize];
  in_.read(record, sizeof record);
  // Up to 3 bytes cannot hold an index and count as the end. With 4 to 15 bytes a record was cut
  // short, which is damage.
  if (in_.eof() && in_.gcount() < 4) return Colour::none;
  const bool isWhole = in_.good();
  if (isWhole && LoadRaw<std::uint32_t>(record) == static_cast<std::uint32_t>(index)) {
    std::ranges::copy(ParseColour(record), xyz.begin());
    return Colour::read;
  }
  Tell((isWhole ? "Incorrect data in file " : "Cannot read in file ") + path_);
  return Colour::damaged;
}

void fdbtyp::Tell(const std::string& problem) const {
  error_mess_fl("sfm_read_from_raw_data_file : " + problem);
}
