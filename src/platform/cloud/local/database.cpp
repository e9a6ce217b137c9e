#include "platform/cloud/local/database.h"

namespace Cloud::Local {

// Handles go from thread to thread, but serve one at a time: they need no locks of their own.
Database::Database(const std::string& file, int flags, int patience)
    : handle_(file, flags | SQLite::OPEN_NOMUTEX, patience) {}

Database::Statements::node_type Database::Lend(const std::string& sql) {
  if (auto statement = idle_.extract(sql)) return statement;
  return idle_.extract(idle_.emplace(sql, SQLite::Statement(handle_, sql)));
}

Rows::~Rows() {
  Statement().tryReset();
  Statement().clearBindings();
  database_.idle_.insert(std::move(statement_));
}

std::string_view Rows::Bytes(int column) const {
  const SQLite::Column bytes = Statement().getColumn(column);
  return {static_cast<const char*>(bytes.getBlob()), static_cast<std::size_t>(bytes.getBytes())};
}

void Rows::Bind(Blob value) {
  Statement().bindNoCopy(++bound_, value.bytes.data(), static_cast<int>(value.bytes.size()));
}

}  // namespace Cloud::Local
