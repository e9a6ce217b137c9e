// A photograph through a strategy with a refinement of the press, against one without; and how long a round
// of measurements takes to correct, against the making of a link.
//
// Prints a line for each case: its name, millions of pixels a second of both, their ratio. Rounds and links
// are counted alike.
//
// Then how near refined charts come on presses that differ from their process: for each case its name, and
// of eight prints the average difference (CIE 1976) from what is asked for, with the least that the inks
// allow on the press as it is by then.

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <numeric>
#include <random>
#include <string>

#include "measure.h"
#include "platform/text/topic_text.h"
#include "refinement/pair_corrector.h"
#include "refinement/pair_text.h"
#include "refinement/tprocrefinement.h"
#include "separation/ink_refinement.h"
#include "separations.h"
#include "strategy/tcoltransf.h"
#include "support/charts.h"
#include "support/measuring.h"
#include "tqor/strategy_jobs.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Pairs = std::vector<TRefinementPair>;

// A colour after some rounds: a little more of each ink is printed.
TRefinementPair Refine(const Bytes& inks) {
  Bytes printed;
  for (const std::uint8_t ink : inks)
    printed.push_back(static_cast<std::uint8_t>(std::lround(ink + 20 * std::sin(ink / 255.0 * 3.14159))));
  RefinementRound round{.device = std::vector(inks.size(), 1.0)};
  round.measured = LabColour{};
  return {inks, printed, {}, std::vector(3, round)};
}

// Six levels of each colour at four levels of black.
Pairs RefineChart() {
  Pairs pairs;
  for (const int black : {0, 76, 178, 255})
    for (int patch = 0; patch < 216; ++patch) {
      const auto level = [&](int place) { return static_cast<std::uint8_t>(patch / place % 6 * 51); };
      pairs.push_back(Refine({level(1), level(6), level(36), static_cast<std::uint8_t>(black)}));
    }
  return pairs;
}

// Prints more of each ink than its process says, on other paper, and is measured a little off.
struct ChangedPress {
  const char* name;
  const char* process = Separations::kSource;
  double strength = 1;      // of the inks
  double trapping = 0;      // part of an ink that doesn't stick on a solid one
  double blueOfPaper = 1;   // that is reflected
  double lostOnce = 0;      // part of the strength, after the third print
  double lostAlways = 0;    // after each print
  std::size_t patches = 0;  // of a scattered chart; 0 for grids
};

class PrintedColours {
 public:
  PrintedColours(const ChangedPress& press, TProc& process, const TLibrary& library)
      : press_(press),
        process_(process),
        space_(process
                   .GetLabSpace(TQor::RenderingIntent::Absolute, library.GetDefaultIlluminant(),
                                library.GetDefaultObserver())
                   .value()) {}

  LabColour Ask(const Bytes& inks) const { return LabOf(DeviceValues(inks)); }

  LabColour Print(std::span<const double> amounts) const {
    constexpr double kGain = 0.32;
    const double all = std::accumulate(amounts.begin(), amounts.end(), 0.0);
    std::vector<double> device;
    for (const double ink : amounts) {
      const double spread = ink + kGain * ink * (1 - ink);
      device.push_back(1 - std::min(spread * strength_ * (1 - press_.trapping * (all - ink) / 3), 1.0));
    }
    std::array<double, 3> lab = LabOf(device);
    space_.LabToXYZ(lab, lab);
    lab[2] *= press_.blueOfPaper;
    space_.XYZToLab(lab, lab);
    return lab;
  }
  LabColour Print(const Bytes& inks) const { return Print(AmountsOf(inks)); }

  LabColour Measure(const Bytes& inks) {
    LabColour lab = Print(inks);
    for (double& value : lab) value += deviation_(random_);
    return lab;
  }

  // The least difference from a colour, near what is printed for it now.
  double FindLeast(const LabColour& asked, const Bytes& printed) const {
    double least = Distance(Print(printed), asked);
    // An extra ink prints in the place of the one opposite.
    for (std::size_t extra = 3; extra < printed.size(); ++extra) {
      std::array<std::size_t, 4> inks{0, 1, 2, 3};
      if (extra > 3) inks[extra - 4] = extra;
      std::vector<double> amounts(printed.size()), values;
      for (const std::size_t ink : inks) values.push_back(printed[ink] / 255.0);
      const auto print = [&](std::span<const double> tried, std::span<double> labs) {
        for (std::size_t i = 0; i < labs.size() / 3; ++i) {
          for (std::size_t ink = 0; ink < inks.size(); ++ink) amounts[inks[ink]] = tried[4 * i + ink];
          std::ranges::copy(Print(amounts), &labs[3 * i]);
        }
        return true;
      };
      least = std::min(least, RefineInksFromAfar(print, asked, values));
    }
    return least;
  }

