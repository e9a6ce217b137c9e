// Whether a page prints the same, beside its paper, whatever paper it was made for.
//
// The page has all pairs and triples of 40 random inks in random tints. They are known by a Lab, by a
// spectrum or by measured tints, and some are opaque. An opaque ink hides its board, but what counts is how
// it looks beside that: as beside its own paper. The page is made for a press on white paper and for 30
// others, from L 97 to 30, grey and brown, and all print on one good press, relative to their papers, by each
// kind of strategy. Colours at the edge of what that press can print are left out: they would be alike in any
// case.
//
// Prints a line for each kind and paper: the kind; the Lab of the paper; the mean and the largest difference
// from the page for white paper; and those between images and single colours.
//
//   --quick     four papers, and one of 50 triples
//   --absolute  colours as they are on their papers. Then the first two tell, instead, how much lighter the
//               last ink makes what lies under it, unless it is opaque
//   --kind NAME that kind alone: Classic, Orlend, Digital or Proof
//   --seed N    other inks, and other tints of them (1)
//   --from N    from that paper on (0, the lightest)

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <numbers>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "measure.h"
#include "platform/files/files.h"
#include "support/charts.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/measured.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_jobs.h"
#include "tqor/tqor_db.h"

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Lab = std::array<double, 3>;
using Inks = std::vector<std::shared_ptr<TInk>>;
using Bytes = std::vector<std::uint8_t>;
using TQor::ColTransfType;
using TQor::RenderingIntent;

constexpr const char *kGoodPress = "ISOCoated_v2_eci.icc", *kWhite = "White paper";
constexpr int kInks = 40, kOpaque = 8, kPapers = 30;  // the last inks are opaque

double Between(std::mt19937& random, double from, double to) {
  return from + (to - from) * (random() / 4294967296.0);
}

// ---- papers and inks ----

std::string NameOfPaper(int paper) { return "Paper " + std::to_string(paper); }

void MakePress(const Library& library, const std::string& name, const Press::Settings& paper, int wavelengths,
               const fs::path& folder) {
  const std::string file = (folder / "chart.txt").string();
  const auto chart = Measure(Press("cmyk", paper), SmallChart("cmyk"), {.wavelengths = wavelengths});
  Require(SaveFile(file, WriteFile(chart, {.inks = "cmyk"})), "The chart cannot be written.");
  Require(TQor_ProcNewImportCGATS(library, TQor_CGATSOpen(file.c_str()), false, name.c_str()) != nullptr,
          "The press cannot be made.");
}

// From light to dark. Some are known by their spectra.
void MakePapers(const Library& library, const fs::path& folder) {
  constexpr double kLightest = 1.06, kDarkest = 0.08;
  MakePress(library, kWhite, {}, TSpectrum::kCount, folder);
  for (int paper = 0; paper < kPapers; ++paper)
    MakePress(library, NameOfPaper(paper),
              {.paper = kLightest * std::pow(kDarkest / kLightest, paper / (kPapers - 1.0)),
               .brown = 0.3 * (paper % 3)},
              paper % 2 ? TSpectrum::kCount : 0, folder);
}

std::shared_ptr<TInk> MakeInkOfLab(const Library& library, std::mt19937& random, double opacity) {
  const double hue = Between(random, 0, 2 * std::numbers::pi), chroma = Between(random, 0, 45);
  const Lab lab{Between(random, 30, 90), chroma * std::cos(hue), chroma * std::sin(hue)};
  return TIDB_GetColorInk(library, "lab", lab.data(), opacity);
}

// It absorbs light in two bands.
std::shared_ptr<TInk> MakeInkOfSpectrum(const Library& library, std::mt19937& random, double opacity) {
  std::array<double, TSpectrum::kCount> spectrum;
  spectrum.fill(0.9);
  for (int band = 0; band < 2; ++band) {
    const double middle = Between(random, 0, TSpectrum::kCount), width = Between(random, 3, 8),
                 density = Between(random, 0.1, 0.9);
    for (std::size_t i = 0; i < spectrum.size(); ++i)
      spectrum[i] *= std::pow(10, -density * std::exp(-std::pow((i - middle) / width, 2) / 2));
  }
  return TIDB_GetColorInk(library, "spec", spectrum.data(), opacity);
}

