/*
 * Turns illuminants into the lines of an ".ill" text and back. ParseIlluminant works from the
 * front: its helpers cut off what they have read, so its calls must follow the order of the lines,
 * and a line with another keyword stays for the next call. Whatever fails yields nothing rather
 * than half a light.
 */
#include "platform/colour/illuminantfile.h"

#include <cmath>
#include <vector>

#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"

namespace {

constexpr std::string_view kFirstLine = "tqor illuminant 1";

// The next line, without its end; the text then begins behind it.
std::string_view TakeLine(std::string_view& text) {
  const auto end = std::min(text.find('\n'), text.size());
  std::string_view line = text.substr(0, end);
  // The last line may lack its end: end is then the size, and end + 1 would lie beyond the text.
  text.remove_prefix(std::min(end + 1, text.size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

// What stands on the next line behind the keyword; nothing, and the line stays, when it has another one.
std::optional<std::string_view> TakeValue(std::string_view& text, std::string_view keyword) {
  std::string_view rest = text;
  std::string_view line = TakeLine(rest);
  if (!line.starts_with(keyword) || !line.substr(keyword.size()).starts_with(' ')) return std::nullopt;
  text = rest;
  return line.substr(keyword.size() + 1);
}

std::optional<std::vector<double>> TakeAllNumbers(std::string_view text) {
  std::vector<double> numbers;
  while (true) {
    const auto number = ScanNumber<double>(text);
    if (!number) break;
    numbers.push_back(*number);
  }
  // An empty text gives an empty list, while "12 x" gives nothing at all: what stopped the scan
  // must be blank.
  if (text.find_first_not_of(kBlanks) != std::string_view::npos) return std::nullopt;
  return numbers;
}

}  // namespace

std::string FormatIlluminant(const IlluminantData& illuminant) {
  // Without a set of characters, the encoder only escapes line ends and the like.
  std::string text = std::string(kFirstLine) + "\nname " + TQor_EncodeIllegalCharacters(illuminant.name, "");
  if (illuminant.kelvin > 0) text += "\ntemperature " + FormatNumber(illuminant.kelvin);
  // ParseIlluminant compares this count with the values, so power must have 81 of them.
  text += "\nwavelengths 380 780 81\n";
  for (const double value : illuminant.power) text += FormatNumber(value) + "\n";
  return text;
}

std::optional<IlluminantData> ParseIlluminant(std::string_view text) {
  if (TakeLine(text) != kFirstLine) return std::nullopt;
  const auto name = TakeValue(text, "name");
  auto temperature = TakeValue(text, "temperature");
  const auto range = TakeValue(text, "wavelengths");
  const auto values = TakeAllNumbers(text);
  if (!name || !range || !values) return std::nullopt;

  // A missing temperature counts as 0, which FormatIlluminant leaves out again; one that cannot be
  // read fails.
  const auto kelvin = temperature ? ScanNumber<double>(*temperature) : 0;
  if (!kelvin || *kelvin < 0) return std::nullopt;

  const auto numbers = TakeAllNumbers(*range);
  if (!numbers || numbers->size() != 3) return std::nullopt;
  const double first = (*numbers)[0], last = (*numbers)[1], count = (*numbers)[2];
  // At least two values, as count - 1 divides below. For 380 780 81 a step is 400 / 80 = 5, so the
  // second value belongs to 385.
  if (!(first < last) || values->size() < 2 || static_cast<double>(values->size()) != count)
    return std::nullopt;
  std::vector<double> wavelengths(values->size());
  for (std::size_t i = 0; i < wavelengths.size(); ++i)
    wavelengths[i] = std::lerp(first, last, static_cast<double>(i) / (count - 1));

  IlluminantData illuminant(TQor_DecodeIllegalCharacters(*name), MakePower(wavelengths, *values), *kelvin);
  if (!illuminant.IsUsable()) return std::nullopt;
  return illuminant;
}
