// How well colours find their inks.
//
// First a table over random presses of all kinds: which of their own colours they lose, how smooth their
// plates are, and how long it takes. Then the inks of colours all over Lab, through a profile, through a
// process of four measured inks and through one of seven, on all threads against one: a line for each, with
// its name, millions of colours a second on all threads and on one, their ratio.
//
//   --every N  of the random presses each N-th alone, and nothing else
//   --press N  this one alone, with the colours that it prints worst
//   --jumps N  only the jumps of plates, on more ways; each N has others. With --press, which jumps
//   --vignettes N  only images of vignettes on presses with vivid inks; each N has others

#include <cstring>
#include <iostream>
#include <string>

#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "measure.h"
#include "platform/icc/iccprofile.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"
#include "separation_table.h"
#include "support/sample_library.h"

namespace {

template <class Process>
struct OnOneThread : Process {
  using Process::Process;
  bool SupportsParallelConversion() const override { return false; }
};

// As many as asked for, from a grid over Lab.
std::vector<double> LabGrid(int count) {
  constexpr int kPerAxis = 33;
  constexpr double kStepOfL = 100.0 / (kPerAxis - 1), kStepOfAb = 256.0 / (kPerAxis - 1);
  std::vector<double> labs;
  for (int i = 0; i < count; ++i) {
    // Spread over the whole grid.
    const int point = static_cast<int>(static_cast<std::int64_t>(i) * kPerAxis * kPerAxis * kPerAxis / count);
    labs.insert(labs.end(),
                {point / (kPerAxis * kPerAxis) * kStepOfL, point / kPerAxis % kPerAxis * kStepOfAb - 128,
                 point % kPerAxis * kStepOfAb - 128});
  }
  return labs;
}

void Measure(const Comparison& comparison, const std::string& name, int count, TProc& onAll, TProc& onOne) {
  const auto labs = LabGrid(count);
  std::vector<double> device(static_cast<std::size_t>(count) * onAll.GetNrInks()), same(device.size());
  const TProc::FromLabOptions options{.resolution = TQor::Resolution{2}};
  const auto convert = [&](TProc& proc, std::vector<double>& found) {
    if (proc.FromLab(labs, found, {}, options) == 0) return;
    std::cerr << name << " finds no inks.\n";
    std::exit(1);
  };
  comparison.Run(
      name.c_str(), count, [&] { convert(onAll, device); }, [&] { convert(onOne, same); });
  if (device != same) std::cerr << "The threads disagree.\n";
}

void MeasureInks(const Comparison& comparison, const std::string& name, int count,
                 const std::shared_ptr<TLibrary>& library, const std::vector<InkHandle>& inks) {
  const TProcInk::Inks made{.inks = inks, .kInk = 3};
  Measure(comparison, name, count, *std::make_shared<TProcInk>(library, made),
          *std::make_shared<OnOneThread<TProcInk>>(library, made));
}

}  // namespace

int main(int argc, char** argv) {
  constexpr int kColours = 33 * 33 * 33, kColoursOfManyInks = 10'000;
  int every = 0, press = -1, jumps = -1, vignettes = -1;
  for (int i = 1; i + 1 < argc; ++i) {
    const int number = std::atoi(argv[i + 1]);
    if (std::strcmp(argv[i], "--press") == 0) press = number;
    if (std::strcmp(argv[i], "--jumps") == 0) jumps = number;
    if (std::strcmp(argv[i], "--vignettes") == 0) vignettes = number;
    if (std::strcmp(argv[i], "--every") == 0) every = std::max(number, 1);
  }
  if (press >= 0) return jumps < 0 ? ShowPress(press) : ShowJumpsOfPress(press, jumps), 0;
  if (jumps >= 0) return ShowJumps(std::max(every, 1), jumps), 0;
  if (vignettes >= 0) return ShowVignettes(std::max(every, 1), vignettes), 0;
  ShowSeparationTable(std::max(every, 1));
  if (every > 0) return 0;

  const Comparison comparison(argc, argv);
  const SampleCopy sample;
  const auto handle = TQor_Init(sample.root.string());
  const auto library = handle->Get();

  const TICCDeviceProf profile(sample.root / "r/icc/ISOCoated_v2_eci.icc");
  Measure(comparison, "four inks by a profile", kColours,
          *std::make_shared<TProcICCDev>(library, profile.GetProfile()),
          *std::make_shared<OnOneThread<TProcICCDev>>(library, profile.GetProfile()));

  std::vector<InkHandle> inks;
  for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
    inks.push_back(library->GetInkDatabase()->NewInkByName("process", ink));
  MeasureInks(comparison, "four measured inks", kColours, library, inks);
  for (const char* const extra : {"Orange", "Green", "Violet"})
    inks.push_back(library->GetInkDatabase()->NewInkByName("ClassicColors", extra));
  MeasureInks(comparison, "seven measured inks", kColoursOfManyInks, library, inks);
}
