// convert_page LIBRARY PICTURE [MEASUREMENTS]: a page with a photograph, text and two spot colours was made
// for coated paper and goes to a press with uncoated paper, which has four inks, or to the one whose measured
// chart is given. Writes a PNG with the page as the first press prints it, as the second one does, and where
// they differ.

#include <tqor/best_ink_set.h>
#include <tqor/cgats.h>
#include <tqor/inkdatabase.h>
#include <tqor/measured.h>
#include <tqor/process.h>
#include <tqor/strategy.h>
#include <tqor/strategy_inks.h>
#include <tqor/strategy_jobs.h>

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <string>

#include "differences.h"
#include "page.h"
#include "picture.h"

namespace {

using Process = std::shared_ptr<TProc>;
using Inks = std::vector<std::shared_ptr<TInk>>;
using Planes = std::vector<Page::Plane>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";
constexpr int kWidth = 420, kHeight = 594, kPhotograph = 300;
constexpr struct { const char *book, *ink; } kSpots[] = {{"ClassicColors", "Orange"}, {"pms1000c", "Petrol"}};

void Require(bool done, const std::string& what) {
  if (!done) throw std::runtime_error(what);
}

// ---- the job ----

// Makes a press of the chart that was printed on it, as any measuring program writes it.
Process ImportPress(const std::shared_ptr<TQorLibrary>& library, const char* measurements) {
  std::string failure;
  const auto table = TQor_CGATSOpen(measurements, &failure);
  Require(table != nullptr, failure);
  const Process press = TQor_ProcNewImportCGATS(library, table, false, "Measured press", true, nullptr,
                                                &failure, {}, TQor::InkSet::CMYK);
  Require(press != nullptr, failure);
  return press;
}

// Separates the photograph for the press, and sets the rest of the page around it.
Page MakePage(const Process& press) {
  Page page(kWidth, kHeight);
  Require(PaintPhotograph(page, kWidth, kPhotograph, press), "The photograph cannot be separated.");

  using Colour = Page::Colour;
  constexpr Colour kPaper{}, kBlack{0, 0, 0, 1}, kOrange{0, 0, 0, 0, 1, 0}, kPetrol{0, 0, 0, 0, 0, 1},
      kLightPetrol{0, 0, 0, 0, 0, 0.45};
  constexpr double kMargin = 24, kInside = kWidth - 2 * kMargin;
  page.PaintBox({0, kPhotograph, kWidth, 76}, kPetrol, kLightPetrol);
  page.PaintText("GOOD MORNING", kMargin, kPhotograph + 23, 30, kPaper);
  page.PaintDisc(366, 246, 40, kOrange);
  page.PaintText("NEW", 366 - Page::GetWidthOf("NEW", 16) / 2, 238, 16, kPaper);
  page.PaintText("FRESH EGGS AND FRUIT FROM THE GARDEN", kMargin, 396, 10, kBlack);
  page.PaintText("AND THE HOUSE SMELLS OF ORANGES", kMargin, 415, 10, kBlack);

  // Skin, sky, leaf, grey, brand colours and a shade.
  constexpr Colour kPatches[]{{.06, .24, .28},     {.28, .52, .62, .18}, {.45, .14},      {.62, .2, .88, .08},
                              {.38, .29, .29, .1}, {0, 1, .9},           {1, .8, .2, .3}, {0, 0, 0, .5}};
  constexpr double kStep = kInside / std::size(kPatches);
  for (std::size_t i = 0; i < std::size(kPatches); ++i)
    page.PaintBox({kMargin + i * kStep, 446, kStep - 4, 34}, kPatches[i]);
  for (int ink = 0; ink < Page::kInks; ++ink) {
    Colour solid{};
    solid[ink] = 1;
    page.PaintBox({kMargin, 496 + 13.0 * ink, kInside - 4, 10}, kPaper, solid);
  }
  return page;
}

// Gives the planes of the second press.
Planes Convert(const std::shared_ptr<TColTransf>& strategy, const Inks& inks, const Planes& page) {
  const auto failed = [&] { return TQor_ColTransfGetError(strategy, nullptr); };
  Require(TQor_ColTransfInitConvert(strategy, inks, nullptr, 1, 0, 255, 1, 0, 255, 0) == 0, failed());
  const std::size_t size = page[0].size();
  Planes printed(TQor_ColTransfGetNumberOfOutputInks(strategy), Page::Plane(size));
  std::vector<const std::uint8_t*> in;
  std::vector<std::uint8_t*> out;
  for (const auto& plane : page) in.push_back(plane.data());
  for (auto& plane : printed) out.push_back(plane.data());
  Require(TQor_ColTransfConvert(strategy, in.data(), out.data(), static_cast<int>(size), 1, 1) == 0,
          failed());
  TQor_ColTransfEndConvert(strategy);
  return printed;
}

// ---- the picture ----

// The colours that a press prints, relative to its paper.
Numbers Print(const Process& press, const Planes& planes) {
  const std::size_t inks = planes.size(), size = planes[0].size();
  Numbers device(inks * size), labs(3 * size);
  for (std::size_t ink = 0; ink < inks; ++ink)
    for (std::size_t pixel = 0; pixel < size; ++pixel)
      device[pixel * inks + ink] = 1 - planes[ink][pixel] / 255.0;
  Require(TQor_ProcToLAB(press, true, device.data(), labs.data(), nullptr, static_cast<int>(size)) == 0,
          "The press has no colours.");
  return labs;
}

// White for none, red from 10 on.
Numbers ShowDifferences(const Numbers& differences) {
  Numbers colours;
  for (const double difference : differences) {
    const double part = std::min(difference / 10, 1.0);
    colours.insert(colours.end(), {1 - 0.2 * part, 1 - part, 1 - part});
  }
  return colours;
}

// What the press prints for the spot colours, and how that looks beside the ink itself.
void ListSpotColours(const std::shared_ptr<TColTransf>& strategy, const Inks& inks) {
  TQor::FindBestInkSetStruct found;
  Require(TQor_ColTransfFindBestInkSet(strategy, 1, inks, &found, TQor::DifferenceFunction::CIE2000, false,
                                       {}, false) == 0,
          TQor_ColTransfGetError(strategy, nullptr));
  std::printf("                C    M    Y    K   difference\n");
  for (std::size_t i = 0; i < inks.size(); ++i) {
    std::printf("%-12s", kSpots[i].ink);
    for (const double ink : found.outputValues[i]) std::printf("%5.0f", 100 * ink);
    std::printf("%13.1f\n", found.deltaE[i]);
  }
}

}  // namespace

