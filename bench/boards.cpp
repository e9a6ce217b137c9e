// The first page on boards from white to nearly black, by each kind of strategy: as programs do it that
// convert one photograph and end.
//
// Prints a line for each job: the kind of its strategy, the press, the lightness of the board; the
// milliseconds by the clock and those of processors, and the MB it takes at most.
//
//   --keep FOLDER     what was printed stays there
//   --compare FOLDER  also how far the colours are from what is there: the mean, the most, and the share
//                     that is more than 0.3 off; then the same on a white paper
//   --only WORD       jobs whose line has that word, before the lightness
//   --board L         that board alone

#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <boost/filesystem/operations.hpp>
#include <chrono>
#include <cmath>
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

constexpr std::array kBoards{95, 60, 45, 29, 20};

void SavePress(const std::shared_ptr<TLibrary>& library, const std::string& name, std::string_view inks,
               int lightness) {
  const double paper = std::pow((lightness + 16) / 111.0, 3);
  std::vector<Grid::Series> series;
  TQor::InkSet set = TQor::InkSet::CMYK;
  if (inks == "cmyk") {
    series = {SeriesOf(inks, inks, kFiveLevels, kSixLevels)};
  } else if (inks == "cmykog") {
    set = TQor::InkSet::CMYKOG;
    for (const char* const four : {"cmyk", "omyk", "cgyk"})
      series.push_back(SeriesOf(inks, four, kFiveLevels, kFiveLevels));
  } else {
    set = TQor::InkSet::CMYKOGV;
    for (const char* const four : {"cmyk", "omyk", "cgyk", "cmvk"})
      series.push_back(SeriesOf(inks, four, kFiveLevels, kFiveLevels));
  }
  auto layout = LayoutOf(set, std::move(series));
  ProcHeader header = MakeHeaderOfKind("print");
  header.name = name;
  header.kInk = layout.kInk;
  for (const auto& ink : layout.inks) header.inks.push_back({ink.GetInkName(), ink.GetBookName()});
  const auto data = MeasureChart(library, std::move(layout), Press(inks, {.paper = paper}));
  Require(std::make_shared<TProcMC>(std::move(header), data)->Save(name, true) == 0,
          "The press cannot be saved.");
}

// What such a program does: library, kind, press, limit, page, printed.
int Convert(char** arguments) {
  const auto library = TQor_Init(arguments[0]);
  const auto strategy = TQor_ColTransfNew(library, static_cast<TQor::ColTransfType>(std::atoi(arguments[1])),
                                          "dorvu", Separations::kSource, arguments[2], {});
  Require(strategy != nullptr, "There is no such press.");
  TQor_ColTransfSetMaxCoverage(strategy, std::atoi(arguments[3]));
  const std::string page = ReadFile(arguments[4]).value();
  const auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, Separations::kSource));
  Require(TQor_ColTransfInitConvert(strategy, inks) == 0, "The job cannot begin.");
  std::string printed(page.size() / inks.size() * TQor_ColTransfGetNumberOfOutputInks(strategy), '\0');
  Require(TQor_ColTransfConvertAligned(strategy, reinterpret_cast<const unsigned char*>(page.data()),
                                       reinterpret_cast<unsigned char*>(printed.data()),
                                       static_cast<int>(page.size() / inks.size())) == 0,
          "The photograph cannot be converted.");
  TQor_ColTransfEndConvert(strategy);
  std::ofstream(arguments[5], std::ios::binary) << printed;
  return 0;
}

std::array<double, 3> Start(std::vector<std::string> words) {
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
  return {passed.count(), toMs(used.ru_utime) + toMs(used.ru_stime), used.ru_maxrss / 1024.0};
}

