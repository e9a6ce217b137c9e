/*
 * Keeps the chosen single inks and pairs of inks as lists, and turns them into text and back. Both
 * readers share ReadEntries, which splits at blanks and stops at the first entry that cannot be
 * read; what came before it stays.
 */
#include "devicelink/clean_colors_settings.h"

#include <algorithm>
#include <optional>

#include "platform/text/numbers.h"

namespace {

constexpr int kBlack = 3;

// `read` takes an entry from the start of the text, or nothing. The next one begins behind the next blank.
template <class Read>
void ReadEntries(std::string_view text, const Read& read) {
  // `read` shortens the text by what it takes. The blank behind the last entry leaves an empty
  // rest, which ends the loop.
  while (read(text)) {
    const std::size_t blank = text.find(' ');
    if (blank == text.npos) return;
    text.remove_prefix(blank + 1);
  }
}

}  // namespace

TCleanColorsSettings::TCleanColorsSettings(int inks) {
  // Three inks or more give 0, 1 and 2, and the pairs 1-0, 2-0 and 2-1. Black takes no part.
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

// An entry is added only when both numbers are there: "1-0 2-" yields the first pair alone.
// Nothing is cleared before reading.
void TCleanColorsSettings::SecondariesFromString(std::string_view text) {
  ReadEntries(text, [this](std::string_view& rest) {
    const auto first = ScanNumber<int>(rest);
    if (!first || !rest.starts_with('-')) return false;
    rest.remove_prefix(1);
    const auto second = ScanNumber<int>(rest);
    if (second) AddSecondary(*first, *second);
    return second.has_value();
  });
}

int TCleanColorsSettings::GetMinimumBuild() const { return IsEmpty() ? 76 : 1002; }
