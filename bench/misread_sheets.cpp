// What measured sheets do to later jobs when an operator or an instrument has misread them, on presses that
// run otherwise on each day, with any board.
//
//   bench_misread_sheets [SHEETS [NAME [SEED]]]    so many of each kind (20), of what has this in its name
//
// They are numbered from a seed on (1), which tells everything of a sheet.
// Prints a line for what is measured and each way to misread it: how many sheets were refused, and how many
// of the others did harm: colours that are farther off than without the sheet, by more than 0.5 on average or
// by more than 2 in one of them. Then the worst of both, and the numbers of some that do harm. Limits and
// presses are compared with those that the right sheet gives, and spot colours, after four rounds, with their
// builds before. What is refused of these is measured again.

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <tuple>
#include <utility>

#include "inklimit/tinklimit.h"
#include "library/tlibrary.h"
#include "measure.h"
#include "measured/press_of_charts.h"
#include "platform/colour/tcgats.h"
#include "platform/parallel/parallel_for.h"
#include "random_presses.h"
#include "refinement/tprocrefinement.h"
#include "refinement/tspotcolorrefinement.h"
#include "support/charts.h"
#include "support/measuring.h"
#include "support/sample_library.h"

namespace {

using Labs = std::vector<LabColour>;
using Device = std::vector<double>;
using Differences = std::vector<double>;

// This limits just the seeds printed at the end of a line; the count of harmful sheets goes on
// past it.
constexpr int kMostNamed = 10;

// Charts are in percent of ink, while device values run the other way, from 1 for bare board to 0
// for a solid: 25 percent becomes 0.75.
Device DeviceOf(std::span<const double> percents) {
  Device device;
  for (const double percent : percents) device.push_back(1 - percent / 100);
  return device;
}

// White, brown, blue and grey ones, from a lightness of 97 down to 45. Each has a process.
struct Board {
  const char* process;
  double paper, brown;
};
constexpr Board kBoards[]{{"White", 1.04, 0}, {"Cream", 0.9, 0.6},  {"Blue", 0.6, -0.6},
                          {"Grey", 0.45, 0},  {"Kraft", 0.35, 0.7}, {"Dark", 0.17, 0.2}};

const Board& RollBoard(Dice& dice) { return kBoards[dice.Below(std::size(kBoards))]; }

// The process of a board has a gain of 0.14 and the listed paper. The press rolled here strays
// from both, so its jobs are off before any sheet is used. Braces evaluate their draws from left
// to right, which keeps the press of a seed the same.
Press RollPress(const Board& board, Dice& dice) {
  return Press("cmyk", {.gain = dice.Between(0.08, 0.2),
                        .paper = board.paper * dice.Between(0.98, 1.02),
                        .brown = board.brown,
                        .density = dice.Between(0.9, 1.1)});
}

void MakeProcesses(TLibrary& library) {
  for (const auto& [name, paper, brown] : kBoards) {
    // Seven amounts of four inks make 7^4 = 2401 patches, measured without the scatter that the
    // sheets below get.
    const TCgats table(Measure(Press("cmyk", {.gain = 0.14, .paper = paper, .brown = brown}),
                               FullGrid(4, {0, 10, 25, 40, 60, 80, 100})));
    // The processes are saved under the names of the boards, by which the measurements ask for
    // them later.
    Require(library.GetProcFac()->MakeProcFromCGATS({.tables = {&table}, .name = name}, nullptr, nullptr) !=
                nullptr,
            "A board has no process.");
  }
}

// Row i of the sheet belongs to patch i. Device values stay in percent here, unlike those that
// DeviceOf gives.
TCgats::Lists ListsOf(const Patches& patches, const Labs& sheet) {
  TCgats::Lists lists{.device = patches, .lab = {}};
  for (const LabColour& lab : sheet) lists.lab.emplace_back(lab.begin(), lab.end());
  return lists;
}

// ---- how sheets are misread ----

struct Misreading {
  const char* name;
  // It changes the sheet in place and must keep its size, since the readings are matched to their
  // patches by position.
  std::function<void(Labs&, Dice&)> misread;
};

// Patches are drawn anew each time, so three misreadings may fall on fewer than three patches.
void MisreadPatches(Labs& sheet, Dice& dice, int count) {
  for (; count > 0; --count) {
    LabColour& lab = sheet[dice.Below(static_cast<int>(sheet.size()))];
    switch (dice.Below(3)) {
      case 0:
        lab = {0, 0, 0};
        break;
      case 1:
        // The other patch may be the same one, which leaves the sheet as it was.
        lab = sheet[dice.Below(static_cast<int>(sheet.size()))];
        break;
      default:
        // Lightness, a and b are shifted independently and without clamping, so a lightness of 5
        // may become -10.
        for (double& value : lab) value += dice.Between(-15, 15);
    }
  }
}

// Sheets have strips of a twelfth of their patches.
std::span<LabColour> RollStrip(Labs& sheet, Dice& dice) {
  // 256 patches give strips of 21, of which there are 12; the last 4 patches belong to none. Below
  // 48 patches the minimum of 4 applies, and a sheet needs at least that many for a strip to
  // exist.
  const std::size_t length = std::max<std::size_t>(sheet.size() / 12, 4);
  return std::span(sheet).subspan(dice.Below(static_cast<int>(sheet.size() / length)) * length, length);
}

// The first entry changes nothing and shows what a measurement yields by itself. The other lines
// are to be read against it.
const std::vector<Misreading> kMisreadings{
    {"right", [](Labs&, Dice&) {}},
    {"one patch", [](Labs& sheet, Dice& dice) { MisreadPatches(sheet, dice, 1); }},
    {"three patches", [](Labs& sheet, Dice& dice) { MisreadPatches(sheet, dice, 3); }},
    {"a patch as next",
     [](Labs& sheet, Dice& dice) {
       // The last patch is left out of the draw because it has no next one. With from = 0 a patch
       // takes the reading of the one after it, with 1 it is the reverse.
       const int patch = dice.Below(static_cast<int>(sheet.size()) - 1);
       const int from = dice.Below(2);
       sheet[patch + from] = sheet[patch + 1 - from];
     }},
    {"a strip backwards", [](Labs& sheet, Dice& dice) { std::ranges::reverse(RollStrip(sheet, dice)); }},
    {"a strip twice",
     [](Labs& sheet, Dice& dice) {
       std::ranges::copy(RollStrip(sheet, dice), RollStrip(sheet, dice).begin());
     }},
    // Each strip of a grid in order may have all of two inks, and the next one only more of a third.
    {"a plane twice",
     [](Labs& sheet, Dice& dice) {
       // A grid of n amounts has n^4 patches, so the root is n^2: 16 strips of 16 for 256 patches.
       // The draw stops at the last strip but one, as the copy goes to the strip after it.
       const auto length = std::lround(std::sqrt(sheet.size()));
       const auto strip = sheet.begin() + dice.Below(static_cast<int>(sheet.size() / length) - 1) * length;
       std::copy_n(strip, length, strip + length);
     }},
    {"strips exchanged",
     [](Labs& sheet, Dice& dice) {
       // Strips start at multiples of their length, so two of them are either apart or the same.
       // In the latter case the sheet stays right.
       std::ranges::swap_ranges(RollStrip(sheet, dice), RollStrip(sheet, dice));
     }},
    {"halves exchanged",
     [](Labs& sheet, Dice&) { std::ranges::rotate(sheet, sheet.begin() + std::ssize(sheet) / 2); }},
    {"turned", [](Labs& sheet, Dice&) { std::ranges::reverse(sheet); }}};

// ---- what is measured ----

// How far later jobs are off: without the sheet and with it, which may be refused.
struct Outcome {
  // Both lists hold the same colours in the same order, because Harm subtracts them one by one.
  Differences without;
  // Empty when the sheet was refused as a whole.
  std::optional<Differences> with;
  bool isMeasuredAgain = false;  // since a part was refused
};
using Misread = std::function<void(Labs&)>;
struct Measurement {
  const char* name;
  // Calls run in several threads at once with one library, but each has its own dice.
  std::function<Outcome(const std::shared_ptr<TLibrary>&, Dice&, const Misread&)> use;
};

Labs Measure(const Press& press, const Patches& patches, Dice& dice) {
  // A sheet takes a single number from the dice, however many patches it has, so the draws after
  // it don't depend on the size of the chart. Scatter acts twice: on the inks before they are
  // printed and on the Lab that is read.
  Scatter scatter(Scatter::usual, static_cast<unsigned>(dice.Below(1 << 30)));
  Labs sheet;
  for (const auto& patch : patches) sheet.push_back(scatter.Read(press.Lab(scatter.Print(DeviceOf(patch)))));
  return sheet;
}

const Patches& GetJob() {
  // Made by the first thread that gets here, while others wait, and shared by them from then on.
  static const Patches job = AnyPatches("cmyk", 300);
  return job;
}

// Of what the press prints through the refinement, if there is one, against what its process says.
Differences Compare(TProc& process, const Press& press, TProcRefinement* refinement) {
  if (refinement) Require(refinement->InitConvert(0, 255) == 0, "The refinement can't convert.");
  Differences differences;
  for (const auto& patch : GetJob()) {
    auto inks = InkBytes(DeviceOf(patch));
    LabColour wanted;
    // The wanted colour has to be asked for before the refinement runs, since that overwrites the
    // inks. It is asked for the rounded bytes, so that rounding doesn't count as a difference.
    Require(process.ToLab(DeviceValues(inks), wanted, {.intent = TQor::RenderingIntent::Absolute}) == 0,
            "The process can't convert.");
    if (refinement) {
      // Input and output are the same four bytes, one plane for each ink, so the inks hold the
      // refined values afterwards.
      const auto planes = PlanesOf(inks.data(), 4);
      const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
      refinement->Convert({.in = in, .inStep = 1, .out = planes, .outStep = 1, .count = 1});
    }
    differences.push_back(Distance(press.Lab(DeviceValues(inks)), wanted));
  }
  return differences;
}

// Jobs without a refinement of the press, and with it, unless it refuses the sheet.
Outcome UseRefinement(const std::shared_ptr<TLibrary>& library, Dice& dice, const Patches& chart,
                      const Misread& misread,
                      const std::function<bool(TProcRefinement&, const Labs& sheet)>& takes) {
  const Board& board = RollBoard(dice);
  const Press press = RollPress(board, dice);
  TProcRefinement refinement(library, {.inks = 4});
  refinement.InitForProfile(board.process, false, "", "");
  const auto process = library->GetProcFac()->MakeProc(board.process);
  // The misreading draws last, after board, press and scatter. One seed therefore meets the same
  // press and the same right sheet under each kind of misreading.
  Labs sheet = Measure(press, chart, dice);
  misread(sheet);
  Outcome outcome{.without = Compare(*process, press, nullptr), .with = {}};
  // The refinement that took the sheet is the one that converts the jobs; if it refuses, there is
  // nothing to compare.
  if (takes(refinement, sheet)) outcome.with = Compare(*process, press, &refinement);
  return outcome;
}

Outcome UseColours(const std::shared_ptr<TLibrary>& library, Dice& dice, const Misread& misread) {
  Patches chart = FullGrid(4, {0, 33, 67, 100});
  // Once shuffled, neighbours and strips hold unrelated colours. The chart is shuffled before it
  // is measured, and the readings are later handed over with the patch at the same position.
  dice.Shuffle(chart);
  return UseRefinement(library, dice, chart, misread, [&](TProcRefinement& refinement, const Labs& sheet) {
    // Generate collects the readings one at a time; Iterate then works with them together, and
    // anything but 0 from it counts as a refusal.
    for (std::size_t i = 0; i < chart.size(); ++i) refinement.Generate(DeviceOf(chart[i]), sheet[i]);
    return refinement.Iterate(0) == 0;
  });
}

// A step of 2 gives 51 patches for each ink, 204 in all. Each ramp starts on bare board, so the
// paper is on the sheet four times. The step must divide 100, or the solids are left out.
Patches MakeRamps(int step) {
  Patches ramps;
  for (int ink = 0; ink < 4; ++ink)
    for (int percent = 0; percent <= 100; percent += step) ramps.emplace_back(4)[ink] = percent;
  return ramps;
}

Outcome UseToneCurves(const std::shared_ptr<TLibrary>& library, Dice& dice, const Misread& misread) {
  const Patches ramps = MakeRamps(2);
  return UseRefinement(library, dice, ramps, misread, [&](TProcRefinement& refinement, const Labs& sheet) {
    return refinement.SetLinearizationCurves(TCgats(ListsOf(ramps, sheet)), {}, false) == 0;
  });
}

// The steps of a host: each chart is printed through what those before have found. With four to seven inks,
// which may lose colour again before their solids, as all together may.
struct LimitedPress {
  explicit LimitedPress(Dice& dice) {
    constexpr std::pair<TQor::InkSet, const char*> kInkSets[]{{TQor::InkSet::CMYK, "cmyk"},
                                                              {TQor::InkSet::CMYKO, "cmyko"},
                                                              {TQor::InkSet::CMYKOG, "cmykog"},
                                                              {TQor::InkSet::CMYKOGV, "cmykogv"}};
    const char* letters;
    // The set and its letters are taken as one pair, so the limits, the press and the job agree on
    // their inks.
    std::tie(inkSet, letters) = kInkSets[dice.Below(std::size(kInkSets))];
    const Board& board = RollBoard(dice);
    press = Press(letters, {.gain = dice.Between(0.08, 0.2),
                            .paper = board.paper * dice.Between(0.98, 1.02),
                            .brown = board.brown,
                            .density = dice.Between(0.9, 1.1),
                            .mostOfInk = {{'c', dice.Between(0.7, 1.1)}, {'k', dice.Between(0.8, 1.2)}},
                            .mostInk = dice.Between(2.8, 4.5)});
    job = AnyPatches(letters, 100);
    // Print makes its noise from this number instead of the dice. That lets the right sheet and
    // the misread one be printed under the same conditions, and it serves as the key for the right
    // results.
    seed = dice.Below(1 << 30);
  }

