#include "library/tconfig.h"

#include <mutex>

#include "library/tlibrary.h"

TConfig::TConfig(const TLibrary& library) : file_(library.GetPath("cmn", "qor.cfg", "cfg", "w"), false) {}

int TConfig::GetInt(std::string_view topic, std::string_view key, int otherwise, Default kind) const {
  if (kind == Default::shared) {
    const std::scoped_lock lock(mutex_);
    if (const auto values = given_.find(topic); values != given_.end())
      if (const auto value = values->second.find(key); value != values->second.end()) return value->second;
  }
  const int value = file_.Search<int>(topic, key).value_or(otherwise);
  const std::scoped_lock lock(mutex_);
  int& given = given_[std::string(topic)].try_emplace(std::string(key), value).first->second;
  if (kind == Default::own) given = value;
  return given;
}

std::string TConfig::ToText() const {
  TCacheFile file = file_;
  std::string text;
  for (const RdbTopic* topic = file.ScanTopics(true); topic; topic = file.ScanTopics(false))
    text += TCacheFile::TopicAsText(*topic);
  return text;
}

int GetSetting(const TLibrary& library, const Setting& setting) {
  const auto& [topic, key, otherwise] = setting;
  const auto config = library.GetConfig();
  return config ? config->GetInt(topic, key, otherwise, TConfig::Default::own) : otherwise;
}
