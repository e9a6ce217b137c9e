#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <ranges>
#include <set>
#include <type_traits>
#include <utility>
#include <variant>

#include "platform/colour/cie.h"
#include "platform/colour/tcgats.h"
#include "platform/text/fold.h"
#include "platform/text/lines.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"

// Our own tables are CGATS.17 with a few keywords more:
//
//   CGATS.17
//   ORIGINATOR "tqor"
//   KEYWORD "TQOR_LAYOUT"
//   TQOR_LAYOUT "15 13 1 1 0 0 -1 -1 0 -1 22 0"
//   KEYWORD "TQOR_COLORANTS"
//   TQOR_COLORANTS "spot"
//   KEYWORD "TQOR_COLORANT_1"
//   TQOR_COLORANT_1 "pms1000c/Warm Red"
//   NUMBER_OF_FIELDS 6
//   BEGIN_DATA_FORMAT
//   SAMPLE_ID SAMPLE_NAME 1CLR_1 LAB_L LAB_A LAB_B
//   END_DATA_FORMAT
//   NUMBER_OF_SETS 1
//   BEGIN_DATA
//   1 "Solid ""A""" 100 48.25 74 -3
//   END_DATA

namespace {

constexpr std::string_view kOriginator = "tqor", kProcessColorants = "custom", kSpotColorants = "spot";
constexpr std::string_view kInkLetters = "cmykrogbv";
constexpr char kCountedInk = '.';

std::string ColorantKeyword(std::size_t channel) {
  return std::string("TQOR_COLORANT_") + std::to_string(channel + 1);
}

// The numbers of a layout in the order of its text.
template <class Layout, class Visit>
void ForEachNumber(Layout& layout, const Visit& visit) {
  visit(layout.columns), visit(layout.rows), visit(layout.int3), visit(layout.int4);
  visit(layout.real5), visit(layout.real6), visit(layout.real7), visit(layout.real8);
  visit(layout.int9), visit(layout.int10), visit(layout.inkSet), visit(layout.int12);
}

// Reading.

using Words = std::vector<std::string_view>;

// The place behind the closing quote. A doubled quote is one of the text.
std::size_t EndOfQuoted(std::string_view line, std::size_t at) {
  while (true) {
    at = line.find('"', at + 1);
    if (at == std::string_view::npos) return line.size();
    if (!line.substr(++at).starts_with('"')) return at;
  }
}

// Splits a line at blanks and tabs, or into the cells between tabs, which may be empty and hold blanks. What
// stands in quotes is not split, and "#" outside them begins a comment.
enum class Split { words, cells };
void SplitLine(std::string_view line, Split split, Words& words) {
  const auto separates = [split](char c) { return c == '\t' || (c == ' ' && split == Split::words); };
  const auto isBlank = [split](char c) { return c == ' ' || (c == '\t' && split == Split::words); };
  words.clear();
  for (std::size_t at = 0;; ++at) {
    while (at < line.size() && isBlank(line[at])) ++at;
    const std::size_t begin = at;
    if (at < line.size() && line[at] == '"') at = EndOfQuoted(line, at);
    while (at < line.size() && !separates(line[at]) && line[at] != '#') ++at;
    if (at > begin || split == Split::cells) words.push_back(line.substr(begin, at - begin));
    if (at == line.size() || line[at] == '#') return;
  }
}

// A word without its quotes, or the trimmed text of a cell.
std::string Unquote(std::string_view word) {
  if (!word.starts_with('"')) return normstr(word);
  std::string text;
  for (std::size_t i = 1; i < word.size(); ++i) {
    if (word[i] == '"' && (++i == word.size() || word[i] != '"')) break;
    text += word[i];
  }
  return text;
}

std::optional<double> ReadNumber(std::string_view word) {
  return NumberIn(word.starts_with('"') ? Unquote(word) : word);
}

struct Fields {
  std::size_t count = 0;
  std::map<std::string, int, LessCi> places;  // of two with one name the first
};

struct Header {
  std::map<std::string, std::string, LessCi> keywords;
  std::string light;  // whatever tells of it
  Fields fields;
  bool hasData = false;

