#include "strategy/strategy_archive.h"

#include <cstdint>
#include <cstdlib>

#include "platform/files/files.h"
#include "platform/streams/file_packer.h"

// Each line is an item of an archive; its first character tells the kind. What can be read is written and
// read again.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const TemporaryFolder folder("/dev/shm");
  static const fs::path file = folder.Path() / "archive";
  std::string_view lines(reinterpret_cast<const char*>(data), size);
  {
    FilePacker packer(file, FilePacker::write, "Proofing Strategy Archive ver1.0: _tmp_");
    while (!lines.empty()) {
      const std::string_view line = lines.substr(0, lines.find('\n'));
      lines.remove_prefix(std::min(lines.size(), line.size() + 1));
      if (line.starts_with('f'))
        packer.AddFileAsBuffer({"file", std::string(line.substr(1))});
      else if (line.starts_with('b'))
        packer.WriteBinaryData(line.substr(1));
      else
        packer.WriteString(line);
    }
    packer.Close();
  }
  ArchiveFailure failure;
  ReadStrategyArchive(file, ArchivePart::names, failure);
  const auto archive = ReadStrategyArchive(file, ArchivePart::all, failure);
  if (!archive) return 0;
  if (!WriteStrategyArchive(file, *archive, failure)) std::abort();
  const auto again = ReadStrategyArchive(file, ArchivePart::all, failure);
  if (!again || again->text != archive->text || again->curves.size() != archive->curves.size()) std::abort();
  return 0;
}
