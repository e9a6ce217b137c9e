// Large measured tables: each step against reading the file of 160,000 patches.
//
// Prints a line for each case: its name, millions of patches a second in this step and when reading, their
// ratio. Then the memory that each step takes at most, the table included, in MB, the size of the file, their
// ratio.

#include <boost/filesystem/operations.hpp>
#include <functional>
#include <string>
#include <utility>

#include "cgats/chart.h"
#include "cgats/chart_grid.h"
#include "measure.h"
#include "memory.h"
#include "support/charts.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"

namespace {

using Table = std::shared_ptr<TCgats>;
using Step = std::pair<std::string, std::function<void()>>;

void MeasureSteps(const Comparison& comparison, const std::string& name, const std::string& path,
                  const std::shared_ptr<TQorLibrary>& library) {
  const double size = static_cast<double>(fs::file_size(path)) / (1 << 20);
  Table table;
  const auto read = [&] { table = TQor_CGATSOpen(path.c_str(), nullptr); };
  const double memoryOfReading = PeakOf(read);
  const Step steps[] = {
      {"removing repeats", [&] { TQor_CGATSRemoveDuplicates(table, nullptr); }},
      {"mapping", [&] { TQor_CGATSCreateMapping(table, table, nullptr); }},
      {"matching", [&] { TQor_CGATSResample(table, table, nullptr); }},
      {"merging", [&] { TQor_CGATSMerge({table}, nullptr, TQor::InkSet::Unknown); }},
      {"cutting",
       [&] {
         TQor_CgatsGetSubSpace(table, {0, 1, 2, 3});
       }},
      {"finding grids",
       [&] {
         std::string error;
         Chart::FindGrid(*library->Get(), {*table}, error);
       }},
      {"making a chart",
       [&] {
         std::string error;
         Chart::FromTable(*library->Get(), {*table}, error);
       }},
      {"thinning out", [&] { TQor_CGATSDownSample(library, table, 2000, 1); }},
      {"completing", [&] { TQor_CGATSExtendToRegularGrid(library, table); }},
      {"averaging",
       [&] {
         TQor_CGATSAverage(library, {table, table});
       }},
  };
  std::printf("%s: reading, memory\t%.4g\t%.4g\t%.2f\n", name.c_str(), memoryOfReading, size,
              memoryOfReading / size);
  for (const auto& [step, run] : steps) {
    const double memory = PeakOf(run);
    std::printf("%s: %s, memory\t%.4g\t%.4g\t%.2f\n", name.c_str(), step.c_str(), memory, size,
                memory / size);
    const std::string both = std::string(name).append(": ").append(step);
    comparison.Run(both.c_str(), table->GetNrSamples(), run, [&] { TQor_CGATSOpen(path.c_str(), nullptr); });
  }
}

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  const auto library = TQor_Init(SampleLibrary().string());
  const TemporaryFolder folder;
  std::vector<double> values;
  for (int i = 0; i < 20; ++i) values.push_back(i == 19 ? 100 : 5 * i);
  const struct {
    const char* name;
    std::string_view inks;
    std::vector<double> values;
    int wavelengths;
  } cases[] = {{"four inks", "cmyk", values, 0},
               {"spectra of four inks", "cmyk", values, 36},
               {"five inks", "cmyko", {0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100}, 0}};
  for (const auto& [name, inks, steps, wavelengths] : cases) {
    const std::string path = (folder.Path() / name).string();
    SaveFile(path, WriteFile(Measure(Press(inks), FullGrid(int(inks.size()), steps), {wavelengths}),
                             {.inks = inks}));
    MeasureSteps(comparison, name, path, library);
  }
}
