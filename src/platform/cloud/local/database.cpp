#include "platform/cloud/local/database.h"

namespace Cloud::Local {

Database::Statements::node_type Database::Lend(const std::string& sql) {
  if (auto statement = idle_.extract(sql)) return statement;
  return idle_.extract(idle_.emplace(sql, handle_->Prepare(sql)));
}

Rows::~Rows() {
  statement_.Reset();
  database_.idle_.insert(std::move(lent_));
}

}  // namespace Cloud::Local
