#pragma once

#include <exception>
#include <string>
#include <utility>

#include "api/exported.h"
#include "curve/tcurvefactory.h"

// The frame of the exported functions of curves. Other exported functions answer a failure; these throw it.

using CurveError = TQor::CurveException::ErrorCode;

// What `work` answers to the curves of the library.
template <class Work>
auto WithCurves(const LibraryHandle& library, const Work& work) {
  const auto curves = library ? library->Get()->GetCurveFactory() : nullptr;
  if (!curves) throw TQor::CurveException(CurveError::NoLibrary, "No library handle");
  try {
    return work(*curves);
  } catch (const std::exception& failure) {
    throw TQor::CurveException(Mavel::Exception{failure.what()});
  }
}

// What `work` answers to one curve; `absent` when there is none.
template <class Answer, class Work>
Answer WithCurve(const LibraryHandle& library, const std::string& name, TQor::CurveType type, Answer absent,
                 const Work& work) {
  return WithCurves(library, [&](TCurveFactory& curves) -> Answer {
    const auto curve = curves.GetCurve(name, type);
    return curve ? work(*curve) : absent;
  });
}

// A status of 0 or more; one below is thrown.
inline int Checked(int status, const char* failure) {
  if (status < 0) throw TQor::CurveException(CurveError(status), failure);
  return status;
}
inline TQor::CurveWarning Warning(int status, const char* failure) {
  return TQor::CurveWarning(Checked(status, failure));
}
inline TQor::CurveWarning Require(bool done, const char* failure) {
  return Warning(done ? 0 : static_cast<int>(CurveError::Failed), failure);
}

// The status of `work`, of which a failure is thrown with the reasons that were told meanwhile. That of an
// unknown curve says enough.
template <class Work>
TQor::CurveWarning WarningWithReasons(const char* failure, const Work& work) {
  const std::size_t before = CountReasons();
  const int status = work();
  const bool isKnown = status < 0 && status != static_cast<int>(CurveError::NoCurve);
  const std::string reasons = isKnown ? ReasonsSince(before) : "";
  return Warning(status, (failure + (reasons.empty() ? "" : ": " + reasons)).c_str());
}

// The status of a function of mavel.h for one curve.
template <class Function, class... Arguments>
TQor::CurveWarning CurveStatus(const LibraryHandle& library, const std::string& name, TQor::CurveType type,
                               const char* failure, const Function& function, Arguments&&... arguments) {
  const int status =
      WithCurve(library, name, type, static_cast<int>(CurveError::NoCurve), [&](TQor::TCurve& curve) {
        return function(curve.GetResourceHandle(), std::forward<Arguments>(arguments)...);
      });
  return Warning(status, failure);
}

// Texts of a host; null is an empty one.
inline std::string Text(const char* text) { return std::string(View(text)); }
