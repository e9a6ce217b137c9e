#include "separation/ink_groups.h"

#include <algorithm>
#include <functional>
#include <ranges>

#include "separation/black_separation.h"
#include "separation/cluster_inversion.h"
#include "separation/ink_combinations.h"

namespace {

using Values = std::span<const double>;
using Device = std::span<double>;

constexpr int kUsual = 3;  // solids that paper holds
// How much spare groups have to gain: those of few inks, and of any two among many, whose inks change at
// once.
constexpr double kAnyGain = 1, kLargeGain = 0.5;

bool Holds(const std::vector<int>& inks, int ink) { return std::ranges::count(inks, ink) > 0; }
bool Holds(const std::vector<int>& inks, const std::vector<int>& others) {
  return std::ranges::all_of(others, [&](int ink) { return Holds(inks, ink); });
}

// Colours that print together, always on the same solids.
struct Palette {
  std::vector<int> colours;
  int black = -1;  // where it prints with them
  std::vector<int> solids{};
  std::vector<int> grey{};       // the colours that make solid black darker
  std::vector<int> darkeners{};  // what makes the colours dark: black, or a grey in its place, or nothing
};

bool IsPartOf(const KnownInks& part, const KnownInks& whole) {
  const auto prints = [&](int ink) { return Holds(whole.printed, ink) || Holds(whole.solid, ink); };
  return Holds(whole.printed, part.printed) && Holds(part.solid, whole.solid) &&
         std::ranges::all_of(part.solid, prints);
}

// Cyan, magenta and yellow have one of their own, which comes first: most dark colours are theirs.
std::vector<Palette> FindPalettes(const TXYZ2DevMethod& process, int black) {
  using enum TQor::InkSetInk;
  const std::vector cmy{process.GetInkChannel(Cyan), process.GetInkChannel(Magenta),
                        process.GetInkChannel(Yellow)};
  std::vector<KnownInks> known = process.GetKnownInks();
  std::ranges::stable_sort(known, std::greater(), [](const KnownInks& inks) { return inks.printed.size(); });
  KnownInks first{cmy};
  if (black >= 0) first.printed.push_back(black);
  if (process.AreKnownTogether(first.printed)) known.insert(known.begin(), std::move(first));

  std::vector<Palette> palettes;
  for (auto inks = known.begin(); inks != known.end(); ++inks) {
    const auto isPart = [&](const KnownInks& other) { return IsPartOf(*inks, other); };
    if (std::any_of(known.begin(), inks, isPart)) continue;
    Palette palette{.colours = inks->printed, .solids = inks->solid};
    if (std::erase(palette.colours, black) > 0) palette.black = black;
    if (palette.black >= 0) {
      palette.darkeners = {black};
      palette.grey = Holds(palette.colours, cmy) ? cmy : FindDarkeners(process, palette.colours);
    } else if (palette.colours.size() >= cmy.size()) {
      palette.darkeners = FindDarkeners(process, palette.colours);
    }
    palettes.push_back(std::move(palette));
  }
  return palettes;
}

// Two inks of a palette that make a group.
struct Part {
  McPrimaryCombination inks;
  const Palette* palette;
  double spare;  // as of its group

