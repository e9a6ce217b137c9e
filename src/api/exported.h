#pragma once

#include <cxxabi.h>

#include <cstddef>
#include <exception>
#include <functional>
#include <memory>
#include <string_view>
#include <type_traits>
#include <utility>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "platform/text/words.h"
#include "tqor/library.h"

using LibraryHandle = std::shared_ptr<TQorLibrary>;

// A text from a host; null is an empty one.
inline std::string_view View(const char* text) { return text ? text : ""; }

// An answer for a host; the place is null when it does not want it.
template <class T>
void Write(T* place, const std::type_identity_t<T>& value) {
  if (place) *place = value;
}

// The same for a text, into a buffer of 256 bytes. 0, or -1 when the host gets none.
inline int WriteText(char* buffer, std::string_view text) {
  constexpr std::size_t kBufferSize = 256;
  if (!buffer) return -1;
  strncpy_w0(buffer, kBufferSize, text);
  return text.empty() ? -1 : 0;
}

// Tells a host how far the work has come; null when it does not want to know.
template <class... Values>
std::function<void(Values...)> ToProgress(int (*progress)(void* context, Values...), void* context) {
  if (!progress) return {};
  return [=](Values... values) { progress(context, values...); };
}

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
Result Exported(const LibraryHandle& handle, Result otherwise, Body&& body) {
  return Exported(handle ? handle->Get() : nullptr, std::move(otherwise), std::forward<Body>(body));
}

// The frame of those that cannot fail: 0, or -1 without the object.
template <class Object, class Body>
int Do(const std::shared_ptr<Object>& object, Body&& body) {
  return Exported(object, -1, [&](auto& found) {
    std::forward<Body>(body)(found);
    return 0;
  });
}
