#pragma once

#include <boost/filesystem/path.hpp>
#include <string>
#include <string_view>
#include <vector>

namespace fs = boost::filesystem;     // the one path type inside the engine; exported functions convert from std::filesystem or UTF-8 text

namespace Ostrel {
std::string ToUTF8String(const fs::path& path);
fs::path FromUTF8String(std::string_view text);
}
bool IsDirectory(const fs::path& path);                // errors count as missing
bool IsExistingNonDirectory(const fs::path& path);

// One name from a file, an archive, the network or a host that may become a file: not empty, no "/", "\" or zero byte, not "." or "..", at most 255 bytes.
bool IsPlainName(std::string_view name);
// The end of TLibrary::GetPath and GetCurvePath. Empty when the path leaves the root or an element is over 255 bytes. An element that is missing as written but present in other letter case takes the spelling on disk (first in byte order).
fs::path PathInTree(const fs::path& root, const fs::path& relative);
// Regular files whose extension is exactly this one, in byte order; a missing folder is empty.
std::vector<fs::path> ListFiles(const fs::path& folder, std::string_view extension);
// A logical name is an environment variable; empty when undefined. Cheap, never remembered.
std::string lognam(const char* name);
