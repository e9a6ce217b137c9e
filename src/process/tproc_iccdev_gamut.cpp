/*
 * Describes the device for gamut and ink searches: its surface, the steps of each ink and the
 * groups in which inks are combined. Grids follow the table towards colours, with defaults where
 * the profile has none.
 */
#include <algorithm>

#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "process/gamut_surface.h"
#include "process/tproc_iccdev.h"

using TQor::InkSetInk;

// ---- the surface ----

std::optional<int> TProcICCDev::GetGamutData(std::vector<double>* vertices, const TIlluminant*, bool flag,
                                             const std::vector<bool>& inkMask) {
  if (flag || Load() != 0) return std::nullopt;
  const int levels = GetNrOfGridPointsA2B().value_or(16);
  if (levels < 2) return std::nullopt;
  return MakeGamutSurface(*this, levels, DarkEnd::faces, inkMask).ToLab(*this, {}, vertices);
}

// ---- grids and orders of inks ----

std::vector<std::vector<double>> TProcICCDev::DoGetGridCombinations() {
  const int levels = Load() == 0 ? GetNrOfGridPointsA2B().value_or(2) : 0;
  if (levels < 2) return {};
  std::vector<double> grid(levels);
  // Runs from paper to solid: five levels give 1, 0.75, 0.5, 0.25 and 0.
  for (int i = 0; i < levels; ++i) grid[i] = 1 - i / (levels - 1.0);
  return std::vector(GetNrInks(), grid);
}

std::vector<std::vector<int>> TProcICCDev::GetInkOrder() {
  using enum InkSetInk;
  using Group = std::vector<InkSetInk>;  // in the order of the search, behind them black
  const struct {
    InkSetInk extra;
    Group with[2], without;
  } sectors[] = {
      {Red, {{Red, Magenta, Black}, {Red, Yellow, Black}}, {Magenta, Yellow, Black}},
      {Green, {{Green, Yellow, Black}, {Cyan, Green, Black}}, {Cyan, Yellow, Black}},
      {Blue, {{Cyan, Blue, Black}, {Magenta, Blue, Black}}, {Cyan, Magenta, Black}},
  };
  const auto inks = GetStandardInks(*this);
  if (inks.size() < 4) return TProc::GetInkOrder();

  const TQor::InkSet set = GetInkSet(false);
  const auto channels = GetInkSetInksInInkSet(set);
  std::vector<Group> groups;
  for (const auto& places : GetExtraInkChannelSubstitutions(set)) {
    // Each entry of places is the position of that channel in a group of four, or negative when it
    // is left out.
    Group& group = groups.emplace_back(4);
    for (std::size_t i = 0; i < places.size(); ++i)
      if (places[i] >= 0) group[places[i]] = channels[i];
  }
  if (inks.size() > 4)
    for (const auto& [extra, with, without] : sectors) {
      // An extra ink splits its sector in two; without it the sector keeps its one group.
      if (std::ranges::find(inks, extra) == inks.end())
        groups.push_back(without);
      else
        groups.insert(groups.end(), std::begin(with), std::end(with));
    }

  std::vector<std::vector<int>> orders;
  for (const Group& group : groups) {
    std::vector<int>& order = orders.emplace_back();
    for (const InkSetInk ink : inks) {
      const auto place = std::ranges::find(group, ink) - group.begin();
      const bool isUsed = place < std::ssize(group);
      // With cyan, magenta, yellow, black and green, the group of green, yellow and black gives
      // -1, -1, 2, 0 and 1: unused inks get -1, black 0 and the others their place from 1.
      order.push_back(!isUsed ? -1 : ink == Black ? 0 : static_cast<int>(place) + 1);
    }
  }
  return orders;
}
