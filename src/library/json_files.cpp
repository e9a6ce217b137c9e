#include "library/json_files.h"

#include <array>
#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>
#include <optional>
#include <sstream>
#include <string>

#include "platform/files/ciphers.h"
#include "platform/files/files.h"
#include "platform/files/locks.h"

using nlohmann::json;
using TQor::EncryptionType;

namespace {

std::optional<std::string> KeyFor(EncryptionType encryption) {
  const CipherSetting* setting = encryption == EncryptionType::AES256 ? GetCipherSetting() : nullptr;
  if (!setting) return std::nullopt;
  return GenerateObfuscatedKey(setting->first, setting->second);
}

std::optional<std::string> DecryptJsonText(std::string_view text, EncryptionType encryption) {
  const auto key = KeyFor(encryption);
  return key ? AES256Decrypt(text, *key) : std::nullopt;
}

std::optional<std::string> EncryptJsonText(std::string_view text, EncryptionType encryption) {
  const auto key = KeyFor(encryption);
  return key ? AES256Encrypt(text, *key) : std::nullopt;
}

}  // namespace

std::shared_ptr<json> TQor::JsonFromFile(const std::filesystem::path& path, EncryptionType encryption,
                                         bool retry) try {
  std::optional<std::string> text;
  const auto read = [&] { return (text = ReadFile(path.native())).has_value(); };
  const std::chrono::milliseconds patience(retry ? 500 : 0);
  if (!ThreadHelpers::TryWithTimeout(read, patience)) return nullptr;
  if (encryption != EncryptionType::None) text = DecryptJsonText(*text, encryption);
  if (!text) return nullptr;
  auto document = std::make_shared<json>();
  std::istringstream(std::move(*text)) >> *document;
  return document;
} catch (const std::exception&) {
  return nullptr;
}

bool TQor::JsonToFile(const json& document, const std::filesystem::path& path, bool pretty,
                      EncryptionType encryption) {
  if (encryption == EncryptionType::None) return SaveFile(path.native(), document.dump(pretty ? 4 : -1));
  const auto enciphered = EncryptJsonText(document.dump(), encryption);
  return enciphered && SaveFile(path.native(), *enciphered);
}

std::string_view JsonFileKindExtension(JsonFileKind kind) {
  constexpr std::array<std::string_view, 4> kExtensions{"json", "tmp", "bck", "lock"};
  const auto index = static_cast<std::size_t>(kind);
  return index < kExtensions.size() ? kExtensions[index] : "";
}

std::string_view AreaFolderName(int area) { return area == 1 ? "r" : "w"; }

bool CommitJsonFile(const fs::path& temporary, const fs::path& current, const fs::path& backup) {
  boost::system::error_code error;
  if (!fs::exists(temporary, error)) return false;
  fs::remove(backup, error);
  fs::create_hard_link(current, backup, error);
  if (error) fs::copy_file(current, backup, error);  // some file systems have no links
  fs::rename(temporary, current, error);
  if (error) return false;
  SyncFolder(current.parent_path());
  return true;
}
