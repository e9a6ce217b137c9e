#include "platform/cloud/local/storage.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <chrono>
#include <filesystem>

namespace Cloud::Local {
namespace {

constexpr int kApplicationId = 1414611794;  // "TQCR"
constexpr int kFormat = 1;

// Identifiers are those of RandomId, times those of Now, texts UTF-8.
constexpr const char* kSchema = R"(
CREATE TABLE account  (id TEXT PRIMARY KEY, repository TEXT NOT NULL UNIQUE, company TEXT NOT NULL,
                       name TEXT NOT NULL, standard INTEGER NOT NULL) STRICT; -- 1: standard colour data
CREATE TABLE principal(id TEXT PRIMARY KEY, type INTEGER NOT NULL, first TEXT NOT NULL, last TEXT NOT NULL,
                       email TEXT NOT NULL, equipment TEXT NOT NULL) STRICT;  -- never deleted
CREATE TABLE token    (hash BLOB PRIMARY KEY, principal TEXT NOT NULL REFERENCES principal,
                       expires INTEGER NOT NULL) STRICT;                      -- SHA-256 of the token's text
CREATE TABLE member   (account TEXT NOT NULL REFERENCES account,
                       principal TEXT NOT NULL REFERENCES principal,
                       role INTEGER NOT NULL,                                 -- Cloud::Role, names the group
                       PRIMARY KEY (account, principal)) STRICT;
CREATE TABLE node     (id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES account,
                       parent TEXT REFERENCES node ON DELETE CASCADE,         -- NULL: CalibrationRoot()
                       name TEXT NOT NULL, type TEXT NOT NULL,                -- folders: "Folder"
                       state INTEGER NOT NULL, modified INTEGER NOT NULL, creator TEXT NOT NULL,
                       UNIQUE (parent, name)) STRICT;
CREATE INDEX node_name ON node (account, type, name);
CREATE INDEX node_parent ON node (account, type, parent);
CREATE TABLE property (node TEXT NOT NULL REFERENCES node ON DELETE CASCADE, name TEXT NOT NULL,
                       value TEXT NOT NULL,                                   -- compact JSON
                       PRIMARY KEY (node, name)) STRICT, WITHOUT ROWID;
CREATE TABLE role     (node TEXT NOT NULL REFERENCES node ON DELETE CASCADE, name TEXT NOT NULL,
                       principal TEXT NOT NULL, PRIMARY KEY (node, name, principal)) STRICT;
CREATE TABLE access   (node TEXT NOT NULL REFERENCES node ON DELETE CASCADE, position INTEGER NOT NULL,
                       principal TEXT NOT NULL, rights TEXT NOT NULL, PRIMARY KEY (node, position)) STRICT;
CREATE TABLE content  (id TEXT PRIMARY KEY, node TEXT NOT NULL REFERENCES node ON DELETE CASCADE,
                       stream TEXT NOT NULL, version INTEGER,                 -- NULL: upload not completed
                       created INTEGER NOT NULL, size INTEGER,                -- NULL: nothing uploaded
                       UNIQUE (node, stream, version)) STRICT;
CREATE TABLE part     (content TEXT NOT NULL REFERENCES content ON DELETE CASCADE,
                       position INTEGER NOT NULL, data BLOB NOT NULL,         -- the bytes from this position on
                       PRIMARY KEY (content, position)) STRICT;
CREATE INDEX upload ON content (created) WHERE version IS NULL;
)";
// What clients were answered that might ask again. Older repositories are without it.
constexpr const char* kAnswered = R"(
CREATE TABLE IF NOT EXISTS answered(principal TEXT NOT NULL REFERENCES principal, once TEXT NOT NULL,
                                    at INTEGER NOT NULL, answers TEXT NOT NULL,   -- JSON
                                    PRIMARY KEY (principal, once)) STRICT;
CREATE INDEX IF NOT EXISTS answered_at ON answered (at);
)";

std::int64_t Pragma(Database& database, const std::string& name) {
  Rows row(database, "PRAGMA " + name);
  row.Next();
  return row.Number(0);
}

constexpr const char* kFile = "repository.sqlite";

