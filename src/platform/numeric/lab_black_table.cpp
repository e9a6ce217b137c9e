/*
 * Turns pixels of L, a, b and black into inks by interpolating in a table that fills while it is
 * used. Interpolate works block by block and hands an entry the table misses to a Calculation that
 * lives for this one call. An entry that lies between two others first gets those by recursion and
 * then starts from their mean. Threads share the entries; a lock chosen by the Lab keeps two of
 * them from printing the same entry.
 */
#include "platform/numeric/lab_black_table.h"

#include <algorithm>
#include <numeric>
#include <utility>
#include <vector>

namespace {

constexpr int kInputs = 4;

// Colours of one lightness lie side by side.
struct Axis {
  float start, step;
  int points;
};
constexpr std::array<Axis, kInputs> kAxes{{{0, 1 / 16.0F, 17}, {0, 1, 129}, {-128, 1, 257}, {-128, 1, 257}}};
constexpr std::array kPoints{kAxes[0].points, kAxes[1].points, kAxes[2].points, kAxes[3].points};
constexpr std::uint32_t kLabs = kPoints[1] * kPoints[2] * kPoints[3];

}  // namespace

// Of the entries that one call misses.
class LabBlackTable::Calculation {
 public:
  Calculation(const LabBlackTable& table, const std::stop_token& end) : table_(table), end_(end) {}

  // False when it fails.
  bool Calculate(std::uint32_t entry) {
    if (end_.stop_requested()) return false;
    std::vector<float> inks(table_.inks_), others(table_.inks_);
    const std::uint32_t half = FindHalfStep(entry);
    if (half > 0) {
      // Both neighbours are found before the lock is taken: one may belong to the same part, and a
      // thread can't lock a std::mutex twice.
      if (!Find(entry - half, inks) || !Find(entry + half, others)) return false;
      std::ranges::transform(inks, others, inks.begin(),
                             [](float a, float b) { return std::midpoint(a, b); });
    }
    // Black is the first axis, so the remainder numbers the Lab alone, and all its amounts of
    // black share one part.
    Part& part = (*table_.parts_)[entry % kLabs % table_.parts_->size()];
    const std::scoped_lock lock(part.mutex);
    // Another thread may have set the entry during the wait for the lock.
    if (table_.entries_.Find(entry, others)) return true;
    if (!print_) print_ = table_.makePrint_();
    std::array<double, kInputs> colour;
    for (int i = 0; i < kInputs; ++i)
      colour[i] = kAxes[i].start + kAxes[i].step * static_cast<float>(table_.entries_.GetIndex(entry, i));
    const auto& [black, l, a, b] = colour;
    if (!print_({l, a, b}, black, part.ofLabs[entry % kLabs], half > 0 ? Known::mixture : Known::nothing,
                inks))
      return false;
    table_.entries_.Set(entry, inks);
    return true;
  }

 private:
  // To the entries that this one lies between; 0 for none.
  std::uint32_t FindHalfStep(std::uint32_t entry) const {
    std::array<int, kInputs> indices;
    for (int i = 0; i < kInputs; ++i) indices[i] = table_.entries_.GetIndex(entry, i);
    // With own_ 4, indices 0, 2, 5, 4 are odd at width 1 on the third input only, so the
    // neighbours have 4 and 6 there. The one with 6 is odd at width 2 on two inputs and lies
    // between 0, 0, 4, 4 and 0, 4, 8, 4. The width grows with each recursion, which ends at
    // multiples of own_.
    for (int width = 1; width < table_.own_; width *= 2) {
      std::uint32_t step = 0;
      for (int i = 0; i < kInputs; ++i)
        if (indices[i] / width % 2 == 1) step += width * table_.entries_.GetStep(i);
      if (step > 0) return step;
    }
    return 0;
  }
  bool Find(std::uint32_t entry, std::span<float> inks) {
    return table_.entries_.Find(entry, inks) || (Calculate(entry) && table_.entries_.Find(entry, inks));
  }

  const LabBlackTable& table_;
  const std::stop_token& end_;
  Print print_;
};

LabBlackTable::LabBlackTable(std::size_t inks, int own, MakePrint makePrint)
    : inks_(inks),
      own_(own),
      makePrint_(std::move(makePrint)),
      entries_(kPoints, inks, PagesOfTable::small) {}

bool LabBlackTable::Interpolate(std::array<const float*, 4> planes, std::size_t count, float* out,
                                const std::stop_token& end) const {
  Calculation calculation(*this, end);
  SparsePoints::Colours colours;
  const auto calculate = [&](std::uint32_t entry) { return calculation.Calculate(entry); };
  // Black comes last from the caller but is the first axis here.
  std::ranges::rotate(planes, planes.end() - 1);
  for (std::size_t first = 0; first < count; first += colours.count) {
    colours.count = std::min(count - first, SparsePoints::kColours);
    for (int i = 0; i < kInputs; ++i) {
      const auto& [start, step, points] = kAxes[i];
      SparsePoints::FindPlaces(planes[i] + first, colours.count, start, step, points, colours.places[i]);
    }
    if (!entries_.Interpolate(colours, calculate)) return false;
    entries_.TakePixels(colours, out + first * inks_);
  }
  return true;
}
