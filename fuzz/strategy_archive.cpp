/*
 * Packs the lines of the input into an archive file, then reads it twice, first for its names and
 * then for everything. An archive that reads completely must also have given its names.
 */
#include "strategy/strategy_archive.h"

#include <cstdint>
#include <cstdlib>

#include "platform/files/files.h"
#include "platform/streams/file_packer.h"

// Each line is an item of an archive; its first character tells the kind.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const TemporaryFolder folder("/dev/shm");
  static const fs::path file = folder.Path() / "archive";
  std::string_view lines(reinterpret_cast<const char*>(data), size);
  {
    FilePacker packer(file, FilePacker::write, "Proofing Strategy Archive ver1.0: _tmp_");
    while (!lines.empty()) {
      const std::string_view line = lines.substr(0, lines.find('\n'));
      lines.remove_prefix(std::min(lines.size(), line.size() + 1));
      // "fab" stores a buffer with "ab", but a line of neither kind, such as "xab", is written
      // with its first character.
      if (line.starts_with('f'))
        packer.AddFileAsBuffer({"file", std::string(line.substr(1))});
      else if (line.starts_with('b'))
        packer.WriteBinaryData(line.substr(1));
      else
        packer.WriteString(line);
    }
    // The packer is closed, and gone with its block, before the file is read.
    packer.Close();
  }
  ArchiveFailure failure;
  const auto names = ReadStrategyArchive(file, ArchivePart::names, failure);
  // Whatever is whole tells what it holds.
  if (ReadStrategyArchive(file, ArchivePart::all, failure) && !names) std::abort();
  return 0;
}
