#pragma once

#include <memory>
#include <string>

#include "tqor/curve.h"
#include "tqor/library.h"

// Functions of curves, which throw where others answer a failure.

using Library = std::shared_ptr<TQorLibrary>;

// What a call throws: its code and text; nothing for none.
template <class Function>
std::string FailureOf(const Function& call) {
  try {
    call();
  } catch (const TQor::CurveException& failure) {
    return std::to_string(static_cast<int>(failure.code)) + " " + failure.message;
  }
  return "";
}

// A function with a library, and what it throws for an unknown curve.
struct Call {
  const char* name;
  void (*run)(const Library&);
  const char* failure;
};
#define CALL(function, failure, ...)                                       \
  Call {                                                                   \
#function, [](const Library& l) { function(l, __VA_ARGS__); }, failure \
  }
