// first_job LIBRARY SOURCE.icc PRESS.icc PAGE.tif PRINTED.tif: takes a page to a press. The page was made for
// the first profile, and has a plate for a leaf green beside cyan, magenta, yellow and black.
//
// LIBRARY may be a copy of the empty one: the first run tells it how to print, and later ones find that
// there.

#include <tqor/inkdatabase.h>
#include <tqor/messages.h>
#include <tqor/process.h>
#include <tqor/strategy.h>
#include <tqor/strategy_items.h>
#include <tqor/strategy_jobs.h>
#include <tqor/strategy_settings.h>

#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "tiff_page.h"

namespace {

using Library = std::shared_ptr<TQorLibrary>;

constexpr const char *kSource = "Pages", *kPress = "Our press", *kStrategy = "Pages to our press";
constexpr const char *kBook = "House colours", *kGreen = "Leaf green";

// The engine tells why a call did nothing.
void Require(bool done) {
  if (!done) throw std::runtime_error(TQor_TakeMessages());
}

// A spot ink that is known by its Lab.
std::shared_ptr<TInk> MakeGreen(const Library& library) {
  constexpr double kLab[] = {55, -60, 35};
  return TIDB_GetColorInk(library, "lab", kLab, 0, kBook, nullptr, kGreen);
}

void Import(const Library& library, const char* path, const char* name) {
  if (TQor_ProcDBNew(library, name)) return;  // by an earlier try
  TQor_TakeMessages();
  Require(TQor_ProcNewImportICC(library, path, name) != nullptr);
}

void SetUp(const Library& library, const char* source, const char* press) {
  Import(library, source, kSource);
  Import(library, press, kPress);
  const auto strategy =
      TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kSource, kPress, {});
  Require(strategy != nullptr);
  TQor_ColTransfSetMaxCoverage(strategy, 280);                                  // percent, of all inks
  TQor_ColTransfSetBlackGeneration(strategy, TQor::BlackGeneration::SamePure);  // black text stays black
  const auto green = MakeGreen(library);
  Require(TQor_ColTransfAdvItemAdd(strategy, -1, kGreen, kBook, TQor::ColTransfInkOption::KeepInOutput) == 0);
  Require(TQor_ColTransfSave(strategy, kStrategy) == 0);
}

TiffPage Print(const Library& library, const TiffPage& page) {
  const auto strategy = TQor_ColTransfDBNew(library, kStrategy);
  auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kSource));
  inks.push_back(MakeGreen(library));
  TiffPage printed = page;
  Require(TQor_ColTransfInitConvert(strategy, inks) == 0);
  Require(TQor_ColTransfConvertAligned(strategy, page.bytes.data(), printed.bytes.data(),
                                       static_cast<int>(page.width * page.height)) == 0);
  TQor_ColTransfEndConvert(strategy);
  return printed;
}

// Percent of cyan, magenta, yellow and black together, each a whole byte: that is up to 1 beside the limit.
double MostInkOf(const TiffPage& page) {
  int most = 0;
  for (std::size_t i = 0; i < page.bytes.size(); i += TiffPage::kInks)
    most = std::max(most, page.bytes[i] + page.bytes[i + 1] + page.bytes[i + 2] + page.bytes[i + 3]);
  return most / 2.55;
}

}  // namespace

int main(int count, char** arguments) try {
  if (count != 6) throw std::runtime_error("first_job LIBRARY SOURCE.icc PRESS.icc PAGE.tif PRINTED.tif");
  const Library library = TQor_Init(arguments[1]);
  Require(library != nullptr);
  const bool isSetUp = TQor_ColTransfDBNew(library, kStrategy) != nullptr;
  if (!isSetUp) SetUp(library, arguments[2], arguments[3]);
  const TiffPage page = TiffPage::Read(arguments[4]), printed = Print(library, page);
  printed.Write(arguments[5]);
  std::printf("The page had up to %.0f %% of ink, and now has %.0f %%.\n", MostInkOf(page),
              MostInkOf(printed));
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
