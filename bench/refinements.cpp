// A photograph through a device link and a correction of the press behind it, against the link alone; and how
// long a round of measurements takes to correct, against the making of a link.
//
// Prints a line for each case: its name, millions of pixels a second of both, their ratio. Rounds and links
// are counted alike.

#include <algorithm>
#include <cmath>
#include <random>
#include <string>

#include "measure.h"
#include "refinement/grid_converter.h"
#include "refinement/local_converter.h"
#include "refinement/pair_corrector.h"
#include "separations.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Colours and what is printed for them: a little more of each ink in the middle.
class Colours {
 public:
  void Add(const Bytes& inks) {
    inks_.push_back(inks);
    Bytes printed;
    for (const std::uint8_t ink : inks)
      printed.push_back(static_cast<std::uint8_t>(std::lround(ink + 20 * std::sin(ink / 255.0 * 3.14159))));
    printed_.push_back(printed);
  }
  std::vector<RefinedColour> Get() const {
    std::vector<RefinedColour> colours;
    for (std::size_t i = 0; i < inks_.size(); ++i) colours.push_back({inks_[i], printed_[i]});
    return colours;
  }

 private:
  std::vector<Bytes> inks_, printed_;
};

Colours MakeChart(std::array<int, 4> blacks = {0, 85, 170, 255}) {
  Colours colours;
  for (const int black : blacks)
    for (int patch = 0; patch < 216; ++patch)
      colours.Add({static_cast<std::uint8_t>(patch % 6 * 51), static_cast<std::uint8_t>(patch / 6 % 6 * 51),
                   static_cast<std::uint8_t>(patch / 36 * 51), static_cast<std::uint8_t>(black)});
  return colours;
}

struct Bench : Separations {
  void Measure(const Comparison& comparison, const std::string& threads) {
    Planes planes = MakePhotograph(), printed = MakePlanes(4, planes[0].size());
    const auto link = MakeLink(kSource, kDestination);
    const auto in = GetStarts<const std::uint8_t>(planes);
    const auto out = GetStarts<std::uint8_t>(printed);
    const LinkPixels all{.in = in, .inStep = 1, .out = out, .outStep = 1, .count = planes[0].size()};
    const auto converter = link->GetConverter();
    const auto run = [&](const LinkConverter* correction) {
      constexpr std::size_t kStrip = 8192;
      for (std::size_t first = 0; first < all.count; first += kStrip) {
        const PartOfPixels part(all, first, std::min(first + kStrip, all.count));
        converter->Convert(part.Get());
        if (!correction) continue;
        const std::vector<const std::uint8_t*> inks(part.Get().out.begin(), part.Get().out.end());
        correction->Convert(
            {.in = inks, .inStep = 1, .out = part.Get().out, .outStep = 1, .count = part.Get().count});
      }
    };
    converter->Prepare();
    run(nullptr);
    Colours spots, random;
    std::mt19937 any(1);
    for (int i = 0; i < 50; ++i) {
      const std::size_t pixel = any() % all.count;
      spots.Add({printed[0][pixel], printed[1][pixel], printed[2][pixel], printed[3][pixel]});
      random.Add({std::uint8_t(any()), std::uint8_t(any()), std::uint8_t(any()), std::uint8_t(any())});
    }
    const auto compare = [&](const char* name, const std::shared_ptr<const LinkConverter>& correction) {
      Require(correction != nullptr, "The colours make no correction.");
      comparison.Run((name + (", " + threads)).c_str(), all.count, [&] { run(correction.get()); },
                     [&] { run(nullptr); });
    };
    compare("all colours", GridConverter::Make(MakeChart().Get(), ImageCurves::Plain(4)));
    compare("all colours, uneven steps",
            GridConverter::Make(MakeChart({0, 76, 178, 255}).Get(), ImageCurves::Plain(4)));
    compare("50 colours", MakeLocalConverter(random.Get(), ImageCurves::Plain(4)));
    compare("50 colours of the image", MakeLocalConverter(spots.Get(), ImageCurves::Plain(4)));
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
};

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  RunOnOneCore([&] {
    Bench().MeasureRound(comparison);
    Bench().Measure(comparison, "one thread");
  });
}
