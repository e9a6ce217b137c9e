// limit_inks LIBRARY PICTURE: a press loses colour where it gets too much ink. Prints charts on it, measures
// them, finds how much ink it takes and sends a page there that was made for another press. Writes a PNG with
// the page as it is printed without the limitation, and with it.

#include <tqor/cgats.h>
#include <tqor/inklimit.h>
#include <tqor/process.h>

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <string>

#include "picture.h"
#include "platform/colour/labspace.h"
#include "platform/files/files.h"
#include "support/charts.h"

namespace {

using Limit = std::shared_ptr<TInkLimit>;
using Planes = std::vector<Page::Plane>;
using QorInkLimit::Step;

constexpr int kInks = 4, kWidth = 420, kHeight = 520, kPhotograph = 300;

void Require(bool done, const std::string& what) {
  if (!done) throw std::runtime_error(what);
}

// Prints the chart of a step through what the steps before have found, and measures it.
std::shared_ptr<TCgats> MeasureChart(const Press& press, const Limit& limit, Step step) {
  const auto charts = TQorIL_GetDevCoord(limit, step, 0);
  Require(charts.size() == 1 && charts[0], "The library has no chart.");
  Patches patches, printed;
  for (std::vector<double> device : TQor_CGATSGetSampleList(charts[0])) {
    for (double& value : device) value = 100 * (1 - value);
    patches.push_back(device);
    if (step != Step::SingleInks)
      TQorIL_InkLimitConvertSample(limit, device.data(), device.data(), 0, 100, 0, 100, -1);
    printed.push_back(device);
  }
  auto measured = Measure(press, printed, {.noise = 0.3});
  measured.device = patches;

  // As the measuring program hands it over.
  const TemporaryFolder folder;
  const fs::path file = folder.Path() / "measured.txt";
  std::string failure;
  Require(SaveFile(file, WriteFile(measured, {.inks = "CMYK"})), "The measurements cannot be written.");
  const auto table = TQor_CGATSOpen(file.c_str(), &failure);
  Require(table != nullptr, failure);
  return table;
}

Limit FindLimits(const std::shared_ptr<TQorLibrary>& library, const Press& press) {
  const Limit limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
  Require(limit != nullptr, "This is not the sample library.");
  for (const Step step : {Step::SingleInks, Step::Tones, Step::TotalInk})
    Require(TQorIL_SetValuesFromCgats(limit, step, MeasureChart(press, limit, step), 0, false) == 0,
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
  Require(TQorIL_InkLimitInitConvert(limit, 0, 255, 0, 255, 0, nullptr, 0) == 0 &&
              TQorIL_InkLimitConvert(limit, planes.data(), 1, planes.data(), 1,
                                     static_cast<int>(page[0].size())) == 0,
          "The page cannot be converted.");
  return page;
}

// The colours that the press prints, relative to its paper.
Numbers Print(const Press& press, const Planes& page) {
  const TLabSpace onPaper(press.XYZ(std::vector(kInks, 1.0)));
  Numbers labs;
  for (std::size_t pixel = 0; pixel < page[0].size(); ++pixel) {
    std::array<double, kInks> device;
    for (int ink = 0; ink < kInks; ++ink) device[ink] = 1 - page[ink][pixel] / 255.0;
    std::array<double, 3> colour = press.XYZ(device);
    onPaper.XYZToLab(colour, colour);
    labs.insert(labs.end(), colour.begin(), colour.end());
  }
  return labs;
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
  const Press press("cmyk", {.gain = 0.15, .mostOfInk = {{'c', 0.85}, {'k', 0.95}}, .mostInk = 3});

  const Limit limit = FindLimits(library, press);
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