  std::string_view Find(std::string_view keyword) const {
    const auto found = keywords.find(keyword);
    return found == keywords.end() ? std::string_view() : found->second;
  }
};

Fields ReadFields(Lines& lines) {
  Fields fields;
  std::string_view line;
  Words words;
  while (lines.Next(line)) {
    SplitLine(line, Split::words, words);
    if (!words.empty() && EqualsCi(words[0], "END_DATA_FORMAT")) break;
    for (const std::string_view word : words) fields.places.emplace(Unquote(word), fields.count++);
  }
  return fields;
}

// Standard tables tell light and observer in lines like WEIGHTING_FUNCTION "ILLUMINANT, D50", others by a
// keyword for each, or among all that MEASUREMENT_SOURCE "Illumination=D50 ObserverAngle=2" tells.
std::string FindWordsOfLight(std::string_view keyword, const std::string& text) {
  for (const char* const ofLight :
       {"WEIGHTING_FUNCTION", "ILLUMINANT", "ILLUMINATION_NAME", "OBSERVER", "OBSERVER_ANGLE"})
    if (EqualsCi(keyword, ofLight)) return text + ' ';
  std::string found;
  Words words;
  if (EqualsCi(keyword, "MEASUREMENT_SOURCE")) SplitLine(text, Split::words, words);
  for (const std::string_view word : words)
    for (const std::string_view start : {"Illumination=", "ObserverAngle="})
      if (StartsWithCi(word, start)) found.append(word.substr(start.size())) += ' ';
  return found;
}

// Everything up to the first sample.
Header ReadHeader(Lines& lines) {
  Header header;
  std::string_view line;
  Words words;
  while (!header.hasData && lines.Next(line)) {
    SplitLine(line, Split::words, words);
    if (words.empty()) continue;
    if (EqualsCi(words[0], "BEGIN_DATA_FORMAT"))
      header.fields = ReadFields(lines);
    else if (EqualsCi(words[0], "BEGIN_DATA"))
      header.hasData = true;
    else if (words.size() > 1) {
      const std::string text = Unquote(words[1]);
      header.light += FindWordsOfLight(words[0], text);
      header.keywords.emplace(words[0], text);
    }
  }
  return header;
}

struct Light {
  std::array<double, 3> white;
  std::string name;  // empty for the usual one
};

// D50 for 2 degrees unless the header tells another standard light, or 10 degrees.
Light FindLight(std::string light) {
  static const auto& standard = *new auto(StandardIlluminants());
  std::ranges::replace(light, ',', ' ');
  Words words;
  SplitLine(light, Split::words, words);
  const auto isTold = [&words](const IlluminantData& illuminant) {
    const std::string_view name = std::string_view(illuminant.name).substr(illuminant.name.rfind(' ') + 1);
    return std::ranges::any_of(words, [name](std::string_view word) { return EqualsCi(word, name); });
  };
  const bool is10Degree = std::ranges::any_of(words, [](auto word) { return word.starts_with("10"); });
  const auto told = std::ranges::find_if(standard, isTold);
  const IlluminantData& illuminant = told == standard.end() ? standard.front() : *told;
  Light found;
  (is10Degree ? illuminant.weights10Degree : illuminant.weights2Degree).GetWhite(found.white);
  if (is10Degree || &illuminant != &standard.front())
    found.name =
        illuminant.name.substr(illuminant.name.rfind(' ') + 1) + (is10Degree ? ", 10 degree" : ", 2 degree");
  return found;
}

TQor::TLayoutInfo ReadLayout(const Header& header) {
  TQor::TLayoutInfo layout;
  std::string_view text = header.Find("TQOR_LAYOUT");
  bool complete = true;
  ForEachNumber(layout, [&]<class T>(T& member) {
    const auto number = ScanNumber<std::conditional_t<std::is_same_v<T, double>, double, int>>(text);
    if (number)
      member = static_cast<T>(*number);
    else
      complete = false;
  });
  if (!complete) layout = {};
  layout.name = header.Find("TQOR_LAYOUT_NAME");
  return layout;
}

// Where each of the names stands; empty when one is missing.
std::vector<int> FindFields(const Fields& fields, const std::vector<std::string>& names) {
  std::vector<int> places;
  for (const std::string& name : names) {
    const auto field = fields.places.find(name);
    if (field == fields.places.end()) return {};
    places.push_back(field->second);
  }
  return places;
}

// The fields "3CLR_1", "3CLR_2" and "3CLR_3", given the first.
std::vector<int> FindNumberedFields(const Fields& fields, std::string_view first) {
  std::string_view rest = first;
  const auto count = ScanNumber<int>(rest);
  if (!count || !EqualsCi(rest, "CLR_1")) return {};
  const std::string start(first.substr(0, first.size() - 1));
  std::vector<int> places;
  for (int channel = 1; channel <= *count; ++channel) {
    const auto field = fields.places.find(start + std::to_string(channel));
    if (field == fields.places.end()) return {};
    places.push_back(field->second);
  }
  return places;
}

// The inks that a field like "CMYKO_C" names; empty for other fields.
std::string FindInkLetters(std::string_view name) {
  const std::string inks = JsonHelpers::ToLower(name.substr(0, name.find('_')));
  const bool differ = std::set(inks.begin(), inks.end()).size() == inks.size();
  if (!inks.starts_with("cmy") || inks.find_first_not_of(kInkLetters) != std::string::npos || !differ)
    return {};
  return inks;
}

std::string CapitalLetters(std::string text) {
  for (char& letter : text) letter += 'A' - 'a';
  return text;
}

// "CMYKO_C", "CMYKO_M" and so on.
std::vector<std::string> NameInkFields(const std::string& inks) {
  const std::string set = CapitalLetters(inks);
  std::vector<std::string> names;
  for (const char ink : set) names.push_back(set + '_' + ink);
  return names;
}

// Of the first set that lacks some.
std::vector<std::string> FindMissingInkFields(const Fields& fields) {
  for (const auto& [name, place] : fields.places) {
    std::vector<std::string> names = NameInkFields(FindInkLetters(name));
    if (std::ranges::none_of(names, [&name = name](const std::string& ink) { return EqualsCi(ink, name); }))
      continue;
    std::erase_if(names, [&](const std::string& ink) { return fields.places.contains(ink); });
    return names;
  }
  return {};
}

struct DeviceFields {
  std::vector<int> places{};
  std::string inks{};  // empty when the fields only count them
};

// A single ink of a set: black in a table with "CMYK_K" alone.
DeviceFields FindOnlyInk(const Fields& fields) {
  DeviceFields only;
  for (const auto& [name, place] : fields.places) {
    const std::string set = FindInkLetters(name);
    if (set.empty() || name.size() != set.size() + 2) continue;
    const std::string ink = JsonHelpers::ToLower(name.substr(name.size() - 1));
    if (set.find(ink) == std::string::npos) continue;
    if (!only.places.empty()) return {};
    only = {{place}, ink};
  }
  return only;
}

// Beside the fields of a set of inks, "SPOT_1" and so on count further ones.
void AddSpotFields(const Fields& fields, DeviceFields& device) {
  for (int spot = 1;; ++spot) {
    const auto field = fields.places.find("SPOT_" + std::to_string(spot));
    if (field == fields.places.end()) return;
    device.places.push_back(field->second);
    device.inks += kCountedInk;
  }
}

// A table has the device values whose fields begin first.
DeviceFields FindDeviceFields(const Fields& fields) {
  DeviceFields first;
  const auto keepFirst = [&first](DeviceFields found) {
    if (!found.places.empty() && (first.places.empty() || found.places < first.places))
      first = std::move(found);
  };
  for (const auto& [name, place] : fields.places) {
    keepFirst({FindNumberedFields(fields, name)});
    const std::string inks = FindInkLetters(name);
    keepFirst({FindFields(fields, NameInkFields(inks)), inks});
  }
  if (first.places.empty()) return FindOnlyInk(fields);
  if (!first.inks.empty()) AddSpotFields(fields, first);
  return first;
}

// Places by wavelength.
std::map<int, int> FindSpectralFields(const Fields& fields) {
  constexpr double kShortest = 1, kLongest = 1e6;
  std::map<int, int> places;
  for (const auto& [name, place] : fields.places) {
    for (const std::string_view start : {"SPECTRAL_NM", "SPECTRAL_", "SPEC_", "NM", "R_"}) {
      if (!StartsWithCi(name, start)) continue;
      std::string_view number = std::string_view(name).substr(start.size());
      if (number.starts_with('_')) number.remove_prefix(1);
      const auto wavelength = ReadNumber(number);
      if (wavelength && *wavelength >= kShortest && *wavelength <= kLongest)
        places.emplace(std::lround(*wavelength), place);
      break;
    }
  }
  return places;
}

// The fields that are kept, each with the list that takes them.
struct Columns {
  std::vector<std::pair<int, std::vector<double>*>> numbers;
  std::vector<std::pair<int, std::vector<std::string>*>> texts;
};

// In their order, what tells neither the place of a sample nor anything that the columns take.
std::vector<std::string> FindUnreadFields(const Fields& fields, const Columns& columns) {
  std::map<int, std::string> unread;
  for (const auto& [name, place] : fields.places)
    if (!EqualsCi(name, "SAMPLE_ID")) unread[place] = name;
  for (const auto& [place, values] : columns.numbers) unread.erase(place);
  for (const auto& [place, values] : columns.texts) unread.erase(place);
  const auto names = std::views::values(unread);
  return {names.begin(), names.end()};
}

// A field beside those of a set of inks that may tell a further one: "CMYK_O", a spot ink that is named
// instead of counted, or any name.
struct StrayField {
  int place;
  std::string name;
  bool isOfInk;  // by its name
  std::vector<std::string> cells{};
};

// Other sets may tell the same amounts once more, also those of a screen.
std::vector<StrayField> FindStrayFields(const Fields& fields, const DeviceFields& device,
                                        const Columns& columns) {
  std::vector<StrayField> stray;
  const std::string set = device.inks.substr(0, device.inks.find(kCountedInk));
  if (set.empty()) return stray;
  const std::vector<std::string> unread = FindUnreadFields(fields, columns);
  for (const std::string& name : unread) {
    const bool isOfInk = StartsWithCi(name, set + '_') || StartsWithCi(name, "SPOT_");
    const bool isOfOtherSet =
        !FindInkLetters(name).empty() || name.find("CLR_") != std::string::npos || StartsWithCi(name, "RGB_");
    if (isOfInk || !isOfOtherSet) stray.push_back({fields.places.at(name), name, isOfInk});
  }
  return stray;
}

// Whether the column holds amounts of ink, some above none; by any name they go from none to solid. Others
// sum, count or name the inks: their cells are texts, or go beyond a solid.
bool PrintsInk(const StrayField& field) {
  constexpr double kSolid = 100.5, kNearlySolid = 99.5;  // percent, as far as rounding goes
  double least = kSolid, most = 0;
  for (const std::string& cell : field.cells) {
    const auto amount = cell.empty() ? 0 : ReadNumber(cell);
    if (!amount || *amount > kSolid) return false;
    least = std::min(least, *amount);
    most = std::max(most, *amount);
  }
  return field.isOfInk ? most > 0 : least == 0 && most > kNearlySolid;
}

// Answers how many samples there are; instead, what is wrong with one.
std::variant<int, std::string> ReadSamples(Lines& lines, std::size_t fieldCount, const Columns& columns) {
  const auto wrong = [&lines](std::string_view what) {
    return std::string("Line ").append(std::to_string(lines.Number())).append(": ").append(what);
  };
  std::string_view line;
  Words words, cells;
  int samples = 0;
  while (lines.Next(line)) {
    SplitLine(line, Split::words, words);
    if (words.empty()) continue;
    if (EqualsCi(words[0], "END_DATA")) return samples;
    if (line.find('\t') != std::string_view::npos) {
      SplitLine(line, Split::cells, cells);
      if (cells.size() == fieldCount + 1 && cells.back().empty()) cells.pop_back();  // a tab ended the line
      if (cells.size() == fieldCount + 1 && cells.front().empty()) cells.erase(cells.begin());
      if (cells.size() == fieldCount) words.swap(cells);
    }
    if (words.size() != fieldCount) return wrong("a sample does not have one value for each field");
    for (const auto& [field, values] : columns.numbers) {
      const auto number = ReadNumber(words[field]);
      if (!number) return wrong(std::string(words[field]) + " is no number");
      values->push_back(*number);
    }
    for (const auto& [field, values] : columns.texts) values->push_back(Unquote(words[field]));
    ++samples;
  }
  return wrong("END_DATA is missing");
}

// Writing.

std::string Quote(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) quoted.append(c == '"' ? 2 : 1, c);
  return quoted + '"';
}

