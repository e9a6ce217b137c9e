#include "api/kept_texts.h"
#include "platform/parallel/forks.h"

#include <map>
#include <mutex>

const char* const* KeepTexts(const std::vector<std::string>& texts) {
  static TQor::MutexOverForks mutex;
  static auto& lists = *new std::map<std::vector<std::string>, std::vector<const char*>>;
  const std::scoped_lock lock(mutex);
  const auto [entry, isNew] = lists.try_emplace(texts);
  if (isNew)
    for (const std::string& text : entry->first)
      entry->second.push_back(text.empty() ? nullptr : text.c_str());
  return entry->second.data();
}
