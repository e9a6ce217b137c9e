#include "platform/streams/file_packer.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

#include "platform/files/files.h"

namespace {

// Puts the checksums of a plain tar right, or no changed header would ever be looked at.
void MendHeaders(std::string& tar) {
  constexpr std::size_t kBlock = 512, kChecksum = 148, kChecksumSize = 8, kMagic = 257;
  for (std::size_t at = 0; at + kBlock <= tar.size(); at += kBlock) {
    if (tar.compare(at + kMagic, 5, "ustar") != 0) continue;
    std::fill_n(tar.begin() + at + kChecksum, kChecksumSize, ' ');
    unsigned sum = 0;
    for (std::size_t i = 0; i < kBlock; ++i) sum += static_cast<unsigned char>(tar[at + i]);
    std::snprintf(&tar[at + kChecksum], kChecksumSize, "%06o", sum);
  }
}

}  // namespace

// Reads each item as the first kind that takes it. Nothing is written beside the folder.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const TemporaryFolder temporary("/dev/shm");
  static const fs::path archive = temporary.Path() / "archive", folder = temporary.Path() / "folder";
  fs::create_directory(folder);
  std::string bytes(reinterpret_cast<const char*>(data), size);
  MendHeaders(bytes);
  std::ofstream(archive.c_str(), std::ios::binary) << bytes;

  FilePacker packer(archive, FilePacker::read);
  std::string text;
  for (int status = packer.GetError(); status == FilePacker::done || status == FilePacker::unsafeName;) {
    status = packer.ReadString(text);
    if (status == FilePacker::otherItem) status = packer.ReadBinaryData(text);
    if (status == FilePacker::otherItem) status = packer.UnpackFile(folder);
    if (status == FilePacker::otherItem) status = packer.ReadUpTo("@END", &text);
  }
  if (std::distance(fs::directory_iterator(temporary.Path()), {}) != 2) std::abort();
  fs::remove_all(folder);
  return 0;
}
