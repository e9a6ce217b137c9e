#pragma once

#include <map>
#include <shared_mutex>
#include <string>
#include <string_view>

class TLibrary;

// The settings of a library, which the optional file "qor.cfg" of its write area holds. They are read once;
// later changes of the file count for the next configuration. Any number of threads may ask.
class TConfig {
 public:
  explicit TConfig(const TLibrary& library);

  // The setting; the default when the file has none. A default once given stays the answer to everybody,
  // unless it is the asker's own.
  enum class Default { shared, own };
  int GetInt(std::string_view topic, std::string_view key, int otherwise,
             Default kind = Default::shared) const;

 private:
  using Settings = std::map<std::string, int, std::less<>>;  // by topic, line end and key

  Settings settings_;
  mutable std::shared_mutex mutex_;
  mutable Settings defaults_;
};
