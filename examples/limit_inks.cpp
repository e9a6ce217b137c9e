// limit_inks LIBRARY PICTURE: a press loses colour where it gets too much ink. Prints charts on it, measures
// them, finds how much ink it takes and sends a page there that was made for another press. Writes a PNG with
// the page as it is printed without the limitation, and with it, and beside it the last measurements.

#include <tqor/cgats.h>
#include <tqor/inklimit.h>
#include <tqor/process.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <stdexcept>
#include <string>

#include "picture.h"
#include "press.h"

namespace {

using Limit = std::shared_ptr<TInkLimit>;
using Planes = std::vector<Page::Plane>;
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

// A photograph, then ramps of each ink and of dark colours with much of it.
Planes MakePage(const std::shared_ptr<TProc>& press) {
  Page page(kWidth, kHeight);
  Require(PaintPhotograph(page, kWidth, kPhotograph, press), "The photograph cannot be separated.");
  constexpr Page::Colour kRamps[]{{1}, {0, 1}, {0, 0, 1}, {0, 0, 0, 1}, {1, 1}, {1, 1, 1}, {1, 1, 1, 1}};
  constexpr double kMargin = 24, kStep = 28;
  for (std::size_t i = 0; i < std::size(kRamps); ++i)
    page.PaintBox({kMargin, kPhotograph + 14 + i * kStep, kWidth - 2 * kMargin, kStep - 6}, {}, kRamps[i]);
  Planes planes = page.GetPlanes();
  planes.resize(kInks);
  return planes;
}

Planes Convert(const Limit& limit, Planes page) {
  std::vector<std::uint8_t*> planes;
  for (auto& plane : page) planes.push_back(plane.data());
  Require(TQorIL_InkLimitInitConvert(limit) == 0 &&
              TQorIL_InkLimitConvert(limit, planes.data(), 1, planes.data(), 1,
                                     static_cast<int>(page[0].size())) == 0,
          "The page cannot be converted.");
  return page;
}

// The colours that the press prints, relative to its paper.
Numbers Print(const Press& press, const Planes& page) {
  Numbers device;
  for (std::size_t pixel = 0; pixel < page[0].size(); ++pixel)
    for (const auto& plane : page) device.push_back(1 - plane[pixel] / 255.0);
  return press.PrintOnWhite(device);
}

double MostInkOf(const Planes& page) {
  int most = 0;
  for (std::size_t pixel = 0; pixel < page[0].size(); ++pixel)
    most = std::max(most, page[0][pixel] + page[1][pixel] + page[2][pixel] + page[3][pixel]);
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
  const Planes page = MakePage(coated), limited = Convert(limit, page);
  constexpr int kGap = 20;
  Picture picture(2 * kWidth + 3 * kGap, kHeight + 2 * kGap);
  picture.Place(Show(screen, Print(press, page)), kWidth, kGap, kGap);
  picture.Place(Show(screen, Print(press, limited)), kWidth, kWidth + 2 * kGap, kGap);
  Require(picture.Write(arguments[2]), std::string("Cannot write ") + arguments[2]);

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
