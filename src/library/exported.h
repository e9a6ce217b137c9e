#pragma once

#include <exception>
#include <memory>
#include <string_view>
#include <utility>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "tqor/library.h"

// A text from a host; null is an empty one.
inline std::string_view View(const char* text) { return text ? text : ""; }

// The frame of every exported function: its body runs on the object behind the handle. An empty handle gives
// the value `otherwise`, and so does an exception, of which the error list tells: none reaches the host.
template <class Object, class Result, class Body>
Result Exported(const std::shared_ptr<Object>& object, Result otherwise, Body&& body) {
  if (!object) return otherwise;
  try {
    return std::forward<Body>(body)(*object);
  } catch (const std::exception& failure) {
    error_mess_fl(failure.what());
    return otherwise;
  }
}

template <class Result, class Body>
Result Exported(const std::shared_ptr<TQorLibrary>& handle, Result otherwise, Body&& body) {
  return Exported(handle ? handle->Get() : nullptr, std::move(otherwise), std::forward<Body>(body));
}
