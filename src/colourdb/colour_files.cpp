#include "colourdb/colour_files.h"

#include <algorithm>
#include <cmath>

#include "platform/files/files.h"
#include "platform/text/fold.h"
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

// "v0", "v1" and so on, each with some of them. Others may follow than belong to the colour.
std::vector<double> ReadValues(const RdbTopic& topic) {
  const int most = FindNumber(topic, "number of values").value_or(0);
  std::vector<double> values;
  for (int i = 0;; ++i) {
    const std::string* const item = topic.Find("v" + std::to_string(i));
    if (!item) return values;
    std::string_view text = *item;
    while (const auto number = ScanNumber<double>(text)) {
      if (static_cast<int>(values.size()) >= most) return values;
      values.push_back(*number);
      if (text.find_first_of(kBlanks) != 0) str_go_to_next_word(text);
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

// Lines end with CR, CR LF or LF, whichever ends the first. One empty line between two is skipped where LF
// does.
class Lines {
 public:
  explicit Lines(std::string_view text) : rest_(text), end_(EndIn(text)) {}

  // Empty at the end, too.
  std::string_view Next() {
    const std::string_view line = rest_.substr(0, rest_.find(end_));
    rest_.remove_prefix(std::min(line.size() + 1, rest_.size()));
    if (rest_.starts_with('\n')) rest_.remove_prefix(1);
    return line;
  }

 private:
  static char EndIn(std::string_view text) {
    const std::string_view first = text.substr(0, text.find('\r'));
    return first.find('\n') == first.npos ? '\r' : '\n';
  }

  std::string_view rest_;
  char end_;
};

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

double PercentageIn(std::string_view field) {
  const std::string unquoted = Unquoted(field);
  std::string_view text = unquoted;
  return std::trunc(ScanNumber<double>(text).value_or(0) + 0.5) + 0.0;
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
  Lines lines(text);
  lines.Next();
  const auto commas = std::ranges::count(lines.Next(), ',');
  const auto separations = commas - 1;
  if (separations < 1 || separations > kMostSeparations) return Refuse("cdb_read_csv : incorrect CSV header");

  std::vector<TCsvColour> colours;
  for (std::string_view line = lines.Next(); !line.empty(); line = lines.Next()) {
    const auto fields = SplitFields(line);
    if (!fields) return Refuse("cdb_read_csv : Unterminated string");
    const bool isNameOnly = fields->size() == 2;
    if (!isNameOnly && std::ssize(*fields) != commas + 1)
      return Refuse("cdb_read_csv : Did not find the expected number of separations");
    TCsvColour colour{.name = normstr(ToUtf8(Unquoted((*fields)[1]))),
                      .book = normstr(ToUtf8(Unquoted((*fields)[0]))),
                      .values = std::vector<double>(separations, kNotGiven)};
    if (!isNameOnly) std::transform(fields->begin() + 2, fields->end(), colour.values.begin(), PercentageIn);
    colours.push_back(std::move(colour));
  }
  return colours;
}
