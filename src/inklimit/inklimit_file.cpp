/*
 * Writes and reads an ink limitation as fields of text in brackets, each with a key, for most
 * kinds a name, then the value and an end mark. Reading collects the fields by kind and name
 * first, then takes out those it knows; a set of numbers or a chart left over makes the file fail.
 * In the file limits are percentages and totals are sums of bytes, while the values in memory are
 * parts of 1 and percent.
 */
#include "inklimit/inklimit_file.h"

#include <algorithm>
#include <map>
#include <sstream>

#include "inklimit/inklimit_log.h"
#include "inklimit/tinklimit.h"
#include "inkset/inksettable.h"
#include "platform/colour/tcgats.h"
#include "platform/streams/field_stream.h"

namespace {

using QorInkLimit::Step;

using Chart = InkLimitContent::Chart;

constexpr std::string_view kEnd = "@INKLIMITFIELD";
constexpr int kLastVersion = 6, kVersionWithSecondaries = 2, kVersionWithWhite = 4;
// 100 % of one ink is 255, so a total of 300 % stands in the file as 765.
constexpr double kPercent = 2.55;  // totals are stored as sums of bytes

// What a file holds by name. A name may stand for one thing of each kind.
struct Fields {
  int version = 0, inkSet = -1;
  // Step1, for one, names both the single limits and the chart of single inks.
  std::map<std::string, std::vector<double>> numbers{};
  std::map<std::string, std::string> texts{};
  std::map<std::string, Chart> charts{};
};

// Out of the fields; empty when it isn't there.
template <class Value>
Value Take(std::map<std::string, Value>& fields, const std::string& name) {
  // Extracting instead of copying leaves only the unknown fields behind, which ReadInkLimitFile
  // relies on at its end.
  auto field = fields.extract(name);
  return field ? std::move(field.mapped()) : Value();
}

// Curves count from 0 and overprints from 1: the first ones are Step2-Sep-0 and Step3_1.
std::string NameOfCurve(std::size_t ink) { return "Step2-Sep-" + std::to_string(ink); }
std::string NameOfOverprints(std::size_t group) { return "Step3_" + std::to_string(group + 1); }

// ---- writing ----

class Writer {
 public:
  Writer(int inkSet, int version) {
    out_ << OpenBracket;
    WriteField("version", [&] { WriteInt(out_, version); });
    WriteField("inkset", [&] { WriteInt(out_, inkSet); });
  }

  void AddText(std::string_view name, const std::string& text) {
    if (!text.empty()) AddNamed("string", name, [&] { WriteString(out_, text); });
  }
  void AddNumbers(std::string_view name, const std::vector<double>& numbers) {
    AddNamed("valueset", name, [&] {
      WriteInt(out_, static_cast<std::int64_t>(numbers.size()));
      for (const double number : numbers) WriteDouble(out_, number);
    });
  }
  void AddChart(std::string_view name, const Chart& chart) {
    if (!chart) return;
    const std::string text = chart->WriteToBuffer();
    // Once false it stays false: a single chart that gives no text makes Finish return nothing,
    // rather than a file that lacks a chart.
    isSound_ = isSound_ && !text.empty();
    AddNamed("cgats", name, [&] { WriteString(out_, text); });
  }

  // Moves the text out of the stream, so it is for one call at the end.
  std::string Finish() {
    out_ << CloseBracket;
    return isSound_ ? std::move(out_).str() : "";
  }

 private:
  template <class WriteValue>
  void WriteField(std::string_view key, const WriteValue& writeValue) {
    WriteWord(out_, key);
    writeValue();
    // The first space parts the mark from the value, the last one parts it from the next key.
    // Without them the reader would take two words for one.
    out_ << ' ' << kEnd << ' ';
  }
  template <class WriteValue>
  void AddNamed(std::string_view key, std::string_view name, const WriteValue& writeValue) {
    WriteField(key, [&] {
      WriteString(out_, name);
      out_ << ' ';
      writeValue();
    });
  }

