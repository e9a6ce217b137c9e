#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/cloud/local/database.h"

namespace Cloud::Local {

// Thrown by whatever finds that a request cannot be done; the request's answer. Never leaves the backend.
struct Refused {
  int status;
  std::string message;
};

std::int64_t Now();      // milliseconds since 1970 UTC
std::string RandomId();  // 36 lower-case characters
std::string Sha256(std::string_view text);

// The database of a repository: "repository.sqlite" in its folder. Opens a handle at the first request and
// keeps one for each request in progress. Nothing else in this process may open the file: closing it would
// drop SQLite's locks.
class Storage {
 public:
  enum class Purpose { Read, Write };

  explicit Storage(std::string folder) : folder_(std::move(folder)) {}

  // Makes folder and database when missing.
  std::optional<Refused> Create();
  // Does the work in one transaction. Nothing when that is on disk; otherwise nothing was changed.
  std::optional<Refused> Transact(Purpose purpose, const std::function<void(Database&)>& work);

 private:
  std::unique_ptr<Database> Take();
  void Keep(std::unique_ptr<Database> handle);

  std::string folder_;
  std::mutex mutex_;
  std::vector<std::unique_ptr<Database>> idle_;
};

}  // namespace Cloud::Local
