#pragma once

#include <map>
#include <string>
#include <string_view>

#include "library/settings.h"
#include "platform/parallel/forks.h"
#include "platform/resourcedb/cache_file.h"

class TLibrary;

// The settings of a library, which the optional file "qor.cfg" of its write area holds. It is read once;
// later changes of the file count for the next configuration. Any number of threads may ask.
class TConfig {
 public:
  explicit TConfig(const TLibrary& library);

  // The setting; the default when the file has none. A default once given stays the answer to everybody who
  // has none of his own.
  enum class Default { shared, own };
  int GetInt(std::string_view topic, std::string_view key, int otherwise,
             Default kind = Default::shared) const;
  // All that the file tells.
  std::string ToText() const;

 private:
  const TCacheFile file_;

  using Values = std::map<std::string, int, std::less<>>;
  mutable TQor::MutexOverForks mutex_;
  mutable std::map<std::string, Values, std::less<>> given_;  // by topic and key
};

// What the configuration of the library tells. After the unloading it has none, and this is the default.
int GetSetting(const TLibrary& library, const Setting& setting);
