/*
 * Samples a process of four inks at regular levels and answers from the samples afterwards. A
 * sample's index is the sum of each ink's level times its stride, and all methods rely on that
 * numbering: interpolation finds the corners of a cell by it, slices pick the samples where one
 * ink has a given level, and surfaces name their corners by it. So the inks of a colour found on a
 * surface can be read back from the indices alone.
 */
#include "separation/ink_grid.h"

#include <algorithm>
#include <cmath>
#include <set>

#include <Eigen/Core>

#include "platform/numeric/cluster_group.h"
#include "platform/numeric/finite.h"
#include "platform/parallel/parallel_for.h"
#include "separation/txyz2devmethod.h"

InkGrid::InkGrid(int levels) : levels_(levels) {
  int points = 1;
  // With 9 levels the strides are 1, 9, 81 and 729, for 6561 points. There must be at least 2
  // levels, as ValueOf divides by one less.
  for (int& stride : strides_) {
    stride = points;
    points *= levels;
  }
  labs_.resize(points);
}

std::unique_ptr<const InkGrid> InkGrid::Make(const TXYZ2DevMethod& process, int levels) {
  std::unique_ptr<InkGrid> grid(new InkGrid(levels));
  // The process gets what two inks print together in one call.
  const int rows = levels * levels;
  // A row fixes the last two inks and i runs through the first two, so row * rows + i is the index
  // by strides: with 9 levels, row 10 and i 20 give point 830, at levels 2, 2, 1, 1. Tasks write
  // separate rows and need no lock, but they call the process at the same time.
  const auto print = [&](int first, int end) {
    std::vector<double> device, lab(3 * rows);
    for (int row = first; row < end; ++row) {
      device.clear();
      for (int i = 0; i < rows; ++i)
        for (const int level : {i % levels, i / levels, row % levels, row / levels})
          device.push_back(grid->ValueOf(level));
      if (!process.ToLab(device, lab)) return -1;
      if (!AllFinite(lab)) return -1;
      for (int i = 0; i < rows; ++i)
        std::ranges::transform(std::span(lab).subspan(3 * i, 3), grid->labs_[row * rows + i].begin(),
                               [](double value) { return static_cast<float>(value); });
    }
    return 0;
  };
  if (TQor::ParallelFor(print, rows, 1) != 0) return nullptr;
  return grid;
}

InkGrid::Print InkGrid::At(const Inks& inks) const {
  using Lab = Eigen::Array4f;  // and nothing
  int cell = 0;
  std::array<float, kInks> far;
  for (int i = 0; i < kInks; ++i) {
    const double place = inks[i] * (levels_ - 1);
    // The last cell also takes the value 1: with 9 levels, 0.3 lies 0.4 into cell 2, and 1 lies at
    // the far end of cell 7. Values outside 0 to 1 are extrapolated from the outermost cell.
    const int level = std::clamp(static_cast<int>(place), 0, levels_ - 2);
    cell += level * strides_[i];
    far[i] = static_cast<float>(place - level);
  }
  // Each ink halves the corners of the cell, and the slopes that the inks before it left.
  constexpr int kCorners = 1 << kInks;
  Lab at[kCorners], slopes[kInks][kCorners / 2];
  for (int corner = 0; corner < kCorners; ++corner) {
    int point = cell;
    for (int i = 0; i < kInks; ++i) point += (corner >> i & 1) * strides_[i];
    at[corner] = Lab::Map(labs_[point].data());
  }
  // Bit i of a corner tells whether ink i is at its upper level. Folding the lowest bit each time
  // leaves the next ink in that place, from 16 corners down to 1. Results can overwrite their
  // input, since entry k is written after 2k and 2k + 1 are read, and later steps read only higher
  // entries.
  for (int ink = 0, half = kCorners / 2; ink < kInks; ++ink, half /= 2) {
    for (int k = 0; k < half; ++k) {
      slopes[ink][k] = at[2 * k + 1] - at[2 * k];
      at[k] = at[2 * k] + far[ink] * slopes[ink][k];
    }
    for (int before = 0; before < ink; ++before)
      for (int k = 0; k < half; ++k) {
        const Lab low = slopes[before][2 * k];
        slopes[before][k] = low + far[ink] * (slopes[before][2 * k + 1] - low);
      }
  }
  Print print;
  std::copy_n(at[0].data(), 3, print.lab.begin());
  for (int ink = 0; ink < kInks; ++ink) {
    // So far the slopes are per cell, which is 1 / (levels - 1) wide in device values.
    const Lab slope = static_cast<float>(levels_ - 1) * slopes[ink][0];
    std::copy_n(slope.data(), 3, print.slopes[ink].begin());
  }
  return print;
}

