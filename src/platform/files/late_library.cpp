#include "platform/files/late_library.h"

#include <dlfcn.h>

LateLibrary::LateLibrary(const char* file) : library_(dlopen(file, RTLD_NOW | RTLD_LOCAL)) {
  if (library_) return;
  const char* const reason = dlerror();
  failure_ = reason ? reason : file;
}

LateLibrary::Symbol LateLibrary::Find(const char* name) {
  void* const found = library_ ? dlsym(library_, name) : nullptr;
  if (found || !failure_.empty()) return {found};
  const char* const reason = dlerror();
  failure_ = reason ? reason : name;
  return {nullptr};
}
