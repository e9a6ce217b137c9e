#include <stdexcept>
#include <string>

#include "api/exported.h"
#include "process/tprocfac.h"
#include "support/charts.h"
#include "support/measured_press.h"
#include "support/sample_library.h"
#include "tqor/measured.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

void AddMeasured(const fs::path& root);

namespace {

void Require(bool done, const std::string& name) {
  if (!done) throw std::runtime_error("Cannot measure " + name);
}

// From the table of some program.
void ImportFourInks(const std::shared_ptr<TQorLibrary>& library) {
  const auto table = std::make_shared<TCgats>(
      Measure(Press("cmyk", {.gain = 0.12}), StandardChart(), {.wavelengths = TSpectrum::kCount}));
  std::string error;
  Require(TQor_ProcNewImportCGATS(library, table, false, "Sample press", false, nullptr, &error, {},
                                  TQor::InkSet::CMYK) != nullptr,
          "Sample press: " + error);
}

// Patch by patch.
void MeasureSevenInks(const std::shared_ptr<TQorLibrary>& library) {
  constexpr const char* kName = "CMYKOGV_ClassicColors";
  const Press press("cmykogv");
  const auto layout = SevenInks();
  std::vector<const char*> inks, books;
  for (const TQor::InkInfo& ink : layout.inks) {
    inks.push_back(ink.GetInkName().c_str());
    books.push_back(ink.GetBookName().c_str());
  }
  const int count = press.InkCount();
  Require(TQorDB_ProcAdd(library, kName, "print", 0, 200, count, 0, nullptr, inks.data(), books.data(),
                         layout.kInk, 0, 0, {}) == 0,
          kName);
  const auto run = library->Get()->GetProcFac()->MakeProc({.name = kName, .grid = layout.grid});
  Require(run != nullptr, kName);

  std::vector<double> entries(count, 1.0);  // the paper
  const auto patches = layout.grid.GeneratePatches();
  entries.insert(entries.end(), patches.begin(), patches.end());
  while (TQor_ProcMeasAllSampsSet(run) == 0) {
    const int entry = TQor_ProcGetNextSampToMeas(run);
    const auto device = std::span(entries).subspan(entry * count, count);
    Require(TQor_ProcMeasSetSamp(run, entry, device.data(), MeasurePatch(press, device).get()) == 0, kName);
  }
  Require(TQor_ProcMeasSave(run, kName, 1) == 0 && TQorDB_ProcFlush(library) == 0, kName);
}

}  // namespace

void AddMeasured(const fs::path& root) {
  const auto library = TQor_Init(root.string());
  Require(library != nullptr, root.string());
  ImportFourInks(library);
  MeasureSevenInks(library);
}