// A field for a single ink names it as one of these.
std::string SetWith(char ink) {
  const std::string set = "CMYK";
  return set.find(ink) == std::string::npos ? set + ink : set;
}

void AddWord(std::string& line, std::string_view word) {
  if (!line.empty()) line += ' ';
  line += word;
}

void WriteKeyword(std::string& text, const std::string& keyword, std::string_view value) {
  text += "KEYWORD " + Quote(keyword) + "\n" + keyword + " " + Quote(value) + "\n";
}

std::string WriteLayout(const TQor::TLayoutInfo& layout) {
  std::string numbers;
  ForEachNumber(layout, [&](auto number) { AddWord(numbers, FormatNumber(static_cast<double>(number))); });
  return numbers;
}

}  // namespace

void TCgats::ReadText(std::string_view bytes) {
  if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF"))
    return SetError(kNoValidText, "The text is in UTF-16, and only UTF-8 can be read");
  const std::string text = ToUtf8(bytes);
  Lines lines(text);
  const Header header = ReadHeader(lines);
  if (!header.hasData && header.fields.count == 0) return;
  if (!header.hasData) return SetError(kNoValidText, "BEGIN_DATA is missing");
  if (header.fields.count == 0) return SetError(kNoValidText, "BEGIN_DATA_FORMAT is missing");

  Columns columns;
  const auto takeNumbers = [&columns](const std::vector<int>& fields, Values& values) {
    values.width = static_cast<int>(fields.size());
    for (const int field : fields) columns.numbers.emplace_back(field, &values.all);
  };
  const DeviceFields device = FindDeviceFields(header.fields);
  inks_ = device.inks;
  takeNumbers(device.places, device_);
  takeNumbers(FindFields(header.fields, {"LAB_L", "LAB_A", "LAB_B"}), lab_);
  takeNumbers(FindFields(header.fields, {"XYZ_X", "XYZ_Y", "XYZ_Z"}), xyz_);
  std::vector<int> spectralFields;
  for (const auto& [wavelength, field] : FindSpectralFields(header.fields)) {
    wavelengths_.push_back(wavelength);
    spectralFields.push_back(field);
  }
  takeNumbers(spectralFields, spectra_);
  for (const int field : FindFields(header.fields, {"SAMPLE_NAME"}))
    columns.texts.emplace_back(field, &sampleNames_);
  for (const int field : FindFields(header.fields, {"TQOR_BOOK"})) columns.texts.emplace_back(field, &books_);
  if (device.places.empty()) {
    unreadFields_ = FindUnreadFields(header.fields, columns);
    missingFields_ = FindMissingInkFields(header.fields);
  }
  std::vector<StrayField> stray = FindStrayFields(header.fields, device, columns);
  for (StrayField& field : stray) columns.texts.emplace_back(field.place, &field.cells);

  const auto samples = ReadSamples(lines, header.fields.count, columns);
  if (const auto* wrong = std::get_if<std::string>(&samples)) return SetError(kNoValidText, *wrong);
  for (const StrayField& field : stray)
    if (PrintsInk(field)) unreadFields_.push_back(field.name);
  nrSamples_ = std::get<int>(samples);
  nrTables_ = 1;

  if (header.Find("ORIGINATOR") != kOriginator && !TakeReflectances())
    return SetError(kNoValidText, "The spectra are neither from 0 to 1 nor in percent");

  const auto [white, light] = FindLight(header.light);
  if (!light.empty() && ContainsWaveLengths() && (ContainsLab() || ContainsXyz())) FindLabOfSpectra();
  FindLabOfXyz(white);
  if (ContainsLab() && !ContainsWaveLengths()) otherLight_ = light;
  layout_ = ReadLayout(header);
  const std::string_view kind = header.Find("TQOR_COLORANTS");
  if (device_.width > 0 && (kind == kProcessColorants || kind == kSpotColorants)) {
    colorantKind_ = kind == kSpotColorants ? Colorants::spot : Colorants::process;
    for (int channel = 0; channel < device_.width; ++channel)
      colorants_.emplace_back(header.Find(ColorantKeyword(channel)));
  }
}

