// limit_inks LIBRARY PICTURE: sets up an inkjet press. Its inks are full long before all that it can put
// down, and its paper takes less of them together. Charts are printed and measured for the limit of each ink,
// for tone curves and for the total, and through these the chart that makes a profile of the press. Then a
// photograph is printed. Writes a PNG of it as it was asked for, as it is printed, and as the press prints
// the same inks without their limits; and beside it the last measurements.

#include <tqor/black_generation.h>
#include <tqor/cgats.h>
#include <tqor/devicelink.h>
#include <tqor/inklimit.h>
#include <tqor/measured.h>
#include <tqor/messages.h>
#include <tqor/process.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <numeric>
#include <stdexcept>
#include <string>

#include "differences.h"
#include "photograph.h"
#include "picture.h"
#include "press.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Library = std::shared_ptr<TQorLibrary>;
using Limit = std::shared_ptr<TInkLimit>;
using Numbers = std::vector<double>;
using QorInkLimit::Step;

constexpr const char* kName = "Inkjet";  // of the ink limitation and of the profile
constexpr int kInks = 4, kWidth = 600, kHeight = 360;

// The engine tells why a call did nothing.
void Require(bool done) {
  if (!done) throw std::runtime_error(TQor_TakeMessages());
}

// ---- charts ----

// What the measuring program writes: percents of ink, and the Lab of each patch.
void WriteMeasurements(const std::string& path, const std::vector<Numbers>& patches, const Numbers& labs) {
  std::ofstream file(path);
  file << "CGATS.17\nBEGIN_DATA_FORMAT\n"
          "SAMPLE_ID CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_A LAB_B\n"
          "END_DATA_FORMAT\nBEGIN_DATA\n";
  for (std::size_t patch = 0; patch < patches.size(); ++patch) {
    file << patch + 1;
    for (const double device : patches[patch]) file << ' ' << 100 * (1 - device);
    for (int i = 0; i < 3; ++i) file << ' ' << labs[patch * 3 + i];
    file << '\n';
  }
  file << "END_DATA\n";
}

// Prints patches through what has been found so far, and measures them.
std::shared_ptr<TCgats> Measure(Press& press, const Limit& limit, const std::vector<Numbers>& patches,
                                const std::string& path) {
  Numbers printed;
  for (Numbers patch : patches) {
    if (TQorIL_InkLimitGetCurrentStep(limit) != Step::None)
      Require(TQorIL_InkLimitConvertSample(limit, patch.data(), patch.data(), 1, 0, 1, 0, -1) == 0);
    printed.insert(printed.end(), patch.begin(), patch.end());
  }
  WriteMeasurements(path, patches, press.Measure(printed));
  const auto table = TQor_CGATSOpen(path.c_str());
  Require(table != nullptr);
  return table;
}

Limit FindLimits(const Library& library, Press& press, const std::string& path) {
  const Limit limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  for (const Step step : {Step::SingleInks, Step::Tones, Step::TotalInk}) {
    const auto charts = TQorIL_GetDevCoord(limit, step);
    Require(charts.size() == 1);
    const auto measured = Measure(press, limit, TQor_CGATSGetSampleList(charts[0]), path);
    Require(TQorIL_SetValuesFromCgats(limit, step, measured) == 0);
  }
  Require(TQorIL_InkLimitSave(limit, kName) == 0);
  return limit;
}

// 5 levels of cyan, magenta and yellow at 4 levels of black.
std::vector<Numbers> MakeChart() {
  constexpr double kLevels[]{1, 0.8, 0.6, 0.3, 0};
  std::vector<Numbers> patches;
  for (const double black : {1., 0.7, 0.4, 0.})
    for (const double cyan : kLevels)
      for (const double magenta : kLevels)
        for (const double yellow : kLevels) patches.push_back({cyan, magenta, yellow, black});
  return patches;
}

// ---- the photograph ----

Bytes Show(const std::shared_ptr<TProc>& screen, const Numbers& labs) {
  Numbers colours(labs.size());
  Require(TQor_ProcFromLAB(screen, true, labs.data(), colours.data(), nullptr, nullptr, {}, {},
                           static_cast<int>(labs.size() / 3), nullptr, {}, 0, TQor::BlackGeneration::None,
                           false) == 0);
  Bytes bytes;
  for (const double colour : colours)
    bytes.push_back(static_cast<std::uint8_t>(std::lround(255 * std::clamp(colour, 0.0, 1.0))));
  return bytes;
}

