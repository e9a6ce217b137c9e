/*
 * Turns the measured colours of a chart into grids that tell what any mixture of inks prints.
 * ChooseSections first decides which inks vary together and whether the colours suffice for that.
 * MakePoints then finds the levels of these inks, enters the printed patches and fills in what
 * lies between, and a table is made from the points. Results are shared by all threads through
 * RecentSections, keyed by the whole input. An empty result is the sign of failure, and `error`
 * then has the reason for people.
 */
#include "refinement/correction_sections.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <functional>
#include <iterator>
#include <map>
#include <mutex>
#include <numeric>
#include <optional>
#include <ranges>
#include <utility>

#include "colourdb/patch_grid.h"
#include "inkset/inksettable.h"
#include "platform/parallel/forks.h"

namespace {

using Levels = std::vector<std::uint8_t>;
using Keys = std::vector<int>;
using Colours = std::vector<RefinedColour>;

constexpr std::size_t kMostTogether = 4;  // inks, but for whole grids

Colours SelectColours(const Colours& all, const Keys& keys) {
  Colours selected;
  std::ranges::copy_if(all, std::back_inserter(selected),
                       [&](const RefinedColour& colour) { return HasInks(keys, colour.inks); });
  return selected;
}

// Those that were printed with the other inks at none and solid. Of three inks or more another one may stay
// as it is: charts have fewer levels where there is more black. One patch in four may lack.
std::vector<Levels> FindLevels(const Colours& colours, const std::vector<int>& inks) {
  // The default order sorts by ink and then by level, on which the reading of `ends` below relies.
  struct Line {  // a level of an ink, and another ink that stays
    int ink;
    std::uint8_t level;
    int held = -1;
    std::uint8_t heldLevel = 0;
    auto operator<=>(const Line&) const = default;
  };
  const bool isOneHeld = inks.size() > 2;
  std::map<Line, int> ends;
  for (const RefinedColour& colour : colours) {
    // True for neither none nor solid: 0 % 255 and 255 % 255 are both 0.
    const auto isBetween = [&](int ink) { return colour.inks[ink] % 255 != 0; };
    const auto between = std::ranges::count_if(inks, isBetween);
    for (const int ink : inks) {
      // How many inks besides this one are between. With one held, that count may be 1, if it is
      // the held ink itself.
      const auto others = between - isBetween(ink);
      if (!isOneHeld && others == 0) ++ends[{ink, colour.inks[ink]}];
      for (const int held : inks)
        if (isOneHeld && held != ink && others == isBetween(held))
          ++ends[{ink, colour.inks[ink], held, colour.inks[held]}];
    }
  }

  // The patches of a full line: the remaining inks at none or solid in all combinations. Four inks
  // with one held have 1 << 2 = 4, of which 3 are enough; three inks have 2 and need both.
  const int all = 1 << (inks.size() - (isOneHeld ? 2 : 1));
  std::vector<Levels> levels;
  for (const int ink : inks) {
    Levels& ofInk = levels.emplace_back();
    // The map gives levels in ascending order, with lines of one level but different held inks
    // side by side. Looking at the last level is therefore enough to avoid duplicates.
    for (const auto& [line, count] : ends)
      if (line.ink == ink && count >= all - all / 4 && (ofInk.empty() || ofInk.back() != line.level))
        ofInk.push_back(line.level);
  }
  return levels;
}

// Whether all inks were printed together at their levels, up to one patch in four. Colours that follow from
// others tell nothing.
bool IsWholeGrid(const Colours& colours) {
  Colours printed;
  std::ranges::copy_if(colours, std::back_inserter(printed), std::logical_not(), &RefinedColour::follows);
  std::vector<int> inks(colours[0].inks.size());
  std::iota(inks.begin(), inks.end(), 0);
  const std::vector<Levels> levels = FindLevels(printed, inks);
  std::size_t points = 1;
  for (const Levels& ofInk : levels) {
    // A grid needs at least two levels of an ink, and has to begin at bare paper.
    if (ofInk.size() < 2 || ofInk.front() > 0) return false;
    points *= ofInk.size();
  }
  const auto isPoint = [&](const RefinedColour& colour) {
    return std::ranges::all_of(
        inks, [&](int ink) { return std::ranges::binary_search(levels[ink], colour.inks[ink]); });
  };
  const std::size_t found = std::ranges::count_if(printed, isPoint);
  // Five inks at three levels have 243 points, so at least 184 patches must lie on them.
  return found > points - points / 4;
}

// Tables are linear between their points, so these are near each other.
Levels Spread(const Levels& levels) {
  // The widest gap in bytes. Levels 0, 100 and 255 become 0, 50, 100, 151, 203 and 255. They must
  // come in ascending order, and a level that is already the last adds nothing.
  constexpr int kWidest = 52;
  Levels spread{0};
  const auto add = [&](int level) {
    const int from = spread.back(), steps = (level - from + kWidest - 1) / kWidest;
    for (int step = 1; step <= steps; ++step)
      spread.push_back(static_cast<std::uint8_t>(from + (level - from) * step / steps));
  };
  std::ranges::for_each(levels, add);
  // The grid has to reach solid even if no level does; after a level of 255 this takes no steps.
  add(255);
  return spread;
}

// ---- which inks vary together ----

struct Section {
  Keys keys;
  std::vector<int> inks;  // that vary
};

using Division = std::vector<Keys>;  // into sections
std::vector<Division> FindDivisions(const RefinedColours& refined) {
  constexpr std::size_t kMostOfGrid = 6;  // tables of more take long to fill in
  const std::size_t inks = refined.colours[0].inks.size();
  // Then one section varies all inks, and nothing needs to be known of the ink set.
  if (inks <= kMostTogether || (inks <= kMostOfGrid && IsWholeGrid(refined.colours))) {
    Keys all(inks);
    std::iota(all.begin(), all.end(), int(TProcDataStructure::kPrimary));
    return {{all}};
  }
  const std::vector<TQor::InkSetInk> set = GetInkSetInksInInkSet(refined.inkSet);
  // The groups speak of places in the set, which mean nothing for another number of inks.
  // ChooseSections reports the empty answer.
  if (set.size() != inks) return {};
  std::vector<Division> divisions;
  for (const auto& groups : {GetExtraInkChannelSubstitutions(refined.inkSet),
                             GetExtraInkChannelSubstitutions2(refined.inkSet, LastGroup::none)}) {
    Division& division = divisions.emplace_back();
    for (const auto& places : groups)
      division.push_back(MakeKeys(refined.inkSet, refined.inks.empty() ? set : refined.inks, places));
  }
  return divisions;
}

// None for those that have no name.
std::vector<TQor::InkSetInk> GetInks(const RefinedColours& refined) {
  auto inks = refined.inks.empty() ? GetInkSetInksInInkSet(refined.inkSet) : refined.inks;
  const std::size_t count = refined.colours[0].inks.size();
  // Names are given up altogether when their number differs, since they might belong to other
  // inks.
  return inks.size() == count ? std::move(inks) : std::vector(count, TQor::InkSetInk::None);
}

std::string NameInk(const RefinedColours& refined, int ink) {
  const TQor::InkSetInk named = GetInks(refined)[ink];
  return named != TQor::InkSetInk::None ? GetInkNameFromInkSetInk(named) : "ink " + std::to_string(ink + 1);
}

// Why the colours don't tell what the inks of a section print; empty when they do.
std::string DescribeLack(const RefinedColours& refined, const Section& section) {
  // Both inks of a pair must reach this in the same patch. An ink is also paired with itself, but
  // that has been met by its solid patch above.
  constexpr std::uint8_t kHalf = 128;
  const Colours colours = SelectColours(refined.colours, section.keys);
  const auto has = [&](const auto& fits) {
    return std::ranges::any_of(colours, [&](const RefinedColour& colour) { return fits(colour.inks); });
  };
  for (const int ink : section.inks)
    for (const auto& [end, text] : {std::pair{0, "without "}, {255, "with solid "}})
      if (!has([&](const auto& inks) { return !inks.empty() && inks[ink] == end; }))
        return std::string("The chart has no patches ") + text + NameInk(refined, ink) + ".";
  for (const int ink : section.inks)
    for (const int other : section.inks)
      if (!has([&](const auto& inks) { return inks[ink] >= kHalf && inks[other] >= kHalf; }))
        return "The chart has no patches where " + NameInk(refined, ink) + " and " + NameInk(refined, other) +
               " print much together.";
  // Four inks have 16 corners and need 12 patches; three have 8 and need 6. The patches may lie
  // anywhere in the section, but those that follow from others don't count here, though they do in
  // the checks above.
  const int corners = 1 << section.inks.size(), least = corners - corners / 4;
  const auto count = std::ranges::count(colours, false, &RefinedColour::follows);
  if (count >= least) return {};
  return "The chart has " + std::to_string(count) + " patches where " + std::to_string(least) +
         " are needed.";
}

// Empty when the colours don't tell what each of them prints.
std::vector<Section> FindSections(const RefinedColours& refined, const Division& division,
                                  std::string& error) {
  std::vector<Section> sections;
  for (const Keys& keys : division) {
    Section& section = sections.emplace_back(Section{.keys = keys, .inks = {}});
    // Inks with lower keys stay at none or solid, and so get no axis in the grid.
    for (int ink = 0; ink < std::ssize(keys); ++ink)
      if (keys[ink] >= TProcDataStructure::kPrimary) section.inks.push_back(ink);
    // One section that lacks something rejects the whole division, as its colours would have no
    // grid.
    error = DescribeLack(refined, section);
    if (!error.empty()) return {};
  }
  return sections;
}

// Those that have most of the colours.
std::vector<Section> ChooseSections(const RefinedColours& refined, std::string& error) {
  const std::vector<Division> divisions = FindDivisions(refined);
  if (divisions.empty()) error = "The ink set doesn't tell which inks print together.";
  std::vector<Section> best;
  std::ptrdiff_t most = 0;
  // The usual ones come last, and tell what lacks.
  for (const Division& division : divisions | std::views::reverse) {
    // Overwrites the error of the division before. It can thus be filled although another division
    // succeeded, and callers must go by the sections.
    std::vector<Section> sections = FindSections(refined, division, error);
    const auto isIn = [&](const RefinedColour& colour) {
      return std::ranges::any_of(sections,
                                 [&](const Section& section) { return HasInks(section.keys, colour.inks); });
    };
    const auto count = std::ranges::count_if(refined.colours, isIn);
    // At a tie the later division wins, which is the usual one.
    if (sections.empty() || count < most) continue;
    best = std::move(sections);
    most = count;
  }
  return best;
}

// Up to four inks take one pass with all colours. With more, another pass follows for each ink,
// where both the colours and the points lack it; a point without two of the inks takes part in
// both passes.
void FillIn(PrintedPoints& points, const Colours& colours, const std::vector<int>& inks,
            std::span<const Levels> levels) {
  points.FillIn(colours, levels, [](std::span<const std::uint8_t>) { return true; });
  if (inks.size() <= kMostTogether) return;
  // A build of so many inks can be corrected in many ways. That tells little of colours that lack one.
  for (const int ink : inks) {
    Colours without;
    std::ranges::copy_if(colours, std::back_inserter(without),
                         [&](const RefinedColour& colour) { return colour.inks[ink] == 0; });
    points.FillIn(without, levels, [&](std::span<const std::uint8_t> point) { return point[ink] == 0; });
  }
}

// Of each ink before its solid. Where patches lie anywhere, there is nothing between: 255.
Levels FindLastLevels(const Colours& colours, const std::vector<int>& inks, std::span<const Levels> levels) {
  // Levels 0, 64, 192 and 255 give 192. Levels 0 and 255 alone give 0, but 255 if some patch has a
  // tint of the ink that formed no level.
  Levels last;
  for (std::size_t i = 0; i < inks.size(); ++i) {
    std::uint8_t& ofInk = last.emplace_back(0);
    for (const std::uint8_t level : levels[i])
      if (level < 255) ofInk = level;
    const auto isBetween = [ink = inks[i]](const RefinedColour& colour) {
      return colour.inks[ink] % 255 != 0;
    };
    if (ofInk == 0 && std::ranges::any_of(colours, isBetween)) ofInk = 255;
  }
  return last;
}

// Empty when it would be too large.
std::optional<PrintedPoints> MakePoints(const RefinedColours& refined, const Section& section) {
  // 64 MiB, one byte for each ink at each point. Six inks pass with 14 levels each (about 45
  // million bytes) but not with 15 (about 68 million).
  constexpr double kMostBytes = 1 << 26;
  const Colours colours = SelectColours(refined.colours, section.keys);
  const std::vector<Levels> found = FindLevels(colours, section.inks);
  std::vector<std::uint8_t> held;
  std::vector<Levels> levels(section.keys.size());
  // The byte at which an ink stays; for those that vary, the levels count instead.
  for (const int key : section.keys) held.push_back(key == TProcDataStructure::kSolid ? 255 : 0);
  std::size_t most = 0;
  for (std::size_t i = 0; i < found.size(); ++i) {
    levels[section.inks[i]] = Spread(found[i]);
    most = std::max(most, levels[section.inks[i]].size());
  }
  // Takes the ink with most levels for all of them, which can only overestimate. Floating point
  // keeps the power from overflowing, and the check comes before the points are made.
  if (std::pow(most, found.size()) * static_cast<double>(held.size()) > kMostBytes) return std::nullopt;
  PrintedPoints points(std::move(held), std::move(levels));
  // Only what was really printed counts as known. Colours that follow from others come in with
  // FillIn, if points remain open.
  for (const RefinedColour& colour : colours)
    if (!colour.follows) points.Add(colour);
  if (points.AreAllKnown()) return points;
  FillIn(points, colours, section.inks, found);
  // Gets the levels of the chart, not the spread ones: a level that Spread put in between was
  // never printed.
  points.GoOnBelowSolids(FindLastLevels(colours, section.inks, found));
  return points;
}

// What was made last: a press has one refinement for many jobs, and a round ends with what the next one
// prints.
class RecentSections {
 public:
  using Sections = std::vector<CorrectionSection>;