std::string TCgats::WriteToBuffer() const {
  if (error_) return {};
  std::string text = "CGATS.17\nORIGINATOR " + Quote(kOriginator) + "\n";

  if (const auto numbers = WriteLayout(layout_); numbers != WriteLayout({}))
    WriteKeyword(text, "TQOR_LAYOUT", numbers);
  if (!layout_.name.empty()) WriteKeyword(text, "TQOR_LAYOUT_NAME", layout_.name);
  if (!otherLight_.empty()) text += "WEIGHTING_FUNCTION " + Quote(otherLight_) + "\n";

  if (colorantKind_ != Colorants::unnamed)
    WriteKeyword(text, "TQOR_COLORANTS", IsSpotColorDefined() ? kSpotColorants : kProcessColorants);
  for (std::size_t i = 0; i < colorants_.size(); ++i) WriteKeyword(text, ColorantKeyword(i), colorants_[i]);

  std::vector<std::string> fields{"SAMPLE_ID"};
  if (!sampleNames_.empty()) fields.push_back("SAMPLE_NAME");
  if (!books_.empty()) fields.push_back("TQOR_BOOK");
  const std::string inks = IsCMYKDefined() ? "cmyk" : inks_;
  const std::string named = CapitalLetters(inks.substr(0, inks.find(kCountedInk)));
  const std::string set = named.size() == 1 ? SetWith(named[0]) : named;
  for (std::size_t i = 0; std::cmp_less(i, device_.width); ++i)
    fields.push_back(inks.empty()       ? std::to_string(device_.width) + "CLR_" + std::to_string(i + 1)
                     : i < named.size() ? set + '_' + named[i]
                                        : "SPOT_" + std::to_string(i - named.size() + 1));
  if (ContainsLab()) fields.insert(fields.end(), {"LAB_L", "LAB_A", "LAB_B"});
  if (ContainsXyz()) fields.insert(fields.end(), {"XYZ_X", "XYZ_Y", "XYZ_Z"});
  for (const int wavelength : wavelengths_)
    fields.push_back(std::string("SPECTRAL_NM") + std::to_string(wavelength));

  std::string line;
  for (const std::string& field : fields) AddWord(line, field);
  text += "NUMBER_OF_FIELDS " + std::to_string(fields.size()) + "\nBEGIN_DATA_FORMAT\n" + line +
          "\nEND_DATA_FORMAT\nNUMBER_OF_SETS " + std::to_string(nrSamples_) + "\nBEGIN_DATA\n";

  for (int sample = 0; sample < nrSamples_; ++sample) {
    line = std::to_string(sample + 1);
    for (const auto* names : {&sampleNames_, &books_})
      if (!names->empty()) AddWord(line, Quote((*names)[sample]));
    for (const Values* values : {&device_, &lab_, &xyz_, &spectra_})
      for (const double value : Row(*values, sample)) AddWord(line, FormatNumber(value));
    text += line + '\n';
  }
  return text + "END_DATA\n";
}
