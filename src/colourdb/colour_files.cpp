#include "colourdb/colour_files.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "platform/files/files.h"
#include "platform/text/fold.h"
#include "platform/text/lines.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "platform/text/topic_text.h"
#include "platform/text/words.h"

// ---- CIO ----

namespace {

constexpr std::string_view kHeader = "Quarn Graphics CIO";

std::optional<int> FindNumber(const RdbTopic& topic, std::string_view item) {
  const std::string* const value = topic.Find(item);
  std::string_view text = value ? std::string_view(*value) : std::string_view();
  return ScanNumber<int>(text);
}

std::string FindText(const RdbTopic& topic, std::string_view item) {
  const std::string* const value = topic.Find(item);
  return value ? ToUtf8(TQor_DecodeIllegalCharacters(*value)) : "";
}

std::string TellMistake(const std::string& colour, std::string_view value, const std::string& wanted) {
  return "\"" + colour + "\" has the value \"" + ToUtf8(value) + "\", which is no " + wanted;
}

// Some write a percent sign behind numbers, and spreadsheets a blank that breaks no line before it.
std::string_view WithoutSign(std::string_view number) {
  constexpr std::string_view kBehind = " \t%-\xC2\xA0";
  return number.substr(0, number.find_last_not_of(kBehind) + 1);
}

// "v0", "v1" and so on, each with some of them. Others may follow than belong to the colour. None, with a
// message, when one of them is no number.
std::vector<double> ReadValues(const RdbTopic& topic) {
  const int most = FindNumber(topic, "number of values").value_or(0);
  std::vector<double> values;
  for (int i = 0;; ++i) {
    const std::string* const item = topic.Find("v" + std::to_string(i));
    if (!item) return values;
    const std::string numbers = normstr(*item);
    for (std::string_view rest = numbers; !rest.empty(); str_go_to_next_word(rest)) {
      const std::string_view word = rest.substr(0, rest.find_first_of(kBlanks));
      if (static_cast<int>(values.size()) >= most) return values;
      const auto number = NumberIn(WithoutSign(word));
      if (!number) {
        error_mess_fl("cdb_read_cio : " +
                      TellMistake(ToUtf8(TQor_DecodeIllegalCharacters(topic.name)), word, "number"));
        return {};
      }
      values.push_back(*number);
    }
  }
}

TColourFileColour ReadColour(const RdbTopic& topic) {
  TColourFileColour colour{.name = ToUtf8(TQor_DecodeIllegalCharacters(topic.name)),
                           .process = FindText(topic, "entrance process"),
                           .values = ReadValues(topic)};
  const std::string* const isEven = topic.Find("equally spaced wavelengths");
  if (EqualsCi(colour.process, "spec") && (!isEven || *isEven == "TRUE")) {
    colour.start = FindNumber(topic, "start_value").value_or(0);
    colour.end = FindNumber(topic, "end_value").value_or(0);
  }
  return colour;
}

}  // namespace

std::optional<TColourFile> cdb_read_cio(const fs::path& file) {
  const auto bytes = ReadFile(file);
  if (!bytes) {
    error_mess_fl("cdb_read_cio : Resource file could not be added to the database");
    return std::nullopt;
  }
  const TopicText text = TopicText::Parse(*bytes);
  const RdbTopic* const header = text.Find(kHeader);
  const auto count = header ? FindNumber(*header, "num of colours") : std::nullopt;
  if (!count) {
    error_mess_fl("cdb_read_cio : Number of colours not specified");
    return std::nullopt;
  }

  TColourFile colours;
  colours.columns = FindNumber(*header, "max num of colours in x").value_or(colours.columns);
  colours.rows = FindNumber(*header, "max num of colours in y").value_or(colours.rows);
  std::string leftOut;
  for (const RdbTopic& topic : text.Topics()) {
    if (EqualsCi(topic.name, kHeader) || EqualsCi(topic.name, "_internal_")) continue;
    if (static_cast<int>(colours.colours.size()) < *count)
      colours.colours.push_back(ReadColour(topic));
    else
      leftOut += " \"" + ToUtf8(TQor_DecodeIllegalCharacters(topic.name)) + "\"";
  }
  if (!leftOut.empty())
    error_mess_fl("cdb_read_cio : The file has more colours than it tells. Left out:" + leftOut);
  return colours;
}

