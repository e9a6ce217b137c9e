#pragma once

#include <boost/filesystem/path.hpp>
#include <string>
#include <string_view>
#include <vector>

// The one path type inside the engine; exported functions convert from std::filesystem or UTF-8 text.
namespace fs = boost::filesystem;

namespace Ostrel {
std::string ToUTF8String(const fs::path& path);
fs::path FromUTF8String(std::string_view text);
}  // namespace Ostrel

// What cannot be examined counts as missing.
bool IsDirectory(const fs::path& path);
bool IsExistingNonDirectory(const fs::path& path);

// One name from a file, an archive, the network or a host that may become a file: not empty, no "/", "\" or
// zero byte, not "." or "..", at most 255 bytes.
bool IsPlainName(std::string_view name);

// The path below the root, without "." and "..". An element that is missing as written but present in other
// letter case takes the spelling on disk (the first in byte order). Empty when the path is absolute or leaves
// the root, when it or an element is longer than the system allows, and when the root is empty.
fs::path PathInTree(const fs::path& root, const fs::path& relative);

// Regular files whose extension is exactly this one ("json", without the full stop), in byte order. A missing
// folder is empty.
std::vector<fs::path> ListFiles(const fs::path& folder, std::string_view extension);

// A logical name is an environment variable; empty when undefined. Cheap, never remembered.
std::string lognam(const char* name);
