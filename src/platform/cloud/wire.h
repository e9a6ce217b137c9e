#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <utility>

#include "platform/cloud/backend.h"

// What a library and a repository server say to each other, as JSON. A call is an object with one member,
// which names the function of Backend and holds its arguments:
//
//   {"Search": {"accountId": "...", "query": null, "fields": [[0, "name"]], "limit": 100, "after": ""}}
//
// and so is a request inside of "Run". An answer has a status, and a result when that is 200, else a message.
// Functions that read throw a std::exception for what nobody would have written.
namespace Cloud {

namespace Wire {

// A number of JSON may be too large for any of C++, whose conversion then does as it likes.
template <class Number>
Number ToWhole(const nlohmann::json& json) {
  if (!json.is_number_integer()) throw std::out_of_range("Not a whole number");
  return static_cast<Number>(json.get<std::int64_t>());
}

}  // namespace Wire

inline void from_json(const nlohmann::json& json, UserType& type) { type = Wire::ToWhole<UserType>(json); }
inline void from_json(const nlohmann::json& json, EquipmentType& type) {
  type = Wire::ToWhole<EquipmentType>(json);
}

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(UserInfo, name, id, email, type, equipmentType)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Account, accountId, repositoryId, companyCode, accountName, member,
                                   standardColorData, canPublish)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(SignedInUser, user, groups)

void to_json(nlohmann::json& json, const Field& field);
void from_json(const nlohmann::json& json, Field& field);
void to_json(nlohmann::json& json, const Query& query);
void from_json(const nlohmann::json& json, Query& query);

namespace Wire {

// The name of a call or request, and its arguments, which stay where they are.
std::pair<const std::string&, const nlohmann::json&> OnlyMember(const nlohmann::json& json);

nlohmann::json FromRequest(const RepoAPIFunction& request);
// It belongs to no backend: one is given it to run.
Request ToRequest(const nlohmann::json& json);

// Long results are handed on, not copied.
inline nlohmann::json FromResult(Hits hits) {
  return {{"hits", std::move(hits.hits)}, {"total", hits.total}};
}
template <class Result>
nlohmann::json FromResult(Result result) {
  return result;
}
template <class Result>
Result ToResult(nlohmann::json json) {
  if constexpr (std::is_same_v<Result, Hits>)
    return {std::move(json.at("hits").get_ref<nlohmann::json::array_t&>()), ToWhole<int>(json.at("total"))};
  else
    return json;
}

template <class Result>
nlohmann::json FromAnswer(TResponse<Result> answer) {
  if (answer.status() == 200) return {{"status", 200}, {"result", FromResult(answer.TakeResult())}};
  return {{"status", answer.status()}, {"message", answer.message()}};
}

template <class Result>
TResponse<Result> ToAnswer(nlohmann::json json) {
  const int status = ToWhole<int>(json.at("status"));
  if (status == 200) return TResponse<Result>(ToResult<Result>(std::move(json.at("result"))));
  return {status, json.at("message").get<std::string>()};
}

// The answers to a request and to all inside of it.
nlohmann::json FromAnswers(const RepoAPIFunction& request);
void SetAnswers(const nlohmann::json& json, RepoAPIFunction& request);

}  // namespace Wire
}  // namespace Cloud
