#pragma once

#include <random>
#include <string>

#include "measure.h"
#include "platform/numeric/cluster_group.h"
#include "platform/parallel/parallel_for.h"
#include "support/press.h"

namespace clusters {

using Colour = std::array<double, 3>;
using Device = std::array<double, 4>;
using Group = std::unique_ptr<TClusterGroup>;

inline Group MakeGroup(int inks, const std::vector<Device>& devices, const std::vector<Colour>& colours) {
  auto group = TClusterGroup::Create(inks, 0, 100, 0.25, -500, 500, 0.25, -200, 200, 0.25, 6000);
  for (std::size_t i = 0; i < devices.size(); ++i)
    group->AddPoint(std::span(devices[i]).first(inks), colours[i]);
  group->UpdateForAddedPoints();
  return group;
}

inline Colour Print(const Device& device) {
  static const Press press;
  return press.Lab(device);
}

inline std::vector<Colour> Print(const std::vector<Device>& devices) {
  std::vector<Colour> colours(devices.size());
  std::ranges::transform(devices, colours.begin(), [](const Device& device) { return Print(device); });
  return colours;
}

// Every mixture of three inks, without black.
inline std::vector<Device> Grid(int levels) {
  std::vector<Device> devices;
  for (int k = 0; k < levels; ++k)
    for (int j = 0; j < levels; ++j)
      for (int i = 0; i < levels; ++i)
        devices.push_back({i / (levels - 1.0), j / (levels - 1.0), k / (levels - 1.0), 1});
  return devices;
}

// Three sectors of hue, each by hue, chroma and darkness; the darker, the more of the grey is black ink.
inline std::vector<Device> Sectors(int levels) {
  std::vector<Device> devices;
  for (int sector = 0; sector < 3; ++sector) {
    for (const auto& [hue, chroma, darkness, unused] : Grid(levels)) {
      const double black = darkness * darkness, grey = darkness - black;
      const auto paper = [grey, chroma = chroma](double ink) {
        return std::max(0.0, 1 - grey - chroma * std::min(1.0, 2 * ink));
      };
      Device device;
      device[sector] = paper(0);
      device[(sector + 1) % 3] = paper(hue);
      device[(sector + 2) % 3] = paper(1 - hue);
      device[3] = 1 - black;
      devices.push_back(device);
    }
  }
  return devices;
}

// Calls work(i) for every i below `count`, on all threads against one. `amount` is what all calls do
// together.
template <class Work>
void Compare(const Comparison& comparison, const std::string& name, int count, double amount, Work work) {
  const auto some = [&](int first, int end) {
    for (int i = first; i < end; ++i) work(i);
    return 0;
  };
  comparison.Run(
      name.c_str(), amount, [&] { TQor::ParallelFor(some, count, 1); }, [&] { some(0, count); });
}

}  // namespace clusters

// Ink amounts for Lab colours: a line for each case with its name, millions of colours a second on all
// threads and on one, and their ratio.
inline void CompareClusters(const Comparison& comparison) {
  using namespace clusters;
  constexpr int kColours = 20'000;
  std::mt19937 random(1);
  std::uniform_real_distribution unit(0.0, 1.0), chroma(-128.0, 128.0);
  std::vector<Colour> anywhere(kColours);
  for (Colour& lab : anywhere) lab = {100 * unit(random), chroma(random), chroma(random)};

  const auto compare = [&](const std::string& name, const std::vector<Device>& devices, int inks) {
    const auto samples = Print(devices);
    const auto group = MakeGroup(inks, devices, samples);
    std::vector<Colour> printable(kColours);
    for (Colour& lab : printable) {
      Device device = devices[random() % devices.size()];
      for (int i = 0; i < inks; ++i) device[i] = std::clamp(device[i] + unit(random) / 25 - 0.02, 0.0, 1.0);
      lab = Print(device);
    }
    const auto nearest = [&](const std::vector<Colour>& colours) {
      return [&](int i) {
        Device found;
        group->InterpolateNParPenal(colours[i], found);
      };
    };
    Compare(comparison, name + ", printable", kColours, kColours, nearest(printable));
    Compare(comparison, name + ", anywhere", kColours, kColours, nearest(anywhere));
    if (inks > 3) return;
    Compare(comparison, name + ", keep hue", kColours, kColours, [&](int i) {
      Device found;
      group->InterpolatePar(anywhere[i], std::array{0.0, -anywhere[i][2], anywhere[i][1], 0.0}, found);
    });
    Compare(comparison, name + ", keep lightness", kColours, kColours, [&](int i) {
      Device found;
      group->InterpolatePar(anywhere[i], std::array{1.0, 0.0, 0.0, -anywhere[i][0]}, found);
    });
  };
  compare("17 levels", Grid(17), 3);
  compare("33 levels", Grid(33), 3);
  compare("scattered samples", Sectors(25), 4);

  constexpr int kGroups = 256;  // one for every black level of an inverted press
  const auto devices = Grid(17);
  const auto colours = Print(devices);
  Compare(comparison, "17 levels, samples made ready", kGroups, kGroups * devices.size(),
          [&](int) { MakeGroup(3, devices, colours); });
}
