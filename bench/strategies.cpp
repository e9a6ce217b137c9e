// Jobs of a colour strategy, against the device link for their process inks alone, and how soon they begin.
// Tables of samples, against the process that tells their colours.
//
// Prints a line for each case: its name, millions of pixels a second of both, their ratio. Then one for each
// job that begins without any stored link: its name, the milliseconds that it takes with processes nobody has
// used before, and with those of another job.

#include <array>
#include <random>
#include <string>
#include <utility>

#include "measure.h"
#include "platform/colour/tcgats.h"
#include "refinement/tprocrefinement.h"
#include "separations.h"
#include "strategy/tcoltransf.h"
#include "support/measuring.h"
#include "tqor/process.h"
#include "tqor/strategy_jobs.h"

namespace {

// ---- refinements of the press ----

constexpr const char *kAllColours = "All colours", *kFewColours = "50 colours";

// Stores one of a whole chart, and one of some colours.
struct Refinements : Separations {
  using Separations::Separations;

  // Stores the two refinements that Bench::Measure later asks for by name. The chart is a regular
  // grid, 6 x 6 x 6 steps of 51 at four levels of black, 864 colours in all; the other has 50
  // colours drawn with a fixed seed, the same ones in each run.
  void Store() {
    std::vector<std::array<int, 4>> chart, few(50);
    // Takes i apart as a number of three digits in base 6. With i = 100 they are 4, 4 and 2, so
    // the colour is 204, 204, 102 and the black of this pass.
    for (const int black : {0, 85, 170, 255})
      for (int i = 0; i < 216; ++i) chart.push_back({i % 6 * 51, i / 6 % 6 * 51, i / 36 * 51, black});
    std::mt19937 random(2);  // colours that hardly a pixel of the photograph has
    for (auto& colour : few)
      for (int& ink : colour) ink = static_cast<int>(random() % 256);
    Store(kAllColours, chart, true);
    Store(kFewColours, few, false);
  }

 private:
  // Plays the whole correction of a press: in each round every colour goes in with what print
  // measures for it, and Iterate then closes the round. The result is saved only after the last
  // round. Each call that returns something other than 0 stops the benchmark.
  void Store(const char* name, const std::vector<std::array<int, 4>>& colours, bool isGlobal) {
    constexpr int kRounds = 3;
    MeasuredPrint print(Press("cmyk", {.gain = 0.18, .paper = 0.93, .density = 0.62}), Scatter::none);
    TProcRefinement refinement(library, {.inks = 4, .isGlobal = isGlobal});
    Require(refinement.InitForProfile(kDestination, false, "", "") == 0, "The press cannot be refined.");
    for (int round = 0; round < kRounds; ++round) {
      for (const auto& colour : colours) {
        // Device values run against the amount of ink: 1 is bare paper and 0 full ink. An ink of
        // 51 thus becomes 1 - 51 / 255 = 0.8.
        std::vector<double> device;
        for (const int ink : colour) device.push_back(1 - ink / 255.0);
        refinement.Generate(device, print.Measure(device));
      }
      // Comes after the loop over the colours, so a round ends with all of them handed in. The
      // next round starts again from the first colour.
      Require(refinement.Iterate(0) == 0, "A round cannot end.");
    }
    Require(refinement.Save(name) == 0, "The refinement cannot be stored.");
  }
};

// ---- photographs ----

struct Bench : Separations {
  using Separations::Separations;