  // All that sections are made of.
  static std::string MakeKey(const RefinedColours& refined) {
    std::string key = std::to_string(refined.colours[0].inks.size()) + ' ' +
                      std::to_string(static_cast<int>(refined.inkSet));
    for (const TQor::InkSetInk ink : refined.inks) key += ' ' + std::to_string(static_cast<int>(ink));
    // Names all members of a colour, so that a new one stops the build here until the key takes it
    // in. The mark for `follows` matters because such colours are treated differently even if
    // their bytes are the same.
    for (const auto& [inks, printed, follows] : refined.colours) {
      key += follows ? '-' : '+';
      for (const auto bytes : {inks, printed}) key.append(bytes.begin(), bytes.end());
    }
    return key;
  }

  std::optional<Sections> Find(const std::string& key) {
    const std::scoped_lock lock(mutex_);
    const auto found = std::ranges::find(made_, key, &Made::first);
    if (found == made_.end()) return std::nullopt;
    // Moves the found one to the front and keeps the order of the rest: A B C becomes C A B when C
    // is found.
    std::rotate(made_.begin(), found, found + 1);
    // Copied while the lock is held, since another thread may drop the entry right after.
    return made_.front().second;
  }
  void Add(std::string key, Sections sections) {
    constexpr std::size_t kMost = 8;
    const std::scoped_lock lock(mutex_);
    // Sections are made outside of the lock, so two threads may add the same key. Find takes the
    // one in front.
    made_.emplace_front(std::move(key), std::move(sections));
    if (made_.size() > kMost) made_.pop_back();
  }

