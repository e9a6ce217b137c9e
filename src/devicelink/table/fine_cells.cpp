/*
 * Finds the points inside chosen cells of a table, and inside halves of those cells. A cell is
 * looked up in an ascending list, and its points come as plain inks or from a packed text that
 * holds just those that differ from mixtures of the corners. The corners of a part are points of
 * the cell around it, and that cell's corners come from the table. So packing and reading need the
 * same table.
 */
#include "devicelink/table/fine_cells.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <numeric>
#include <optional>
#include <span>
#include <string_view>

#include "devicelink/table/link_press.h"
#include "devicelink/table/points_on_demand.h"
#include "devicelink/table/table_sampling.h"

namespace {

// Whether they can be some of a table with so many points on each input, in their order.
bool AreCells(const std::vector<std::uint32_t>& cells, int inputs, int points) {
  // Takes the number apart into a place on each input; the last place begins no cell. With 17
  // points on 2 inputs, 16 fails, while 17 is place 1 on the second input.
  const auto lies = [&](std::uint32_t cell) {
    for (int input = 0; input < inputs; ++input, cell /= points)
      if (static_cast<int>(cell % points) >= points - 1) return false;
    return cell == 0;
  };
  // Equal neighbours fail too: lookups search by halves, and a number's place in the list is also
  // that of its points.
  return std::ranges::adjacent_find(cells, std::greater_equal()) == cells.end() &&
         std::ranges::all_of(cells, lies);
}

// The points of a cell whose corners have these inks.
template <class InksOfCorner>
std::vector<std::uint8_t> MixCorners(const md_tetrab& table, const InksOfCorner& inks) {
  const PartGrid& grid = GetPartGrid(table.inputs);
  const std::size_t outputs = table.outputs;
  std::vector<std::uint8_t> points(grid.ends.size() * outputs);
  for (std::size_t point = 0; point < grid.ends.size(); ++point)
    LinkPress::Mix(inks(grid.ends[point].first), inks(grid.ends[point].second),
                   std::span(points).subspan(point * outputs, outputs));
  return points;
}

// For each cell a bit for each point, and the inks of those that are no mixtures.
void Pack(std::span<const std::uint8_t> points, std::span<const std::uint8_t> mixtures, std::size_t outputs,
          std::string& packed) {
  // For 27 points the bits take 4 bytes; if 2 points differ and have 4 inks each, the cell takes 4
  // + 8 = 12. The start is kept as an index, since appending may move the text.
  const std::size_t count = points.size() / outputs, bits = packed.size();
  packed.append((count + 7) / 8, '\0');
  for (std::size_t point = 0; point < count; ++point) {
    const auto inks = points.subspan(point * outputs, outputs);
    if (std::ranges::equal(inks, mixtures.subspan(point * outputs, outputs))) continue;
    packed[bits + point / 8] = static_cast<char>(packed[bits + point / 8] | 1 << point % 8);
    packed.append(inks.begin(), inks.end());
  }
}

// Where the next ones begin; nothing when they end too early.
std::optional<std::size_t> FindNext(std::string_view packed, std::size_t place, std::size_t count,
                                    std::size_t outputs) {
  const std::size_t bytes = (count + 7) / 8;
  if (packed.size() - place < bytes) return std::nullopt;
  std::size_t own = 0;
  for (const char bits : packed.substr(place, bytes)) own += std::popcount(static_cast<std::uint8_t>(bits));
  if ((packed.size() - place - bytes) / outputs < own) return std::nullopt;
  return place + bytes + own * outputs;
}

// Puts them in the place of mixtures.
void Unpack(std::string_view packed, std::size_t outputs, std::span<std::uint8_t> points) {
  // Checks no lengths: TakePoints has done that through FindNext. The text may run on into later
  // cells, as inks are taken only for bits that are set.
  const std::size_t count = points.size() / outputs;
  std::string_view own = packed.substr((count + 7) / 8);
  for (std::size_t point = 0; point < count; ++point) {
    if (!(packed[point / 8] >> point % 8 & 1)) continue;
    std::ranges::copy(own.substr(0, outputs), &points[point * outputs]);
    own.remove_prefix(outputs);
  }
}

}  // namespace

