// refine_press LIBRARY: the inks of a press spread more than its profile says. A chart is printed, measured
// and corrected round after round, until the press prints what the profile promises; the result is stored.
// Then a job goes through it.

#include <tqor/process.h>
#include <tqor/refinement.h>
#include <tqor/strategy.h>
#include <tqor/strategy_jobs.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

#include "support/measuring.h"

namespace {

using Lab = std::array<double, 3>;
using Bytes = std::vector<std::uint8_t>;  // four inks for each colour
using Refinement = std::shared_ptr<TProcRefinement>;

constexpr const char *kPress = "ISOCoated_v2_eci.icc", *kName = "Coated press";
constexpr int kInks = 4, kRounds = 5;

void Require(bool done, const char* what) {
  if (!done) throw std::runtime_error(what);
}

std::vector<double> DeviceOf(const std::uint8_t* inks) {
  std::vector<double> device;
  for (int ink = 0; ink < kInks; ++ink) device.push_back(1 - inks[ink] / 255.0);
  return device;
}

// 6 levels of cyan, magenta and yellow at 4 levels of black.
Bytes MakeChart() {
  Bytes chart;
  for (int black = 0; black <= 255; black += 85)
    for (int cyan = 0; cyan <= 255; cyan += 51)
      for (int magenta = 0; magenta <= 255; magenta += 51)
        for (int yellow = 0; yellow <= 255; yellow += 51)
          for (const int ink : {cyan, magenta, yellow, black})
            chart.push_back(static_cast<std::uint8_t>(ink));
  return chart;
}

// ---- what comes out of the press ----

struct Differences {
  double mean, nearlyAll;  // 99 percent are below the second one
};

// From what the profile says of the inks that were asked for.
Differences Compare(const std::shared_ptr<TProc>& press, const Bytes& asked, const Bytes& inks,
                    const MeasuredPrint& print) {
  std::vector<double> differences;
  double sum = 0;
  for (std::size_t i = 0; i < asked.size(); i += kInks) {
    Lab wanted;
    TQor_ProcToLAB(press, false, DeviceOf(&asked[i]).data(), wanted.data(), nullptr, 1);
    differences.push_back(Distance(print.LabOf(std::span(inks).subspan(i, kInks)), wanted));
    sum += differences.back();
  }
  std::ranges::sort(differences);
  return {sum / static_cast<double>(differences.size()), differences[differences.size() * 99 / 100]};
}

// ---- rounds ----

Bytes Convert(const Refinement& refinement, const Bytes& chart) {
  const int count = static_cast<int>(chart.size() / kInks);
  Bytes inks(chart.size());
  Require(TQor_ProcRefinementInitConvert(refinement, 0, 255, count) == 0 &&
              TQor_ProcRefinementConvertAligned(refinement, chart.data(), inks.data(), count) == 0,
          "The chart cannot be converted.");
  TQor_ProcRefinementEndConvert(refinement);
  return inks;
}

enum class Decide { correct, keepOrTakeBack };

void PrintAndMeasure(const Refinement& refinement, const Bytes& chart, MeasuredPrint& print, Decide decide) {
  const Bytes inks = Convert(refinement, chart);
  const auto judge = decide == Decide::correct ? TQor_ProcRefinementGenerate : TQor_ProcRefinementFinalize;
  for (std::size_t i = 0; i < chart.size(); i += kInks)
    judge(refinement, DeviceOf(&chart[i]).data(), print.Measure(std::span(inks).subspan(i, kInks)).data());
}

void Refine(const std::shared_ptr<TQorLibrary>& library, const std::shared_ptr<TProc>& press,
            MeasuredPrint& print) {
  const Refinement refinement =
      TQor_ProcRefinementNew(library, kInks, "", "6 x 6 x 6 at 4 blacks", "", kPress, "", false, "",
                             TQor::InkSet::CMYK, "", "", false);
  Require(refinement != nullptr, "There can be no refinement.");
  const Bytes chart = MakeChart();
  const auto tell = [&](int round, const Bytes& inks) {
    const auto [mean, nearlyAll] = Compare(press, chart, inks, print);
    std::printf("%5d%10.2f%15.2f\n", round, mean, nearlyAll);
  };
  std::printf("round  difference  99%% are below\n");
  tell(0, chart);
  for (std::size_t i = 0; i < chart.size(); i += kInks)
    TQor_ProcRefinementGenerate(refinement, DeviceOf(&chart[i]).data(),
                                print.Measure(std::span(chart).subspan(i, kInks)).data());
  for (int round = 1; round <= kRounds; ++round) {
    TQor_ProcRefinementIterate(refinement, 0);
    tell(round, Convert(refinement, chart));
    PrintAndMeasure(refinement, chart, print, round == kRounds ? Decide::keepOrTakeBack : Decide::correct);
  }
  Require(TQor_ProcRefinementSave(refinement, kName) == 0, "The refinement cannot be saved.");
}

// ---- a job ----

Bytes Print(const std::shared_ptr<TColTransf>& strategy, const std::shared_ptr<TProc>& press,
            const Bytes& job, const char* refinement) {
  Bytes inks(job.size());
  Require(TQor_ColTransfInitConvert(strategy, TQor_ProcGetInks(press), nullptr, kInks, 0, 255, kInks, 0, 255,
                                    1, 0, {}, {}, refinement, nullptr, nullptr, false) == 0 &&
              TQor_ColTransfConvertAligned(strategy, job.data(), inks.data(),
                                           static_cast<int>(job.size() / kInks)) == 0,
          "The job cannot be converted.");
  TQor_ColTransfEndConvert(strategy, false);
  return inks;
}

}  // namespace

int main(int count, char** arguments) try {
  Require(count == 2, "refine_press LIBRARY");
  const auto library = TQor_Init(arguments[1]);
  const auto press = TQor_ProcDBNew(library, kPress);
  Require(press != nullptr, "This is not the sample library.");
  MeasuredPrint print(Press("cmyk", {.gain = 0.08, .density = 0.95}), 0.3);
  Refine(library, press, print);

  Bytes job(std::size_t{3000} * kInks);
  std::mt19937 random(1);
  for (std::uint8_t& ink : job) ink = static_cast<std::uint8_t>(random() % 256);
  const auto strategy = TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kPress, kPress, {},
                                          TQor::BlackGeneration::Separation, TQor::RenderingIntent::Relative,
                                          0, nullptr, nullptr);
  const Bytes plain = Print(strategy, press, job, nullptr), refined = Print(strategy, press, job, kName);
  std::printf("\n3000 colours of a job are off by %.2f without the refinement, and by %.2f with it.\n",
              Compare(press, plain, plain, print).mean, Compare(press, plain, refined, print).mean);
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