  std::ostringstream out_;
  bool isSound_ = true;
};

// Works on a copy, so the caller's values keep their unit.
std::vector<double> Scale(std::vector<double> values, double scale) {
  for (double& value : values) value *= scale;
  return values;
}

// ---- reading ----

std::nullopt_t Refuse(std::string_view why) {
  ILLogError("IO - Error in InkLimitReader::InkLimitReader - %s", why);
  return std::nullopt;
}

bool ReadNumbers(std::istream& in, std::vector<double>& numbers) {
  constexpr int kMost = 101;  // a curve with a value for each percent
  int count;
  // An empty set is refused, so that an empty result of Take can only mean that the field isn't
  // there.
  if (!ReadCount(in, kMost, count) || count == 0) return false;
  numbers.resize(count);
  return std::ranges::all_of(numbers, [&](double& number) { return ReadDouble(in, number); });
}

// Why the field cannot be; empty for a sound one.
std::string ReadField(std::istream& in, const std::string& key, Fields& fields) {
  if (key == "version") {
    ReadInt(in, fields.version);
    return fields.version <= kLastVersion ? ""
                                          : "archive has version " + std::to_string(fields.version) +
                                                ", current version is " + std::to_string(kLastVersion);
  }
  if (key == "inkset") {
    ReadInt(in, fields.inkSet);
    return fields.inkSet >= 0 ? "" : "invalid ink set " + std::to_string(fields.inkSet);
  }
  std::string name, text;
  ReadString(in, name);
  if (key == "valueset") {
    // Has to be asked before numbers[name] below, which creates the entry.
    if (fields.numbers.contains(name)) return "duplicate value tag " + name;
    return ReadNumbers(in, fields.numbers[name]) ? "" : "invalid value data for tag " + name;
  }
  ReadString(in, text);
  if (key == "string") {
    // Of several texts with one name the first counts, whereas a second set of numbers or a second
    // chart of the same name is an error.
    fields.texts.try_emplace(name, text);
    return "";
  }
  if (key != "cgats") return "unknown field " + key;
  if (fields.charts.contains(name)) return "duplicate cgats tag " + name;
  const auto chart = std::make_shared<TCgats>(TCgats::FromText(text));
  fields.charts[name] = chart;
  return chart->GetErrorCode() == TCgats::kSound
             ? ""
             : "invalid cgats data for tag " + name + ", cgats error: " + chart->GetErrorText();
}

// All versions that can be read are known. Whatever they don't have is damage: skipping it could lose the
// total, and a job would print with all the ink that it asks for.
std::optional<Fields> ReadAll(const std::string& bytes) {
  std::istringstream in(bytes);
  if (!OpenBracketOn(in)) return Refuse("format error");
  in >> OpenBracket;
  Fields fields;
  std::string error, end;
  const BlockEnd blockEnd = ReadFields(in, kEnd, [&](const std::string& key) {
    error = ReadField(in, key, fields);
    // If no further word can be read, no error is set here; that case is left to the tests behind
    // ReadFields.
    if (error.empty() && in >> end && end != kEnd) error = "no end of field " + key;
    return error.empty() ? FieldAnswer::taken : FieldAnswer::stop;
  });
  // The error of a field goes first, since a reading that was stopped may not count as closed
  // either, and the log would then blame a cut file.
  if (!error.empty()) return Refuse(error);
  if (blockEnd != BlockEnd::closed) return Refuse("the file is cut");
  // White space behind the closing bracket is allowed, and nothing else.
  if (!(in >> std::ws).eof()) return Refuse("the file goes on behind its end");
  return fields;
}

}  // namespace