 private:
  using Made = std::pair<std::string, Sections>;

  TQor::MutexOverForks mutex_;
  std::deque<Made> made_;  // what was needed last comes first
};

}  // namespace

std::vector<int> MakeKeys(TQor::InkSet inkSet, std::span<const TQor::InkSetInk> inks,
                          std::span<const int> places) {
  const std::vector<TQor::InkSetInk> set = GetInkSetInksInInkSet(inkSet);
  Keys keys;
  int varied = TProcDataStructure::kPrimary;
  for (const TQor::InkSetInk ink : inks) {
    // Each ink must be in the set, and places must have an entry for each ink of the set; neither
    // is checked.
    const int place = places[std::ranges::find(set, ink) - set.begin()];
    // Only the sign of a place counts. Varied inks are numbered in the order of `inks`, so places
    // 2, -1, 0 give kPrimary, -1, kPrimary + 1.
    keys.push_back(place < 0 ? place : varied++);
  }
  return keys;
}

// Inks that vary may have any amount. There must be at least as many ink bytes as keys.
bool HasInks(std::span<const int> keys, std::span<const std::uint8_t> inks) {
  for (std::size_t ink = 0; ink < keys.size(); ++ink) {
    if (keys[ink] == TProcDataStructure::kAbsent && inks[ink] > 0) return false;
    if (keys[ink] == TProcDataStructure::kSolid && inks[ink] < 255) return false;
  }
  return true;
}

std::vector<CorrectionSection> MakeCorrectionSections(const RefinedColours& refined, std::string& error) {
  if (refined.colours.empty()) {
    error = "There are no colours.";
    return {};
  }
  // Never destroyed, so that threads which still run at exit can use it.
  static auto& recent = *new RecentSections;
  std::string key = RecentSections::MakeKey(refined);
  if (auto known = recent.Find(key)) return *std::move(known);
  std::vector<CorrectionSection> made;
  for (const Section& section : ChooseSections(refined, error)) {
    auto points = MakePoints(refined, section);
    // One section that is too large gives up all, as the others would cover only part of the
    // colours.
    if (!points) {
      error = "The chart has too many levels of ink.";
      return {};
    }
    // Must come before the points are moved away.
    md_tetrab table = points->MakeTable();
    made.push_back({section.keys, *std::move(points), std::move(table)});
  }
  // Failures aren't kept: a later call has to work out the error again.
  if (!made.empty()) recent.Add(std::move(key), made);
  return made;
}
