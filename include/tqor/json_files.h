#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <nlohmann/json_fwd.hpp>

#include "tqor/export.h"

// For this header alone, programs need nlohmann/json to build: "nlohmann-json3-dev" in Debian.

namespace TQor {

// How a JSON document lies on disk: as text, or enciphered with the keys of this installation.
enum class EncryptionType : std::int32_t { None = 0, AES256 = 1 };

// The first JSON value of the file; text behind it doesn't count. Empty when there is no such file, or it
// holds no JSON in this form, or more than 1,000 levels of it. With `retry`, a file that cannot be opened is
// tried for half a second.
TQOR_EXPORT std::shared_ptr<nlohmann::json> JsonFromFile(const std::filesystem::path& path,
                                                         EncryptionType encryption, bool retry);

// False when the file cannot be written; it then stays as it was. `pretty` indents by 4 spaces (never in an
// enciphered file). Throws nlohmann::json::type_error for a string that is not UTF-8.
TQOR_EXPORT bool JsonToFile(const nlohmann::json& document, const std::filesystem::path& path, bool pretty,
                            EncryptionType encryption);

}  // namespace TQor
