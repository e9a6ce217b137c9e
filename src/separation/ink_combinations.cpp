/*
 * Judges inks by the Lab colours that the process gives for their solids, alone or overprinted.
 * Black, and the three inks that replace it, are those nearest to Lab 0, 0, 0. For the
 * combinations, inks that differ too little in direction from the paper are dropped first, and
 * McUmbrella then arranges the others by their overprints in pairs.
 */
#include "separation/ink_combinations.h"

#include <Eigen/Dense>

#include "separation/txyz2devmethod.h"

namespace {

using Lab = McUmbrella::Lab;

Lab PrintSolids(const TXYZ2DevMethod& process, std::initializer_list<int> channels) {
  // Device values run against ink amounts: 1 leaves the paper bare and 0 is solid.
  std::vector<double> device(process.GetNrChannels(), 1.0);
  for (const int channel : channels) device[channel] = 0;
  Lab lab{};
  process.ToLab(device, lab);
  return lab;
}

// The way from the paper to an ink's solid.
Eigen::Vector3d WayOf(const TXYZ2DevMethod& process, int channel) {
  const auto [L, a, b] = PrintSolids(process, {channel});
  // Takes the paper as Lab 100, 0, 0, whatever the process prints without ink.
  return {L - 100, a, b};
}

}  // namespace

bool IsBlack(const TXYZ2DevMethod& process, int channel) {
  constexpr double kMostChroma = 20;
  const auto [L, a, b] = PrintSolids(process, {channel});
  return std::hypot(a, b) < kMostChroma;
}

int FindBlackInk(const TXYZ2DevMethod& process) {
  int darkest = -1;
  double least = 0;
  for (int channel = 0; channel < process.GetNrChannels(); ++channel) {
    const auto [L, a, b] = PrintSolids(process, {channel});
    // Chroma counts too: a solid at Lab 40, 0, 0 wins over a darker blue at 25, 20, -45, whose
    // distance is 55. On a tie the earlier channel stays, and without channels the answer is -1.
    const double distance = std::hypot(L, a, b);
    if (darkest >= 0 && distance >= least) continue;
    darkest = channel;
    least = distance;
  }
  return darkest;
}

std::vector<int> FindDarkeners(const TXYZ2DevMethod& process, std::span<const int> colours) {
  const int count = static_cast<int>(colours.size());
  // With fewer than three colours no triple is tried, and these are returned as they are.
  std::vector<int> darkest(colours.begin(), colours.begin() + std::min(count, 3));
  double least = std::numeric_limits<double>::infinity();
  for (int i = 0; i < count; ++i)
    for (int j = i + 1; j < count; ++j)
      for (int k = j + 1; k < count; ++k) {
        const auto [L, a, b] = PrintSolids(process, {colours[i], colours[j], colours[k]});
        if (const double distance = std::hypot(L, a, b); distance < least) {
          least = distance;
          darkest = {colours[i], colours[j], colours[k]};
        }
      }
  return darkest;
}

std::vector<McPrimaryCombination> MakeCombinations(const TXYZ2DevMethod& process, int black,
                                                   std::span<const int> colours) {
  // Of inks that go the same way from the paper the strongest counts, and black before all others.
  constexpr double kSameWay = 0.3;
  std::vector<std::pair<int, Eigen::Vector3d>> ways;
  for (const int channel : colours) ways.emplace_back(channel, WayOf(process, channel));
  // The longest way comes first, so that the loop below keeps the strongest ink of a direction and
  // drops the weaker ones.
  std::ranges::stable_sort(ways, std::greater(), [](const auto& way) { return way.second.norm(); });
  std::vector<Eigen::Vector3d> taken;
  if (black >= 0) taken.push_back(WayOf(process, black).normalized());
  std::vector<int> distinct;
  for (const auto& [channel, way] : ways) {
    const Eigen::Vector3d direction = way.normalized();
    // Between unit vectors, a distance of 0.3 is an angle of about 17 degrees.
    if (std::ranges::any_of(taken, [&](const auto& other) { return (other - direction).norm() < kSameWay; }))
      continue;
    taken.push_back(direction);
    distinct.push_back(channel);
  }

  const McUmbrella umbrella(static_cast<int>(distinct.size()), [&](int i, int j) {
    return PrintSolids(process, {distinct[i], distinct[j]});
  });
  auto groups = umbrella.GetTopParts();
  groups.insert(groups.end(), umbrella.GetSideParts().begin(), umbrella.GetSideParts().end());
  // The umbrella numbers the inks by their place in distinct. These places become channels here,
  // while negative ones stay, as they stand for no ink.
  for (auto& group : groups)
    for (int* ink : {&group.first, &group.second, &group.solid})
      if (*ink >= 0) *ink = distinct[*ink];
  if (groups.empty()) groups.emplace_back();
  return groups;
}
