#include "separation/ink_groups.h"

#include <algorithm>

#include "separation/black_separation.h"
#include "separation/cluster_inversion.h"
#include "separation/ink_combinations.h"

namespace {

using Values = std::span<const double>;
using Device = std::span<double>;

constexpr TMap kToNearest{.backProjection = 1};

// What makes the colours of a group dark: black, or three colours in its place.
using Darkeners = std::vector<int>;

void Darken(const Darkeners& darkeners, double value, Device device) {
  for (const int ink : darkeners) device[ink] *= value;
}

// Black and the two inks on bare paper.
InkGroup::Spread PanelOf(const McPrimaryCombination& inks, const Darkeners& darkeners) {
  return [=](Values values, Device device) {
    std::ranges::fill(device, 1.0);
    if (inks.first >= 0) device[inks.first] = values[1];
    if (inks.second >= 0) device[inks.second] = values[2];
    Darken(darkeners, values[0], device);
  };
}

// The same on a third solid. Black gives way as the two inks grow, since three colours are dark enough: there
// would be two ways to print the same darkness.
InkGroup::Spread OnSolidOf(const McPrimaryCombination& inks, const Darkeners& darkeners) {
  return [=](Values values, Device device) {
    std::ranges::fill(device, 1.0);
    device[inks.solid] = 0;
    device[inks.first] = values[1];
    device[inks.second] = values[2];
    Darken(darkeners, 1 - (1 - values[0]) * (1 - (1 - values[1]) * (1 - values[2])), device);
  };
}

// The two inks on solid black, and a grey of other inks for what black alone is too light for. The grey takes
// what the two leave of the ink that paper holds.
InkGroup::Spread OnBlackOf(const McPrimaryCombination& inks, int black, std::vector<int> grey) {
  constexpr double kOnBlack = 2;  // inks
  return [=, grey = std::move(grey)](Values values, Device device) {
    std::ranges::fill(device, 1.0);
    device[black] = 0;
    double left = kOnBlack, free = 0;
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
  if (values == 4) {
    setup.blackChannel = values - 1;
    return {std::make_unique<TXYZ2DevS2SMethod>(std::move(setup), gridLevels), std::move(spread)};
  }
  return {std::make_unique<TXYZ2DevClgMethod>(std::move(setup), gridLevels, values), std::move(spread)};
}

// Whether two inks on the solid of a third print colours that the panels miss.
bool StandsOut(const TXYZ2DevMethod& process, std::span<const InkGroup> panels,
               const McPrimaryCombination& inks) {
  constexpr double kMissed = -0.5;
  std::vector<double> device(process.GetNrChannels(), 1.0);
  device[inks.solid] = 0;
  for (const double mixed : {0.5, 0.0}) {
    device[inks.first] = device[inks.second] = mixed;
    std::array<double, 3> xyz, values;
    if (!process.ToXYZ(device, xyz)) return false;
    for (const InkGroup& panel : panels) {
      double distance;
      const Device found = Device(values).first(panel.method->GetNrChannels());
      if (panel.method->Convert(kToNearest, xyz, found, distance) && distance > kMissed) return false;
    }
  }
  return true;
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

InkGroups BuildSubMethods(const TXYZ2DevMethod& process, int black, std::span<const int> colours,
                          int gridLevels) {
  constexpr std::size_t kInksOfGrey = 3;
  const std::vector grey(colours.begin(), colours.begin() + std::min(colours.size(), kInksOfGrey));
  const Darkeners darkeners = black >= 0 ? Darkeners{black} : FindDarkeners(process, colours);
  const auto combinations = MakeCombinations(process, black, colours);
  std::vector<InkGroup> groups;
  const auto add = [&](const McPrimaryCombination& inks, InkGroup::Spread spread) {
    const int values = 1 + (inks.first >= 0) + (inks.second >= 0);
    groups.push_back(MakeGroup(process, values, gridLevels, std::move(spread)));
  };

  std::vector<int> used = darkeners;
  for (const auto& inks : combinations) {
    if (inks.solid >= 0) continue;
    add(inks, PanelOf(inks, darkeners));
    used.insert(used.end(), {inks.first, inks.second});
  }
  const std::size_t panels = groups.size();
  for (const auto& inks : combinations)
    if (inks.solid >= 0 && StandsOut(process, std::span(groups).first(panels), inks))
      add(inks, OnSolidOf(inks, darkeners));
  for (const auto& inks : combinations)
    if (black >= 0 && inks.solid < 0 && !grey.empty()) add(inks, OnBlackOf(inks, black, grey));

  std::vector<int> ungrouped, others;
  for (int ink = 0; ink < process.GetNrChannels(); ++ink) {
    if (std::ranges::count(used, ink)) {
      others.push_back(ink);
    } else if (std::ranges::count(colours, ink)) {
      ungrouped.push_back(ink);
    }
  }
  return {std::move(groups), UngroupedInks(process, ungrouped, others)};
}