  void EndPrint(int number) { strength_ *= 1 - press_.lostAlways - (number == 3 ? press_.lostOnce : 0); }

 private:
  static std::vector<double> AmountsOf(const Bytes& inks) {
    std::vector<double> amounts;
    for (const std::uint8_t ink : inks) amounts.push_back(ink / 255.0);
    return amounts;
  }

  LabColour LabOf(std::span<const double> device) const {
    LabColour lab;
    Require(process_.ToLab(device, lab, {}) == 0, "The process can't convert.");
    return lab;
  }

  const ChangedPress& press_;
  TProc& process_;
  const TLabSpace space_;
  double strength_ = press_.strength;
  std::mt19937 random_{1};
  std::normal_distribution<double> deviation_{0, 0.3 / 1.596};  // 0.3 in the average of all three
};

struct Bench : Separations {
  void Store(const std::string& name, const Pairs& pairs, bool isGlobal) const {
    TopicText file;
    RdbTopic& general = file.Add("General");
    const std::pair<const char*, int> items[] = {
        {"Version", 101}, {"Global", isGlobal}, {"NrInks", 4}, {"InkSet", 0}, {"NrPairs", std::ssize(pairs)}};
    for (const auto& [item, number] : items) general.Set(item, std::to_string(number));
    WritePairs(pairs, file);
    const fs::path folder = copy_.root / "w/procref";
    fs::create_directories(folder);
    Require(SaveFile(folder / (name + ".procref"), file.Format("=\t")), "The refinement cannot be saved.");
  }

  void MeasureImage(const Comparison& comparison, const std::string& threads) {
    Planes planes = MakePhotograph(), printed = MakePlanes(4, planes[0].size());
    const auto in = GetStarts<const std::uint8_t>(planes);
    const auto out = GetStarts<std::uint8_t>(printed);
    const auto count = static_cast<int>(planes[0].size());
    const auto convert = [&](const std::shared_ptr<TColTransf>& strategy) {
      Require(TQor_ColTransfConvert(strategy, in.data(), out.data(), count, 1, 1) == 0,
              "The photograph cannot be converted.");
    };

    const auto opened = TQor_Init(copy_.root.string());
    const auto begin = [&](const std::string& refinement) {
      auto strategy = TColTransf::New(opened->Get(), TQor::ColTransfType::Classic,
                                      {.product = "dorvu", .source = kSource, .destination = kDestination});
      std::vector<InkHandle> inks;
      for (const char* name : {"Cyan", "Magenta", "Yellow", "Black"})
        inks.push_back(opened->Get()->GetInkDatabase()->NewInkByName("process", name));
      Require(strategy->InitConvert({.inks = inks, .refinement = refinement}) == 0 &&
                  strategy->GetError().text.empty(),
              strategy->GetError().text.c_str());
      return strategy;
    };
    const auto without = begin("");
    const auto compare = [&](const std::string& name, const Pairs& pairs, bool isGlobal) {
      Store(name, pairs, isGlobal);
      const auto with = begin(name);
      comparison.Run((name + ", " + threads).c_str(), count, [&] { convert(with); },
                     [&] { convert(without); });
    };
    convert(without);
    Pairs anywhere, ofImage;
    std::mt19937 any(1);
    const auto byte = [&] { return static_cast<std::uint8_t>(any()); };
    for (int i = 0; i < 50; ++i) {
      const std::size_t pixel = any() % count;
      ofImage.push_back(Refine({out[0][pixel], out[1][pixel], out[2][pixel], out[3][pixel]}));
      anywhere.push_back(Refine({byte(), byte(), byte(), byte()}));
    }
    compare("all colours", RefineChart(), true);
    compare("50 colours", anywhere, false);
    compare("50 colours of the image", ofImage, false);
  }