PartGrid::PartGrid(int inputs) : corners(FindCorners(inputs, 3)) {
  for (int point = 0; point < static_cast<int>(CountVertices({.points = 3}, inputs)); ++point) {
    auto& [from, to] = ends.emplace_back();
    // Place 0 takes the lower corner for both ends, 2 the upper one, and 1 one of each. Point 5 of
    // 2 inputs has places 2 and 1, so it lies between corners 1 and 3.
    for (int input = 0, rest = point; input < inputs; ++input, rest /= 3) {
      from |= std::size_t{rest % 3 == 2} << input;
      to |= std::size_t{rest % 3 > 0} << input;
    }
    whole.points.push_back(point);
  }
  whole.corners.resize(corners.size());
  std::iota(whole.corners.begin(), whole.corners.end(), 0);

  std::vector<std::uint16_t> weights(inputs);
  // Sorted at first, or next_permutation would stop before it has given every order.
  std::iota(weights.begin(), weights.end(), 0);
  do {
    Section wedge;
    // Goes from the corner with no input raised to that with all, raising one more at each step.
    // The sum of two corners is the point midway between them, on a grid twice as fine. Weights 0
    // and 1 lead over corners 0, 1 and 3, which gives six points.
    for (int least = inputs; least >= 0; --least) {
      std::size_t& corner = wedge.corners.emplace_back();
      for (const std::uint16_t weight : weights) corner = 2 * corner + (weight >= least);
      for (const std::size_t before : wedge.corners)
        wedge.points.push_back(corners[before] + corners[corner]);
    }
    wedges.resize(std::max<std::size_t>(wedges.size(), md_tetrab_wedge::FindOrder(weights) + 1));
    wedges[md_tetrab_wedge::FindOrder(weights)] = std::move(wedge);
  } while (std::ranges::next_permutation(weights).found);
}

const PartGrid& GetPartGrid(int inputs) {
  // Made at the first call and never destroyed, so references to a grid stay valid. There are
  // grids for 1 to 4 inputs only, and the index isn't checked.
  static const auto& grids = *new std::array{PartGrid(1), PartGrid(2), PartGrid(3), PartGrid(4)};
  return grids[inputs - 1];
}

FineCells::Points FineCells::MixCell(const md_tetrab& table, std::uint32_t cell) {
  const auto corners = FindCorners(table.inputs, table.points);
  return MixCorners(
      table, [&](std::size_t corner) { return &table.vertices[(cell + corners[corner]) * table.outputs]; });
}

FineCells::Points FineCells::MixPart(const md_tetrab& table, std::uint32_t part) const {
  // The bits of the half and those of a corner add up to place 0, 1 or 2 on each input of the
  // cell. The cell must be in the list, or it has no points to read; Fit asks this of parts.
  const auto [cell, half] = FindWhole(part, table.inputs, table.points);
  const auto& corners = GetPartGrid(table.inputs).corners;
  const Points points = FindPoints(table, cell);
  return MixCorners(
      table, [&](std::size_t corner) { return &points[(corners[half] + corners[corner]) * table.outputs]; });
}

template <class Mix>
FineCells::Points FineCells::FindPoints(const md_tetrab& table, std::uint32_t cell, const Mix& mix) const {
  const auto found = std::ranges::lower_bound(cells, cell);
  if (found == cells.end() || *found != cell) return {};
  const std::size_t number = found - cells.begin();
  if (packed.points) {
    // Mixtures must fill all points first, since the text has only the others.
    Points points = mix(cell);
    Unpack(std::string_view(*packed.points).substr(packed.places[number]), table.outputs, points);
    return points;
  }
  const std::size_t size = CountVertices(table.inputs, table.outputs) * table.outputs;
  const std::uint8_t* const first = &vertices[number * size];
  return {first, first + size};
}

FineCells::Points FineCells::FindPoints(const md_tetrab& table, std::uint32_t cell) const {
  return FindPoints(table, cell, [&](std::uint32_t its) { return MixCell(table, its); });
}

