#pragma once

#include <SQLiteCpp/SQLiteCpp.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

namespace Cloud::Local {

// A handle of a database file, which keeps the statements that it has compiled. Waits up to 30 s for others.
class Database {
 public:
  Database(const std::string& file, int flags);

  void Execute(const std::string& sql) { handle_.exec(sql); }

 private:
  friend class Rows;
  using Statements = std::unordered_multimap<std::string, SQLite::Statement>;  // by their SQL

  Statements::node_type Lend(const std::string& sql);

  SQLite::Database handle_;
  Statements idle_;
};

struct Blob {
  std::string_view bytes;  // must outlive the rows
};

// A statement at work, with what it finds.
class Rows {
 public:
  template <class... Arguments>
  Rows(Database& database, const std::string& sql, const Arguments&... arguments)
      : database_(database), statement_(database.Lend(sql)) {
    (Bind(arguments), ...);
  }
  ~Rows();
  Rows(const Rows&) = delete;

  // The value of the next parameter.
  void Bind(const std::string& value) { Statement().bind(++bound_, value); }
  void Bind(std::int64_t value) { Statement().bind(++bound_, value); }
  void Bind(Blob value);

  bool Next() { return Statement().executeStep(); }
  int Change() { return Statement().exec(); }  // instead of Next: the number of rows changed
  std::string Text(int column) const { return Statement().getColumn(column).getString(); }  // empty for NULL
  std::string_view Bytes(int column) const;  // until the next row
  std::int64_t Number(int column) const { return Statement().getColumn(column).getInt64(); }
  bool IsNull(int column) const { return Statement().isColumnNull(column); }

 private:
  SQLite::Statement& Statement() const { return statement_.mapped(); }

  Database& database_;
  Database::Statements::node_type statement_;
  int bound_ = 0;
};

template <class... Arguments>
int Change(Database& database, const std::string& sql, const Arguments&... arguments) {
  return Rows(database, sql, arguments...).Change();
}

}  // namespace Cloud::Local
