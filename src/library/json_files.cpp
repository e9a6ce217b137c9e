/*
 * Reads and writes JSON documents as plain or AES256 files, and puts a newly written file in the
 * place of the current one. Loading goes from bytes through deciphering to parsing, and a step
 * that yields nothing ends in null. Saving forms the whole content first, so that a document which
 * cannot be enciphered does not touch the file. CommitJsonFile needs the temporary file to be
 * complete before it is called.
 */
#include "library/json_files.h"

#include <array>
#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files/ciphers.h"
#include "platform/files/files.h"
#include "platform/files/locks.h"

using nlohmann::json;
using TQor::EncryptionType;

namespace {

std::optional<std::string> KeyFor(EncryptionType encryption) {
  // Every kind but AES256 has no key here, so the functions below give nothing for it instead of
  // passing the text on unchanged.
  return encryption == EncryptionType::AES256 ? GetFileKey() : std::nullopt;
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

bool CanBeStored(const json& document) try {
  // The text is thrown away: dump throws a type_error at a string that is not UTF-8.
  document.dump();
  return true;
} catch (const json::type_error&) {
  return false;
}

std::shared_ptr<json> LoadJsonFile(const fs::path& path, EncryptionType encryption,
                                   std::chrono::milliseconds patience) try {
  std::optional<std::string> text;
  // Each try leaves its result in `text`, so the one that succeeds is the one that is parsed
  // below.
  const auto read = [&] { return (text = ReadFile(path)).has_value(); };
  if (!ThreadHelpers::TryWithTimeout(read, patience)) return nullptr;
  if (encryption != EncryptionType::None) text = DecryptJsonText(*text, encryption);
  auto document = text ? JsonFromText(std::move(*text)) : std::nullopt;
  return document ? std::make_shared<json>(std::move(*document)) : nullptr;
} catch (const std::exception&) {
  return nullptr;
}

bool SaveJsonFile(const fs::path& path, const json& document, JsonLayout layout, EncryptionType encryption) {
  const auto content = JsonFileContent(document, layout, encryption);
  return content && SaveFile(path, *content);
}

std::optional<std::string> JsonFileContent(const json& document, JsonLayout layout,
                                           EncryptionType encryption) {
  if (encryption == EncryptionType::None) return document.dump(layout == JsonLayout::indented ? 4 : -1);
  return EncryptJsonText(document.dump(), encryption);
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
  // Who may read or change the document stays the same.
  if (const auto former = fs::status(current, error); fs::is_regular_file(former))
    fs::permissions(temporary, former.permissions(), error);
  // This comes before the rename, which replaces the former document; afterwards there would be
  // nothing left to keep.
  KeepAsBackup(current, backup);
  fs::rename(temporary, current, error);
  if (error) return false;
  // The new name is an entry of the folder, which has to reach the disk as well for the rename to
  // outlast a power failure.
  SyncFolder(current.parent_path());
  return true;
}
