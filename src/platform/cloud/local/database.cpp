/*
 * Measures what a transaction costs: a wait for others is timed apart and restarts the deadline,
 * memory is added up against the allowance, and a prepared statement moves from the idle pool into
 * one Rows and back.
 */
#include "platform/cloud/local/database.h"

namespace Cloud::Local {

template <class Work>
void Database::WaitForOthers(Work&& work) {
  const auto begin = Clock::now();
  work();
  if (!allowance_) return;
  const auto now = Clock::now();
  allowance_->waited += now - begin;
  end_ = now + allowance_->time;
  handle_->LimitTime(allowance_->time);
}

void Database::Begin(Purpose purpose, Allowance* allowance) {
  allowance_ = allowance;
  taken_ = 0;
  WaitForOthers([&] { handle_->Begin(purpose); });
}

void Database::Lock(const std::string& what) {
  WaitForOthers([&] { handle_->Lock(what); });
}

void Database::CheckTime() const {
  if (allowance_ && Clock::now() > end_) throw TooCostly();
}

void Database::Take(std::size_t bytes) {
  taken_ += bytes;
  if (allowance_ && taken_ > allowance_->memory)
    throw TooCostly("The answer is too large: ask for less at once");
}

Database::Statements::node_type Database::Lend(const std::string& sql) {
  CheckTime();
  // Extracting takes the statement out of the pool, so a second Rows with the same SQL gets
  // another one instead of disturbing this one.
  if (auto statement = idle_.extract(sql)) return statement;
  return idle_.extract(idle_.emplace(sql, handle_->Prepare(sql)));
}

Rows::~Rows() {
  statement_.Reset();
  database_.idle_.insert(std::move(lent_));
}

}  // namespace Cloud::Local
