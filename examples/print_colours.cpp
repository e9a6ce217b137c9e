// Prints the colours of a screen: which inks a press needs for them, and what comes out on its paper.

#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <string>
#include <vector>

#include "platform/colour/labspace.h"
#include "platform/icc/iccmethod.h"
#include "platform/icc/iccprofile.h"
#include "platform/numeric/tetrab.h"
#include "platform/parallel/parallel_for.h"

namespace {

using Lab = std::array<double, 3>;
using Pixel = std::array<std::uint8_t, 3>;
using Inks = std::array<std::uint8_t, 4>;

constexpr const char* kScreen = "/usr/share/color/icc/ghostscript/srgb.icc";
constexpr const char* kPress = "/usr/share/color/icc/ghostscript/default_cmyk.icc";

// A device whose colours are seen against its own white, as people do: what is white on a screen is bare
// paper on a press.
class Device {
 public:
  explicit Device(const char* profile) : Device(TICCDeviceProf(fs::path(profile))) {}

  // Ask this before Shows or Match, which use the conversions without a check.
  bool Works() const { return toXYZ_ && fromXYZ_; }

  // The same array holds XYZ first and then Lab. Taking the device's own white as reference puts
  // that white at L 100, a 0, b 0.
  Lab Shows(std::span<const double> device) const {
    Lab lab;
    toXYZ_->Convert(device, lab);
    TLabSpace(white_).XYZToLab(lab, lab);
    return lab;
  }

  // The way back from Shows, with the same white. Shows of the screen followed by Match of the
  // press thus carries screen white to the white of the paper.
  void Match(const Lab& lab, std::span<double> device) const {
    std::array<double, 3> xyz;
    TLabSpace(white_).LabToXYZ(lab, xyz);
    fromXYZ_->Convert(xyz, device);
  }

 private:
  explicit Device(const TICCDeviceProf& profile)
      : toXYZ_(profile.GetMethod({TICCMethodContext::ToXYZ, 1})),
        fromXYZ_(profile.GetMethod({TICCMethodContext::FromXYZ, 1})) {
    // 1.0 in each channel is full light on a screen and no ink on a press, so one vector serves
    // both. Without toXYZ_ the white stays 0, and Works reports the failure.
    const std::vector<double> white(profile.GetNrInks(), 1.0);
    if (toXYZ_) toXYZ_->Convert(white, white_);
  }