  // Runs one photograph through Classic strategies with more and more to do, each time against the
  // same link. The cases build on each other: inks only grows, and the planes are exchanged before
  // the last case, so their order cannot be changed freely.
  void Measure(const Comparison& comparison, const std::string& threads) {
    Planes planes = MakePhotographWithSpots(), printed = MakePlanes(4, planes[0].size());
    // Holds pointers into planes, so it has to be fetched again once planes gets other members.
    // The lambda compare refers to in and inks themselves and sees their state at each call.
    auto in = GetStarts<const std::uint8_t>(planes);
    const auto out = GetStarts<std::uint8_t>(printed);
    const auto count = static_cast<int>(planes[0].size());
    const auto link = MakeLink(kSource, kDestination);

    std::vector<InkHandle> inks;
    for (const char* name : {"Cyan", "Magenta", "Yellow", "Black"}) inks.push_back(GetInk("process", name));
    // Times one prepared strategy against the link. InitConvert stays outside the timed part, so
    // the figures hold conversion alone.
    const auto compare = [&](const std::string& name, const std::shared_ptr<TColTransf>& strategy,
                             const char* refinement = "") {
      // A return of 0 is not enough here: a text left in GetError also ends the run, so a case
      // that began with a complaint is not measured as if it were in order.
      Require(strategy->InitConvert({.inks = inks, .refinement = refinement}) == 0 &&
                  strategy->GetError().text.empty(),
              strategy->GetError().text);
      comparison.Run((name + ", " + threads).c_str(), count,
                     [&] {
                       Require(TQor_ColTransfConvert(strategy, in.data(), out.data(), count, 1, 1) == 0,
                               "The photograph cannot be converted.");
                     },
                     [&] { TQor_ProcLinkConvert(link, in.data(), 1, out.data(), 1, count); });
      // Ends this job before the next case begins one; the object strategy serves five cases, with
      // different refinements and inks.
      strategy->EndConvert();
    };
    const auto make = [&] {
      return TColTransf::New(library, TQor::ColTransfType::Classic,
                             {.product = "dorvu", .source = kSource, .destination = kDestination});
    };

    // Three separate objects, because the dot gain and the matching of solids are set on the
    // strategy itself. On a shared one they would carry over into the cases that follow.
    const auto strategy = make(), withDotGain = make(), withOpaqueInks = make();
    compare("four inks", strategy);
    compare("with a refinement of all colours", strategy, kAllColours);
    compare("with a refinement of 50 colours", strategy, kFewColours);
    withDotGain->SetDefaultDGC("gain15");
    compare("with dot gain", withDotGain);
    for (const char* name : {"Orange", "Green"}) inks.push_back(GetInk("ClassicColors", name));
    compare("with two spot inks", strategy);
    withOpaqueInks->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
    compare("with two opaque inks", withOpaqueInks);
    for (const char* name : {"Red", "Blue"}) inks.push_back(GetInk("ClassicColors", name));
    // Drops the spot planes of the photograph and keeps the process ones. Four new spot planes
    // follow, which makes eight, as many as inks has by now.
    planes.resize(4);
    AddSpotsSideBySide(planes);
    in = GetStarts<const std::uint8_t>(planes);
    compare("with four spot inks side by side", strategy);
  }

  // Four of them, each over a quarter of the width.
  static void AddSpotsSideBySide(Planes& planes) {
    // The number of planes is read before they grow, as it is the index of the first new one.
    // kWidth has to be a multiple of 4: a width of 1002 would give quarters of 250, and column
    // 1000 would fall into a fifth plane.
    const std::size_t count = planes[0].size(), process = planes.size(), quarter = kWidth / 4;
    planes.resize(process + 4, std::vector<std::uint8_t>(count));
    // New planes start at 0 and each pixel sets just one of them, so no two of these spots meet.
    // The levels run from 100 to 199.
    for (std::size_t i = 0; i < count; ++i)
      planes[process + i % kWidth / quarter][i] = static_cast<std::uint8_t>(100 + i % 100);
  }

