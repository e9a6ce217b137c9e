#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/paths.h"

class AtomicFile;
struct archive;

struct PackedFile {
  std::string name, bytes;
};

// An archive of strings, binary blocks and files in a fixed order, behind a description. Everything is
// written and read at the current place, so that the content of one archive can stand inside another.
//
// Archives come from anywhere. Whatever is larger than an item of its kind can be, or than all that a file of
// this size may hold, is refused before it is unpacked.
class FilePacker {
 public:
  enum Mode { write = 0, read = 1 };

  // What every function that answers an int ends with.
  enum Status : int {
    done = 0,
    notOpened = 1,
    notWritten = 2,
    damaged = 3,
    tooLarge = 4,
    noArchive = 5,
    otherItem = 6,  // another kind of item comes next, and still does
    unsafeName = 7,
    noneLeft = 9
  };

  // The description is cut to 255 bytes.
  FilePacker(const fs::path& path, Mode mode, std::string_view description = {});
  // Without Close a writer leaves the path as it was.
  ~FilePacker();

  // A written archive appears at its path only now, whole.
  int Close();

  // How the last operation ended. The text is set only when it failed.
  int GetError(std::string* text = nullptr) const;
  std::string GetErrorText() const;  // empty unless it failed
  const std::string& GetDescription() const { return description_; }

  int WriteString(std::string_view text);
  int WriteBinaryData(std::string_view bytes);
  int AddFile(const fs::path& source, std::string_view name);
  int AddFileAsBuffer(const PackedFile& file);

  int ReadString(std::string& text);
  int ReadBinaryData(std::string& bytes);
  // With the whole name under which it was stored.
  int UnpackFileAsBuffer(PackedFile& file);
  // Writes the file into the folder, over one that is there, and tells its name: the last element of the
  // stored one.
  int UnpackFile(const fs::path& folder, std::string* name = nullptr);
  // Goes on, over items of any kind, until behind a string that ends with the marker. The text receives the
  // strings on the way, joined and without the marker.
  int ReadUpTo(std::string_view marker, std::string* text = nullptr);

 private:
  struct FreeArchive {
    void operator()(archive* opened) const;
  };

  void StartWriting(std::string_view description);
  void StartReading();
  int WriteItem(std::string_view item, std::string_view bytes);
  int FindItem();
  std::size_t CountUnpacked() const;
  int ReadItem(std::string_view kind, std::string& bytes, std::string* name = nullptr);
  int End(Status status) { return End(status, path_); }
  int End(Status status, const fs::path& about);

  fs::path path_;
  std::string description_;
  std::unique_ptr<AtomicFile> target_;             // of a writer
  std::unique_ptr<archive, FreeArchive> archive_;  // closed before its target
  std::string item_;      // the path of the entry that comes next; empty: not yet looked at
  std::size_t size_ = 0;  // of that entry
  std::string checksum_;  // the same; empty in archives of older programs
  std::size_t most_ = 0;  // that a reader takes
  Status status_ = done;
  std::string error_;
};

// The named blocks that hosts add to an archive, at its current place. Empty ones are not written. Reading
// ends at the first thing that is no block, and is false where that lies inside one; of two with one name it
// keeps the first.
using ExtraBlocks = std::map<std::string, std::vector<char>>;
void WriteExtraBlocks(FilePacker& packer, const ExtraBlocks& blocks);
bool ReadExtraBlocks(FilePacker& packer, ExtraBlocks& blocks);
