#pragma once

#include <memory>
#include <string>

#include "platform/cloud/local/storage.h"

namespace Server {

// The store of a repository: postgresql://..., or the path of a folder from the root.
std::shared_ptr<Cloud::Local::Storage> OpenStore(const std::string& store);

}  // namespace Server
