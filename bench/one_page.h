/*
 * Measures what it costs to convert one page in a fresh process, from its start to its end. The
 * constructor leaves a photograph in the library's folder, and Start runs the same executable
 * again with the job as its arguments. In that process main recognises the arguments by IsStarted
 * and passes them to Run, which opens the library, converts the page and writes the result beside
 * it. The two processes share nothing but the arguments, these files and the exit status, so
 * presses must be saved on disk before a job names them.
 */
#pragma once

#include <sys/resource.h>

#include <boost/filesystem/fstream.hpp>
#include <chrono>
#include <string>

#include "measured/tprocmc.h"
#include "separations.h"
#include "support/measured_press.h"
#include "tqor/library.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"

// Programs that convert one photograph and end, as scripts start them for each page.
class OnePage {
 public:
  struct Job {
    TQor::ColTransfType kind;
    std::string press;
    int mostInk;                   // percent, 0 for any amount
    bool asSingleColours = false;  // without tables
  };
  struct Used {
    double clock, processors;  // milliseconds
    double memory;             // megabytes, at most
  };

  // Of the library that the separations use.
  explicit OnePage(const Separations& separations) : sample_(separations.sample) {
    constexpr std::size_t kApart = 10;  // a small photograph: all of it costs as much as the start
    const auto planes = separations.MakePhotograph();
    fs::ofstream out(sample_ / kPage, std::ios::binary);
    // Bytes are stored pixel by pixel, one for each plane, which is how Run hands them to the
    // conversion. Every tenth pixel is kept.
    for (std::size_t i = 0; i < planes[0].size(); i += kApart)
      for (const auto& plane : planes) out.put(static_cast<char>(plane[i]));
  }

  // A main function asks this first, and leaves all else to Run in the programs that Start starts.
  static bool IsStarted(int count, char** arguments) {
    // Start puts this word where the path of a program usually stands, followed by five more,
    // which makes six.
    return count == 6 && std::string_view(arguments[0]) == kPage;
  }

  // The positions of the arguments are those of the words in Start, so both must be changed
  // together.
  static int Run(char** arguments) {
    const fs::path sample = arguments[1];
    const auto library = TQor_Init(sample.string());
    const auto strategy =
        TQor_ColTransfNew(library, static_cast<TQor::ColTransfType>(std::atoi(arguments[2])), "dorvu",
                          Separations::kSource, arguments[3], {});
    Require(strategy != nullptr, "There is no such press.");
    TQor_ColTransfSetMaxCoverage(strategy, std::atoi(arguments[4]));
    const std::string page = ReadFile(sample / kPage).value();
    const auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, Separations::kSource));
    const bool asSingleColours = std::atoi(arguments[5]) != 0;
    Require(TQor_ColTransfInitConvert(strategy, inks, nullptr, 0, 0, 255, 0, 0, 255, 1, 0, {}, {}, nullptr,
                                      nullptr, nullptr, asSingleColours) == 0,
            "The job cannot begin: " + std::string(TQor_ColTransfGetError(strategy, nullptr)));
    // Dividing first gives the pixels: 3000 bytes in 4 inks are 750, which take 5250 bytes on a
    // press with 7.
    std::string printed(page.size() / inks.size() * TQor_ColTransfGetNumberOfOutputInks(strategy), '\0');
    Require(TQor_ColTransfConvertAligned(strategy, reinterpret_cast<const unsigned char*>(page.data()),
                                         reinterpret_cast<unsigned char*>(printed.data()),
                                         static_cast<int>(page.size() / inks.size())) == 0,
            "The photograph cannot be converted.");
    TQor_ColTransfEndConvert(strategy);
    fs::ofstream(sample / kPrinted, std::ios::binary) << printed;
    return 0;
  }

  Used Start(const Job& job) const {
    std::vector<std::string> words{kPage,
                                   sample_.string(),
                                   std::to_string(static_cast<int>(job.kind)),
                                   job.press,
                                   std::to_string(job.mostInk),
                                   std::to_string(static_cast<int>(job.asSingleColours))};
    // These point into the words, which must stay unchanged until the program has started. The
    // list has to end with a null pointer.
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    const auto start = std::chrono::steady_clock::now();
    const pid_t program = fork();
    // Execv comes back just when it fails. Then _exit ends the copy at once, without running
    // destructors or writing buffers that belong to the parent.
    if (program == 0) execv("/proc/self/exe", arguments.data()), _exit(1);
    int status = 0;
    rusage used{};
    // Wait4 gives the usage of this one program, where getrusage would add up those of earlier
    // ones. A status of 0 means that it ended by itself and reported success.
    Require(wait4(program, &status, 0, &used) == program && status == 0, "A program has failed.");
    const std::chrono::duration<double, std::milli> passed = std::chrono::steady_clock::now() - start;
    const auto toMs = [](const timeval& time) {
      // 1 second and 250000 microseconds become 1250 milliseconds.
      return 1e3 * static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e3;
    };
    // Linux gives ru_maxrss in kilobytes.
    return {passed.count(), toMs(used.ru_utime) + toMs(used.ru_stime),
            static_cast<double>(used.ru_maxrss) / 1024};
  }

  // By the last program.
  std::string ReadPrinted() const { return ReadFile(sample_ / kPrinted).value(); }

 private:
  static constexpr const char *kPage = "page", *kPrinted = "printed";

  // The folder isn't owned here and must exist for as long as programs are started.
  const fs::path sample_;
};

inline void SavePress(const std::shared_ptr<TLibrary>& library, const std::string& name,
                      TProcFileData::Layout layout, const Press& press) {
  const auto measured = MakeMeasuredPress<TProcMC>(library, std::move(layout), press, name);
  Require(measured->Save(name, true) == 0, "The press cannot be saved.");
}