// ---- CSV ----

namespace {

// Commas within quotes end no field. Nothing when a quote is not closed.
std::optional<std::vector<std::string_view>> SplitFields(std::string_view line) {
  std::vector<std::string_view> fields;
  bool isQuoted = false;
  std::size_t begin = 0;
  for (std::size_t at = 0; at < line.size(); ++at) {
    if (line[at] == '"') isQuoted = !isQuoted;
    if (line[at] != ',' || isQuoted) continue;
    fields.push_back(line.substr(begin, at - begin));
    begin = at + 1;
  }
  fields.push_back(line.substr(begin));
  return isQuoted ? std::nullopt : std::optional(std::move(fields));
}

// Two quotes stand for one.
std::string Unquoted(std::string_view field) {
  std::string text;
  if (field == "\"\"") return text;
  for (std::size_t at = 0; at < field.size(); ++at)
    if (field[at] != '"' || (field.substr(at).starts_with("\"\"") && ++at)) text += field[at];
  return text;
}

// A whole percentage; none in an empty cell, also where a dash fills it.
std::optional<double> PercentageIn(std::string_view field) {
  const std::string text = Unquoted(field);
  const std::string_view amount = WithoutSign(text);
  const auto number = amount.empty() ? std::optional(0.0) : NumberIn(amount);
  return number ? std::optional(std::trunc(*number + 0.5) + 0.0) : std::nullopt;
}

// Separations can be called by numbers, too.
bool HasAmounts(std::string_view line) {
  const auto fields = SplitFields(line);
  return fields && fields->size() > 2 && !EqualsCi(normstr(Unquoted((*fields)[1])), "Name") &&
         std::all_of(fields->begin() + 2, fields->end(), [](auto field) { return PercentageIn(field); });
}

// The lines of the colours, and in `header` the one that tells their fields: the second, but the first of a
// file without a title.
Lines FindColours(std::string_view text, std::string_view& header) {
  constexpr auto countFields = [](std::string_view line) { return std::ranges::count(line, ','); };
  Lines lines(text);
  std::string_view first;
  lines.Next(first);
  const Lines afterFirst = lines;
  while (lines.Next(header) && header.empty()) {
  }
  const bool hasTitle =
      !HasAmounts(header) || countFields(first) != countFields(header) || first.ends_with(',');
  if (hasTitle) return lines;
  return HasAmounts(first) ? Lines(text) : afterFirst;
}

std::optional<std::vector<TCsvColour>> Refuse(std::string_view message) {
  error_mess_fl(message);
  return std::nullopt;
}

}  // namespace

std::optional<std::vector<TCsvColour>> cdb_read_csv(const fs::path& file) {
  constexpr double kNotGiven = 101;
  constexpr std::ptrdiff_t kMostSeparations = 64;  // no process has more inks
  const std::string text = ReadFile(file).value_or("");
  std::string_view header;
  Lines lines = FindColours(text, header);
  const auto commas = std::ranges::count(header, ',');
  const auto separations = commas - 1;
  if (separations < 1 || separations > kMostSeparations) return Refuse("cdb_read_csv : incorrect CSV header");

  std::vector<TCsvColour> colours;
  for (std::string_view line; lines.Next(line);) {
    if (line.find_first_not_of(", \t") == line.npos) continue;  // an empty row
    const auto fields = SplitFields(line);
    if (!fields) return Refuse("cdb_read_csv : Unterminated string");
    if (fields->size() != 2 && std::ssize(*fields) != commas + 1)
      return Refuse("cdb_read_csv : Did not find the expected number of separations");
    TCsvColour colour{.name = normstr(ToUtf8(Unquoted((*fields)[1]))),
                      .book = normstr(ToUtf8(Unquoted((*fields)[0]))),
                      .values = std::vector<double>(separations, kNotGiven)};
    const auto amounts = std::span(*fields).subspan(2);
    for (std::size_t i = 0; i < amounts.size(); ++i) {
      const auto amount = PercentageIn(amounts[i]);
      if (!amount || *amount < 0)
        return Refuse("cdb_read_csv : " + TellMistake(colour.name, Unquoted(amounts[i]), "amount of ink"));
      colour.values[i] = *amount;
    }
    colours.push_back(std::move(colour));
  }
  return colours;
}
