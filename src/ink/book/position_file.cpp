/*
 * Finds, reads and writes the text that lays out an older ink book. Parse takes the "General"
 * topic first, because the pages it tells decide whether the position of an ink is acceptable, and
 * then one topic for each ink. A required item that is absent makes it fail, whereas odd numbers
 * mostly just clear isWhole, so that a caller can tell a repaired layout from a complete one.
 */
#include "ink/book/position_file.h"

#include <algorithm>
#include <array>

#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "platform/text/topic_text.h"

using TQor::InkBookType;

namespace {

constexpr std::string_view kGeneral = "General", kGroup = "colourgroup", kVersion = "ZelQor",
                           kInkCount = "nr_of_colours", kGuiName = "gui_name", kPosition = "position";
// Serves both Parse and Format. An item added here is also required from then on: Parse refuses a
// text without it.
constexpr std::pair<std::string_view, int TBookDimensions::*> kDimensions[] = {
    {"nr_of_pages", &TBookDimensions::pages},
    {"nr_of_columns", &TBookDimensions::columns},
    {"nr_of_rows", &TBookDimensions::rows}};

std::optional<int> NumberOf(std::string_view text) { return ScanNumber<int>(text); }

// Gives nullopt_t so that a caller can report and return in one statement.
std::nullopt_t Refuse(std::string_view reason, std::string_view book) {
  std::string text = "TInkBookRdb::LoadPosFile : ";
  error_mess_fl(text.append(reason).append(" in group ").append(book));
  return std::nullopt;
}

// The upper end of the pages isn't tested, as Parse has refused such a page before.
bool IsWithin(TBookPosition position, TBookDimensions dimensions) {
  return position.page >= 0 && position.column >= 0 && position.column < dimensions.columns &&
         position.row >= 0 && position.row < dimensions.rows;
}

}  // namespace

std::string GetInkTopic(std::string_view ink) {
  std::string topic = TQor_EncodeIllegalCharacters(ink, kInkNameSet);
  if (!EqualsCi(topic, kGeneral)) return topic;
  // 47 and 67 are the hexadecimal codes of G and g: an ink "general" gets the topic "~67eneral"
  // and can't be taken for the book's own.
  return (topic[0] == 'G' ? "~47" : "~67") + topic.substr(1);
}

std::optional<FoundPositions> FindPositions(const TLibrary& library, std::string_view book) {
  const std::string name = TQor_EncodeIllegalCharacters(book) + "_pos";
  // The first file found decides the type, so "cb_" hides the other two for the same book.
  for (const auto& [prefix, type] : kPositionPrefixes)
    if (auto found =
            library.SearchFile("idb", std::string(prefix) + name, "res", FileName::plain, ReportMissing::no);
        found.status == 0)
      return FoundPositions{std::move(found.path), type};
  return std::nullopt;
}

fs::path GetPositionFile(const TLibrary& library, std::string_view book, InkBookType type) {
  // A Local book, looked up under "ib_", is written under "cb_", which look-up tries first.
  const std::string prefix = type == InkBookType::ColourLibrary ? "sc_" : "cb_";
  return library.GetPath("idb", prefix + TQor_EncodeIllegalCharacters(book) + "_pos", "res", "w");
}

std::optional<PositionFile> PositionFile::Parse(std::string_view bytes, std::string_view book) {
  const TopicText text = TopicText::Parse(bytes);
  const RdbTopic* const general = text.Find(kGeneral);
  const auto missing = [&](std::string_view item) {
    return Refuse("Unable to get field " + std::string(item), book);
  };
  if (!general) return missing(kGroup);

  PositionFile file;
  const std::string* const group = general->Find(kGroup);
  if (!group) return missing(kGroup);
  file.group = TQor_DecodeIllegalCharacters(*group);
  if (const std::string* const version = general->Find(kVersion))
    file.version = NumberOf(*version).value_or(0);
  if (const std::string* const guiName = general->Find(kGuiName)) file.guiName = *guiName;
  for (const auto& [item, dimension] : kDimensions) {
    const std::string* const value = general->Find(item);
    if (!value) return missing(item);
    constexpr int kMost = 1'000'000;  // positions are numbered through
    const std::optional<int> number = NumberOf(*value);
    // A told 0 gives 1 and stays whole; 2000000 gives 1000000 and isn't whole, nor is a text
    // without a number, which gives 1.
    file.dimensions.*dimension = std::clamp(number.value_or(1), 1, kMost);
    file.isWhole &= number && *number <= kMost;  // a book has a page at least, whatever is told
  }
  const std::string* const count = general->Find(kInkCount);
  if (!count) return missing(kInkCount);

  for (const RdbTopic& topic : text.Topics()) {
    if (&topic == general) continue;
    const std::string* const place = topic.Find(kPosition);
    if (!place) return missing(kPosition);
    std::array<std::int32_t, 3> numbers;
    file.isWhole &= str_int_from_itemstr(*place, numbers);
    const TBookPosition position{numbers[0], numbers[1], numbers[2]};
    if (position.page >= file.dimensions.pages)
      return Refuse("Invalid page number " + std::to_string(position.page), book);
    // A column or row outside, or a negative place, keeps the ink and only marks the file.
    file.isWhole &= IsWithin(position, file.dimensions);
    file.inks.emplace_back(TQor_DecodeIllegalCharacters(topic.name), position);
  }
  // A count that is no number equals no size, so this is false then, too.
  file.placesAll = NumberOf(*count) == static_cast<int>(file.inks.size());
  return file;
}

std::string PositionFile::Format() const {
  TopicText text;
  RdbTopic& general = text.Add(kGeneral);
  // The version isn't among the items written, so a text from here reads back as version 0.
  general.Set(kGroup, TQor_EncodeIllegalCharacters(group));
  for (const auto& [item, dimension] : kDimensions) general.Set(item, std::to_string(dimensions.*dimension));
  general.Set(kInkCount, std::to_string(inks.size()));
  if (!guiName.empty()) general.Set(kGuiName, guiName);
  for (const auto& [ink, position] : inks) {
    // Parse expects this order: page 0, column 2, row 5 gives "0 2 5".
    const auto [page, column, row] = position;
    text.Add(GetInkTopic(ink))
        .Set(kPosition, std::to_string(page) + " " + std::to_string(column) + " " + std::to_string(row));
  }
  return text.Format("=\t");
}
