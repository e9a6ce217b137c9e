/*
 * Builds search conditions as trees of shared terms and runs searches, in parts where one answer
 * would be too large. Comparisons make leaves; && and || join them and reuse the terms of both
 * sides. QueryAndSelect asks the backend once and on 413 lets FindInParts collect the hits in
 * smaller portions; either way the outcome passes through Told once.
 */
#include "platform/cloud/search_api.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/cloud/backend.h"

namespace Cloud {
namespace {

using Term = Query::Term;

constexpr int kDone = 200, kTooLarge = 413;

// Long chains of || stay flat, so that neither reading nor destroying them recurses deeply.
void Append(Term& joined, const std::shared_ptr<const Term>& part) {
  // (a || b) || c becomes one Any term with three parts, while an All term inside it stays a
  // single part.
  if (part->kind == joined.kind)
    joined.parts.insert(joined.parts.end(), part->parts.begin(), part->parts.end());
  else
    joined.parts.push_back(part);
}

std::shared_ptr<const Term> Join(Term::Kind kind, const std::shared_ptr<const Term>& a,
                                 const std::shared_ptr<const Term>& b) {
  // A null side is the empty query and drops out, so a loop may start from sEmpty with either
  // operator.
  if (!a || !b) return a ? a : b;
  auto joined = std::make_shared<Term>(Term{.kind = kind});
  Append(*joined, a);
  Append(*joined, b);
  return joined;
}

}  // namespace

// Never destroyed, so it can still be used while other static objects are torn down.
const Query& Query::sEmpty = *new Query;

Query operator&&(const Query& a, const Query& b) { return Query(Join(Term::Kind::All, a.top_, b.top_)); }

Query operator||(const Query& a, const Query& b) { return Query(Join(Term::Kind::Any, a.top_, b.top_)); }

Query operator==(const Field& field, const nlohmann::json& value) {
  return Query(std::make_shared<Term>(Term{.kind = Term::Kind::Equal, .field = field, .value = value}));
}

Query operator!=(const Field& field, const nlohmann::json& value) {
  return Query(std::make_shared<Term>(Term{.kind = Term::Kind::Unequal, .field = field, .value = value}));
}

TResponse<Hits> SearchAPI::QueryAndSelect(const std::string& accountId, const Query& query,
                                          const std::vector<Field>& fields, int limit,
                                          const std::string& after, std::vector<Field> instead) const {
  auto found = backend_->Search(accountId, query, fields, limit, after);
  // FindInParts needs a positive limit, or its clamp would have an upper bound below 1.
  if (found.status() == kTooLarge && limit > 0)
    found = FindInParts(accountId, query, fields, limit, after, std::move(instead));
  return backend_->Told(std::move(found));
}

// Repositories have a limit to what they answer at once. Whatever was too large is gone through in smaller
// parts to its end: else a few large objects would make everybody ask for the same ones again and again.
TResponse<Hits> SearchAPI::FindInParts(const std::string& accountId, const Query& query,
                                       std::vector<Field> fields, int limit, std::string after,
                                       std::vector<Field> instead) const {
  constexpr int kStep = 10, kFirst = 100;
  const Field id(PropertyType::Attribute, "nodeId");
  fields.push_back(id);
  // Must be read before the identifier is added, after which the list is never empty.
  const bool hasOther = !instead.empty();
  instead.push_back(id);
  Hits all;
  int most = kFirst, partsLeft = kStep;  // of that size
  for (bool isDone = false; !isDone;) {
    // The upper bound stays at least 1, because the loop ends once limit hits are there.
    most = std::clamp(most, 1, limit - static_cast<int>(all.hits.size()));
    auto part = backend_->Search(accountId, query, fields, most, after);
    while (part.status() == kTooLarge && most > 1) {
      most = std::max(most / kStep, 1);
      partsLeft = kStep;
      part = backend_->Search(accountId, query, fields, most, after);
    }
    // Even one hit is too large: ask for it with the smaller fields. The next part uses the full
    // ones again.
    if (part.status() == kTooLarge && hasOther) part = backend_->Search(accountId, query, instead, 1, after);
    if (part.status() != kDone) return part;
    Hits found = part.TakeResult();
    all.total = found.total;
    isDone = std::cmp_less(found.hits.size(), most);
    // Must come before the move below, which empties the hits.
    if (!found.hits.empty()) after = found.hits.back().at("nodeId").get<std::string>();
    std::ranges::move(found.hits, std::back_inserter(all.hits));
    isDone |= std::cmp_equal(all.hits.size(), limit);
    if (--partsLeft > 0) continue;
    // Ten parts went well, so try ten times the size: with limit 10000, from 100 to 1000. If that
    // is too large, the loop above goes back to 100.
    most = std::min(most, limit / kStep) * kStep;
    partsLeft = kStep;
  }
  return TResponse<Hits>(std::move(all));
}

}  // namespace Cloud
