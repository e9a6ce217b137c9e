#include "platform/files/library_files.h"

#include <boost/filesystem/operations.hpp>
#include <cerrno>

#include "platform/files/failures.h"
#include "platform/files/files.h"

namespace {

// Whether a folder around it has both areas of a library.
bool LiesInLibrary(const fs::path& folder) {
  for (fs::path root = folder.parent_path(); !root.empty(); root = root.parent_path())
    if (IsDirectory(PathInTree(root, "r")) && IsDirectory(PathInTree(root, "w"))) return true;
  return false;
}

// Whether an area would have to be made on the way. Below one there can be folders of any name.
bool LacksArea(const fs::path& folder) {
  for (fs::path missing = folder; !missing.empty() && !IsDirectory(missing); missing = missing.parent_path())
    if (missing.filename() == "r" || missing.filename() == "w") return !LiesInLibrary(missing);
  return false;
}

// 0 or an errno.
int Make(const fs::path& folder) {
  if (IsDirectory(folder)) return 0;
  if (LacksArea(folder)) return ENOENT;
  boost::system::error_code error;
  fs::create_directories(folder, error);
  return IsDirectory(folder) ? 0 : error ? error.value() : ENOTDIR;
}

}  // namespace

bool MakeFolder(const fs::path& folder) {
  const int failure = Make(folder);
  if (failure != 0) KeepFailure("folder", folder, "made", failure);
  return failure == 0;
}

bool MakeFolderInSilence(const fs::path& folder) { return Make(folder) == 0; }

void MakeFolderOf(const fs::path& libraryFile) {
  if (!libraryFile.empty()) MakeFolder(libraryFile.parent_path());
}

bool SaveLibraryFile(const fs::path& file, std::string_view bytes) {
  MakeFolderOf(file);
  return SaveFile(file, bytes);
}
