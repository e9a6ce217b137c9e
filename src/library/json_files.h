#pragma once

#include <chrono>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files/paths.h"
#include "platform/text/json_text.h"
#include "tqor/json_files.h"

// What JsonFromText reads of a file, which is tried for so long when it cannot be opened. Null without a
// document in this form.
std::shared_ptr<nlohmann::json> LoadJsonFile(const fs::path& path,
                                             TQor::EncryptionType encryption = TQor::EncryptionType::None,
                                             std::chrono::milliseconds patience = {});

// False when the file cannot be written; it then stays as it was. Throws for what `CanBeStored` refuses.
enum class JsonLayout { compact, indented };  // enciphered files are always compact
bool SaveJsonFile(const fs::path& path, const nlohmann::json& document,
                  JsonLayout layout = JsonLayout::compact,
                  TQor::EncryptionType encryption = TQor::EncryptionType::None);

// The bytes of a document's file. Nothing when it cannot be enciphered.
std::optional<std::string> JsonFileContent(const nlohmann::json& document, JsonLayout layout,
                                           TQor::EncryptionType encryption);

// Documents are UTF-8: a single text that is not keeps the whole one from being written.
bool CanBeStored(const nlohmann::json& document);

// The files that a store keeps for one document, beside each other and told apart by their extension.
enum class JsonFileKind { Current, Temporary, Backup, Lock };

// Without the full stop. Empty for any other value.
std::string_view JsonFileKindExtension(JsonFileKind kind);

// "r" for area 1, "w" for every other.
std::string_view AreaFolderName(int area);

// Puts the temporary file in the place of the current one, whose rights it takes and which becomes the only
// backup. There is a current file at every moment. False when that fails; without a temporary file nothing
// changes.
bool CommitJsonFile(const fs::path& temporary, const fs::path& current, const fs::path& backup);
