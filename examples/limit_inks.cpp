// limit_inks LIBRARY PICTURE: a press loses colour where it gets too much ink. Prints charts on it, measures
// them, finds how much ink it takes and sends a page there that was made for another press. Writes a PNG with
// the page as it is printed without the limitation, and with it, and beside it the last measurements.

#include <tqor/black_generation.h>
#include <tqor/cgats.h>
#include <tqor/devicelink.h>
#include <tqor/inklimit.h>
#include <tqor/process.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <numeric>
#include <stdexcept>
#include <string>

#include "page.h"
#include "photograph.h"
#include "picture.h"
#include "press.h"

namespace {

using Limit = std::shared_ptr<TInkLimit>;
using Numbers = std::vector<double>;
using QorInkLimit::Step;

constexpr int kInks = 4, kWidth = 420, kHeight = 520, kPhotograph = 300;

void Require(bool done, const std::string& what) {
  if (!done) throw std::runtime_error(what);
}

// What the measuring program writes: percents of ink, and the Lab of each patch.
void WriteMeasurements(const std::string& path, const Numbers& device, const Numbers& labs) {
  std::ofstream file(path);
  file << "CGATS.17\nBEGIN_DATA_FORMAT\n"
          "SAMPLE_ID CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_A LAB_B\n"
          "END_DATA_FORMAT\nBEGIN_DATA\n";
  for (std::size_t patch = 0; patch < labs.size() / 3; ++patch) {
    file << patch + 1;
    for (int ink = 0; ink < kInks; ++ink) file << ' ' << 100 * (1 - device[patch * kInks + ink]);
    for (int i = 0; i < 3; ++i) file << ' ' << labs[patch * 3 + i];
    file << '\n';
  }
  file << "END_DATA\n";
  Require(file.flush().good(), "Cannot write " + path);
}

// Prints the chart of a step through what the steps before have found, and measures it.
std::shared_ptr<TCgats> MeasureChart(Press& press, const Limit& limit, Step step, const std::string& path) {
  const auto charts = TQorIL_GetDevCoord(limit, step);
  Require(charts.size() == 1 && charts[0], "The library has no chart.");
  Numbers device, printed;
  for (std::vector<double> patch : TQor_CGATSGetSampleList(charts[0])) {
    device.insert(device.end(), patch.begin(), patch.end());
    if (step != Step::SingleInks)
      TQorIL_InkLimitConvertSample(limit, patch.data(), patch.data(), 1, 0, 1, 0, -1);
    printed.insert(printed.end(), patch.begin(), patch.end());
  }
  WriteMeasurements(path, device, press.Measure(printed));
  std::string failure;
  const auto table = TQor_CGATSOpen(path.c_str(), &failure);
  Require(table != nullptr, failure);
  return table;
}

Limit FindLimits(const std::shared_ptr<TQorLibrary>& library, Press& press, const std::string& path) {
  const Limit limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  Require(limit != nullptr, "This is not the sample library.");
  for (const Step step : {Step::SingleInks, Step::Tones, Step::TotalInk})
    Require(TQorIL_SetValuesFromCgats(limit, step, MeasureChart(press, limit, step, path)) == 0,
            "A chart was refused.");
  return limit;
}

std::uint8_t ToByte(double part) {
  return static_cast<std::uint8_t>(std::lround(255 * std::clamp(part, 0.0, 1.0)));
}

std::vector<std::uint8_t> Show(const std::shared_ptr<TProc>& screen, const Numbers& labs) {
  Numbers colours(labs.size());
  Require(TQor_ProcFromLAB(screen, true, labs.data(), colours.data(), nullptr, nullptr, {}, {},
                           static_cast<int>(labs.size() / 3), nullptr, {}, 0, TQor::BlackGeneration::None,
                           false) == 0,
          "The screen shows nothing.");
  std::vector<std::uint8_t> bytes(colours.size());
  std::ranges::transform(colours, bytes.begin(), ToByte);
  return bytes;
}

// Separates a photograph for the press. Shadows that it can't print so dark stay apart.
void PaintPhotograph(Page& page, const std::shared_ptr<TQorLibrary>& library,
                     const std::shared_ptr<TProc>& screen, const std::shared_ptr<TProc>& press) {
  const auto rgb = Show(screen, Photograph(kWidth, kPhotograph));
  const auto link = TQor_ProcLinkNew(library, "dorvu", screen, press,
                                     {.inNoInk = 255,
                                      .inSolid = 0,
                                      .gcr = TQor_ProcLinkGCRParFind(library, "GCR medium"),
                                      .blackPointCompensation = true});
  Require(
      TQor_ProcLinkConvertAligned(link, rgb.data(), 3, page.bytes.data(), kInks, kWidth * kPhotograph) == 0,
      "The photograph cannot be separated.");
}

// A photograph, then ramps of each ink and of dark colours with much of it.
Page MakePage(const std::shared_ptr<TQorLibrary>& library, const std::shared_ptr<TProc>& screen,
              const std::shared_ptr<TProc>& press) {
  Page page(kWidth, kHeight, kInks);
  PaintPhotograph(page, library, screen, press);
  constexpr Page::Colour kRamps[]{{1}, {0, 1}, {0, 0, 1}, {0, 0, 0, 1}, {1, 1}, {1, 1, 1}, {1, 1, 1, 1}};
  constexpr double kMargin = 24, kStep = 28, kLength = kWidth - 2 * kMargin;
  for (std::size_t i = 0; i < std::size(kRamps); ++i)
    page.Paint(Box(kMargin, kPhotograph + 14 + i * kStep, kLength, kStep - 6),
               [&](double x, double) { return Mix({}, kRamps[i], (x - kMargin) / kLength); });
  return page;
}

Page Convert(const Limit& limit, Page page) {
  std::vector<std::uint8_t*> inks;
  for (int ink = 0; ink < kInks; ++ink) inks.push_back(&page.bytes[ink]);
  Require(TQorIL_InkLimitInitConvert(limit) == 0 &&
              TQorIL_InkLimitConvert(limit, inks.data(), kInks, inks.data(), kInks, kWidth * kHeight) == 0,
          "The page cannot be converted.");
  return page;
}

// The colours that the press prints, relative to its paper.
Numbers Print(const Press& press, const Page& page) {
  Numbers device;
  for (const std::uint8_t ink : page.bytes) device.push_back(1 - ink / 255.0);
  return press.PrintOnWhite(device);
}

double MostInkOf(const Page& page) {
  int most = 0;
  for (auto pixel = page.bytes.begin(); pixel != page.bytes.end(); pixel += kInks)
    most = std::max(most, std::accumulate(pixel, pixel + kInks, 0));
  return most / 2.55;
}

}  // namespace

