#include "platform/files/library_files.h"

#include <boost/filesystem/operations.hpp>
#include <cerrno>

#include "platform/files/failures.h"
#include "platform/files/files.h"

bool MakeFolder(const fs::path& folder) {
  boost::system::error_code error;
  fs::create_directories(folder, error);
  if (IsDirectory(folder)) return true;
  KeepFailure("folder", folder, "made", error ? error.value() : ENOTDIR);
  return false;
}

void MakeFolderOf(const fs::path& libraryFile) {
  if (!libraryFile.empty()) MakeFolder(libraryFile.parent_path());
}

bool SaveLibraryFile(const fs::path& file, std::string_view bytes) {
  MakeFolderOf(file);
  return SaveFile(file, bytes);
}
