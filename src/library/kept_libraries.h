#pragma once

#include <chrono>
#include <map>
#include <memory>

#include "platform/files/paths.h"
#include "tqor/library.h"

// Libraries that stay open between the calls of a host, one for each root. For one thread at a time.
class KeptLibraries {
 public:
  // Takes over what other programs have changed. A library that somebody else holds as well stays as it is,
  // and its root is opened anew; so it is after 12 hours, with another curve root, and each time when the
  // variable TQOR_ALWAYS_REFRESH is set. Null for a root that does not open, and the error tells why.
  std::shared_ptr<TQorLibrary> Open(const fs::path& root, const fs::path& curveRoot, TQor::InitError& error);

  void Clear() { libraries_.clear(); }

 private:
  using Clock = std::chrono::steady_clock;
  struct Kept {
    std::shared_ptr<TQorLibrary> library;
    Clock::time_point since;
  };
  static bool IsOutdated(const Kept& kept);

  std::map<fs::path, Kept> libraries_;
};
