/*
 * Turns the text form of a monitor into an SFM_MON and back, and finds monitors by name. LinesOf
 * is the one table of keys and of the numbers behind them, so reading and writing agree on both. A
 * selection looks among the built-in monitors first and then for a file of the library, which goes
 * through ParseMonitor. Both ways end in MakeMonitor.
 */
#include <algorithm>
#include <span>
#include <sstream>
#include <utility>
#include <vector>

#include "colourdb/sfm_mon.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"

namespace {

using Primaries = decltype(SFM_MON::primaries);

struct KnownMonitor {
  std::string_view name;
  std::array<double, 3> white;
  Primaries primaries;
};
constexpr std::array<double, 3> kCalibrated{0.953, 1, 0.9305}, kDaylightOf9300K{0.95299, 1, 1.41274};
constexpr Primaries kPhosphors{{{0.6161, 0.3471}, {0.28, 0.6056}, {0.1528, 0.0645}}};
constexpr KnownMonitor kKnown[] = {
    {"default", kCalibrated, kPhosphors},
    {"calibrator", kCalibrated, kPhosphors},
    {"calibrator_2", kCalibrated, {{{0.625, 0.34}, {0.285, 0.605}, {0.15, 0.065}}}},
    {"lpmonitor", kDaylightOf9300K, {{{0.6159, 0.3342}, {0.2092, 0.6678}, {0.1479, 0.0712}}}},
};

// Numbers behind their key. A line with the first key of the group holds the others, too.
struct Value {
  std::string_view key;
  std::span<double> numbers;
};
using Line = std::vector<Value>;

// Where a line has the first keys of several, it is the first of them.
std::vector<Line> LinesOf(SFM_MON& monitor) {
  const auto at = [](std::array<double, 3>& values, std::size_t i) {
    return std::span(values).subspan(i, 1);
  };
  // The spans point into the monitor itself, so it must outlive them and stay in its place. The
  // name, toXYZ and toLuminances have no key in this table.
  auto& [name, white, primaries, gammas, drive, toXYZ, toLuminances, black, full] = monitor;
  return {{{"cvx=", at(white, 0)}, {"cvy=", at(white, 1)}, {"cvz=", at(white, 2)}},
          {{"Y0R=", at(black, 0)},
           {"YCR=", at(full, 0)},
           {"Y0G=", at(black, 1)},
           {"YCG=", at(full, 1)},
           {"Y0B=", at(black, 2)},
           {"YCB=", at(full, 2)}},
          {{"red=", primaries[0]}},
          {{"green=", primaries[1]}},
          {{"blue=", primaries[2]}},
          {{"gamma=", gammas}},
          {{"Vref=", std::span(&drive, 1)}}};
}

// Numbers that are missing stay as they were.
void Read(std::string_view text, const Value& value) {
  // The key is searched in the whole line, so the keys of a group may come in another order.
  const std::size_t at = text.find(value.key);
  if (at == std::string_view::npos) return;
  text.remove_prefix(at + value.key.size());
  for (double& number : value.numbers) {
    const auto read = ScanNumber<double>(text);
    if (!read) return;
    number = *read;
  }
}

}  // namespace

std::optional<SFM_MON> ParseMonitor(std::string_view content) {
  constexpr std::string_view kName = "name=";
  SFM_MON monitor;
  // Reading through these spans fills the monitor, which may be moved away only after the last
  // line.
  const auto lines = LinesOf(monitor);
  std::istringstream in{std::string(content)};
  for (std::string text; fgetstr(in, text);) {
    // The name is tested before the keys, so that one with "red=" in it is not read as numbers.
    if (const std::size_t at = text.find(kName); at != std::string::npos) {
      monitor.name = ToUtf8(text.substr(at + kName.size()));
      continue;
    }
    const auto isIt = [&](const Line& line) { return text.find(line.front().key) != std::string::npos; };
    // A line that has "cvy=" but no "cvx=" is skipped, since a group is recognised by its first
    // key.
    const auto line = std::ranges::find_if(lines, isIt);
    if (line == lines.end()) continue;
    for (const Value& value : *line) Read(text, value);
  }
  return MakeMonitor(std::move(monitor));
}

// The copy is needed because LinesOf takes a monitor that can be written to. The process becomes
// the first line, and the monitor's name is left out.
std::string FormatMonitor(SFM_MON monitor, std::string_view process) {
  std::string content = std::string(process) + "\n";
  for (const Line& line : LinesOf(monitor)) {
    for (const auto& [key, numbers] : line) {
      if (key != line.front().key) content += ' ';
      content += std::string(key) + str_itemstr_from_double(numbers);
    }
    content += '\n';
  }
  return content;
}

// Case does not matter for the search, but the result keeps the caller's spelling: "LPMonitor"
// finds "lpmonitor" and stays "LPMonitor".
std::optional<SFM_MON> FindKnownMonitor(std::string_view name) {
  for (const auto& [known, white, primaries] : kKnown)
    if (EqualsCi(name, known))
      return MakeMonitor({.name = std::string(name),
                          .white = white,
                          .primaries = primaries,
                          .gammas = {2.2, 2.2, 2.2},
                          .drive = 0.7});
  return std::nullopt;
}

std::optional<SFM_MON> sfm_mon_select(const TLibrary& library, std::string_view name,
                                      std::string_view subfolder) {
  // A built-in name wins over a file of the same name, which is then not even searched.
  if (auto known = FindKnownMonitor(name)) return known;
  // Files that people put there have their plain name.
  for (const auto& [form, report] :
       {std::pair(FileName::encoded, ReportMissing::no), {FileName::plain, ReportMissing::yes}}) {
    // The first search stays silent because the second may still succeed; a missing file is
    // reported by the second.
    const FoundFile file = library.SearchFile(subfolder, normstr(name), "mon", form, report);
    if (file.status != 0) continue;
    // The first file found decides. If it cannot be read or parsed, the plain name is not tried
    // any more.
    if (const auto content = ReadFile(file.path)) return ParseMonitor(*content);
    error_mess_fl("sfm_mon_select : Unexisting monitor selection " + std::string(name));
    return std::nullopt;
  }
  return std::nullopt;
}
