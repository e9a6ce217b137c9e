// Libraries that share colours change them at random, and print the same afterwards, or were told why not.
//
//   bench_twins [SEED [OPERATIONS [RUNS]]]
//
// Each run takes the next seed. The first difference that nobody was told of is shown with the shortest road
// to it; a single run without one is shown whole. The environment variable TQOR_TEST_REPOSITORY says how the
// libraries share: "server", or else through a folder.

#include <cstdio>
#include <cstdlib>

#include "exchange/twin_sites.h"

namespace {

void Show(const TwinSites::Run& run) {
  for (const std::string& step : run.road) std::printf("  %s\n", step.c_str());
}

}  // namespace

int main(int argc, char** argv) {
  const auto number = [&](int index, int otherwise) {
    return argc > index ? std::atoi(argv[index]) : otherwise;
  };
  const int first = number(1, 1), count = number(2, 100), runs = number(3, 1);
  int differences = 0;
  for (int seed = first; seed < first + runs; ++seed) {
    const auto operations = TwinSites::First(count);
    const TwinSites::Run run = TwinSites::Do(seed, operations);
    std::printf("seed %d: %d operations, %d prints compared, %d of them different and told%s%s\n", seed,
                run.operations, run.compared, run.told, run.difference.empty() ? "" : "; ",
                run.difference.c_str());
    std::fflush(stdout);
    if (runs == 1 && run.difference.empty()) Show(run);
    if (run.difference.empty() || differences++ > 0) continue;
    const TwinSites::Run shortest = TwinSites::Do(seed, TwinSites::Shorten(seed, operations));
    Show(shortest.difference.empty() ? run : shortest);  // it can depend on the clock
  }
  return differences == 0 ? 0 : 1;
}
