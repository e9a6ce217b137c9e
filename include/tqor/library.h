#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "tqor/export.h"

// Opening a library: a folder tree that holds colour resources. Texts are UTF-8.

class TLibrary;

namespace TQor {

enum class InitError : std::int32_t {
  None = 0,
  NotLoaded = -1,       // a store of the library could not be read
  NoAreas = -2,         // no root, or its folders "r" and "w" are not both there
  NoProcessIndex = -3,  // neither area holds "cmn/zelqor_proc.res", also when the root does not exist
  OtherCurveRoot = -4   // the library is open with another curve root
};

enum class SynchronizationResult : std::int32_t {
  Failed = -1,
  NothingChanged = 0,
  Synchronized = 1,
  Blocked = 2
};

// While it lives, no library of the same root takes over changes of other programs.
class SynchronizationBlocker;

// Which data a library holds. Times are milliseconds since 1970.
struct QorVersionInfo {
  std::int32_t majorVersion = -1, minorVersion = -1, buildNumber = -1;
  std::int64_t creationTimestamp = 0, installTimestamp = 0;
};

}  // namespace TQor

// An open library. Copies stand for the same opening; the library unloads when the last of them goes. Objects
// that came from it stay good.
class TQOR_EXPORT TQorLibrary {
 public:
  // For the engine itself.
  std::shared_ptr<TLibrary> Get() const;

 private:
  friend class TLibraryFactory;
  struct Opening;
  explicit TQorLibrary(std::shared_ptr<Opening> opening) : opening_(std::move(opening)) {}

  std::shared_ptr<Opening> opening_;
};

// The library of that root, which all who open it share; empty when it cannot be opened. Without a curve root
// it is the folder "zel_data_dgc_v010" beside the root. `synchronize` takes over what other programs have
// changed; `forceNew` opens the root anew, beside those who have it open.
TQOR_EXPORT std::shared_ptr<TQorLibrary> TQor_Init(const std::string& root, const std::string& curveRoot = {},
                                                   TQor::InitError* error = nullptr, bool synchronize = false,
                                                   bool forceNew = false);
