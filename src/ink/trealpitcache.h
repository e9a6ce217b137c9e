#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "library/tqorobj.h"
#include "platform/parallel/forks.h"

class TPit;

// The dot gains of a library, by name in any letter case. Each is read once, whatever becomes of its file
// later. Any thread may ask.
class TRealPitCache : public TQorObj {
 public:
  using TQorObj::TQorObj;

  // Without a file of that name, or with a damaged one, it has no dot gain. Null for an empty name only.
  std::shared_ptr<const TPit> Get(std::string_view name);

 private:
  TQor::MutexOverForks mutex_;
  std::map<std::string, std::shared_ptr<const TPit>> pits_;
};
