#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/paths.h"

struct PackedFile { std::string name, bytes; };

// An ordered archive of strings, binary blocks and files behind a description. Writers and readers work at the current place, so one archive can stand inside another.
// Every int is 0 or a code: 1 not opened, 2 not written, 3 damaged, 5 no archive, 6 another kind of item comes next (it stays), 7 unsafe file name, 9 none left.
class FilePacker {
 public:
  enum Mode { write = 0, read = 1 };
  FilePacker(const fs::path& archive, Mode mode, std::string_view description = {});  // description cut at 255 bytes
  ~FilePacker();                                           // without Close a writer leaves the path as it was
  int Close();                                             // a written archive appears at its path only now, whole
  int GetError(std::string* text = nullptr) const;         // code and text of the last operation
  const std::string& GetDescription() const;

  int WriteString(std::string_view text);
  int WriteBinaryData(std::string_view bytes);
  int AddFile(const fs::path& source, std::string_view name);
  int AddFileAsBuffer(const PackedFile& file);

  int ReadString(std::string& text);
  int ReadBinaryData(std::string& bytes);                  // the whole block; counts written beside it are not needed
  int UnpackFile(const fs::path& folder, std::string* name = nullptr);  // under the last element of its stored name, replacing a file there
  int UnpackFileAsBuffer(PackedFile& file);                // with the full stored name
  int ReadUpTo(std::string_view marker, std::string* text = nullptr);  // behind the next string that ends with the marker, over blocks and files; text: the strings on the way, joined, without the marker
};

// The named blocks that presets and ink limitations carry: key, byte count, bytes; empty ones are left out, the first of a key wins, reading ends at the first thing that is no block.
using ExtraBlocks = std::map<std::string, std::vector<char>>;
void WriteExtraBlocks(FilePacker& packer, const ExtraBlocks& blocks);
void ReadExtraBlocks(FilePacker& packer, ExtraBlocks& blocks);
