#include "refinement/printed_points.h"

#include <algorithm>
#include <array>
#include <utility>

PrintedPoints::PrintedPoints(std::vector<int> inks, std::vector<Levels> levels, std::size_t printed)
    : inks_(std::move(inks)), levels_(std::move(levels)), outputs_(printed), steps_(levels_.size()) {
  std::size_t points = 1;
  for (std::size_t input = levels_.size(); input-- > 0; points *= levels_[input].size())
    steps_[input] = points;
  printed_.resize(points * outputs_);
  isKnown_.resize(points);
}

void PrintedPoints::Add(const RefinedColour& colour) {
  std::size_t point = 0;
  for (std::size_t input = 0; input < levels_.size(); ++input) {
    const auto level = std::ranges::lower_bound(levels_[input], colour.inks[inks_[input]]);
    point += steps_[input] * (level - levels_[input].begin());
  }
  std::ranges::copy(colour.printed, &printed_[point * outputs_]);
  isKnown_[point] = true;
}

// Points beyond all others are less sure, and wait until nothing is left between them.
void PrintedPoints::FillIn() {
  while (FillIn(&PrintedPoints::AddBetween) || FillIn(&PrintedPoints::AddBeyond)) {
  }
}

// Near points on one line count more than far ones on another.
struct PrintedPoints::Estimate {
  std::vector<float> sums;
  float weight = 0;

  float AddWeight(int distance) {
    const float added = 1 / static_cast<float>(distance * distance);
    weight += added;
    return added;
  }
};

// Those that have known ones on their lines. False without any.
bool PrintedPoints::FillIn(AddLine add) {
  std::vector<std::pair<std::size_t, std::vector<float>>> found;
  for (std::size_t point = 0; point < isKnown_.size(); ++point) {
    if (isKnown_[point]) continue;
    Estimate estimate{std::vector<float>(outputs_)};
    for (std::size_t input = 0; input < levels_.size(); ++input) (this->*add)(point, input, estimate);
    if (estimate.weight == 0) continue;
    for (float& sum : estimate.sums) sum /= estimate.weight;
    found.emplace_back(point, std::move(estimate.sums));
  }
  for (const auto& [point, printed] : found) {
    std::ranges::copy(printed, &printed_[point * outputs_]);
    isKnown_[point] = true;
  }
  return !found.empty();
}

std::size_t PrintedPoints::GetLevel(std::size_t point, std::size_t input) const {
  return point / steps_[input] % levels_[input].size();
}

// On the line through a point along an input.
std::vector<std::size_t> PrintedPoints::FindKnownLevels(std::size_t point, std::size_t input) const {
  const std::size_t first = point - GetLevel(point, input) * steps_[input];
  std::vector<std::size_t> known;
  for (std::size_t level = 0; level < levels_[input].size(); ++level)
    if (isKnown_[first + level * steps_[input]]) known.push_back(level);
  return known;
}

const float* PrintedPoints::GetPrinted(std::size_t point, std::size_t input, std::size_t level) const {
  const std::size_t first = point - GetLevel(point, input) * steps_[input];
  return &printed_[(first + level * steps_[input]) * outputs_];
}

// The course is a cubic through the nearest four. It stays between its neighbours, so that ramps don't turn.
void PrintedPoints::AddBetween(std::size_t point, std::size_t input, Estimate& estimate) const {
  const std::vector<std::size_t> known = FindKnownLevels(point, input);
  const std::size_t level = GetLevel(point, input);
  const auto above = std::ranges::lower_bound(known, level);
  if (above == known.begin() || above == known.end()) return;

  constexpr std::ptrdiff_t kMost = 4;
  const std::ptrdiff_t count = std::min(kMost, std::ssize(known));
  const std::ptrdiff_t begin =
      std::clamp<std::ptrdiff_t>(above - known.begin() - kMost / 2, 0, std::ssize(known) - count);
  const std::span nodes = std::span(known).subspan(begin, count);
  const Levels& bytes = levels_[input];
  std::array<float, kMost> shares{};
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    shares[i] = 1;
    for (const std::size_t other : nodes)
      if (other != nodes[i])
        shares[i] *= static_cast<float>(bytes[level] - bytes[other]) /
                     static_cast<float>(bytes[nodes[i]] - bytes[other]);
  }

  const float weight = estimate.AddWeight(bytes[*above] - bytes[above[-1]]);
  const float *const lower = GetPrinted(point, input, above[-1]), *const upper =
                                                                      GetPrinted(point, input, *above);
  for (std::size_t i = 0; i < outputs_; ++i) {
    float value = 0;
    for (std::size_t k = 0; k < nodes.size(); ++k) value += shares[k] * GetPrinted(point, input, nodes[k])[i];
    const auto [least, most] = std::minmax(lower[i], upper[i]);
    estimate.sums[i] += weight * std::clamp(value, least, most);
  }
}

// The inks change by as much as at the nearest point.
void PrintedPoints::AddBeyond(std::size_t point, std::size_t input, Estimate& estimate) const {
  const std::vector<std::size_t> known = FindKnownLevels(point, input);
  if (known.empty()) return;
  const std::size_t level = GetLevel(point, input);
  const std::size_t nearest = known.front() > level ? known.front() : known.back();
  const int distance = levels_[input][level] - levels_[input][nearest];
  const float weight = estimate.AddWeight(distance);
  const float* const printed = GetPrinted(point, input, nearest);
  for (std::size_t i = 0; i < outputs_; ++i) estimate.sums[i] += weight * printed[i];
  estimate.sums[inks_[input]] += weight * static_cast<float>(distance);
}

md_tetrab PrintedPoints::MakeTable() const {
  const auto most = static_cast<int>(std::ranges::max(levels_, {}, &Levels::size).size());
  md_tetrab table(static_cast<int>(levels_.size()), static_cast<int>(outputs_), most);
  std::vector<std::int32_t> index(levels_.size());
  for (std::size_t point = 0; point < isKnown_.size(); ++point) {
    for (std::size_t input = 0; input < index.size(); ++input)
      index[input] = static_cast<std::int32_t>(GetLevel(point, input));
    std::uint8_t* const vertex = md_tetrab_vertex_get(table, index.data());
    for (std::size_t i = 0; i < outputs_; ++i)
      vertex[i] = static_cast<std::uint8_t>(std::clamp(printed_[point * outputs_ + i] + 0.5F, 0.0F, 255.0F));
  }
  SetLevels(table, levels_, ImageCurves::Plain(static_cast<int>(outputs_)));
  return table;
}

void SetLevels(md_tetrab& table, std::span<const PrintedPoints::Levels> levels, const ImageCurves& curves) {
  std::vector<const std::uint8_t*> outputs;
  for (const ByteCurve& curve : curves.out) outputs.push_back(curve.data());
  md_tetrab_LUT(table, {}, outputs);
  for (int input = 0; input < table.inputs; ++input)
    md_tetrab_place_points(table, input, levels[input], curves.in.data());
}
