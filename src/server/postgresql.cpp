/*
 * Runs a repository's SQL, written for SQLite, on PostgreSQL through libpq. A store checks the
 * database's mark, then hands a fresh connection to a handle, whose pipeline is shared by the
 * statements prepared on it. Sending and awaiting are separate steps, so a failure may surface in
 * a later call than the one that caused it. Statement failures become exceptions in one place,
 * chosen by SQLSTATE and by whether a commit was under way.
 */
#include "server/postgresql.h"

#include <libpq-fe.h>

#include <array>
#include <boost/algorithm/string/replace.hpp>
#include <cctype>
#include <cstdlib>
#include <deque>
#include <vector>

#include "platform/cloud/local/schema.h"
#include "platform/text/words.h"

namespace Server {
namespace {

using Cloud::Local::Blob;
using Cloud::Local::Interrupted;
using Cloud::Local::Purpose;
using Cloud::Local::Refused;
using Cloud::Local::TooCostly;
using Cloud::Local::Unavailable;

using Connection = std::unique_ptr<PGconn, decltype([](PGconn* connection) { PQfinish(connection); })>;
using Result = std::unique_ptr<PGresult, decltype([](PGresult* result) { PQclear(result); })>;

// What SQLite writes otherwise: parameters are ? or, used more than once, ?1.
std::string WithNumberedParameters(const std::string& sql) {
  // "a = ? AND b = ?" becomes "a = $1 AND b = $2". The digit of "?1" is copied by the loop and
  // doesn't advance the count, so a statement must keep to one form: "?1, ?" would give "$1, $1".
  std::string numbered;
  int number = 0;
  for (std::size_t i = 0; i < sql.size(); ++i) {
    if (sql[i] != '?') {
      numbered += sql[i];
      continue;
    }
    numbered += '$';
    const bool hasNumber = i + 1 < sql.size() && std::isdigit(static_cast<unsigned char>(sql[i + 1]));
    if (!hasNumber) numbered += std::to_string(++number);
  }
  return numbered;
}

std::string Tables() {
  std::string sql = std::string(Cloud::Local::kSchema) + Cloud::Local::kAnswered;
  // Matches are literal, spaces and capitals included: ") STRICT, WITHOUT ROWID" shrinks to ")" in
  // two steps. Collation "C" compares bytes, as SQLite does by default; BIGINT has the 64 bits of
  // SQLite's integers.
  constexpr std::array<std::pair<const char*, const char*>, 5> words{{{" TEXT", " TEXT COLLATE \"C\""},
                                                                      {" INTEGER", " BIGINT"},
                                                                      {" BLOB", " BYTEA"},
                                                                      {", WITHOUT ROWID", ""},
                                                                      {") STRICT", ")"}}};
  for (const auto& [sqlite, postgresql] : words) boost::replace_all(sql, sqlite, postgresql);
  // Streams are compressed already, or not worth the time.
  return sql + "ALTER TABLE part ALTER data SET STORAGE EXTERNAL;";
}

// The comment on the table account, which no other program's table has.
const auto& kMark =
    *new std::string("Repository of colour objects, format " + std::to_string(Cloud::Local::kFormat));

// Whether the connection can still be used or not, a failure ends its transaction. Nothing was done, unless
// the connection broke during the commit.
[[noreturn]] void Fail(PGconn* connection, const PGresult* result, bool isCommitting = false) {
  const char* const field = PQresultErrorField(result, PG_DIAG_SQLSTATE);
  const std::string_view state = field ? field : "";
  const std::string message = result ? PQresultErrorMessage(result) : PQerrorMessage(connection);
  // Errors that libpq raises itself have no SQLSTATE, and neither has a missing result, so an
  // empty state counts as a cut.
  const bool isCut = state.empty() || state.starts_with("57P") || PQstatus(connection) == CONNECTION_BAD;
  const bool isInConflict = state.starts_with("40");
  // A conflict such as 40001 was rolled back by the server, even at commit. A cut during the
  // commit leaves the outcome unknown, so it goes on to Unavailable.
  if (isInConflict || (isCut && !isCommitting)) throw Interrupted(message);
  constexpr std::string_view queryCanceled = "57014", lockNotAvailable = "55P03";
  if (state == queryCanceled) throw TooCostly();
  if (isCut || state == lockNotAvailable) throw Unavailable(message);
  throw std::runtime_error(message);
}

bool IsDone(const PGresult* result) {
  const ExecStatusType status = PQresultStatus(result);
  return status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK;
}

// Runs statements; the first value of the last one, empty for none.
std::string Ask(PGconn* connection, const std::string& sql) {
  // PQexec runs several statements, stops at the first failure and returns the last result. It
  // isn't allowed in pipeline mode, so Ask must come before a Pipeline takes the connection.
  const Result result(PQexec(connection, sql.c_str()));
  if (!IsDone(result.get())) Fail(connection, result.get());
  return PQntuples(result.get()) > 0 ? PQgetvalue(result.get(), 0, 0) : "";
}

Connection Connect(const std::string& address) {
  // The address may say otherwise. A host that has vanished is given up in the time that a lock is.
  const std::array<const char*, 7> names{"connect_timeout",
                                         "tcp_user_timeout",
                                         "keepalives_idle",
                                         "dbname",
                                         "client_encoding",
                                         "fallback_application_name",
                                         nullptr};
  const std::array<const char*, 7> values{"10",   "30000",           "30",   address.c_str(),
                                          "UTF8", "tqor_repository", nullptr};
  // The final 1 lets dbname hold a whole connection string. It overrides the names before it and
  // yields to those after, so an address can change the timeouts but not the encoding.
  Connection connection(PQconnectdbParams(names.data(), values.data(), 1));
  if (PQstatus(connection.get()) != CONNECTION_OK) throw Unavailable(PQerrorMessage(connection.get()));
  const std::string patience = "'" + std::to_string(Cloud::Local::kPatience.count()) + "s'";
  // The second frees what a server that has vanished was changing.
  Ask(connection.get(),
      "SET lock_timeout = " + patience + "; SET idle_in_transaction_session_timeout = " + patience);
  return connection;
}

// to_regclass gives NULL for a missing table instead of failing, so empty means no table or no
// comment.
std::string MarkOf(PGconn* connection) {
  return Ask(connection, "SELECT obj_description(to_regclass('account'), 'pg_class')");
}

// Statements go out one after the other. Only who wants to know what one has found waits for the answers.
class Pipeline {
 public:
  explicit Pipeline(Connection connection) : connection_(std::move(connection)) {
    if (!PQenterPipelineMode(connection_.get())) Fail(connection_.get(), nullptr);
  }

