/*
 * Opens a repository's store: an address with either PostgreSQL scheme goes to the database,
 * anything else is passed on as a path.
 */
#include "server/store.h"

#include "server/postgresql.h"

namespace Server {

std::shared_ptr<Cloud::Local::Storage> OpenStore(const std::string& store) {
  for (const char* scheme : {"postgresql://", "postgres://"})
    if (store.starts_with(scheme)) return std::make_shared<Cloud::Local::Storage>(StoreInPostgresql(store));
  return std::make_shared<Cloud::Local::Storage>(store);
}

}  // namespace Server
