/*
 * Turns a number into a press with randomly rolled inks. MakeRandomPress takes the kind from the
 * number, seeds Dice with it, rolls the Lab colours of the spot inks, puts them behind the process
 * inks if there are any, and builds a TProcInk of them. For a measured press it then picks groups
 * of inks, and Measure prints a chart of each through that TProcInk and puts a TProcMC made of the
 * readings in its place. All draws come from one sequence, so an added or moved draw changes what
 * is rolled after it.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "measured/tprocfiledata.h"
#include "measured/tprocmc.h"

// The same numbers on every machine.
class Dice {
 public:
  explicit Dice(unsigned seed) : random_(seed) {}

  // The standard fixes what std::mt19937 puts out, but not what its distributions make of it,
  // hence the own arithmetic. The divisor is 2 to the power of 32, so the result can be from, but
  // the quotient stays below 1.
  double Between(double from, double to) { return from + (to - from) * (random_() / 4294967296.0); }
  // The count has to be above 0, as it divides.
  int Below(int count) { return static_cast<int>(random_() % count); }
  template <class Values>
  void Shuffle(Values& values) {
    // Each place from the last down swaps with one at or before it, so every value can end up
    // anywhere, or stay. Two values take one draw, one or none take no draw.
    for (int i = static_cast<int>(std::size(values)); i > 1; --i) std::swap(values[i - 1], values[Below(i)]);
  }

 private:
  std::mt19937 random_;
};

// A press whose inks nobody chose with care. Its number tells everything about it.
struct RandomPress {
  enum Kind { cmykAndSpots, spots, measured, vivid, kKinds };
  // In the order of Kind; kCount has to stay their sum.
  static constexpr std::array<int, kKinds> kCounts{100, 30, 20, 20};
  static constexpr int kCount = 170;

  // Takes the counts of the kinds off until the rest fits into one: 135 less 100 is 35, less 30 is
  // 5, which is below 20, so it is a measured press. The number has to be from 0 to kCount - 1, or
  // the loop runs past the counts.
  static Kind KindOf(int number) {
    int kind = 0;
    for (; number >= kCounts[kind]; ++kind) number -= kCounts[kind];
    return static_cast<Kind>(kind);
  }

  std::shared_ptr<TProc> proc;
  // Of which it is known what they print together: all of them, or for a measured press the groups that its
  // chart has. Without black.
  std::vector<std::vector<int>> groups;
  int black;  // -1 for none
  std::string inks;
};

namespace random_presses {

using Lab = std::array<double, 3>;

// In the order in which MakeRandomPress adds the process inks, as it looks up the rows by the
// index of an ink.
constexpr std::array<Lab, 4> kCmyk{{{55, -37, -50}, {48, 74, -3}, {89, -5, 93}, {16, 0, 0}}};

// Vivid, pale and dull ones, varnishes, and such that are nearly cyan, magenta, yellow or black.
inline Lab RollInk(Dice& dice) {
  const auto ofHue = [&](double L, double chroma) {
    const double hue = dice.Between(0, 2 * std::numbers::pi);
    return Lab{L, chroma * std::cos(hue), chroma * std::sin(hue)};
  };
  switch (dice.Below(6)) {
    case 0:
    case 1:
      return ofHue(dice.Between(35, 75), dice.Between(45, 75));
    case 2:
      return ofHue(dice.Between(78, 93), dice.Between(5, 22));
    case 3:
      return ofHue(dice.Between(25, 75), dice.Between(2, 35));
    case 4:
      return ofHue(dice.Between(93, 97), dice.Between(0.5, 4));
    default:
      Lab lab = kCmyk[dice.Below(4)];
      for (double& value : lab) value += dice.Between(-5, 5);
      return lab;
  }
}

// Two or three vivid inks beside CMYK, and every fourth time five all around the neutral axis alone.
inline std::vector<Lab> RollVividInks(Dice& dice, bool hasCmyk) {
  constexpr std::array<Lab, 5> kBesideCmyk{
      {{64, 50, 60}, {48, 68, 45}, {55, -65, 30}, {28, 20, -58}, {30, 45, -50}}};
  std::vector<Lab> inks(kBesideCmyk.begin(), kBesideCmyk.end());
  if (hasCmyk) {
    dice.Shuffle(inks);
    inks.resize(2 + dice.Below(2));
  } else {
    std::copy_n(kCmyk.begin(), 3, inks.begin());  // with green and blue
  }
  for (Lab& lab : inks)
    for (double& value : lab) value += dice.Between(-5, 5);
  return inks;
}

// A chart of each group with black, as the press prints it.
inline std::shared_ptr<TProc> Measure(const RandomPress& press) {
  using Grid = TProcDataStructure;
  // As device values, where 1 is no ink and 0 is solid.
  const std::vector<double> levels{1, 0.75, 0.5, 0.25, 0};
  const int inks = press.proc->GetNrInks();
  std::vector<Grid::Series> series;
  for (const auto& group : press.groups) {
    auto& keys = series.emplace_back().keys;
    // With five inks, black at 3 and the group 4, 1, 2, ink 4 gets key 1, ink 1 key 2, ink 2 key
    // 3, black the primary key, and ink 0 stays absent. There has to be a black, since its index
    // is used unchecked.
    keys.assign(inks, Grid::kAbsent);
    keys[press.black] = Grid::kPrimary;
    for (int key = 1; const int ink : group) keys[ink] = key++;
    for (const double black : levels) series.back().levels.push_back({black, levels});
  }
  TProcFileData::Layout layout{.grid = Grid::Make(inks, std::move(series)).value(),
                               .inks = press.proc->GetInkInfo(),
                               .kInk = press.black,
                               .colours = TProcFileData::Colours::Lab};
  auto data = std::make_shared<TProcFileData>(press.proc->GetLibrary(), std::move(layout));
  // The patches lie in one flat row, as many values for each as there are inks, so the loop below
  // steps by that number.
  const std::vector<double> paper(inks, 1), patches = data->GetStructure().GeneratePatches();
  data->SetWhite(*press.proc->ToMeasurement(paper, false));
  for (std::size_t i = 0; i < patches.size(); i += inks)
    data->SetMeasurement(-1, {}, *press.proc->ToMeasurement(std::span(patches).subspan(i, inks), false));
  ProcHeader header = MakeHeaderOfKind("print");
  header.kInk = press.black;
  header.inks = press.proc->GetHeader().inks;
  return std::make_shared<TProcMC>(std::move(header), std::move(data));
}

}  // namespace random_presses

inline RandomPress MakeRandomPress(const std::shared_ptr<TLibrary>& library, int number) {
  using random_presses::Lab;
  Dice dice(number + 1);
  const auto kind = RandomPress::KindOf(number);
  // Vivid presses have the numbers 150 to 169, so 152, 156, 160, 164 and 168 go without CMYK.
  const bool hasCmyk = kind == RandomPress::vivid ? number % 4 != 0 : kind != RandomPress::spots;
  std::vector<Lab> colours;
  if (kind == RandomPress::vivid) colours = random_presses::RollVividInks(dice, hasCmyk);
  const int spots = kind == RandomPress::vivid          ? static_cast<int>(colours.size())
                    : kind == RandomPress::cmykAndSpots ? 1 + dice.Below(4)
                    : kind == RandomPress::spots        ? 5 + dice.Below(3)
                                                        : 1 + dice.Below(3);
  RandomPress press{.proc{}, .groups{{}}, .black = hasCmyk ? 3 : -1, .inks = hasCmyk ? "CMYK" : ""};
  std::vector<InkHandle> inks;
  if (hasCmyk)
    for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
      inks.push_back(library->GetInkDatabase()->NewInkByName("process", ink));
  while (std::ssize(colours) < spots) colours.push_back(random_presses::RollInk(dice));
  for (const Lab& lab : colours) {
    inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::vector(lab.begin(), lab.end()), 0));
    // The first value is led in by the bracket and the others by a space, which gives "CMYK (64 50
    // 60)".
    for (const char* before = " ("; const double value : lab)
      press.inks += std::exchange(before, " ") + std::to_string(std::lround(value));
    press.inks += ')';
  }
  const int count = static_cast<int>(inks.size());
  press.proc = std::make_shared<TProcInk>(library, TProcInk::Inks{.inks = inks, .kInk = press.black});
  if (kind != RandomPress::measured) {
    for (int ink = 0; ink < count; ++ink)
      if (ink != press.black) press.groups[0].push_back(ink);
    return press;
  }
  // The spot inks start at index 4, behind CMYK, and each gets a group of its own, so no two of
  // them are on a chart together.
  press.groups = {{0, 1, 2}};
  for (int i = 0; i < spots; ++i) {
    // In the place of its complement.
    const auto product = [&](int ink) {
      // How far the spot reaches in the hue direction of a process ink; the lowest is the most
      // opposed. For a spot with a 60 and b 40 that is about -68 for cyan, 58 for magenta and 37
      // for yellow, so as the first spot it makes the group 4, 1, 2.
      const Lab &a = random_presses::kCmyk[ink], &b = colours[i];
      return (a[1] * b[1] + a[2] * b[2]) / std::hypot(a[1], a[2]);
    };
    press.groups.push_back({0, 1, 2});
    *std::ranges::min_element(press.groups.back(), {}, product) = 4 + i;
  }
  // Only now, because Measure reads the groups and prints through the process that it replaces.
  press.proc = random_presses::Measure(press);
  return press;
}
