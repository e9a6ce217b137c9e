/*
 * Lays out charts of ink mixtures around the next try for a spot colour, and takes back what was
 * measured on them. GenerateGridChartAround finds neighbours of the current inks, or SetGridChart
 * takes given mixtures; both end in PrintGrid, which turns the last round into a grid.
 * SetGridPointLabs then adds the measurements, and SelectGridPoint makes one point the device
 * colour of the round. Device values run against ink: 1 is none and 0 is solid. Methods that
 * answer a status give -1 when they refuse.
 */
#include <algorithm>
#include <cmath>
#include <set>

#include "colourdb/patch_grid.h"
#include "refinement/refinement_pair.h"

// What is printed in the place of a spot colour, so that the press itself shows the way.

namespace {

using Device = std::vector<double>;
using Inks = std::vector<int>;
using Keys = std::vector<int>;    // what a series of a chart does with each ink, as in TProcDataStructure
using Offset = std::vector<int>;  // by ink, in steps

// Whether the colour prints none of the inks that the series lacks, and all of its solid ones.
bool Holds(const Keys& keys, const TRefinementPair& pair) {
  const auto& inks = pair.GetInput();
  for (std::size_t ink = 0; ink < std::min(keys.size(), inks.size()); ++ink) {
    if (keys[ink] == TProcDataStructure::kAbsent && inks[ink] > 0) return false;
    if (keys[ink] == TProcDataStructure::kSolid && inks[ink] < 255) return false;
  }
  return true;
}

std::vector<Inks> FindGroups(const TRefinementPair& pair, const std::vector<Keys>& series,
                             const RefinementRules& rules) {
  const int count = pair.GetNrChannels();
  // Extra inks are then marked absent, so that no neighbour brings in an ink that the colour does
  // without.
  const bool keepsToCmyk = rules.cmykPolicy != TQor::CmykPolicy::Off && !pair.UsesExtraInks(rules);
  std::vector<Keys> together;
  if (keepsToCmyk || count < 5 || series.empty()) {
    Keys& keys = together.emplace_back(count, TProcDataStructure::kPrimary);
    for (int ink = 0; ink < count; ++ink)
      if (keepsToCmyk && rules.IsExtraInk(ink)) keys[ink] = TProcDataStructure::kAbsent;
  } else {
    // Series that vary all inks at once are left out; the others show which inks the chart prints
    // together.
    for (const Keys& keys : series)
      if (std::ranges::any_of(keys, [](int key) { return key < 0; })) together.push_back(keys);
  }
  std::vector<Inks> groups;
  for (const Keys& keys : together) {
    if (!Holds(keys, pair)) continue;
    Inks inks;
    // Solid and absent inks have negative keys and stay as they are. A group without any ink to
    // vary is dropped, and there may be none left at all.
    for (int ink = 0; ink < std::min<int>(count, static_cast<int>(keys.size())); ++ink)
      if (keys[ink] >= 0 && rules.MayVary(ink)) inks.push_back(ink);
    if (!inks.empty()) groups.push_back(std::move(inks));
  }
  return groups;
}

// Finds neighbours step by step outwards, until there are enough.
class Neighbours {
 public:
  Neighbours(std::vector<std::uint8_t> centre, int bytesPerStep, std::size_t wanted)
      : centre_(std::move(centre)), bytesPerStep_(bytesPerStep), wanted_(wanted) {}

  void AddUpTo(int farthest, const std::vector<Inks>& groups) {
    for (int step = 1; step <= farthest && !HasEnough(); ++step) {
      for (const Inks& group : groups) AddSteps(step, group);
      // Lags one step behind, so single inks go farther before two change together. In the middle
      // of the range, a group of four inks gives 8 neighbours at step 1, then 8 single ones and 24
      // diagonals at step 2.
      for (const Inks& group : groups) AddDiagonals(step - 1, group);
    }
  }

  // In the order of the offsets, not of distance. Groups that share inks give the same neighbour
  // more than once, and the set keeps one.
  const std::set<Offset>& Get() const { return offsets_; }

 private:
  bool HasEnough() const { return offsets_.size() >= wanted_; }

  void AddSteps(int step, const Inks& group) {
    for (const int ink : group)
      for (const int way : {-step, step}) Add({{ink, way}});
  }

  // Two inks at once, the second by the full step.
  void AddDiagonals(int step, const Inks& group) {
    for (std::size_t first = 0; first < group.size(); ++first)
      for (std::size_t second = first + 1; second < group.size(); ++second)
        for (int part = 1; part <= step; ++part)
          for (const int way : {-part, part})
            for (const int other : {-step, step}) Add({{group[first], way}, {group[second], other}});
  }

