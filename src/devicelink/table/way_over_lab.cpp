/*
 * Samples two tables that together lead from inks to printed inks: the first gives Lab scaled to
 * bytes, with black beside it if the link follows black, and the second takes those bytes on to
 * the destination. Sample runs the steps in a fixed order. SampleLab fills the first table and the
 * ranges its bytes stand for, FindReached runs combinations of inks through that table to see
 * which points of the second are needed, and SamplePrinted converts these and undoes the scaling
 * with the same ranges. A failed step ends the work with nothing.
 */
#include "devicelink/table/way_over_lab.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <functional>
#include <numeric>

#include "platform/parallel/parallel_for.h"

namespace {

constexpr std::size_t kLab = 3;
// On each axis of colours: with black beside them, and without.
constexpr int kPointsWithBlack = 20, kPoints = 42;

// Rounds to the nearest byte, so 0.5 gives 127.5 and then 128. Parts outside 0 to 1 end at 0 or
// 255.
std::uint8_t ToByte(double part) {
  return static_cast<std::uint8_t>(std::lround(255 * std::clamp(part, 0.0, 1.0)));
}

// Calls convert(coordinates, values) for each vertex of a part.
template <class Convert>
int ForVertices(md_tetrab& table, int first, int end, const Convert& convert) {
  std::vector<std::uint8_t> coordinates(table.inputs);
  // The place of the first vertex is worked out once; after that the index moves on by one vertex
  // at a time. The range is half open, and the first failure ends it with -1.
  auto index = IndexOfVertex(table, first);
  for (int vertex = first; vertex < end; ++vertex) {
    std::uint8_t* const values = md_tetrab_vertex_get(table, index.data(), coordinates.data());
    if (!convert(coordinates, values, vertex)) return -1;
    md_tetrab_scan_vertex(table, index.data());
  }
  return 0;
}

// Gives the others what the nearest of these points have.
void FillOthers(md_tetrab& table, std::vector<bool> points) {
  // This list is also the queue of a search in breadth from all known points at once, so a point
  // is filled from one that is the fewest grid steps away. With no known point nothing changes.
  std::vector<std::size_t> known;
  for (std::size_t point = 0; point < points.size(); ++point)
    if (points[point]) known.push_back(point);
  for (std::size_t next = 0; next < known.size(); ++next) {
    const std::size_t from = known[next];
    const auto fill = [&](std::size_t to) {
      if (points[to]) return;
      // Marked before it is queued, so that no point gets in twice.
      points[to] = true;
      known.push_back(to);
      std::copy_n(&table.vertices[from * table.outputs], table.outputs, &table.vertices[to * table.outputs]);
    };
    // A step is the distance in the list between neighbours on one axis, the last axis first: 1,
    // 42, 1764 with 42 points. Point 1807 has place 1807 / 42 % 42 = 1 on the middle axis and
    // neighbours 1765 and 1849. The checks at both ends keep a step from running into the next
    // row.
    for (std::size_t step = 1; step < points.size(); step *= table.points) {
      const std::size_t place = from / step % table.points;
      if (place > 0) fill(from - step);
      if (place + 1 < static_cast<std::size_t>(table.points)) fill(from + step);
    }
  }
}

}  // namespace

// Keeps references to par and its source, so par has to outlive this object. The second table has
// 42 points on each of three axes, 74,088 in all, or 20 on each of four, 160,000, when black is
// one of them.
WayOverLab::WayOverLab(const TProcLinkPar& par, std::shared_ptr<const LinkPipeline> pipeline,
                       int pointsOfInks)
    : par_(par),
      source_(*par.source),
      pipeline_(std::move(pipeline)),
      pointsOfInks_(pointsOfInks),
      inputsOfLab_(static_cast<int>(kLab) + par.FollowsBlack()),
      pointsOfLab_(par.FollowsBlack() ? kPointsWithBlack : kPoints) {}

