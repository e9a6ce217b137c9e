// convert_colours LIBRARY: a job was made for coated paper and goes to a press with uncoated paper. Shows
// which inks give the same colours there, and where that press cannot.

#include <tqor/process.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <string>

#include "differences.h"

namespace {

using Process = std::shared_ptr<TProc>;
using Lab = std::array<double, 3>;
using Inks = std::array<double, 4>;

// Percents stand in the order cyan, magenta, yellow, black, as in the heading of the table. A name
// of up to 12 letters leaves a space in the 13 columns that main gives it.
constexpr struct {
  const char* name;
  Inks percent;
} kColours[] = {
    {"paper", {0, 0, 0, 0}},           {"light grey", {0, 0, 0, 20}},     {"middle grey", {38, 29, 29, 10}},
    {"black", {0, 0, 0, 100}},         {"deep black", {60, 40, 40, 100}}, {"fair skin", {6, 24, 28, 0}},
    {"dark skin", {28, 52, 62, 18}},   {"sky", {45, 14, 0, 0}},           {"leaf", {62, 20, 88, 8}},
    {"wood", {30, 50, 70, 12}},        {"brand red", {0, 100, 90, 0}},    {"brand orange", {0, 55, 100, 0}},
    {"brand navy", {100, 80, 20, 30}}, {"cyan", {100, 0, 0, 0}},          {"magenta", {0, 100, 0, 0}},
    {"yellow", {0, 0, 100, 0}}};

// The engine counts from 1 for bare paper down to 0 for solid ink.
Inks ToDevice(Inks percent) {
  // 20 % becomes 0.8. The parameter is a copy, so main can still print the percents it passed in.
  for (double& ink : percent) ink = 1 - ink / 100;
  return percent;
}

// As an instrument measures it on the sheet, the paper included.
Lab Measure(const Process& press, const Inks& device) {
  Lab lab;
  TQor_ProcToLAB(press, false, device.data(), lab.data());
  return lab;
}

// Gives the colour that one process prints to another one. False when that lacks it: it then gets the
// nearest.
bool Convert(const Process& from, const Inks& device, const Process& to, double* result) {
  double xyz[3], quality;
  TQor_ProcToXYZ(from, device.data(), xyz);
  // The colour travels as XYZ, which belongs to neither process. The caller's array needs a place
  // for each channel of the second one: four for a press, three for the screen.
  TQor_ProcFromXYZ(to, xyz, result, &quality);
  return quality >= 0;
}

// What one sees of the difference.
const char* Describe(const Lab& wanted, const Lab& printed) {
  const double lighter = printed[0] - wanted[0];
  // Chroma is the distance from grey in a* and b*. From (30, 40) to (18, 24) it falls from 50 to
  // 30, so this is 20, and "paler" wins unless L* moves by 20 or more. Where chroma grows, this is
  // negative and lightness decides.
  const double paler = std::hypot(wanted[1], wanted[2]) - std::hypot(printed[1], printed[2]);
  if (paler > std::abs(lighter)) return "paler";
  return lighter > 0 ? "lighter" : "darker";
}

// Six spaces on a 24-bit background, for a terminal. The reset at the end keeps the colour from
// running into the text that follows.
std::string Swatch(const Process& press, const Inks& device, const Process& screen) {
  double light[3];
  Convert(press, device, screen, light);
  char code[64];
  std::snprintf(code, sizeof code, "\x1b[48;2;%.0f;%.0f;%.0fm      \x1b[0m", 255 * light[0], 255 * light[1],
                255 * light[2]);
  return code;
}

void PrintNumbers(std::span<const double> numbers) {
  // Rounding turns -0.3 into -0.0, and adding 0.0 makes that a plain 0.
  for (const double number : numbers) std::printf("%5.0f", std::round(number) + 0.0);  // no "-0"
  std::printf("   ");
}

}  // namespace

int main(int count, char** arguments) {
  const auto library = TQor_Init(count > 1 ? arguments[1] : "");
  const Process coated = TQor_ProcDBNew(library, "ISOCoated_v2_eci.icc"),
                uncoated = TQor_ProcDBNew(library, "Uncoated press.icc"),
                screen = TQor_ProcDBNew(library, "srgb.icc");
  if (!coated || !uncoated || !screen) {
    std::fprintf(stderr, "convert_colours LIBRARY: this is not the sample library\n");
    return 1;
  }

  // Escape codes go to a terminal only, so redirected output stays plain text.
  const bool showsSwatches = isatty(STDOUT_FILENO);
  // As wide as two swatches of 6 and the 3 spaces behind them, to keep the headings above their
  // columns.
  const char* const space = showsSwatches ? "               " : "";
  std::printf(
      "A job for coated paper goes to a press with uncoated paper.\n\n"
      "%s                 ISOCoated_v2_eci         measured         Uncoated press\n"
      "%s                 C    M    Y    K      L*   a*   b*       C    M    Y    K   difference\n",
      space, space);
  for (const auto& [name, percent] : kColours) {
    const Inks device = ToDevice(percent);
    Inks found;
    // This fills the inks for the second press, which the measurement below needs.
    const bool hasColour = Convert(coated, device, uncoated, found.data());
    const Lab wanted = Measure(coated, device), printed = Measure(uncoated, found);
    const double difference = Differences(library, wanted, printed)[0];

    std::printf("%-13s", name);
    if (showsSwatches)
      std::printf("%s%s   ", Swatch(coated, device, screen).c_str(), Swatch(uncoated, found, screen).c_str());
    PrintNumbers(percent);
    PrintNumbers(wanted);
    // Undoes ToDevice in place: 0.8 becomes 20. It has to follow the measurement and the swatch,
    // which take device values.
    for (double& ink : found) ink = 100 - 100 * ink;
    PrintNumbers(found);
    std::printf("%5.1f  %s\n", difference, hasColour ? "" : Describe(wanted, printed));
  }
  std::printf(
      "\nInks in percent. The difference (CIEDE2000) is that of the two sheets as measured, paper included: "
      "below 1\n"
      "nobody sees it, up to 3 only side by side. Where the second press lacks a colour it prints the "
      "nearest, and\n"
      "the word tells how that looks beside the first.\n");
}