  void Prepare(const std::string& name, const std::string& sql) {
    Sent(PQsendPrepare(connection_.get(), name.c_str(), sql.c_str(), 0, nullptr));
  }
  // libpq copies the values while sending, so callers may clear theirs afterwards; a null pointer
  // goes out as NULL. The final 1 asks for binary results, which Number relies on.
  void Run(const std::string& name, const std::vector<const char*>& values, const std::vector<int>& sizes,
           const std::vector<int>& formats) {
    Sent(PQsendQueryPrepared(connection_.get(), name.c_str(), static_cast<int>(values.size()), values.data(),
                             sizes.data(), formats.data(), 1));
  }
  void Run(const char* sql) {
    Sent(PQsendQueryParams(connection_.get(), sql, 0, nullptr, nullptr, nullptr, nullptr, 1));
  }
  // Also awaits changes queued earlier; a connection lost over any of them is then reported as
  // Unavailable, not Interrupted.
  void Commit() {
    isCommitting_ = true;
    Run("COMMIT");
    Await();
    isCommitting_ = false;
  }
  // What the last statement has found.
  Result Await() {
    // The sync makes the server answer what is queued. After two changes and a query waiting_ is
    // 3: three results are read, each followed by a null, and only the query's is kept. The first
    // failure is thrown.
    if (!PQpipelineSync(connection_.get())) Fail(connection_.get(), nullptr, isCommitting_);
    Result last;
    for (; waiting_ > 0; --waiting_) {
      last.reset(PQgetResult(connection_.get()));
      if (!IsDone(last.get())) Fail(connection_.get(), last.get(), isCommitting_);
      PQgetResult(connection_.get());  // the end of its results
    }
    const Result end(PQgetResult(connection_.get()));
    if (PQresultStatus(end.get()) != PGRES_PIPELINE_SYNC) Fail(connection_.get(), end.get(), isCommitting_);
    NoteSize(PQresultMemorySize(last.get()));
    return last;
  }