InkGrid::Slice InkGrid::MakeSlice(int ink, int level) const {
  constexpr double kStep = 0.5;  // how far beyond the samples a colour still counts as inside
  Slice slice{ink, ValueOf(level), 1e9, -1e9, nullptr};
  auto colours = TClusterGroup::Create(kInks - 1, 0, 100, kStep, -500, 500, kStep, -200, 200, kStep, 0);
  for (std::size_t point = 0; point < labs_.size(); ++point) {
    const auto levelOf = [&](int i) { return static_cast<int>(point) / strides_[i] % levels_; };
    if (levelOf(ink) != level) continue;
    std::array<double, kInks - 1> others;
    for (int i = 0, other = 0; i < kInks; ++i)
      if (i != ink) others[other++] = ValueOf(levelOf(i));
    const auto [L, a, b, nothing] = labs_[point];
    // Points are added in grid order, so the first of the other inks runs fastest. MakeSurface
    // counts on this when it turns their numbers back into grid points.
    colours->AddPoint(others, std::array<double, 3>{L, a, b});
    slice.darkest = std::min<double>(slice.darkest, L);
    slice.lightest = std::max<double>(slice.lightest, L);
  }
  colours->UpdateForAddedPoints();
  slice.colours = std::move(colours);
  return slice;
}

LabSurface InkGrid::MakeSurface(std::span<const Slice* const> slices) const {
  std::vector<LabSurface::Samples> triangles;
  for (const Slice* slice : slices) {
    // Puts the level of the slice's ink back between those of the others: with 9 levels, point 100
    // of the slice of ink 1 at level 4 has the others at 1, 2 and 1, and becomes 36 + 1 + 162 +
    // 729 = 928.
    const auto pointOf = [&](std::uint32_t point) {
      std::uint32_t found =
          static_cast<std::uint32_t>(std::lround(slice->value * (levels_ - 1))) * strides_[slice->ink];
      for (int ink = 0; ink < kInks; ++ink)
        if (ink != slice->ink) {
          found += point % levels_ * strides_[ink];
          point /= levels_;
        }
      return found;
    };
    for (auto triangle : slice->colours->GetSurface()) {
      std::ranges::transform(triangle, triangle.begin(), pointOf);
      // In a fixed order of corners, the same triangle from two slices compares equal, however
      // each slice lists it.
      std::ranges::sort(triangle);
      triangles.push_back(triangle);
    }
  }
  // Slices that meet share them.
  std::ranges::sort(triangles);
  const auto [first, last] = std::ranges::unique(triangles);
  triangles.erase(first, last);
  return {std::span(labs_.front().data(), 4 * labs_.size()), 4, std::move(triangles)};
}

Mixture::Points InkGrid::LabsOf(const LabSurface& surface) const {
  // Neighbouring triangles share corners; the set keeps each sample once.
  std::set<std::uint32_t> samples;
  for (const auto& triangle : surface.GetTriangles()) samples.insert(triangle.begin(), triangle.end());
  Mixture::Points labs(samples.size(), 3);
  Eigen::Index row = 0;
  for (const std::uint32_t sample : samples)
    labs.row(row++) = Eigen::Vector3f::Map(labs_[sample].data()).cast<double>();
  return labs;
}

InkGrid::Inks InkGrid::InksOf(const LabSurface::Found& mixture) const {
  Inks inks{};
  // Mixes the device values of the samples by the weights with which their colours mix, so the
  // inks are linear between samples, as in At.
  for (int ink = 0; ink < kInks; ++ink)
    for (std::size_t i = 0; i < mixture.samples.size(); ++i)
      inks[ink] +=
          mixture.weights[i] * ValueOf(static_cast<int>(mixture.samples[i]) / strides_[ink] % levels_);
  return inks;
}
