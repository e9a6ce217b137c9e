/*
 * Stores strings, binary blocks and files one behind another in a compressed tar and gives them
 * back in the same order. A writer sends its items through WriteItem and WriteEntry to an
 * AtomicFile, which takes its place when Close commits it. A reader looks at the next header in
 * FindItem, which keeps it in item_, size_ and checksum_ until ReadItem takes the bytes or
 * ReadUpTo passes over them. The archive is read forward, so calls must follow the order in which
 * the items were written. Results go through End, which sets the status and the error text
 * together.
 */
#include "platform/streams/file_packer.h"

#include <algorithm>
#include <array>
#include <boost/filesystem/operations.hpp>
#include <cstdint>

#include "platform/files/files.h"
#include "platform/streams/archive_library.h"
#include "platform/text/digests.h"
#include "platform/text/messages.h"
#include "platform/text/words.h"

// On disk an archive is a GNU tar, whose names are bytes in any locale, compressed with zstd. Each item is an
// entry whose path begins with the item's kind. The stream has no checksum: the name of an entry's owner is
// one.
namespace {

constexpr std::string_view kDescription = "description", kString = "string", kData = "data", kFile = "file/";

constexpr std::size_t kLongestDescription = 255, kLongestString = 1'000'000;

// What an archive may hold: so much for each of its own bytes, since tables and profiles shrink to a half,
// and ink books seldom to a fiftieth; but always and never more than that.
constexpr std::uintmax_t kMostPerByte = 100, kAlways = 10'000'000, kEver = 1'000'000'000;

// The size is cut first so that the product can't overflow. 50,000 bytes give 5,000,000, raised to
// 10,000,000; 2,000,000 bytes give 200,000,000; 20,000,000 bytes would give 2,000,000,000 and stay
// at 1,000,000,000.
std::size_t MostIn(std::uintmax_t bytes) {
  return std::clamp(kMostPerByte * std::min(bytes, kEver), kAlways, kEver);
}

// Brings an archive to the size at which it may hold so much, by a frame that readers of zstd pass over.
void Lengthen(std::ostream& out, std::size_t unpacked) {
  const auto size = static_cast<std::uintmax_t>(out.tellp());
  if (unpacked <= MostIn(size)) return;
  // For 50,000,000 unpacked and 300,000 packed bytes this is 500,001 - 300,000 = 200,001. It can't
  // fall below 1, as what gets here is more than 100 times the size; the 1 makes up for the
  // rounded division.
  const std::uintmax_t lacking = unpacked / kMostPerByte + 1 - size;
  // The frame begins with its magic number and its length, both with the low byte first. Close
  // refuses more than kEver before, so the length fits the four bytes.
  std::string frame{0x50, 0x2A, 0x4D, 0x18};
  for (int shift = 0; shift < 32; shift += 8) frame += static_cast<char>(lacking >> shift);
  out << frame << std::string(lacking, '\0');
}

std::size_t LargestOf(std::string_view item) {
  if (item.starts_with(kDescription)) return kLongestDescription;
  return item.starts_with(kString) ? kLongestString : SIZE_MAX;
}

std::string ChecksumOf(std::string_view bytes) {
  constexpr std::size_t kLongestOwner = 32;
  return SHA256String(bytes).substr(0, kLongestOwner);
}

constexpr std::array<std::pair<FilePacker::Status, std::string_view>, 8> kErrors{{
    {FilePacker::notOpened, "Cannot open "},
    {FilePacker::notWritten, "Cannot write "},
    {FilePacker::damaged, "Damaged archive "},
    {FilePacker::tooLarge, "More than an archive may hold is in "},
    {FilePacker::noArchive, "Not an archive: "},
    {FilePacker::otherItem, "Another item comes next in archive "},
    {FilePacker::unsafeName, "Unsafe file name in archive "},
    {FilePacker::noneLeft, "Nothing left in archive "},
}};

la_ssize_t WriteToTarget(archive*, void* target, const void* bytes, std::size_t count) {
  std::ostream& out = static_cast<AtomicFile*>(target)->Stream();
  out.write(static_cast<const char*>(bytes), static_cast<std::streamsize>(count));
  return out ? static_cast<la_ssize_t>(count) : -1;
}

bool WriteEntry(archive* out, const std::string& path, std::string_view bytes) {
  const std::unique_ptr<archive_entry, decltype(&archive_entry_free)> entry(Archives().entry_new(),
                                                                            Archives().entry_free);
  Archives().entry_set_pathname(entry.get(), path.c_str());
  Archives().entry_set_filetype(entry.get(), AE_IFREG);
  Archives().entry_set_perm(entry.get(), 0644);
  Archives().entry_set_size(entry.get(), static_cast<la_int64_t>(bytes.size()));
  Archives().entry_set_uname(entry.get(), ChecksumOf(bytes).c_str());
  if (Archives().write_header(out, entry.get()) != ARCHIVE_OK) return false;
  // libarchive may take less than it is given, so the rest is offered again; an answer of 0 ends
  // the loop as a failure.
  while (!bytes.empty()) {
    const la_ssize_t written = Archives().write_data(out, bytes.data(), bytes.size());
    if (written <= 0) return false;
    bytes.remove_prefix(static_cast<std::size_t>(written));
  }
  return true;
}

// The size in an entry's header needn't be that of its bytes.
bool ReadEntry(archive* in, std::size_t told, std::string& bytes) {
  bytes.reserve(told);
  const void* part;
  std::size_t size;
  la_int64_t offset;
  int result;
  while ((result = Archives().read_data_block(in, &part, &size, &offset)) == ARCHIVE_OK) {
    // Blocks must follow without gaps and stay within the told size: with 60 of 100 bytes read,
    // the next begins at 60 and has at most 40. As bytes never outgrows told, the subtraction
    // can't wrap.
    const bool hasGap = offset != static_cast<la_int64_t>(bytes.size());
    if (hasGap || size > told - bytes.size()) return false;
    bytes.append(static_cast<const char*>(part), size);
  }
  return result == ARCHIVE_EOF;
}

}  // namespace