  struct Change {
    int ink, steps;
  };
  void Add(std::initializer_list<Change> changes) {
    Offset offset(centre_.size());
    for (const auto [ink, steps] : changes) {
      const int byte = centre_[ink] + steps * bytesPerStep_;
      // Leaves out the neighbour instead of clipping it, which would make a smaller step than the
      // offset says. From byte 2, a step of -4 is dropped.
      if (byte < 0 || byte > 255) return;
      offset[ink] = steps;
    }
    // Checked at each insertion, so the number is exact even if it is reached within a step.
    if (!HasEnough()) offsets_.insert(std::move(offset));
  }

  const std::vector<std::uint8_t> centre_;
  const int bytesPerStep_;
  const std::size_t wanted_;
  std::set<Offset> offsets_;
};

}  // namespace

int TRefinementPair::GenerateGridChartAround(int wanted, const std::vector<std::vector<int>>& series,
                                             const RefinementRules& rules) {
  constexpr int kFirstStep = 4, kStep = 2;  // bytes
  constexpr double kFarthestAtFirst = 25;
  const Device current = GetNextDevice();
  if (current.empty()) return -1;
  const std::vector<std::uint8_t> centre = InkBytes(current);
  const bool isFirst =
      std::ranges::find(rounds_, RefinementAction::GridChart, &RefinementRound::action) == rounds_.end();
  // In steps: the first chart reaches up to 25 * 4 = 100 bytes away. Later ones go as many steps
  // as the greatest change of an ink since the round before in bytes, but at least one.
  double farthest = isFirst ? kFarthestAtFirst : 1;
  if (!isFirst && rounds_.size() > 1) {
    // Empty if no point of a grid was selected there; the loop then does nothing and one step
    // remains.
    const Device& before = rounds_[rounds_.size() - 2].device;
    for (std::size_t ink = 0; ink < before.size(); ++ink)
      farthest = std::max(farthest, 255 * std::abs(before[ink] - current[ink]));
  }

  const int bytesPerStep = isFirst ? kFirstStep : kStep;
  // One place is kept for the centre: 9 wanted are 8 neighbours and the centre. For 0 or less
  // there are no points, and `last` becomes -1.
  Neighbours neighbours(centre, bytesPerStep, std::max(wanted, 1) - 1);
  neighbours.AddUpTo(static_cast<int>(farthest), FindGroups(*this, series, rules));
  std::vector<Device> points;
  const auto add = [&](const Offset& offset) {
    Device& point = points.emplace_back();
    for (std::size_t ink = 0; ink < centre.size(); ++ink)
      point.push_back(1 - (centre[ink] + bytesPerStep * offset[ink]) / 255.0);
  };
  for (const Offset& offset : neighbours.Get()) add(offset);
  // The centre comes last, where the index of the prediction points.
  if (wanted > 0) add(Offset(centre.size()));
  const int last = static_cast<int>(points.size()) - 1;
  return PrintGrid(std::move(points), last);
}

int TRefinementPair::SetGridChart(const std::vector<std::vector<double>>& inkAmounts) {
  std::vector<Device> points;
  for (const std::vector<double>& amounts : inkAmounts) {
    // Refuses before the round is touched, so a wrong mixture leaves it as it was.
    if (amounts.size() != input_.size()) return -1;
    Device& point = points.emplace_back();
    for (const double amount : amounts) point.push_back(1 - amount);
  }
  const int last = static_cast<int>(points.size()) - 1;
  return PrintGrid(std::move(points), last);
}

int TRefinementPair::PrintGrid(std::vector<std::vector<double>> points, int prediction) {
  RefinementRound& last = rounds_.back();
  // Without any neighbours the next ones begin from the same inks.
  last.device = points.empty() ? GetNextDevice() : Device();
  // Asked for before the action and the measurement are overwritten, and kept with the grid.
  const RefinementAction decided = last.GetDecision();
  last.action = RefinementAction::GridChart;
  // Results of a single patch don't apply to a grid, so the round counts as not yet measured.
  last.measured.reset();
  last.missed = INFINITY;
  last.isWithinTolerance = false;
  std::vector<std::optional<LabColour>> labs(points.size());
  last.grid = {
      .points = std::move(points), .labs = std::move(labs), .prediction = prediction, .decided = decided};
  return 0;
}

int TRefinementPair::SetGridPointLabs(std::span<const LabColour> labs) {
  auto& grid = rounds_.back().grid;
  // Measurements belong to points by their order, so there must be one for each.
  if (!grid || labs.size() != grid->points.size()) return -1;
  grid->labs.assign(labs.begin(), labs.end());
  return 0;
}

int TRefinementPair::SelectGridPoint(int point, const LabColour& aim) {
  RefinementRound& last = rounds_.back();
  if (!last.grid || point < 0 || point >= std::ssize(last.grid->points)) return -1;
  // Works without measurements too, and may be repeated: the grid stays, and the last choice
  // holds.
  last.grid->selected = point;
  last.device = last.grid->points[point];
  last.aim = aim;
  return 0;
}
