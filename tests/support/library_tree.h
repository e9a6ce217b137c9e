#pragma once

#include <boost/filesystem/operations.hpp>
#include <map>
#include <memory>
#include <string>

#include "platform/files/files.h"
#include "tqor/library.h"

// The one that the build makes for hosts to begin with. For reading only.
const fs::path& EmptyLibrary();

// Every file with its content, and every folder.
inline std::map<fs::path, std::string> ContentOf(const fs::path& root) {
  std::map<fs::path, std::string> content;
  for (const auto& entry : fs::recursive_directory_iterator(root))
    content[entry.path()] = ReadFile(entry.path()).value_or("");
  return content;
}

// A copy of the library that hosts begin with. It goes with the object.
struct LibraryTree {
  LibraryTree() { fs::copy(EmptyLibrary(), root, fs::copy_options::recursive); }

  std::shared_ptr<TQorLibrary> Open() const { return TQor_Init(root.string()); }

  std::map<fs::path, std::string> Content() const { return ContentOf(folder.Path()); }

  const TemporaryFolder folder;
  const fs::path root = folder.Path() / "library";
};
