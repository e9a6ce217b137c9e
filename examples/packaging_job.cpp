// packaging_job LIBRARY CHART PICTURE: a tea carton was designed for coated paper, with three brand colours
// and a varnish. It goes to a press with more inks than four, whose measured chart is given. Brand colours
// that these inks miss get a plate of their own. Writes a PNG of the carton as it will look, and of its
// plates.

#include <tqor/best_ink_set.h>
#include <tqor/cgats.h>
#include <tqor/inkdatabase.h>
#include <tqor/measured.h>
#include <tqor/messages.h>
#include <tqor/process.h>
#include <tqor/strategy.h>
#include <tqor/strategy_inks.h>
#include <tqor/strategy_items.h>
#include <tqor/strategy_jobs.h>
#include <tqor/strategy_settings.h>

#include <cstdio>
#include <stdexcept>

#include "carton.h"
#include "picture.h"

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Strategy = std::shared_ptr<TColTransf>;
using InkNames = std::vector<TQor::InkInfo>;
using Option = TQor::ColTransfInkOption;

constexpr const char *kDesign = "ISOCoated_v2_eci.icc", *kPress = "Carton press", *kScreen = "srgb.icc";
constexpr int kMostInk = 280;          // percent, of all inks of the press together
constexpr double kMostDifference = 3;  // CIEDE2000: more is seen side by side

// The inks that the design has beside cyan, magenta, yellow and black, as they were measured on a sheet: by
// Lab, or by the part of the light that comes back, from 380 to 730 nm in steps of 10.
constexpr const char *kBook = "Orangerie", *kVarnish = "Varnish";
const struct {
  const char *name, *kind;
  std::vector<double> values;
} kInks[] = {{"Blue", "spec", {.15, .20, .26, .31, .37, .41, .43, .43, .39, .34, .27, .20,
                               .14, .10, .07, .05, .04, .03, .03, .03, .03, .03, .03, .03,
                               .03, .03, .03, .03, .03, .03, .04, .04, .06, .11, .19, .27}},
             {"Orange", "lab", {66, 58, 74}},
             {"Leaf", "lab", {50, -50, 32}},
             {kVarnish, "lab", {100, 0, 0}}};

// The engine tells why a call did nothing.
void Require(bool done) {
  if (!done) throw std::runtime_error(TQor_TakeMessages());
}

// ---- what the library gets ----

void MakePress(const Library& library, const char* chart) {
  Require(TQor_ProcNewImportCGATS(library, TQor_CGATSOpen(chart), false, kPress, true) != nullptr);
  std::fputs(TQor_TakeMessages().c_str(), stderr);  // patches that look wrong
}

// The book goes with the program, unless TIDB_SaveBook stores it.
InkNames MakeInkBook(const Library& library) {
  InkNames names;
  Require(TIDB_CreateInkBook(library, kBook) == 0);
  for (const auto& [name, kind, values] : kInks) {
    const auto ink = TIDB_GetColorInk(library, kind, values.data());
    Require(TIDB_AddInk(library, kBook, -1, 0, 0, ink, name) == 0);
    names.emplace_back(kBook, name);
  }
  return names;
}

// ---- the job ----

Strategy MakeStrategy(const Library& library) {
  const Strategy strategy =
      TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kDesign, kPress, {});
  Require(strategy != nullptr);
  TQor_ColTransfSetMaxCoverage(strategy, kMostInk);
  TQor_ColTransfSetBlackGeneration(strategy, TQor::BlackGeneration::SamePure);  // black text stays black
  TQor_ColTransfSetInksOrSolidsMatch(strategy, TQor::ColTransfMatch::Solids);   // brand colours as measured
  Require(TQor_ColTransfAdvItemAdd(strategy, -1, kVarnish, kBook, Option::KeepInOutput) == 0);
  return strategy;
}

std::vector<std::shared_ptr<TInk>> Find(const Library& library, const InkNames& names) {
  std::vector<std::shared_ptr<TInk>> inks;
  for (const TQor::InkInfo& name : names) inks.push_back(TIDB_GetInk(library, name));
  return inks;
}

