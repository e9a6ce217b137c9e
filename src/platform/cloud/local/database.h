#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <unordered_map>

namespace Cloud::Local {

// Thrown by whatever finds that a request cannot be done; the request's answer. Never leaves the backend.
struct Refused {
  int status;
  std::string message;
};

// Others kept the database locked, or it cannot be reached.
struct Unavailable : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Nothing of the transaction was done, and the next attempt may well succeed.
struct Interrupted : Unavailable {
  using Unavailable::Unavailable;
};

// The work takes more than its allowance. What it has done is undone.
struct TooCostly : std::runtime_error {
  using std::runtime_error::runtime_error;
  TooCostly() : TooCostly("This takes too long: ask for less at once") {}
};

inline constexpr std::chrono::seconds kPatience{30};  // how long to wait for others

// What a transaction may cost at most. Time is that in which others wait for it, not it for others.
struct Allowance {
  std::chrono::milliseconds time;
  std::size_t memory;                            // bytes of what it reads
  std::chrono::steady_clock::duration waited{};  // told afterwards: for others
};

// Remove: writing that makes room, which goes on where a disk is full.
enum class Purpose { Read, Write, Remove };

struct Blob {
  std::string_view bytes;  // must outlive the rows
};

// A statement of one kind of database. Parameters and columns are counted from 0.
class Statement {
 public:
  virtual ~Statement() = default;
  virtual void Bind(int parameter, const std::string& value) = 0;
  virtual void Bind(int parameter, std::int64_t value) = 0;
  virtual void Bind(int parameter, Blob value) = 0;
  virtual bool Next() = 0;
  virtual void Change() = 0;
  virtual int CountChanged() = 0;
  virtual std::string Text(int column) const = 0;
  virtual std::string_view Bytes(int column) const = 0;
  virtual std::int64_t Number(int column) const = 0;
  virtual bool IsNull(int column) const = 0;
  virtual void Reset() = 0;
};

// A handle of one kind of database. After an exception it only serves to be closed, which undoes the
// transaction.
class Handle {
 public:
  virtual ~Handle() = default;
  virtual void Begin(Purpose purpose) = 0;
  virtual void Commit() = 0;
  virtual void Rollback() = 0;
  // Lets one transaction at a time change what the text stands for, and see all that the ones before it did.
  virtual void Lock(const std::string& what) = 0;
  // Statements of this transaction that run for longer end by TooCostly.
  virtual void LimitTime(std::chrono::milliseconds time) = 0;
  virtual std::unique_ptr<Statement> Prepare(const std::string& sql) = 0;
  // It has grown by what passed through it, and had better be closed.
  virtual bool HasGrown() const = 0;
};

// Where a repository's tables lie.
class Store {
 public:
  virtual ~Store() = default;
  virtual void Create() = 0;                   // the tables, when they are missing
  virtual std::unique_ptr<Handle> Open() = 0;  // refuses with 503 where there is no repository
  virtual bool HasOneWriter() const = 0;       // at a time; else one for each Lock
  // On a full disk removing takes room, too: some is kept for that alone.
  virtual void UseReserve(const std::function<void()>& work) { work(); }
};

// A handle with the statements that it has prepared.
class Database {
 public:
  explicit Database(std::unique_ptr<Handle> handle) : handle_(std::move(handle)) {}

  void Begin(Purpose purpose, Allowance* allowance);
  void Commit() { handle_->Commit(); }
  void Rollback() { handle_->Rollback(); }
  void Lock(const std::string& what);

  // For work that takes long without a statement, and for what it keeps in memory. Throw TooCostly.
  void CheckTime() const;
  void Take(std::size_t bytes);
  void GiveBack(std::size_t bytes) { taken_ -= bytes; }

  // Each statement keeps memory here and in the database.
  bool HasGrown() const { return idle_.size() > 200 || handle_->HasGrown(); }

 private:
  friend class Rows;
  using Clock = std::chrono::steady_clock;
  using Statements = std::unordered_multimap<std::string, std::unique_ptr<Statement>>;  // by their SQL

  Statements::node_type Lend(const std::string& sql);
  template <class Work>
  void WaitForOthers(Work&& work);

  std::unique_ptr<Handle> handle_;
  Statements idle_;
  Allowance* allowance_ = nullptr;  // null: no limits
  Clock::time_point end_;
  std::size_t taken_ = 0;
};

// A statement at work, with what it finds.
class Rows {
 public:
  template <class... Arguments>
  Rows(Database& database, const std::string& sql, const Arguments&... arguments)
      : database_(database), lent_(database.Lend(sql)), statement_(*lent_.mapped()) {
    (Bind(arguments), ...);
  }
  ~Rows();
  Rows(const Rows&) = delete;

  // The value of the next parameter.
  template <class Value>
  void Bind(const Value& value) {
    statement_.Bind(bound_++, value);
  }

  bool Next() { return statement_.Next(); }
  // Instead of Next. A failure may show as late as in the commit, unless the changed rows are counted.
  void Change() { statement_.Change(); }
  int CountChanged() { return statement_.CountChanged(); }
  std::string Text(int column) const { return statement_.Text(column); }         // empty for NULL
  std::string_view Bytes(int column) const { return statement_.Bytes(column); }  // until the next row
  std::int64_t Number(int column) const { return statement_.Number(column); }
  bool IsNull(int column) const { return statement_.IsNull(column); }

 private:
  Database& database_;
  Database::Statements::node_type lent_;
  Statement& statement_;
  int bound_ = 0;
};

template <class... Arguments>
void Change(Database& database, const std::string& sql, const Arguments&... arguments) {
  Rows(database, sql, arguments...).Change();
}

template <class... Arguments>
int CountChanged(Database& database, const std::string& sql, const Arguments&... arguments) {
  return Rows(database, sql, arguments...).CountChanged();
}

}  // namespace Cloud::Local
