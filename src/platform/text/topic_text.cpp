#include "platform/text/topic_text.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "platform/text/fold.h"

namespace {

constexpr std::string_view kByteOrderMark = "\xef\xbb\xbf";
constexpr std::string_view kSpaces = " \t";
constexpr std::string_view kEscaped = "\\\n\r";  // everywhere

bool SameName(std::string_view a, std::string_view b, NameCase letters) {
  return letters == NameCase::exact ? a == b : EqualsCi(a, b);
}

auto Named(std::string_view name, NameCase letters) {
  return [=](const auto& item) { return SameName(item.first, name, letters); };
}

// FNV-1a over the folded name.
std::size_t HashName(std::string_view name) {
  std::size_t hash = 0xcbf29ce484222325;
  for (const char c : name) hash = (hash ^ static_cast<unsigned char>(FoldCase(c))) * 0x100000001b3;
  return hash;
}

std::string_view TakeLine(std::string_view& text) {
  std::string_view line = text.substr(0, text.find('\n'));
  text.remove_prefix(std::min(line.size() + 1, text.size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

std::string_view SkipSpaces(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(kSpaces), text.size()));
}

// An escaped blank at the end stays.
std::string_view CutSpaces(std::string_view text) {
  const std::string_view kept = text.substr(0, text.find_last_not_of(kSpaces) + 1);
  const std::size_t backslashes = kept.size() - (kept.find_last_not_of('\\') + 1);
  return backslashes % 2 == 1 ? text.substr(0, kept.size() + 1) : kept;
}

std::size_t FindEquals(std::string_view line) {
  std::size_t at = line.find_first_of("=\\");
  while (at != std::string_view::npos && line[at] == '\\') at = line.find_first_of("=\\", at + 2);
  return at;
}

std::string Unescape(std::string_view text) {
  std::string plain;
  for (auto at = text.find('\\'); at != std::string_view::npos && at + 1 < text.size();
       at = text.find('\\')) {
    const char escaped = text[at + 1];
    plain += text.substr(0, at);
    plain += escaped == 'n' ? '\n' : escaped == 'r' ? '\r' : escaped;
    text.remove_prefix(at + 2);
  }
  return plain += text;
}

void AppendEscaped(std::string& out, char c) {
  out += '\\';
  out += c == '\n' ? 'n' : c == '\r' ? 'r' : c;
}

void AppendEscaped(std::string& out, std::string_view text, std::string_view special) {
  for (auto at = text.find_first_of(special); at != std::string_view::npos;
       at = text.find_first_of(special)) {
    out += text.substr(0, at);
    AppendEscaped(out, text[at]);
    text.remove_prefix(at + 1);
  }
  out += text;
}

bool IsSpace(char c) { return kSpaces.find(c) != std::string_view::npos; }

void AppendItemName(std::string& out, std::string_view name) {
  if (!name.empty() && (name.front() == '[' || IsSpace(name.front()))) {
    AppendEscaped(out, name.front());
    name.remove_prefix(1);
  }
  const bool spaceAtEnd = !name.empty() && IsSpace(name.back());
  AppendEscaped(out, name.substr(0, name.size() - spaceAtEnd), "\\\n\r=");
  if (spaceAtEnd) AppendEscaped(out, name.back());
}

void AppendValue(std::string& out, std::string_view value) {
  if (!value.empty() && IsSpace(value.front())) out += '\\';
  AppendEscaped(out, value, kEscaped);
}

void AppendTopic(std::string& out, const RdbTopic& topic, std::string_view equals) {
  out += '[';
  AppendEscaped(out, topic.name, kEscaped);
  out += "]\n";
  for (const auto& [name, value] : topic.items) {
    AppendItemName(out, name);
    out += equals;
    AppendValue(out, value);
    out += '\n';
  }
}

}  // namespace

const std::string* RdbTopic::Find(std::string_view item, NameCase letters) const {
  const auto found = std::ranges::find_if(items, Named(item, letters));
  return found == items.end() ? nullptr : &found->second;
}

void RdbTopic::Set(std::string_view item, std::string_view value, NameCase letters) {
  const auto old = std::ranges::find_if(items, Named(item, letters));
  if (old == items.end())
    items.emplace_back(item, value);
  else
    old->second = value;
}

bool RdbTopic::Remove(std::string_view item, NameCase letters) {
  return std::erase_if(items, Named(item, letters)) > 0;
}

std::string RdbTopic::Format(std::string_view equals) const {
  std::string text;
  AppendTopic(text, *this, equals);
  return text;
}

TopicText TopicText::Parse(std::string_view text) {
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
  TopicText parsed;
  while (!text.empty()) {
    const std::string_view line = SkipSpaces(TakeLine(text));
    if (line.starts_with('[')) {
      const auto end = line.rfind(']');
      if (end != std::string_view::npos) parsed.Append(Unescape(line.substr(1, end - 1)));
    } else if (const auto equals = FindEquals(line);
               equals != std::string_view::npos && !parsed.topics_.empty()) {
      parsed.topics_.back().items.emplace_back(Unescape(CutSpaces(line.substr(0, equals))),
                                               Unescape(SkipSpaces(line.substr(equals + 1))));
    }
  }
  return parsed;
}

std::string TopicText::Format(std::string_view equals) const {
  std::string text;
  for (const RdbTopic& topic : topics_) AppendTopic(text, topic, equals);
  return text;
}

const RdbTopic* TopicText::Find(std::string_view topic, NameCase letters) const {
  const std::size_t position = Position(topic, letters);
  return position == kNone ? nullptr : &topics_[position];
}

RdbTopic* TopicText::Find(std::string_view topic, NameCase letters) {
  const std::size_t position = Position(topic, letters);
  return position == kNone ? nullptr : &topics_[position];
}

RdbTopic& TopicText::Add(std::string_view topic, NameCase letters) {
  std::string name(topic);
  Remove(name, letters);
  return Append(std::move(name));
}

bool TopicText::Remove(std::string_view topic, NameCase letters, std::ptrdiff_t* walk) {
  std::vector<std::ptrdiff_t> positions;
  for (auto [entry, end] = numbersByName_.equal_range(HashName(topic)); entry != end;) {
    const std::size_t position = Position(entry->second);
    const bool goes = SameName(topics_[position].name, topic, letters);
    if (goes) positions.push_back(static_cast<std::ptrdiff_t>(position));
    entry = goes ? numbersByName_.erase(entry) : std::next(entry);
  }
  std::ranges::sort(positions, std::greater());
  for (const std::ptrdiff_t position : positions) {
    numbers_.erase(numbers_.begin() + position);
    topics_.erase(topics_.begin() + position);
    if (walk && *walk >= position) --*walk;
  }
  return !positions.empty();
}

std::size_t TopicText::Position(std::size_t number) const {
  return std::ranges::lower_bound(numbers_, number) - numbers_.begin();
}

std::size_t TopicText::Position(std::string_view topic, NameCase letters) const {
  std::size_t first = kNone;
  const auto [begin, end] = numbersByName_.equal_range(HashName(topic));
  for (auto entry = begin; entry != end; ++entry) {
    const std::size_t position = Position(entry->second);
    if (position < first && SameName(topics_[position].name, topic, letters)) first = position;
  }
  return first;
}

RdbTopic& TopicText::Append(std::string name) {
  numbers_.push_back(numbers_.empty() ? 0 : numbers_.back() + 1);
  numbersByName_.emplace(HashName(name), numbers_.back());
  return topics_.emplace_back(std::move(name));
}

bool str_search_rdb(const TopicText& text, std::string_view topic, std::string_view item,
                    std::string& value) {
  const RdbTopic* const found = text.Find(topic);
  const std::string* const stored = found ? found->Find(item) : nullptr;
  value = stored ? *stored : std::string();
  return stored != nullptr;
}

bool str_search_rdb_topic(const TopicText& text, std::string_view topic) {
  return text.Find(topic) != nullptr;
}