  // A connection never gives back the memory that its largest message took.
  void NoteSize(std::size_t size) { hasGrown_ |= size > 8'000'000; }
  bool HasGrown() const { return hasGrown_; }

 private:
  void Sent(int isSent) {
    if (!isSent) Fail(connection_.get(), nullptr, isCommitting_);
    ++waiting_;
  }

  Connection connection_;
  int waiting_ = 0;  // answers
  bool isCommitting_ = false, hasGrown_ = false;
};

// Parameters count from 0, so 0 is $1. Bind first, then call Next until it is false, or Change or
// CountChanged; Reset before asking for rows anew. The pipeline must outlive the statement.
class Statement : public Cloud::Local::Statement {
 public:
  Statement(Pipeline& pipeline, std::string name, const std::string& sql)
      : pipeline_(pipeline), name_(std::move(name)) {
    pipeline_.Prepare(name_, WithNumberedParameters(sql));
  }

  // A text that PostgreSQL cannot hold equals nothing, like NULL.
  void Bind(int parameter, const std::string& value) override {
    std::string& text = Keep(parameter, ToUtf8(value));
    const bool isHeld = text == value && text.find('\0') == std::string::npos;
    Set(parameter, isHeld ? text.data() : nullptr, text.size(), kBinary);
  }
  void Bind(int parameter, std::int64_t value) override {
    const std::string& text = Keep(parameter, std::to_string(value));
    Set(parameter, text.c_str(), text.size(), kText);
  }
  void Bind(int parameter, Blob value) override {
    // Not copied: the bytes must stay in place until the statement is sent.
    Set(parameter, value.bytes.data(), value.bytes.size(), kBinary);
  }
  bool Next() override {
    // Only the first call runs the statement. With two rows, row_ goes from -1 to 0, 1 and then 2,
    // which returns false.
    if (!found_) {
      Change();
      found_ = pipeline_.Await();
    }
    return ++row_ < PQntuples(found_.get());
  }
  // Doesn't wait, so a failure surfaces at the pipeline's next Await, perhaps another statement's
  // or the commit's.
  void Change() override { pipeline_.Run(name_, values_, sizes_, formats_); }
  int CountChanged() override {
    Change();
    // This statement was sent last, so the result is its own. The count comes as text; an empty
    // one reads as 0.
    return std::atoi(PQcmdTuples(pipeline_.Await().get()));
  }
  std::string Text(int column) const override { return std::string(Bytes(column)); }
  // The view points into found_ and ends with Reset. NULL looks empty here; IsNull tells them
  // apart.
  std::string_view Bytes(int column) const override {
    return {PQgetvalue(found_.get(), row_, column),
            static_cast<std::size_t>(PQgetlength(found_.get(), row_, column))};
  }
  // Numbers and truth values come with their highest byte first.
  std::int64_t Number(int column) const override {
    // Bytes 00 00 01 02 give 258. Only eight bytes keep a sign: BIGINT -1 returns as -1, a
    // four-byte -1 would become 4294967295.
    std::uint64_t number = 0;
    for (const char byte : Bytes(column)) number = number << 8 | static_cast<unsigned char>(byte);
    return static_cast<std::int64_t>(number);
  }
  bool IsNull(int column) const override { return PQgetisnull(found_.get(), row_, column); }
  void Reset() override {
    found_.reset();
    row_ = -1;
    kept_.clear();
    values_.clear();
    sizes_.clear();
    formats_.clear();
  }

 private:
  static constexpr int kText = 0, kBinary = 1;