// Tells how near the inks of the press come to each brand colour. Those that they miss get a plate of their
// own.
void JudgeBrandColours(const Library& library, const Strategy& strategy, const InkNames& brand) {
  TQor::FindBestInkSetStruct found;
  Require(TQor_ColTransfFindBestInkSet(strategy, kMostDifference, Find(library, brand), &found,
                                       TQor::DifferenceFunction::CIE2000) == 0);
  const InkNames press = TQor_ColTransfGetNamesOfDstProcInks(strategy);
  std::printf("        missed by");
  for (const auto& ink : press) std::printf("%9s", ink.GetInkNamePtr());
  for (std::size_t i = 0; i < brand.size(); ++i) {
    if (found.category[i] == found.KeptInOutput) continue;  // varnish
    std::printf("\n%-8s%9.1f", brand[i].GetInkNamePtr(), found.deltaE[i]);
    for (const double ink : found.outputValues[i]) std::printf("%7.0f %%", 100 * ink);
    if (found.deltaE[i] <= kMostDifference) continue;
    std::printf("  so it gets a plate of its own");
    Require(TQor_ColTransfAdvItemAdd(strategy, -1, brand[i].GetInkNamePtr(), kBook, Option::KeepInOutput) ==
            0);
  }
  std::printf("\n\n");
}

// Inks count from 0 for none to 255, and screens from 255 for white paper to 0.
enum class Channels { Inks, Screen };

Page Convert(const Library& library, const Strategy& strategy, const InkNames& inks, const Page& page,
             Channels channels) {
  const int none = channels == Channels::Inks ? 0 : 255;
  Require(TQor_ColTransfInitConvert(strategy, Find(library, inks), nullptr, 0, 0, 255, 0, none, 255 - none) ==
          0);
  Page converted(page.width, page.height, TQor_ColTransfGetNumberOfOutputInks(strategy));
  Require(TQor_ColTransfConvertAligned(strategy, page.bytes.data(), converted.bytes.data(),
                                       page.width * page.height) == 0);
  TQor_ColTransfEndConvert(strategy);
  return converted;
}

InkNames ListPlates(const Library& library, const Strategy& strategy, const InkNames& inks) {
  Require(TQor_ColTransfInitOutputSpace(strategy, Find(library, inks)) == 0);
  return TQor_ColTransfGetNamesOfOutputInks(strategy);
}

// What a screen shows of a page of the press. Varnish changes no colour.
Page Proof(const Library& library, const InkNames& plates, const Page& page) {
  const Strategy proof = TQor_ColTransfNew(library, TQor::ColTransfType::Proof, "dorvu", kPress, kScreen, {});
  Require(proof != nullptr);
  Require(TQor_ColTransfAdvItemAdd(proof, -1, kVarnish, kBook, Option::DoNotProof) == 0);
  return Convert(library, proof, plates, page, Channels::Screen);
}

}  // namespace

int main(int count, char** arguments) try {
  if (count != 4) throw std::runtime_error("packaging_job LIBRARY CHART PICTURE");
  const Library library = TQor_Init(arguments[1]);
  Require(library != nullptr);
  MakePress(library, arguments[2]);
  const InkNames brand = MakeInkBook(library);
  const Strategy strategy = MakeStrategy(library);
  JudgeBrandColours(library, strategy, brand);

  InkNames design = TQor_ProcGetInkInfo(TQor_ProcDBNew(library, kDesign));
  design.insert(design.end(), brand.begin(), brand.end());
  const Page printed = Convert(library, strategy, design, PaintCarton(), Channels::Inks);
  const InkNames plates = ListPlates(library, strategy, design);
  const Page proof = Proof(library, plates, ShowPlates(printed, plates));
  if (!WritePicture(arguments[3], proof.width, proof.bytes))
    throw std::runtime_error(std::string("Cannot write ") + arguments[3]);
  std::printf("%s shows the carton as it will look, and its plates.\n", arguments[3]);
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
