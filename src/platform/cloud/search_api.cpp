#include "platform/cloud/search_api.h"

#include "platform/cloud/backend.h"
#include "platform/cloud/ready.h"

namespace Cloud {
namespace {

using Term = Query::Term;

// Long chains of || stay flat, so that neither reading nor destroying them recurses deeply.
void Append(Term& joined, const std::shared_ptr<const Term>& part) {
  if (part->kind == joined.kind)
    joined.parts.insert(joined.parts.end(), part->parts.begin(), part->parts.end());
  else
    joined.parts.push_back(part);
}

std::shared_ptr<const Term> Join(Term::Kind kind, const std::shared_ptr<const Term>& a,
                                 const std::shared_ptr<const Term>& b) {
  if (!a || !b) return a ? a : b;
  auto joined = std::make_shared<Term>(Term{.kind = kind});
  Append(*joined, a);
  Append(*joined, b);
  return joined;
}

}  // namespace

const Query& Query::sEmpty = *new Query;

Query operator&&(const Query& a, const Query& b) { return Query(Join(Term::Kind::All, a.top_, b.top_)); }

Query operator||(const Query& a, const Query& b) { return Query(Join(Term::Kind::Any, a.top_, b.top_)); }

Query operator==(const Field& field, const nlohmann::json& value) {
  return Query(std::make_shared<Term>(Term{.kind = Term::Kind::Equal, .field = field, .value = value}));
}

Query operator!=(const Field& field, const nlohmann::json& value) {
  return Query(std::make_shared<Term>(Term{.kind = Term::Kind::Unequal, .field = field, .value = value}));
}

std::shared_future<WebSocketServer::TResponse<Hits>> SearchAPI::QueryAndSelect(
    const std::string& accountId, const Query& query, const std::vector<Field>& fields, int limit,
    const std::string& after) const {
  return Ready(backend_->Told(backend_->Search(accountId, query, fields, limit, after)));
}

}  // namespace Cloud
