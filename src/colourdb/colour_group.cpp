#include "colourdb/colour_group.h"

#include <algorithm>

#include "platform/files/ciphers.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "platform/text/topic_text.h"
#include "platform/text/words.h"

namespace {

constexpr std::size_t kValuesInItem = 10;
constexpr int kMostCounted = 1'000'000'000;  // damaged files tell of more

// ---- the settings: one list for reading and writing ----

constexpr const char* kProcesses = "supproc";

template <class Settings, class Visit>
void ForEachItem(Settings& settings, Visit visit) {
  visit("uwp", settings.userProtection);
  visit("wp", settings.protection);
  visit("nroc", settings.colours);
  visit("nrop", settings.pages);
  visit("n2groc", settings.hasCodes);
  visit("abbr", settings.hasAbbreviations);
  visit("psx", settings.hasColumns);
  visit("psy", settings.hasRows);
  visit("mncx", settings.columns);
  visit("mncy", settings.rows);
  visit("type_nr", settings.type);
}

std::string_view TakeWord(std::string_view& text) {
  const std::string_view word = text.substr(0, text.find_first_of(kBlanks));
  str_go_to_next_word(text);
  return word;
}

std::vector<std::string> WordsOf(std::string_view text) {
  std::vector<std::string> words;
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  while (!text.empty()) words.emplace_back(TakeWord(text));
  return words;
}

// ---- values ----

// "v", or "v0" and so on where there are too many for one.
std::string ItemName(std::size_t count, std::size_t item) {
  return count <= kValuesInItem ? "v" : "v" + std::to_string(item);
}

std::optional<std::vector<double>> NumbersIn(std::string_view text) {
  std::vector<double> numbers;
  while (const auto number = ScanNumber<double>(text)) numbers.push_back(*number);
  const bool isWhole = !numbers.empty() && text.find_first_not_of(kBlanks) == text.npos;
  return isWhole ? std::optional(std::move(numbers)) : std::nullopt;
}

std::optional<std::vector<double>> ValuesIn(const std::string& item) {
  if (auto numbers = NumbersIn(item)) return numbers;
  const auto enciphered = decodeFromBase64(item);
  const auto text = enciphered ? CipherDecrypt(*enciphered) : std::nullopt;
  return text ? NumbersIn(*text) : std::nullopt;
}

std::optional<std::string> Encipher(std::span<const double> values) {
  constexpr std::size_t kLongestText = 157;  // the item then has less than 256 bytes
  const auto enciphered = CipherEncrypt(str_itemstr_from_double(values, kLongestText));
  return enciphered ? std::optional(encodeToBase64(*enciphered)) : std::nullopt;
}

}  // namespace

// ---- settings ----

ColourGroupSettings ReadGroupSettings(const RdbTopic& topic) {
  ColourGroupSettings settings{.hasColumns = false, .hasRows = false};
  ForEachItem(settings, [&](const char* item, auto& member) {
    const std::string* const value = topic.Find(item);
    std::string_view text = value ? std::string_view(*value) : std::string_view();
    if (const auto number = ScanNumber<int>(text)) member = std::clamp(*number, -kMostCounted, kMostCounted);
  });
  if (const std::string* const processes = topic.Find(kProcesses)) {
    settings.processes = WordsOf(*processes);
    for (std::string& process : *settings.processes) process = TQor_DecodeIllegalCharacters(process);
  }
  return settings;
}

void WriteGroupSettings(const ColourGroupSettings& settings, RdbTopic& topic) {
  ForEachItem(settings, [&](const char* item, int value) { topic.Set(item, std::to_string(value)); });
  topic.Remove(kProcesses);
  if (!settings.processes) return;
  std::string list;
  for (const std::string& process : *settings.processes)
    list.append(" ").append(TQor_EncodeIllegalCharacters(process));
  topic.Set(kProcesses, list);
}

// ---- entries ----

// Other programs lay out pages by these places: 25 colours on each, but the first of a column or page belongs
// to the one before.
ColourEntry MakeColourEntry(std::string_view process, int number) {
  constexpr int kInColumn = 5, kOnPage = 25;
  ColourEntry entry{.process = std::string(process), .number = number, .page = number / kOnPage};
  const int onPage = number % kOnPage;
  if (onPage == 0) {
    if (number > 0) --entry.page;
    return entry;
  }
  entry.x = onPage / kInColumn;
  entry.y = onPage % kInColumn;
  if (entry.y == 0) --entry.x;
  return entry;
}

std::string cdbi_format_cepm(const ColourEntry& entry, const ColourGroupSettings& settings) {
  std::string text = TQor_EncodeIllegalCharacters(entry.process);
  const auto add = [&](int number) { text.append(" ").append(std::to_string(number)); };
  add(entry.flag);
  add(entry.number);
  if (settings.hasColumns) add(entry.x);
  if (settings.hasRows) add(entry.y);
  if (settings.hasColumns || settings.hasRows) add(entry.page);
  return text;
}

std::optional<ColourEntry> ReadColourEntry(std::string_view text, const ColourGroupSettings& settings) {
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  ColourEntry entry{.process = TQor_DecodeIllegalCharacters(TakeWord(text))};
  if (entry.process.empty()) return std::nullopt;
  const auto take = [&](int& number) { number = ScanNumber<int>(text).value_or(0); };
  take(entry.flag);
  take(entry.number);
  if (settings.hasColumns) take(entry.x);
  if (settings.hasRows) take(entry.y);
  take(entry.page);
  return entry;
}

// ---- colours ----

// The files have topics of their own, of which no colour may take the name.
std::string ColourTopicName(std::string_view colour) {
  std::string name = TQor_EncodeIllegalCharacters(colour);
  if (EqualsCi(name, "global")) return (name[0] == 'g' ? "~67" : "~47") + name.substr(1);
  if (EqualsCi(name, "_internal_")) return "~5f" + name.substr(1);
  return name;
}

std::optional<std::vector<double>> ReadColourValues(const RdbTopic& topic) {
  if (const std::string* const all = topic.Find("v")) return ValuesIn(*all);
  std::vector<double> values;
  for (std::size_t i = 0;; ++i) {
    const std::string* const item = topic.Find("v" + std::to_string(i));
    if (!item) return values.empty() ? std::nullopt : std::optional(std::move(values));
    const auto part = ValuesIn(*item);
    if (!part) return std::nullopt;
    values.insert(values.end(), part->begin(), part->end());
  }
}

bool WriteColourValues(std::span<const double> values, ColourValues form, RdbTopic& topic) {
  for (std::size_t at = 0; at < values.size(); at += kValuesInItem) {
    const auto part = values.subspan(at, std::min(kValuesInItem, values.size() - at));
    const auto text =
        form == ColourValues::enciphered ? Encipher(part) : std::optional(str_itemstr_from_double(part));
    if (!text) return false;
    topic.Set(ItemName(values.size(), at / kValuesInItem), *text);
  }
  return !values.empty();
}

// ---- groups ----

ColourGroup::ColourGroup(ColourGroupSettings settings, std::vector<Colour> colours,
                         ColourAbbreviations abbreviations)
    : settings_(std::move(settings)), colours_(std::move(colours)), abbreviations_(std::move(abbreviations)) {
  for (const Colour& colour : colours_) byName_.emplace(colour.name, &colour);
}

const ColourGroup::Colour* ColourGroup::Find(std::string_view name) const {
  const auto abbreviated = abbreviations_.find(name);
  const auto found = byName_.find(abbreviated == abbreviations_.end() ? name : abbreviated->second);
  return found == byName_.end() ? nullptr : found->second;
}
