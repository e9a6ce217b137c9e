#pragma once

#include <memory>
#include <string>

#include "platform/cloud/local/database.h"

namespace Server {

// A PostgreSQL database, for any number of servers beside each other. The address is what libpq takes:
// postgresql://USER@HOST/DATABASE.
std::unique_ptr<Cloud::Local::Store> StoreInPostgresql(const std::string& address);

}  // namespace Server
