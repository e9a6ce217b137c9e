/*
 * Builds a table of what is printed all over a grid of inks, from refined colours where there are
 * some and from estimates elsewhere. A point is a single number, put together from its level on
 * each input by means of steps_, and printed_ and isKnown_ go by it. Add enters the refined
 * colours, FillIn estimates others from them, GoOnBelowSolids adjusts estimates just below the
 * solids, and MakeTable copies the result, so they are of use in this order. Estimates are never
 * marked as known, and the estimating steps write only to points that aren't.
 */
#include "refinement/printed_points.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "refinement/ink_changes.h"

// Inputs count only the inks with levels, so inks_ leads from an input back to its ink. The order
// of inks is kept.
PrintedPoints::PrintedPoints(std::vector<std::uint8_t> held, std::vector<Levels> levels)
    : held_(std::move(held)) {
  for (std::size_t ink = 0; ink < levels.size(); ++ink) {
    if (levels[ink].empty()) continue;
    inks_.push_back(static_cast<int>(ink));
    levels_.push_back(std::move(levels[ink]));
  }
  std::size_t points = 1;
  steps_.resize(levels_.size());
  // A step is the product of the level counts of all later inputs. With 3, 5 and 2 levels the
  // steps are 10, 2 and 1, and there are 30 points.
  for (std::size_t input = levels_.size(); input-- > 0; points *= levels_[input].size())
    steps_[input] = points;
  printed_.resize(points * held_.size());
  isKnown_.resize(points);
}

void PrintedPoints::Add(const RefinedColour& colour) {
  std::size_t point = 0;
  for (std::size_t input = 0; input < levels_.size(); ++input) {
    const std::uint8_t byte = colour.inks[inks_[input]];
    const auto level = std::ranges::lower_bound(levels_[input], byte);
    // As levels end at 255, there is one at or above every byte, and the iterator can be read
    // without a test for the end. Inks without levels are not compared.
    if (*level != byte) return;
    point += steps_[input] * (level - levels_[input].begin());
  }
  std::ranges::copy(colour.printed, &printed_[point * held_.size()]);
  isKnown_[point] = true;
}

bool PrintedPoints::AreAllKnown() const { return std::ranges::find(isKnown_, false) == isKnown_.end(); }

// Collects the corners of the grid cell around the colour. Each input that lies between two levels
// doubles them: two such inputs give four corners, none gives the point itself.
bool PrintedPoints::AreAllKnownAround(std::span<const std::uint8_t> inks) const {
  std::vector<std::size_t> points{0};
  for (std::size_t input = 0; input < levels_.size(); ++input) {
    const std::uint8_t byte = inks[inks_[input]];
    const auto upper = std::ranges::lower_bound(levels_[input], byte);
    const std::size_t step = steps_[input];
    for (std::size_t& point : points) point += step * (upper - levels_[input].begin());
    if (*upper == byte) continue;
    // Counts down from the old size, so that the corners added here are not visited again. A lower
    // level exists, since a byte of 0 is a level itself and was passed over above.
    for (std::size_t i = points.size(); i-- > 0;) points.push_back(points[i] - step);
  }
  return std::ranges::all_of(points, [this](std::size_t point) { return isKnown_[point]; });
}

// Estimates are the changes that InkChanges tells plus what it misses at known points, spread over
// the points between those of the chart. Points that aren't asked for keep their bytes.
void PrintedPoints::FillIn(std::span<const RefinedColour> colours, std::span<const Levels> ofChart,
                           const Choice& isAsked) {
  const std::size_t inks = held_.size();
  std::vector<std::size_t> asked;
  std::vector<double> amounts;
  for (std::size_t point = 0; point < isKnown_.size(); ++point) {
    std::vector<std::uint8_t> colour = held_;
    for (std::size_t input = 0; input < levels_.size(); ++input)
      colour[inks_[input]] = levels_[input][GetLevel(point, input)];
    if (!isAsked(colour)) continue;
    asked.push_back(point);
    for (const std::uint8_t ink : colour) amounts.push_back(ink / 255.0);
  }
  // Also true if no point is asked for.
  if (std::ranges::all_of(asked, [this](std::size_t point) { return isKnown_[point]; })) return;
  std::vector<double> changes = InkChanges(colours).GetChanges(amounts);
  std::vector<float> missed(printed_.size());
  // Here changes go by the asked points, but missed by all points of the grid. If 0.50 is printed
  // where 0.40 is asked for and a change of 0.08 is told, 0.02 is missed. Unknown points start
  // with 0.
  for (std::size_t i = 0; i < changes.size(); ++i)
    if (const std::size_t value = asked[i / inks] * inks + i % inks; isKnown_[asked[i / inks]])
      missed[value] = static_cast<float>(printed_[value] / 255.0 - amounts[i] - changes[i]);
  SpreadBetween(ofChart, missed);
  for (std::size_t i = 0; i < asked.size(); ++i) {
    if (isKnown_[asked[i]]) continue;
    const std::span<double> colour(&changes[i * inks], inks);
    for (std::size_t ink = 0; ink < inks; ++ink) colour[ink] += missed[asked[i] * inks + ink];
    // The span holds changes before this call and is read as amounts after it.
    InkChanges::Apply({&amounts[i * inks], inks}, colour);
    std::ranges::transform(colour, &printed_[asked[i] * inks], [](double amount) {
      return static_cast<std::uint8_t>(std::lround(255 * amount));
    });
  }
}

