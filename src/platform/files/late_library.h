#pragma once

#include <string>

// A shared library that most programs never need, and that brings many others along: it is loaded when
// somebody does. It stays until the program ends, and so do the functions.
class LateLibrary {
 public:
  explicit LateLibrary(const char* file);

  template <class Function>
  void Find(const char* name, Function*& function) {
    function = reinterpret_cast<Function*>(FindSymbol(name));
  }

  // Why it can't be used; empty when everything was found.
  const std::string& GetFailure() const { return failure_; }

 private:
  void* FindSymbol(const char* name);

  void* const library_;
  std::string failure_{};
};