  // What the job prints then; nothing when a sheet is refused.
  std::optional<Labs> Print(const std::shared_ptr<TLibrary>& library, QorInkLimit::Step misreadStep,
                            const Misread& misread) const {
    using QorInkLimit::Step;
    // Each call starts with fresh limits, so nothing found from a misread sheet carries over to
    // another run.
    const auto limit = TInkLimit::Make(library, inkSet);
    const auto convert = [&](Device patch) {
      // Converts in place, in percent, with the limits found up to now. The patch is a copy, so
      // the caller's values stay.
      limit->ConvertSample(patch.data(), {0, 100}, patch.data(), {0, 100}, -1);
      return patch;
    };
    for (const Step step : {Step::SingleInks, Step::Tones, Step::TotalInk}) {
      // Single inks and tones are measured in any case, total ink just when its own sheet is the
      // misread one. This relies on the steps being ordered: for a misread SingleInks the later of
      // the two is Tones, and TotalInk ends the loop.
      if (step > std::max(misreadStep, Step::Tones)) break;
      const auto chart = limit->GetDevCoord(step, 0, TInkLimit::ChartFor::instrument).at(0);
      Patches patches, printed;
      for (int row = 0; row < chart->GetNrSamples(); ++row) {
        const auto percents = chart->GetCoordinates(row);
        // Two lists are kept: the percents the chart asks for, and what is really printed once the
        // limits so far are applied.
        printed.push_back(convert(patches.emplace_back(percents.begin(), percents.end())));
      }
      // Each step has its own noise, which doesn't depend on what happened before. Differences
      // between two runs thus come from the misreading and what follows from it.
      Dice noise(seed + static_cast<int>(step));
      Labs sheet = Measure(press, printed, noise);
      if (step == misreadStep) misread(sheet);
      // The readings are filed under the percents of the chart, not under the converted ones that
      // were printed.
      const TCgats measured(ListsOf(patches, sheet));
      const int refused = step == Step::SingleInks ? limit->SetStep1fromCgats(measured)
                          : step == Step::Tones ? limit->SetStep2fromCgats(measured, SolidBlack::asMeasured)
                                                : limit->SetStep3fromCgats(measured, 0);
      if (refused != 0) return std::nullopt;
    }
    Labs colours;
    // The job is printed without scatter, so that it shows the limits and not the noise.
    for (const auto& patch : job) colours.push_back(press.Lab(DeviceOf(convert(patch))));
    return colours;
  }

