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
// Cells take black last.
constexpr std::array<int, kInputs> kOrder{1, 2, 3, 0};
constexpr std::uint32_t kLabs = kPoints[1] * kPoints[2] * kPoints[3];

}  // namespace

// Of the entries that one call misses.
class LabBlackTable::Calculation {
 public:
  Calculation(const LabBlackTable& table, const std::stop_token& end) : table_(table), end_(end) {}

  // False when it fails.
  bool Calculate(std::uint32_t entry) {
    if (end_.stop_requested()) return false;
    Part& part = (*table_.parts_)[entry % kLabs % table_.parts_->size()];
    const std::scoped_lock lock(part.mutex);
    inks_.resize(table_.values_);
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

LabBlackTable::LabBlackTable(std::size_t inks, MakePrint makePrint, BentCells::Correct correct)
    : inks_(inks),
      values_(inks + (correct != nullptr)),
      makePrint_(std::move(makePrint)),
      entries_(kPoints, values_, PagesOfTable::large) {
  if (!correct) return;
  std::vector<float> widths;
  for (const int input : kOrder) widths.push_back(kAxes[input].step);
  bent_.emplace(inks, std::size_t{kLabs} * kPoints[0], std::move(widths), std::move(correct));
}

BentCells::Place LabBlackTable::FindPlace(const SparsePoints::Colours& colours, std::size_t colour) const {
  BentCells::Place place{};
  for (int i = 0; i < kInputs; ++i) {
    const auto& [start, step, points] = kAxes[kOrder[i]];
    const int at = colours.places[kOrder[i]][colour], cell = std::min(at / SparsePoints::kParts, points - 2);
    place.cell += std::size_t{entries_.GetStep(kOrder[i])} * cell;
    place.corner[i] = start + step * static_cast<float>(cell);
    place.parts[i] = static_cast<float>(at - cell * SparsePoints::kParts) / SparsePoints::kParts;
  }
  place.inputs = place.parts[kInputs - 1] == 0 ? kInputs - 1 : kInputs;
  return place;
}

BentCells::Found LabBlackTable::Correct(const BentCells::Place& place, Calculation& calculation,
                                        BentCells::Recent& recent, std::span<float> mixture) const {
  std::vector<float> corner(values_);
  const auto findCorner = [&](unsigned inputs) -> const float* {
    std::size_t entry = place.cell;
    for (int i = 0; i < kInputs; ++i)
      if (inputs >> i & 1) entry += entries_.GetStep(kOrder[i]);
    const auto number = static_cast<std::uint32_t>(entry);
    const bool isThere =
        entries_.Find(number, corner) || (calculation.Calculate(number) && entries_.Find(number, corner));
    return isThere ? corner.data() : nullptr;
  };
  return bent_->Change(place, std::ref(findCorner), recent, mixture);
}

template <class Visit>
bool LabBlackTable::ForColours(std::array<const float*, 4> planes, std::size_t count,
                               Calculation& calculation, const Visit& visit) const {
  SparsePoints::Colours colours;
  colours.wantsApart = true;
  const auto calculate = [&](std::uint32_t entry) { return calculation.Calculate(entry); };
  std::ranges::rotate(planes, planes.end() - 1);
  for (std::uint32_t first = 0; first < count; first += colours.count) {
    colours.count = std::min(count - first, SparsePoints::kColours);
    for (int i = 0; i < kInputs; ++i) {
      const auto& [start, step, points] = kAxes[i];
      SparsePoints::FindPlaces(planes[i] + first, colours.count, start, step, points, colours.places[i]);
    }
    if (!entries_.Interpolate(colours, calculate) || !visit(first, colours)) return false;
  }
  return true;
}

bool LabBlackTable::FindApart(std::array<const float*, 4> planes, std::size_t count, float most,
                              const std::stop_token& end, std::vector<std::uint32_t>& apart) const {
  Calculation calculation(*this, end);
  return ForColours(planes, count, calculation, [&](std::uint32_t first, const auto& colours) {
    for (std::uint32_t p = 0; p < colours.count; ++p)
      if (colours.areApart[p] && entries_.FindMostApart(colours, p, inks_) > most) apart.push_back(first + p);
    return true;
  });
}

bool LabBlackTable::Interpolate(std::array<const float*, 4> planes, std::size_t count, float* out,
                                const std::stop_token& end, std::vector<std::uint32_t>* steep) const {
  Calculation calculation(*this, end);
  BentCells::Recent recent;
  std::vector<float> mixed;
  return ForColours(planes, count, calculation, [&](std::uint32_t first, const auto& colours) {
    float* const printed = out + first * inks_;
    if (!bent_) {
      entries_.TakePixels(colours, printed);
      return true;
    }
    constexpr float kSome = 0.5;
    mixed.resize(SparsePoints::kColours * values_);
    entries_.TakePixels(colours, mixed.data());
    for (std::size_t p = 0; p < colours.count; ++p) {
      float* const inks = printed + p * inks_;
      std::copy_n(&mixed[p * values_], inks_, inks);
      if (!colours.areApart[p] && mixed[p * values_ + inks_] < kSome) continue;
      const BentCells::Place place = FindPlace(colours, p);
      const BentCells::Found found = Correct(place, calculation, recent, {inks, inks_});
      const bool isSteep = found == BentCells::Found::others;
      if (isSteep && steep) steep->push_back(first + static_cast<std::uint32_t>(p));
      if (found == BentCells::Found::nothing ||
          (isSteep && !steep && !bent_->CorrectAt(place, {inks, inks_})))
        return false;
    }
    return true;
  });
}
