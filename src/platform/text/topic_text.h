#pragma once

#include <cstddef>
#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

// The text of resource files and cache files: topics of named values, in file order.
//
//   [Warm~5fRed 2]
//   position=<TAB>0 3 1
//
// "[name]" begins a topic; the name goes to the last "]" of the line. "name=value" is an item of it; blanks
// and tabs around the name and before the value don't count. Other lines, and items before the first topic,
// are skipped; there are no comments. "\n" and "\r" stand for line ends, a backslash before any other
// character for that character.

// Whether names match in any letter case or only as they are.
enum class NameCase { any, exact };

struct RdbTopic {
  std::string name;
  std::vector<std::pair<std::string, std::string>> items;  // name and value

  // The value of the first item of that name; null without one.
  const std::string* Find(std::string_view item, NameCase letters = NameCase::any) const;
  // Replaces the value of that item, or adds a last one.
  void Set(std::string_view item, std::string_view value, NameCase letters = NameCase::any);
  // Removes every item of that name; false without one.
  bool Remove(std::string_view item, NameCase letters = NameCase::any);

  // Its lines; see TopicText::Format.
  std::string Format(std::string_view equals) const;

  bool operator==(const RdbTopic&) const = default;
};

// Topics keep their order, and looking one up takes the same time among thousands. Several may have the same
// name when they come from a text. A topic stays where it is in memory until one is removed.
class TopicText {
 public:
  // Any text parses, also one with a byte-order mark, with CR LF, or without a last line end.
  static TopicText Parse(std::string_view text);

  // `equals` stands between an item's name and value: "=\t" in resource files, "=" in cache files.
  std::string Format(std::string_view equals) const;

  const std::deque<RdbTopic>& Topics() const { return topics_; }

  // The first topic of that name; null without one. Its items may be changed, its name not.
  const RdbTopic* Find(std::string_view topic, NameCase letters = NameCase::any) const;
  RdbTopic* Find(std::string_view topic, NameCase letters = NameCase::any);

  // A new last topic without items. Older ones of that name go.
  RdbTopic& Add(std::string_view topic, NameCase letters = NameCase::any);

  // Removes every topic of that name; false without one. `walk`, a position in Topics(), stays on its topic;
  // when that goes, it moves to the one before (or to -1), so that a walk meets the next one as usual.
  bool Remove(std::string_view topic, NameCase letters = NameCase::any, std::ptrdiff_t* walk = nullptr);

 private:
  static constexpr std::size_t kNone = -1;

  std::size_t Position(std::size_t number) const;
  std::size_t Position(std::string_view topic, NameCase letters) const;
  RdbTopic& Append(std::string name);

  std::deque<RdbTopic> topics_;
  // Each topic has a number that it keeps when others go. They rise with the topics' order, and the index
  // finds them by the hash of the folded name.
  std::deque<std::size_t> numbers_;
  std::unordered_multimap<std::size_t, std::size_t> numbersByName_;
};

// The value of an item, its topic and its own name in any letter case. A missing item gives false and an
// empty value.
bool str_search_rdb(const TopicText& text, std::string_view topic, std::string_view item, std::string& value);
bool str_search_rdb_topic(const TopicText& text, std::string_view topic);