// Freeing a writer that wasn't closed can still send bytes to WriteToTarget, so target_ must
// outlive archive_.
void FilePacker::FreeArchive::operator()(archive* opened) const { Archives().free(opened); }

FilePacker::FilePacker(const fs::path& path, Mode mode, std::string_view description) : path_(path) {
  if (const std::string& failure = Archives().GetFailure(); !failure.empty()) {
    error_mess_fl("No archive can be read or written: " + failure);
    End(notOpened);
    return;
  }
  mode == write ? StartWriting(description) : StartReading();
}

FilePacker::~FilePacker() = default;

int FilePacker::Close() {
  if (!archive_) return End(notOpened);
  // The order matters: write_close sends the tar's end and the last compressed bytes, the count
  // needs the archive before it is freed, and Lengthen must append behind the last byte and before
  // Commit.
  const bool whole = !target_ || Archives().write_close(archive_.get()) == ARCHIVE_OK;
  const std::size_t unpacked = CountUnpacked();
  archive_.reset();
  const auto target = std::move(target_);
  if (!target) return End(done);
  if (unpacked > kEver) return End(tooLarge);
  if (whole) Lengthen(target->Stream(), unpacked);
  return End(whole && target->Commit() ? done : notWritten);
}

int FilePacker::GetError(std::string* text) const {
  if (text && status_ != done) *text = error_;
  return status_;
}

std::string FilePacker::GetErrorText() const {
  std::string text;
  GetError(&text);
  return text;
}

void FilePacker::StartWriting(std::string_view description) {
  description_ = CutText(description, kLongestDescription);

  auto target = std::make_unique<AtomicFile>(path_);
  if (!target->Stream()) {
    End(notOpened);
    return;
  }
  target_ = std::move(target);
  archive_.reset(Archives().write_new());
  Archives().write_set_format_gnutar(archive_.get());
  Archives().write_add_filter_zstd(archive_.get());
  Archives().write_set_bytes_in_last_block(archive_.get(), 1);
  Archives().write_open(archive_.get(), target_.get(), nullptr, WriteToTarget, nullptr);
  WriteItem(kDescription, description_);
}

// The failbit stays set, so after one failure WriteToTarget answers -1 and later items end with
// notWritten untried. A reader has no target_, so writing to it ends with notOpened.
int FilePacker::WriteItem(std::string_view item, std::string_view bytes) {
  if (!target_) return End(notOpened);
  std::ostream& out = target_->Stream();
  // An archive that lacks an item, or has one that no reader takes, must never take its place.
  if (!out || bytes.size() > LargestOf(item) || !WriteEntry(archive_.get(), std::string(item), bytes))
    out.setstate(std::ios::failbit);
  return End(out ? done : notWritten);
}

int FilePacker::WriteString(std::string_view text) { return WriteItem(kString, text); }

int FilePacker::WriteBinaryData(std::string_view bytes) { return WriteItem(kData, bytes); }

// A source that can't be read leaves the stream good, unlike a failed WriteItem: the archive can
// go on without it. The error names the source, not the archive.
int FilePacker::AddFile(const fs::path& source, std::string_view name) {
  const auto bytes = ReadFile(source);
  return bytes ? AddFileAsBuffer({std::string(name), *bytes}) : End(notOpened, source);
}

int FilePacker::AddFileAsBuffer(const PackedFile& file) {
  // It would come back as a folder.
  if (file.name.empty() || file.name.ends_with('/')) return End(unsafeName);
  return WriteItem(std::string(kFile) + file.name, file.bytes);
}

void FilePacker::StartReading() {
  constexpr std::size_t kBlock = 65536;
  boost::system::error_code unknown;
  const std::uintmax_t size = fs::file_size(path_, unknown);
  most_ = MostIn(unknown ? 0 : size);
  archive_.reset(Archives().read_new());
  Archives().read_support_format_tar(archive_.get());
  Archives().read_support_filter_zstd(archive_.get());
  Status status = done;
  if (!IsExistingNonDirectory(path_) || !std::ifstream(path_.c_str()))
    status = notOpened;
  else if (Archives().read_open_filename(archive_.get(), path_.c_str(), kBlock) != ARCHIVE_OK ||
           ReadItem(kDescription, description_) != done)
    status = noArchive;
  // Without archive_ later reads end with notOpened. End then replaces what ReadItem reported,
  // such as damaged, by noArchive.
  if (status != done) archive_.reset();
  End(status);
}