std::string WriteInkLimitFile(const InkLimitContent& content) {
  const InkLimitValues& values = content.values;
  const InkLimitContent::Charts& charts = content.charts;
  Writer writer(static_cast<int>(values.inkSet), values.version);
  writer.AddText("ReferenceProfile", content.referenceProfile);
  // The version of the values decides here, not the last one known, so a limitation keeps the
  // fields of its own version: White from 4 on, and the second total in Step3 from 2 on.
  if (values.version >= kVersionWithWhite) writer.AddNumbers("White", {values.white * 100});
  if (values.step >= Step::SingleInks) writer.AddNumbers("Step1", Scale(values.singleLimits, 100));
  // Charts and curves are written whatever the step; a chart that isn't there leaves no field.
  writer.AddChart("Step1", charts.singleInks);
  for (std::size_t ink = 0; ink < values.curves.size(); ++ink)
    writer.AddNumbers(NameOfCurve(ink), values.curves[ink]);
  writer.AddChart("Step2", charts.tones);
  if (values.step >= Step::TotalInk) {
    std::vector totals{values.total};
    if (values.version >= kVersionWithSecondaries) totals.push_back(values.secondaries);
    writer.AddNumbers("Step3", Scale(totals, kPercent));
  }
  for (std::size_t group = 0; group < charts.overprints.size(); ++group)
    writer.AddChart(NameOfOverprints(group), charts.overprints[group]);
  return writer.Finish();
}

// Whether the numbers lie within their ranges isn't decided here but by AreSound, which
// InkLimiter::Make asks.
std::optional<InkLimitContent> ReadInkLimitFile(const std::string& bytes) {
  std::optional<Fields> fields = ReadAll(bytes);
  if (!fields) return std::nullopt;
  InkLimitContent content;
  InkLimitValues& values = content.values;
  values.inkSet = TQor::InkSet{fields->inkSet};
  values.version = fields->version;
  content.referenceProfile = Take(fields->texts, "ReferenceProfile");
  // Without this field white keeps its default of 1, so the whole white ink prints.
  if (const auto white = Take(fields->numbers, "White"); !white.empty())
    values.white = WithoutBlur(white[0] / 100);
  for (const double percent : Take(fields->numbers, "Step1"))
    values.singleLimits.push_back(WithoutBlur(percent / 100));
  for (int ink = 0; ink < GetNrInksInInkSet(values.inkSet); ++ink)
    values.curves.push_back(Take(fields->numbers, NameOfCurve(ink)));
  // They count only when every ink has one.
  if (std::ranges::any_of(values.curves, &std::vector<double>::empty)) values.curves.clear();
  if (const auto totals = Take(fields->numbers, "Step3"); !totals.empty()) {
    values.step = Step::TotalInk;
    // 765 becomes 300 again; the rounding removes what the multiplication and division by 2.55
    // have blurred. With a single number the secondaries keep their default of 200.
    values.total = WithoutBlur(totals[0] / kPercent);
    if (totals.size() > 1) values.secondaries = WithoutBlur(totals[1] / kPercent);
  }
  content.charts = {.singleInks = Take(fields->charts, "Step1"), .tones = Take(fields->charts, "Step2")};
  for (std::size_t group = 0; group < content.charts.overprints.size(); ++group)
    content.charts.overprints[group] = Take(fields->charts, NameOfOverprints(group));
  // All known names are gone by now. A curve for an ink that the set doesn't have is left over as
  // well, such as Step2-Sep-4 with four inks.
  if (!fields->numbers.empty()) return Refuse("unknown value tag " + fields->numbers.begin()->first);
  if (!fields->charts.empty()) return Refuse("unknown cgats tag " + fields->charts.begin()->first);
  return content;
}

bool HasKnownInkLimitVersion(std::istream& file) {
  if (!OpenBracketOn(file)) return false;
  file >> OpenBracket;
  // Starts above the last version, so a file that never tells its version counts as unknown.
  int version = kLastVersion + 1;
  ReadFields(file, kEnd, [&](const std::string& key) {
    if (key != "version") return FieldAnswer::unknown;
    // Set again because ReadInt may have left something else in it, which could pass for an old
    // version.
    if (!ReadInt(file, version)) version = kLastVersion + 1;
    // The version is all that is wanted. What comes behind it is not looked at, so a known version
    // doesn't mean that ReadInkLimitFile will accept the file.
    return FieldAnswer::stop;
  });
  return version <= kLastVersion;
}