Inks MakeInks(const Library& library, int seed) {
  std::mt19937 random(seed);
  Inks inks;
  for (const char* const name : {"Red", "Orange", "Green", "Blue", "Violet"})
    inks.push_back(TIDB_GetInk(library, "ClassicColors", name));
  while (inks.size() < kInks) {
    const double opacity = inks.size() + kOpaque >= kInks ? Between(random, 0.3, 1) : 0;
    const auto make = inks.size() % 2 ? MakeInkOfSpectrum : MakeInkOfLab;
    inks.push_back(make(library, random, opacity));
  }
  Require(std::ranges::count(inks, nullptr) == 0, "An ink is missing.");
  return inks;
}

// ---- the page ----

// Strategies of all kinds take so many inks in one job: three groups of the 40.
constexpr int kGroup = 8, kGroups = 3, kInksOfJob = kGroup * kGroups;
using Groups = std::array<int, kGroups>;
using Page = std::map<Groups, Bytes>;  // the pixels of each job

Groups GroupsOf(const std::vector<int>& inks) {
  std::vector<int> groups;
  const auto add = [&](int group) {
    if (std::ssize(groups) < kGroups && std::ranges::count(groups, group) == 0) groups.push_back(group);
  };
  for (const int ink : inks) add(ink / kGroup);
  for (int group = 0; group < kInks / kGroup; ++group) add(group);
  std::ranges::sort(groups);
  return {groups[0], groups[1], groups[2]};
}

Page MakePage(int everyTriple, int seed) {
  std::mt19937 random(seed + 1);
  Page page;
  const auto add = [&](const std::vector<int>& inks) {
    const Groups groups = GroupsOf(inks);
    Bytes& pixels = page[groups];
    pixels.resize(pixels.size() + kInksOfJob);
    for (const int ink : inks) {
      const auto place = std::ranges::find(groups, ink / kGroup) - groups.begin();
      pixels[pixels.size() - kInksOfJob + place * kGroup + ink % kGroup] =
          static_cast<std::uint8_t>(32 + random() % 224);
    }
  };
  int triple = 0;
  for (int a = 0; a < kInks; ++a)
    for (int b = a + 1; b < kInks; ++b) {
      add({a, b});
      for (int c = b + 1; c < kInks; ++c)
        if (triple++ % everyTriple == 0) add({a, b, c});
    }
  return page;
}

// The same without the last ink of each colour that isn't opaque.
Page WithoutLast(Page page) {
  for (auto& [groups, pixels] : page)
    for (std::size_t i = 0; i < pixels.size(); i += kInksOfJob) {
      const auto isPrinted = [&](int ink) { return pixels[i + ink] > 0; };
      int last = kInksOfJob - 1;
      while (!isPrinted(last)) --last;
      if (groups[last / kGroup] * kGroup + last % kGroup < kInks - kOpaque) pixels[i + last] = 0;
    }
  return page;
}

// ---- printing ----

struct Print {
  std::vector<Lab> colours{};
  std::vector<bool> isInside{};  // of what the press can print
};

// Whether more and less of any colour were possible.
bool IsInside(std::span<const std::uint8_t> cmyk) {
  constexpr int kNearlySolid = 250;
  const auto [least, most] = std::ranges::minmax(cmyk.first(3));
  return most < kNearlySolid && (least > 0 || cmyk[3] > 0);
}

enum class As { colours, images };

