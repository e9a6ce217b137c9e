#include "platform/cloud/local/sqlite.h"

#include <SQLiteCpp/SQLiteCpp.h>
#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <thread>
#include <utility>

#include "platform/cloud/local/schema.h"
#include "platform/parallel/forks.h"

namespace Cloud::Local {
namespace {

constexpr const char* kFile = "repository.sqlite";
constexpr const char* kReserve = "repository.sqlite-reserve";
constexpr int kApplicationId = 1414611794;  // "TQCR"

// SQLite's own waiting looks ever more seldom: while others are busy, whoever has waited longest gets the
// least chances.
int WaitForOthers(void* database, int looks) {
  constexpr std::chrono::milliseconds pause{3};
  if (looks * pause >= kPatience) return 0;
  // Before a transaction nothing is locked. Whoever waits for its turn may do so for long.
  std::optional<TQor::ForksMeanwhile> forks;
  if (sqlite3_txn_state(static_cast<sqlite3*>(database), nullptr) == SQLITE_TXN_NONE) forks.emplace();
  std::this_thread::sleep_for(pause);
  return 1;
}

// Some file systems don't tell.
std::uintmax_t FreeSpace(const std::string& folder) {
  std::error_code failure;
  const auto space = std::filesystem::space(folder, failure);
  return failure || space.capacity == 0 ? UINTMAX_MAX : space.available;
}

template <class Work>
auto Attempt(Work&& work) try {
  return work();
} catch (const SQLite::Exception& failure) {
  if (failure.getErrorCode() == SQLITE_BUSY) throw Unavailable(failure.what());
  if (failure.getErrorCode() == SQLITE_INTERRUPT) throw TooCostly();
  throw;
}

class SqliteStatement : public Statement {
 public:
  SqliteStatement(const SQLite::Database& database, const std::string& sql) : statement_(database, sql) {}

  void Bind(int parameter, const std::string& value) override { statement_.bind(parameter + 1, value); }
  void Bind(int parameter, std::int64_t value) override { statement_.bind(parameter + 1, value); }
  void Bind(int parameter, Blob value) override {
    statement_.bindNoCopy(parameter + 1, value.bytes.data(), static_cast<int>(value.bytes.size()));
  }
  bool Next() override {
    return Attempt([&] { return statement_.executeStep(); });
  }
  void Change() override { CountChanged(); }
  int CountChanged() override {
    return Attempt([&] { return statement_.exec(); });
  }
  std::string Text(int column) const override { return statement_.getColumn(column).getString(); }
  std::string_view Bytes(int column) const override {
    const SQLite::Column bytes = statement_.getColumn(column);
    return {static_cast<const char*>(bytes.getBlob()), static_cast<std::size_t>(bytes.getBytes())};
  }
  std::int64_t Number(int column) const override { return statement_.getColumn(column).getInt64(); }
  bool IsNull(int column) const override { return statement_.isColumnNull(column); }
  void Reset() override {
    statement_.tryReset();
    statement_.clearBindings();
  }

 private:
  SQLite::Statement statement_;
};

// Handles go from thread to thread, but serve one at a time: they need no locks of their own.
class SqliteHandle : public Handle {
 public:
  SqliteHandle(const std::string& folder, int flags)
      : folder_(folder), database_(folder + "/" + kFile, flags | SQLite::OPEN_NOMUTEX) {
    sqlite3_busy_handler(database_.getHandle(), WaitForOthers, database_.getHandle());
    Execute("PRAGMA foreign_keys=ON; PRAGMA synchronous=EXTRA");
    // A server has a dozen handles; what they don't keep, the system does. Deleted streams are not
    // overwritten, which would take as long as writing them.
    Execute("PRAGMA cache_size=-8000; PRAGMA secure_delete=FAST");
    Execute("PRAGMA journal_size_limit=64000000");
  }

  void Begin(Purpose purpose) override {
    sqlite3_progress_handler(database_.getHandle(), 0, nullptr, nullptr);  // of the transaction before
    Execute(purpose == Purpose::Read ? "BEGIN" : "BEGIN IMMEDIATE");
    if (purpose == Purpose::Write) LimitGrowth();
  }
  void Commit() override { Execute("COMMIT"); }
  void Rollback() override { Execute("ROLLBACK"); }
  void LimitTime(std::chrono::milliseconds time) override {
    constexpr int kSteps = 10'000;  // some hundred microseconds
    end_ = std::chrono::steady_clock::now() + time;
    sqlite3_progress_handler(database_.getHandle(), kSteps, IsOver, &end_);
  }
  void Lock(const std::string&) override {}  // whoever begins to write has the whole database
  std::unique_ptr<Statement> Prepare(const std::string& sql) override {
    return std::make_unique<SqliteStatement>(database_, sql);
  }
  bool HasGrown() const override { return false; }  // pages have a limit

