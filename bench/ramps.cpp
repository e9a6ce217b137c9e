// How steadily presses of five to seven inks print ramps under ink limits: greys of a picture, and a page's
// solids over each other, from paper to all of them. For each ready set of black generation and each limit as
// single colours, and for one of these as images, too.
//
// Prints a line for each kind of press: how many steps of ramps there were, and how many of them printed
// lighter again by more than 0.5, and with a plate that jumps by more than 50 of 255; the worst of both; and
// the most bytes by which a spot exceeds its limit.
//
//   --quick    every eleventh press alone, which are of all kinds
//   --press N  this one alone, and each ramp that isn't steady

#include <array>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <numeric>
#include <optional>
#include <string>

#include "devicelink/black/tproc_link_gcr_par_fac.h"
#include "devicelink/tproc_link.h"
#include "devicelink/tproc_link_fac.h"
#include "measure.h"
#include "platform/parallel/parallel_for.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"
#include "random_presses.h"
#include "support/press_profile.h"
#include "support/sample_library.h"

namespace {

constexpr int kPresses = 60, kSteps = 256;
constexpr double kLighter = 0.5;
constexpr int kJump = 50;
constexpr std::array kLimits{200, 240, 280, 300, 320};
constexpr std::array kSets{"GCR light", "GCR medium", "GCR strong"};

enum Kind { calculated, measured, byProfile, kKinds };
constexpr std::array<const char*, kKinds> kKindNames{"calculated", "measured", "by profile"};
// Presses come in groups of six, three calculated, two measured and one by profile: number 10
// leaves 4 and is measured. Every eleventh of the sixty leaves 0, 5, 4, 3, 2 and 1, so --quick
// meets the same mixture.
Kind KindOf(int press) { return press % 6 < 3 ? calculated : press % 6 < 5 ? measured : byProfile; }

std::shared_ptr<TProc> MakePress(const std::shared_ptr<TLibrary>& library, int number) {
  // The seed depends on the number alone, so --press makes the same press that a full run has
  // under that number.
  Dice dice(number + 1);
  if (KindOf(number) == byProfile) {
    std::string others = "rogbv", inks = "cmyk";
    dice.Shuffle(others);
    inks += others.substr(0, 1 + dice.Below(3));
    const Press press(inks, {.gain = dice.Between(0, 0.2), .density = dice.Between(0.8, 1)});
    return std::make_shared<TProcICCDev>(library, ProfileOf(press, inks));
  }
  // Those of up to seven inks.
  int random = KindOf(number) == calculated ? 0 : RandomPress::kCounts[0] + RandomPress::kCounts[1];
  // Counts down the presses of up to seven inks until the wanted one is reached; those with more
  // are passed over without counting. Number 13 is calculated and has 13 / 6 * 3 + 1 = 7 before
  // it; number 10 is measured and has 10 / 6 * 2 + 4 - 3 = 3. The loop has no other end, so there
  // must be enough such presses.
  for (int left = KindOf(number) == calculated ? number / 6 * 3 + number % 6
                                               : number / 6 * 2 + number % 6 - 3;
       ; ++random) {
    const RandomPress press = MakeRandomPress(library, random);
    if (press.proc->GetNrInks() <= 7 && left-- == 0) return press.proc;
  }
}

struct Ramp {
  const char* name;
  std::vector<std::uint8_t> pixels;
};
// noInk and solid are the bytes at the two ends of an ink. RGB runs the other way from CMYK: 255
// is paper in one and solid in the other.
struct Source {
  const char* process;
  int inks, noInk, solid;
  std::vector<Ramp> ramps;
};

std::vector<Source> MakeSources() {
  std::vector<Source> sources{{"srgb.icc", 3, 255, 0, {{"grey", {}}}},
                              {"ISOCoated_v2_eci.icc", 4, 0, 255, {}}};
  constexpr std::pair<const char*, std::array<int, 4>> kSolids[] = {{"MY", {0, 1, 1, 0}},
                                                                    {"CY", {1, 0, 1, 0}},
                                                                    {"CM", {1, 1, 0, 0}},
                                                                    {"CMY", {1, 1, 1, 0}},
                                                                    {"CMYK", {1, 1, 1, 1}}};
  for (const auto& [name, solids] : kSolids) sources[1].ramps.push_back({name, {}});
  for (int step = 0; step < kSteps; ++step) {
    const auto level = static_cast<std::uint8_t>(step);
    sources[0].ramps[0].pixels.insert(sources[0].ramps[0].pixels.end(), 3, 255 - level);
    // Ramps are matched with kSolids by their index. At step 128, MY gets the pixel 0 128 128 0.
    for (std::size_t ramp = 0; ramp < std::size(kSolids); ++ramp)
      for (const int isSolid : kSolids[ramp].second)
        sources[1].ramps[ramp].pixels.push_back(isSolid ? level : 0);
  }
  return sources;
}

struct Result {
  int steps = 0, lighter = 0, jumps = 0, tooMuch = 0;
  double mostLighter = 0;
  int mostJump = 0;