// Along one input after the other. Nothing is known of what lies between no ink and solid, where the chart
// has no level between these.
void PrintedPoints::SpreadBetween(std::span<const Levels> ofChart, std::span<float> values) const {
  // A point off the chart on several inputs gets its final value at the last of these, from points
  // that the earlier passes have filled. Within a pass only levels off the chart are written and
  // only levels on it are read, so the order of points doesn't matter. The levels of the chart
  // must be among those of the grid.
  const std::size_t inks = held_.size();
  for (std::size_t input = 0; input < levels_.size(); ++input) {
    const Levels &levels = levels_[input], &measured = ofChart[input];
    for (std::size_t point = 0; point < isKnown_.size(); ++point) {
      const std::size_t level = GetLevel(point, input);
      const auto after = std::ranges::lower_bound(measured, levels[level]);
      if (after != measured.end() && *after == levels[level]) continue;
      const bool isBetween = after != measured.begin() && after != measured.end() && *after - after[-1] < 255;
      const auto at = [&](std::uint8_t byte) {
        const std::size_t other = std::ranges::lower_bound(levels, byte) - levels.begin();
        return &values[(point + (other - level) * steps_[input]) * inks];
      };
      // For level 64 between chart levels 0 and 128 the weight is 0.5. If the chart has only 0 and
      // 255, the gap is 255 and the value becomes 0.
      for (std::size_t ink = 0; ink < inks; ++ink)
        values[point * inks + ink] =
            isBetween ? std::lerp(at(after[-1])[ink], at(*after)[ink],
                                  static_cast<float>(levels[level] - after[-1]) / (*after - after[-1]))
                      : 0;
    }
  }
}

void PrintedPoints::GoOnBelowSolids(const Levels& lastLevels) {
  // A pass reads at the last level and at the solid and writes only between them, so points can be
  // changed in place. Both ends must have been filled in before, as nothing here checks that.
  for (std::size_t input = 0; input < levels_.size(); ++input)
    for (std::size_t point = 0; point < isKnown_.size(); ++point) {
      const std::uint8_t level = levels_[input][GetLevel(point, input)];
      if (!isKnown_[point] && level > lastLevels[input] && level < 255)
        GoOnFrom(lastLevels[input], point, input);
    }
}

// The more other inks stand in for the solid, the less the way there tells.
void PrintedPoints::GoOnFrom(std::uint8_t last, std::size_t point, std::size_t input) {
  constexpr double kMuch = 10;  // bytes of another ink
  const Levels& levels = levels_[input];
  const std::size_t inks = held_.size(), own = inks_[input], level = GetLevel(point, input);
  const std::size_t before = std::ranges::lower_bound(levels, last) - levels.begin();
  const std::uint8_t* const atLast = &printed_[(point - (level - before) * steps_[input]) * inks];
  const std::uint8_t* const atSolid = &printed_[(point + (levels.size() - 1 - level) * steps_[input]) * inks];
  // A solid that is printed in full needs no others to stand in, so the estimates stay.
  if (atSolid[own] < 255) return;
  int standIn = 0;
  for (std::size_t ink = 0; ink < inks; ++ink)
    if (ink != own) standIn = std::max(standIn, std::abs(atSolid[ink] - atLast[ink]));
  // The part grows with the greatest change of another ink from the last level to the solid: 5
  // bytes give 0.5, and 10 or more replace the estimate altogether.
  const double part = std::min(standIn / kMuch, 1.0);
  for (std::size_t ink = 0; ink < inks; ++ink) {
    std::uint8_t& printed = printed_[point * inks + ink];
    // Its own ink grows byte for byte, others stay as they were. If 225 is printed at the last
    // level 230, level 242 gets 237. With a part of 0.5, an estimate of 245 becomes 241.
    const int asBefore = atLast[ink] + (ink == own ? levels[level] - last : 0);
    printed = static_cast<std::uint8_t>(std::lround(std::lerp(printed, std::min(asBefore, 255), part)));
  }
}

// Takes one digit out of the number of the point. With 3 and 4 levels the steps are 4 and 1, so
// point 7 has level 1 on the first input and level 3 on the second.
std::size_t PrintedPoints::GetLevel(std::size_t point, std::size_t input) const {
  return point / steps_[input] % levels_[input].size();
}

md_tetrab PrintedPoints::MakeTable() const {
  // The table has one size for all inputs, that of the ink with the most levels. At least one ink
  // must have levels, since there is no largest of none.
  const auto most = static_cast<int>(std::ranges::max(levels_, {}, &Levels::size).size());
  const std::size_t inks = held_.size();
  md_tetrab table(static_cast<int>(levels_.size()), static_cast<int>(inks), most);
  std::vector<std::int32_t> index(levels_.size());
  for (std::size_t point = 0; point < isKnown_.size(); ++point) {
    for (std::size_t input = 0; input < index.size(); ++input)
      index[input] = static_cast<std::int32_t>(GetLevel(point, input));
    std::copy_n(&printed_[point * inks], inks, md_tetrab_vertex_get(table, index.data()));
  }
  SetLevels(table, levels_, ImageCurves::Plain(static_cast<int>(inks)));
  return table;
}

// Needs levels for each input of the table and an output curve for each of its inks.
void SetLevels(md_tetrab& table, std::span<const PrintedPoints::Levels> levels, const ImageCurves& curves) {
  std::vector<const std::uint8_t*> outputs;
  for (const ByteCurve& curve : curves.out) outputs.push_back(curve.data());
  md_tetrab_LUT(table, {}, outputs);
  for (int input = 0; input < table.inputs; ++input)
    md_tetrab_place_points(table, input, levels[input], curves.in.data());
}
