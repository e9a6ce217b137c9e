#include "devicelink/table/fine_cells.h"

#include <algorithm>
#include <functional>

#include "devicelink/table/link_press.h"
#include "devicelink/table/table_sampling.h"

namespace {

// Whether they can be some of a table with so many points on each input, in their order.
bool AreCells(const std::vector<std::uint32_t>& cells, int inputs, int points) {
  const auto lies = [&](std::uint32_t cell) {
    for (int input = 0; input < inputs; ++input, cell /= points)
      if (static_cast<int>(cell % points) >= points - 1) return false;
    return cell == 0;
  };
  return std::ranges::adjacent_find(cells, std::greater_equal()) == cells.end() &&
         std::ranges::all_of(cells, lies);
}

}  // namespace

std::size_t FineCells::CountVertices(int inputs, int printedInks) {
  return ::CountVertices({.points = GetPoints(inputs, printedInks)}, inputs);
}

bool FineCells::AreUsual(const TProcLinkPar& par) {
  const int inks = par.destination->GetNrInks();
  for (int ink = 0; ink < inks; ++ink)
    if (!par.MayPrint(ink)) return true;
  return inks > static_cast<int>(LinkPress::kFewInks);
}

bool FineCells::Fit(int inputs, int outputs, int points) const {
  if (inputs > kMostInputs || vertices.size() != cells.size() * CountVertices(inputs, outputs) * outputs)
    return false;
  if (!AreCells(cells, inputs, points)) return false;
  if (finer.empty() && apart.empty()) return true;
  const auto hasPart = [&](std::uint32_t part) {
    return std::ranges::binary_search(cells, FindWhole(part, inputs, points).cell);
  };
  const int ofFiner = 2 * points - 1;
  if (GetPoints(inputs, outputs) != 3 || !AreCells(apart, inputs, ofFiner) ||
      !std::ranges::all_of(apart, hasPart))
    return false;
  return finer.empty() ||
         (finer.size() == 1 && finer[0].finer.empty() && finer[0].apart.empty() &&
          finer[0].Fit(inputs, outputs, ofFiner) && std::ranges::all_of(finer[0].cells, hasPart));
}

FineCells::Part FineCells::FindWhole(std::uint32_t part, int inputs, int points) {
  Part found{};
  const std::uint32_t ofFiner = 2 * points - 1;
  // From the last input on, as vertices are numbered.
  for (std::uint32_t bit = 0, step = 1; bit < static_cast<std::uint32_t>(inputs); ++bit, step *= points) {
    found.cell += part % ofFiner / 2 * step;
    found.half |= part % ofFiner % 2 << bit;
    part /= ofFiner;
  }
  return found;
}