  // A thousand colours that are a little too dark and too red.
  void MeasureRound(const Comparison& comparison) {
    constexpr int kColours = 1000;
    const auto corrector = PairCorrector::Make({.process = library->GetProcFac()->MakeProc(kSource)});
    Require(corrector != nullptr, "The process can't be corrected.");
    std::vector<TRefinementPair> colours;
    std::vector<LabColour> measured;
    std::mt19937 any(1);
    while (colours.size() < kColours) {
      const Bytes inks{std::uint8_t(any()), std::uint8_t(any()), std::uint8_t(any()), std::uint8_t(any())};
      std::vector<double> device;
      for (const std::uint8_t ink : inks) device.push_back(1 - ink / 255.0);
      const LabColour target = corrector->Predict(device).value();
      measured.push_back({target[0] - 3, target[1] + 4, target[2]});
      colours.emplace_back(inks, inks, target, RefinementRound{.device = device, .aim = target});
    }
    const auto correct = [&] {
      auto next = colours;
      for (int i = 0; i < kColours; ++i) corrector->RefinePair(next[i], measured[i], 0);
    };
    const auto link = MakeLink(kSource, kDestination);
    comparison.Run("a round of 1,000 colours", 1, correct,
                   [&] { link->MakeAcceleration(TProcLink::Tables::anew); });
  }

  void MeasurePress(const ChangedPress& press) const {
    constexpr int kPrints = 8;
    const auto process = library->GetProcFac()->MakeProc(press.process);
    const int inks = process->GetNrInks();
    const std::string_view letters = std::string_view("cmykogv").substr(0, inks);
    std::vector<Bytes> chart;
    for (const auto& patch :
         press.patches > 0 ? ScatteredChart(letters, press.patches) : ExtendedChart(letters)) {
      Bytes colour;
      for (const double percent : patch)
        colour.push_back(static_cast<std::uint8_t>(std::lround(percent * 2.55)));
      chart.push_back(std::move(colour));
    }

    PrintedColours colours(press, *process, *library);
    TProcRefinement refinement(
        library, {.inks = inks, .inkSet = inks == 4 ? TQor::InkSet::CMYK : TQor::InkSet::CMYKOGV});
    Require(refinement.InitForProfile(press.process, false, "", "") == 0, "The press can't be refined.");
    for (const Bytes& asked : chart) refinement.Generate(DeviceValues(asked), colours.Measure(asked));
    std::printf("%s", press.name);
    for (int number = 1; number <= kPrints; ++number) {
      Require(refinement.Iterate(1) == 0, "The round can't end.");
      const auto converter = refinement.GetConverter(0, 255);
      Require(converter != nullptr, "The refinement can't convert.");
      double reached = 0, reachable = 0;
      for (const Bytes& asked : chart) {
        Bytes printed = asked;
        const auto planes = PlanesOf(printed.data(), inks);
        const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
        converter->Convert({.in = in, .inStep = 1, .out = planes, .outStep = 1, .count = 1});
        reached += Distance(colours.Print(printed), colours.Ask(asked));
        reachable += colours.FindLeast(colours.Ask(asked), printed);
        refinement.Generate(DeviceValues(asked), colours.Measure(printed));
      }
      const auto patches = static_cast<double>(chart.size());
      std::printf("\t%.2f (%.2f)", reached / patches, reachable / patches);
      colours.EndPrint(number);
    }
    std::printf("\n");
  }

  const SampleCopy copy_;
};

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  RunOnOneCore([&] { Bench().MeasureImage(comparison, "one thread"); });
  Bench().MeasureImage(comparison, "all threads");
  Bench().MeasureRound(comparison);

  const char* const seven = "Seven inks.icc";
  const ChangedPress presses[] = {{.name = "more gain"},
                                  {.name = "more gain, trapping", .trapping = 0.1},
                                  {.name = "more gain, yellow paper", .blueOfPaper = 0.9},
                                  {.name = "more gain, inks 10 % thinner", .strength = 0.9},
                                  {.name = "loses 5 % after the third print", .lostOnce = 0.05},
                                  {.name = "loses 2 % after each print", .lostAlways = 0.02},
                                  {.name = "seven inks", .process = seven},
                                  {.name = "seven inks, scattered chart", .process = seven, .patches = 300}};
  for (const ChangedPress& press : presses) Bench().MeasurePress(press);
}
