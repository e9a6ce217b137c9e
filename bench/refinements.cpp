// A photograph through a strategy with a refinement of the press, against one without; and how long a round
// of measurements takes to correct, against the making of a link.
//
// Prints a line for each case: its name, millions of pixels a second of both, their ratio. Rounds and links
// are counted alike.
//
// Then how near refined charts come on presses that differ from their process. For a print without a
// correction, and for eight with one: the average difference (CIE 1976) from what is asked for, that of the
// worst but one in twenty, and the largest; in brackets the same of the part that other inks would take away
// on the press as it is by then. Further how many colours are worse by more than 1 than without a correction,
// how far a colour has moved at most since the print before, and the byte of black that solid black prints;
// -1 when other inks join it.
//
//   bench_refinements presses [NAME]    measures these alone, or those that have this in their names

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <numeric>
#include <random>
#include <string>

#include "measure.h"
#include "platform/text/topic_text.h"
#include "refined_prints.h"
#include "refinement/pair_corrector.h"
#include "refinement/pair_text.h"
#include "separations.h"
#include "strategy/tcoltransf.h"
#include "tqor/strategy_jobs.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Pairs = std::vector<TRefinementPair>;

// A colour after some rounds: a little more of each ink is printed.
TRefinementPair Refine(TProc& press, const Bytes& inks) {
  Bytes printed;
  for (const std::uint8_t ink : inks)
    printed.push_back(static_cast<std::uint8_t>(std::lround(ink + 20 * std::sin(ink / 255.0 * 3.14159))));
  RefinementRound round{.device = std::vector(inks.size(), 1.0)};
  round.measured = LabColour{};
  LabColour target;
  press.ToLab(DeviceValues(inks), target, {.intent = TQor::RenderingIntent::Absolute});
  return {inks, printed, target, std::vector(3, round)};
}

// Six levels of each colour at four levels of black.
Pairs RefineChart(TProc& press) {
  Pairs pairs;
  for (const int black : {0, 76, 178, 255})
    for (int patch = 0; patch < 216; ++patch) {
      const auto level = [&](int place) { return static_cast<std::uint8_t>(patch / place % 6 * 51); };
      pairs.push_back(Refine(press, {level(1), level(6), level(36), static_cast<std::uint8_t>(black)}));
    }
  return pairs;
}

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
      Require(strategy->InitConvert({.inks = inks, .refinement = refinement}) == 0,
              "The strategy cannot convert.");
      Require(strategy->GetError().text.empty(), strategy->GetError().text);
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
    const auto press = opened->Get()->GetProcFac()->MakeProc(kDestination);
    Pairs anywhere, ofImage;
    std::mt19937 any(1);
    const auto byte = [&] { return static_cast<std::uint8_t>(any()); };
    for (int i = 0; i < 50; ++i) {
      const std::size_t pixel = any() % count;
      ofImage.push_back(Refine(*press, {out[0][pixel], out[1][pixel], out[2][pixel], out[3][pixel]}));
      anywhere.push_back(Refine(*press, {byte(), byte(), byte(), byte()}));
    }
    compare("all colours", RefineChart(*press), true);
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
      for (int i = 0; i < kColours; ++i) corrector->Record(next[i], measured[i]);
      corrector->RefineTogether(next, 0);
    };
    const auto link = MakeLink(kSource, kDestination);
    comparison.Run("a round of 1,000 colours", 1, correct,
                   [&] { link->MakeAcceleration(TProcLink::Tables::anew); });
  }

  void MeasurePress(const TodaysPress& press) const {
    constexpr int kPrints = 8;
    RefinedPrints prints(library, press);
    const std::vector<double> without = prints.GetDifferences();
    std::printf("%s\n  without\t%s\n", press.name, Summarise(without).c_str());
    for (int number = 1; number <= kPrints; ++number) {
      const double moved = prints.GoOn();
      const std::vector<double> differences = prints.GetDifferences();
      int worse = 0;
      for (std::size_t i = 0; i < without.size(); ++i) worse += differences[i] > without[i] + 1;
      std::printf("  print %d\t%s\t(%s)\t%d worse\tmoved %.1f\tblack %d\n", number,
                  Summarise(differences).c_str(), Summarise(prints.GetAvoidable()).c_str(), worse, moved,
                  prints.GetSolidBlack());
      prints.EndPrint(number);
    }
  }

  const SampleCopy copy_;
};

}  // namespace

int main(int argc, char** argv) {
  const std::vector<std::string_view> words(argv + 1, argv + argc);
  const bool hasOnlyPresses = !words.empty() && words[0] == "presses";
  if (!hasOnlyPresses) {
    const Comparison comparison(argc, argv);
    RunOnOneCore([&] { Bench().MeasureImage(comparison, "one thread"); });
    Bench().MeasureImage(comparison, "all threads");
    Bench().MeasureRound(comparison);
  }
  const std::string_view name = hasOnlyPresses && words.size() > 1 ? words[1] : "";
  for (const TodaysPress& press : kPresses)
    if (std::string_view(press.name).find(name) != std::string_view::npos) Bench().MeasurePress(press);
}