// Looks at the next item without taking it. item_ stays set until a caller clears it, so after
// otherItem a call for the right kind finds the same item, and tooLarge comes again.
int FilePacker::FindItem() {
  if (!archive_ || target_) return End(notOpened);
  if (item_.empty()) {
    archive_entry* entry = nullptr;
    const int result = Archives().read_next_header(archive_.get(), &entry);
    if (result == ARCHIVE_EOF) return End(noneLeft);
    const char* const path = result == ARCHIVE_OK ? Archives().entry_pathname(entry) : nullptr;
    if (!path || !*path) return End(damaged);
    item_ = path;
    size_ = static_cast<std::size_t>(Archives().entry_size(entry));
    const char* const owner = Archives().entry_uname(entry);
    checksum_ = owner ? owner : "";
  }
  // With most_ at 10,000,000 and 9,999,000 bytes unpacked the room is 1,000, and an item of 2,000
  // is refused. The inner min keeps the difference from wrapping below 0.
  const std::size_t room = most_ - std::min(most_, CountUnpacked());
  return End(room == 0 || size_ > std::min(LargestOf(item_), room) ? tooLarge : done);
}

// Items without any bytes take room, too.
std::size_t FilePacker::CountUnpacked() const {
  return static_cast<std::size_t>(Archives().filter_bytes(archive_.get(), 0));
}

int FilePacker::ReadItem(std::string_view kind, std::string& bytes, std::string* name) {
  bytes.clear();
  if (const int status = FindItem()) return status;
  if (!item_.starts_with(kind)) return End(otherItem);
  if (name) *name = item_.substr(kind.size());
  // Cleared before the bytes are read, so that the next call goes on to the next header even if
  // this entry is damaged. size_ and checksum_ still describe this one.
  item_.clear();
  if (ReadEntry(archive_.get(), size_, bytes) && (checksum_.empty() || checksum_ == ChecksumOf(bytes)))
    return End(done);
  bytes.clear();
  return End(damaged);
}

int FilePacker::ReadString(std::string& text) { return ReadItem(kString, text); }

int FilePacker::ReadBinaryData(std::string& bytes) { return ReadItem(kData, bytes); }

int FilePacker::UnpackFileAsBuffer(PackedFile& file) { return ReadItem(kFile, file.bytes, &file.name); }

int FilePacker::UnpackFile(const fs::path& folder, std::string* name) {
  PackedFile file;
  if (const int status = UnpackFileAsBuffer(file)) return status;
  // Without a slash rfind gives npos, and npos + 1 is 0, so the whole name stays; a/b.txt becomes
  // b.txt.
  const std::string plain = file.name.substr(file.name.rfind('/') + 1);
  if (!IsPlainName(plain)) return End(unsafeName);
  if (name) *name = plain;
  return SaveFile(folder / plain, file.bytes) ? End(done) : End(notWritten, folder / plain);
}

int FilePacker::ReadUpTo(std::string_view marker, std::string* text) {
  if (text) text->clear();
  for (std::string part;;) {
    if (const int status = FindItem()) return status;
    if (!item_.starts_with(kString)) {
      item_.clear();
      continue;
    }
    if (const int status = ReadString(part)) return status;
    // The marker must end one string: with the marker " END", the strings "ab" and "c END" give
    // "abc". One split over two strings isn't found.
    const bool found = part.ends_with(marker);
    if (found) part.resize(part.size() - marker.size());
    if (text) *text += part;
    if (found) return End(done);
  }
}

int FilePacker::End(Status status, const fs::path& about) {
  status_ = status;
  const auto error = std::ranges::find(kErrors, status, &std::pair<Status, std::string_view>::first);
  error_ = error == kErrors.end() ? "" : std::string(error->second) + about.string();
  if (status == notOpened && !Archives().GetFailure().empty()) error_ += ": " + Archives().GetFailure();
  return status;
}

void WriteExtraBlocks(FilePacker& packer, const ExtraBlocks& blocks) {
  for (const auto& [name, bytes] : blocks) {
    if (name.empty() || bytes.empty()) continue;
    packer.WriteString(name);
    packer.WriteString(std::to_string(bytes.size()));
    packer.WriteBinaryData({bytes.data(), bytes.size()});
  }
}

bool ReadExtraBlocks(FilePacker& packer, ExtraBlocks& blocks) {
  blocks.clear();
  std::string name, size, bytes;
  // A string here is taken for the name of a block, so what follows the blocks must be another
  // kind of item or the end.
  while (packer.ReadString(name) == FilePacker::done) {
    if (packer.ReadString(size) || packer.ReadBinaryData(bytes)) return false;
    blocks.try_emplace(name, bytes.begin(), bytes.end());
  }
  return packer.GetError() == FilePacker::otherItem || packer.GetError() == FilePacker::noneLeft;
}