  TQor::InkSet inkSet;
  Press press;
  Patches job;
  int seed;
};

// Against what the right sheet gives.
template <QorInkLimit::Step step>
Outcome UseInkLimits(const std::shared_ptr<TLibrary>& library, Dice& dice, const Misread& misread) {
  const LimitedPress press(dice);
  // A static of a template exists once for each step, so equal seeds of different steps don't mix.
  // The results are kept because each kind of misreading comes back with the same seeds.
  static std::map<int, std::optional<Labs>> rightOnes;
  static std::mutex lock;
  std::unique_lock locked(lock);
  auto right = rightOnes.find(press.seed);
  if (right == rightOnes.end()) {
    // Printing takes long, so the lock is released meanwhile. If two threads made the same entry,
    // emplace would keep the first.
    locked.unlock();
    auto colours = press.Print(library, step, [](Labs&) {});
    locked.lock();
    right = rightOnes.emplace(press.seed, std::move(colours)).first;
  }
  // The reference stays valid without the lock: a map doesn't move its entries when others are
  // added, and these are not changed once they are in.
  const std::optional<Labs>& wanted = right->second;
  locked.unlock();
  const auto found = press.Print(library, step, misread);
  // The right sheet is itself the standard, so its differences are zeros, and the harm is simply
  // the distance from it.
  Outcome outcome{.without = Differences(press.job.size()), .with = {}};
  // A right sheet that is refused counts as a refusal too, as there is nothing to compare with.
  if (!wanted || !found) return outcome;
  outcome.with.emplace();
  for (std::size_t i = 0; i < wanted->size(); ++i)
    outcome.with->push_back(Distance((*wanted)[i], (*found)[i]));
  return outcome;
}

// With grid, the chart keeps the order of FullGrid, in which a strip can be mistaken for the next
// plane; any shuffles it.
enum class Order { any, grid };
template <Order order, int... amounts>
Outcome UsePresses(const std::shared_ptr<TLibrary>& library, Dice& dice, const Misread& misread) {
  Patches chart = FullGrid(4, {double(amounts)...});
  if (order == Order::any) dice.Shuffle(chart);
  const Press press = RollPress(RollBoard(dice), dice);
  // Both tables come from one measurement, so they differ by the misreading alone and not by
  // scatter.
  const Labs right = Measure(press, chart, dice);
  Labs sheet = right;
  misread(sheet);
  const auto compare = [&](const Labs& read) -> std::optional<Differences> {
    // The sheet is written as text and parsed again, as if it came from a file.
    const TCgats table = TCgats::FromText(WriteFile(ListsOf(chart, read), {.inks = "cmyk"}));
    const auto made = MakePressOfCharts(library, {.tables = {&table}, .name = "Made"}, nullptr, nullptr);
    // Here the process is what was made from the sheet, so this tells how well it predicts the
    // press that the sheet came from.
    return made ? std::optional(Compare(*made, press, nullptr)) : std::nullopt;
  };
  // If even the right sheet makes no press, zeros of the same length take its place, and the harm
  // is then the whole difference.
  return {compare(right).value_or(Differences(GetJob().size())), compare(sheet)};
}

Outcome UseSpotColours(const std::shared_ptr<TLibrary>& library, Dice& dice, const Misread& misread) {
  constexpr int kColours = 8, kRounds = 4, kRefused = -4;
  const Board& board = RollBoard(dice);
  const Press press = RollPress(board, dice);
  const auto process = library->GetProcFac()->MakeProc(board.process);
  std::vector<TSpotColorRefinement::SpotColour> colours;
  for (int i = 0; i < kColours; ++i) {
    // The last value is 1, so the builds start without black.
    Device build{dice.Between(0, 1), dice.Between(0, 1), dice.Between(0, 1), 1};
    LabColour lab;
    // The target is what the process says of the build. The press prints it differently, which
    // gives the rounds something to correct.
    process->ToLab(build, lab, {.intent = TQor::RenderingIntent::Absolute});
    colours.push_back({build, lab});
  }
  const auto refinement = TSpotColorRefinement::Make(
      library, {.profile = board.process, .onTargetDeltaE = 0.5, .maxNrPatches = 100}, colours);
  Require(refinement != nullptr, "Spot colours can't be refined.");
  // Unlike elsewhere, this starts as an empty list and not as a refusal: a refused part is
  // measured again, and the rounds go on.
  Outcome outcome{.without = {}, .with = Differences()};
  for (const auto& [build, target] : colours) outcome.without.push_back(Distance(press.Lab(build), target));
  for (int round = 0; round < kRounds; ++round) {
    refinement->GenerateGridCharts();
    const auto info = refinement->GetInfo();
    Patches patches;
    // The patches of all colours follow one another on one sheet, in the order in which they are
    // taken off it below. Device values become percents again, the reverse of DeviceOf.
    for (int colour = 0; colour < kColours; ++colour)
      for (int patch = 0; patch < info->GetNrPatches(colour); ++patch)
        for (auto& percents = patches.emplace_back(); percents.size() < 4;)
          percents.push_back(100 * (1 - info->GetPatch(colour, patch)[percents.size()]));
    const Labs right = Measure(press, patches, dice);
    Labs sheet = right;
    // Later sheets are read rightly, so the result shows whether the rounds recover from a bad
    // start.
    if (round == 0) misread(sheet);
    std::span<const LabColour> next(sheet);
    for (int colour = 0; colour < kColours; ++colour) {
      const std::size_t count = info->GetNrPatches(colour);
      const std::span<const LabColour> read = next.first(count);
      if (count > 0 && refinement->ProcessPoints(colour, read) == kRefused) {
        outcome.isMeasuredAgain = true;
        // Its place in the right sheet is found from its offset in the misread one: with 20 and 15
        // patches before it, a colour starts at 35 in both.
        refinement->ProcessPoints(colour, std::span(right).subspan(read.data() - sheet.data(), count));
      }
      // This must happen for refused and empty colours as well, or the next ones would get
      // readings that aren't theirs.
      next = next.subspan(count);
    }
  }
  const auto info = refinement->GetInfo();
  for (int colour = 0; colour < kColours; ++colour) {
    // A colour without measured values has no build from the rounds, so its first build is judged
    // instead.
    const bool isMeasured = info->GetInputValuesMeasured(colour) != nullptr;
    const auto& [build, target] = colours[colour];
    outcome.with->push_back(Distance(
        press.Lab(isMeasured ? std::span(info->GetCurrentBuild(colour), 4) : std::span(build)), target));
  }
  return outcome;
}

// The numbers of the grids are their patches: four amounts of four inks make 4^4 = 256.
const Measurement kMeasurements[] = {{"colour rounds", UseColours},
                                     {"tone curves", UseToneCurves},
                                     {"limits: inks", UseInkLimits<QorInkLimit::Step::SingleInks>},
                                     {"limits: tones", UseInkLimits<QorInkLimit::Step::Tones>},
                                     {"limits: totals", UseInkLimits<QorInkLimit::Step::TotalInk>},
                                     {"presses", UsePresses<Order::any, 0, 20, 40, 70, 100>},
                                     {"grids: 256", UsePresses<Order::grid, 0, 40, 70, 100>},
                                     {"grids: 625", UsePresses<Order::grid, 0, 20, 40, 70, 100>},
                                     {"grids: 81", UsePresses<Order::grid, 0, 50, 100>},
                                     {"spot colours", UseSpotColours}};

// The list must not be empty, as the sum is divided by its size.
double Mean(const Differences& differences) {
  double sum = 0;
  for (const double difference : differences) sum += difference;
  return sum / static_cast<double>(differences.size());
}

struct Harm {
  bool isRefused = false;
  // For a sheet refused as a whole these stay as they are, so it can't count as harmful or raise
  // the maxima. A line on which each sheet was refused shows them as they are.
  double mean = -INFINITY, most = -INFINITY;