  // Counts are added up, while of the worst values the greater one stays. Everything starts from
  // zero, so adding an empty result changes nothing.
  void Add(const Result& other) {
    steps += other.steps;
    lighter += other.lighter;
    jumps += other.jumps;
    tooMuch = std::max(tooMuch, other.tooMuch);
    mostLighter = std::max(mostLighter, other.mostLighter);
    mostJump = std::max(mostJump, other.mostJump);
  }
};

Result Judge(TProc& press, std::span<const std::uint8_t> printed, int limit) {
  const int inks = press.GetNrInks();
  std::vector<double> device(printed.size()), labs(3 * kSteps);
  press.BytesToDevice(printed, 0, 255, device);
  Require(press.ToLab(device, labs, {.intent = TQor::RenderingIntent::Relative}) == 0,
          "A press prints no colours.");
  Result result{.steps = kSteps - 1};
  // Each step is compared with the darkest one before it, not with its neighbour, so that slow
  // changes add up: lightnesses of 50, 50.3 and 50.6 make the third step lighter by 0.6, though no
  // single rise passes 0.5.
  double darkest = labs[0];
  for (int step = 0; step < kSteps; ++step) {
    const auto now = printed.subspan(step * inks, inks);
    // A limit of 280 % allows 280 * 255 / 100 = 714 bytes in a spot, so a sum of 716 is 2 too
    // much. Less ink than allowed gives a negative number, and the result stays at 0. This is done
    // before the first pixel is skipped, as that one has a limit, too, but no step before it.
    result.tooMuch = std::max(result.tooMuch, std::reduce(now.begin(), now.end(), 0) - limit * 255 / 100);
    if (step == 0) continue;
    const double lighter = labs[3 * step] - darkest;
    darkest = std::min(darkest, labs[3 * step]);
    result.mostLighter = std::max(result.mostLighter, lighter);
    result.lighter += lighter > kLighter;
    int jump = 0;
    // The plate that moves most counts for the step, whether it rises or falls. The bytes become
    // int before they are subtracted, so the difference may be negative.
    for (int ink = 0; ink < inks; ++ink)
      jump = std::max(jump, std::abs(now[ink] - printed[(step - 1) * inks + ink]));
    result.mostJump = std::max(result.mostJump, jump);
    result.jumps += jump > kJump;
  }
  return result;
}

std::vector<std::uint8_t> PrintSingles(TProcLink& link, const Source& source, const Ramp& ramp) {
  const auto pipeline = link.GetPipeline();
  Require(pipeline != nullptr, "A press prints no colours.");
  TProc &press = *link.GetProcLinkPar().destination, &from = *link.GetProcLinkPar().source;
  const int inks = press.GetNrInks();
  std::vector<std::uint8_t> printed(kSteps * inks);
  // Each range of steps makes its own sample and buffers, so that ranges running at once don't
  // share them, and it writes to its own pixels of printed. Anything but 0 reports a failure,
  // which is checked after ParallelFor.
  const auto print = [&](int first, int end) {
    const LinkSample sample = pipeline->MakeSample();
    std::vector<double> colour(source.inks), device(inks);
    for (int step = first; step < end; ++step) {
      from.BytesToDevice(std::span(ramp.pixels).subspan(step * source.inks, source.inks), source.noInk,
                         source.solid, colour);
      if (sample(colour, device, nullptr) != 0) return -1;
      press.DeviceToBytes(device, 0, 255, std::span(printed).subspan(step * inks, inks));
    }
    return 0;
  };
  Require(TQor::ParallelFor(print, kSteps, 1) == 0, "A press finds no inks.");
  return printed;
}

// Takes the same arguments as PrintSingles, so that the examination can use either, but converts
// the ramp in one call as a row of kSteps pixels.
std::vector<std::uint8_t> PrintImage(TProcLink& link, const Source& source, const Ramp& ramp) {
  const int inks = link.GetProcLinkPar().destination->GetNrInks();
  std::vector<std::uint8_t> printed(kSteps * inks);
  Require(link.ConvertAligned(ramp.pixels.data(), source.inks, printed.data(), inks, kSteps) == 0,
          "An image cannot be printed.");
  return printed;
}

class Examination {
 public:
  // MakePress gets the member library_, since the parameter has been moved from by then. This
  // needs library_ to stay declared before press_.
  Examination(std::shared_ptr<TLibrary> library, int number, bool tells)
      : library_(std::move(library)), press_(MakePress(library_, number)), number_(number), tells_(tells) {}

