#include "separation/ink_groups.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "separation/cluster_inversion.h"
#include "separation/ink_combinations.h"
#include "separation/ink_refinement.h"

namespace {

using Values = std::span<const double>;
using Device = std::span<double>;

constexpr TMap kToNearest{.backProjection = 1};
constexpr double kNothing = -std::numeric_limits<double>::infinity();

// Black and the two inks on bare paper.
InkGroup::Spread PanelOf(const McPrimaryCombination& inks, int black) {
  return [=](Values values, Device device) {
    std::ranges::fill(device, 1.0);
    device[black] = values[0];
    if (inks.first >= 0) device[inks.first] = values[1];
    if (inks.second >= 0) device[inks.second] = values[2];
  };
}

// The same on a third solid. Black gives way as the two inks grow, since three colours are dark enough: there
// would be two ways to print the same darkness.
InkGroup::Spread OnSolidOf(const McPrimaryCombination& inks, int black) {
  return [=](Values values, Device device) {
    std::ranges::fill(device, 1.0);
    device[inks.solid] = 0;
    device[inks.first] = values[1];
    device[inks.second] = values[2];
    device[black] = 1 - (1 - values[0]) * (1 - (1 - values[1]) * (1 - values[2]));
  };
}

// The two inks on solid black, and a grey of other inks for what black alone is too light for. The grey gives
// way, too.
InkGroup::Spread OnBlackOf(const McPrimaryCombination& inks, int black, std::vector<int> grey) {
  constexpr double kMostGrey = 2;  // inks
  return [=, grey = std::move(grey)](Values values, Device device) {
    std::ranges::fill(device, 1.0);
    device[black] = 0;
    double amount = std::min(1.0, kMostGrey / grey.size()) * (1 - values[0]);
    if (inks.first >= 0) amount *= device[inks.first] = values[1];
    if (inks.second >= 0) amount *= device[inks.second] = values[2];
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

std::vector<InkGroup> MakeInkGroups(const TXYZ2DevMethod& process, int black, std::span<const int> colours,
                                    int gridLevels) {
  constexpr std::size_t kInksOfGrey = 3;
  const std::vector grey(colours.begin(), colours.begin() + std::min(colours.size(), kInksOfGrey));
  const auto combinations = MakeCombinations(process, black, colours);
  const auto count = [](const McPrimaryCombination& inks) {
    return 1 + (inks.first >= 0) + (inks.second >= 0);
  };

  std::vector<InkGroup> groups;
  for (const auto& inks : combinations)
    if (inks.solid < 0) groups.push_back(MakeGroup(process, count(inks), gridLevels, PanelOf(inks, black)));
  const std::size_t panels = groups.size();
  for (const auto& inks : combinations)
    if (inks.solid >= 0 && StandsOut(process, std::span(groups).first(panels), inks))
      groups.push_back(MakeGroup(process, count(inks), gridLevels, OnSolidOf(inks, black)));
  if (grey.empty()) return groups;
  for (const auto& inks : combinations)
    if (inks.solid < 0)
      groups.push_back(MakeGroup(process, count(inks), gridLevels, OnBlackOf(inks, black, grey)));
  return groups;
}

namespace {

// What a group finds for a colour. No group when it finds nothing.
struct Answer {
  const InkGroup* group = nullptr;
  std::vector<double> values{};
  double distance = kNothing;
};

class Search {
 public:
  Search(const TXYZ2DevMethod& process, const TMap& options, ColorIn xyz) : options_(options), xyz_(xyz) {
    options_.kInk = -1;
    options_.exactBlack = options_.separationMode = 0;
    process.GetLabSpace().XYZToLab(xyz, lab_);
  }

  // By the samples of the group.
  void Ask(const InkGroup& group, Answer& answer) const {
    answer.group = &group;
    answer.values.resize(group.method->GetNrChannels());
    if (!group.method->Convert(options_, xyz_, answer.values, answer.distance)) answer.distance = kNothing;
  }

  // By the real conversion.
  void Refine(Answer& answer) const {
    constexpr int kMostValues = 3;
    const TXYZ2DevMethod& method = *answer.group->method;
    if (method.GetNrChannels() <= kMostValues) {
      answer.distance = -RefineInks(method, lab_, answer.values);
    } else {
      answer.distance = -DistanceOf(answer, 1);
    }
  }

  // With errors in hue counted more than others.
  double DistanceOf(const Answer& answer, double weightOfHue) const {
    std::array<double, 3> printed;
    if (!answer.group->method->ToLab(answer.values, printed)) return -kNothing;
    const auto [L, a, b] = lab_;
    const double chroma = std::hypot(a, b);
    if (chroma == 0) weightOfHue = 1;
    const double da = printed[1] - a, db = printed[2] - b;
    const double squares = da * da + db * db, across = chroma > 0 ? (a * db - b * da) / chroma : 0;
    return std::sqrt(std::pow(printed[0] - L, 2) + squares +
                     (weightOfHue * weightOfHue - 1) * across * across);
  }

 private:
  TMap options_;
  const ColorIn xyz_;
  std::array<double, 3> lab_;
};

}  // namespace

bool FindInksInGroups(const TXYZ2DevMethod& process, std::span<const InkGroup* const> groups,
                      const TMap& options, ColorIn xyz, std::span<double> device, double& distance) {
  constexpr double kWeightOfHue = 5;
  constexpr double kMet = -0.05;    // what remains of a colour that a group prints
  constexpr double kOfSamples = 1;  // how far the samples may be wrong
  constexpr double kSame = 1e-3;    // an earlier group is preferred
  std::ranges::fill(device, 1.0);
  const Search search(process, options, xyz);
  Answer best, next;
  if (options.backProjection == 0) {
    for (const InkGroup* group : groups) {
      search.Ask(*group, next);
      if (next.distance == kNothing) continue;
      next.distance = -search.DistanceOf(next, kWeightOfHue);
      if (next.distance > best.distance + kSame) std::swap(best, next);
    }
    if (best.group) best.distance = -search.DistanceOf(best, 1);
  } else {
    for (const InkGroup* group : groups) {
      search.Ask(*group, next);
      if (next.distance > best.distance) std::swap(best, next);
      if (best.distance >= 0) break;
    }
    const InkGroup* const nearest = best.group;
    if (nearest) search.Refine(best);
    // Where groups meet, the samples may have shown the wrong one.
    for (const InkGroup* group : groups) {
      if (!nearest || best.distance >= kMet) break;
      if (group == nearest) continue;
      search.Ask(*group, next);
      if (next.distance < best.distance - kOfSamples) continue;
      search.Refine(next);
      if (next.distance > best.distance + kSame) std::swap(best, next);
    }
  }
  if (!best.group || !std::isfinite(best.distance)) return false;
  best.group->spread(best.values, device);
  distance = best.distance;
  return true;
}
