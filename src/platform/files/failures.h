#pragma once

#include <string_view>

#include "platform/files/paths.h"

// Tells the host why a file or folder could not be "written" or "removed", as errno has it.
void KeepFailure(std::string_view kind, const fs::path& path, std::string_view done, int cause);
