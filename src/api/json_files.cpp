#include "tqor/json_files.h"

#include "library/json_files.h"

using nlohmann::json;

std::shared_ptr<json> TQor::JsonFromFile(const std::filesystem::path& path, EncryptionType encryption,
                                         bool retry) {
  constexpr std::chrono::milliseconds kPatience(500);
  return LoadJsonFile(path.native(), encryption, retry ? kPatience : kPatience.zero());
}

bool TQor::JsonToFile(const json& document, const std::filesystem::path& path, bool pretty,
                      EncryptionType encryption) {
  return SaveJsonFile(path.native(), document, pretty ? JsonLayout::indented : JsonLayout::compact,
                      encryption);
}