  explicit Harm(const Outcome& outcome) : isRefused(!outcome.with || outcome.isMeasuredAgain) {
    if (!outcome.with) return;
    mean = Mean(*outcome.with) - Mean(outcome.without);
    // This is the greatest loss of a single colour, not the difference of the worst ones. From 1
    // and 3 without the sheet to 2.5 and 3.5 with it, most is 1.5 and mean is 1, which is visible
    // by the mean. A spot colour sheet can be both refused and harmful.
    for (std::size_t i = 0; i < outcome.without.size(); ++i)
      most = std::max(most, (*outcome.with)[i] - outcome.without[i]);
  }
  bool IsVisible() const { return mean > 0.5 || most > 2; }
};

}  // namespace

int main(int argc, char** argv) {
  const int sheets = argc > 1 ? std::stoi(argv[1]) : 20;
  const std::string_view wanted = argc > 2 ? argv[2] : "";
  const int firstSeed = argc > 3 ? std::stoi(argv[3]) : 1;
  // Declared before the library that works in its folder, so it is destroyed after it.
  const SampleCopy copy;
  const auto library = TQor_Init(copy.root.string());
  MakeProcesses(*library->Get());
  std::printf("%-14s %-18s %8s %8s %8s %8s\n", "", "", "refused", "harmful", "mean", "most");
  for (const auto& [measured, use] : kMeasurements) {
    if (std::string_view(measured).find(wanted) == std::string_view::npos) continue;
    for (const auto& [name, misread] : kMisreadings) {
      // Each thread fills just the places of its own numbers, so no lock is needed. They are
      // optional because a Harm can't be made without an outcome.
      std::vector<std::optional<Harm>> harms(sheets);
      const auto measure = [&, &change = misread, &use = use](int first, int end) {
        for (int number = first; number < end; ++number) {
          // The dice depend on the number alone, so the results don't change with the threads or
          // the order in which they run.
          Dice dice(firstSeed + number);
          harms[number].emplace(use(library->Get(), dice, [&](Labs& sheet) { change(sheet, dice); }));
        }
        return 0;
      };
      TQor::ParallelFor(measure, sheets, 1);
      int refused = 0, harmful = 0;
      double mean = -INFINITY, most = -INFINITY;
      std::string numbers;
      for (int number = 0; number < sheets; ++number) {
        const Harm& harm = *harms[number];
        refused += harm.isRefused;
        mean = std::max(mean, harm.mean);
        most = std::max(most, harm.most);
        // What is listed is a seed: given as SEED, with 1 for SHEETS, it repeats that very case.
        if (harm.IsVisible() && ++harmful <= kMostNamed) numbers += ' ' + std::to_string(firstSeed + number);
      }
      std::printf("%-14s %-18s %8d %8d %8.2f %8.2f %s\n", measured, name, refused, harmful, mean, most,
                  numbers.c_str());
      // A line takes long to measure, and output to a pipe or file would otherwise be held back.
      std::fflush(stdout);
    }
  }
}