Bytes Separate(const Library& library, const Bytes& photograph, const std::shared_ptr<TProc>& screen,
               const std::shared_ptr<TProc>& profile) {
  const auto link =
      TQor_ProcLinkNew(library, "dorvu", screen, profile,
                       {.inNoInk = 255, .inSolid = 0, .gcr = TQor_ProcLinkGCRParFind(library, "GCR medium")});
  Bytes inks(photograph.size() / 3 * kInks);
  Require(TQor_ProcLinkConvertAligned(link, photograph.data(), 3, inks.data(), kInks,
                                      static_cast<int>(photograph.size() / 3)) == 0);
  return inks;
}

Bytes Convert(const Limit& limit, Bytes inks) {
  std::vector<std::uint8_t*> planes;
  for (int ink = 0; ink < kInks; ++ink) planes.push_back(&inks[ink]);
  Require(TQorIL_InkLimitInitConvert(limit) == 0 &&
          TQorIL_InkLimitConvert(limit, planes.data(), kInks, planes.data(), kInks,
                                 static_cast<int>(inks.size() / kInks)) == 0);
  return inks;
}

// The colours on the press, relative to its paper.
Numbers Print(const Press& press, const Bytes& inks) {
  Numbers device;
  for (const std::uint8_t ink : inks) device.push_back(1 - ink / 255.0);
  return press.PrintOnWhite(device);
}

double Miss(const Library& library, const Numbers& asked, const Numbers& printed) {
  const Numbers differences = Differences(library, asked, printed);
  return std::reduce(differences.begin(), differences.end()) / static_cast<double>(differences.size());
}

double MostInkOf(const Bytes& inks) {
  int most = 0;
  for (auto pixel = inks.begin(); pixel != inks.end(); pixel += kInks)
    most = std::max(most, std::accumulate(pixel, pixel + kInks, 0));
  return most / 2.55;
}

}  // namespace

int main(int count, char** arguments) try {
  if (count != 3) throw std::runtime_error("limit_inks LIBRARY PICTURE");
  const auto library = TQor_Init(arguments[1]);
  const auto coated = TQor_ProcDBNew(library, "ISOCoated_v2_eci.icc"),
             screen = TQor_ProcDBNew(library, "srgb.icc");
  Require(coated && screen);
  Press press(coated, {.gain = 0.1, .fullInks = {0.7, 0.65, 0.8, 0.6}, .mostInk = 2.5});

  const std::string measurements = std::string(arguments[2]) + ".txt";
  const Limit limit = FindLimits(library, press, measurements);
  // The name tells what was between the chart and the press.
  const auto profile = TQor_ProcNewImportCGATS(library, Measure(press, limit, MakeChart(), measurements),
                                               false, kName, true, nullptr, nullptr, {.inklimit = kName});
  Require(profile != nullptr);

  const Numbers asked = Photograph(kWidth, kHeight);
  const Bytes inks = Separate(library, Show(screen, asked), screen, profile), limited = Convert(limit, inks);
  const Numbers printed = Print(press, limited), unlimited = Print(press, inks);
  Numbers picture;
  for (const Numbers* photograph : {&asked, &printed, &unlimited}) {
    constexpr int kGap = 12;
    for (int pixel = 0; !picture.empty() && pixel < kGap * kWidth; ++pixel)
      picture.insert(picture.end(), {100, 0, 0});
    picture.insert(picture.end(), photograph->begin(), photograph->end());
  }
  if (!WritePicture(arguments[2], kWidth, Show(screen, picture)))
    throw std::runtime_error(std::string("Cannot write ") + arguments[2]);

  Numbers cutOff, totals;
  TQorIL_GetValues(limit, Step::SingleInks, cutOff);
  TQorIL_GetValues(limit, Step::TotalInk, totals);
  std::printf("Inks are limited to %.0f, %.0f, %.0f and %.0f %%. ", 100 * (1 - cutOff[0]),
              100 * (1 - cutOff[1]), 100 * (1 - cutOff[2]), 100 * (1 - cutOff[3]));
  std::printf("Of four solids the paper gets %.0f %%.\n", MostInkOf(Convert(limit, Bytes(kInks, 255))));
  std::printf("The photograph asks for up to %.0f %%, and prints with %.0f %%.\n", MostInkOf(inks),
              MostInkOf(limited));
  std::printf("It is off by %.1f on average, and without limits by %.1f.\n", Miss(library, asked, printed),
              Miss(library, asked, unlimited));
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