int main(int count, char** arguments) try {
  Require(count == 3, "limit_inks LIBRARY PICTURE");
  const auto library = TQor_Init(arguments[1]);
  const auto coated = TQor_ProcDBNew(library, "ISOCoated_v2_eci.icc"),
             screen = TQor_ProcDBNew(library, "srgb.icc");
  Require(coated && screen, "This is not the sample library.");
  Press press(coated, {.gain = 0.1, .mostOfInk = {0.85, 1, 1, 0.95}, .mostInk = 3});

  const Limit limit = FindLimits(library, press, std::string(arguments[2]) + ".txt");
  const Page page = MakePage(library, screen, coated), limited = Convert(limit, page);
  constexpr int kGap = 20;
  Page both(2 * kWidth + 3 * kGap, kHeight + 2 * kGap, kInks);
  both.Place(page, kGap, kGap);
  both.Place(limited, kWidth + 2 * kGap, kGap);
  Require(WritePicture(arguments[2], both.width, Show(screen, Print(press, both))),
          std::string("Cannot write ") + arguments[2]);

  std::vector<double> cutOff, totals;
  TQorIL_GetValues(limit, Step::SingleInks, cutOff);
  TQorIL_GetValues(limit, Step::TotalInk, totals);
  std::printf("The press takes %.0f %% of cyan, %.0f %% of magenta, %.0f %% of yellow and %.0f %% of black, ",
              100 * (1 - cutOff[0]), 100 * (1 - cutOff[1]), 100 * (1 - cutOff[2]), 100 * (1 - cutOff[3]));
  std::printf("and %.0f %% of all together before the tone curves.\n", totals[0]);
  std::printf("The page had up to %.0f %%, and now has %.0f %%.\n", MostInkOf(page), MostInkOf(limited));
  std::printf("%s shows how it is printed without the limitation, and with it.\n", arguments[2]);
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
