#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>

#include "api/exported.h"
#include "inklimit/inklimit_log.h"

// What the functions about ink limitations have in common.

class TInkLimit;

using LimitHandle = std::shared_ptr<TInkLimit>;
using ConstLimitHandle = std::shared_ptr<const TInkLimit>;

// What functions answer when they fail: -1, or something empty.
template <class Result>
Result Failure() {
  if constexpr (std::is_enum_v<Result> || std::is_same_v<Result, int>)
    return Result{-1};
  else
    return {};
}

// What the log tells of a call. Of its failure it tells the name.
struct Call {
  std::string_view name;
  int level;
  std::string_view line;
};

// The frame of all functions: the body runs on the object and answers nothing when it fails.
template <class Result, class Object, class Body, class... Values>
Result Run(const Call& call, const std::shared_ptr<Object>& object, Body&& body, const Values&... values) {
  ILLogMessage(call.level, call.line, values...);
  std::string problem = "Error";
  Result answer = Exported(object, Failure<Result>(), [&](auto& found) {
    problem = "Unhandled exception";
    std::optional<Result> result = std::forward<Body>(body)(found);
    problem = result ? "" : "Error";
    return result ? *std::move(result) : Failure<Result>();
  });
  if (!problem.empty()) ILLogError("API - %s in %s", problem, call.name);
  return answer;
}
