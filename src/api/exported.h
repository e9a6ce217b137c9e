#pragma once

#include <cxxabi.h>

#include <algorithm>
#include <cfenv>
#include <cstddef>
#include <exception>
#include <functional>
#include <initializer_list>
#include <memory>
#include <source_location>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>
#include <utility>

#include "library/tlibrary.h"
#include "platform/parallel/host_calls.h"
#include "platform/text/messages.h"
#include "platform/text/reasons.h"
#include "platform/text/words.h"
#include "tqor/library.h"

class TCgats;
class TColTransf;
class TInk;
class TInkLimit;
class TProc;
class TProcLink;
class TProcRefinement;

using LibraryHandle = std::shared_ptr<TQorLibrary>;

// A text from a host; null is an empty one.
inline std::string_view View(const char* text) { return text ? text : ""; }

// Whether the host gives null for none of them.
inline bool AreGiven(std::initializer_list<const void*> places) {
  return std::ranges::find(places, nullptr) == places.end();
}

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

// A function of the host that is asked or told how far the work has come, as the library calls it: without
// the locks that other calls wait for. Null when he gives none.
template <class Result, class... Values>
std::function<Result(Values...)> FromHost(std::function<Result(Values...)> function) {
  if (!function) return {};
  return [function = std::move(function)](Values... values) -> Result {
    const TQor::AskingHost asking;
    return function(values...);
  };
}
template <class... Values>
std::function<void(Values...)> ToProgress(int (*progress)(void* context, Values...), void* context) {
  if (!progress) return {};
  return [=](Values... values) {
    const TQor::AskingHost asking;
    progress(context, values...);
  };
}

// ---- no empty answer without a reason ----

// What hosts call it.
template <class Object>
inline constexpr std::string_view kKind = "an object";
template <>
inline constexpr std::string_view kKind<TLibrary> = "a library";
template <>
inline constexpr std::string_view kKind<TProc> = "a process";
template <>
inline constexpr std::string_view kKind<TProcLink> = "a device link";
template <>
inline constexpr std::string_view kKind<TInk> = "an ink";
template <>
inline constexpr std::string_view kKind<TCgats> = "a table";
template <>
inline constexpr std::string_view kKind<TColTransf> = "a strategy";
template <>
inline constexpr std::string_view kKind<TProcRefinement> = "a refinement";
template <>
inline constexpr std::string_view kKind<TInkLimit> = "an ink limitation";

// An empty object, a null pointer or a number below 0.
template <class Result>
bool IsNothing(const Result& answer) {
  if constexpr (std::is_signed_v<Result>)
    return answer < 0;
  else if constexpr (requires { answer == nullptr; })
    return answer == nullptr;
  else
    return false;
}

// The body of a frame, as its type tells of the exported function that it stands in.
void ReportLack(std::string_view kind, const std::type_info& body);
void ReportSilence(const std::type_info& body);

// The answer of a function without a frame.
void ReportSilence(std::source_location function);
template <class Result>
Result Told(Result answer, std::source_location function = std::source_location::current()) {
  if (IsNothing(answer)) ReportSilence(function);
  return answer;
}

// Tells the host a reason in the place that it gives, and in the error list; an empty one is none.
void Explain(std::string* place, const std::string& reason);
void Explain(char* buffer, const std::string& reason);

// ---- frames ----

// Numbers are rounded to the nearest as long as it stands, and then as the host's thread does it: searches
// for inks would end elsewhere. Threads that are begun meanwhile keep that.
class UsualRounding {
 public:
  UsualRounding() : isOther_(!RoundsToNearest()) {
    if (!isOther_) return;
    std::fegetenv(&ofHost_);
    std::fesetround(FE_TONEAREST);
  }
  ~UsualRounding() {
    if (isOther_) std::fesetenv(&ofHost_);
  }
  UsualRounding(const UsualRounding&) = delete;

 private:
  // Takes less time than asking, and sees what hosts set for vectors alone.
  static bool RoundsToNearest() {
    const volatile double one = 1, little = 1e-20;
    return one + little == one && one - little == one;
  }

  const bool isOther_;
  std::fenv_t ofHost_;
};

// What the body answers. An exception gives the value `otherwise`, and the error list tells of it: none
// reaches the host.
template <class Result, class Body>
Result Guarded(Result otherwise, Body&& body) {
  const UsualRounding rounding;
  const std::size_t messages = CountReasons();
  try {
    Result answer = std::forward<Body>(body)();
    if (IsNothing(answer) && CountReasons() == messages) ReportSilence(typeid(Body));
    return answer;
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
  if (!object) {
    ReportLack(kKind<std::remove_const_t<Object>>, typeid(Body));
    return otherwise;
  }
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