  // Four spot inks with all others, and none, against the link for process inks alone.
  void MeasureProofs(const Comparison& comparison, const std::string& threads) {
    // The order matters: process inks come first, so that the first four or all eight of them fit
    // the planes of each image below.
    std::vector<InkHandle> inks;
    for (const char* name : {"Cyan", "Magenta", "Yellow", "Black"}) inks.push_back(GetInk("process", name));
    for (const char* name : {"Orange", "Green", "Red", "Blue"}) inks.push_back(GetInk("ClassicColors", name));
    const auto proof = TColTransf::New(library, TQor::ColTransfType::Proof,
                                       {.product = "dorvu", .source = kSource, .destination = kDestination});
    const auto link = MakeLink(kSource, kDestination);

    Planes photograph = MakePhotographWithSpots();
    // The photograph gets its two spot planes once more, in reverse order, to have eight. The
    // braced list copies both before the insertion, so a reallocation of photograph cannot spoil
    // them.
    photograph.insert(photograph.end(), {photograph[5], photograph[4]});
    const std::size_t count = photograph[0].size();
    Planes noise = MakeNoise(8, count), printed = MakePlanes(4, count);
    const auto out = GetStarts<std::uint8_t>(printed);
    Planes plain = photograph;
    plain.resize(4);
    // The pairs refer to the images and do not copy them. One strategy takes all three in turn and
    // is prepared anew for each.
    for (auto& [name, image] : {std::pair<const char*, Planes&>("proof of four inks, ", plain),
                                {"proof of four spot inks, ", photograph},
                                {"proof of noise over eight inks, ", noise}}) {
      // As many inks as the image has planes, 4 for plain and 8 for the others.
      const std::vector<InkHandle> ofImage(inks.begin(), inks.begin() + std::ssize(image));
      Require(proof->InitConvert({.inks = ofImage}) == 0, proof->GetError().text);
      const auto in = GetStarts<const std::uint8_t>(image);
      const auto pixels = static_cast<int>(count);
      comparison.Run((name + threads).c_str(), static_cast<double>(count),
                     [&] {
                       Require(TQor_ColTransfConvert(proof, in.data(), out.data(), pixels, 1, 1) == 0,
                               "The image cannot be converted.");
                     },
                     [&] { TQor_ProcLinkConvert(link, in.data(), 1, out.data(), 1, pixels); });
    }
  }
};

// ---- how soon jobs begin ----

using Type = TQor::ColTransfType;

// One job to be timed from its start. The field spots says how many inks follow the four process
// ones; Begin has two to offer, so it must be from 0 to 2.
struct Beginning {
  const char* name;
  Type type;
  const char *source, *destination;
  int spots;
};

// Milliseconds until the first pixels are there.
double Begin(const std::shared_ptr<TLibrary>& library, const Beginning& job) {
  // Process inks stand first, so that any job takes a prefix of this list: 4 + 2 = 6 entries with
  // both spots, and more would run past its end.
  constexpr std::pair<const char*, const char*> kInks[] = {
      {"process", "Cyan"},  {"process", "Magenta"},      {"process", "Yellow"},
      {"process", "Black"}, {"ClassicColors", "Orange"}, {"ClassicColors", "Green"}};
  constexpr int kPixels = 1000;
  // The clock starts before the strategy exists, so its making, the search for inks, InitConvert
  // and the first conversion all count.
  const auto start = std::chrono::steady_clock::now();
  const auto strategy = TColTransf::New(
      library, job.type, {.product = "dorvu", .source = job.source, .destination = job.destination});
  std::vector<InkHandle> inks;
  for (const auto& [book, ink] : std::span(kInks).first(4 + job.spots))
    inks.push_back(library->GetInkDatabase()->NewInkByName(book, ink));
  Require(strategy->InitConvert({.inks = inks}) == 0, strategy->GetError().text);
  auto planes = Separations::MakePlanes(static_cast<int>(inks.size()), kPixels);
  // The destination can have other than four inks, so the strategy says how many planes to make.
  auto printed = Separations::MakePlanes(strategy->GetNumberOfInksInDstProc(), kPixels);
  // The lists of pointers are temporaries, which live until the end of this whole expression and
  // therefore through the call.
  Require(TQor_ColTransfConvert(strategy, Separations::GetStarts<const std::uint8_t>(planes).data(),
                                Separations::GetStarts<std::uint8_t>(printed).data(), kPixels, 1, 1) == 0,
          "The first pixels cannot be converted.");
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  return time.count();
}

// Starts each job five times and prints the shortest time of either kind, the one least disturbed
// by other work. The two minima are taken separately and can stem from different runs.
void MeasureBeginnings() {
  constexpr int kRuns = 5;
  constexpr const char *kCoated = Separations::kSource, *kUncoated = Separations::kDestination;
  constexpr const char* kSevenInks = "Seven inks.icc";
  for (const Beginning& job : {Beginning{"Classic", Type::Classic, kCoated, kUncoated, 0},
                               {"Classic, two spot inks", Type::Classic, kCoated, kUncoated, 2},
                               {"Classic, to seven inks", Type::Classic, kCoated, kSevenInks, 2},
                               {"Orlend", Type::Orlend, kCoated, kUncoated, 2},
                               {"Digital", Type::Digital, kCoated, kUncoated, 2},
                               {"Digital, to seven inks", Type::Digital, kCoated, kSevenInks, 2},
                               {"Proof", Type::Proof, kCoated, kUncoated, 0},
                               {"Proof, two spot inks", Type::Proof, kCoated, kUncoated, 2},
                               {"Proof, to seven inks", Type::Proof, kCoated, kSevenInks, 2}}) {
    std::vector<double> fromNew, again;
    for (int run = 0; run < kRuns; ++run) {
      // A handle of its own for each run: the first Begin meets a newly opened library, the second
      // the same one after a job has used it. Opening it once outside the loop would leave only
      // one true first start.
      const auto handle = TQor_Init(SampleLibrary().string(), "", nullptr, false, true);
      fromNew.push_back(Begin(handle->Get(), job));
      again.push_back(Begin(handle->Get(), job));
    }
    std::printf("%s begins\t%.0f\t%.0f\n", job.name, std::ranges::min(fromNew), std::ranges::min(again));
    std::fflush(stdout);
  }
}

// ---- tables ----

// The colours of a table's samples, against the same asked of the process.
void MeasureTables(const Comparison& comparison, const fs::path& root) {
  constexpr int kSamples = 100'000, kInks = 4;
  const Separations data(root);
  const auto strategy = TColTransf::New(
      data.library, TQor::ColTransfType::Classic,
      {.product = "dorvu", .source = Separations::kSource, .destination = Separations::kDestination});
  std::mt19937 random(1);
  TCgats::Samples samples{.inks = kInks};
  std::vector<double> device, lab(3 * kSamples);
  // Writes each random amount in both notations, so that both sides work on the same colours. A
  // draw of 51 is an amount of 0.2: 0.8 as a device value, and 20 as a percentage in the table.
  for (int i = 0; i < kSamples * kInks; ++i) {
    const double amount = random() % 256 / 255.0;
    device.push_back(1 - amount);
    samples.device.push_back(100 * amount);
  }
  const auto table = std::make_shared<TCgats>(std::move(samples));
  // Compares a conversion of the whole table with one call for all samples on the named process.
  // The number converts has to fit that process: 0 goes with the destination, 1 with the source.
  const auto measure = [&](const char* name, const char* process, int converts) {
    const auto proc = data.library->GetProcFac()->MakeProc(process);
    const auto convert = [&] {
      std::shared_ptr<TCgats> colours;
      Require(TQor_ColTransfConvertCgats(strategy, table, colours, converts, 0, nullptr, {}, nullptr) == 0,
              "The table cannot be converted.");
    };
    comparison.Run(name, kSamples, convert,
                   [&] { TQor_ProcToLAB(proc, false, device.data(), lab.data(), nullptr, kSamples); });
  };
  measure("table on the destination", Separations::kDestination, 0);
  measure("table on the source", Separations::kSource, 1);
}

}  // namespace

// The refinements must be stored first, as Bench::Measure names them. Each measurement then runs
// twice, held to one core and free, with a new Bench each time so that neither run inherits the
// objects of the other.
int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  const SampleCopy copy;
  RunOnOneCore([&] { Refinements(copy.root).Store(); });
  for (const auto measure : {&Bench::Measure, &Bench::MeasureProofs}) {
    RunOnOneCore([&] { (Bench(copy.root).*measure)(comparison, "one thread"); });
    (Bench(copy.root).*measure)(comparison, "all threads");
  }
  MeasureTables(comparison, copy.root);
  MeasureBeginnings();
}