  bool IsOnPaper() const { return inks.solid < 0 && palette->solids.empty(); }
  int CountValues() const { return !palette->darkeners.empty() + (inks.first >= 0) + (inks.second >= 0); }
};

// Every two colours; of three, also on the solid of the third.
std::vector<McPrimaryCombination> AllCombinations(std::span<const int> colours) {
  if (colours.empty()) return {{}};
  if (colours.size() == 1) return {{colours[0]}};
  std::vector<McPrimaryCombination> combinations;
  for (std::size_t i = 1; i < colours.size(); ++i)
    for (std::size_t j = 0; j < i; ++j) combinations.push_back({colours[j], colours[i]});
  if (colours.size() == 3)
    for (int i = 0; i < 3; ++i)
      combinations.push_back({colours[(i + 1) % 3], colours[(i + 2) % 3], colours[i]});
  return combinations;
}

// Neighbours among all inks come first, as far as they are known together: each pair has its own part of the
// gamut. Those of single palettes print what is left.
std::vector<Part> FindParts(const TXYZ2DevMethod& process, int black, std::span<const Palette> palettes) {
  std::vector<int> colours;
  for (int ink = 0; ink < process.GetNrChannels(); ++ink) {
    const auto hasCompany = [&](const Palette& palette) {
      return palette.colours.size() > 1 && Holds(palette.colours, ink);
    };
    if (ink != black && std::ranges::any_of(palettes, hasCompany)) colours.push_back(ink);
  }
  std::vector<Part> parts;
  for (const auto& inks : MakeCombinations(process, black, colours)) {
    if (black < 0 && inks.first < 0) break;
    const auto knows = [&](const Palette& palette) {
      const auto prints = [&](int ink) { return ink < 0 || Holds(palette.colours, ink); };
      return palette.black == black && palette.solids.empty() && prints(inks.first) && prints(inks.second) &&
             prints(inks.solid);
    };
    if (const auto found = std::ranges::find_if(palettes, knows); found != palettes.end())
      parts.push_back({inks, &*found, 0});
  }
  constexpr std::size_t kFew = 3;
  const bool areSpare = !parts.empty();
  for (const Palette& palette : palettes) {
    const double spare = palette.colours.size() > kFew ? kLargeGain : kAnyGain;
    for (const auto& inks : AllCombinations(palette.colours))
      parts.push_back({inks, &palette, areSpare ? spare : 0});
  }
  return parts;
}

// The two inks, on paper or further solids, and what makes them dark. On solids, three colours are dark
// enough: where there is no room for more, black gives way as the two grow.
InkGroup::Spread SpreadOf(const Part& part, int mostSolids) {
  std::vector<int> solids = part.palette->solids;
  if (part.inks.solid >= 0) solids.push_back(part.inks.solid);
  const bool givesWay = !solids.empty() && part.inks.second >= 0 && mostSolids <= kUsual;
  return [=, inks = part.inks, darkeners = part.palette->darkeners](Values values, Device device) {
    std::ranges::fill(device, 1.0);
    for (const int ink : solids) device[ink] = 0;
    double lightness = 1;
    if (!darkeners.empty()) {
      lightness = values.front();
      values = values.subspan(1);
    }
    if (inks.first >= 0) device[inks.first] = values[0];
    if (inks.second >= 0) device[inks.second] = values[1];
    if (givesWay) lightness = 1 - (1 - lightness) * (1 - (1 - values[0]) * (1 - values[1]));
    for (const int ink : darkeners) device[ink] *= lightness;
  };
}

// The two inks on solid black, and a grey of other inks for what black alone is too light for. The grey takes
// what the two leave of the most ink.
InkGroup::Spread OnBlackOf(const Part& part, int mostSolids) {
  return [mostSolids, inks = part.inks, black = part.palette->black, grey = part.palette->grey](
             Values values, Device device) {
    std::ranges::fill(device, 1.0);
    device[black] = 0;
    double left = mostSolids - 1, free = 0;
    if (inks.first >= 0) left -= 1 - (device[inks.first] = values[1]);
    if (inks.second >= 0) left -= 1 - (device[inks.second] = values[2]);
    for (const int ink : grey) free += device[ink];
    const double amount = free > 0 ? std::min(1.0, left / free) * (1 - values[0]) : 0;
    for (const int ink : grey) device[ink] *= 1 - amount;
  };
}

InkGroup MakeGroup(const TXYZ2DevMethod& process, int values, int gridLevels, InkGroup::Spread spread) {
  const auto print = [&process, values, spread](Values asked, std::span<double> xyz) {
    const std::size_t width = process.GetNrChannels(), count = xyz.size() / 3;
    std::vector<double> devices(count * width);
    for (std::size_t i = 0; i < count; ++i)
      spread(asked.subspan(i * values, values), Device(devices).subspan(i * width, width));
    return process.ToXYZ(devices, xyz) ? 0 : -1;
  };
  std::array<double, 3> paper;
  std::ranges::copy(process.GetWhite(), paper.begin());
  TXYZ2DevSetup setup{.channels = values, .toXYZ = print, .paper = paper};
  InkGroup group = [&]() -> InkGroup {
    if (values < 4)
      return {std::make_unique<TXYZ2DevClgMethod>(std::move(setup), gridLevels, values), spread};
    setup.blackChannel = values - 1;
    return {std::make_unique<TXYZ2DevS2SMethod>(std::move(setup), gridLevels), spread};
  }();
  std::vector<double> device(process.GetNrChannels());
  spread(std::vector(values, 0.5), device);
  for (int ink = 0; ink < process.GetNrChannels(); ++ink)
    if (device[ink] < 1) group.inks.push_back(ink);
  return group;
}

// Whether a group would print colours that the others miss.
bool StandsOut(const TXYZ2DevMethod& process, std::span<const InkGroup> others, int values,
               const InkGroup::Spread& spread) {
  constexpr double kMissed = 0.5;
  constexpr int kLevels = 3;
  int points = 1;
  for (int i = 0; i < values; ++i) points *= kLevels;
  std::vector<double> device(process.GetNrChannels());
  for (int point = 0; point < points; ++point) {
    std::array<double, 3> asked, lab, found;
    for (int i = 0, rest = point; i < values; ++i, rest /= kLevels)
      asked[i] = rest % kLevels / (kLevels - 1.0);
    spread(Values(asked).first(values), device);
    const auto prints = [&](const InkGroup& other) {
      const Device inks = Device(found).first(other.method->GetNrChannels());
      return other.samples->FindNearer(lab, TXYZ2DevClgMethod::Among::all, kMissed, inks).has_value();
    };
    if (process.ToLab(device, lab) && std::ranges::none_of(others, prints)) return true;
  }
  return false;
}

}  // namespace

