/*
 * Keeps the clean inks and ink pairs as sets and turns them into the text of a strategy's topic
 * and back. Both readers share one loop over entries parted by blanks, and each entry goes through
 * the same Add methods that the constructor uses. Since these insert into sets, reading twice
 * changes nothing, and what was there before stays.
 */
#include "devicelink/limits/clean_colors_settings.h"

#include <algorithm>

#include "platform/text/numbers.h"
#include "platform/text/topic_text.h"

namespace {

constexpr int kBlack = 3;

// As they stand in strategies.
constexpr std::string_view kPrimaries = "primary clean colors", kSecondaries = "Secondary clean colors";

// `read` takes an entry from the start of the text, or nothing. The next one begins behind the next blank.
template <class Read>
void ReadEntries(std::string_view text, const Read& read) {
  // Text such as "0 1 x 2" gives 0 and 1 and ends at x. The blank behind the last entry leaves an
  // empty text, which ends the loop too.
  while (read(text)) {
    const std::size_t blank = text.find(' ');
    if (blank == text.npos) return;
    text.remove_prefix(blank + 1);
  }
}

}  // namespace

TCleanColorsSettings::TCleanColorsSettings(int inks) {
  // Three inks or more give 0, 1, 2 and the pairs 1-0, 2-0, 2-1, the higher number first; two give
  // 0, 1 and 1-0.
  for (int ink = 0; ink < std::min(inks, kBlack); ++ink) {
    AddPrimary(ink);
    for (int other = 0; other < ink; ++other) AddSecondary(ink, other);
  }
}

std::string TCleanColorsSettings::PrimariesToString() const {
  std::string text;
  for (const int ink : primaries_) text += std::to_string(ink) + " ";
  return text;
}

std::string TCleanColorsSettings::SecondariesToString() const {
  std::string text;
  for (const auto& [first, second] : secondaries_)
    text += std::to_string(first) + "-" + std::to_string(second) + " ";
  return text;
}

void TCleanColorsSettings::PrimariesFromString(std::string_view text) {
  ReadEntries(text, [this](std::string_view& rest) {
    const auto ink = ScanNumber<int>(rest);
    if (ink) AddPrimary(*ink);
    return ink.has_value();
  });
}

void TCleanColorsSettings::SecondariesFromString(std::string_view text) {
  ReadEntries(text, [this](std::string_view& rest) {
    const auto first = ScanNumber<int>(rest);
    if (!first || !rest.starts_with('-')) return false;
    rest.remove_prefix(1);
    const auto second = ScanNumber<int>(rest);
    // A pair is added only once both numbers are read, so "1-0 2" leaves just 1-0.
    if (second) AddSecondary(*first, *second);
    return second.has_value();
  });
}

int TCleanColorsSettings::ReadRdb(const TopicText& strategy, std::string_view topic) {
  std::string text;
  // An item that is not found leaves its set alone.
  if (str_search_rdb(strategy, topic, kPrimaries, text)) PrimariesFromString(text);
  if (str_search_rdb(strategy, topic, kSecondaries, text)) SecondariesFromString(text);
  return 0;
}

void TCleanColorsSettings::WriteRdb(RdbTopic& topic) const {
  // Empty sets are written too, as empty texts.
  topic.Set(kPrimaries, PrimariesToString(), NameCase::exact);
  topic.Set(kSecondaries, SecondariesToString(), NameCase::exact);
}