int main(int count, char** arguments) try {
  Require(count == 3 || count == 4, "convert_page LIBRARY PICTURE [MEASUREMENTS]");
  const auto library = TQor_Init(arguments[1]);
  const Process coated = TQor_ProcDBNew(library, kCoated),
                press = count == 4 ? ImportPress(library, arguments[3]) : TQor_ProcDBNew(library, kUncoated),
                screen = TQor_ProcDBNew(library, "srgb.icc");
  Require(coated && press && screen, "This is not the sample library.");
  Inks inks = TQor_ProcGetInks(coated);
  for (const auto& spot : kSpots) inks.push_back(TIDB_GetInk(library, spot.book, spot.ink));
  const auto strategy =
      TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, TQor_ProcGetName(press), {});

  const Planes page = MakePage(coated).GetPlanes(), printed = Convert(strategy, inks, page);

  const Process withSpots =
      TQor_ProcUnifiedNew(library, inks, kCoated, 3, "", nullptr, nullptr, 0, TQor::OverprintModel::Classic);
  const Numbers before = Print(withSpots, page), after = Print(press, printed);
  constexpr int kGap = 20;
  Picture picture(3 * kWidth + 4 * kGap, kHeight + 2 * kGap);
  picture.Place(Show(screen, before), kWidth, kGap, kGap);
  picture.Place(Show(screen, after), kWidth, kWidth + 2 * kGap, kGap);
  picture.Place(ShowDifferences(Differences(library, before, after)), kWidth, 2 * kWidth + 3 * kGap, kGap);
  Require(picture.Write(arguments[2]), std::string("Cannot write ") + arguments[2]);

  std::printf("A page for coated paper goes to %s, whose four inks print its spot colours, too:\n\n",
              count == 4 ? "the measured press" : "a press with uncoated paper");
  ListSpotColours(strategy, {inks.begin() + 4, inks.end()});
  std::printf(
      "\nThe difference (CIEDE2000) is below 1 where nobody sees it. %s shows the page as the first press "
      "prints it,\nas the second one does, and where they differ: white for nothing, red from 10 on, which "
      "is where the second\npress lacks the colour.\n",
      arguments[2]);
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