InkGroup::InkGroup(std::unique_ptr<const TXYZ2DevMethod> method, Spread spread)
    : method(std::move(method)),
      samples(dynamic_cast<const TXYZ2DevClgMethod*>(this->method.get())),
      spread(std::move(spread)) {}

InkGroup MakeInkGroup(const TXYZ2DevMethod& process, std::vector<int> channels, int gridLevels) {
  const int count = static_cast<int>(channels.size());
  return MakeGroup(process, count, gridLevels,
                   [channels = std::move(channels)](Values values, Device device) {
                     std::ranges::fill(device, 1.0);
                     for (std::size_t i = 0; i < channels.size(); ++i) device[channels[i]] = values[i];
                   });
}

int GetMostSolids(const TXYZ2DevMethod& process) {
  constexpr int kMeasured = 4;
  return process.GetKnownInks().size() > 1 ? kMeasured : kUsual;
}

InkGroups BuildSubMethods(const TXYZ2DevMethod& process, int black, int gridLevels) {
  const auto palettes = FindPalettes(process, black);
  const auto parts = FindParts(process, black, palettes);
  std::vector<InkGroup> groups;
  // Only neighbours on paper and on solid black are there in any case.
  const auto add = [&](const Part& part, InkGroup::Spread spread, double spare) {
    const bool isNeeded = part.IsOnPaper() && part.spare == 0;
    if (!isNeeded && !StandsOut(process, groups, part.CountValues(), spread)) return;
    groups.push_back(MakeGroup(process, part.CountValues(), gridLevels, std::move(spread)));
    groups.back().spare = spare;
  };
  for (const bool isOnPaper : {true, false})
    for (const Part& part : parts)
      if (part.IsOnPaper() == isOnPaper) add(part, SpreadOf(part, kUsual), part.spare);
  std::vector<int> ungrouped, others;
  for (int ink = 0; ink < process.GetNrChannels(); ++ink) {
    const bool isUsed = std::ranges::any_of(
        groups, [&](const InkGroup& group) { return group.spare == 0 && Holds(group.inks, ink); });
    if (ink != black || isUsed) (isUsed ? others : ungrouped).push_back(ink);
  }

  const int mostSolids = GetMostSolids(process);
  for (const Part& part : parts)
    if (part.IsOnPaper() && !part.palette->grey.empty() && part.spare != kLargeGain)
      add(part, OnBlackOf(part, mostSolids), part.spare);
  if (mostSolids > kUsual)
    for (const Part& part : parts)
      if (!part.IsOnPaper()) add(part, SpreadOf(part, mostSolids), kAnyGain);

  for (InkGroup& group : groups)
    for (const int ink : ungrouped) {
      std::vector<int> together = group.inks;
      together.push_back(ink);
      if (process.AreKnownTogether(together)) group.guests.push_back(ink);
    }
  return {std::move(groups), UngroupedInks(process, ungrouped, others)};
}