Print PrintPage(const Library& library, const std::string& paper, ColTransfType kind, RenderingIntent intent,
                const Inks& inks, const Page& page, As how) {
  constexpr int kPrinted = 4;
  const auto press = TQor_ProcDBNew(library, kGoodPress);
  const auto strategy = TQor_ColTransfNew(library, kind, "dorvu", paper.c_str(), kGoodPress, {},
                                          TQor::BlackGeneration::Separation, intent);
  Require(strategy != nullptr, "There is no strategy.");
  Print print;
  for (const auto& [groups, pixels] : page) {
    Inks ofJob;
    for (const int group : groups)
      ofJob.insert(ofJob.end(), inks.begin() + group * kGroup, inks.begin() + (group + 1) * kGroup);
    const int count = static_cast<int>(pixels.size()) / kInksOfJob;
    Bytes printed(static_cast<std::size_t>(count) * kPrinted);
    const bool isDone = TQor_ColTransfInitConvert(strategy, ofJob, nullptr, 0, 0, 255, 0, 0, 255, 1, 0, {},
                                                  {}, nullptr, nullptr, nullptr, how == As::colours) == 0 &&
                        TQor_ColTransfConvertAligned(strategy, pixels.data(), printed.data(), count) == 0;
    Require(isDone, TQor_ColTransfGetError(strategy));
    TQor_ColTransfEndConvert(strategy);
    for (std::size_t i = 0; i < printed.size(); i += kPrinted) {
      const auto cmyk = std::span(printed).subspan(i, kPrinted);
      std::array<double, kPrinted> device;
      std::ranges::transform(cmyk, device.begin(), [](std::uint8_t ink) { return 1 - ink / 255.0; });
      TQor_ProcToLAB(press, true, device.data(), print.colours.emplace_back().data());
      print.isInside.push_back(IsInside(cmyk));
    }
  }
  return print;
}

double Difference(const Lab& a, const Lab& b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }
double HowMuchLighter(const Lab& a, const Lab& b) { return std::max(0.0, a[0] - b[0]); }

// The mean and the largest difference, where one of them is no colour at the edge.
std::string Compare(const Print& a, const Print& b, double (*measure)(const Lab&, const Lab&) = Difference) {
  double sum = 0, most = 0;
  int count = 0;
  for (std::size_t i = 0; i < a.colours.size(); ++i) {
    if (!a.isInside[i] && !b.isInside[i]) continue;
    const double difference = measure(a.colours[i], b.colours[i]);
    sum += difference;
    most = std::max(most, difference);
    ++count;
  }
  std::array<char, 64> text;
  std::snprintf(text.data(), text.size(), "%.2f\t%.1f", sum / std::max(count, 1), most);
  return text.data();
}

}  // namespace

int main(int argc, char** argv) {
  const auto isAsked = [&](std::string_view option) { return std::count(argv + 1, argv + argc, option) > 0; };
  const auto get = [&](std::string_view option, const char* otherwise) {
    const auto found = std::find(argv + 1, argv + argc, option);
    return found != argv + argc && found + 1 != argv + argc ? found[1] : otherwise;
  };
  const bool isQuick = isAsked("--quick"), isAbsolute = isAsked("--absolute");
  const std::string only = get("--kind", "");
  const int seed = std::atoi(get("--seed", "1")), from = std::atoi(get("--from", isQuick ? "5" : "0"));
  const SampleCopy sample;
  const auto library = TQor_Init(sample.root.string());
  MakePapers(library, sample.root);
  const Inks inks = MakeInks(library, seed);
  const Page page = MakePage(isQuick ? 50 : 1, seed);
  constexpr std::array<std::pair<ColTransfType, const char*>, 4> kKinds{{{ColTransfType::Classic, "Classic"},
                                                                         {ColTransfType::Orlend, "Orlend"},
                                                                         {ColTransfType::Digital, "Digital"},
                                                                         {ColTransfType::Proof, "Proof"}}};
  for (const auto& [kind, name] : kKinds) {
    if (!only.empty() && only != name) continue;
    const auto print = [&, kind = kind](const std::string& paper, const Page& printed, As how) {
      return PrintPage(library, paper, kind,
                       isAbsolute ? RenderingIntent::Absolute : RenderingIntent::Relative, inks, printed,
                       how);
    };
    const Print white = isAbsolute ? Print() : print(kWhite, page, As::colours);
    for (int paper = from; paper < kPapers; paper += isQuick ? 7 : 1) {
      const std::string source = NameOfPaper(paper);
      const std::array<double, 4> noInk{1, 1, 1, 1};
      Lab lab;
      TQor_ProcToLAB(TQor_ProcDBNew(library, source.c_str()), false, noInk.data(), lab.data());
      const Print colours = print(source, page, As::colours), images = print(source, page, As::images);
      const std::string first =
          isAbsolute ? Compare(colours, print(source, WithoutLast(page), As::colours), HowMuchLighter)
                     : Compare(colours, white);
      std::printf("%s\t%.0f %.0f %.0f\t%s\t%s\n", name, lab[0], lab[1], lab[2], first.c_str(),
                  Compare(images, colours).c_str());
      std::fflush(stdout);
    }
  }
}
