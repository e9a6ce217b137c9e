#pragma once

#include <string_view>

#include "platform/files/paths.h"

// The folders of a library come with their first file. Nobody makes a folder that a host has named, nor the
// library itself: while a drive is away its place is empty, and what is stored there is lost when it is back.

// True when the folder is there afterwards. The host is told of one that can't be made.
bool MakeFolder(const fs::path& folder);
// Tells nobody, for what a library can do without.
bool MakeFolderInSilence(const fs::path& folder);
void MakeFolderOf(const fs::path& libraryFile);
bool SaveLibraryFile(const fs::path& file, std::string_view bytes);  // see SaveFile
