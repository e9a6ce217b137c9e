// Programs that convert one photograph and end, as scripts start them for each page: the first one, and the
// next, which finds the tables of the first.
//
// Prints a line for each job: the kind of its strategy and its press, then for both programs the milliseconds
// by the clock and those of processors, separated by tabs. Of the next one it is the quickest of ten starts.

#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <boost/filesystem/operations.hpp>
#include <chrono>
#include <string>

#include "measured/tprocmc.h"
#include "process/proc_header.h"
#include "separations.h"
#include "support/measured_press.h"
#include "tqor/library.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"

namespace {

constexpr const char *kSixInks = "Six inks", *kClassic = "Classic", *kProof = "Proof";

void SaveSixInks(const std::shared_ptr<TLibrary>& library) {
  std::vector<Grid::Series> series;
  for (const char* const inks : {"cmyk", "omyk", "cgyk"})
    series.push_back(SeriesOf("cmykog", inks, kFiveLevels, kFiveLevels));
  auto layout = LayoutOf(TQor::InkSet::CMYKOG, std::move(series));
  ProcHeader header = MakeHeaderOfKind("print");
  header.name = kSixInks;
  header.kInk = layout.kInk;
  for (const auto& ink : layout.inks) header.inks.push_back({ink.GetInkName(), ink.GetBookName()});
  const auto data = MeasureChart(library, std::move(layout), Press("cmykog"));
  Require(std::make_shared<TProcMC>(std::move(header), data)->Save(kSixInks, true) == 0,
          "The press cannot be saved.");
}

// What such a program does.
int Convert(char** arguments) {
  const auto library = TQor_Init(arguments[0]);
  const bool isProof = std::string(arguments[5]) == kProof;
  const auto strategy =
      TQor_ColTransfNew(library, isProof ? TQor::ColTransfType::Proof : TQor::ColTransfType::Classic, "dorvu",
                        Separations::kSource, arguments[1], {});
  Require(strategy != nullptr, "There is no such press.");
  TQor_ColTransfSetMaxCoverage(strategy, std::atoi(arguments[2]));
  const std::string page = ReadFile(arguments[3]).value();
  const auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, Separations::kSource));
  Require(TQor_ColTransfInitConvert(strategy, inks) == 0, "The job cannot begin.");
  std::string printed(page.size() / inks.size() * TQor_ColTransfGetNumberOfOutputInks(strategy), '\0');
  Require(TQor_ColTransfConvertAligned(strategy, reinterpret_cast<const unsigned char*>(page.data()),
                                       reinterpret_cast<unsigned char*>(printed.data()),
                                       static_cast<int>(page.size() / inks.size())) == 0,
          "The photograph cannot be converted.");
  TQor_ColTransfEndConvert(strategy);
  std::ofstream(arguments[4], std::ios::binary) << printed;
  return 0;
}

// Milliseconds by the clock and of processors.
std::array<double, 2> Start(std::vector<std::string> words) {
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  const auto start = std::chrono::steady_clock::now();
  const pid_t program = fork();
  if (program == 0) execv("/proc/self/exe", arguments.data()), _exit(1);
  int status = 0;
  rusage used{};
  Require(wait4(program, &status, 0, &used) == program && status == 0, "A program has failed.");
  const std::chrono::duration<double, std::milli> passed = std::chrono::steady_clock::now() - start;
  const auto toMs = [](const timeval& time) {
    return 1e3 * static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e3;
  };
  return {passed.count(), toMs(used.ru_utime) + toMs(used.ru_stime)};
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 7) return Convert(argv + 1);
  const SampleCopy sample;
  const fs::path page = sample.root / "page", printed = sample.root / "printed";
  {
    const Separations separations(sample.root);
    SaveSixInks(separations.library);
    const auto planes = separations.MakePhotograph();
    std::ofstream out(page.native(), std::ios::binary);
    constexpr std::size_t kApart = 10;  // a small one: all of it costs as much as the start
    for (std::size_t i = 0; i < planes[0].size(); i += kApart)
      for (const auto& plane : planes) out.put(static_cast<char>(plane[i]));
  }
  struct {
    const char *kind, *press, *limit;
  } constexpr kJobs[]{{kClassic, "Sample press", "0"},
                      {kClassic, kSixInks, "280"},
                      {kClassic, "CMYKOGV_ClassicColors", "280"},
                      {kClassic, "Seven inks.icc", "200"},
                      {kProof, "Sample press", "0"},
                      {kProof, "CMYKOGV_ClassicColors", "280"}};
  for (const auto& [kind, press, limit] : kJobs) {
    const std::vector<std::string> words{"starts",      sample.root.string(), press, limit,
                                         page.string(), printed.string(),     kind};
    const auto first = Start(words);
    const auto before = ReadFile(printed);
    auto next = Start(words);
    for (int again = 1; again < 10; ++again) next = std::min(next, Start(words));
    Require(ReadFile(printed) == before, "Both print something else.");
    std::printf("%s, %s, most ink %s\t%.0f\t%.0f\t%.0f\t%.0f\n", kind, press, limit, first[0], first[1],
                next[0], next[1]);
    std::fflush(stdout);
  }
}