  struct Results {
    Result singles, images;
  };
  // Single colours meet all 3 sets, 5 limits and 6 ramps, which makes 90 ramps of 255 steps for
  // each press.
  Results Run() const {
    Results results;
    for (std::size_t set = 0; set < kSets.size(); ++set)
      for (std::size_t limit = 0; limit < kLimits.size(); ++limit)
        for (const Source& source : sources_) {
          const auto link = MakeLink(source, kSets[set], kLimits[limit]);
          const auto judge = [&](const auto& print, const char* road, Result& all) {
            for (const Ramp& ramp : source.ramps) {
              const auto printed = print(*link, source, ramp);
              const Result result = Judge(*press_, printed, kLimits[limit]);
              if (tells_)
                Tell(result, {kSets[set], std::to_string(kLimits[limit]), road, ramp.name}, printed);
              all.Add(result);
            }
          };
          judge(PrintSingles, "single", results.singles);
          // Images are printed for one pair of set and limit, which changes with the press: number
          // 7 takes GCR medium and 280 %. Fifteen presses in a row meet all fifteen pairs.
          if (set == number_ % kSets.size() && limit == number_ / 3 % kLimits.size())
            judge(PrintImage, "image", results.images);
        }
    return results;
  }

 private:
  std::shared_ptr<TProcLink> MakeLink(const Source& source, const char* set, int limit) const {
    const TQor::ProcLinkPar request{.inNoInk = source.noInk,
                                    .inSolid = source.solid,
                                    .useB2A = false,
                                    .gcr = library_->GetGCRParFac()->Find(set),
                                    .maxCoverage = limit};
    Require(request.gcr != nullptr, "The library lacks a set of black generation.");
    // The destination is press_ itself, so that Judge reads the printed bytes with the press that
    // they were made for.
    auto link = library_->GetProcLinkFac()->MakeProcLink(
        "dorvu", library_->GetProcFac()->MakeProc(source.process), press_, request);
    Require(link != nullptr, "A link cannot be made.");
    return link;
  }

  void Tell(const Result& result, const std::vector<std::string>& names,
            std::span<const std::uint8_t> printed) const {
    if (result.lighter == 0 && result.jumps == 0 && result.tooMuch <= 0) return;
    for (const std::string& name : names) std::printf("%s ", name.c_str());
    std::printf(": lighter by %.1f, jumps by %d, %d bytes too much\n", result.mostLighter, result.mostJump,
                result.tooMuch);
    const int inks = press_->GetNrInks();
    for (int step = 1; step < kSteps; ++step) {
      // This window holds two pixels: now[ink] belongs to the step before, and now[inks + ink] to
      // this one.
      const auto now = printed.subspan((step - 1) * inks, 2 * inks);
      int jump = 0;
      for (int ink = 0; ink < inks; ++ink) jump = std::max(jump, std::abs(now[ink] - now[inks + ink]));
      // A ramp that merely gets lighter or exceeds its limit has its summary alone, without
      // plates.
      if (jump <= kJump) continue;
      std::printf("  %3d:", step);
      for (int ink = 0; ink < 2 * inks; ++ink) std::printf("%s%4d", ink == inks ? "  ->" : "", now[ink]);
      std::printf("\n");
    }
  }

  const std::shared_ptr<TLibrary> library_;
  const std::shared_ptr<TProc> press_;
  const int number_;
  const bool tells_;
  const std::vector<Source> sources_ = MakeSources();
};

void Show(const std::string& name, const Result& result) {
  // The widths must match those of the headings in main.
  std::printf("%-24s%9d%9d%9.1f%9d%9d%9d\n", name.c_str(), result.steps, result.lighter, result.mostLighter,
              result.jumps, result.mostJump, std::max(result.tooMuch, 0));
}

}  // namespace

int main(int argc, char** argv) {
  int every = 1, only = -1;
  for (int i = 1; i < argc; ++i) {
    if (std::strcmp(argv[i], "--quick") == 0) every = 11;
    if (std::strcmp(argv[i], "--press") == 0 && i + 1 < argc) only = std::atoi(argv[i + 1]);
  }
  std::array<Examination::Results, kKinds> results;
  for (int number = 0; number < kPresses; ++number) {
    // A press that is asked for wins over --quick. A number of 60 or more matches none and leaves
    // just the headings.
    if (only >= 0 ? number != only : number % every != 0) continue;
    // Each press gets a library that is opened anew. The handle has to outlive the examination,
    // which works with the library inside it; the results are plain numbers and may stay.
    const auto handle = TQor_Init(SampleLibrary().string());
    const auto found = Examination(handle->Get(), number, only >= 0).Run();
    results[KindOf(number)].singles.Add(found.singles);
    results[KindOf(number)].images.Add(found.images);
  }
  std::printf("%-24s%9s%9s%9s%9s%9s%9s\n", "", "steps", "lighter", "by", "jumps", "by", "too much");
  for (int kind = 0; kind < kKinds; ++kind) {
    // With --press, the other two kinds have no results and are left out.
    if (results[kind].singles.steps == 0) continue;
    Show(kKindNames[kind], results[kind].singles);
    Show(std::string(kKindNames[kind]) + ", images", results[kind].images);
  }
}