  std::string& Keep(int parameter, std::string value) {
    // values_ points into these strings. A vector would move short ones, characters included, when
    // it grows.
    if (kept_.size() <= static_cast<std::size_t>(parameter)) kept_.resize(parameter + 1);
    return kept_[parameter] = std::move(value);
  }
  void Set(int parameter, const char* value, std::size_t size, int format) {
    pipeline_.NoteSize(size);
    const auto count = static_cast<std::size_t>(parameter) + 1;
    if (values_.size() < count) {
      values_.resize(count);
      sizes_.resize(count);
      formats_.resize(count);
    }
    values_[parameter] = value;
    sizes_[parameter] = static_cast<int>(size);
    formats_[parameter] = format;
  }

  Pipeline& pipeline_;
  std::string name_;
  std::deque<std::string> kept_;  // never moves them
  std::vector<const char*> values_;
  std::vector<int> sizes_, formats_;
  Result found_;
  int row_ = -1;
};

class Handle : public Cloud::Local::Handle {
 public:
  explicit Handle(Connection connection)
      : pipeline_(std::move(connection)),
        lock_(pipeline_, "lock", "SELECT pg_advisory_xact_lock(hashtextextended(?, 0))") {
    pipeline_.Await();  // a transaction can only begin when nothing is under way
  }

  // Whoever reads sees one moment. Whoever writes sees all that was done before his lock was granted.
  void Begin(Purpose purpose) override {
    // Repeatable read would take its snapshot when the lock is asked for, so a writer would miss
    // what was committed while he waited.
    pipeline_.Run(purpose == Purpose::Read ? "BEGIN ISOLATION LEVEL REPEATABLE READ, READ ONLY"
                                           : "BEGIN ISOLATION LEVEL READ COMMITTED");
  }
  void Commit() override { pipeline_.Commit(); }
  void Rollback() override {
    pipeline_.Run("ROLLBACK");
    pipeline_.Await();
  }
  void Lock(const std::string& what) override {
    // The lock ends with the transaction, without an unlock. Waiting beyond lock_timeout fails as
    // 55P03, thus Unavailable.
    lock_.Bind(0, what);
    lock_.Change();
    pipeline_.Await();
  }
  void LimitTime(std::chrono::milliseconds time) override {
    // LOCAL lasts until the transaction ends, so this goes after Begin. Each statement gets the
    // whole time; 0 lifts the limit.
    pipeline_.Run(("SET LOCAL statement_timeout = " + std::to_string(time.count())).c_str());
  }
  bool HasGrown() const override { return pipeline_.HasGrown(); }
  std::unique_ptr<Cloud::Local::Statement> Prepare(const std::string& sql) override {
    return std::make_unique<Statement>(pipeline_, std::to_string(++prepared_), sql);
  }

 private:
  Pipeline pipeline_;
  Statement lock_;
  int prepared_ = 0;
};

class Postgresql : public Cloud::Local::Store {
 public:
  explicit Postgresql(std::string address) : address_(std::move(address)) {}

  void Create() override {
    const Connection connection = Connect(address_);
    // Of two callers at once, the second waits here, then finds the mark and creates nothing.
    // Tables and mark are committed together; a failure closes the connection, which rolls back
    // both.
    Ask(connection.get(), "BEGIN; SELECT pg_advisory_xact_lock(hashtextextended('tables', 0))");
    if (MarkOf(connection.get()).empty())
      Ask(connection.get(), Tables() + "COMMENT ON TABLE account IS '" + kMark + "'");
    Ask(connection.get(), "COMMIT");
  }

  std::unique_ptr<Cloud::Local::Handle> Open() override {
    Connection connection = Connect(address_);
    // The format number is part of the mark, so tables of another format are refused too.
    if (MarkOf(connection.get()) != kMark)
      throw Refused{503, std::string("No repository in the database ") + PQdb(connection.get())};
    return std::make_unique<Handle>(std::move(connection));
  }

  bool HasOneWriter() const override { return false; }

 private:
  std::string address_;
};

}  // namespace

// Doesn't connect yet; an address that can't be reached shows as Unavailable in Create or Open.
std::unique_ptr<Cloud::Local::Store> StoreInPostgresql(const std::string& address) {
  return std::make_unique<Postgresql>(address);
}

}  // namespace Server
