// refine_press LIBRARY: the inks of a press spread more than its profile says. A chart is printed, measured
// and corrected round after round, until the press prints what the profile promises; the result is stored.
// Then a job goes through it.

#include <tqor/process.h>
#include <tqor/refinement.h>
#include <tqor/strategy.h>
#include <tqor/strategy_jobs.h>

#include <algorithm>
#include <cstdio>
#include <numeric>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

#include "differences.h"
#include "press.h"

namespace {

using Bytes = std::vector<std::uint8_t>;  // four inks for each colour
using Refinement = std::shared_ptr<TProcRefinement>;

constexpr const char *kPress = "ISOCoated_v2_eci.icc", *kName = "Coated press";
constexpr int kInks = 4, kRounds = 5;

void Require(bool done, const char* what) {
  if (!done) throw std::runtime_error(what);
}

std::vector<double> DeviceOf(const Bytes& inks) {
  std::vector<double> device;
  for (const std::uint8_t ink : inks) device.push_back(1 - ink / 255.0);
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

struct Shop {
  std::shared_ptr<TQorLibrary> library;
  Press promised, press;  // as the profile says, and as it prints
};

struct Distance {
  double mean, nearlyAll;  // 99 percent are below the second one
};

// Between what is printed and what the profile promises for the inks that were asked for, by CIE 1976.
Distance Compare(const Shop& shop, const Bytes& asked, const Bytes& inks) {
  auto differences = Differences(shop.library, shop.promised.Print(DeviceOf(asked)),
                                 shop.press.Print(DeviceOf(inks)), TQor::DifferenceFunction::CIE1976);
  std::ranges::sort(differences);
  const double sum = std::accumulate(differences.begin(), differences.end(), 0.0);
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

// Hands each measured colour back under the device values that were asked for. `judge` corrects it, or in the
// end keeps the last correction or takes it back.
template <class Judge>
void PrintAndMeasure(const Refinement& refinement, const Bytes& chart, const Bytes& inks, Press& press,
                     Judge judge) {
  const auto asked = DeviceOf(chart), labs = press.Measure(DeviceOf(inks));
  for (std::size_t patch = 0; patch < labs.size() / 3; ++patch)
    judge(refinement, &asked[patch * kInks], &labs[patch * 3]);
}

void Refine(Shop& shop) {
  const Refinement refinement =
      TQor_ProcRefinementNew(shop.library, kInks, "", "6 x 6 x 6 at 4 blacks", "", kPress);
  Require(refinement != nullptr, "There can be no refinement.");
  const Bytes chart = MakeChart();
  const auto tell = [&](int round, const Bytes& inks) {
    const auto [mean, nearlyAll] = Compare(shop, chart, inks);
    std::printf("%5d%10.2f%15.2f\n", round, mean, nearlyAll);
  };
  std::printf("round  difference  99%% are below\n");
  tell(0, chart);
  PrintAndMeasure(refinement, chart, chart, shop.press, TQor_ProcRefinementGenerate);
  for (int round = 1; round <= kRounds; ++round) {
    TQor_ProcRefinementIterate(refinement, 0);
    const Bytes inks = Convert(refinement, chart);
    tell(round, inks);
    PrintAndMeasure(refinement, chart, inks, shop.press,
                    round == kRounds ? TQor_ProcRefinementFinalize : TQor_ProcRefinementGenerate);
  }
  Require(TQor_ProcRefinementSave(refinement, kName) == 0, "The refinement cannot be saved.");
}

// ---- a job ----

Bytes Print(const std::shared_ptr<TColTransf>& strategy, const std::shared_ptr<TProc>& press,
            const Bytes& job, const char* refinement) {
  Bytes inks(job.size());
  Require(TQor_ColTransfInitConvert(strategy, TQor_ProcGetInks(press), nullptr, 0, 0, 255, 0, 0, 255, 1, 0,
                                    {}, {}, refinement) == 0 &&
              TQor_ColTransfConvertAligned(strategy, job.data(), inks.data(),
                                           static_cast<int>(job.size() / kInks)) == 0,
          "The job cannot be converted.");
  TQor_ColTransfEndConvert(strategy);
  return inks;
}

}  // namespace

int main(int count, char** arguments) try {
  Require(count == 2, "refine_press LIBRARY");
  const auto library = TQor_Init(arguments[1]);
  const auto profile = TQor_ProcDBNew(library, kPress);
  Require(profile != nullptr, "This is not the sample library.");
  Shop shop{library, Press(profile, {}), Press(profile, {.gain = 0.08})};
  Refine(shop);

  Bytes job(std::size_t{3000} * kInks);
  std::mt19937 random(1);
  for (std::uint8_t& ink : job) ink = static_cast<std::uint8_t>(random() % 256);
  const auto strategy = TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kPress, kPress, {});
  const Bytes plain = Print(strategy, profile, job, nullptr), refined = Print(strategy, profile, job, kName);
  std::printf("\n3000 colours of a job are off by %.2f without the refinement, and by %.2f with it.\n",
              Compare(shop, plain, plain).mean, Compare(shop, plain, refined).mean);
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
