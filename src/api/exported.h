#pragma once

#include <cxxabi.h>

#include <exception>
#include <memory>
#include <string_view>
#include <utility>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "tqor/library.h"

// A text from a host; null is an empty one.
inline std::string_view View(const char* text) { return text ? text : ""; }

// What the body answers. An exception gives the value `otherwise`, and the error list tells of it: none
// reaches the host.
template <class Result, class Body>
Result Guarded(Result otherwise, Body&& body) {
  try {
    return std::forward<Body>(body)();
  } catch (const std::exception& failure) {
    error_mess_fl(failure.what());
  } catch (const abi::__forced_unwind&) {
    throw;  // the host cancels this thread
  } catch (...) {
    error_mess_fl("A callback threw something other than an exception");
  }
  return otherwise;
}

// The frame of every exported function with a handle: its body runs on the object behind that. An empty
// handle gives the value `otherwise`, too.
template <class Object, class Result, class Body>
Result Exported(const std::shared_ptr<Object>& object, Result otherwise, Body&& body) {
  if (!object) return otherwise;
  return Guarded(std::move(otherwise), [&]() -> Result { return std::forward<Body>(body)(*object); });
}

template <class Result, class Body>
Result Exported(const std::shared_ptr<TQorLibrary>& handle, Result otherwise, Body&& body) {
  return Exported(handle ? handle->Get() : nullptr, std::move(otherwise), std::forward<Body>(body));
}
