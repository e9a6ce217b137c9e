#include <cmath>
#include <sstream>

#include "colourdb/tcolorrep.h"
#include "library/tlibrary.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/words.h"
#include "process/tprocfac.h"

// The stored form, in which inks keep their colours:
//
//     { color colorname Warm Red procname lab nrofcoord NNNN VVVVVVVVVVVV}
//
// with a blank behind the bracket. N is the number of values and V are the values, in four bytes each. Names
// hold blanks, and so may any of these bytes.

namespace {

constexpr std::string_view kName = "colorname ", kProcess = " procname ", kCount = " nrofcoord ";
constexpr std::size_t kCountBytes = sizeof(std::int32_t) + 1;

int GetChannelCount(const TLibrary& library, std::string_view process) {
  const auto processes = library.GetProcFac();
  return processes ? processes->GetNrs(process) : 0;
}

// To three decimals. The small addition lets halves that a float cannot hold go away from zero, too.
float RoundForHash(float value) {
  int exponent;
  std::frexp(value, &exponent);
  const double raised = value + std::copysign(std::ldexp(1.0, exponent - 23), value);
  return static_cast<float>(std::round(raised * 1000) / 1000 + 0.0);  // no -0
}

// With the blanks around it.
bool TakeWord(std::string_view& text, std::string_view word) {
  const auto skipBlanks = [&] { text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size())); };
  skipBlanks();
  if (text.substr(0, text.find_first_of(kBlanks)) != word) return false;
  text.remove_prefix(word.size());
  skipBlanks();
  return true;
}

}  // namespace

std::optional<std::string> cdb_color_write(const ColourHandle& colour, ColourForm form) {
  if (!colour || colour->GetStoredValues().empty()) return std::nullopt;
  std::ostringstream text;
  text << "{ color ";
  if (form == ColourForm::stored && !colour->GetName().empty()) text << kName << colour->GetName() << ' ';
  text << kProcess.substr(1) << colour->GetProcess() << kCount;
  const auto values = colour->GetStoredValues();
  WriteRaw(text, static_cast<std::int32_t>(values.size()));
  text << ' ';
  for (const double value : values) {
    const auto narrow = static_cast<float>(value);
    WriteRaw(text, form == ColourForm::hash ? RoundForHash(narrow) : narrow);
  }
  text << "} ";
  return text.str();
}

ColourHandle cdbi_color_new5(std::shared_ptr<TLibrary> library, std::string_view& text) {
  std::string_view rest = text, name;
  if (!TakeWord(rest, "{") || !TakeWord(rest, "color")) return nullptr;

  const std::size_t endOfNames = rest.find(kCount, rest.starts_with(kName) ? rest.find(kProcess) : 0);
  if (endOfNames == rest.npos) return nullptr;
  std::string_view process = rest.substr(0, endOfNames);
  rest.remove_prefix(endOfNames + kCount.size());
  if (process.starts_with(kName)) {
    const std::size_t endOfName = process.rfind(kProcess);
    if (endOfName == process.npos) return nullptr;
    name = process.substr(kName.size(), endOfName - kName.size());
    process.remove_prefix(endOfName + 1);
  }
  if (!process.starts_with(kProcess.substr(1)) || name.size() > TCOLOR::kLongestName) return nullptr;
  process.remove_prefix(kProcess.size() - 1);

  if (process.empty() || rest.size() < kCountBytes) return nullptr;
  const auto count = LoadRaw<std::int32_t>(rest.data());
  rest.remove_prefix(kCountBytes);
  if (count < 0 || count > TSpectrum::kCount || rest.size() < count * sizeof(float)) return nullptr;
  std::vector<double> values(count);
  for (double& value : values) {
    value = LoadRaw<float>(rest.data());
    rest.remove_prefix(sizeof(float));
  }
  if (!TakeWord(rest, "}")) return nullptr;
  // The process may have changed since.
  if (const std::size_t channels = GetChannelCount(*library, process); channels > 0) values.resize(channels);
  text = rest;
  return std::make_shared<TCOLOR>(std::move(library), name, std::string(process), std::move(values));
}
