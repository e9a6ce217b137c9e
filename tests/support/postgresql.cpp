/*
 * Makes a schema with a random name in the test database and returns an address that leads to it,
 * so that stores don't meet each other's tables.
 */
#include "support/postgresql.h"

#include <libpq-fe.h>

#include <memory>
#include <stdexcept>

#include "platform/cloud/local/storage.h"

std::string NewPostgresqlStore() {
  const std::string schema = "\"" + Cloud::Local::RandomId() + "\"";
  const std::unique_ptr<PGconn, decltype(&PQfinish)> connection(PQconnectdb(""), PQfinish);
  const std::unique_ptr<PGresult, decltype(&PQclear)> made(
      PQexec(connection.get(), ("CREATE SCHEMA " + schema).c_str()), PQclear);
  // A failed connection ends here, too: it yields no result, which counts as a fatal error.
  if (PQresultStatus(made.get()) != PGRES_COMMAND_OK)
    throw std::runtime_error(PQerrorMessage(connection.get()));
  return "postgresql:///?options=-csearch_path%3D" + schema;
}
