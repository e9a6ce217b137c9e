#include "platform/cloud/local/database.h"

#include <sqlite3.h>

#include <chrono>
#include <thread>

namespace Cloud::Local {
namespace {

// SQLite's own waiting looks ever more seldom: while others are busy, whoever has waited longest gets the
// least chances.
int WaitForOthers(void*, int looks) {
  using namespace std::chrono_literals;
  constexpr std::chrono::milliseconds pause = 3ms, patience = 30s;
  if (looks * pause >= patience) return 0;
  std::this_thread::sleep_for(pause);
  return 1;
}

}  // namespace

// Handles go from thread to thread, but serve one at a time: they need no locks of their own.
Database::Database(const std::string& file, int flags) : handle_(file, flags | SQLite::OPEN_NOMUTEX) {
  sqlite3_busy_handler(handle_.getHandle(), WaitForOthers, nullptr);
}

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
