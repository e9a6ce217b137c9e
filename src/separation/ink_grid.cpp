#include "separation/ink_grid.h"

#include <algorithm>
#include <cmath>

#include "platform/numeric/cluster_group.h"
#include "platform/numeric/finite.h"
#include "platform/parallel/parallel_for.h"
#include "separation/txyz2devmethod.h"

InkGrid::InkGrid(int levels) : levels_(levels) {
  int points = 1;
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
  int cell = 0;
  Inks far;
  for (int i = 0; i < kInks; ++i) {
    const double place = inks[i] * (levels_ - 1);
    const int level = std::clamp(static_cast<int>(place), 0, levels_ - 2);
    cell += level * strides_[i];
    far[i] = place - level;
  }
  Print print{};
  for (int corner = 0; corner < 1 << kInks; ++corner) {
    int point = cell;
    double weight = 1;
    Inks change;  // of the weight
    change.fill(levels_ - 1);
    for (int i = 0; i < kInks; ++i) {
      const bool isFar = corner >> i & 1;
      const double share = isFar ? far[i] : 1 - far[i];
      if (isFar) point += strides_[i];
      weight *= share;
      for (int j = 0; j < kInks; ++j) change[j] *= i != j ? share : isFar ? 1 : -1;
    }
    for (int axis = 0; axis < 3; ++axis) {
      const double value = labs_[point][axis];
      print.lab[axis] += weight * value;
      for (int i = 0; i < kInks; ++i) print.slopes[i][axis] += change[i] * value;
    }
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
    const auto [L, a, b] = labs_[point];
    colours->AddPoint(others, std::array<double, 3>{L, a, b});
    slice.darkest = std::min<double>(slice.darkest, L);
    slice.lightest = std::max<double>(slice.lightest, L);
  }
  colours->UpdateForAddedPoints();
  slice.colours = std::move(colours);
  return slice;
}
