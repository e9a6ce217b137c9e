#pragma once

#include <memory>
#include <string>

#include "platform/cloud/local/database.h"

namespace Cloud::Local {

// The database "repository.sqlite" in a folder. Nothing else in this process may open the file: closing it
// would drop SQLite's locks.
std::unique_ptr<Store> StoreInFolder(const std::string& folder);

}  // namespace Cloud::Local
