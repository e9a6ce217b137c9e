// How near presses that are made of measured charts come to colours that their charts lack.
//
// Prints a line for each case: its name; the mean difference, the one that 95 % stay below, and the largest;
// the same three as they should be at most; and the seconds that the import took. Differences are by CIE 2000
// for presses of four inks, and by CIE 1976 for those of more.

#include <lcms2.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <functional>
#include <iostream>
#include <limits>
#include <optional>
#include <random>
#include <string>

#include "measure.h"
#include "platform/files/files.h"
#include "support/charts.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"
#include "tqor/ink.h"
#include "tqor/measured.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

namespace {

using Lists = TCgats::Lists;
using Labs = std::vector<std::vector<double>>;
using Random = std::mt19937;

// Carries what was found as well as what is aimed at. The aims are printed beside the findings,
// and nothing here compares the two.
struct Differences {
  double mean, most95, most;
};
constexpr double kAny = std::numeric_limits<double>::infinity();

struct Case {
  std::string name;
  std::string inks;  // their letters, as in Press
  // The press is made of chart alone, and keptOut is what it has to predict. Both give inks in
  // percent, from 0 for none to 100 for solid.
  Lists chart, keptOut;
  Differences aim;
};

// ---- charts ----

// A printing condition as a profile describes it.
Lists PrintByProfile(const char* path, const Patches& patches) {
  const auto profile = cmsOpenProfileFromFile(path, "r"), lab = cmsCreateLab4Profile(nullptr);
  // TYPE_CMYK_DBL takes inks in percent, as the patches have them. The absolute intent keeps the
  // colour of the paper in the result, and without optimization lcms2 calculates through the
  // profile itself instead of a precalculated table.
  const auto transform = cmsCreateTransform(profile, TYPE_CMYK_DBL, lab, TYPE_Lab_DBL,
                                            INTENT_ABSOLUTE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE);
  Require(transform, "The profile cannot be used.");
  Lists lists{.device = patches};
  for (const auto& patch : patches) {
    lists.lab.emplace_back(3);
    cmsDoTransform(transform, patch.data(), lists.lab.back().data(), 1);
  }
  cmsDeleteTransform(transform);
  cmsCloseProfile(lab);
  cmsCloseProfile(profile);
  return lists;
}

// What presses, instruments and people do: tones vary, each value is a little off, and one patch in a hundred
// has the colour of another one.
Lists Disturb(Lists chart, std::string_view inks) {
  Random random(3);
  std::uniform_int_distribution<std::size_t> any(0, chart.lab.size() - 1);
  // A chart of 900 patches gets up to 9 wrong colours, and one of fewer than 100 gets none. It may
  // be fewer than 9, since a patch can be drawn twice or get its own colour.
  for (std::size_t i = 0; i < chart.lab.size() / 100; ++i) {
    const std::size_t patch = any(random);
    chart.lab[patch] = chart.lab[any(random)];
  }
  const Press press(inks, {.gain = 0.12});
  // Both measurements are of one press and the same patches, so they differ by the scatter alone.
  // Just this difference is added below, so the chart itself may come from a print or a profile
  // that is unlike this press.
  const Labs even = Measure(press, chart.device).lab,
             uneven = Measure(press, chart.device, {.scatter = Scatter::usual}).lab;
  for (std::size_t i = 0; i < chart.lab.size(); ++i)
    for (int k = 0; k < 3; ++k) chart.lab[i][k] += uneven[i][k] - even[i][k];
  return chart;
}

// ---- judging ----

class Judge {
 public:
  // Nothing when the chart makes no press.
  std::optional<Differences> operator()(const Case& made) const {
    const std::string file = (folder_.Path() / "chart.txt").string();
    // The chart takes the way of a real one, through a file. Each case overwrites the file of the
    // one before.
    SaveFile(file, WriteFile(made.chart, {.inks = made.inks}));
    std::string error;
    const auto table = TQor_CGATSOpen(file.c_str(), &error);
    Require(table != nullptr, error);
    // The clock starts after the file has been read, so that the seconds are those of the import
    // alone.
    const auto start = std::chrono::steady_clock::now();
    const auto press = TQor_ProcNewImportCGATS(library_, table, false, "Press of a chart", true, nullptr,
                                               &error, {}, TQor::InkSet::Unknown);
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
    if (!press) {
      std::cout << made.name << ": " << error << std::endl;
      return std::nullopt;
    }
    // Exactly four letters choose CIE 2000; three inks are compared by CIE 1976, just like five or
    // more.
    const Differences found = Compare(press, made.keptOut, made.inks.size() == 4);
    const auto& [mean, most95, most] = made.aim;
    std::printf("%s\t%.2f\t%.2f\t%.1f\t%.2f\t%.2f\t%.1f\t%.2f\n", made.name.c_str(), found.mean, found.most95,
                found.most, mean, most95, most, seconds.count());
    std::fflush(stdout);
    return found;
  }