  void Execute(const std::string& sql) {
    Attempt([&] { return database_.exec(sql); });
  }
  std::int64_t Pragma(const std::string& name) {
    return Attempt([&] { return database_.execAndGet("PRAGMA " + name).getInt64(); });
  }
  bool IsRepository() {
    return Pragma("application_id") == kApplicationId && Pragma("user_version") <= kFormat;
  }

 private:
  static int IsOver(void* end) {
    return std::chrono::steady_clock::now() > *static_cast<const std::chrono::steady_clock::time_point*>(end);
  }

  // What has been written takes room a second time when it gets its place in the database. Where there is
  // none, nothing goes on any more: so the database stops to grow before, and only what was removed makes
  // room in it.
  void LimitGrowth() {
    constexpr std::uintmax_t kForTheRest = 12'000'000;
    const bool wasFull = std::exchange(isFull_, FreeSpace(folder_) < kForTheRest);
    if (isFull_)
      Execute("PRAGMA max_page_count=1");  // which stands for those that it has
    else if (wasFull)
      Execute("PRAGMA max_page_count=1073741823");
  }

  const std::string folder_;
  SQLite::Database database_;
  std::chrono::steady_clock::time_point end_;
  bool isFull_ = false;
};

// Who may see what is for the roles in it to say, not for the users of the machine. A folder in which other
// things lie, too, is not closed to them. SQLite gives its other files the rights of this one.
void MakePrivately(const std::filesystem::path& folder) {
  std::filesystem::create_directories(folder);
  if (std::filesystem::is_empty(folder)) ::chmod(folder.c_str(), S_IRWXU);
  const int file = ::open((folder / kFile).c_str(), O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
  if (file >= 0) ::close(file);
}

void MakeTables(SqliteHandle& handle) {
  handle.Begin(Purpose::Write);
  if (handle.Pragma("application_id") == 0 && handle.Pragma("schema_version") == 0) {
    handle.Execute(kSchema);
    handle.Execute("PRAGMA application_id=" + std::to_string(kApplicationId));
    handle.Execute("PRAGMA user_version=" + std::to_string(kFormat));
  }
  handle.Execute(kAnswered);
  handle.Commit();
}

class Folder : public Store {
 public:
  explicit Folder(std::string folder) : folder_(std::move(folder)) {}

  void Create() override {
    const std::filesystem::path folder(folder_);
    if (!folder.is_absolute()) throw Refused{503, "Not the path of a folder from the root: " + folder_};
    MakePrivately(folder);
    SqliteHandle handle(folder_, SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
    MakeTables(handle);
    handle.Execute("PRAGMA journal_mode=WAL");  // in which nobody who reads keeps others from writing
    if (!handle.IsRepository()) throw Refused{503, "Another kind of database lies in " + folder_};
    constexpr std::uintmax_t kMostInReserve = 32'000'000;
    KeepReserve(std::min(kMostInReserve, FreeSpace(folder_) / 4));
  }

  std::unique_ptr<Handle> Open() override {
    try {
      return OpenOnce();
    } catch (const SQLite::Exception&) {  // whoever is first needs room, even to read
      std::unique_ptr<Handle> handle;
      UseReserve([&] { handle = OpenOnce(); });
      return handle;
    }
  }

  bool HasOneWriter() const override { return true; }

  void UseReserve(const std::function<void()>& work) override {
    std::error_code isMissing;
    const std::uintmax_t size = std::filesystem::file_size(Reserve(), isMissing);
    ::unlink(Reserve().c_str());
    try {
      work();
    } catch (...) {
      KeepReserve(isMissing ? 0 : size);
      throw;
    }
    KeepReserve(isMissing ? 0 : size);
  }

 private:
  std::unique_ptr<Handle> OpenOnce() const {
    try {
      auto handle = std::make_unique<SqliteHandle>(folder_, SQLite::OPEN_READWRITE);
      if (handle->IsRepository()) return handle;
    } catch (const SQLite::Exception& failure) {
      if (failure.getErrorCode() != SQLITE_CANTOPEN) throw;
    }
    throw Refused{503, "No repository in " + folder_};
  }

  std::string Reserve() const { return folder_ + "/" + kReserve; }
  void KeepReserve(std::uintmax_t size) const {
    const int file = ::open(Reserve().c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (file < 0) return;
    posix_fallocate(file, 0, static_cast<off_t>(std::min(size, FreeSpace(folder_))));
    ::close(file);
  }

  std::string folder_;
};

}  // namespace

std::unique_ptr<Store> StoreInFolder(const std::string& folder) { return std::make_unique<Folder>(folder); }

}  // namespace Cloud::Local
