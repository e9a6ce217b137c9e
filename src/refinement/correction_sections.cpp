#include "refinement/correction_sections.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <numeric>
#include <optional>
#include <ranges>
#include <utility>

#include "colourdb/patch_grid.h"
#include "inkset/inksettable.h"
#include "refinement/printed_points.h"

namespace {

using Levels = std::vector<std::uint8_t>;
using Keys = std::vector<int>;
using Colours = std::vector<RefinedColour>;

struct Grid {
  Keys keys;
  std::vector<int> inks;  // that vary
  std::vector<Levels> levels;

  bool HasInks(const RefinedColour& colour) const {
    for (std::size_t ink = 0; ink < keys.size(); ++ink) {
      if (keys[ink] == TProcDataStructure::kAbsent && colour.inks[ink] > 0) return false;
      if (keys[ink] == TProcDataStructure::kSolid && colour.inks[ink] < 255) return false;
    }
    return true;
  }

  bool Has(const RefinedColour& colour) const {
    if (!HasInks(colour)) return false;
    for (std::size_t i = 0; i < inks.size(); ++i)
      if (!std::ranges::binary_search(levels[i], colour.inks[inks[i]])) return false;
    return true;
  }
};

// Those that were printed with the other inks at none and solid. Of three inks or more another one may stay
// as it is: charts have fewer levels where there is more black. One patch in four may lack.
std::vector<Levels> FindLevels(const Colours& colours, const Grid& grid) {
  struct Line {  // a level of an ink, and another ink that stays
    int ink;
    std::uint8_t level;
    int held = -1;
    std::uint8_t heldLevel = 0;
    auto operator<=>(const Line&) const = default;
  };
  const bool isOneHeld = grid.inks.size() > 2;
  std::map<Line, int> ends;
  for (const RefinedColour& colour : colours) {
    if (!grid.HasInks(colour)) continue;
    const auto isBetween = [&](int ink) { return colour.inks[ink] % 255 != 0; };
    const auto between = std::ranges::count_if(grid.inks, isBetween);
    for (const int ink : grid.inks) {
      const auto others = between - isBetween(ink);
      if (!isOneHeld && others == 0) ++ends[{ink, colour.inks[ink]}];
      for (const int held : grid.inks)
        if (isOneHeld && held != ink && others == isBetween(held))
          ++ends[{ink, colour.inks[ink], held, colour.inks[held]}];
    }
  }

  const int all = 1 << (grid.inks.size() - (isOneHeld ? 2 : 1));
  std::vector<Levels> levels;
  for (const int ink : grid.inks) {
    Levels& ofInk = levels.emplace_back();
    for (const auto& [line, count] : ends)
      if (line.ink == ink && count >= all - all / 4 && (ofInk.empty() || ofInk.back() != line.level))
        ofInk.push_back(line.level);
  }
  return levels;
}

// Tables are linear between their points, so wide steps get one in the middle.
Levels WithMiddles(const Levels& levels) {
  constexpr int kWidest = 52;
  Levels all;
  for (const std::uint8_t level : levels) {
    if (!all.empty() && level - all.back() > kWidest)
      all.push_back(static_cast<std::uint8_t>((level + all.back()) / 2));
    all.push_back(level);
  }
  return all;
}

// ---- which inks vary together ----

// By the places that the inks of the set take in a group.
Keys MakeKeys(const RefinedColours& refined, const std::vector<int>& places) {
  const std::vector<TQor::InkSetInk> set = GetInkSetInksInInkSet(refined.inkSet);
  Keys keys;
  int varied = TProcDataStructure::kPrimary;
  for (const TQor::InkSetInk ink : refined.inks.empty() ? set : refined.inks) {
    const int place = places[std::ranges::find(set, ink) - set.begin()];
    keys.push_back(place < 0 ? place : varied++);
  }
  return keys;
}

using Division = std::vector<Keys>;  // into sections
std::vector<Division> FindDivisions(const RefinedColours& refined) {
  constexpr std::size_t kMostTogether = 4;
  const std::size_t inks = refined.colours[0].inks.size();
  if (inks <= kMostTogether) {
    Keys all(inks);
    std::iota(all.begin(), all.end(), int(TProcDataStructure::kPrimary));
    return {{all}};
  }
  if (GetInkSetInksInInkSet(refined.inkSet).size() != inks) return {};
  std::vector<Division> divisions;
  for (const auto& groups : {GetExtraInkChannelSubstitutions(refined.inkSet),
                             GetExtraInkChannelSubstitutions2(refined.inkSet, LastGroup::none)}) {
    Division& division = divisions.emplace_back();
    for (const auto& places : groups) division.push_back(MakeKeys(refined, places));
  }
  return divisions;
}

std::string NameInk(const RefinedColours& refined, int ink) {
  const auto inks = refined.inks.empty() ? GetInkSetInksInInkSet(refined.inkSet) : refined.inks;
  return inks.size() == refined.colours[0].inks.size() ? GetInkNameFromInkSetInk(inks[ink])
                                                       : "ink " + std::to_string(ink + 1);
}

// Why the colours have no levels from none to solid of each ink.
std::string DescribeLack(const RefinedColours& refined, const Grid& grid) {
  for (const int ink : grid.inks) {
    Levels printed;
    for (const RefinedColour& colour : refined.colours)
      if (grid.HasInks(colour)) printed.push_back(colour.inks[ink]);
    for (const auto& [end, text] : {std::pair{0, "without "}, {255, "with solid "}})
      if (std::ranges::find(printed, end) == printed.end())
        return std::string("The chart has no patches ") + text + NameInk(refined, ink) + ".";
  }
  return "The chart lacks patches with solids of its inks alone and over each other.";
}

// Empty when one doesn't reach from none to solid of each ink.
std::vector<Grid> FindGrids(const RefinedColours& refined, const Division& division, std::string& error) {
  std::vector<Grid> grids;
  for (const Keys& keys : division) {
    Grid& grid = grids.emplace_back(Grid{.keys = keys, .inks = {}, .levels = {}});
    for (int ink = 0; ink < std::ssize(keys); ++ink)
      if (keys[ink] >= TProcDataStructure::kPrimary) grid.inks.push_back(ink);
    grid.levels = FindLevels(refined.colours, grid);
    const auto isWhole = [](const Levels& levels) {
      return levels.size() > 1 && levels.front() == 0 && levels.back() == 255;
    };
    if (std::ranges::all_of(grid.levels, isWhole)) continue;
    error = DescribeLack(refined, grid);
    return {};
  }
  return grids;
}

std::size_t CountColours(const Colours& colours, const std::vector<Grid>& grids) {
  return std::ranges::count_if(colours, [&](const RefinedColour& colour) {
    return std::ranges::any_of(grids, [&](const Grid& grid) { return grid.Has(colour); });
  });
}

// Empty when it would be too large.
std::optional<CorrectionSection> MakeSection(const Colours& colours, Grid grid) {
  constexpr double kMostBytes = 1 << 26;
  const std::size_t outputs = grid.keys.size();
  std::vector<Levels> levels;
  std::ranges::transform(grid.levels, std::back_inserter(levels), WithMiddles);
  const auto most = static_cast<double>(std::ranges::max(levels, {}, &Levels::size).size());
  if (std::pow(most, levels.size()) * static_cast<double>(outputs) > kMostBytes) return std::nullopt;
  PrintedPoints points(grid.inks, levels, outputs);
  for (const RefinedColour& colour : colours)
    if (grid.Has(colour)) points.Add(colour);
  points.FillIn();
  return CorrectionSection{std::move(grid.keys), std::move(levels), points.MakeTable()};
}

}  // namespace

