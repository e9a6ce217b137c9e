#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "colourdb/colour_names.h"

struct RdbTopic;
class TCOLOR;

// What the list of groups tells of one.
struct ColourGroupSettings {
  // Whether its colours have a place across and down a page, and how many fit.
  bool hasColumns = true, hasRows = true;
  int columns = 5, rows = 5;
  int type = -1;  // below 0: the next free number

  // Only groups of old libraries have lists of codes and abbreviations.
  bool hasCodes = false, hasAbbreviations = false;
  // Nobody changes the colours while one of them is not 0.
  int userProtection = 0, protection = 0;
  int colours = 0, pages = 0;
  // In which the group may keep values. Without them each process tells that itself.
  std::optional<std::vector<std::string>> processes{};

  bool IsProtected() const { return userProtection != 0 || protection != 0; }
  bool operator==(const ColourGroupSettings&) const = default;
};

ColourGroupSettings ReadGroupSettings(const RdbTopic& topic);
void WriteGroupSettings(const ColourGroupSettings& settings, RdbTopic& topic);

// How a colour was entered, and where it stands.
struct ColourEntry {
  std::string process;
  int flag = 1;
  int number = 0;  // in its group
  int x = 0, y = 0, page = 0;

  bool operator==(const ColourEntry&) const = default;
};

// That of the next colour of a group that has so many.
ColourEntry MakeColourEntry(std::string_view process, int number);
std::string cdbi_format_cepm(const ColourEntry& entry, const ColourGroupSettings& settings);
// Nothing for a text without a process.
std::optional<ColourEntry> ReadColourEntry(std::string_view text, const ColourGroupSettings& settings);

// The topic of a colour, in whose items its values stand; they may be enciphered. Nothing when they are
// missing, damaged, or cannot be enciphered.
std::string ColourTopicName(std::string_view colour);
std::optional<std::vector<double>> ReadColourValues(const RdbTopic& topic);
enum class ColourValues { plain, enciphered };
bool WriteColourValues(std::span<const double> values, ColourValues form, RdbTopic& topic);

// A group as it was read. It never changes.
class ColourGroup {
 public:
  struct Colour {
    std::string name;
    ColourEntry entry;
    std::shared_ptr<TCOLOR> colour;  // null when its values are missing or damaged
  };

  ColourGroup(ColourGroupSettings settings, std::vector<Colour> colours, ColourAbbreviations abbreviations);
  ColourGroup(const ColourGroup&) = delete;
  ColourGroup& operator=(const ColourGroup&) = delete;

  const ColourGroupSettings& GetSettings() const { return settings_; }
  const std::vector<Colour>& GetColours() const { return colours_; }  // in order
  // By its name, whose letter case counts, or by the name that it has an abbreviation for. Null for an
  // unknown one.
  const Colour* Find(std::string_view name) const;

 private:
  ColourGroupSettings settings_;
  std::vector<Colour> colours_;
  std::unordered_map<std::string_view, const Colour*> byName_;
  ColourAbbreviations abbreviations_;
};