std::size_t WayOverLab::CountVertices() const {
  return ::CountVertices({.points = pointsOfInks_}, source_.GetNrInks()) +
         ::CountVertices({.points = pointsOfLab_}, inputsOfLab_);
}

std::optional<std::vector<md_tetrab>> WayOverLab::Sample(TableProgress& progress) const {
  std::vector<Range> ranges;
  auto labs = SampleLab(progress, ranges);
  if (!labs) return std::nullopt;
  // Needs the ranges that SampleLab has just filled, or the bytes of the first table could not be
  // turned back into Lab.
  auto printed = SamplePrinted(ranges, FindReached(*labs), progress);
  if (!printed) return std::nullopt;
  std::vector<md_tetrab> tables;
  tables.push_back(std::move(*labs));
  tables.push_back(std::move(*printed));
  return tables;
}

std::unique_ptr<md_tetrab> WayOverLab::SampleLab(TableProgress& progress, std::vector<Range>& ranges) const {
  auto table = md_tetrab_new(source_.GetNrInks(), inputsOfLab_, pointsOfInks_);
  if (!table) return nullptr;
  const std::size_t vertices = md_tetrab_get_nrpoints(*table);
  // Lab is kept as numbers first, because the ranges for scaling it to bytes are known only after
  // the last vertex.
  std::vector<double> labs(kLab * vertices);
  const auto convert = [&](int first, int end) {
    // Made anew for each range of vertices, as is the buffer, so that ranges share nothing but the
    // list, where each vertex has three places of its own.
    const auto sample = pipeline_->MakeColourSample();
    std::vector<double> device(source_.GetNrInks());
    return ForVertices(*table, first, end, [&](const auto& inks, std::uint8_t*, std::size_t vertex) {
      source_.BytesToDevice(inks, 0, 255, device);
      return sample(device, std::span(labs).subspan(kLab * vertex).template first<kLab>());
    });
  };
  if (!FillVertices(vertices, convert, progress)) return nullptr;

  for (std::size_t i = 0; i < kLab; ++i) {
    Range range{labs[i], labs[i]};
    for (std::size_t at = i; at < labs.size(); at += kLab)
      range = {std::min(range.low, labs[at]), std::max(range.high, labs[at])};
    // At least 1 wide, or a value that is the same for all inks would lead to a division by zero
    // below.
    range.high = std::max(range.high, range.low + 1);
    ranges.push_back(range);
  }
  // With a range of 20 to 95, a lightness of 57.5 lies at 0.5 and is stored as 128.
  ForVertices(*table, 0, static_cast<int>(vertices), [&](const auto& inks, auto* values, std::size_t vertex) {
    for (std::size_t i = 0; i < kLab; ++i)
      values[i] = ToByte((labs[kLab * vertex + i] - ranges[i].low) / (ranges[i].high - ranges[i].low));
    if (inputsOfLab_ > static_cast<int>(kLab)) values[kLab] = inks[source_.GetKInk()];
    return true;
  });
  return table;
}

std::unique_ptr<md_tetrab> WayOverLab::SamplePrinted(const std::vector<Range>& ranges,
                                                     const std::vector<bool>& reached,
                                                     TableProgress& progress) const {
  const TProc& destination = *par_.destination;
  auto table = md_tetrab_new(inputsOfLab_, destination.GetNrInks(), pointsOfLab_);
  const auto convert = [&](int first, int end) {
    const auto print = pipeline_->MakePrintSample();
    std::vector<double> device(destination.GetNrInks());
    return ForVertices(*table, first, end, [&](const auto& colour, std::uint8_t* values, std::size_t vertex) {
      // Counts as done; FillOthers gives it values later.
      if (!reached[vertex]) return true;
      std::array<double, kLab> lab;
      // The way back from the bytes: with a range of 20 to 95, byte 128 is a lightness of about
      // 57.6.
      for (std::size_t i = 0; i < kLab; ++i)
        lab[i] = std::lerp(ranges[i].low, ranges[i].high, colour[i] / 255.0);
      std::ranges::fill(device, 1.0);
      // In device values 1 is no ink, so black byte 0 becomes 1 and byte 255 becomes 0. Without an
      // axis for black it is told 1.
      if (!print(lab, colour.size() > kLab ? 1 - colour[kLab] / 255.0 : 1, device)) return false;
      destination.DeviceToBytes(device, 0, 255, {values, device.size()});
      return true;
    });
  };
  if (!table || !FillVertices(reached.size(), convert, progress)) return nullptr;
  FillOthers(*table, reached);
  return table;
}

