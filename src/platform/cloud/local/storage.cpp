/*
 * Runs pieces of work as database transactions and turns what they throw into a returned answer.
 * Transact passes the work through the retries of TryToTransact to TransactOnce, which takes an
 * idle handle or opens one, begins, works, commits and puts the handle back. The mutex guards only
 * the list of idle handles; a handle in use belongs to one request alone.
 */
#include "platform/cloud/local/storage.h"

#include <openssl/evp.h>

#include <array>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <ctime>

#include "platform/cloud/local/sqlite.h"
#include "platform/parallel/forks.h"

namespace Cloud::Local {
namespace {

// Transact compares with this status to tell failures nobody foresaw from refusals that mean
// something.
constexpr int kOutOfOrder = 500;

// Turns what the work throws into an answer.
template <class Work>
std::optional<Refused> Attempt(Work&& work) {
  try {
    work();
    return std::nullopt;
  } catch (const Refused& refused) {
    return refused;
  } catch (const TooCostly& failure) {
    return Refused{413, failure.what()};
  } catch (const Unavailable& failure) {
    return Refused{503, std::string("Repository: ") + failure.what()};
  } catch (const std::exception& failure) {
    return Refused{kOutOfOrder, std::string("Repository: ") + failure.what()};
  }
}

}  // namespace

std::int64_t Now() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

std::string DateText(std::int64_t time) {
  const std::time_t seconds = time / 1000;
  std::tm utc;
  gmtime_r(&seconds, &utc);
  std::array<char, 32> text;
  std::strftime(text.data(), text.size(), "%FT%T.", &utc);
  // Adding 1000 keeps the leading zeros: 5 ms become "1005" and then "005".
  return text.data() + std::to_string(1000 + time % 1000).substr(1) + 'Z';
}

std::string RandomId() { return boost::uuids::to_string(boost::uuids::random_generator()()); }

// The hash is 32 raw bytes, not hexadecimal text.
std::string Sha256(std::string_view text) {
  const TQor::NoFork whole;  // OpenSSL locks what all threads use
  std::string hash(32, '\0');
  EVP_Digest(text.data(), text.size(), reinterpret_cast<unsigned char*>(hash.data()), nullptr, EVP_sha256(),
             nullptr);
  return hash;
}

Storage::Storage(const std::string& folder) : Storage(StoreInFolder(folder)) {}

std::optional<Refused> Storage::Create() {
  return Attempt([&] {
    const TQor::NoFork whole;
    store_->Create();
  });
}

std::optional<Refused> Storage::Transact(Purpose purpose, const std::function<void(Database&)>& work,
                                         Allowance* allowance) {
  auto refused = TryToTransact(purpose, work, allowance);
  // A removal may fail because the disk is full, and then only removing makes room. So it alone
  // gets a second try while the reserve is given up; the second answer replaces the first.
  if (refused && refused->status == kOutOfOrder && purpose == Purpose::Remove)
    store_->UseReserve([&] { refused = TryToTransact(purpose, work, allowance); });
  return refused;
}

std::optional<Refused> Storage::TryToTransact(Purpose purpose, const std::function<void(Database&)>& work,
                                              Allowance* allowance) {
  return Attempt([&] {
    constexpr int kAttempts = 5;
    // Four attempts may be interrupted here; the fifth, behind the loop, lets the exception out to
    // Attempt.
    for (int attempt = 1; attempt < kAttempts; ++attempt) {
      try {
        return TransactOnce(purpose, work, allowance);
      } catch (const Interrupted&) {
        DropIdle();  // what has cut one connection has often cut them all
      }
    }
    TransactOnce(purpose, work, allowance);
  });
}

void Storage::TransactOnce(Purpose purpose, const std::function<void(Database&)>& work,
                           Allowance* allowance) {
  const TQor::NoFork whole;  // a child has its parent's locks of the database in mind, but does not hold them
  auto database = Take();
  try {
    database->Begin(purpose, allowance);
    work(*database);
    database->Commit();
  } catch (const Refused&) {
    // A refusal comes from the work, not from a broken connection, so the handle can serve again.
    database->Rollback();
    Keep(std::move(database));
    throw;
  }  // after any other exception the handle is closed, which rolls back too
  Keep(std::move(database));
}

std::unique_ptr<Database> Storage::Take() {
  {
    std::lock_guard lock(mutex_);
    if (!idle_.empty()) {
      auto database = std::move(idle_.back());
      idle_.pop_back();
      return database;
    }
  }
  // Opened after the mutex is released, so that a slow opening holds up no other request.
  return std::make_unique<Database>(store_->Open());
}

void Storage::Keep(std::unique_ptr<Database> database) {
  // A handle that has grown is closed on return instead of being kept.
  if (database->HasGrown()) return;
  std::lock_guard lock(mutex_);
  idle_.push_back(std::move(database));
}

void Storage::DropIdle() {
  const TQor::NoFork whole;
  std::lock_guard lock(mutex_);
  idle_.clear();
}

}  // namespace Cloud::Local
