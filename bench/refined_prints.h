/*
 * Plays a press that has drifted from its profile, and the rounds of a refinement that corrects
 * it. RefinedPrints asks for the colours of a chart, takes from the process what they should look
 * like, and simulates what today's press makes of them. GoOn hands the measured print to the
 * refinement and replaces the inks of the next print by its answer. The getters judge the current
 * print on the current press, so they belong between GoOn and EndPrint, which ages the press.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <numeric>
#include <string>
#include <vector>

#include "devicelink/link_pixels.h"
#include "library/tlibrary.h"
#include "measure.h"
#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "process/tprocfac.h"
#include "refinement/tprocrefinement.h"
#include "separation/ink_refinement.h"
#include "support/charts.h"
#include "support/measuring.h"
#include "support/press.h"

// How a press runs on a day, against the one that its profile was made of.
struct TodaysPress {
  const char* name;
  const char* process = "Sample press";
  const char* inks = "cmyk";
  // Goes into the press itself, while gain comes on top of it in Print.
  double profiledGain = 0.12;
  double density = 1;
  double gain = 0;          // along the edges of the dots
  double trapping = 0;      // part of an ink that doesn't stick on solid ones
  double blueOfPaper = 1;   // that is reflected
  double mostInk = 9;       // more loses colour again
  double lostOnce = 0;      // part of the density, after the third print
  double lostAlways = 0;    // after each print
  std::size_t patches = 0;  // of a scattered chart; 0 for grids
};

constexpr const char *kOtherBlack = "cmyw", *kSevenInks = "Seven inks.icc";
constexpr TodaysPress kPresses[] = {
    {.name = "as profiled"},
    {.name = "inks 5 % denser", .density = 1.05},
    {.name = "inks 5 % thinner", .density = 0.95},
    {.name = "more gain", .gain = 0.03},
    {.name = "another black", .inks = kOtherBlack},
    {.name = "denser, more gain, another black", .inks = kOtherBlack, .density = 1.05, .gain = 0.03},
    {.name = "thinner, more gain, another black", .inks = kOtherBlack, .density = 0.95, .gain = 0.03},
    {.name = "more gain, much ink loses colour", .gain = 0.03, .mostInk = 2.8},
    {.name = "more gain, trapping", .gain = 0.03, .trapping = 0.1},
    {.name = "more gain, yellow paper", .gain = 0.03, .blueOfPaper = 0.9},
    {.name = "loses 5 % after the third print", .gain = 0.03, .lostOnce = 0.05},
    {.name = "loses 2 % after each print", .gain = 0.03, .lostAlways = 0.02},
    {.name = "an ICC profile, denser", .process = "ISOCoated_v2_eci.icc", .profiledGain = 0, .density = 1.05},
    {.name = "seven inks, denser",
     .process = kSevenInks,
     .inks = "cmykogv",
     .profiledGain = 0,
     .density = 1.05,
     .gain = 0.03},
    {.name = "seven inks, scattered chart",
     .process = kSevenInks,
     .inks = "cmykogv",
     .profiledGain = 0,
     .density = 1.05,
     .gain = 0.03,
     .patches = 300}};

// A host that prints a chart, measures it, and lets a refinement correct the next print.
class RefinedPrints {
 public:
  using Bytes = std::vector<std::uint8_t>;

  // The members are set up in the order of their declaration, which the initialisers rely on.
  RefinedPrints(const std::shared_ptr<TLibrary>& library, const TodaysPress& press)
      : today_(press),
        press_(MakePress()),
        process_(library->GetProcFac()->MakeProc(press.process)),
        refinement_(library,
                    {.inks = process_->GetNrInks(),
                     .inkSet = process_->GetNrInks() == 4 ? TQor::InkSet::CMYK : TQor::InkSet::CMYKOGV}) {
    Require(refinement_.InitForProfile(press.process, false, "", "") == 0, "The press can't be refined.");
    const std::string_view letters = std::string_view("cmykogv").substr(0, process_->GetNrInks());
    // A scattered chart if a number of patches is given, else the grid for four inks, and the
    // extended chart for more.
    for (const auto& patch : press.patches > 0     ? ScatteredChart(letters, press.patches)
                             : letters.size() == 4 ? MakeGrid()
                                                   : ExtendedChart(letters)) {
      Bytes colour;
      // 20 percent become 51 and a third becomes 85. Without rounding, 100 percent could end as
      // 254, because 2.55 has no exact binary form.
      for (const double percent : patch)
        colour.push_back(static_cast<std::uint8_t>(std::lround(percent * 2.55)));
      // A colour that comes twice is kept once, or it would count twice in the averages and be
      // measured twice in a round.
      if (std::ranges::find(asked_, colour) == asked_.end()) asked_.push_back(std::move(colour));
    }
    // The first print is uncorrected, so GetDifferences before the first GoOn tells how the press
    // does without a refinement.
    printed_ = asked_;
    // Through the process and not through today's press, and only once: the aim stays while the
    // press ages.
    for (const Bytes& colour : asked_)
      Require(process_->ToLab(DeviceValues(colour), wanted_.emplace_back(), {}) == 0,
              "The process can't convert.");
  }

  // Of all colours, as they are printed by now.
  std::vector<double> GetDifferences() const {
    // From the print without scatter, so these are the real differences and not what an instrument
    // would read.
    std::vector<double> differences;
    for (std::size_t i = 0; i < asked_.size(); ++i)
      differences.push_back(Distance(Print(printed_[i]), wanted_[i]));
    return differences;
  }

  // Measures the print, and makes the next one. Answers how far a colour moves at most.
  double GoOn() {
    // Each reading is filed under the colour that was asked for, though it is of the inks printed
    // for it.
    for (std::size_t i = 0; i < asked_.size(); ++i)
      refinement_.Generate(DeviceValues(asked_[i]), Measure(printed_[i]));
    Require(refinement_.Iterate(1) == 0, "The round can't end.");
    // Fetched after Iterate in every round, so that it holds what the new readings taught.
    const auto converter = refinement_.GetConverter(0, 255);
    Require(converter != nullptr, "The refinement can't convert.");
    double most = 0;
    for (std::size_t i = 0; i < asked_.size(); ++i) {
      // Starts from what was asked and not from the last print, since the converter holds the
      // whole correction; otherwise corrections would pile up. Input and output are the same
      // bytes, converted in place.
      Bytes next = asked_[i];
      const auto planes = PlanesOf(next.data(), static_cast<int>(next.size()));
      const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
      converter->Convert({.in = in, .inStep = 1, .out = planes, .outStep = 1, .count = 1});
      // Both on the press as it is now, so ageing doesn't count as movement. It has to come before
      // the old inks are replaced.
      most = std::max(most, Distance(Print(next), Print(printed_[i])));
      printed_[i] = std::move(next);
    }
    return most;
  }

  // How much of the differences other inks would take away.
  std::vector<double> GetAvoidable() const {
    std::vector<double> avoidable;
    // Never below 0, because FindLeast starts from this same difference. If a colour is 3 off and
    // the best inks still leave 1.2, 1.8 are avoidable.
    for (std::size_t i = 0; i < asked_.size(); ++i)
      avoidable.push_back(Distance(Print(printed_[i]), wanted_[i]) - FindLeast(wanted_[i], printed_[i]));
    return avoidable;
  }

  int GetSolidBlack() const {
    Bytes black(asked_[0].size());
    black[3] = 255;
    const auto found = std::ranges::find(asked_, black);
    Require(found != asked_.end(), "The chart has no solid black.");
    const Bytes& printed = printed_[found - asked_.begin()];
    // The sum equals black alone only if all other inks are 0: 0, 0, 0, 250 gives 250, but 2, 0,
    // 0, 250 gives -1.
    return std::accumulate(printed.begin(), printed.end(), 0) == printed[3] ? printed[3] : -1;
  }

  void EndPrint(int number) {
    // The numbers count from 1. With 2 percent lost each time, about 0.85 of the density is left
    // after eight prints.
    today_.density *= 1 - today_.lostAlways - (number == 3 ? today_.lostOnce : 0);
    // The press got its density when it was made, so it has to be made anew.
    press_ = MakePress();
  }

 private:
  static Patches MakeGrid() {
    Patches patches;
    for (const double black : {0., 100 / 3., 200 / 3., 100.})
      for (auto patch : FullGrid(3, {0, 20, 40, 60, 80, 100})) {
        // Black goes last, at index 3, where GetSolidBlack and FindLeast expect it.
        patch.push_back(black);
        patches.push_back(std::move(patch));
      }
    return patches;
  }

  // Only a part of today's state goes in here; the additional gain, trapping and paper are applied
  // in Print.
  Press MakePress() const {
    return Press(today_.inks,
                 {.gain = today_.profiledGain, .density = today_.density, .mostInk = today_.mostInk});
  }

  static std::vector<double> AmountsOf(const Bytes& inks) {
    std::vector<double> amounts;
    for (const std::uint8_t ink : inks) amounts.push_back(ink / 255.0);
    return amounts;
  }
  LabColour Print(std::span<const double> amounts) const {
    const double all = std::accumulate(amounts.begin(), amounts.end(), 0.0);
    std::vector<double> device;
    for (const double ink : amounts) {
      // Nothing is added to paper and solids, and most at the middle: with a gain of 0.03, 0.5
      // becomes 0.53. Just below solid the sum can pass 1, as 0.999 would become 1.0009, hence the
      // limit.
      const double spread = std::min(ink + today_.gain * 2 * std::sqrt(ink * (1 - ink)), 1.0);
      // Turned into device values, where 1 is no ink. With a trapping of 0.1, an ink over three
      // other solid ones loses a tenth, over a single one a thirtieth.
      device.push_back(1 - spread * (1 - today_.trapping * (all - ink) / 3));
    }
    LabColour lab = press_.XYZ(device);
    // Still XYZ at this point, so this is Z, which carries the blue; the next line converts in
    // place.
    lab[2] *= today_.blueOfPaper;
    lab_.XYZToLab(lab, lab);
    return lab;
  }
  LabColour Print(const Bytes& inks) const { return Print(AmountsOf(inks)); }
  // Scatter comes in twice, in the inks that get printed and in the reading. Only the refinement
  // sees it.
  LabColour Measure(const Bytes& inks) { return scatter_.Read(Print(scatter_.Print(AmountsOf(inks)))); }

  // The least difference from a colour, near what is printed for it now.
  double FindLeast(const LabColour& wanted, const Bytes& printed) const {
    double least = Distance(Print(printed), wanted);
    // An extra ink prints in the place of the one opposite.
    for (std::size_t extra = 3; extra < printed.size(); ++extra) {
      std::array<std::size_t, 4> inks{0, 1, 2, 3};
      if (extra > 3) inks[extra - 4] = extra;
      // Inks outside the chosen four stay at 0 in all tries, even if the current print has some of
      // them.
      std::vector<double> amounts(printed.size()), values;
      for (const std::size_t ink : inks) values.push_back(printed[ink] / 255.0);
      const auto print = [&](std::span<const double> tried, std::span<double> labs) {
        // One call can ask for several colours: four amounts come in for each, three Lab values go
        // out.
        for (std::size_t i = 0; i < labs.size() / 3; ++i) {
          for (std::size_t ink = 0; ink < inks.size(); ++ink) amounts[inks[ink]] = tried[4 * i + ink];
          std::ranges::copy(Print(amounts), &labs[3 * i]);
        }
        return true;
      };
      least = std::min(least, RefineInksFromAfar(print, wanted, values));
    }
    return least;
  }

  // Has to stay before press_, as MakePress reads it during construction, and process_ before
  // refinement_, which takes its number of inks from it.
  TodaysPress today_;
  Press press_;
  const TLabSpace lab_{WhiteOfD50()};
  const std::shared_ptr<TProc> process_;
  TProcRefinement refinement_;
  // Entry i of both, and of wanted_, belongs to the same colour, so none may be sorted or
  // shortened alone.
  std::vector<Bytes> asked_, printed_;
  std::vector<LabColour> wanted_;
  Scatter scatter_{Scatter::usual};
};

// Mean, 95 percent and largest.
inline std::string Summarise(std::vector<double> differences) {
  // Sorts its own copy, so the caller's values keep the order of the colours. There has to be at
  // least one value.
  std::ranges::sort(differences);
  const double sum = std::accumulate(differences.begin(), differences.end(), 0.0);
  char text[60];
  // The index is rounded down: of 100 sorted values it takes the one at 95, with four behind it.
  std::snprintf(text, sizeof text, "%.2f %.2f %.2f", sum / static_cast<double>(differences.size()),
                differences[differences.size() * 95 / 100], differences.back());
  return text;
}
