#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

enum class NameCase { any, exact };                        // how names are compared
struct RdbTopic {
  std::string name;
  std::vector<std::pair<std::string, std::string>> items;  // name and value in file order
  const std::string* Find(std::string_view item, NameCase = NameCase::any) const;  // value of the first item of that name; null without one
};

// The content of a resource file or a cache file. Look-up of a topic is hashed.
class TopicText {
 public:
  static TopicText Parse(std::string_view text);           // any text parses; two topics of one name both stay
  std::string Format(std::string_view equals) const;       // "=\t" for resource files, "=" for cache files
  const std::vector<RdbTopic>& Topics() const;             // in file order: the walk of
  const RdbTopic* Find(std::string_view topic, NameCase = NameCase::any) const;  // the first of that name
  RdbTopic* Find(std::string_view topic, NameCase = NameCase::any);              // its items may be changed, not its name
  RdbTopic& Add(std::string_view topic, NameCase = NameCase::any);     // a new last topic without items; an older one of that name goes
  bool Remove(std::string_view topic, NameCase = NameCase::any);
};

// A whole name, never its beginning, in any letter case. A missing item gives false and an empty value.
bool str_search_rdb(const TopicText& text, std::string_view topic, std::string_view item, std::string& value);
bool str_search_rdb_topic(const TopicText& text, std::string_view topic);
