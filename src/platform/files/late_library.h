#pragma once

#include <string>

// A shared library that most programs never need, and that brings many others along: it is loaded when
// somebody does. It stays until the program ends, and so do the functions. Each library is a class of its
// own, with the functions that are in use as members.
class LateLibrary {
 public:
  explicit LateLibrary(const char* file);

  // Why it can't be used; empty when everything was found.
  const std::string& GetFailure() const { return failure_; }

 protected:
  // Becomes a function of the type that its member has.
  struct Symbol {
    void* address;
    template <class Function>
    operator Function*() const {
      return reinterpret_cast<Function*>(address);
    }
  };
  Symbol Find(const char* name);

 private:
  void* const library_;
  std::string failure_{};
};
