#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/cloud/response.h"
#include "platform/cloud/values.h"

namespace Cloud {

class Backend;

// What a search compares or gives back: a property, or one of these, which every node has from the
// repository: "nodeId", "name", "nodeType", "parentNodeId", "createdBy", "createdByFirstName",
// "createdByLastName", "createdByEmail", "state", "modificationDate", "repo-accountNumber",
// "repo-repositoryID", "isTempCalibrationObject" (it lies below "Temp", or where none of its type belongs),
// "contentVersion" (of the stream "content", 0 without one) and "customContent" (names of the other streams).
//
// A field of type Nested is split at its full stops: "standardization.masterStandard.inkName" is member
// "inkName" of member "masterStandard" of property "standardization". Hits nest it in the same way.
class Field {
 public:
  Field() = default;
  Field(PropertyType type, std::string name) : type_(type), name_(std::move(name)) {}
  PropertyType Type() const { return type_; }
  const std::string& Name() const { return name_; }

 private:
  PropertyType type_ = PropertyType::Plain;
  std::string name_;
};

// A condition over fields. Texts in Nested fields compare with A to Z folded, all other values as equal JSON.
class Query {
 public:
  struct Term;  // the condition as data, for backends

  Query() = default;
  explicit Query(std::shared_ptr<const Term> top) : top_(std::move(top)) {}
  static const Query& sEmpty;  // neutral for && and ||; alone it matches everything

  friend Query operator&&(const Query& a, const Query& b);
  friend Query operator||(const Query& a, const Query& b);
  const Term* Top() const { return top_.get(); }  // null when empty

 private:
  std::shared_ptr<const Term> top_;
};
Query operator==(const Field& field, const nlohmann::json& value);
// The opposite: also true where the field is missing.
Query operator!=(const Field& field, const nlohmann::json& value);

struct Hits {
  std::vector<nlohmann::json> hits;  // objects, ascending "nodeId"; a field the node lacks is left out
  int total = 0;                     // all matches, whatever the page
};

class SearchAPI {
 public:
  explicit SearchAPI(std::shared_ptr<Backend> backend) : backend_(std::move(backend)) {}

  // accountId empty: every account the user may read. after: "nodeId" of the last hit of the page before.
  // instead: what to ask of a hit that is too large to be answered; without any fields the search fails.
  TResponse<Hits> QueryAndSelect(const std::string& accountId, const Query& query,
                                 const std::vector<Field>& fields, int limit = 10000,
                                 const std::string& after = {}, std::vector<Field> instead = {}) const;

 private:
  TResponse<Hits> FindInParts(const std::string& accountId, const Query& query, std::vector<Field> fields,
                              int limit, std::string after, std::vector<Field> instead) const;

  std::shared_ptr<Backend> backend_;
};

}  // namespace Cloud