std::vector<CorrectionSection> MakeCorrectionSections(const RefinedColours& refined, std::string& error) {
  if (refined.colours.empty()) {
    error = "There are no colours.";
    return {};
  }
  const std::vector<Division> divisions = FindDivisions(refined);
  if (divisions.empty()) error = "The ink set doesn't tell which inks print together.";
  std::vector<Grid> best;
  std::size_t most = 0;
  // The usual one comes last, and tells what lacks.
  for (const Division& division : divisions | std::views::reverse) {
    std::vector<Grid> grids = FindGrids(refined, division, error);
    const std::size_t count = CountColours(refined.colours, grids);
    if (grids.empty() || count < most) continue;
    best = std::move(grids);
    most = count;
  }
  if (best.empty()) return {};
  if (most < refined.colours.size() / 2) {
    error = "The chart lacks combinations of its levels of ink: only " + std::to_string(most) + " of " +
            std::to_string(refined.colours.size()) + " patches are part of a grid.";
    return {};
  }
  std::vector<CorrectionSection> sections;
  for (Grid& grid : best) {
    auto section = MakeSection(refined.colours, std::move(grid));
    if (!section) {
      error = "The chart has too many levels of ink.";
      return {};
    }
    sections.push_back(*std::move(section));
  }
  return sections;
}
