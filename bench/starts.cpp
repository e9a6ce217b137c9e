// Programs that convert one photograph and end, as scripts start them for each page: the first one, and the
// next, which finds the tables of the first.
//
// Prints a line for each job: the kind of its strategy and its press, then for both programs the milliseconds
// by the clock and those of processors, separated by tabs. Of the next one it is the quickest of ten starts.

#include <algorithm>

#include "one_page.h"

int main(int argc, char** argv) {
  if (OnePage::IsStarted(argc, argv)) return OnePage::Run(argv);
  constexpr const char* kSixInks = "Six inks";
  const SampleCopy sample;
  const OnePage page = [&] {
    const Separations separations(sample.root);
    SavePress(separations.library, kSixInks, SixInks(), Press("cmykog"));
    return OnePage(separations);
  }();
  using enum TQor::ColTransfType;
  const OnePage::Job jobs[]{
      {Classic, "Sample press", 0},     {Classic, kSixInks, 280},   {Classic, "CMYKOGV_ClassicColors", 280},
      {Classic, "Seven inks.icc", 200}, {Proof, "Sample press", 0}, {Proof, "CMYKOGV_ClassicColors", 280}};
  for (const OnePage::Job& job : jobs) {
    const auto first = page.Start(job);
    const std::string before = page.ReadPrinted();
    auto next = page.Start(job);
    for (int again = 1; again < 10; ++again)
      next = std::min(next, page.Start(job), [](auto& a, auto& b) { return a.clock < b.clock; });
    Require(page.ReadPrinted() == before, "Both print something else.");
    std::printf("%s, %s, most ink %d\t%.0f\t%.0f\t%.0f\t%.0f\n", job.kind == Proof ? "Proof" : "Classic",
                job.press.c_str(), job.mostInk, first.clock, first.processors, next.clock, next.processors);
    std::fflush(stdout);
  }
}
