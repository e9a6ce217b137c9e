/*
 * Writes a text report of how well the link's tables print the colours at their own points. It
 * lists the points calculated ahead, converts them through the tables, and takes the Lab of both
 * the source's amounts and the printed ones for the same intent. A line for each point then gives
 * both sets of inks and their distance, and an average follows. For tables of Lab, the table from
 * there to inks ends the report. The conversions come before the output file is made, so a failed
 * one writes nothing.
 */
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <ostream>
#include <string>
#include <string_view>

#include "devicelink/unified/tproc_link_unified.h"
#include "devicelink/unified/unified_tables.h"
#include "platform/files/files.h"
#include "platform/numeric/lab_to_proc_table.h"

namespace {

template <class... Values>
void Print(std::string& text, const char* format, Values... values) {
  char buffer[64];
  text.append(buffer, std::snprintf(buffer, sizeof buffer, format, values...));
}

// As "%7.2f " does, for a million lines.
void PrintColumn(std::string& text, double value) {
  constexpr std::size_t kWidth = 7;
  char digits[64];
  const char* const end = std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, 2).ptr;
  const std::string_view number(digits, end);
  // 12.50 gets two spaces before it and one after; a number wider than seven stays whole and
  // shifts the rest of its line.
  text.append(kWidth - std::min(kWidth, number.size()), ' ').append(number) += ' ';
}

// The amounts of the source's inks at all points that are calculated ahead.
std::vector<std::uint8_t> ListPoints(const UnifiedGrid& grid) {
  const std::size_t inks = grid.channels.size(), count = grid.CountPoints(grid.inksAhead);
  std::vector<std::uint8_t> points(count * inks);
  for (std::size_t i = 0; i < count; ++i) {
    // The number of a point is read as digits, with the last ink ahead changing fastest. With 3
    // and 4 levels, point 7 takes level 3 of the second ink (7 % 4) and level 1 of the first (7 /
    // 4), counted from 0. Inks that aren't ahead stay 0.
    std::size_t rest = i;
    for (std::size_t ink = grid.inksAhead; ink-- > 0;) {
      const Gradations& levels = grid.gradations[ink];
      points[i * inks + grid.channels[ink]] = levels[rest % levels.size()];
      rest /= levels.size();
    }
  }
  return points;
}

template <class Amounts>
std::vector<double> ToDevice(const Amounts& amounts) {
  std::vector<double> device;
  // Rounds to whole amounts, as the report shows them, before turning 255 into device value 0:
  // 127.6 becomes 128 and so 0.498.
  for (const auto amount : amounts) device.push_back(1 - std::floor(amount + 0.5) / 255);
  return device;
}

void PrintLabTable(std::ostream& out, const LabToProcTable& table) {
  const auto values = table.GetValues();
  const std::size_t inks = values.size() / table.GetNrEntries();
  int lab[] = {0, -128, -128};
  std::string line;
  for (std::size_t first = 0; first < values.size(); first += inks) {
    line.clear();
    for (const int value : lab) PrintColumn(line, value);
    line += ' ';
    for (const float value : values.subspan(first, inks)) PrintColumn(line, value);
    out << line << '\n';
    // Counts like an odometer with L first: after 128 it returns to 0 and a goes from -128 to
    // -126, while b moves last. The coordinates aren't asked of the table, so they have to follow
    // the order of its values.
    for (int i = 0; i < 3 && (lab[i] += 2) > 128; ++i) lab[i] = i == 0 ? 0 : -128;
  }
}

}  // namespace

int TProcLinkUnified::WriteReport(const fs::path& file) {
  const TProcLinkPar& par = GetProcLinkPar();
  const auto tables = std::static_pointer_cast<const UnifiedTables>(GetConverter());
  if (!tables) return -1;
  const auto points = ListPoints(tables->GetGrid());
  const auto converted = tables->ConvertAmounts(points);
  if (!converted) return -1;
  const std::vector<float>& printed = *converted;
  const std::size_t inks = par.source->GetNrInks(), printedInks = par.destination->GetNrInks();
  const std::size_t count = points.size() / inks;
  std::vector<double> wanted(3 * count), labs(3 * count);
  if (par.source->ToLab(ToDevice(points), wanted, par.ToXYZ(par.intent)) != 0 ||
      par.destination->ToLab(ToDevice(printed), labs, par.ToXYZ(par.intent)) != 0)
    return -1;

  std::string text;
  double sum = 0;
  for (std::size_t i = 0; i < count; ++i) {
    for (std::size_t ink = 0; ink < inks; ++ink) Print(text, "%3u ", unsigned{points[i * inks + ink]});
    text += " | ";
    for (std::size_t ink = 0; ink < printedInks; ++ink)
      Print(text, "%3ld ", std::lround(printed[i * printedInks + ink]));
    // The plain distance in Lab, without weights for lightness or chroma.
    const double difference = std::hypot(wanted[3 * i] - labs[3 * i], wanted[3 * i + 1] - labs[3 * i + 1],
                                         wanted[3 * i + 2] - labs[3 * i + 2]);
    Print(text, "| %5.3f\n", difference);
    sum += difference;
  }
  Print(text, "Average deltaE = | %5.3f\n", sum / count);
  text += "The FromLab Table \n/" + std::string(35, '*') + "/\n";
  AtomicFile report(file);
  report.Stream() << text;
  if (const auto& table = tables->GetLabToProc()) PrintLabTable(report.Stream(), *table);
  return report.Commit() ? 0 : -1;
}