FineCells::Points FineCells::FindPointsOfPart(const md_tetrab& table, std::uint32_t part) const {
  if (finer.empty()) return {};
  return finer[0].FindPoints(table, part, [&](std::uint32_t its) { return MixPart(table, its); });
}

std::string FineCells::PackPoints(const md_tetrab& table) const {
  if (packed.points) return *packed.points;
  std::string all;
  // Cells come before parts, as TakePoints reads them: nothing in the text tells whose points they
  // are.
  for (const std::uint32_t cell : cells)
    Pack(FindPoints(table, cell), MixCell(table, cell), table.outputs, all);
  for (const FineCells& parts : finer)
    for (const std::uint32_t part : parts.cells)
      Pack(FindPointsOfPart(table, part), MixPart(table, part), table.outputs, all);
  return all;
}

bool FineCells::TakePoints(const md_tetrab& table, std::string points) {
  if (table.inputs > kMostInputs || GetPoints(table.inputs, table.outputs) != 3) return false;
  const auto all = std::make_shared<const std::string>(std::move(points));
  const std::size_t count = CountVertices(table.inputs, table.outputs);
  std::size_t place = 0;
  const auto take = [&](FineCells& fine) {
    // Cells and parts share one text, and their places count from its beginning.
    fine.packed = {.points = all, .places = {}};
    fine.packed.places.reserve(fine.cells.size());
    return std::ranges::all_of(fine.cells, [&](std::uint32_t) {
      fine.packed.places.push_back(place);
      const auto next = FindNext(*all, place, count, table.outputs);
      place = next.value_or(place);
      return next.has_value();
    });
  };
  // Parts go on where the cells end, so this order matters. Bytes left over fail, too.
  return take(*this) && std::ranges::all_of(finer, take) && place == all->size();
}

bool FineCells::HaveAllPoints(int inputs, int outputs) const {
  return packed.points ? packed.places.size() == cells.size()
                       : vertices.size() == cells.size() * CountVertices(inputs, outputs) * outputs;
}

std::size_t FineCells::CountVertices(int inputs, int printedInks) {
  return ::CountVertices({.points = GetPoints(inputs, printedInks)}, inputs);
}

bool FineCells::AreUsual(const TProcLinkPar& par) {
  const int inks = par.destination->GetNrInks();
  // One ink that may not be printed is enough, however few inks there are.
  for (int ink = 0; ink < inks; ++ink)
    if (!par.MayPrint(ink)) return true;
  return inks > static_cast<int>(LinkPress::kFewInks);
}

bool FineCells::Fit(int inputs, int outputs, int points) const {
  if (inputs > kMostInputs || !HaveAllPoints(inputs, outputs)) return false;
  if (!AreCells(cells, inputs, points)) return false;
  if (finer.empty() && apart.empty()) return true;
  const auto hasPart = [&](std::uint32_t part) {
    return std::ranges::binary_search(cells, FindWhole(part, inputs, points).cell);
  };
  // Halved cells have one more point between each two: 17 become 33.
  const int ofFiner = 2 * points - 1;
  if (GetPoints(inputs, outputs) != 3 || !AreCells(apart, inputs, ofFiner) ||
      !std::ranges::all_of(apart, hasPart))
    return false;
  // A finer level has none below it, so the inner Fit goes no deeper.
  return finer.empty() ||
         (finer.size() == 1 && finer[0].finer.empty() && finer[0].apart.empty() &&
          finer[0].Fit(inputs, outputs, ofFiner) && std::ranges::all_of(finer[0].cells, hasPart));
}

FineCells::Part FineCells::FindWhole(std::uint32_t part, int inputs, int points) {
  Part found{};
  const std::uint32_t ofFiner = 2 * points - 1;
  // From the last input on, as vertices are numbered.
  for (std::uint32_t bit = 0, step = 1; bit < static_cast<std::uint32_t>(inputs); ++bit, step *= points) {
    // With 17 points, part 269 has places 5 and 8 on the finer 33. They give cell places 2 and 4,
    // so cell 2 + 4 * 17 = 70, and only the first input is in its upper half.
    found.cell += part % ofFiner / 2 * step;
    found.half |= part % ofFiner % 2 << bit;
    part /= ofFiner;
  }
  return found;
}