  // Also as it is measured by a worse instrument, which may do little harm.
  void CleanAndDisturbed(Case made) const {
    constexpr double kMostHarm = 0.3;
    // The clean result sets the aim for the disturbed chart: a mean of 0.24 allows 0.54. Without a
    // clean result there is nothing to compare with, and the second run is left out.
    const auto clean = (*this)(made);
    if (!clean) return;
    made.name += ", disturbed";
    // The kept-out patches stay as they were, so the press is still judged by the undisturbed
    // colours.
    made.chart = Disturb(std::move(made.chart), made.inks);
    made.aim = {clean->mean + kMostHarm, clean->most95 + kMostHarm, clean->most + kMostHarm};
    (*this)(made);
  }

 private:
  Differences Compare(const std::shared_ptr<TProc>& press, const Lists& colours, bool byCIE2000) const {
    std::vector<double> device, measured;
    // Charts count ink upwards in percent, but the press takes 1 for no ink and 0 for solid: 30 %
    // becomes 0.7.
    for (const auto& patch : colours.device)
      for (const double percent : patch) device.push_back(1 - percent / 100);
    for (const auto& lab : colours.lab) measured.insert(measured.end(), lab.begin(), lab.end());
    std::vector<double> printed(measured.size()), differences(colours.lab.size());
    const int count = static_cast<int>(differences.size());
    Require(TQor_ProcToLAB(press, false, device.data(), printed.data(), nullptr, count) == 0 &&
                TInk_GetSquareDeltaEConverted(
                    library_, printed.data(), measured.data(), 0,
                    byCIE2000 ? TQor::DifferenceFunction::CIE2000 : TQor::DifferenceFunction::CIE1976,
                    differences.data(), count, nullptr) == 0,
            "The press tells no colours.");
    double sum = 0;
    // The comparison gave squares. Each is replaced by its root before it is added, so that the
    // mean is one of differences and not of squares.
    for (double& difference : differences) sum += difference = std::sqrt(difference);
    std::ranges::sort(differences);
    // Of 1000 sorted differences this takes the one at index 950. There must be at least one
    // kept-out patch, since an empty list has neither a mean nor a last element.
    return {sum / count, differences[count * 95 / 100], differences.back()};
  }

