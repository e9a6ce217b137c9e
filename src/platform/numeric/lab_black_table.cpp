#include "platform/numeric/lab_black_table.h"

#include <algorithm>
#include <new>
#include <utility>

#include "platform/numeric/corners.h"

namespace {

constexpr int kInputs = 4;

struct Axis {
  double start, step;
  std::size_t entries;
};
constexpr std::array<Axis, kInputs> kAxes{{{0, 2, 65}, {-128, 2, 129}, {-128, 2, 129}, {0, 1 / 16.0, 17}}};

// Between neighbouring entries: the last axis moves fastest.
constexpr std::array<std::uint64_t, kInputs> kSteps = [] {
  std::array<std::uint64_t, kInputs> steps{};
  std::uint64_t step = 1;
  for (int i = kInputs; i-- > 0; step *= kAxes[i].entries) steps[i] = step;
  return steps;
}();
constexpr std::size_t kEntries = kSteps[0] * kAxes[0].entries;

// Colours beyond an end get what the end holds, and NaN what the first one does.
ColourBlock::Position FindPosition(int axis, float value) {
  const auto& [start, step, entries] = kAxes[axis];
  const double place = std::min(std::max(0.0, (value - start) / step), entries - 1.0);
  const auto cell = static_cast<std::size_t>(place);
  return ColourBlock::MakePosition(static_cast<std::uint32_t>((place - cell) * ColourBlock::kWhole),
                                   cell * kSteps[axis]);
}

}  // namespace

// Of the entries that one call misses.
class LabBlackTable::Calculation {
 public:
  Calculation(const LabBlackTable& table, const std::stop_token& end) : table_(table), end_(end) {}

  bool Ensure(std::size_t entry) {
    if (table_.IsThere(entry)) return true;
    if (end_.stop_requested()) return false;
    const std::scoped_lock lock(table_.parts_[entry % table_.parts_.size()]);
    if (table_.IsThere(entry)) return true;
    if (!print_) print_ = table_.makePrint_();
    std::array<double, kInputs> colour;
    for (int i = 0; i < kInputs; ++i)
      colour[i] = kAxes[i].start + kAxes[i].step * (entry / kSteps[i] % kAxes[i].entries);
    float* const values = table_.Get(entry);
    std::fill_n(values, table_.stride_, 0.0f);
    if (!print_({colour[0], colour[1], colour[2]}, colour[3], {values, table_.inks_})) return false;
    std::atomic_ref(table_.isThere_[entry]).store(true, std::memory_order_release);
    return true;
  }

 private:
  const LabBlackTable& table_;
  const std::stop_token& end_;
  Print print_;
};

LabBlackTable::LabBlackTable(std::size_t inks, MakePrint makePrint)
    : inks_(inks),
      stride_(InFours(inks)),
      makePrint_(std::move(makePrint)),
      values_(std::make_unique_for_overwrite<float[]>(kEntries * stride_)),
      isThere_(static_cast<bool*>(std::calloc(kEntries, sizeof(bool)))) {
  if (!isThere_) throw std::bad_alloc();
}

bool LabBlackTable::Interpolate(std::array<const float*, 4> planes, std::size_t count, float* out,
                                const std::stop_token& end) const {
  Calculation calculation(*this, end);
  ColourBlock block;
  for (std::size_t size; count > 0; count -= size) {
    size = std::min(count, ColourBlock::kColours);
    for (int i = 0; i < kInputs; ++i) {
      for (std::size_t p = 0; p < size; ++p) block.positions[i][p] = FindPosition(i, planes[i][p]);
      planes[i] += size;
    }
    FindCorners(kInputs, kSteps.data(), size, block);
    for (std::size_t p = 0; p < size; ++p, out += inks_) {
      const float* corners[kInputs + 1];
      for (int k = 0; k <= kInputs; ++k) {
        if (!calculation.Ensure(block.corners[k][p])) return false;
        corners[k] = Get(block.corners[k][p]);
      }
      MixColour(block, p, kInputs, corners, inks_, out);
    }
  }
  return true;
}