std::vector<double> LabsOf(const std::shared_ptr<TProc>& press, const std::string& page, bool isRelative) {
  constexpr int kEvery = 7;
  const int inks = TQor_ProcGetNrInks(press);
  std::vector<double> device;
  for (std::size_t i = 0; i + inks <= page.size(); i += kEvery * inks)
    for (int ink = 0; ink < inks; ++ink)
      device.push_back(1 - static_cast<unsigned char>(page[i + ink]) / 255.0);
  const int count = static_cast<int>(device.size()) / inks;
  std::vector<double> labs(3 * count);
  TQor_ProcToLAB(press, isRelative, device.data(), labs.data(), nullptr, count);
  return labs;
}

void Compare(const std::shared_ptr<TProc>& press, const std::string& before, const std::string& now) {
  Require(before.size() == now.size(), "The pages differ in size.");
  for (const bool isRelative : {false, true}) {
    const auto a = LabsOf(press, before, isRelative), b = LabsOf(press, now, isRelative);
    double sum = 0, most = 0, off = 0;
    for (std::size_t i = 0; i < a.size(); i += 3) {
      const double apart = std::hypot(a[i] - b[i], a[i + 1] - b[i + 1], a[i + 2] - b[i + 2]);
      sum += apart;
      most = std::max(most, apart);
      off += apart > 0.3;
    }
    const double count = static_cast<double>(a.size()) / 3;
    std::printf("\t%.3f %.2f %.2f%%", sum / count, most, 100 * off / count);
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 8 && std::string_view(argv[1]) == "page") return Convert(argv + 2);
  const auto get = [&](std::string_view option) -> std::string {
    const auto found = std::find(argv + 1, argv + argc, option);
    return found != argv + argc && found + 1 != argv + argc ? found[1] : "";
  };
  const std::string keep = get("--keep"), compare = get("--compare"), only = get("--only"),
                    onBoard = get("--board");
  const SampleCopy sample;
  const fs::path page = sample.root / "page", printed = sample.root / "printed";
  const Separations separations(sample.root);
  struct {
    const char *name, *inks, *limit;
  } constexpr kPresses[]{
      {"four inks", "cmyk", "0"}, {"six inks", "cmykog", "280"}, {"seven inks", "cmykogv", "280"}};
  {
    const auto planes = separations.MakePhotograph();
    std::ofstream out(page.native(), std::ios::binary);
    constexpr std::size_t kApart = 10;  // a small one: all of it costs as much as the start
    for (std::size_t i = 0; i < planes[0].size(); i += kApart)
      for (const auto& plane : planes) out.put(static_cast<char>(plane[i]));
  }
  constexpr std::array<std::pair<TQor::ColTransfType, const char*>, 4> kKinds{
      {{TQor::ColTransfType::Classic, "Classic"},
       {TQor::ColTransfType::Orlend, "Orlend"},
       {TQor::ColTransfType::Digital, "Digital"},
       {TQor::ColTransfType::Proof, "Proof"}}};
  for (const auto& [kind, kindName] : kKinds)
    for (const auto& [name, inks, limit] : kPresses)
      for (const int board : kBoards) {
        const std::string job = std::string(kindName) + ", " + name, press = job + std::to_string(board);
        if (job.find(only) == job.npos || (!onBoard.empty() && std::to_string(board) != onBoard)) continue;
        // Of its own: what another job has found for the press is kept.
        SavePress(separations.library, press, inks, board);
        const auto [clock, processors, memory] =
            Start({"boards", "page", sample.root.string(), std::to_string(static_cast<int>(kind)), press,
                   limit, page.string(), printed.string()});
        std::printf("%s\t%d\t%.0f\t%.0f\t%.0f", job.c_str(), board, clock, processors, memory);
        const std::string file = job + " " + std::to_string(board);
        if (!compare.empty())
          Compare(TQor_ProcDBNew(separations.handle, press.c_str()),
                  ReadFile(fs::path(compare) / file).value(), ReadFile(printed).value());
        std::puts("");
        std::fflush(stdout);
        if (!keep.empty()) {
          fs::create_directories(keep);
          fs::copy_file(printed, fs::path(keep) / file, fs::copy_options::overwrite_existing);
        }
      }
}
