/*
 * Converts requests, queries and answers to JSON and back. A request becomes an object whose one
 * member is named by the kName of its type; on the way back that name selects the alternative of
 * the variant. Bulks and query terms contain others of their kind, so their conversions call
 * themselves. Answers travel separately, as a tree of the same shape as the requests, and are put
 * into request objects that exist already.
 */
#include "platform/cloud/wire.h"

#include <memory>
#include <stdexcept>
#include <type_traits>
#include <variant>
#include <vector>

using nlohmann::json;

namespace Cloud {

void from_json(const json& json, PropertyType& type) { type = Wire::ToWhole<PropertyType>(json); }

void to_json(json& json, const Path& path) { json = path.Segments(); }
void from_json(const json& json, Path& path) { path = Path(json.get<std::vector<std::string>>()); }

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Property, name, value, type)

void to_json(json& json, const Node& node) {
  json = {{"type", node.Type()}, {"properties", node.Properties()}};
}
void from_json(const json& json, Node& node) {
  node = Node(json.at("properties").get<std::vector<Property>>(), json.at("type").get<std::string>());
}

// The first element is a number, so the pair becomes an array such as [0, "name"] and not an
// object with one member.
void to_json(json& json, const Field& field) { json = {field.Type(), field.Name()}; }
void from_json(const json& json, Field& field) {
  field = Field(json.at(0).get<PropertyType>(), json.at(1).get<std::string>());
}

namespace {

using Term = Query::Term;

json FromTerm(const Term& term) {
  // Starts as an array, so that a term without parts has [] and not null.
  json parts = json::array();
  for (const auto& part : term.parts) parts.push_back(FromTerm(*part));
  return {{"kind", term.kind}, {"field", term.field}, {"value", term.value}, {"parts", std::move(parts)}};
}

std::shared_ptr<const Term> ToTerm(const json& json) {
  Term term{Wire::ToWhole<Term::Kind>(json.at("kind")), json.at("field").get<Field>(), json.at("value")};
  // The cast in ToWhole accepts numbers that name no kind, so the range is checked before anything
  // can switch on it. This relies on Equal being the first kind and Any the last.
  if (term.kind < Term::Kind::Equal || term.kind > Term::Kind::Any) throw std::out_of_range("kind");
  for (const auto& part : json.at("parts")) term.parts.push_back(ToTerm(part));
  return std::make_shared<const Term>(std::move(term));
}

}  // namespace

// A query without a top term is null, and null is read as an empty query.
void to_json(json& json, const Query& query) {
  if (query.Top())
    json = FromTerm(*query.Top());
  else
    json = nullptr;
}
void from_json(const json& json, Query& query) { query = json.is_null() ? Query() : Query(ToTerm(json)); }

namespace Requests {

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(AddNode, path, node)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(AddNodes, path, children)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(GetNode, path)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(RenameNode, path, newName)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(MoveNode, path, targetFolder)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(DeleteNode, path, id)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(DeleteNodeById, id)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(GetProperty, path, name)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(DeleteProperty, path, name)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(PostContent, path, stream)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(GetContent, path, stream)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(JsonPatchNode, path, property)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(DeletePropertyValues, path, role, principals)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(GetUserRoles, path)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(GetACL, path)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(SetACL, path, entries)

void to_json(json& json, const SetProperty& set) {
  json = {{"path", set.path}, {"property", set.property}, {"state", set.state}};
}
void from_json(const json& json, SetProperty& set) {
  // Read by hand because of the state: ToWhole refuses a fraction such as 1.5, which the library's
  // own conversion would cut to 1.
  set = {json.at("path").get<Path>(), json.at("property").get<Property>(),
         Wire::ToWhole<int>(json.at("state"))};
}

void to_json(json& json, const PostContentStatus& status) {
  json = {{"path", status.path}, {"text", status.text}, {"size", status.size}};
}
void from_json(const json& json, PostContentStatus& status) {
  status = {json.at("path").get<Path>(), json.at("text").get<std::string>(),
            Wire::ToWhole<std::int64_t>(json.at("size"))};
}

void to_json(json& json, const Bulk& bulk) {
  // An empty bulk still gets an object, {}, instead of null.
  auto requests = json::object();
  for (const auto& [name, request] : bulk.requests) requests[name] = Wire::FromRequest(*request);
  json = {{"mode", bulk.mode}, {"requests", std::move(requests)}};
}
void from_json(const json& json, Bulk& bulk) {
  // The requests below are added to those that the bulk already holds; get<Bulk>() starts from a
  // fresh one.
  bulk.mode = Wire::ToWhole<BulkMode>(json.at("mode"));
  for (const auto& [name, request] : json.at("requests").items())
    bulk.requests.emplace(name, Wire::ToRequest(request));
}

}  // namespace Requests

namespace Wire {
namespace {

using What = decltype(RequestData::what);

template <std::size_t kind = 0>
What ToWhat(const std::string& name, const json& arguments) {
  // The index of an alternative must be known when compiling, so the search is a recursion over
  // templates instead of a loop. It tries one name after the other, and past the last alternative
  // it throws.
  if constexpr (kind < std::variant_size_v<What>) {
    using Kind = std::variant_alternative_t<kind, What>;
    return name == Kind::kName ? What(arguments.get<Kind>()) : ToWhat<kind + 1>(name, arguments);
  } else {
    throw std::invalid_argument("No such request: " + name);
  }
}

}  // namespace

std::pair<const std::string&, const json&> OnlyMember(const json& json) {
  if (!json.is_object() || json.size() != 1) throw std::invalid_argument("Not an object with one member");
  // The references point into the caller's object, which must outlive the pair. A temporary must
  // not be passed.
  const auto& [name, arguments] = *json.get_ref<const json::object_t&>().begin();
  return {name, arguments};
}

json FromRequest(const RepoAPIFunction& request) {
  return std::visit([](const auto& what) { return json::object({{what.kName, what}}); }, request.Data().what);
}

Request ToRequest(const json& json) {
  const auto [name, arguments] = OnlyMember(json);
  // For a bulk, ToWhat comes back here for each request inside.
  return std::make_shared<RepoAPIFunction>(nullptr, std::string(), RequestData{ToWhat(name, arguments)});
}

json FromAnswers(const RepoAPIFunction& request) {
  json answers = FromAnswer(request.GetResponse());
  // "parts" comes into being with the first child, so a request without children has none. A bulk
  // with one child "a" gives {"status": ..., "parts": {"a": {"status": ...}}} besides its result
  // or message.
  for (const auto& [name, child] : request.GetChildFunctions()) answers["parts"][name] = FromAnswers(*child);
  return answers;
}

void SetAnswers(const json& json, RepoAPIFunction& request) {
  // Results stay JSON here, whatever the function. The request is answered before its children, so
  // if a child's answer is missing and at() throws, those visited before keep what they were
  // given.
  request.SetResponse(ToAnswer<nlohmann::json>(json));
  for (const auto& [name, child] : request.GetChildFunctions()) SetAnswers(json.at("parts").at(name), *child);
}

}  // namespace Wire
}  // namespace Cloud
