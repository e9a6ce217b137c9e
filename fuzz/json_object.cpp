// JSON documents from outside: whatever reads as one can be written again and reads back equal.
#include <cstddef>
#include <cstdlib>
#include <fstream>
#include <nlohmann/json.hpp>

#include "platform/files/files.h"
#include "tqor/json_files.h"

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
  using TQor::EncryptionType;
  // Static, so that one folder and one file name serve every run.
  static const TemporaryFolder folder("/dev/shm");
  static const std::string file = (folder.Path() / "document.json").native();
  // The stream is a temporary and closes at the end of this statement, so the bytes are in the
  // file before it is read.
  std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char*>(data), size);
  const auto document = TQor::JsonFromFile(file, EncryptionType::None, false);
  if (!document) return 0;
  // This replaces the input in the file; `document` stays in memory for the comparison.
  if (!TQor::JsonToFile(*document, file, false, EncryptionType::None)) std::abort();
  const auto again = TQor::JsonFromFile(file, EncryptionType::None, false);
  if (!again || *again != *document) std::abort();
  return 0;
}
