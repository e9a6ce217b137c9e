#include "library/tconfig.h"

#include <mutex>

#include "library/tlibrary.h"
#include "platform/resourcedb/cache_file.h"
#include "platform/text/numbers.h"

namespace {

// Neither names of topics nor of items hold a line end.
std::string Place(std::string_view topic, std::string_view key) {
  return std::string(topic).append("\n").append(key);
}

}  // namespace

TConfig::TConfig(const TLibrary& library) {
  const fs::path file = library.GetPath("cmn", "qor.cfg", {}, "w");
  if (file.empty()) return;
  TCacheFile config(file, false);
  for (const RdbTopic* topic = config.ScanTopics(true); topic; topic = config.ScanTopics(false))
    for (const auto& [key, value] : topic->items)
      if (std::string_view text = value; const auto number = ScanNumber<int>(text))
        settings_.emplace(Place(topic->name, key), *number);
}

int TConfig::GetInt(std::string_view topic, std::string_view key, int otherwise, Default kind) const {
  const std::string place = Place(topic, key);
  if (const auto setting = settings_.find(place); setting != settings_.end()) return setting->second;
  if (kind == Default::own) return otherwise;
  {
    const std::shared_lock lock(mutex_);
    if (const auto known = defaults_.find(place); known != defaults_.end()) return known->second;
  }
  const std::unique_lock lock(mutex_);
  return defaults_.emplace(place, otherwise).first->second;
}