// Who may see what is for the roles in it to say, not for the users of the machine. A folder in which other
// things lie, too, is not closed to them. SQLite gives its other files the rights of this one.
void MakePrivately(const std::filesystem::path& folder) {
  std::filesystem::create_directories(folder);
  if (std::filesystem::is_empty(folder)) ::chmod(folder.c_str(), S_IRWXU);
  const int file = ::open((folder / kFile).c_str(), O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
  if (file >= 0) ::close(file);
}

std::unique_ptr<Database> Open(const std::string& folder, int flags) {
  auto database = std::make_unique<Database>(folder + "/" + kFile, flags);
  database->Execute("PRAGMA foreign_keys=ON; PRAGMA synchronous=EXTRA");
  // Room for the nodes of a large repository. Deleted streams are not overwritten, which would take as long
  // as writing them.
  database->Execute("PRAGMA cache_size=-32000; PRAGMA secure_delete=FAST");
  return database;
}

bool IsRepository(Database& database) {
  return Pragma(database, "application_id") == kApplicationId && Pragma(database, "user_version") <= kFormat;
}

void MakeSchema(Database& database) {
  database.Execute("BEGIN IMMEDIATE");
  if (Pragma(database, "application_id") == 0 && Pragma(database, "schema_version") == 0) {
    database.Execute(kSchema);
    database.Execute("PRAGMA application_id=" + std::to_string(kApplicationId));
    database.Execute("PRAGMA user_version=" + std::to_string(kFormat));
  }
  database.Execute(kAnswered);
  database.Execute("COMMIT");
}

// Turns what the work throws into an answer.
template <class Work>
std::optional<Refused> Attempt(Work&& work) {
  try {
    work();
    return std::nullopt;
  } catch (const Refused& refused) {
    return refused;
  } catch (const SQLite::Exception& failure) {
    const bool busy = failure.getErrorCode() == SQLITE_BUSY;
    return Refused{busy ? 503 : 500, std::string("Repository: ") + failure.what()};
  } catch (const std::exception& failure) {
    return Refused{500, std::string("Repository: ") + failure.what()};
  }
}

}  // namespace

std::int64_t Now() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

std::string RandomId() { return boost::uuids::to_string(boost::uuids::random_generator()()); }

std::string Sha256(std::string_view text) {
  std::string hash(32, '\0');
  EVP_Digest(text.data(), text.size(), reinterpret_cast<unsigned char*>(hash.data()), nullptr, EVP_sha256(),
             nullptr);
  return hash;
}

std::optional<Refused> Storage::Create() {
  return Attempt([&] {
    const std::filesystem::path folder(folder_);
    if (!folder.is_absolute()) throw Refused{503, "Not the path of a folder from the root: " + folder_};
    MakePrivately(folder);
    auto database = Open(folder_, SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
    MakeSchema(*database);
    if (!IsRepository(*database)) throw Refused{503, "Another kind of database lies in " + folder_};
    Keep(std::move(database));
  });
}

std::optional<Refused> Storage::Transact(Purpose purpose, const std::function<void(Database&)>& work) {
  return Attempt([&] {
    auto database = Take();
    try {
      database->Execute(purpose == Purpose::Write ? "BEGIN IMMEDIATE" : "BEGIN");
      work(*database);
      database->Execute("COMMIT");
    } catch (const Refused&) {
      database->Execute("ROLLBACK");
      Keep(std::move(database));
      throw;
    }  // after any other exception the handle is closed, which rolls back too
    Keep(std::move(database));
  });
}

std::unique_ptr<Database> Storage::Take() {
  {
    std::lock_guard lock(mutex_);
    if (!idle_.empty()) {
      auto handle = std::move(idle_.back());
      idle_.pop_back();
      return handle;
    }
  }
  try {
    auto database = Open(folder_, SQLite::OPEN_READWRITE);
    if (IsRepository(*database)) return database;
  } catch (const SQLite::Exception& failure) {
    if (failure.getErrorCode() != SQLITE_CANTOPEN) throw;
  }
  throw Refused{503, "No repository in " + folder_};
}

void Storage::Keep(std::unique_ptr<Database> handle) {
  std::lock_guard lock(mutex_);
  idle_.push_back(std::move(handle));
}

}  // namespace Cloud::Local
