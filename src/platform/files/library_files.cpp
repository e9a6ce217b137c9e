#include "platform/files/library_files.h"

#include <boost/filesystem/operations.hpp>

#include "platform/files/files.h"

void MakeFolderOf(const fs::path& libraryFile) {
  boost::system::error_code ignored;
  if (!libraryFile.empty()) fs::create_directories(libraryFile.parent_path(), ignored);
}

bool SaveLibraryFile(const fs::path& file, std::string_view bytes) {
  MakeFolderOf(file);
  return SaveFile(file, bytes);
}