// Those next to the colours of some overprints, and around these. All others lie between.
std::vector<bool> WayOverLab::FindReached(const md_tetrab& labs) const {
  constexpr int kAtOnce = 4096;
  const bool hasBlack = inputsOfLab_ > static_cast<int>(kLab);
  const int inks = labs.inputs;
  // The steps tried for each ink. Black gets as many as its axis has points, so that each of its
  // levels is met exactly; three other inks at 7 steps then make 7 * 7 * 7 * 20 = 6860 overprints.
  std::vector<int> amounts(inks, hasBlack ? 7 : 9);
  if (hasBlack) amounts[source_.GetKInk()] = pointsOfLab_;
  std::vector<std::atomic<bool>> printed(::CountVertices({.points = pointsOfLab_}, inputsOfLab_));
  const auto print = [&](int first, int end) {
    std::vector<std::vector<std::uint8_t>> planes(inks + labs.outputs, std::vector<std::uint8_t>(kAtOnce));
    std::vector<std::uint8_t*> all;
    for (auto& plane : planes) all.push_back(plane.data());
    const auto colours = all.begin() + inks;
    for (; first < end; first += kAtOnce) {
      const int count = std::min(kAtOnce, end - first);
      // Reads the number of the overprint as digits, one for each ink, the last ink first. With 7
      // steps for each of three inks, number 50 gives the steps 1, 0, 1.
      for (int i = 0; i < count; ++i)
        for (int ink = inks, rest = first + i; ink-- > 0; rest /= amounts[ink])
          all[ink][i] = ByteOfPoint(rest % amounts[ink], amounts[ink]);
      md_tetrab_interp(labs, all.data(), 1, &*colours, 1, count);
      for (int i = 0; i < count; ++i) {
        // The nearest point on each axis, the first axis counting most, as in the table. With 42
        // points byte 128 gives (128 * 41 + 127) / 255 = 21.
        std::size_t point = 0;
        for (int axis = 0; axis < labs.outputs; ++axis)
          point = point * pointsOfLab_ + (colours[axis][i] * (pointsOfLab_ - 1) + 127) / 255;
        // Threads may mark the same point, but they store nothing except true and read nothing
        // here, so the order does not matter.
        printed[point].store(true, std::memory_order_relaxed);
      }
    }
    return 0;
  };
  TQor::ParallelFor(print, std::accumulate(amounts.begin(), amounts.end(), 1, std::multiplies()), kAtOnce);

  std::vector<bool> reached(printed.begin(), printed.end());
  std::size_t step = reached.size();
  // Widens by one point along one axis after the other, which also takes in the diagonals: a
  // single point inside the grid becomes 27. Black is left out, as its levels were all tried.
  for (std::size_t axis = 0; axis < kLab; ++axis) {
    step /= pointsOfLab_;
    // Reading from a copy keeps the step at one point; in place, a point just marked would mark
    // the next one, and so on to the end of the row.
    const std::vector<bool> before = reached;
    for (std::size_t point = 0; point < reached.size(); ++point) {
      const std::size_t place = point / step % pointsOfLab_;
      reached[point] = before[point] || (place > 0 && before[point - step]) ||
                       (place + 1 < static_cast<std::size_t>(pointsOfLab_) && before[point + step]);
    }
  }
  return reached;
}
