#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <string_view>
#include <vector>

inline void Require(bool done, std::string_view what) {
  if (done) return;
  std::cerr << what << '\n';
  std::exit(1);
}

// Measures the engine against a peer at the same work.
class Comparison {
 public:
  // `--quick` among the program's arguments takes a tenth of the time.
  Comparison(int argc, char** argv) {
    const std::vector<std::string_view> words(argv + 1, argv + argc);
    if (std::ranges::count(words, "--quick")) secondsPerCase_ /= 10;
  }

  // Prints the name, how many millions of `amount` both do in a second, and the ratio, separated by tabs.
  // Runs of both alternate, so that whatever else the machine does slows both, and the medians count.
  template <class Engine, class Peer>
  void Run(const char* name, double amount, Engine engine, Peer peer) const {
    std::vector<double> ours, theirs;
    const auto end = Clock::now() + std::chrono::duration<double>(secondsPerCase_);
    engine();
    peer();
    do {
      ours.push_back(SecondsOf(engine));
      theirs.push_back(SecondsOf(peer));
    } while (Clock::now() < end || ours.size() < 3);
    const double engineSpeed = amount / 1e6 / Median(ours), peerSpeed = amount / 1e6 / Median(theirs);
    std::printf("%s\t%.4g\t%.4g\t%.2f\n", name, engineSpeed, peerSpeed, engineSpeed / peerSpeed);
    std::fflush(stdout);
  }

 private:
  using Clock = std::chrono::steady_clock;

  template <class Work>
  static double SecondsOf(Work& work) {
    // The system needs some milliseconds to spread threads over the cores.
    constexpr std::chrono::milliseconds kShortest(50);
    const auto start = Clock::now();
    int runs = 0;
    do {
      work();
      ++runs;
    } while (Clock::now() - start < kShortest);
    return std::chrono::duration<double>(Clock::now() - start).count() / runs;
  }

  static double Median(std::vector<double> values) {
    const auto middle = values.begin() + values.size() / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
  }

  double secondsPerCase_ = 4;
};
