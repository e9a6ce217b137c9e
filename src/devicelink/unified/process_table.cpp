/*
 * Builds a table from the first inks of a grid to the printed amounts by printing the colour of
 * each vertex. The gradations of the grid, or evenly spread ones, give the levels of the inks;
 * ListColours makes colours of them in blocks, which are printed in parallel and written to
 * separate parts of the table. One failed block discards the whole table.
 */
#include "devicelink/unified/process_table.h"

#include <algorithm>

#include "devicelink/table/table_sampling.h"
#include "devicelink/unified/unified_tables.h"
#include "platform/parallel/parallel_for.h"

namespace {

// Where tables have their points unless they are placed.
Gradations SpreadEvenly(int points) {
  md_tetrab ramp(1, 1, points);
  Gradations levels(points);
  for (std::int32_t point = 0; point < points; ++point) md_tetrab_vertex_get(ramp, &point, &levels[point]);
  return levels;
}

// The amounts of the grid's inks at some vertices, for all inks of the source. Lists of an ink that end early
// go on with its solid.
std::vector<std::uint8_t> ListColours(const UnifiedGrid& grid, const std::vector<Gradations>& levels,
                                      std::size_t points, std::int32_t first, std::int32_t end) {
  // The vertex number is read as digits to the base of points, with the last ink as the lowest
  // digit: with 3 points and two inks, vertex 5 is point 1 of the first and point 2 of the second.
  // Channels that have no levels stay 0.
  const std::size_t inks = grid.channels.size();
  std::vector<std::uint8_t> colours((end - first) * inks);
  for (std::int32_t vertex = first; vertex < end; ++vertex)
    for (std::size_t rest = vertex, ink = levels.size(); ink-- > 0; rest /= points)
      colours[(vertex - first) * inks + grid.channels[ink]] =
          levels[ink][std::min(rest % points, levels[ink].size() - 1)];
  return colours;
}

}  // namespace

std::unique_ptr<const md_tetrab> MakeProcessTable(const UnifiedGrid& grid, std::size_t printedInks,
                                                  int points, const PrintColours& print) {
  const auto inks = static_cast<std::ptrdiff_t>(grid.inksAhead);
  std::vector<Gradations> levels(grid.gradations.begin(), grid.gradations.begin() + inks);
  if (points > 0) std::ranges::fill(levels, SpreadEvenly(points));
  // All inputs have as many points as the longest list. There must be an ink ahead, since an empty
  // range has no maximum.
  const std::size_t most = std::ranges::max(levels, {}, &Gradations::size).size();
  auto table = md_tetrab_new(static_cast<int>(inks), static_cast<int>(printedInks), static_cast<int>(most));
  if (!table) return nullptr;

  constexpr std::int32_t kAtOnce = 4096;
  const auto vertices = static_cast<std::int32_t>(md_tetrab_get_nrpoints(*table));
  const auto fill = [&](std::int32_t block, std::int32_t endOfBlocks) {
    for (; block < endOfBlocks; ++block) {
      const std::int32_t first = block * kAtOnce, end = std::min(first + kAtOnce, vertices);
      const auto printed = print(ListColours(grid, levels, most, first, end));
      if (!printed) return -1;
      // The cast cuts off the fraction, so 127.6 becomes 128 and 127.5 becomes 127, while 255
      // stays 255.
      std::ranges::transform(*printed, &table->vertices[first * printedInks], [](float amount) {
        constexpr float kRounding = 0.49F;
        return static_cast<std::uint8_t>(amount + kRounding);
      });
    }
    return 0;
  };
  if (TQor::ParallelFor(fill, (vertices + kAtOnce - 1) / kAtOnce, 1) != 0) return nullptr;

  md_tetrab_LUT(*table, {}, {});
  // The condition is the same for each ink: when one list differs from the even spread, the points
  // of all inks are placed, and otherwise none.
  for (int ink = 0; ink < inks && levels != std::vector(inks, SpreadEvenly(table->points)); ++ink)
    md_tetrab_place_points(*table, ink, levels[ink]);
  return table;
}
