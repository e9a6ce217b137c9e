#include "platform/numeric/lab_black_table.h"

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

namespace {

constexpr int kInputs = 4;

// Colours of one lightness lie side by side.
struct Axis {
  float start, step;
  int points;
};
constexpr std::array<Axis, kInputs> kAxes{{{0, 1 / 16.0F, 17}, {0, 2, 65}, {-128, 2, 129}, {-128, 2, 129}}};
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
    Part& part = table_.parts_[entry % kLabs % table_.parts_.size()];
    const std::scoped_lock lock(part.mutex);
    inks_.resize(table_.inks_);
    if (table_.entries_.Find(entry, inks_)) return true;
    if (!print_) print_ = table_.makePrint_();
    std::array<double, kInputs> colour;
    for (int i = 0; i < kInputs; ++i)
      colour[i] = kAxes[i].start + kAxes[i].step * table_.entries_.GetIndex(entry, i);
    const auto& [black, l, a, b] = colour;
    if (!print_({l, a, b}, black, part.ofLabs[entry % kLabs], inks_)) return false;
    table_.entries_.Set(entry, inks_);
    return true;
  }

 private:
  const LabBlackTable& table_;
  const std::stop_token& end_;
  Print print_;
  std::vector<float> inks_;
};

LabBlackTable::LabBlackTable(std::size_t inks, MakePrint makePrint, PointsBetween::Correct correct)
    : inks_(inks), makePrint_(std::move(makePrint)), entries_(kPoints, inks, PagesOfTable::large) {
  if (correct) between_.emplace(inks, kInputs, std::move(correct));
}

bool LabBlackTable::MixBetween(const SparsePoints::Colours& colours, std::size_t colour,
                               Calculation& calculation, PointsBetween::Recent& recent, float* inks) const {
  // Points between take black last.
  constexpr std::array<int, kInputs> kInputOf{1, 2, 3, 0};
  PointsBetween::Place place{};
  for (int i = 0; i < kInputs; ++i) {
    const int at = colours.places[kInputOf[i]][colour];
    place.cell += std::uint64_t{entries_.GetStep(kInputOf[i])} * (at >> SparsePoints::kPartBits);
    place.parts[i] = static_cast<float>(at % SparsePoints::kParts) / SparsePoints::kParts;
  }
  std::vector<float> corner;
  const auto findCorner = [&](unsigned inputs) -> const float* {
    std::uint64_t entry = place.cell;
    for (int i = 0; i < kInputs; ++i)
      if (inputs >> i & 1) entry += entries_.GetStep(kInputOf[i]);
    const auto number = static_cast<std::uint32_t>(entry);
    corner.resize(inks_);
    const bool isThere =
        entries_.Find(number, corner) || (calculation.Calculate(number) && entries_.Find(number, corner));
    return isThere ? corner.data() : nullptr;
  };
  return between_->Mix(place, std::ref(findCorner), recent, inks);
}

bool LabBlackTable::Interpolate(std::array<const float*, 4> planes, std::size_t count, float* out,
                                const std::stop_token& end) const {
  Calculation calculation(*this, end);
  PointsBetween::Recent recent;
  SparsePoints::Colours colours;
  const auto calculate = [&](std::uint32_t entry) { return calculation.Calculate(entry); };
  std::ranges::rotate(planes, planes.end() - 1);
  for (; count > 0; count -= colours.count, out += colours.count * inks_) {
    colours.count = std::min(count, SparsePoints::kColours);
    for (int i = 0; i < kInputs; ++i) {
      const auto& [start, step, points] = kAxes[i];
      SparsePoints::FindPlaces(planes[i], colours.count, start, step, points, colours.places[i]);
      planes[i] += colours.count;
    }
    if (!entries_.Interpolate(colours, calculate)) return false;
    entries_.TakePixels(colours, out);
    for (std::size_t p = 0; between_ && p < colours.count; ++p)
      if (colours.areApart[p] && !MixBetween(colours, p, calculation, recent, out + p * inks_)) return false;
  }
  return true;
}