  std::shared_ptr<const TICCDeviceMethod> toXYZ_, fromXYZ_;
  std::array<double, 3> white_{};
};

Lab OnScreen(const Device& screen, const Pixel& pixel) {
  return screen.Shows(std::array{pixel[0] / 255.0, pixel[1] / 255.0, pixel[2] / 255.0});
}

Lab OnPaper(const Device& press, const Inks& inks) {
  std::array<double, 4> device;
  // Bytes count ink and device values count its absence: 51 becomes 0.8.
  std::ranges::transform(inks, device.begin(), [](int ink) { return 1 - ink / 255.0; });
  return press.Shows(device);
}

Pixel ToPixel(const Device& screen, const Lab& lab) {
  std::array<double, 3> light;
  screen.Match(lab, light);
  Pixel pixel;
  std::ranges::transform(light, pixel.begin(), [](double v) { return std::lround(v * 255); });
  return pixel;
}

// From screen pixels to ink bytes, 255 for solid ink.
std::unique_ptr<md_tetrab> MakeTable(const Device& screen, const Device& press) {
  constexpr int kPoints = 33;
  auto table = md_tetrab_new(3, 4, kPoints);
  // Fills the planes from first up to, but not including, end. Calls on different ranges write to
  // different points of the grid, so they need no lock.
  const auto fillPlanes = [&](int first, int end) {
    for (std::array<std::int32_t, 3> at{first}; at[0] < end; ++at[0])
      for (at[1] = 0; at[1] < kPoints; ++at[1])
        for (at[2] = 0; at[2] < kPoints; ++at[2]) {
          Pixel pixel;
          // Fills pixel with the colour at this point of the grid and returns the place where its
          // four ink bytes belong.
          std::uint8_t* const inks = md_tetrab_vertex_get(*table, at.data(), pixel.data());
          std::array<double, 4> device;
          press.Match(OnScreen(screen, pixel), device);
          std::ranges::transform(device, inks, [](double v) { return std::lround((1 - v) * 255); });
        }
    return 0;
  };
  TQor::ParallelFor(fillPlanes, kPoints, 1);
  return table;
}

// Channels lie interleaved, so each gets a pointer to its first byte and the size of a whole pixel
// as its stride. Both arrays must hold count entries.
void Convert(const md_tetrab& table, const Pixel* from, Inks* to, std::size_t count) {
  const std::uint8_t* const in[] = {from->data(), from->data() + 1, from->data() + 2};
  std::uint8_t* const out[] = {to->data(), to->data() + 1, to->data() + 2, to->data() + 3};
  md_tetrab_interp(table, in, sizeof(Pixel), out, sizeof(Inks), count);
}

std::string Swatch(const Pixel& pixel) {
  // Escape codes go only to a terminal; in a file or a pipe the swatch is empty.
  if (!isatty(STDOUT_FILENO)) return {};
  char code[64];
  std::snprintf(code, sizeof code, "\x1b[48;2;%d;%d;%dm      \x1b[0m ", pixel[0], pixel[1], pixel[2]);
  return code;
}

void ShowColours(const Device& screen, const Device& press, const md_tetrab& table) {
  constexpr struct {
    const char* name;
    Pixel pixel;
  } kColours[] = {
      {"white", {255, 255, 255}},   {"middle grey", {119, 119, 119}}, {"black", {0, 0, 0}},
      {"skin", {224, 172, 145}},    {"brick", {156, 74, 60}},         {"signal red", {200, 30, 35}},
      {"orange", {245, 140, 30}},   {"sunflower", {250, 200, 20}},    {"leaf", {88, 130, 60}},
      {"sea", {30, 120, 140}},      {"sky", {130, 180, 225}},         {"plum", {110, 50, 110}},
      {"screen green", {0, 255, 0}}};
  // Two swatches, each of six blanks and a space, take 14 columns; without a terminal the heading
  // leaves no room for them.
  const int swatches = isatty(STDOUT_FILENO) ? 14 : 0;
  std::printf("%-14s%-*s    C    M    Y    K  on paper: L     a     b    difference\n", "colour", swatches,
              swatches ? "asked  printed" : "");
  for (const auto& [name, pixel] : kColours) {
    Inks inks;
    Convert(table, &pixel, &inks, 1);
    const Lab asked = OnScreen(screen, pixel), printed = OnPaper(press, inks);
    // The call gives the square of the difference, hence the root. Both Labs are relative to their
    // own white, so the tint of the paper alone adds no difference.
    const double difference = std::sqrt(
        TLabSpace::CalcSquareDeltaEConvertedStatic(asked, printed, TQor::DifferenceFunction::CIE2000));
    std::printf("%-14s%s%s", name, Swatch(pixel).c_str(), Swatch(ToPixel(screen, printed)).c_str());
    // A byte of 255 prints as 100%, and 51 as 20%.
    for (const int ink : inks) std::printf(" %3.0f%%", ink / 2.55);
    std::printf("     %7.1f %5.1f %5.1f  %8.1f%s\n", printed[0], printed[1], printed[2], difference,
                difference > 5 ? "  beyond the inks" : "");
  }
}

void ShowSpeed(const md_tetrab& table) {
  constexpr int kWidth = 2480, kHeight = 3508;  // A4 at 300 dpi
  std::vector<Pixel> page(kWidth * kHeight);
  // Divided by 10 and 14, columns reach 247 and rows 250, so both fit a byte. The third channel
  // changes with each pixel, so that neighbours differ.
  for (std::size_t i = 0; i < page.size(); ++i)
    page[i] = {static_cast<std::uint8_t>(i % kWidth / 10), static_cast<std::uint8_t>(i / kWidth / 14),
               static_cast<std::uint8_t>(i % 97)};
  std::vector<Inks> inks(page.size());
  const auto convertLines = [&](int first, int end) {
    const std::size_t start = std::size_t{kWidth} * first, count = std::size_t{kWidth} * (end - first);
    Convert(table, &page[start], &inks[start], count);
    return 0;
  };
  // Both buffers are allocated beforehand, so the clock covers the conversion alone.
  const auto begin = std::chrono::steady_clock::now();
  TQor::ParallelFor(convertLines, kHeight, 16);
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - begin;
  std::printf("\nA whole page, %d x %d pixels, takes %.0f ms.\n", kWidth, kHeight, time.count());
}

}  // namespace

int main() {
  const Device screen(kScreen), press(kPress);
  if (!screen.Works() || !press.Works()) {
    std::fprintf(stderr, "These profiles come with the package libgs-common: %s, %s\n", kScreen, kPress);
    return 1;
  }
  const auto table = MakeTable(screen, press);
  ShowColours(screen, press, *table);
  ShowSpeed(*table);
}
