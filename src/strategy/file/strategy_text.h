#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "platform/text/topic_text.h"
#include "tqor/inkinfo.h"

// How values stand in the files of strategies, and two ways to go over such a file. One function that takes
// either way writes and reads the same items.

// ---- the form of a value ----

// Names are escaped; a spacedName keeps its blanks.
enum class Text { plain, name, spacedName, process };
struct Decimals {
  int count;
};
// In columns, with two blanks behind each; the second form begins with their number. As Decimals, they have
// more digits where they would not read back equal.
struct Tenths {};
struct CountedTenths {};

// Also numbers of enumerations, and flags as 0 or 1.
template <class T>
concept WholeNumber = std::integral<T> || std::is_enum_v<T>;

template <WholeNumber T>
std::string ToText(T value) {
  return std::to_string(static_cast<std::int64_t>(value));
}
std::string ToText(const std::string& text, Text form);
std::string ToText(double value, Decimals form);
std::string ToText(const std::vector<double>& values);  // as exact as older engines can read them
std::string ToText(const std::vector<double>& values, CountedTenths form);
std::string ToText(const std::array<double, 3>& values, Tenths form);
template <std::size_t N>
std::string ToText(const std::array<double, N>& values, Decimals form) {
  std::string text;
  for (const double value : values) text += (text.empty() ? "" : " ") + ToText(value, form);
  return text;
}

// What is no number reads as 0.
std::int64_t ToNumber(std::string_view text);
template <WholeNumber T>
void FromText(std::string_view text, T& value) {
  value = static_cast<T>(ToNumber(text));
}
void FromText(std::string_view text, std::string& value, Text form);
void FromText(std::string_view text, double& value, Decimals form);
void FromText(std::string_view text, std::vector<double>& values);
void FromText(std::string_view text, std::vector<double>& values, CountedTenths form);
void FromText(std::string_view text, std::span<double> values);
template <std::size_t N, class Form>
void FromText(std::string_view text, std::array<double, N>& values, Form) {
  FromText(text, std::span<double>(values));
}

// ---- going over a file ----

struct InkItems {
  std::string_view book, ink;
  Text bookForm = Text::name, inkForm = Text::spacedName;
};
// The item that tells how many elements there are, and what their topics are called before the number.
struct ListItems {
  std::string_view count, topic;
  bool tellsNone = true;
};

class TopicWriter {
 public:
  static constexpr bool kReads = false;

  explicit TopicWriter(TopicText& to) : file(to) {}

  void Topic(std::string_view name) { topic = &file.Add(name, NameCase::exact); }
  template <class T, class... Form>
  void Item(std::string_view item, const T& value, Form... form) {
    Tell(item, std::string_view(ToText(value, form...)));
  }
  template <class T, class... Form>
  void Item(std::string_view item, const std::optional<T>& value, Form... form) {
    if (value) Item(item, *value, form...);
  }
  void Ink(const InkItems& items, const TQor::InkInfo& ink) {
    Item(items.book, ink.GetBookName(), items.bookForm);
    Item(items.ink, ink.GetInkName(), items.inkForm);
  }
  template <class T, class Visit>
  void List(const ListItems& items, const std::vector<T>& list, const Visit& visit) {
    if (!list.empty() || items.tellsNone) Tell(items.count, list.size());
    for (std::size_t i = 0; i < list.size(); ++i) {
      Topic(std::string(items.topic) + std::to_string(i));
      visit(*this, list[i]);
    }
  }

  // Only written: for older engines, or for what follows from the rest.
  template <WholeNumber T>
  void Tell(std::string_view item, T value) {
    Item(item, value);
  }
  void Tell(std::string_view item, std::string_view text) { topic->Set(item, text, NameCase::exact); }
  // The same, but without this item the rest of the topic doesn't count.
  bool Begin(std::string_view item, bool isUsed) {
    Tell(item, isUsed);
    return true;
  }

  TopicText& file;
  RdbTopic* topic = nullptr;  // the last one
};

class TopicReader {
 public:
  static constexpr bool kReads = true;

  explicit TopicReader(const TopicText& from) : file(from) {}

  void Topic(std::string name) {
    topic = std::move(name);
    items_ = file.Find(topic);
  }
  bool HasTopic() const { return items_ != nullptr; }
  // Whether the item is there; without it the value stays.
  template <class T, class... Form>
  bool Item(std::string_view item, T& value, Form... form) {
    const std::string* const text = Find(item);
    if (text) FromText(*text, value, form...);
    return text != nullptr;
  }
  template <class T, class... Form>
  bool Item(std::string_view item, std::optional<T>& value, Form... form) {
    return Find(item) && Item(item, value.emplace(), form...);
  }
  void Ink(const InkItems& items, TQor::InkInfo& ink) {
    std::string book, name;
    Item(items.book, book, items.bookForm);
    Item(items.ink, name, items.inkForm);
    ink.Set(std::move(book), std::move(name));
  }
  template <class T, class Visit>
  void List(const ListItems& items, std::vector<T>& list, const Visit& visit) {
    int count = 0;  // a damaged file may tell any number
    Item(items.count, count);
    const int most = static_cast<int>(file.Topics().size());
    for (int i = 0; i < std::min(count, most); ++i) {
      Topic(std::string(items.topic) + std::to_string(i));
      if (items_) visit(*this, list.emplace_back());
    }
  }

  void Tell(std::string_view, const auto&) {}
  bool Begin(std::string_view item, bool) { return Find(item) != nullptr; }

  const TopicText& file;
  std::string topic{};

 private:
  const std::string* Find(std::string_view item) const { return items_ ? items_->Find(item) : nullptr; }

  const RdbTopic* items_ = nullptr;
};
