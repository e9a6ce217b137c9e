#include "platform/numeric/lab_black_table.h"

#include <algorithm>
#include <new>
#include <utility>
#include <vector>

namespace {

constexpr int kInputs = 4;

struct Axis {
  float start, step;
  int entries;
  std::uint64_t numbers = entries;  // that they take
};
// With some room behind each Lab its own number is found without a division.
constexpr std::uint64_t kPerLab = 32;
constexpr std::array<Axis, kInputs> kAxes{
    {{0, 2, 65}, {-128, 2, 129}, {-128, 2, 129}, {0, 1 / 16.0F, 17, kPerLab}}};

// Between neighbouring entries: the last axis moves fastest.
constexpr std::array<std::uint64_t, kInputs> kSteps = [] {
  std::array<std::uint64_t, kInputs> steps{};
  std::uint64_t step = 1;
  for (int i = kInputs; i-- > 0; step *= kAxes[i].numbers) steps[i] = step;
  return steps;
}();
constexpr std::size_t kLabs = kSteps[0] / kPerLab * kAxes[0].entries;

// Colours beyond an end get what the end holds, and NaN what the first one does.
ColourBlock::Position FindPosition(int axis, float value) {
  const auto& [start, step, entries, numbers] = kAxes[axis];
  const float place = std::min(std::max(0.0F, (value - start) * (1 / step)), static_cast<float>(entries - 1));
  const int cell = static_cast<int>(place);
  return ColourBlock::MakePosition(static_cast<std::uint32_t>((place - cell) * ColourBlock::kWhole),
                                   cell * kSteps[axis]);
}

bool IsThere(float& first) { return std::atomic_ref(first).load(std::memory_order_acquire) != 0; }

}  // namespace

// Of the entries that one call misses.
class LabBlackTable::Calculation {
 public:
  Calculation(const LabBlackTable& table, const std::stop_token& end) : table_(table), end_(end) {}

  // Null when it fails.
  float* Calculate(std::size_t entry) {
    if (end_.stop_requested()) return nullptr;
    const std::size_t lab = entry / kPerLab;
    const std::scoped_lock lock(table_.parts_[lab % table_.parts_.size()]);
    const std::uint32_t known = table_.FindRow(lab), row = known ? known : table_.AddRow(lab);
    float* const values = table_.GetValues(row, entry);
    if (known && IsThere(*values)) return values;
    if (!print_) print_ = table_.makePrint_();
    std::array<double, kInputs> colour;
    for (int i = 0; i < kInputs; ++i)
      colour[i] = kAxes[i].start + kAxes[i].step * static_cast<double>(entry / kSteps[i] % kAxes[i].numbers);
    inks_.resize(table_.inks_);
    if (!print_({colour[0], colour[1], colour[2]}, colour[3], table_.ofLabs_[row], inks_)) return nullptr;
    for (float& ink : inks_) ink += 1;
    // Conversions look at the first value without the lock: it comes last.
    std::copy(inks_.begin() + 1, inks_.end(), values + 1);
    std::atomic_ref(*values).store(inks_[0], std::memory_order_release);
    return values;
  }

 private:
  const LabBlackTable& table_;
  const std::stop_token& end_;
  Print print_;
  std::vector<float> inks_;
};

LabBlackTable::LabBlackTable(std::size_t inks, MakePrint makePrint, PointsBetween::Correct correct)
    : inks_(inks),
      stride_(InFours(inks)),
      makePrint_(std::move(makePrint)),
      rows_(MakeLargeTable<std::uint32_t>(kLabs)),
      values_(MakeLargeTable<float>((kLabs + 1) * kAxes.back().entries * stride_)),
      ofLabs_(MakeLargeTable<std::any>(kLabs + 1)) {
  if (!correct) return;
  between_.emplace(inks, kInputs, [correct = std::move(correct)](auto corners, auto shares, auto mixture) {
    std::vector<float> amounts(corners.begin(), corners.end());
    for (float& ink : amounts) ink -= 1;
    for (float& ink : mixture) ink -= 1;
    correct(amounts, shares, mixture);
    for (float& ink : mixture) ink += 1;
  });
}

LabBlackTable::~LabBlackTable() { std::destroy_n(&ofLabs_[1], rowsUsed_.load()); }

std::uint32_t LabBlackTable::FindRow(std::size_t lab) const {
  return std::atomic_ref(rows_[lab]).load(std::memory_order_relaxed);
}

std::uint32_t LabBlackTable::AddRow(std::size_t lab) const {
  const std::uint32_t row = ++rowsUsed_;
  std::construct_at(&ofLabs_[row]);
  std::atomic_ref(rows_[lab]).store(row, std::memory_order_relaxed);
  return row;
}

float* LabBlackTable::GetValues(std::uint32_t row, std::size_t entry) const {
  return &values_[(row * std::size_t{kAxes.back().entries} + entry % kPerLab) * stride_];
}

bool LabBlackTable::MixBetween(const ColourBlock& block, std::size_t colour, Calculation& calculation,
                               PointsBetween::Recent& recent, float* inks) const {
  PointsBetween::Place place{};
  for (int i = 0; i < kInputs; ++i) {
    const ColourBlock::Position position = block.positions[i][colour];
    place.cell += ColourBlock::NumberOf(position);
    place.parts[i] = static_cast<float>(ColourBlock::DistanceOf(position)) / ColourBlock::kWhole;
  }
  return between_->Mix(
      place,
      [&](unsigned inputs) -> const float* {
        std::uint64_t entry = place.cell;
        for (int i = 0; i < kInputs; ++i)
          if (inputs >> i & 1) entry += kSteps[i];
        float* const values = GetValues(FindRow(entry / kPerLab), entry);
        return IsThere(*values) ? values : calculation.Calculate(entry);
      },
      recent, inks);
}

bool LabBlackTable::Interpolate(std::array<const float*, 4> planes, std::size_t count, float* out,
                                const std::stop_token& end) const {
  Calculation calculation(*this, end);
  PointsBetween::Recent recent;
  ColourBlock block;
  float* corners[ColourBlock::kColours][kInputs + 1];
  for (std::size_t size; count > 0; count -= size) {
    size = std::min(count, ColourBlock::kColours);
    for (int i = 0; i < kInputs; ++i) {
      for (std::size_t p = 0; p < size; ++p) block.positions[i][p] = FindPosition(i, planes[i][p]);
      planes[i] += size;
    }
    FindCorners(kInputs, kSteps.data(), size, block);
    // The processor fetches those of the whole block at the same time.
    for (int k = 0; k <= kInputs; ++k)
      for (std::size_t p = 0; p < size; ++p) {
        const std::uint64_t entry = block.corners[k][p];
        corners[p][k] = GetValues(FindRow(entry / kPerLab), entry);
        __builtin_prefetch(corners[p][k]);
      }
    for (std::size_t p = 0; p < size; ++p, out += inks_) {
      for (int k = 0; k <= kInputs; ++k)
        if (float*& corner = corners[p][k]; !IsThere(*corner)) {
          corner = calculation.Calculate(block.corners[k][p]);
          if (!corner) return false;
        }
      if (!between_ || !between_->Concern(corners[p]))
        MixColour(block, p, kInputs, corners[p], inks_, out);
      else if (!MixBetween(block, p, calculation, recent, out))
        return false;
      for (std::size_t ink = 0; ink < inks_; ++ink) out[ink] -= 1;
    }
  }
  return true;
}