  TemporaryFolder folder_;
  SampleCopy sample_;
  // This is opened from the folder that sample_ names, so it has to be declared after sample_; it
  // is then also given up first.
  std::shared_ptr<TQorLibrary> library_ = TQor_Init(sample_.root.string());
};

// ---- cases ----

bool IsInstalled(const std::string& path, const char* package) {
  if (IsExistingNonDirectory(path)) return true;
  std::cout << path << " is missing. It comes with the Debian package " << package << ".\n";
  return false;
}

Lists ReadMeasurements(const std::string& path) {
  const auto table = TQor_CGATSOpen(path.c_str(), nullptr);
  Lists lists{.device = TQor_CGATSGetSampleList(table), .lab = TQor_CGATSGetLabList(table)};
  // Turns 1 for no ink back into percent. Rounding to hundredths removes the errors of binary
  // fractions, because the levels are compared exactly below: 1 - 0.7 has to become 30 and not
  // something just above it.
  for (auto& patch : lists.device)
    for (double& value : patch) value = std::round((1 - value) * 10000) / 100;
  return lists;
}

// Charts that were printed and measured, less the patches to judge by.
void JudgeMeasuredCharts(const Judge& judge) {
  using Inks = std::vector<double>;
  // Counts the inks of a patch that stand on the given levels, black by a list of its own. For the
  // grids below, 10 40 0 20 gives 4 and goes into the chart, while 10 25 0 20 gives 3 and is kept
  // out.
  const auto count = [](const Inks& inks, const Inks& colours, const Inks& blacks) {
    return std::ranges::count(blacks, inks[3]) +
           std::count_if(inks.begin(), inks.end() - 1,
                         [&](double value) { return std::ranges::count(colours, value) > 0; });
  };
  const auto isPaperOrSolid = [](const Inks& inks) {
    return std::ranges::all_of(inks, [](double value) { return value == 0 || value == 100; });
  };
  // The charts share this one generator, so which patches are missing from one also depends on the
  // charts that were judged before it.
  Random random(2);
  const struct {
    const char* name;
    std::function<bool(const Inks&)> isKeptOut;
    Differences aim;
  } cases[] = {{"grids alone",
                [&](const Inks& inks) {
                  return count(inks, {0, 10, 20, 30, 40, 55, 70, 85, 100}, {0, 20, 40, 60, 80, 100}) < 4;
                },
                {0.11, 0.41, 1}},
               {"without some levels",
                [&](const Inks& inks) {
                  return count(inks, {20, 55, 85}, {20, 80}) > 0;
                },
                {0.43, 1.3, 2.7}},
               {"one patch in ten missing",
                [&](const Inks& inks) { return random() % 10 == 0 && !isPaperOrSolid(inks); },
                {0.24, 0.8, 3.1}}};
  for (const std::string name : {"FOGRA39L", "FOGRA40L", "TR003", "TR006"}) {
    const std::string path = "/usr/share/color/icc/" + name + ".ti3";
    if (!IsInstalled(path, "icc-profiles-free")) continue;
    const Lists all = ReadMeasurements(path);
    for (const auto& [what, isKeptOut, aim] : cases) {
      Case made{.name = name + ", " + what, .inks = "cmyk", .chart = {}, .keptOut = {}, .aim = aim};
      for (std::size_t i = 0; i < all.device.size(); ++i) {
        Lists& part = isKeptOut(all.device[i]) ? made.keptOut : made.chart;
        part.device.push_back(all.device[i]);
        part.lab.push_back(all.lab[i]);
      }
      judge.CleanAndDisturbed(std::move(made));
    }
  }
}

constexpr int kKeptOut = 1000;

void JudgeProfile(const Judge& judge) {
  constexpr const char* kPath = "/usr/share/color/icc/ghostscript/default_cmyk.icc";
  if (!IsInstalled(kPath, "libgs-common")) return;
  // 400 % is four solid inks and so no limit. The chart and the patches to judge by get the same
  // limit, so that the press isn't asked for heavier prints than its chart was made for.
  for (const int mostInk : {400, 300})
    judge.CleanAndDisturbed({.name = "no grid, up to " + std::to_string(mostInk) + " %",
                             .inks = "cmyk",
                             .chart = PrintByProfile(kPath, ScatteredChart("cmyk", 900, mostInk)),
                             .keptOut = PrintByProfile(kPath, AnyPatches("cmyk", kKeptOut, mostInk)),
                             .aim = {0.37, 1.0, 1.9}});
}

void JudgeSyntheticPresses(const Judge& judge) {
  const struct {
    const char* inks;
    const char* name;
    Patches chart;
    Differences aim;
  } cases[] = {{"cmyk", "grids", StandardChart(), {0.29, 0.5, 0.8}},
               {"cmyko", "grids", ExtendedChart("cmyko"), {0.73, 1.32, 1.9}},
               {"cmykog", "grids", ExtendedChart("cmykog"), {0.73, 1.32, 1.9}},
               {"cmykogv", "grids", ExtendedChart("cmykogv"), {0.73, 1.32, 1.9}},
               {"cmyk", "no grid", ScatteredChart("cmyk", 2000), {0.37, 1.0, 1.9}},
               {"cmy", "no grid", ScatteredChart("cmy", 300), {1, kAny, kAny}},
               {"cmyko", "no grid", ScatteredChart("cmyko", 1200), {1, kAny, kAny}},
               {"cmykog", "no grid", ScatteredChart("cmykog", 1600), {1, kAny, kAny}},
               {"cmykogv", "no grid", ScatteredChart("cmykogv", 2000), {1, kAny, kAny}}};
  for (const auto& [inks, name, chart, aim] : cases) {
    const Press press(inks, {.gain = 0.12});
    Case made{.name = std::string(inks) + ", " + name,
              .inks = inks,
              .chart = Measure(press, chart),
              .keptOut = Measure(press, AnyPatches(inks, kKeptOut)),
              .aim = aim};
    judge.CleanAndDisturbed(made);
    made.name += ", spectra";
    // The same patches again as spectra, with the same aim, so that the lines can be compared.
    // This chart is judged clean only, since Disturb changes nothing but Lab values.
    made.chart = Measure(press, chart, {.wavelengths = 36});
    judge(made);
  }
}

}  // namespace

int main() {
  const Judge judge;
  JudgeMeasuredCharts(judge);
  JudgeProfile(judge);
  JudgeSyntheticPresses(judge);
}
