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
  const std::size_t reasons = CountReasons();
  std::optional<Result> result;
  const bool threw = !Guarded(false, [&] {
    if (object) result = std::forward<Body>(body)(*object);
    return true;
  });
  if (threw)
    ILLogError("API - Unhandled exception in %s", call.name);
  else if (!result)
    ILLogError("API - Error in %s", call.name);
  Result answer = result ? *std::move(result) : Failure<Result>();
  if (IsNothing(answer) && CountReasons() == reasons)
    error_mess_fl(std::string(call.name) + " has no answer. The log of ink limitations tells more.");
  return answer;
}
